import type { Bridge } from '../../device/hardware/bridge.ts'
import { speechLang } from './model.ts'

/** Announces payments aloud, for staff who don't see the till. If there is no sound, the sale goes on. */

type Speaker = Partial<Pick<typeof globalThis, 'speechSynthesis' | 'SpeechSynthesisUtterance'>>

/** Returns whose voice speaks: that of the app, that of the browser, or none. */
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

const TONES_HZ = [880, 1320]
const TONE_INTERVAL_S = 0.14
const MIN_GAIN = 0.0001
const MAX_GAIN = 0.25

let context: AudioContext | undefined

function audioContext(): AudioContext {
  context ??= new AudioContext()
  return context
}

/**
 * iPads allow a page to play sounds only after a tap has started one. Payments arrive without a tap, so the next tap
 * plays silence.
 */
export function unlockAudioOnTap(
  document: Document,
  { speechSynthesis, SpeechSynthesisUtterance }: Speaker = globalThis,
): void {
  const unlock = () => {
    if (SpeechSynthesisUtterance) speechSynthesis?.speak(new SpeechSynthesisUtterance(''))
    audioContext()
      .resume()
      .catch(() => undefined)
  }
  document.addEventListener('click', unlock, { capture: true, once: true })
}

/** Plays two rising tones. Returns false if this device can't. */
export function chime(): boolean {
  try {
    const audio = audioContext()
    for (const [index, frequency] of TONES_HZ.entries()) {
      const start = audio.currentTime + index * TONE_INTERVAL_S
      const [tone, volume] = [audio.createOscillator(), audio.createGain()]
      tone.frequency.value = frequency
      volume.gain.setValueAtTime(MIN_GAIN, start)
      volume.gain.exponentialRampToValueAtTime(MAX_GAIN, start + 0.02)
      volume.gain.exponentialRampToValueAtTime(MIN_GAIN, start + 0.18)
      tone.connect(volume).connect(audio.destination)
      tone.start(start)
      tone.stop(start + 0.2)
    }
    return true
  } catch {
    return false
  }
}
