import { expect } from 'vitest'
import type { BasketLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { stationDishes } from '../tickets/station-picture.ts'

/** What the guests of all tables asked for, kept apart from the engine's own books. */

type Dishes = Map<string, number>
type Served = ReadonlyArray<Pick<BasketLine, 'itemId' | 'quantity'> & { variantId?: string | null }>

function add(dishes: Dishes, lines: Served, sign = 1): Dishes {
  for (const { itemId, variantId, quantity } of lines) {
    const dish = `${itemId} ${variantId ?? ''}`
    dishes.set(dish, Math.round(((dishes.get(dish) ?? 0) + sign * quantity) * 1000) / 1000)
  }
  return dishes
}

const dishesOf = (rows: ReadonlyArray<{ lines: Served }>): Dishes =>
  rows.reduce((dishes, { lines }) => add(dishes, lines), new Map())
const counted = (dishes: Dishes) => [...dishes].filter(([, quantity]) => quantity !== 0).sort()

export function createDishBook() {
  /** What they asked for and did not take back in time. */
  const ordered: Dishes = new Map()
  /** The last change of each ticket that a station knows of: it holds the ticket as it stood then. */
  const told = new Map<string, string | undefined>()
  /** The shop when dishes of a ticket last went elsewhere, or came from there: its stations hold those that stayed. */
  const since = new Map<string, State>()

  /**
   * Notes an accepted command of a till that knew the shop as `seen`. A dish that guests take off is theirs to cancel,
   * unless a station already had it: then it is void.
   */
  function note(seen: State, { type, data }: Command, before: State, after: State): void {
    const id = String(data.ticketId ?? data.id)
    const find = ({ tickets }: State) => tickets.find((ticket) => ticket.id === id)
    // A slip that only cancels asks for nothing: a dish that came back since then takes the place of one that was void.
    const asks = after.kitchenOrders.at(-1)?.lines.some(({ quantity }) => quantity > 0)
    if (type === 'kitchen.send' && asks) told.set(id, find(after)?.version)
    if (type === 'ticket.split') since.set(String(data.newId), after)
    if (['ticket.split', 'sale.complete'].includes(type)) since.set(id, after)
    if (type === 'ticket.merge') for (const one of data.ids as string[]) since.set(one, after)
    if (type === 'ticket.lines.add') add(ordered, data.lines as BasketLine[])
    if (type !== 'ticket.save' && type !== 'sale.complete') return

    const stood = find(seen)
    const voided = dishesOf(after.voids.slice(before.voids.length))
    if (type === 'sale.complete' && stood?.version !== find(before)?.version) {
      // What this till did not know of stays open, and so does all that it left out.
      expect(counted(voided)).toEqual([])
      return
    }
    for (const [dish, change] of add(add(new Map(), data.lines as BasketLine[]), stood?.lines ?? [], -1)) {
      const lost = voided.get(dish) ?? 0
      const less = Math.max(0, -change)
      if (told.get(id) === stood?.version) expect([dish, lost]).toEqual([dish, less])
      expect(lost).toBeLessThanOrEqual(less)
      ordered.set(dish, (ordered.get(dish) ?? 0) + change + lost)
    }
  }

  /** Every dish is on a table, sold once or voided. */
  function check({ tickets, voids, sales }: State): void {
    const sold = sales.filter((row) => row.type === 'SALE')
    expect(counted(dishesOf([...tickets, ...voids, ...sold]))).toEqual(counted(ordered))
  }

  /** What a station was told, slip after slip, adds up to what it holds: nothing that was eaten is cancelled. */
  function checkSlips(state: State): void {
    for (const { ticketId, stationId } of state.kitchenOrders) {
      if (!ticketId) continue
      const then = since.get(ticketId)
      const slips = state.kitchenOrders
        .slice(then?.kitchenOrders.length ?? 0)
        .filter((slip) => slip.ticketId === ticketId && slip.stationId === stationId)
      const before = then ? stationDishes(then, ticketId, stationId).lines : []
      const known = stationDishes(state, ticketId, stationId).lines
      expect(counted(add(dishesOf(slips), before))).toEqual(counted(add(new Map(), known)))
    }
  }

  return { note, check, checkSlips }
}
