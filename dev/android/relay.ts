/*
 * Connects apps over a wire on which everyone hears everything, with one hub and its clients per
 * store. `enterRoom` sets the role; a client without a connection then sends `find` at each
 * `checkPeers`, and a hub of the same store replies with `found`. From there on both sides hold
 * each other in `connections`, and lines pass as events to the page. Regular `here` messages keep
 * a connection alive, so `checkPeers` has to run at intervals on both sides. Role and connections
 * end with the app, while key, roster and log live in `memory`.
 */
import { toBase64, utf8 } from '../../web/device/bytes.ts'

/**
 * The app's part of the relay: finds the hub in the room, transports lines between it and its tills, and stores the
 * till's key and the hub's log. It never reads the lines.
 */

/** The room's network: each message of an app reaches all others. */
export type Wire = Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>

export const newRelayMemory = () => ({
  key: null as { secret: JsonWebKey; publicKey: string } | null,
  roster: null as object | null,
  log: { epoch: '', lseq: 0, entries: [] as Array<{ lseq: number }> },
})
type RelayMemory = ReturnType<typeof newRelayMemory>

/**
 * A message without `to` is meant for all; `storeId` comes with `find` and `line` with `line`.
 */
interface RelayMessage {
  type: 'find' | 'found' | 'line' | 'here' | 'gone'
  from: string
  to?: string
  storeId?: string
  line?: string
}

const KEY_ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256' }
/** A device that sends nothing for so many turns is gone. */
const MAX_SILENT_TURNS = 5

