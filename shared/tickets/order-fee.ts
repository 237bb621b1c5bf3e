import { editRow } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'

/** An order that is divided pays its fee once: every other bill names the one that has it. */

/** The bill that has the fee, as a new bill names it that was split off `source`. */
export function feeOfSplit(state: State, source: Ticket): Pick<Ticket, 'feeWith'> {
  if (source.feeWith) return { feeWith: source.feeWith }
  return findById(state.orderTypes, source.orderTypeId)?.fee ? { feeWith: source.id } : {}
}

/** A bill that goes unpaid, or becomes another kind of order, leaves its fee to the next of its order. */
export function passFeeOn(state: State, { id }: Pick<Ticket, 'id'>): void {
  const [heir, ...others] = state.tickets.filter(({ feeWith }) => feeWith === id)
  if (!heir) return
  delete editRow(state.tickets, heir).feeWith
  for (const other of others) editRow(state.tickets, other).feeWith = heir.id
}

/** A bill that nobody pays is open no more. */
export function closeUnpaid(state: State, ticket: Ticket): void {
  state.tickets = state.tickets.filter((row) => row !== ticket)
  passFeeOn(state, ticket)
}

/** Bills that are joined again have the fee if one of them did. Other bills that named one of these now name the whole. */
export function joinFees(state: State, whole: Ticket, joined: readonly Ticket[]): void {
  const hasFee = joined.some(({ feeWith }) => !feeWith)
  if (hasFee) delete whole.feeWith
  const elsewhere = whole.feeWith ?? whole.id
  const ids = joined.map(({ id }) => id)
  for (const ticket of state.tickets) {
    if (ids.includes(ticket.id) || !ticket.feeWith || !ids.includes(ticket.feeWith)) continue
    editRow(state.tickets, ticket).feeWith = elsewhere
  }
}
