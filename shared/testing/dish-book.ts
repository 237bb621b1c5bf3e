import { expect } from 'vitest'
import type { BasketLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { stationDishes } from '../tickets/station-picture.ts'

/** A record of what guests ordered, independent of the engine, to compare with its state. */

type Dishes = Map<string, number>
type Served = ReadonlyArray<Pick<BasketLine, 'itemId' | 'quantity'> & { variantId?: string | null }>

function addDishes(dishes: Dishes, lines: Served, sign = 1): Dishes {
  for (const { itemId, variantId, quantity } of lines) {
    const dish = `${itemId} ${variantId ?? ''}`
    dishes.set(dish, Math.round(((dishes.get(dish) ?? 0) + sign * quantity) * 1000) / 1000)
  }
  return dishes
}

const countDishes = (rows: ReadonlyArray<{ lines: Served }>): Dishes =>
  rows.reduce((dishes, { lines }) => addDishes(dishes, lines), new Map())
const sortedCounts = (dishes: Dishes) => [...dishes].filter(([, quantity]) => quantity !== 0).sort()

export function createDishBook() {
  /** Ordered dishes, without those that were cancelled in time. */
  const ordered: Dishes = new Map()
  /** Version of each ticket when it was last sent to a station. */
  const sentVersions = new Map<string, string | undefined>()
  /** The state after dishes last moved to or from a ticket: from then on, slips are added up anew. */
  const baselines = new Map<string, State>()

  /**
   * Records an accepted command of a till that had the state `seen`, and checks its void dishes. Guests may cancel a
   * dish, unless a station already had it: then it's void.
   */
  function recordCommand(seen: State, { type, data }: Command, before: State, after: State): void {
    const id = String(data.ticketId ?? data.id)
    const findTicket = ({ tickets }: State) => tickets.find((ticket) => ticket.id === id)
    // A slip that only cancels doesn't count: a dish that is ordered again takes the place of a void one.
    const ordersDishes = after.kitchenOrders.at(-1)?.lines.some(({ quantity }) => quantity > 0)
    if (type === 'kitchen.send' && ordersDishes) sentVersions.set(id, findTicket(after)?.version)
    if (type === 'ticket.split') baselines.set(String(data.newId), after)
    if (['ticket.split', 'sale.complete'].includes(type)) baselines.set(id, after)
    if (type === 'ticket.merge') for (const ticketId of data.ids as string[]) baselines.set(ticketId, after)
    if (type === 'ticket.lines.add') addDishes(ordered, data.lines as BasketLine[])
    if (type !== 'ticket.save' && type !== 'sale.complete') return

    const seenTicket = findTicket(seen)
    const voided = countDishes(after.voids.slice(before.voids.length))
    if (type === 'sale.complete' && seenTicket?.version !== findTicket(before)?.version) {
      // Dishes that this till didn't know of stay open, and so do those that it left out.
      expect(sortedCounts(voided)).toEqual([])
      return
    }
    for (const [dish, change] of addDishes(
      addDishes(new Map(), data.lines as BasketLine[]),
      seenTicket?.lines ?? [],
      -1,
    )) {
      const voidedQuantity = voided.get(dish) ?? 0
      const removedQuantity = Math.max(0, -change)
      if (sentVersions.get(id) === seenTicket?.version) expect([dish, voidedQuantity]).toEqual([dish, removedQuantity])
      expect(voidedQuantity).toBeLessThanOrEqual(removedQuantity)
      ordered.set(dish, (ordered.get(dish) ?? 0) + change + voidedQuantity)
    }
  }

  /** Expects each ordered dish to be on a ticket, sold once or void. */
  function checkDishes({ tickets, voids, sales }: State): void {
    const sold = sales.filter((row) => row.type === 'SALE')
    expect(sortedCounts(countDishes([...tickets, ...voids, ...sold]))).toEqual(sortedCounts(ordered))
  }

  /** Expects the slips of a station to add up to the dishes that it has: served dishes are never cancelled. */
  function checkSlips(state: State): void {
    for (const { ticketId, stationId } of state.kitchenOrders) {
      if (!ticketId) continue
      const baseline = baselines.get(ticketId)
      const slips = state.kitchenOrders
        .slice(baseline?.kitchenOrders.length ?? 0)
        .filter((slip) => slip.ticketId === ticketId && slip.stationId === stationId)
      const baselineDishes = baseline ? stationDishes(baseline, ticketId, stationId).lines : []
      const heldDishes = stationDishes(state, ticketId, stationId).lines
      expect(sortedCounts(addDishes(countDishes(slips), baselineDishes))).toEqual(
        sortedCounts(addDishes(new Map(), heldDishes)),
      )
    }
  }

  return { recordCommand, checkDishes, checkSlips }
}
