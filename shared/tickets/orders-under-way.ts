import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { idText, isPlainObject, objectsIn, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand, Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { changesOf, ORDERS } from './table-work.ts'
import { ancestors, firstId, leaveTrace, mayBeOf } from './ticket-record.ts'

/**
 * Guests paid for a cake, or sent it back, before the shop heard of its order, which was refused for its signature, say. That order
 * may still come, and must not bring the cake again.
 */

type Dish = Pick<BasketLine, 'id' | 'quantity'>

interface OrderUnderWay {
  id: string
  lines: Dish[]
}

/** The orders on their way to the shop whose dishes stand on this ticket. */
export function ordersUnderWay(ticket: Ticket, commands: readonly ClientCommand[]): OrderUnderWay[] {
  const names = ticket.lines.map(({ id = '' }) => firstId(ticket, id))
  const tables: readonly unknown[] = ancestors([ticket])
  const orders = commands.filter(({ type, data }) => ORDERS.includes(type) && tables.includes(data.id))
  return orders.flatMap((order) => {
    const { added } = changesOf(order)
    const lines = added.flatMap(({ id = '', quantity }) =>
      names.some((name) => mayBeOf(name, [id])) ? { id, quantity } : [],
    )
    return lines.length ? { id: order.id, lines } : []
  })
}

/** The dishes on bills that were split off this ticket, by the first names of their lines. */
export const dishesApart = ({ id }: Ticket, tickets: readonly Ticket[]): Dish[] =>
  tickets
    .filter((bill) => bill.id !== id && bill.cameFrom?.includes(id))
    .flatMap((bill) => bill.lines.map((line) => ({ id: firstId(bill, idText(line.id)), quantity: line.quantity })))

/** Gives for a line's first name how many of its dishes were ordered, as a till says, by orders that the shop never got. */
export function neverHeard({ audit }: Pick<State, 'audit'>, copy: unknown): (name: string) => Dish & { id: string } {
  const orders = objectsIn(isPlainObject(copy) && copy.orders)
  const lines = orders.flatMap(({ id, lines }) => (Array.isArray(lines) && !rowById(audit, id) ? lines : []))
  const dishes = lines
    .filter(isPlainObject)
    .map(({ id, quantity }) => ({ id: idText(id), quantity: Number(quantity) || 0 }))
  return (name) => {
    const ordered = dishes.filter(({ id }) => mayBeOf(name, [id]))
    return { id: ordered[0]?.id ?? name, quantity: sum(ordered, ({ quantity }) => quantity) }
  }
}

/** Remembers what is gone already of an order that may still come. */
export function noteGone(state: State, command: Command, dishes: readonly Dish[]): void {
  for (const { id = '', quantity } of dishes) leaveTrace(state, command, `gone:${id}`, id, { gone: quantity })
}

/** What the order of a dish may call its line. Of `b5:c`, a part on the bill `b5`, that is also `c`. */
function orderedAs(name: string): string[] {
  const parts = name.split(':')
  const names = parts.map((_, index) => parts.slice(index).join(':'))
  // Every table may have a line "3" or "line3": that names no dish.
  return names.filter((each) => each === name || !/^(line)?\d+$/.test(each))
}

/** Notes what a till took off that no ticket has: a server that was put back from a copy may get the order of it later. */
export function noteTakenBack(state: State, command: Command): void {
  const { removed } = changesOf(command)
  const there = (name: string) =>
    sum(state.tickets, (bill) =>
      sum(bill.lines, ({ id = '', quantity }) => (mayBeOf(firstId(bill, id), [name]) ? quantity : 0)),
    )
  const gone = removed.flatMap((line) => {
    const id = idText(line.id)
    const missing = id ? roundQuantity(line.quantity - there(id)) : 0
    return missing > 0 ? orderedAs(id).map((name) => ({ id: name, quantity: missing })) : []
  })
  noteGone(state, command, gone)
}

/** The lines of an order without what was paid or sent back before it came. */
export function stillToCome<Line extends Dish>({ audit }: Pick<State, 'audit'>, lines: readonly Line[]): Line[] {
  return lines.flatMap((line) => {
    const gone = line.id ? sum(rowsWith(audit, 'refId', line.id), ({ data }) => Number(data?.gone) || 0) : 0
    // A quantity that is no number is refused later, with the rest of the line.
    if (gone <= 0 || !Number.isFinite(line.quantity)) return line
    const quantity = roundQuantity(line.quantity - gone)
    return quantity > 0 ? { ...line, quantity } : []
  })
}
