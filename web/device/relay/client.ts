import type { ClientCommand } from '../../../shared/state/command.ts'
import { commandText, helloText } from '../../../shared/wire/relay-texts.ts'
import type { RelayEntry } from '../envelope.ts'
import { createTurns } from '../turns.ts'
import { RelayError, type RelayMessage, type RelaySnapshot, type Signer, unreachable } from './protocol.ts'

/**
 * The relay on a till that isn't the hub: it applies the other tills' commands in the hub's order, and submits its own.
 */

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
  /** Stores consecutive entries and the new position in one write. */
  entries(rows: readonly RelayEntry[], position: Position): Promise<unknown>
  snapshot(tables: RelaySnapshot, lseq: number): Promise<unknown>
  /** The hub started a new log. */
  reset(): Promise<unknown>
  position(): Partial<Position>
  remember(position: Position): Promise<unknown>
  onStatus(status: ClientStatus): void
  timeoutMs?: number
}

const ANSWER_MS = 4_000
const BATCH_ENTRIES = 25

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

  function setStatus(next: ClientStatus): void {
    if (next === status) return
    status = next
    deps.onStatus(next)
  }

  const currentPosition = (): Position => {
    const { epoch = null, lastLseq = 0 } = deps.position()
    return { epoch, lastLseq }
  }

  /** Applies entries up to the first gap, and requests the rest again. */
  async function applyEntries(rows: readonly RelayEntry[]): Promise<void> {
    const { epoch, lastLseq } = currentPosition()
    let last = lastLseq
    const next = rows.filter((row) => {
      if (row.lseq !== last + 1) return false
      last = row.lseq
      return true
    })
    // Small batches, since hundreds of entries at once would block typing.
    for (let start = 0; start < next.length; start += BATCH_ENTRIES) {
      const batch = next.slice(start, start + BATCH_ENTRIES)
      await deps.entries(batch, { epoch, lastLseq: batch.at(-1)?.lseq ?? last })
    }
    if (rows.some((row) => row.lseq > last)) send({ t: 'since', lseq: last })
  }

  async function handleWelcome({ epoch }: RelayMessage): Promise<void> {
    if (currentPosition().epoch !== epoch) {
      await deps.reset()
      await deps.remember({ epoch: String(epoch), lastLseq: 0 })
    }
    setStatus('relay')
  }

  /** The hub's log no longer reaches back to this till's position, so it sent its tables. */
  async function replaceTables({ snapshot, lseq, epoch }: RelayMessage): Promise<void> {
    if (snapshot) await deps.snapshot(snapshot as RelaySnapshot, Number(lseq))
    await deps.remember({ epoch: String(epoch), lastLseq: Number(lseq) })
  }

  /** Ends the wait for the hub's answer to a command. */
  function settle(id: unknown, finish: (submission: Pending) => void): void {
    const submission = pending.get(String(id))
    if (!submission) return
    clearTimeout(submission.timer)
    pending.delete(String(id))
    finish(submission)
  }

  async function sendHello({ nonce, epoch }: RelayMessage): Promise<void> {
    const sig = await identity.sign(helloText(nonce, deviceId, epoch))
    const position = currentPosition()
    send({
      t: 'hello',
      deviceId,
      sig,
      epoch: position.epoch,
      lastLseq: position.epoch === epoch ? position.lastLseq : 0,
    })
  }

  function handleRefusal({ id, code, message }: RelayMessage): void {
    if (id == null) setStatus('refused')
    else settle(id, ({ fail }) => fail(new RelayError(String(code), String(message))))
  }

  /** Handles a message of the hub. */
  async function message(msg: RelayMessage): Promise<void> {
    if (msg.hub !== undefined) hub = msg.hub
    if (msg.t === 'challenge') await sendHello(msg)
    if (msg.t === 'welcome') await inTurn(() => handleWelcome(msg))
    if (msg.t === 'entry') await inTurn(() => applyEntries([msg.entry as RelayEntry]))
    if (msg.t === 'entries') await inTurn(() => applyEntries(msg.list as RelayEntry[]))
    if (msg.t === 'gap') await inTurn(() => replaceTables(msg))
    if (msg.t === 'ack') {
      settle(msg.id, (submission) => submission.settle({ lseq: Number(msg.lseq), duplicate: Boolean(msg.duplicate) }))
    }
    if (msg.t === 'refuse') handleRefusal(msg)
  }

  /** Called when the connection is lost. The hub may still have accepted the commands that wait for its answer. */
  function disconnected(): void {
    setStatus('alone')
    for (const id of [...pending.keys()]) settle(id, ({ fail }) => fail(unreachable(true)))
  }

  async function submit(cmd: ClientCommand): Promise<Verdict> {
    if (status !== 'relay') throw unreachable()
    const sig = await identity.sign(commandText(cmd))
    // The connection may have been lost while signing.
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