export function createRelayApp(memory: RelayMemory, wire: Wire, emit: (detail: object) => void) {
  // New at each start, so others see a restarted app as another device.
  const id = crypto.randomUUID()
  /** `off` takes this device out of the room's network. */
  const network = { off: false }
  let role: { as: 'hub' | 'client'; storeId: string } | null = null
  /** Connected devices, with the turns since their last message. */
  const connections = new Map<string, number>()

  const post = (message: Omit<RelayMessage, 'from'>) => {
    if (!network.off) wire.postMessage({ ...message, from: id })
  }

  // Reports a loss once: for a device that isn't connected, nothing happens. The kind of event
  // depends on the role, which must therefore still be set.
  function dropPeer(peer: string): void {
    if (!connections.delete(peer)) return
    emit(role?.as === 'hub' ? { type: 'close', conn: peer } : { type: 'disconnected' })
  }

  function addPeer(peer: string): void {
    // A till that searches again has lost its connection, so the hub's page first hears `close`
    // for the old one and then `open`.
    dropPeer(peer)
    connections.set(peer, 0)
    emit(role?.as === 'hub' ? { type: 'open', conn: peer } : { type: 'connected' })
  }

  wire.addEventListener('message', ({ data }) => {
    const { type, from, to, storeId, line } = data as RelayMessage
    if (network.off || (to && to !== id)) return
    if (type === 'find' && role?.as === 'hub' && role.storeId === storeId) {
      // Sent before `open` is reported: if the page answers that event with a line, the till must
      // already know the hub, or it would ignore the line.
      post({ type: 'found', to: from })
      addPeer(from)
    }
    // The first hub to answer is taken. Later answers find a connection and are passed over.
    if (type === 'found' && role?.as === 'client' && !connections.size) addPeer(from)
    if (!connections.has(from)) return
    // Any message of a connected device proves that it is alive, not only `here`.
    connections.set(from, 0)
    if (type === 'gone') dropPeer(from)
    if (type === 'line') emit({ type: 'line', line, ...(role?.as === 'hub' && { conn: from }) })
  })

  /** Runs at intervals: looks for the hub, and drops devices that fell silent. */
  function checkPeers(): void {
    for (const [peer, silentTurns] of connections) {
      post({ type: 'here', to: peer })
      // The count goes from 0 to 5 in five silent turns, and the sixth drops the device. With the
      // network off, all are dropped at the next turn.
      if (network.off || silentTurns >= MAX_SILENT_TURNS) dropPeer(peer)
      else connections.set(peer, silentTurns + 1)
    }
    if (role?.as === 'client' && !connections.size) post({ type: 'find', storeId: role.storeId })
  }

  function stop() {
    // Goes through a copy of the keys, as `dropPeer` deletes from the map.
    for (const peer of [...connections.keys()]) {
      post({ type: 'gone', to: peer })
      dropPeer(peer)
    }
    role = null
    return { ok: true }
  }

  function enterRoom(as: 'hub' | 'client', storeId: string) {
    // Ends the former role first, so that its connections are closed with the events that belong
    // to it.
    stop()
    role = { as, storeId }
    // Sends a client's first `find` at once instead of at the next turn.
    checkPeers()
    return { ok: true }
  }

  async function ensureKey() {
    if (!memory.key) {
      // The key must be extractable, or the export of its private half would be refused. As a JWK
      // it survives when the memory is saved as JSON.
      const { privateKey, publicKey } = await crypto.subtle.generateKey(KEY_ALGORITHM, true, ['sign', 'verify'])
      const secret = await crypto.subtle.exportKey('jwk', privateKey)
      memory.key ??= { secret, publicKey: toBase64(await crypto.subtle.exportKey('spki', publicKey)) }
    }
    return memory.key
  }

  const operations = {
    publicKey: async () => ({ ok: true, publicKey: (await ensureKey()).publicKey }),
    async sign({ text }: { text: string }) {
      const secret = await crypto.subtle.importKey('jwk', (await ensureKey()).secret, KEY_ALGORITHM, false, ['sign'])
      // Web Crypto returns an ECDSA signature as the two plain numbers in a row, 64 bytes for this
      // curve, and not in DER form.
      const signature = await crypto.subtle.sign({ ...KEY_ALGORITHM, hash: 'SHA-256' }, secret, utf8(text))
      return { ok: true, signature: toBase64(signature) }
    },
    configure({ roster }: { roster: object }) {
      memory.roster = roster
      return { ok: true }
    },
    config: () => ({ ok: true, roster: memory.roster }),
    start: ({ storeId }: { storeId: string }) => enterRoom('hub', storeId),
    join: ({ storeId }: { storeId: string }) => enterRoom('client', storeId),
    send({ conn, line }: { conn: string; line: string }) {
      const [hub = ''] = connections.keys()
      // A client calls its only connection `hub`, as its page isn't told the device's id; a hub
      // names the till by the id from `open`.
      const to = conn === 'hub' ? hub : conn
      if (connections.has(to)) post({ type: 'line', to, line })
      // Tells that the device counts as connected, not that the line arrived.
      return { ok: connections.has(to) }
    },
    drop({ conn }: { conn: string }) {
      post({ type: 'gone', to: conn })
      dropPeer(conn)
      return { ok: true }
    },
    stop,
    logLoad: () => ({ ok: Boolean(memory.log.epoch), ...memory.log, log: memory.log.entries }),
    logAppend({ entry, meta }: { entry: { lseq: number }; meta: object }) {
      memory.log.entries.push(entry)
      Object.assign(memory.log, meta)
      return { ok: true }
    },
    logReset({ meta }: { meta: object }) {
      // The empty list comes last, so it wins over any entries in `meta`.
      Object.assign(memory.log, meta, { entries: [] })
      return { ok: true }
    },
    logPrune({ minLseq }: { minLseq: number }) {
      // The entry with `minLseq` itself is kept.
      memory.log.entries = memory.log.entries.filter(({ lseq }) => lseq >= minLseq)
      return { ok: true }
    },
  }

  // An unknown operation is answered with `ok: false` instead of an exception. `publicKey` and
  // `sign` return promises, the others plain objects.
  const call = (op: string, payload: object = {}): unknown =>
    (operations[op as keyof typeof operations] as ((payload: object) => unknown) | undefined)?.(payload) ?? {
      ok: false,
    }

  return { call, checkPeers, network }
}
