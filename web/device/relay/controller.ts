import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { commandText, RELAY_PORT, RELAY_SERVICE, type Roster } from '../../../shared/wire/relay-texts.ts'
import type { RelayEntry, TakenEntry } from '../envelope.ts'
import type { BridgeHost } from '../hardware/bridge.ts'
import { parseIfJson } from '../parse-if-json.ts'
import type { SyncEngine } from '../sync/sync.ts'
import type { ServerRequest } from '../transport.ts'
import { createTurns } from '../turns.ts'
import { createRelayClient, type RelayClient, type Verdict } from './client.ts'
import { createRelayHub, type RelayHub } from './hub.ts'
import { createKnownTills } from './known-tills.ts'
import { nativeStore } from './native-log.ts'
import { RelayError, type RelayMessage, relaySnapshot, unreachable, verifySignature } from './protocol.ts'
import type { RelayMode } from './routing.ts'

/** The relay on a till with the Android app. The server decides whether it is the shop's hub or a client. */

type NativeCall = (op: string, payload: object) => unknown

type RelaySync = Pick<
  SyncEngine,
  | 'envelope'
  | 'validate'
  | 'recoverCommands'
  | 'ingest'
  | 'ingestSnapshot'
  | 'relayPosition'
  | 'resetPeers'
  | 'flushRelay'
>

interface LocalRelayDeps {
  /** Has the app's events and its bridge object. */
  win?: EventTarget & BridgeHost
  request?: ServerRequest
  deviceId(): string
  syncer: RelaySync
  now?: () => number
  /** Called after changes that a screen may show. */
  onChange?: () => void
  nativeCall?: NativeCall
}

interface NativeEvent {
  type: 'open' | 'line' | 'close' | 'connected' | 'disconnected'
  conn?: string
  line?: string
}

/** The name of a client's only connection. */
const HUB = 'hub'
const ROSTER_CHECK_MS = 300_000
const PING_INTERVAL_MS = 10_000
/** How long a hub that starts offline listens for a newer hub. */
const LISTEN_MS = 4_000

