import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { idText, isPlainObject, objectsIn, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand, Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { lineChanges, ORDER_COMMANDS } from './table-work.ts'
import { addAuditRow, ancestors, firstId, isLineOrPart } from './ticket-record.ts'

/**
 * A dish may be paid or returned before its order reaches the shop, for example if the order was refused for its
 * signature. When that order arrives, it must not bring the dish again.
 */

type Dish = Pick<BasketLine, 'id' | 'quantity'>

interface PendingOrder {
  id: string
  lines: Dish[]
}

/** Unsent orders whose dishes are on this ticket. */
export function pendingOrders(ticket: Ticket, commands: readonly ClientCommand[]): PendingOrder[] {
  const names = ticket.lines.map(({ id = '' }) => firstId(ticket, id))
  const tables: readonly unknown[] = ancestors([ticket])
  const orders = commands.filter(({ type, data }) => ORDER_COMMANDS.includes(type) && tables.includes(data.id))
  return orders.flatMap((order) => {
    const { added } = lineChanges(order)
    const lines = added.flatMap(({ id = '', quantity }) =>
      names.some((name) => isLineOrPart(name, [id])) ? { id, quantity } : [],
    )
    return lines.length ? { id: order.id, lines } : []
  })
}

/** The dishes on tickets that were split off from this one, with their first ids, as on the original. */
export const dishesOnSplitBills = ({ id }: Ticket, tickets: readonly Ticket[]): Dish[] =>
  tickets
    .filter((bill) => bill.id !== id && bill.cameFrom?.includes(id))
    .flatMap((bill) => bill.lines.map((line) => ({ id: firstId(bill, idText(line.id)), quantity: line.quantity })))

/**
 * Returns a lookup by a line's first id: how many of its dishes belong to orders that this till lists and the shop
 * never received.
 */
export function unreceivedDishes(
  { audit }: Pick<State, 'audit'>,
  copy: unknown,
): (name: string) => Dish & { id: string } {
  const orders = objectsIn(isPlainObject(copy) && copy.orders)
  const lines = orders.flatMap(({ id, lines }) => (Array.isArray(lines) && !rowById(audit, id) ? lines : []))
  const dishes = lines
    .filter(isPlainObject)
    .map(({ id, quantity }) => ({ id: idText(id), quantity: Number(quantity) || 0 }))
  return (name) => {
    const ordered = dishes.filter(({ id }) => isLineOrPart(name, [id]))
    return { id: ordered[0]?.id ?? name, quantity: sum(ordered, ({ quantity }) => quantity) }
  }
}

/** Records dishes that are paid or returned, though their order may still arrive. */
export function recordSettledDishes(state: State, command: Command, dishes: readonly Dish[]): void {
  for (const { id = '', quantity } of dishes) addAuditRow(state, command, `gone:${id}`, id, { gone: quantity })
}

/** The ids that an order may use for a line: `b5:c`, split to bill `b5`, was ordered as `c`. */
function possibleLineIds(name: string): string[] {
  const parts = name.split(':')
  const names = parts.map((_, index) => parts.slice(index).join(':'))
  // "3" and "line3" exist on every ticket and identify nothing.
  return names.filter((each) => each === name || !/^(line)?\d+$/.test(each))
}

/** Records removed dishes that no ticket has: a restored server may still receive their order. */
export function recordRemovedDishes(state: State, command: Command): void {
  const { removed } = lineChanges(command)
  const countOnTickets = (name: string) =>
    sum(state.tickets, (bill) =>
      sum(bill.lines, ({ id = '', quantity }) => (isLineOrPart(firstId(bill, id), [name]) ? quantity : 0)),
    )
  const gone = removed.flatMap((line) => {
    const id = idText(line.id)
    const missing = id ? roundQuantity(line.quantity - countOnTickets(id)) : 0
    return missing > 0 ? possibleLineIds(id).map((name) => ({ id: name, quantity: missing })) : []
  })
  recordSettledDishes(state, command, gone)
}

/** Subtracts what was paid or returned before the order arrived. */
export function withoutSettledDishes<Line extends Dish>(
  { audit }: Pick<State, 'audit'>,
  lines: readonly Line[],
): Line[] {
  return lines.flatMap((line) => {
    const settled = line.id ? sum(rowsWith(audit, 'refId', line.id), ({ data }) => Number(data?.gone) || 0) : 0
    // Invalid quantities are refused later, with the whole line.
    if (settled <= 0 || !Number.isFinite(line.quantity)) return line
    const quantity = roundQuantity(line.quantity - settled)
    return quantity > 0 ? { ...line, quantity } : []
  })
}
