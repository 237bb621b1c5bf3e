/*
 * Works out what a move or merge would do to the bill, without applying it. tablePreview finds the
 * ticket and picks the path; each path prices the ticket first, so that even a refusal can show
 * totals, then looks for a reason to refuse, and lastly builds the notes. Refusals are returned as
 * codes instead of thrown. The checks resemble those of the real commands, so a change to either
 * side needs a look at the other.
 */
import { stateForPastOrder } from '../../catalogue/past-orders.ts'
import { EngineError, type ErrorCode } from '../../core/errors.ts'
import { findById } from '../../core/validate.ts'
import type { Table } from '../../schemas/floor.ts'
import type { State } from '../../state/model.ts'
import { storeIdOf } from '../../state/shops.ts'
import { billHeld } from '../../tickets/bills.ts'
import { hasDiscount } from '../../tickets/merge.ts'
import { priceTicket } from '../../tickets/open-total.ts'
import { orderTypeMismatch } from '../../tickets/order-type.ts'
import type { Ticket, TicketClaim } from '../../tickets/rows.ts'
import { coversOf, tableOf } from '../../tickets/seats.ts'
import { ticketClaim } from '../../tickets/ticket-claim.ts'
import { ticketsAt } from './floor.ts'

/** Previews how moving or merging a ticket changes the bill. */

export type PreviewNote =
  | { code: 'rename'; from: string; to: string }
  | { code: 'pricesKept' }
  | { code: 'occupied'; count: number; names: string[] }
  | { code: 'overCapacity'; capacity: number; covers: number }
  | { code: 'mergeInto'; from: string; to: string; lines: number }
  | { code: 'diningOption'; from: string | null; to: string | null }
  | { code: 'covers'; covers: number }
  | { code: 'customerKept'; customerId: string }
  | { code: 'recalculated'; delta: number }

/**
 * A null refusal means that nothing found here prevents the action. The totals are missing only
 * when the ticket itself is unknown.
 */
export interface TablePreview {
  mode: 'move' | 'merge'
  refusal: ErrorCode | null
  /**
   * target is absent for a move, and null for a merge without a usable target.
   */
  before?: { source: number; target?: number | null; total: number }
  after?: { total: number }
  delta?: number
  notes: PreviewNote[]
  occupied?: boolean
  claim?: TicketClaim
}

interface PreviewRequest {
  id: string
  toTableId?: string
  targetId?: string
  actor: string
  at: string
}

/** Returns a function that creates previews with an unchanged total: refusals, and moves. */
const unchangedPreview =
  (mode: TablePreview['mode'], before: NonNullable<TablePreview['before']>) =>
  (refusal: ErrorCode | null, details: Partial<TablePreview> = {}): TablePreview => {
    // details come last so that they can replace the empty notes or add a claim.
    return { mode, refusal, before, after: { total: before.total }, delta: 0, notes: [], ...details }
  }

/**
 * An occupied table gives a note, not a refusal, because moveTable accepts it when keep is true.
 */
function previewMove(state: State, ticket: Ticket, request: PreviewRequest): TablePreview {
  const { at, actor, toTableId } = request
  const { total } = priceTicket(state, ticket, storeIdOf(ticket), at)
  const preview = unchangedPreview('move', { source: total, total })
  const table = findById(state.restaurantTables, toTableId)
  if (!table || table.active === false) return preview('TABLE_UNKNOWN')
  if (table.storeId !== storeIdOf(ticket)) return preview('TABLE_STORE_MISMATCH')
  const claim = ticketClaim(ticket, at)
  // A claim held by the actor doesn't stop the move; only someone else's does.
  if (claim && claim.by !== actor) return preview('TICKET_CLAIMED', { claim })
  if (tableOf(ticket) === table.id) return preview('TABLE_SAME')

  const otherTickets = ticketsAt(state, table).filter((row) => row.id !== ticket.id)
  // Counts everyone who would sit there: 2 guests joining 3 make 5, which is over a capacity of 4.
  const covers = [ticket, ...otherTickets].reduce((sum, row) => sum + coversOf(row), 0)
  const notes: PreviewNote[] = [{ code: 'rename', from: ticket.name ?? '', to: table.name }, { code: 'pricesKept' }]
  if (otherTickets.length) {
    notes.push({ code: 'occupied', count: otherTickets.length, names: otherTickets.map((row) => row.name || row.id) })
  }
  if (isOverCapacity(table, covers)) notes.push({ code: 'overCapacity', capacity: table.capacity, covers })
  return preview(null, { notes, occupied: otherTickets.length > 0 })
}

