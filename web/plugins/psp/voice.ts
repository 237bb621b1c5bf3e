import type { Bridge } from '../../device/hardware/bridge.ts'
import { speechLang } from './model.ts'

/** The till says that money came: whoever stands at the coffee machine hears it. Silence never stops a sale. */

type Speaker = Partial<Pick<typeof globalThis, 'speechSynthesis' | 'SpeechSynthesisUtterance'>>

export function speak(
  text: string,
  language: string,
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>,
  host: Speaker = globalThis,
): 'native' | 'web' | 'none' {
  const words = text.trim()
  if (!words) return 'none'
  const lang = speechLang(language)
  try {
    if (bridge.offers('speak')) {
      bridge.bridgeCall('speak', words, lang)
      return 'native'
    }
  } catch {
    // The browser may have a voice of its own.
  }
  const { speechSynthesis: voice, SpeechSynthesisUtterance: Utterance } = host
  if (!voice || !Utterance) return 'none'
  try {
    voice.cancel()
    voice.speak(Object.assign(new Utterance(words), { lang }))
    return 'web'
  } catch {
    return 'none'
  }
}

const TONES = [880, 1320]
const APART = 0.14
const QUIET = 0.0001
const LOUD = 0.25

let context: AudioContext | undefined

function speaker(): AudioContext {
  context ??= new AudioContext()
  return context
}

/** An iPad lets a page be heard once a tap made it sound. Money comes without one, so the next tap does it, in silence. */
export function openByTap(page: Document, { speechSynthesis, SpeechSynthesisUtterance }: Speaker = globalThis): void {
  const open = () => {
    if (SpeechSynthesisUtterance) speechSynthesis?.speak(new SpeechSynthesisUtterance(''))
    speaker()
      .resume()
      .catch(() => undefined)
  }
  page.addEventListener('click', open, { capture: true, once: true })
}

/** Two rising tones. */
export function chime(): boolean {
  try {
    const audio = speaker()
    for (const [at, frequency] of TONES.entries()) {
      const begin = audio.currentTime + at * APART
      const [tone, volume] = [audio.createOscillator(), audio.createGain()]
      tone.frequency.value = frequency
      volume.gain.setValueAtTime(QUIET, begin)
      volume.gain.exponentialRampToValueAtTime(LOUD, begin + 0.02)
      volume.gain.exponentialRampToValueAtTime(QUIET, begin + 0.18)
      tone.connect(volume).connect(audio.destination)
      tone.start(begin)
      tone.stop(begin + 0.2)
    }
    return true
  } catch {
    return false
  }
}
