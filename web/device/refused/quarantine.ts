import { isOrphanedOpening } from '../../../shared/cash/drawer.ts'
import { findTableName } from '../../../shared/plugins/restaurant/floor.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { nameOfTable } from '../../../shared/tickets/paid-anyway.ts'
import type { Refusal } from '../../../shared/wire/exchange.ts'
import { saleFacts } from '../../../shared/wire/money-facts.ts'
import { saleNumber } from '../../../shared/wire/receipt-prefix.ts'
import { leavesNoTrace } from '../../../shared/wire/transient-commands.ts'
import { type Envelope, isSettled, type RejectedRow, type SentAgain } from '../envelope.ts'
import { failure } from '../failure.ts'
import { withoutJudged } from '../relay/layer.ts'
import { payingSaleId, withOriginalTable } from './paid-orders.ts'
import { withTableDetails } from './refused-tables.ts'
import { slipsOfOrder } from './repeat-slips.ts'

/**
 * Refused commands stay on the device, with the money they took, until somebody sends them again. An example:
 * `shared/tickets/late-tills.md`.
 */

const withoutIds = (ids: readonly string[] | undefined, removed: ReadonlySet<string>) =>
  (ids ?? []).filter((id) => !removed.has(id))

/** Removes commands from the queue that the server has judged. */
export function withoutQueued(envelope: Envelope, ids: Iterable<string>): Envelope {
  const judgedIds = new Set(ids)
  if (!judgedIds.size) return envelope
  // Only the server could apply these, so their effects need a pull of the whole state.
  const notAppliedIds = [...(envelope.serverApplied ?? []), ...(envelope.conflicts ?? []).map(({ id }) => id)]
  const numbers = envelope.outbox.flatMap((command) => (judgedIds.has(command.id) ? (saleNumber(command) ?? []) : []))
  return {
    ...envelope,
    outbox: envelope.outbox.filter((command) => !judgedIds.has(command.id)),
    ...(notAppliedIds.some((id) => judgedIds.has(id)) && { pullTag: null }),
    ...(numbers.length && { sentNumbers: [...(envelope.sentNumbers ?? []), ...numbers] }),
    ...(envelope.serverApplied && { serverApplied: withoutIds(envelope.serverApplied, judgedIds) }),
    ...(envelope.sentAgain && { sentAgain: envelope.sentAgain.filter((row) => !judgedIds.has(row.id)) }),
    ...(envelope.relay && { relay: withoutJudged(envelope.relay, judgedIds, envelope.deviceId) }),
  }
}

/** Empty if the command took no money, or can't be priced any more. */
function moneyFactsOf(envelope: Envelope, command: ClientCommand): Omit<SentAgain, 'id'> {
  const recorded = envelope.sentAgain?.find((row) => row.id === command.id)
  if (recorded) return recorded
  try {
    return saleFacts(envelope.state, command, envelope.catalogSnapshots?.[command.catalogVersion ?? '']) ?? {}
  } catch {
    return {}
  }
}

/**
 * Returns `sentAgain` with the money that these commands took, which can't be found later if the server refuses them.
 * Empty if they took none.
 */
export function withMoneyOf(envelope: Envelope, commands: readonly { id: string }[]): Pick<Envelope, 'sentAgain'> {
  const { outbox, sentAgain = [] } = envelope
  const money = commands.flatMap(({ id }): SentAgain[] => {
    const command = outbox.find((entry) => entry.id === id)
    const facts = command && !sentAgain.some((row) => row.id === id) && moneyFactsOf(envelope, command)
    return facts && (facts.sale || facts.part) ? [{ ...facts, id }] : []
  })
  return money.length ? { sentAgain: [...sentAgain, ...money] } : {}
}

function withDrawerOpening(row: RejectedRow, openings: readonly ClientCommand[]): RejectedRow {
  const opened = openings.find(({ data }) => data.refId === (row.command.data.id ?? row.id))
  return opened ? { ...row, opened } : row
}

/** Moves refused commands from the queue to the list of refusals. Those that leave no trace are dropped. */
export function quarantine(envelope: Envelope, refusals: readonly Refusal[], at: string): Envelope {
  if (!refusals.length) return envelope
  const rows = refusals.flatMap((refusal): RejectedRow[] => {
    // Another window may already have moved the command.
    const command = envelope.outbox.find((entry) => entry.id === refusal.id)
    if (!command || leavesNoTrace(command, refusal.code)) return []
    const { id, code = 'COMMAND_REJECTED', message, error, status } = refusal
    const facts = moneyFactsOf(envelope, command)
    const listed = withOriginalTable(envelope, withTableDetails(envelope, command))
    const paidBy = payingSaleId(envelope, command)
    // In this till's state, a refused sale has already closed its table.
    const closedTable = () => nameOfTable(envelope.state, String(command.data.ticketId ?? ''), command.at)
    const table = findTableName(envelope.state, command.data) ?? closedTable()
    const told = slipsOfOrder(envelope, command)
    const reason = { code, message: message ?? error ?? '', status: status ?? null, at }
    const circumstances = { ...(table && { table }), ...(paidBy && { paidBy }), ...(told.length && { told }) }
    return [{ id, ...reason, command: listed, ...facts, ...circumstances }]
  })
  const ids = refusals.map(({ id }) => id)
  const movedIds = new Set(rows.map((row) => row.id))
  const others = (envelope.rejected ?? []).filter((row) => !movedIds.has(row.id))
  const openings = refusals.flatMap(({ id, code }) =>
    envelope.outbox.filter((command) => command.id === id && isOrphanedOpening(command, code)),
  )
  return {
    ...withoutQueued(envelope, ids),
    // The next pull brings the whole state, without the effects of these commands.
    pullTag: null,
    rejected: [...others, ...rows].map((row) => withDrawerOpening(row, openings)),
  }
}

export function markRefusals(envelope: Envelope, ids: ReadonlySet<string>, change: Partial<RejectedRow>): Envelope {
  if (!envelope.rejected?.some((row) => ids.has(row.id))) return envelope
  return { ...envelope, rejected: envelope.rejected.map((row) => (ids.has(row.id) ? { ...row, ...change } : row)) }
}

export const markLeftToManager = (envelope: Envelope, id: string): Envelope =>
  markRefusals(envelope, new Set([id]), { kept: true })

/** A sign-out may erase only refusals that are in a backup. */
export const markExported = (envelope: Envelope, ids: Iterable<string>): Envelope =>
  markRefusals(envelope, new Set(ids), { exported: true })

export function countOpenRefusals(envelope: Envelope | null): number {
  return envelope?.rejected?.filter((row) => !isSettled(row)).length ?? 0
}

/** Counts what another server would never get: queued commands and open refusals, also during practice. */
export function pendingForServer(envelope: Envelope | null): number {
  const real = envelope?.trainingOf ?? envelope
  if (!real || real.demo) return 0
  return (real.outbox?.length ?? 0) + countOpenRefusals(real)
}

/** Throws before a change of server or account that would lose waiting commands. */
export function assertNothingPending(
  envelope: Envelope | null,
  errorKey: 'enroll.serverOutbox' | 'consoleLogin.otherPending' = 'enroll.serverOutbox',
): void {
  const count = pendingForServer(envelope)
  if (count) throw failure(errorKey, {}, { count })
}