/**
 * A capacity of 0 means that no limit is set, and it is what saveTable stores when none is given.
 * Without the first test, a single guest would exceed it.
 */
const isOverCapacity = ({ capacity }: Table, covers: number): boolean => capacity > 0 && covers > capacity

/**
 * The first reason found wins, so a held bill is reported before a mismatch, and a mismatch before
 * a discount.
 */
function mergeRefusal(state: State, source: Ticket, target: Ticket): ErrorCode | null {
  if ([source, target].some((ticket) => billHeld(state, ticket.id))) return 'TICKET_BILLED'
  // A missing customer and an empty one both become null, so two tickets without a customer match.
  const isMismatch =
    storeIdOf(source) !== storeIdOf(target) || (source.customerId || null) !== (target.customerId || null)
  if (isMismatch || orderTypeMismatch(state, source, target)) return 'TICKET_MISMATCH'
  return hasDiscount(source) || hasDiscount(target) ? 'DISCOUNTED_TICKET_MERGE' : null
}

function mergeNotes(source: Ticket, target: Ticket, delta: number): PreviewNote[] {
  const names = { from: source.name ?? '', to: target.name ?? '' }
  const options = { from: source.diningOption ?? null, to: target.diningOption ?? null }
  const covers = coversOf(source) + coversOf(target)
  // Notes that would say nothing are left out, such as equal dining options or zero covers. The
  // last entry is always present: either the total changes or the prices are kept. Reading the
  // customer from the source is enough, since mergeRefusal has required the same one on both.
  return [
    { code: 'mergeInto', ...names, lines: source.lines.length },
    ...(options.from !== options.to ? [{ code: 'diningOption', ...options } as const] : []),
    ...(covers ? [{ code: 'covers', covers } as const] : []),
    ...(source.customerId ? [{ code: 'customerKept', customerId: source.customerId } as const] : []),
    delta ? { code: 'recalculated', delta } : { code: 'pricesKept' },
  ]
}

function previewMerge(state: State, source: Ticket, { at, actor, targetId }: PreviewRequest): TablePreview {
  // The state used for pricing can be replaced, which the joined bill below needs.
  const price = (ticket: Ticket, pricingState = state) => priceTicket(pricingState, ticket, storeIdOf(ticket), at).total
  const sourceTotal = price(source)
  const target = findById(state.tickets, targetId)
  // Without a second ticket to add, the source's total stands alone on both sides.
  if (!target || target === source) {
    return unchangedPreview('merge', { source: sourceTotal, target: null, total: sourceTotal })('INVALID_TARGET')
  }
  const targetTotal = price(target)
  const totals = { source: sourceTotal, target: targetTotal, total: sourceTotal + targetTotal }
  const refuse = unchangedPreview('merge', totals)
  const claims = [source, target].map((ticket) => ticketClaim(ticket, at))
  // The source is looked at first, so its claim is the one reported if others hold both tickets.
  const foreignClaim = claims.find((claim) => claim && claim.by !== actor)
  if (foreignClaim) return refuse('TICKET_CLAIMED', { claim: foreignClaim })
  const refusal = mergeRefusal(state, source, target)
  if (refusal) return refuse(refusal)
  let total: number
  try {
    const joined = [source.id, ...(source.joined ?? []), ...(target.joined ?? [])]
    const lines = [...target.lines, ...source.lines]
    // Prices a temporary ticket that is never stored: the target's own fields, with its lines
    // first and the source's after them. joined lists the source and all tickets that either had
    // absorbed before.
    total = price({ ...target, lines, joined, updatedAt: at }, stateForPastOrder(state))
  } catch (error) {
    // Pricing the joined lines can fail. An engine error keeps its own code, and anything else is
    // reported as INVALID_TARGET.
    return refuse(error instanceof EngineError ? error.code : 'INVALID_TARGET')
  }
  // Negative when joining makes the bill cheaper: 50,000 and 30,000 apart but 78,000 together give
  // -2,000.
  const delta = total - totals.total
  return {
    mode: 'merge',
    refusal: null,
    before: totals,
    after: { total },
    delta,
    notes: mergeNotes(source, target, delta),
  }
}

export function tablePreview(state: State, request: PreviewRequest): TablePreview {
  // If a request has both ids, targetId decides and toTableId is ignored.
  const isMerge = request.targetId !== undefined
  const ticket = findById(state.tickets, request.id)
  if (!ticket) return { mode: isMerge ? 'merge' : 'move', refusal: 'UNKNOWN_TICKET', notes: [] }
  return isMerge ? previewMerge(state, ticket, request) : previewMove(state, ticket, request)
}
