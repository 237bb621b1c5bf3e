/*
 * Builds the object through which a page talks to the app: its methods take strings and answer
 * with text, mostly JSON. A call is parsed, logged in `calls`, and then answered by a refusal that
 * a test set or by its operation. What takes longer is answered at once and told later, as a
 * `tobrena-…` event on `events`. Printing, the relay and updates get their parts of one `memory`
 * object and change them in place, so that saving it saves the whole app. Queued prints, silent
 * devices and a stuck client are only dealt with when someone calls `tick` at intervals.
 */
import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { createPrinting, newPrintMemory } from './printing.ts'
import { createRelayApp, newRelayMemory, type Wire } from './relay.ts'
import { createUpdates, newUpdateMemory } from './updates.ts'

/** Simulates the Android app: the object that it gives the page, with a log of its calls and prints. */

interface AndroidDeps {
  /** Receives the app's events: the page's window. */
  events: Pick<EventTarget, 'dispatchEvent'>
  /** Sends requests to the server. The app is offline if omitted. */
  fetch?: typeof globalThis.fetch
  /** Continues an app that was closed. */
  memory?: AndroidMemory | undefined
  /**
   * The clock for PIN locks and the creation times of print jobs. The trial of a new client reads
   * `Date.now` itself.
   */
  now?: () => number
  /** The room's network, in which tills find each other. */
  room?: Wire
  /** Reloads the page, with the client that is installed by then. */
  restart?: () => void
}

const PRINT_DELAY_MS = 50
const FREE_PIN_ATTEMPTS = 5
const FIRST_LOCK_MS = 30_000
const MAX_LOCK_MS = 600_000

/** The app's data on the device. */
export const newMemory = (apiUrl = 'http://shop', portalUrl = '', deviceId = 'android-1') => ({
  workspace: 'null',
  settings: { apiUrl, portalUrl, deviceId, token: '' },
  relay: newRelayMemory(),
  updates: newUpdateMemory(),
  profiles: [
    {
      id: 'default',
      name: 'Counter',
      transport: 'tcp',
      config: { type: 'tcp', widthDots: 576, cut: true },
      capabilities: { drawerKick: 'declared', cut: 'yes' },
    },
  ],
  prints: newPrintMemory(),
})
type AndroidMemory = ReturnType<typeof newMemory>

