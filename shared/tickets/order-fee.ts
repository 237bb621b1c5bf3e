import { editRow } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'

/** A split order pays its fee once: `feeWith` of the other tickets names the one that has it. */

/** The `feeWith` of a ticket that is split off from this one. */
export function splitFeeFields(state: State, source: Ticket): Pick<Ticket, 'feeWith'> {
  if (source.feeWith) return { feeWith: source.feeWith }
  return findById(state.orderTypes, source.orderTypeId)?.fee ? { feeWith: source.id } : {}
}

/** When a ticket is closed unpaid or changes its order type, the next one of its order takes over the fee. */
export function passFeeOn(state: State, { id }: Pick<Ticket, 'id'>): void {
  const [nextBill, ...others] = state.tickets.filter(({ feeWith }) => feeWith === id)
  if (!nextBill) return
  delete editRow(state.tickets, nextBill).feeWith
  for (const other of others) editRow(state.tickets, other).feeWith = nextBill.id
}

/** Removes a ticket that nobody paid, and passes the fee of its order on. */
export function closeUnpaid(state: State, ticket: Ticket): void {
  state.tickets = state.tickets.filter((row) => row !== ticket)
  passFeeOn(state, ticket)
}

/** The target has the fee if one of the joined tickets did. Other tickets then refer to the target. */
export function joinFees(state: State, target: Ticket, joined: readonly Ticket[]): void {
  const hasFee = joined.some(({ feeWith }) => !feeWith)
  if (hasFee) delete target.feeWith
  const feeBillId = target.feeWith ?? target.id
  const ids = joined.map(({ id }) => id)
  for (const ticket of state.tickets) {
    if (ids.includes(ticket.id) || !ticket.feeWith || !ids.includes(ticket.feeWith)) continue
    editRow(state.tickets, ticket).feeWith = feeBillId
  }
}
