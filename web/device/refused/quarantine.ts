import { isOrphanedOpening } from '../../../shared/cash/drawer.ts'
import { tableNamed } from '../../../shared/plugins/restaurant/floor.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { Refusal } from '../../../shared/wire/exchange.ts'
import { saleFacts } from '../../../shared/wire/money-facts.ts'
import { leavesNoTrace } from '../../../shared/wire/passing.ts'
import { saleNumber } from '../../../shared/wire/receipt-prefix.ts'
import { type Envelope, isDecided, type RejectedRow, type SentAgain } from '../envelope.ts'
import { failure } from '../failure.ts'
import { withoutJudged } from '../relay/layer.ts'
import { saleOf, withOrder } from './paid-orders.ts'
import { withTable } from './refused-tables.ts'
import { toldOfOrder } from './tell-stations-again.ts'

/**
 * What the server refused stays on the device, with the money it had taken, until somebody sends it again. An example:
 * `shared/tickets/late-tills.md`.
 */

const withoutIds = (ids: readonly string[] | undefined, gone: ReadonlySet<string>) =>
  (ids ?? []).filter((id) => !gone.has(id))

/** The queue without the commands that the server has judged. */
export function settled(envelope: Envelope, ids: Iterable<string>): Envelope {
  const gone = new Set(ids)
  if (!gone.size) return envelope
  // Commands that only the server could apply: this device sees what they did once it pulls the whole state.
  const unseen = [...(envelope.serverApplied ?? []), ...(envelope.conflicts ?? []).map(({ id }) => id)]
  const numbers = envelope.outbox.flatMap((command) => (gone.has(command.id) ? (saleNumber(command) ?? []) : []))
  return {
    ...envelope,
    outbox: envelope.outbox.filter((command) => !gone.has(command.id)),
    ...(unseen.some((id) => gone.has(id)) && { pullTag: null }),
    ...(numbers.length && { sentNumbers: [...(envelope.sentNumbers ?? []), ...numbers] }),
    ...(envelope.serverApplied && { serverApplied: withoutIds(envelope.serverApplied, gone) }),
    ...(envelope.sentAgain && { sentAgain: envelope.sentAgain.filter((row) => !gone.has(row.id)) }),
    ...(envelope.relay && { relay: withoutJudged(envelope.relay, gone, envelope.deviceId) }),
  }
}

function factsOf(envelope: Envelope, command: ClientCommand): Omit<SentAgain, 'id'> {
  const known = envelope.sentAgain?.find((row) => row.id === command.id)
  if (known) return known
  try {
    return saleFacts(envelope.state, command, envelope.catalogSnapshots?.[command.catalogVersion ?? '']) ?? {}
  } catch {
    return {}
  }
}

/** Notes the money that these commands took, while this device's state still tells it: the server may refuse them later. */
export function withMoneyOf(envelope: Envelope, gone: readonly { id: string }[]): Pick<Envelope, 'sentAgain'> {
  const { outbox, sentAgain = [] } = envelope
  const money = gone.flatMap(({ id }): SentAgain[] => {
    const command = outbox.find((entry) => entry.id === id)
    const facts = command && !sentAgain.some((row) => row.id === id) && factsOf(envelope, command)
    return facts && (facts.sale || facts.part) ? [{ ...facts, id }] : []
  })
  return money.length ? { sentAgain: [...sentAgain, ...money] } : {}
}

function withOpening(row: RejectedRow, openings: readonly ClientCommand[]): RejectedRow {
  const opened = openings.find(({ data }) => data.refId === (row.command.data.id ?? row.id))
  return opened ? { ...row, opened } : row
}

export function quarantine(envelope: Envelope, refusals: readonly Refusal[], at: string): Envelope {
  if (!refusals.length) return envelope
  const rows = refusals.flatMap((refusal): RejectedRow[] => {
    // Another window may have moved the command here already.
    const command = envelope.outbox.find((entry) => entry.id === refusal.id)
    if (!command || leavesNoTrace(command, refusal.code)) return []
    const { id, code = 'COMMAND_REJECTED', message, error, status } = refusal
    const facts = factsOf(envelope, command)
    const kept = withOrder(envelope, withTable(envelope, command))
    const paidBy = saleOf(envelope, command)
    const table = tableNamed(envelope.state, command.data)
    const told = toldOfOrder(envelope, command)
    const why = { code, message: message ?? error ?? '', status: status ?? null, at }
    const known = { ...(table && { table }), ...(paidBy && { paidBy }), ...(told.length && { told }) }
    return [{ id, ...why, command: kept, ...facts, ...known }]
  })
  const ids = refusals.map(({ id }) => id)
  const moved = new Set(rows.map((row) => row.id))
  const others = (envelope.rejected ?? []).filter((row) => !moved.has(row.id))
  const openings = refusals.flatMap(({ id, code }) =>
    envelope.outbox.filter((command) => command.id === id && isOrphanedOpening(command, code)),
  )
  return {
    ...settled(envelope, ids),
    // What the refused commands did here must go, so the next pull brings the whole state.
    pullTag: null,
    rejected: [...others, ...rows].map((row) => withOpening(row, openings)),
  }
}

export function marked(envelope: Envelope, ids: ReadonlySet<string>, mark: Partial<RejectedRow>): Envelope {
  if (!envelope.rejected?.some((row) => ids.has(row.id))) return envelope
  return { ...envelope, rejected: envelope.rejected.map((row) => (ids.has(row.id) ? { ...row, ...mark } : row)) }
}

export const markKept = (envelope: Envelope, id: string): Envelope => marked(envelope, new Set([id]), { kept: true })

/** Only the refusals that a backup holds may be erased by a sign-out, not those that came after it. */
export const markExported = (envelope: Envelope, ids: Iterable<string>): Envelope =>
  marked(envelope, new Set(ids), { exported: true })

/** Refusals that nobody has looked at yet. */
export function openRefusals(envelope: Envelope | null): number {
  return envelope?.rejected?.filter((row) => !isDecided(row)).length ?? 0
}

/** What another server would lose: commands that wait, also while somebody practises, and refusals not settled yet. */
export function pendingForServer(envelope: Envelope | null): number {
  const real = envelope?.trainingOf ?? envelope
  if (!real || real.demo) return 0
  return (real.outbox?.length ?? 0) + openRefusals(real)
}

/** Refuses to change the server or the account while something waits here: it would never arrive. */
export function refuseLoss(
  envelope: Envelope | null,
  key: 'enroll.serverOutbox' | 'consoleLogin.otherPending' = 'enroll.serverOutbox',
): void {
  const count = pendingForServer(envelope)
  if (count) throw failure(key, {}, { count })
}