export function createAndroid({ events, fetch, memory = newMemory(), now = Date.now, room, restart }: AndroidDeps) {
  // These are references into `memory`, so changes made through them are saved with it. Change the
  // objects, don't replace them, or the operations go on with the old ones.
  const { settings, profiles, prints } = memory
  // Not part of `memory`: failures and locks start from zero whenever the app is created again.
  const pins = { failCount: 0, lockedUntil: 0 }
  /** Every call with its arguments, in order. */
  const calls: Array<[name: string, ...args: unknown[]]> = []
  /** Refusals that a test sets, by operation. */
  const refusals = new Map<string, { code: string; error: string }>()

  const emit = (name: string, detail: object) => {
    events.dispatchEvent(new CustomEvent(`tobrena-${name}`, { detail }))
  }
  const pinState = () => ({ ok: true, ...pins, lastSeen: now(), remainingMs: Math.max(0, pins.lockedUntil - now()) })

  // Ends in a `response` event rather than a rejection, so its caller needn't wait for it. A reply
  // with an error status such as 500 is passed on as it is; status 0 means that there was no
  // network or that the request failed, also while its body was read.
  async function forwardRequest(id: string, method: string, path: string, body: string): Promise<void> {
    try {
      if (!fetch) throw new Error('No network')
      // An empty body is left out, since `fetch` refuses a GET that has one, even an empty one.
      const response = await fetch(`${settings.apiUrl}${path}`, {
        method,
        headers: { authorization: `Bearer ${settings.token}` },
        ...(body && { body }),
      })
      emit('response', { id, response: { status: response.status, body: await response.text() } })
    } catch (error) {
      emit('response', { id, response: { status: 0, error: (error as Error).message } })
    }
  }

  const { operations: printing, printQueued } = createPrinting(prints, now, ({ requestId, state, error, attempts }) => {
    emit('hardware', { requestId, state, error, attempt: attempts })
  })

  const relay = room && createRelayApp(memory.relay, room, (detail) => emit('relay', detail))

  // Whether the running client is on trial is decided in this call, so `memory.updates` must be
  // complete by now.
  const updates = restart && createUpdates(memory.updates, (detail) => emit('update', detail), restart)

  // An attempt during a lock neither counts nor extends it. The fifth failure gives 0 doublings
  // and locks for 30 s, the seventh 2 and 120 s; the tenth would give 960 s and is cut to 600 s.
  function recordPinFailure() {
    if (pins.lockedUntil > now()) return pinState()
    pins.failCount += 1
    const doublings = pins.failCount - FREE_PIN_ATTEMPTS
    if (doublings >= 0) pins.lockedUntil = now() + Math.min(MAX_LOCK_MS, FIRST_LOCK_MS * 2 ** doublings)
    return pinState()
  }

  const operations: Record<string, (...args: never[]) => unknown> = {
    // A broken client never gets as far as its first page.
    load: () => (memory.updates.running.broken ? { ok: false, error: 'Broken version' } : memory.workspace),
    save(text: string) {
      memory.workspace = text
      return { ok: true }
    },
    config: () => ({ apiUrl: settings.apiUrl, portalUrl: settings.portalUrl, deviceId: settings.deviceId }),
    // Only the given settings change. `printer` is kept out of them and merged into the
    // configuration of the first profile.
    configure({ printer, ...next }: PlainObject) {
      Object.assign(settings, next)
      if (printer) Object.assign(profiles[0]?.config ?? {}, printer)
      return { ok: true }
    },
    requestAsync(id: string, method: string, path: string, body: string) {
      void forwardRequest(id, method, path, body)
      return { ok: true }
    },
    printAsync(id: string, { text, printer }: { text: string; printer: { host: string } }) {
      // `off` is read once, so the result that follows agrees with what was put on paper, even if
      // a test switches the stations in between.
      const { off, papers } = prints.stations
      if (!off) papers.push({ host: printer.host, text })
      setTimeout(emit, PRINT_DELAY_MS, 'print', {
        id,
        result: off ? { ok: false, error: 'No route to host' } : { ok: true },
      })
      return { ok: true }
    },
    hardwareCapabilities: () => ({
      ok: true,
      version: 1,
      transports: { tcp: true, usb: false, bluetooth: false, system: true },
      profiles,
    }),
    hardwareProfiles: () => ({ ok: true, profiles }),
    hardwareSaveProfile: (profile: (typeof profiles)[number]) => ({ ok: profiles.push(profile) > 0 }),
    ...printing,
    printers: () => ({
      devices: [{ id: 'bar', name: 'Bar printer', address: '192.168.1.50', type: 'network' }],
      bluetoothPermission: true,
    }),
    appInfo: () => ({ versionName: '1.0', versionCode: 1, model: 'Test till', android: '14' }),
    ...(relay && { relay: relay.call }),
    ...updates?.operations,
    pinState,
    pinFailure: recordPinFailure,
    // `Object.assign` returns `pins`, which is truthy, so the answer is the state after the reset.
    pinSuccess: () => Object.assign(pins, { failCount: 0, lockedUntil: 0 }) && pinState(),
    ...Object.fromEntries(
      ['print', 'openDrawer', 'share', 'speak', 'scanBarcode', 'pickImage'].map((name) => [name, () => ({ ok: true })]),
    ),
  }

  /** Requests and settings come as JSON text, ids and the workspace as they are. */
  const parseArgument = (name: string, text: string): unknown => {
    // The workspace stays text although it may look like an object, since `load` has to return it
    // unchanged.
    if (name === 'save' || !text?.startsWith('{')) return text
    const value: unknown = JSON.parse(text)
    return isPlainObject(value) ? value : text
  }

  const Tobrena = Object.fromEntries(
    Object.entries(operations).map(([name, run]) => [
      name,
      (...texts: string[]) => {
        // The body of a request is JSON too, but it must reach the server as the text that the
        // page wrote.
        const args = name === 'requestAsync' ? texts : texts.map((text) => parseArgument(name, text))
        // Logged before the refusal is looked up, so that a test sees refused calls too.
        calls.push([name, ...args])
        const refusal = refusals.get(name)
        const answer = refusal ? { ok: false, ...refusal } : run(...(args as never[]))
        // The relay's `publicKey` and `sign` answer with a promise; the page then gets a promise
        // of JSON text.
        if (answer instanceof Promise) return answer.then((result) => JSON.stringify(result))
        // Text goes out as it is: the workspace from `load` is JSON already and would be quoted a
        // second time.
        return typeof answer === 'string' ? answer : JSON.stringify(answer)
      },
    ]),
  )

  return {
    Tobrena,
    calls,
    refusals,
    emit,
    memory,
    ...prints,
    network: relay?.network ?? { off: false },
    shelf: updates?.shelf ?? { client: null },
    // A submitted job stays queued until the next turn, which leaves a test time to change the
    // printer first.
    tick() {
      printQueued()
      relay?.checkPeers()
      updates?.revertIfStuck()
    },
  }
}
