/*
 * Two handlers append to the state: one adds a row to `bills`, the other a row to `billReleases`.
 * Each checks its data and can refuse before it pushes, so a refused command adds no row. A
 * release refers to its bill by id and copies the bill's store, revision and version; the bill row
 * itself stays unchanged.
 */
import { fail } from '../core/errors.ts'
import { allowKeys, assertId, assertInteger, assertString, findById, MAX_MONEY } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { storeIdOf } from '../state/shops.ts'
import { billNumber, billRelease, latestBill, ticketBills } from '../tickets/bills.ts'
import { wasOpen } from '../tickets/ticket-guards.ts'

const MAX_REVISION = 1_000_000_000

interface BillData {
  ticketId: string
  revision: number
  total: number
}

/**
 * `ticket.bill`: records a bill that was printed. If it was printed offline, its ticket may be paid by now; only an
 * unknown ticket is refused.
 */
export function recordBill(state: State, command: Command<BillData>): void {
  const data = allowKeys(command.data, ['ticketId', 'revision', 'total'], 'data')
  const ticketId = assertId(data.ticketId, 'data.ticketId')
  const revision = assertInteger(data.revision, 'data.revision', { min: 0, max: MAX_REVISION })
  const total = assertInteger(data.total, 'data.total', { min: -MAX_MONEY, max: MAX_MONEY })
  const ticket = findById(state.tickets, ticketId)
  // Read before the push below, so `billNumber` gets only the earlier bills. They also show that
  // the ticket existed when its own row is gone.
  const bills = ticketBills(state, ticketId)
  if (!ticket && !bills.length && !wasOpen(state, ticketId)) fail('UNKNOWN_TICKET', 'Ticket not found')

  const { id, actor, deviceId, at } = command
  const storeId = ticket ? storeIdOf(ticket) : null
  state.bills ??= []
  state.bills.push({ id, ticketId, storeId, revision, ...billNumber(bills, revision), total, actor, deviceId, at })
}

const MAX_REASON_LENGTH = 200

interface ReleaseData {
  ticketId: string
  reason?: string
}

/** `ticket.unbill`: cancels the guests' bill, so that the ticket can be merged or split again. */
export function releaseBill(state: State, command: Command<ReleaseData>): void {
  const data = allowKeys(command.data, ['ticketId', 'reason'], 'data')
  const ticketId = assertId(data.ticketId, 'data.ticketId')
  // The length is checked before trimming, so 201 spaces are refused although they would trim to
  // nothing.
  const reason = assertString(data.reason ?? '', 'data.reason', { max: MAX_REASON_LENGTH }).trim()
  const bill = latestBill(state, ticketId)
  if (!bill) {
    const existing = findById(state.tickets, ticketId)
    fail(existing ? 'TICKET_NOT_BILLED' : 'UNKNOWN_TICKET', 'This ticket has no bill to release')
  }
  // Two tills may release the same bill offline.
  if (billRelease(state, bill.id)) return

  const { storeId, revision, version } = bill
  const { id, actor, deviceId, at } = command
  // An empty reason spreads as an empty string, which adds no key, so the row then has no `reason`
  // at all.
  const reasonData = reason && { reason }
  state.billReleases ??= []
  state.billReleases.push({
    id,
    billId: bill.id,
    ticketId,
    storeId,
    revision,
    version,
    ...reasonData,
    actor,
    deviceId,
    at,
  })
}