export function createLocalRelay(deps: LocalRelayDeps) {
  const { win, request, deviceId, syncer, now = Date.now } = deps
  const outgoing = createTurns()
  const incoming = createTurns()
  const lifecycle = createTurns()
  let role: 'off' | 'hub' | 'client' = 'off'
  let hub: RelayHub | null = null
  let client: RelayClient | null = null
  let started = false
  let cloudOk = false
  /** The id of the hub, which may be this till. */
  let currentHubId: string | null = null
  let pingedAt = Number.NEGATIVE_INFINITY
  let pingTimer: ReturnType<typeof setTimeout> | undefined
  /** Gets the messages of another hub before this till becomes one. */
  let onChallenge: ((message: RelayMessage) => void) | null = null

  function notify(): void {
    try {
      deps.onChange?.()
    } catch {
      // Errors while drawing don't stop the relay.
    }
  }

  // ---------- the app ----------

  const app = () => win?.Tobrena as Record<string, (op: string, payload: string) => unknown> | undefined
  const available = (): boolean => Boolean(deps.nativeCall) || typeof app()?.relay === 'function'

  async function callNative(op: string, payload: object = {}): Promise<PlainObject> {
    const call = deps.nativeCall ? deps.nativeCall(op, payload) : app()?.relay?.(op, JSON.stringify(payload))
    const reply = parseIfJson(await call)
    return isPlainObject(reply) ? reply : { ok: false, code: 'RELAY_BAD_REPLY' }
  }

  async function sign(text: string): Promise<string> {
    const { ok, signature, code, error } = await callNative('sign', { text })
    if (!ok) throw new RelayError(String(code || 'RELAY_UNSUPPORTED'), String(error || 'signing is unavailable'))
    return String(signature)
  }

  const tills = createKnownTills({
    callNative,
    request,
    now,
    // Clients that were greeted with the old key have to reconnect.
    async onKeyChange() {
      for (const conn of hub?.connections() ?? []) await callNative('drop', { conn })
    },
  })
  const { roster } = tills
  const refreshRoster = tills.refresh

  // ---------- messages ----------

  /** Keeps the order of messages: an entry goes before its acknowledgement. */
  function send(conn: string, message: RelayMessage): void {
    const line = tills.seal(message)
    if (!line) return
    line.catch(() => undefined)
    void outgoing.inTurn(async () => callNative('send', { conn, line: await line })).catch(() => undefined)
  }

  /**
   * Called if the hub uses another key, since one of the two missed a change. A hub that can't read this line asks the
   * server for the key, and drops the connection, so that this till connects anew.
   */
  function pingHub(): void {
    pingTimer ??= setTimeout(
      () => {
        pingTimer = undefined
        pingedAt = now()
        if (client) send(HUB, { t: 'ping' })
      },
      Math.max(0, pingedAt + PING_INTERVAL_MS - now()),
    )
  }

  async function handleAsHub(relay: RelayHub, { type, conn = '', line = '' }: NativeEvent): Promise<void> {
    if (type === 'open') relay.connect(conn)
    if (type === 'close') relay.close(conn)
    if (type !== 'line') return
    const message = await tills.open(line).catch(() => null)
    if (message?.t === 'named') return switchHub(message)
    const answer = message ? await relay.message(conn, message) : { close: true }
    if (answer.close) await callNative('drop', { conn })
    // Sends commands that were made without clients.
    if (message?.t === 'hello' && !answer.close) void syncer.flushRelay()
  }

  async function handleAsClient(relay: RelayClient, { type, line = '' }: NativeEvent): Promise<void> {
    if (type === 'disconnected') relay.disconnected()
    if (type !== 'line') return
    const message = await tills.open(line).catch(() => null)
    if (message) await relay.message(message)
    else pingHub()
  }

  /** Handles an event of the Android app after all earlier ones. */
  function event(detail: NativeEvent): void {
    // Fails pending requests at once, not after earlier messages.
    if (detail?.type === 'disconnected') client?.disconnected()
    void incoming
      .inTurn(async () => {
        if (!roster() || role === 'off') return
        if (hub) await handleAsHub(hub, detail)
        if (client) await handleAsClient(client, detail)
        if (detail.type === 'line') onChallenge?.(await tills.open(detail.line ?? ''))
        notify()
      })
      .catch(() => undefined)
  }

  win?.addEventListener('tobrena-relay', (message) => event((message as CustomEvent<NativeEvent>).detail))

  // ---------- hub or client ----------

  const state = (): State => syncer.envelope()?.state ?? ({} as State)

  async function startHub(current: Roster): Promise<void> {
    const { storeId, port = RELAY_PORT } = current
    const relay = createRelayHub({
      deviceId: deviceId(),
      storeId,
      roster: () => roster() ?? current,
      refresh: refreshRoster,
      store: nativeStore(callNative),
      validate: syncer.validate,
      state,
      accepted: syncer.ingest,
      position: () => syncer.envelope()?.relay ?? {},
      snapshot: () => relaySnapshot(state(), storeId),
      send,
      now,
    })
    role = 'hub'
    await relay.load()
    hub = relay
    await callNative('start', { port, service: RELAY_SERVICE, storeId, name: `tobrena-${storeId}` })
    void syncer.flushRelay()
  }

  /** Marks entries that weren't signed by their till. Tills that aren't in the roster yet are trusted. */
  async function markIfUnproven(entry: RelayEntry): Promise<TakenEntry> {
    const { cmd, from, sig } = entry
    const publicKey = roster()?.devices.find((device) => device.deviceId === from)?.publicKey
    if (!publicKey) return entry
    const isSigned =
      cmd?.deviceId === from && cmd.id === entry.id && (await verifySignature(publicKey, commandText(cmd), sig))
    return isSigned ? entry : { ...entry, unproven: true }
  }

  async function startClient({ storeId, hubHost, port = RELAY_PORT }: Roster): Promise<void> {
    role = 'client'
    client = createRelayClient({
      deviceId: deviceId(),
      identity: { sign },
      send: (message) => send(HUB, message),
      entries: async (rows, position) => syncer.ingest(await Promise.all(rows.map(markIfUnproven)), position),
      snapshot: (tables) => syncer.ingestSnapshot(tables),
      reset: syncer.resetPeers,
      remember: syncer.relayPosition,
      position: () => syncer.envelope()?.relay ?? {},
      onStatus(status) {
        notify()
        if (status === 'relay') void syncer.flushRelay()
      },
    })
    await callNative('join', { service: RELAY_SERVICE, storeId, host: hubHost ?? null, port })
  }

  // ---------- conflicting hubs ----------

  const isNamedLater = ({ since }: PlainObject): boolean => String(since ?? '') > String(roster()?.hubSince ?? '')

  const acceptHub = ({ hub: hubId, since }: RelayMessage) => tills.setHub(String(hubId), String(since))

  /** Another till became the hub while this one was offline. */
  async function switchHub(message: RelayMessage): Promise<void> {
    if (!isNamedLater(message)) return
    await acceptHub(message)
    void stop().then(start).catch(console.error)
  }

  /**
   * Looks for another active hub. If that was named later, accepts it and returns true. If it was named earlier, tells
   * it about this one.
   */
  async function yieldToNewerHub({ storeId, hubHost, port = RELAY_PORT }: Roster): Promise<boolean> {
    const challenge = new Promise<RelayMessage | null>((resolve) => {
      onChallenge = (message) => message.t === 'challenge' && resolve(message)
      setTimeout(resolve, LISTEN_MS, null)
    })
    // Without any network the search fails, and this till is the hub.
    await callNative('join', { service: RELAY_SERVICE, storeId, host: hubHost ?? null, port }).catch(() => undefined)
    const otherHub = await challenge
    onChallenge = null
    if (!otherHub || otherHub.hub === deviceId()) return false
    if (isNamedLater(otherHub)) {
      await acceptHub(otherHub)
      return true
    }
    send(HUB, { t: 'named', hub: deviceId(), since: roster()?.hubSince })
    await outgoing.idle()
    return false
  }

  /** Becomes the hub or a client, or neither if the shop has no hub. */
  async function startRole(): Promise<void> {
    await syncer.recoverCommands().catch(console.error)
    await tills.load()
    // Until the hub is found, this till can't change other tills' tables.
    if (started && roster()?.hubDeviceId) role = 'client'
    const isCurrent = await refreshRoster()
    if (!started) return
    const initial = roster()
    if (!initial?.hubDeviceId) {
      role = 'off'
      return
    }
    const isHub = initial.hubDeviceId === deviceId() && (isCurrent || !(await yieldToNewerHub(initial)))
    if (!started) return
    const current = roster() ?? initial
    currentHubId = current.hubDeviceId ?? null
    await (isHub ? startHub(current) : startClient(current))
  }

  /** Ends the role at once. Messages that are still under way are dropped. */
  function detach(): void {
    const formerClient = client
    role = 'off'
    currentHubId = null
    hub = null
    client = null
    onChallenge = null
    clearTimeout(pingTimer)
    pingTimer = undefined
    formerClient?.disconnected()
  }

  async function start(): Promise<RelayMode> {
    if (!started && available()) {
      started = true
      await lifecycle.inTurn(startRole)
      notify()
    }
    return mode()
  }

  async function stop(): Promise<void> {
    if (!started) return
    started = false
    detach()
    await lifecycle.inTurn(async () => {
      detach()
      await callNative('stop')
      await outgoing.idle()
      await incoming.idle()
    })
    notify()
  }

  /** Restarts if the shop has another hub by now, or none. */
  async function recheckHub(): Promise<void> {
    await refreshRoster()
    if (!started || (roster()?.hubDeviceId || null) === currentHubId) return
    await stop()
    await start()
  }

  // ---------- for the sync and the screens ----------

  function mode(): RelayMode {
    if (role === 'off') return 'off'
    // The hub can close tables even if it reaches no other till.
    if (hub || client?.status() === 'relay') return 'relay'
    return cloudOk ? 'cloud' : 'alone'
  }

  /** True if another till receives commands of this one directly. Without power in the room, the hub is alone. */
  const isHeard = (): boolean => (hub ? hub.peers().length > 0 : client?.status() === 'relay')

  async function submit(command: ClientCommand): Promise<Verdict> {
    if (hub) return hub.submit(command, await sign(commandText(command)), deviceId())
    if (client) return client.submit(command)
    throw unreachable()
  }

  /** Sets the shop's hub, or none. The server checks the right to do so. */
  async function designate(hubDeviceId: string | null, proof: { staffId?: string; grant?: string } = {}) {
    const answer = await request?.('POST', '/api/relay/designate', { hubDeviceId, ...proof })
    await stop()
    tills.forget()
    await start()
    return answer
  }

  /** Called after each request to the server, with whether it answered. Also checks now and then for another hub. */
  function cloud(reached: boolean): void {
    // After a time without the server, this till may be an outdated hub, so it checks sooner.
    const wait = cloudOk && tills.isAnswered() ? ROSTER_CHECK_MS : PING_INTERVAL_MS
    if (reached && started && now() - tills.lastAsked() > wait) void recheckHub().catch(console.error)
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

  /** Resolves once all messages are handled and sent. */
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
    isHeard,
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
