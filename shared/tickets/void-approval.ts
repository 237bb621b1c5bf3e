import { tryMeasure } from '../access/ceilings.ts'
import { sum } from '../core/money.ts'
import { findById, type PlainObject } from '../core/validate.ts'
import { findOpenTicket } from '../receipts/held-parts.ts'
import type { SalePayload } from '../sale/rows.ts'
import type { ApprovedNeed } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { rebaseSave } from './changes-since.ts'
import { dishLines, kitchenVoids, linesAfterSale } from './lost-dishes.ts'
import { hasExpectedVersion } from './ticket-guards.ts'

/** Removing dishes that were sent may need a manager's approval. */

/**
 * The approval that a save or a sale needs to remove sent dishes, or to make them cheaper. A sale from an older copy
 * removes nothing, since added dishes stay open.
 */
export function voidNeeds(state: State, ticketId: unknown, data: PlainObject): ApprovedNeed[] {
  const ticket = findOpenTicket(state, ticketId)
  if (!ticket || !Array.isArray(data.lines)) return []
  const sold = data as unknown as SalePayload
  const isCurrent = ticket.id === ticketId && hasExpectedVersion(ticket, data.expectedVersion)
  const lost = tryMeasure(() =>
    kitchenVoids(state, ticket, isCurrent ? sold.lines : linesAfterSale(state, ticket, sold)),
  )
  if (!lost?.length) return []
  return [{ action: 'void', amount: sum(lost, (line) => line.amount) }]
}

export const voidApproval: ApprovalRule = (state, { data }) => {
  if (data.changedFrom === undefined) return voidNeeds(state, data.id, data)
  const saved = tryMeasure(() => rebaseSave(state, findById(state.tickets, data.id), data))
  return saved ? voidNeeds(state, data.id, { lines: saved.lines }) : []
}

export const deletionApproval: ApprovalRule = (state, { data }) => {
  const ticket = findById(state.tickets, data.id)
  if (!ticket?.lines.length) return []
  const amount = sum(tryMeasure(() => dishLines(state, ticket)) ?? [], (line) => line.amount)
  return [{ action: 'ticket.delete', lines: ticket.lines.length, amount }]
}
