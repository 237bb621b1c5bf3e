import { toBase64, utf8 } from '../../web/device/bytes.ts'

/**
 * The app's part of the relay: it finds the hub in its room, moves lines between the two, and keeps the till's key and the
 * hub's log. What it moves, it never reads.
 */

/** The room's network: everything that one app says reaches the others. */
export type Wire = Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>

export const newRelayMemory = () => ({
  key: null as { secret: JsonWebKey; publicKey: string } | null,
  roster: null as object | null,
  log: { epoch: '', lseq: 0, entries: [] as Array<{ lseq: number }> },
})
type RelayMemory = ReturnType<typeof newRelayMemory>

interface Told {
  type: 'find' | 'found' | 'line' | 'here' | 'gone'
  from: string
  to?: string
  storeId?: string
  line?: string
}

const CURVE = { name: 'ECDSA', namedCurve: 'P-256' }
/** Whoever says nothing for so many turns is gone. */
const PATIENCE = 5

export function createRelayApp(memory: RelayMemory, wire: Wire, tell: (detail: object) => void) {
  const id = crypto.randomUUID()
  /** `off` takes this device out of the room's network. */
  const network = { off: false }
  let listens: { as: 'hub' | 'client'; storeId: string } | null = null
  /** The others that this one is connected to, and for how many turns they have been silent. */
  const connections = new Map<string, number>()

  const say = (told: Omit<Told, 'from'>) => {
    if (!network.off) wire.postMessage({ ...told, from: id })
  }

  function lose(other: string): void {
    if (!connections.delete(other)) return
    tell(listens?.as === 'hub' ? { type: 'close', conn: other } : { type: 'disconnected' })
  }

  function meet(other: string): void {
    lose(other)
    connections.set(other, 0)
    tell(listens?.as === 'hub' ? { type: 'open', conn: other } : { type: 'connected' })
  }

  wire.addEventListener('message', ({ data }) => {
    const { type, from, to, storeId, line } = data as Told
    if (network.off || (to && to !== id)) return
    if (type === 'find' && listens?.as === 'hub' && listens.storeId === storeId) {
      say({ type: 'found', to: from })
      meet(from)
    }
    if (type === 'found' && listens?.as === 'client' && !connections.size) meet(from)
    if (!connections.has(from)) return
    connections.set(from, 0)
    if (type === 'gone') lose(from)
    if (type === 'line') tell({ type: 'line', line, ...(listens?.as === 'hub' && { conn: from }) })
  })

  /** From time to time: looks for the hub, and notices who fell silent. */
  function work(): void {
    for (const [other, silent] of connections) {
      say({ type: 'here', to: other })
      if (network.off || silent >= PATIENCE) lose(other)
      else connections.set(other, silent + 1)
    }
    if (listens?.as === 'client' && !connections.size) say({ type: 'find', storeId: listens.storeId })
  }

  function stop() {
    for (const other of [...connections.keys()]) {
      say({ type: 'gone', to: other })
      lose(other)
    }
    listens = null
    return { ok: true }
  }

  function listen(as: 'hub' | 'client', storeId: string) {
    stop()
    listens = { as, storeId }
    work()
    return { ok: true }
  }

  async function key() {
    if (!memory.key) {
      const { privateKey, publicKey } = await crypto.subtle.generateKey(CURVE, true, ['sign', 'verify'])
      const secret = await crypto.subtle.exportKey('jwk', privateKey)
      memory.key ??= { secret, publicKey: toBase64(await crypto.subtle.exportKey('spki', publicKey)) }
    }
    return memory.key
  }

  const operations = {
    publicKey: async () => ({ ok: true, publicKey: (await key()).publicKey }),
    async sign({ text }: { text: string }) {
      const secret = await crypto.subtle.importKey('jwk', (await key()).secret, CURVE, false, ['sign'])
      const signature = await crypto.subtle.sign({ ...CURVE, hash: 'SHA-256' }, secret, utf8(text))
      return { ok: true, signature: toBase64(signature) }
    },
    configure({ roster }: { roster: object }) {
      memory.roster = roster
      return { ok: true }
    },
    config: () => ({ ok: true, roster: memory.roster }),
    start: ({ storeId }: { storeId: string }) => listen('hub', storeId),
    join: ({ storeId }: { storeId: string }) => listen('client', storeId),
    send({ conn, line }: { conn: string; line: string }) {
      const [hub = ''] = connections.keys()
      const to = conn === 'hub' ? hub : conn
      if (connections.has(to)) say({ type: 'line', to, line })
      return { ok: connections.has(to) }
    },
    drop({ conn }: { conn: string }) {
      say({ type: 'gone', to: conn })
      lose(conn)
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
      Object.assign(memory.log, meta, { entries: [] })
      return { ok: true }
    },
    logPrune({ minLseq }: { minLseq: number }) {
      memory.log.entries = memory.log.entries.filter(({ lseq }) => lseq >= minLseq)
      return { ok: true }
    },
  }

  const call = (op: string, payload: object = {}): unknown =>
    (operations[op as keyof typeof operations] as ((payload: object) => unknown) | undefined)?.(payload) ?? {
      ok: false,
    }

  return { call, work, network }
}
