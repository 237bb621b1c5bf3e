import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { commandText, RELAY_PORT, RELAY_SERVICE, type Roster } from '../../../shared/wire/relay-texts.ts'
import type { RelayEntry, TakenEntry } from '../envelope.ts'
import type { BridgeHost } from '../hardware/bridge.ts'
import { parsed } from '../parsed.ts'
import type { SyncEngine } from '../sync/sync.ts'
import type { ServerRequest } from '../transport.ts'
import { createTurns } from '../turns.ts'
import { createRelayClient, type RelayClient, type Verdict } from './client.ts'
import { createRelayHub, type RelayHub } from './hub.ts'
import { createKnownTills } from './known-tills.ts'
import { nativeStore } from './native-log.ts'
import { RelayError, type RelayMessage, relaySnapshot, unreachable, verifySignature } from './protocol.ts'
import type { RelayMode } from './routing.ts'

/** The relay on one till of the Android app: it is the shop's hub or follows it, as the server says. */

type NativeCall = (op: string, payload: object) => unknown

/** What the relay asks of this till's own work, and tells it. */
type RelaySync = Pick<
  SyncEngine,
  'envelope' | 'validate' | 'ingest' | 'ingestSnapshot' | 'relayPosition' | 'resetPeers' | 'flushRelay'
>

interface LocalRelayDeps {
  /** Tells the app's events, and holds its object. */
  win?: EventTarget & BridgeHost
  request?: ServerRequest
  deviceId(): string
  syncer: RelaySync
  now?: () => number
  /** Something changed that a screen may show. */
  onChange?: () => void
  nativeCall?: NativeCall
}

interface NativeEvent {
  type: 'open' | 'line' | 'close' | 'connected' | 'disconnected'
  conn?: string
  line?: string
}

/** Towards the hub, a client has one connection. */
const HUB = 'hub'
const LOOK_EVERY_MS = 300_000
const KNOCK_EVERY_MS = 10_000
/** In an outage, a till that is to lead listens so long for one that was named since. */
const LISTEN_MS = 4_000

