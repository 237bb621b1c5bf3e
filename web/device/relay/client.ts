import type { ClientCommand } from '../../../shared/state/command.ts'
import { commandText, helloText } from '../../../shared/wire/relay-texts.ts'
import type { RelayEntry } from '../envelope.ts'
import { createTurns } from '../turns.ts'
import { RelayError, type RelayMessage, type RelaySnapshot, type Signer, unreachable } from './protocol.ts'

/** A till that follows the hub: it takes what the others did in the hub's order, and asks it about its own. */

type ClientStatus = 'alone' | 'relay' | 'refused'

export interface Position {
  epoch: string | null
  lastLseq: number
}

export interface Verdict {
  lseq: number
  duplicate: boolean
}

interface RelayClientDeps {
  deviceId: string
  identity: Signer
  send(message: RelayMessage): void
  /** Takes what follows each other, and the place that it leads to, in one write. */
  entries(rows: readonly RelayEntry[], position: Position): Promise<unknown>
  snapshot(tables: RelaySnapshot, lseq: number): Promise<unknown>
  /** The hub counts anew. */
  reset(): Promise<unknown>
  position(): Partial<Position>
  remember(position: Position): Promise<unknown>
  onStatus(status: ClientStatus): void
  timeoutMs?: number
}

const ANSWER_MS = 4_000
const ENTRIES_AT_ONCE = 25

interface Pending {
  settle(verdict: Verdict): void
  fail(error: RelayError): void
  timer: ReturnType<typeof setTimeout>
}

export function createRelayClient(deps: RelayClientDeps) {
  const { deviceId, identity, send, timeoutMs = ANSWER_MS } = deps
  const { inTurn, idle } = createTurns()
  const pending = new Map<string, Pending>()
  let status: ClientStatus = 'alone'
  let hub: unknown = null

  function become(next: ClientStatus): void {
    if (next === status) return
    status = next
    deps.onStatus(next)
  }

  const place = (): Position => {
    const { epoch = null, lastLseq = 0 } = deps.position()
    return { epoch, lastLseq }
  }

  /** What follows the last entry without a hole; behind one, the hub is asked again. */
  async function take(rows: readonly RelayEntry[]): Promise<void> {
    const { epoch, lastLseq } = place()
    let last = lastLseq
    const next = rows.filter((row) => {
      if (row.lseq !== last + 1) return false
      last = row.lseq
      return true
    })
    // A morning's work at once would hold up whoever types.
    for (let at = 0; at < next.length; at += ENTRIES_AT_ONCE) {
      const some = next.slice(at, at + ENTRIES_AT_ONCE)
      await deps.entries(some, { epoch, lastLseq: some.at(-1)?.lseq ?? last })
    }
    if (rows.some((row) => row.lseq > last)) send({ t: 'since', lseq: last })
  }

  async function welcomed({ epoch }: RelayMessage): Promise<void> {
    if (place().epoch !== epoch) {
      await deps.reset()
      await deps.remember({ epoch: String(epoch), lastLseq: 0 })
    }
    become('relay')
  }

  async function replaceTables({ snapshot, lseq, epoch }: RelayMessage): Promise<void> {
    if (snapshot) await deps.snapshot(snapshot as RelaySnapshot, Number(lseq))
    await deps.remember({ epoch: String(epoch), lastLseq: Number(lseq) })
  }

  function settle(id: unknown, finish: (submission: Pending) => void): void {
    const submission = pending.get(String(id))
    if (!submission) return
    clearTimeout(submission.timer)
    pending.delete(String(id))
    finish(submission)
  }

  async function greet({ nonce, epoch }: RelayMessage): Promise<void> {
    const sig = await identity.sign(helloText(nonce, deviceId, epoch))
    const known = place()
    send({ t: 'hello', deviceId, sig, epoch: known.epoch, lastLseq: known.epoch === epoch ? known.lastLseq : 0 })
  }

  function refused({ id, code, message }: RelayMessage): void {
    if (id == null) become('refused')
    else settle(id, ({ fail }) => fail(new RelayError(String(code), String(message))))
  }

  async function message(msg: RelayMessage): Promise<void> {
    if (msg.hub !== undefined) hub = msg.hub
    if (msg.t === 'challenge') await greet(msg)
    if (msg.t === 'welcome') await inTurn(() => welcomed(msg))
    if (msg.t === 'entry') await inTurn(() => take([msg.entry as RelayEntry]))
    if (msg.t === 'entries') await inTurn(() => take(msg.list as RelayEntry[]))
    if (msg.t === 'gap') await inTurn(() => replaceTables(msg))
    if (msg.t === 'ack') {
      settle(msg.id, (submission) => submission.settle({ lseq: Number(msg.lseq), duplicate: Boolean(msg.duplicate) }))
    }
    if (msg.t === 'refuse') refused(msg)
  }

  function disconnected(): void {
    become('alone')
    for (const id of [...pending.keys()]) settle(id, ({ fail }) => fail(unreachable(true)))
  }

  async function submit(cmd: ClientCommand): Promise<Verdict> {
    if (status !== 'relay') throw unreachable()
    const sig = await identity.sign(commandText(cmd))
    // It may have gone while the device signed.
    if ((status as ClientStatus) !== 'relay') throw unreachable()
    return new Promise((resolve, reject) => {
      const unanswered = () => settle(cmd.id, ({ fail }) => fail(unreachable(true, 'local relay did not answer')))
      const timer = setTimeout(unanswered, timeoutMs)
      pending.set(cmd.id, { settle: resolve, fail: reject, timer })
      send({ t: 'submit', cmd, sig })
    })
  }

  return {
    message,
    disconnected,
    submit,
    resync: () => send({ t: 'snapshot' }),
    status: () => status,
    hub: () => hub,
    idle,
  }
}

export type RelayClient = ReturnType<typeof createRelayClient>
