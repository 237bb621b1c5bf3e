import { deviceLanguage, isLanguage, setLanguage } from '../../i18n.ts'
import { fill } from '../../ui/html.ts'
import { notesOf } from '../notes.ts'
import { askShop } from '../own-answer.ts'
import { preferences } from '../preferences.ts'
import { createSignaturePad } from '../signature-pad.ts'
import { createDisplayScreens, type DisplayScreen, type Known } from './screens.ts'
import type { SignText } from './snapshot.ts'

/**
 * The customer's own screen. It holds a key that opens nothing but what one till shows, and asks for that again and again.
 */

const TOKEN_KEY = 'tobrena-display-token'
const BRAND_KEY = 'tobrena-display-brand'
const CODE = /[#&]code=([A-Za-z0-9-]{6,7})/

const RETRY_MS = 2_000
const LONGEST_RETRY_MS = 10_000
/** Where nothing changes, the server holds a question for 20 seconds. One that says nothing left an old price standing. */
const SILENCE_MS = 30_000
const TOO_MANY = 429
const REFUSED: readonly number[] = [401, 403]

interface FeedAnswer {
  seq: number
  online: boolean
  snapshot?: Known
}

/** What it says without a till. */
const brandOf = ({ lang, currency, store }: Known): Known => JSON.parse(JSON.stringify({ lang, currency, store }))

/** `apiBase` is the address of the shop server; empty where it serves this page. */
export function startCustomerDisplay(apiBase = ''): void {
  const notes = notesOf(preferences())
  const root = document.createElement('main')
  root.className = 'display'
  document.body.classList.add('customer-display')
  document.body.append(root)

  let token = notes.read(TOKEN_KEY) ?? ''
  let snapshot: Known = notes.record(BRAND_KEY)
  let sequence = 0
  let online = false
  let reachable = true
  let notice = ''
  /** Only the newest loop goes on. */
  let generation = 0
  let signedId = ''
  let signing = ''
  let shown = ''

  const ask = (path: string, init: RequestInit = {}): Promise<Response> =>
    askShop(`${apiBase}${path}`, {
      credentials: 'omit',
      cache: 'no-store',
      signal: AbortSignal.timeout(SILENCE_MS),
      ...init,
    })
  const own = () => ({ authorization: `Bearer ${token}` })
  const post = (path: string, body: object, headers = {}) =>
    ask(path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })

  // ---------- drawing ----------

  const language = () => (isLanguage(snapshot.lang) ? snapshot.lang : deviceLanguage())

  /** A screen that says the same is left alone. */
  function show({ phase, body }: DisplayScreen): boolean {
    const text = `${phase}${body.text}`
    if (text === shown) return false
    shown = text
    root.dataset.phase = phase
    fill(root, body)
    return true
  }

  function draw(): void {
    const screens = createDisplayScreens(setLanguage(language()), snapshot)
    const { sign } = snapshot
    const isSigning = Boolean(token) && reachable && online && snapshot.phase === 'sign' && sign !== undefined
    // Whoever is drawing their name must not lose it to an answer that says the same.
    if (isSigning && signing === sign.id) return
    signing = ''
    if (!token) {
      if (!show(screens.pair(notice))) return
      root.querySelector('form')?.addEventListener('submit', submitCode)
      root.querySelector('input')?.focus()
    } else if (!reachable || !online || !snapshot.phase) show(screens.waiting())
    else if (!isSigning) show(screens.current())
    else if (sign.id === signedId) show(screens.signed())
    else drawPad(sign, screens)
  }

  function drawPad(sign: SignText, { t, sign: signScreen }: ReturnType<typeof createDisplayScreens>): void {
    shown = ''
    show(signScreen(sign))
    signing = sign.id
    const find = <Found extends HTMLElement>(selector: string) => root.querySelector(selector) as Found
    const canvas = find<HTMLCanvasElement>('canvas')
    // What it comes to stands at the end.
    const text = find('pre')
    text.scrollTop = text.scrollHeight
    const error = find('.modal-error')
    const confirm = find<HTMLButtonElement>('[data-sign="confirm"]')
    const pad = createSignaturePad(canvas)

    function refuse(text: string): void {
      error.hidden = !text
      error.textContent = text
    }
    async function send(): Promise<void> {
      if (pad.empty()) return refuse(t('display.signEmpty'))
      confirm.disabled = true
      const answer = await post('/api/display/sign', { id: sign.id, image: pad.png() }, own()).catch(() => null)
      confirm.disabled = false
      if (!answer?.ok) return refuse(t('display.signFailed'))
      signedId = sign.id
      signing = ''
      draw()
    }
    canvas.addEventListener('pointerdown', () => refuse(''))
    confirm.addEventListener('click', () => void send())
    find('[data-sign="clear"]').addEventListener('click', () => {
      pad.clear()
      refuse('')
    })
  }

  // ---------- pairing ----------

  function keepToken(next: string): void {
    token = next
    notes.write(TOKEN_KEY, next || null)
    // Of another till, or for another customer.
    snapshot = brandOf(snapshot)
    sequence = 0
    online = false
  }

  async function claim(code: string): Promise<void> {
    const name = /Mobile/.test(navigator.userAgent) ? 'Phone display' : 'Customer display'
    const { t } = createDisplayScreens(language(), snapshot)
    try {
      const answer = await post('/api/display/claim', { code, name })
      if (answer.ok) {
        const { token: given } = (await answer.json()) as { token: string }
        notice = ''
        keepToken(given)
        reachable = true
      } else notice = t(answer.status === TOO_MANY ? 'display.tooMany' : 'display.codeInvalid')
    } catch {
      notice = t('display.waitingHint')
    }
    draw()
    if (token) void follow()
  }

  function submitCode(event: SubmitEvent): void {
    event.preventDefault()
    const form = event.target as HTMLFormElement
    const [button, field] = [form.querySelector('button'), form.querySelector('input')]
    if (!button || !field?.value) return
    button.disabled = true
    // The same refusal twice is still an answer.
    shown = ''
    void claim(field.value)
  }

  /** The code of a link, which is used once. */
  function linkedCode(): string | undefined {
    const code = CODE.exec(location.hash)?.[1]
    if (code) history.replaceState(history.state, '', location.pathname + location.search)
    return code
  }

  // ---------- what the till shows ----------

  function unpaired(): void {
    const { t } = createDisplayScreens(language(), snapshot)
    keepToken('')
    notice = t('display.unpaired')
    generation += 1
    draw()
  }

  async function read(): Promise<FeedAnswer | null> {
    const answer = await ask(`/api/display/feed?since=${sequence}`, { headers: own() })
    if (REFUSED.includes(answer.status)) return null
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
    return (await answer.json()) as FeedAnswer
  }

  function take({ seq, online: isOnline, snapshot: next }: FeedAnswer): void {
    sequence = seq
    online = isOnline
    reachable = true
    if (next) {
      snapshot = next
      notes.write(BRAND_KEY, JSON.stringify(brandOf(next)))
    }
    draw()
  }

  async function follow(): Promise<void> {
    generation += 1
    const own = generation
    let failures = 0
    while (token && own === generation) {
      try {
        const answer = await read()
        if (own !== generation) return
        if (!answer) return unpaired()
        failures = 0
        take(answer)
      } catch {
        if (own !== generation) return
        reachable = false
        failures += 1
        draw()
        await new Promise((resolve) => setTimeout(resolve, Math.min(LONGEST_RETRY_MS, failures * RETRY_MS)))
      }
    }
  }

  // ---------- the device ----------

  /** A phone that faces the customer must not fall asleep. */
  function stayAwake(): void {
    if (document.visibilityState === 'visible') navigator.wakeLock?.request('screen').catch(() => undefined)
  }

  addEventListener('online', () => {
    if (!token || reachable) return
    reachable = true
    void follow()
  })
  addEventListener('hashchange', () => {
    const code = linkedCode()
    if (code) void claim(code)
  })
  document.addEventListener('visibilitychange', stayAwake)
  stayAwake()

  const code = linkedCode()
  draw()
  if (code) void claim(code)
  else if (token) void follow()
}