export function createLocalRelay(deps: LocalRelayDeps) {
  const { win, request, deviceId, syncer, now = Date.now } = deps
  const outgoing = createTurns()
  const incoming = createTurns()
  const life = createTurns()
  let role: 'off' | 'hub' | 'client' = 'off'
  let hub: RelayHub | null = null
  let client: RelayClient | null = null
  let started = false
  let cloudOk = false
  /** The hub that this till is, or looks for. */
  let follows: string | null = null
  let knockedAt = Number.NEGATIVE_INFINITY
  let knocking: ReturnType<typeof setTimeout> | undefined
  /** Hears who else leads, before this till does. */
  let listening: ((message: RelayMessage) => void) | null = null

  function notify(): void {
    try {
      deps.onChange?.()
    } catch {
      // A page that can't be drawn stops no relay.
    }
  }

  // ---------- the app ----------

  const app = () => win?.Tobrena as Record<string, (op: string, payload: string) => unknown> | undefined
  const available = (): boolean => Boolean(deps.nativeCall) || typeof app()?.relay === 'function'

  async function native(op: string, payload: object = {}): Promise<PlainObject> {
    const call = deps.nativeCall ? deps.nativeCall(op, payload) : app()?.relay?.(op, JSON.stringify(payload))
    const reply = parsed(await call)
    return isPlainObject(reply) ? reply : { ok: false, code: 'RELAY_BAD_REPLY' }
  }

  async function sign(text: string): Promise<string> {
    const { ok, signature, code, error } = await native('sign', { text })
    if (!ok) throw new RelayError(String(code || 'RELAY_UNSUPPORTED'), String(error || 'signing is unavailable'))
    return String(signature)
  }

  const tills = createKnownTills({
    native,
    request,
    now,
    // Whoever was greeted with the old key would wait for ever: they come back, and are greeted anew.
    async keyChanged() {
      for (const conn of hub?.connections() ?? []) await native('drop', { conn })
    },
  })
  const { roster } = tills
  const refreshRoster = tills.refresh

  // ---------- lines ----------

  /** Frames leave in the order in which they were made: an entry before its acknowledgement. */
  function send(conn: string, message: RelayMessage): void {
    const line = tills.seal(message)
    if (!line) return
    line.catch(() => undefined)
    void outgoing.inTurn(async () => native('send', { conn, line: await line })).catch(() => undefined)
  }

  /**
   * The hub has another key: one of the two missed that the shop changed it. A hub that can't read this line asks the server
   * too, and has this till come anew.
   */
  function knock(): void {
    knocking ??= setTimeout(
      () => {
        knocking = undefined
        knockedAt = now()
        if (client) send(HUB, { t: 'ping' })
      },
      Math.max(0, knockedAt + KNOCK_EVERY_MS - now()),
    )
  }

  async function atHub(relay: RelayHub, { type, conn = '', line = '' }: NativeEvent): Promise<void> {
    if (type === 'open') relay.connect(conn)
    if (type === 'close') relay.close(conn)
    if (type !== 'line') return
    const message = await tills.open(line).catch(() => null)
    if (message?.t === 'named') return yieldTo(message)
    const answer = message ? await relay.message(conn, message) : { close: true }
    if (answer.close) await native('drop', { conn })
    // What this till did while nobody heard it.
    if (message?.t === 'hello' && !answer.close) void syncer.flushRelay()
  }

  async function atClient(relay: RelayClient, { type, line = '' }: NativeEvent): Promise<void> {
    if (type === 'disconnected') relay.disconnected()
    if (type !== 'line') return
    const message = await tills.open(line).catch(() => null)
    if (message) await relay.message(message)
    else knock()
  }

  function event(detail: NativeEvent): void {
    // Whoever waits for the hub must hear at once that it is gone, not after what it said last.
    if (detail?.type === 'disconnected') client?.disconnected()
    void incoming
      .inTurn(async () => {
        if (!roster() || role === 'off') return
        if (hub) await atHub(hub, detail)
        if (client) await atClient(client, detail)
        if (detail.type === 'line') listening?.(await tills.open(detail.line ?? ''))
        notify()
      })
      .catch(() => undefined)
  }

  win?.addEventListener('tobrena-relay', (told) => event((told as CustomEvent<NativeEvent>).detail))

  // ---------- hub or client ----------

  const state = (): State => syncer.envelope()?.state ?? ({} as State)

  async function lead(now_: Roster): Promise<void> {
    const { storeId, port = RELAY_PORT } = now_
    const relay = createRelayHub({
      deviceId: deviceId(),
      storeId,
      roster: () => roster() ?? now_,
      refresh: refreshRoster,
      store: nativeStore(native),
      validate: syncer.validate,
      state,
      accepted: (entry) => syncer.ingest(entry),
      snapshot: () => relaySnapshot(state(), storeId),
      send,
      now,
    })
    role = 'hub'
    await relay.load()
    hub = relay
    await native('start', { port, service: RELAY_SERVICE, storeId, name: `tobrena-${storeId}` })
    void syncer.flushRelay()
  }

  /** An entry counts only where its till signed it; a till that the roster doesn't know yet is believed. */
  async function proven(entry: RelayEntry): Promise<TakenEntry> {
    const { cmd, from, sig } = entry
    const known = roster()?.devices.find((device) => device.deviceId === from)?.publicKey
    if (!known) return entry
    const isTheirs =
      cmd?.deviceId === from && cmd.id === entry.id && (await verifySignature(known, commandText(cmd), sig))
    return isTheirs ? entry : { ...entry, unproven: true }
  }

  async function follow({ storeId, hubHost, port = RELAY_PORT }: Roster): Promise<void> {
    role = 'client'
    client = createRelayClient({
      deviceId: deviceId(),
      identity: { sign },
      send: (message) => send(HUB, message),
      entries: async (rows, position) => syncer.ingest(await Promise.all(rows.map(proven)), position),
      snapshot: (tables) => syncer.ingestSnapshot(tables),
      reset: syncer.resetPeers,
      remember: syncer.relayPosition,
      position: () => syncer.envelope()?.relay ?? {},
      onStatus(status) {
        notify()
        if (status === 'relay') void syncer.flushRelay()
      },
    })
    await native('join', { service: RELAY_SERVICE, storeId, host: hubHost ?? null, port })
  }

  // ---------- two that lead ----------

  const isLater = ({ since }: PlainObject): boolean => String(since ?? '') > String(roster()?.hubSince ?? '')

  const holdTo = ({ hub: named, since }: RelayMessage) => tills.holdTo(String(named), String(since))

  /** Another till was named while this one was away from the server: that one holds. */
  async function yieldTo(named: RelayMessage): Promise<void> {
    if (!isLater(named)) return
    await holdTo(named)
    void stop().then(start).catch(console.error)
  }

  /** Whether somebody leads this room already who was named later; whoever was named before is told so. */
  async function isReplaced({ storeId, hubHost, port = RELAY_PORT }: Roster): Promise<boolean> {
    const heard = new Promise<RelayMessage | null>((resolve) => {
      listening = (message) => message.t === 'challenge' && resolve(message)
      setTimeout(resolve, LISTEN_MS, null)
    })
    // A till without any network can't even look, and leads.
    await native('join', { service: RELAY_SERVICE, storeId, host: hubHost ?? null, port }).catch(() => undefined)
    const other = await heard
    listening = null
    if (!other || other.hub === deviceId()) return false
    if (isLater(other)) {
      await holdTo(other)
      return true
    }
    send(HUB, { t: 'named', hub: deviceId(), since: roster()?.hubSince })
    await outgoing.idle()
    return false
  }

  async function begin(): Promise<void> {
    await tills.load()
    // Until the hub is found, this till is alone with the tables that others wrote down.
    if (started && roster()?.hubDeviceId) role = 'client'
    const isCurrent = await refreshRoster()
    if (!started) return
    const found = roster()
    if (!found?.hubDeviceId) {
      role = 'off'
      return
    }
    const leads = found.hubDeviceId === deviceId() && (isCurrent || !(await isReplaced(found)))
    if (!started) return
    const now_ = roster() ?? found
    follows = now_.hubDeviceId ?? null
    await (leads ? lead(now_) : follow(now_))
  }

  /** From here on nothing reaches this workspace, whatever is still on its way. */
  function cut(): void {
    const following = client
    role = 'off'
    follows = null
    hub = null
    client = null
    listening = null
    clearTimeout(knocking)
    knocking = undefined
    following?.disconnected()
  }

  async function start(): Promise<RelayMode> {
    if (!started && available()) {
      started = true
      await life.inTurn(begin)
      notify()
    }
    return mode()
  }

  async function stop(): Promise<void> {
    if (!started) return
    started = false
    cut()
    await life.inTurn(async () => {
      cut()
      await native('stop')
      await outgoing.idle()
      await incoming.idle()
    })
    notify()
  }

  /** Somebody may have named another hub since, or none. */
  async function lookAgain(): Promise<void> {
    await refreshRoster()
    if (!started || (roster()?.hubDeviceId || null) === follows) return
    await stop()
    await start()
  }

  // ---------- what others ask ----------

  function mode(): RelayMode {
    if (role === 'off') return 'off'
    // Without power or network in the room, one till still closes its tables: the hub, also where it hears nobody.
    if (hub || client?.status() === 'relay') return 'relay'
    return cloudOk ? 'cloud' : 'alone'
  }

  async function submit(command: ClientCommand): Promise<Verdict> {
    if (hub) return hub.submit(command, await sign(commandText(command)), deviceId())
    if (client) return client.submit(command)
    throw unreachable()
  }

  /** Names the shop's hub, or none; the server says who may. */
  async function designate(hubDeviceId: string | null, proof: { staffId?: string; grant?: string } = {}) {
    const answer = await request?.('POST', '/api/relay/designate', { hubDeviceId, ...proof })
    await stop()
    tills.forget()
    await start()
    return answer
  }

  function cloud(reached: boolean): void {
    // Switched on in an outage, this till may lead though another one was named since.
    const wait = tills.isAnswered() ? LOOK_EVERY_MS : KNOCK_EVERY_MS
    if (reached && started && now() - tills.lastAsked() > wait) void lookAgain().catch(console.error)
    if (reached === cloudOk) return
    cloudOk = reached
    if (hub && reached) void syncer.flushRelay()
    if (role !== 'off') notify()
  }

  function status() {
    return {
      role,
      mode: mode(),
      hub: roster()?.hubDeviceId || null,
      storeId: roster()?.storeId ?? null,
      lastLseq: syncer.envelope()?.relay?.lastLseq ?? 0,
      ...hub?.status(),
    }
  }

  async function idle(): Promise<void> {
    await incoming.idle()
    await client?.idle()
    await outgoing.idle()
  }

  return {
    available,
    start,
    stop,
    event,
    mode,
    submit,
    resync: () => void (client?.status() === 'relay' && client.resync()),
    designate,
    cloud,
    status,
    role: () => role,
    refreshRoster,
    idle,
  }
}

export type LocalRelay = ReturnType<typeof createLocalRelay>
