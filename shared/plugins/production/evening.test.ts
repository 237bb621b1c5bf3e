/*
 * Plays random but repeatable evenings against the real engine and checks that the stations' slips
 * add up. Each minute either opens a ticket or draws a step for an open one, and runs it as a
 * command; a command that the engine refuses leaves the state as it was. At the end whatever waits
 * is sent, and the net quantities of all slips must equal what routing gives for the open tickets
 * and the paid sales. Splits and merges are also checked on the spot, since they mustn't change
 * what is still to be sent.
 */
import { expect, test } from 'vitest'
import { EngineError } from '../../core/errors.ts'
import { roundQuantity } from '../../core/validate.ts'
import { applyCommand } from '../../engine/apply.ts'
import type { SaleRow } from '../../receipts/rows.ts'
import type { BasketLine } from '../../sale/rows.ts'
import type { State } from '../../state/model.ts'
import { type Dice, dice } from '../../testing/random-day.ts'
import { command, deepFreeze, item, NOON, shop } from '../../testing/shop.ts'
import type { KitchenOrder, Ticket } from '../../tickets/rows.ts'
import { lineHeld, lineIdOf } from './line-data.ts'
import { planSend } from './plan.ts'
import { linesParts } from './routing.ts'
import { saleDishes } from './sale-dishes.ts'

/** An evening of several waiters who share the tables: the stations must end with what was paid, and what the tables hold. */

const MAINS = ['soup', 'grill']
const TABLES = ['t1', 't2', 't3', 't4', 't5']
const to = (...stationIds: string[]) => ({ production: { stationIds } })

/**
 * The dishes cover different routes: soup has none of its own, tea names one station, grill two,
 * and bread an empty list. Steak can take a wine option with a station of its own, and the set
 * holds a main and a tea.
 */
const restaurant = (sentCounters: boolean): State =>
  shop({
    settings: {
      plugins: { production: { enabled: true, config: { sentCounters } }, restaurant: { enabled: true } },
    } as unknown as State['settings'],
    items: [
      item('soup', 30_000),
      item('tea', 15_000, { ext: to('bar') }),
      item('grill', 90_000, { ext: to('kitchen', 'bar') }),
      item('bread', 5_000, { ext: to() }),
      item('steak', 120_000, { modifierGroupIds: ['wine'] }),
      item('set', 50_000, {
        menu: {
          allocation: 'equal',
          steps: [
            { id: 'main', name: 'Main', min: 1, max: 1, choices: MAINS.map((itemId) => ({ itemId, supplement: 0 })) },
            {
              id: 'drink',
              name: 'Drink',
              min: 1,
              max: 1,
              choices: [{ itemId: 'tea', supplement: 0, isDefault: true }],
            },
          ],
        },
      } as never),
    ],
    modifierGroups: [
      {
        id: 'wine',
        name: 'Wine',
        min: 0,
        max: 1,
        stationIds: ['bar'],
        options: [{ id: 'red', name: 'Red', price: 0 }],
      },
    ],
    restaurantZones: [{ id: 'room', storeId: 'main', name: 'Room', sortOrder: 0, active: true }],
    restaurantTables: TABLES.map((id) => {
      return { id, storeId: 'main', zoneId: 'room', name: id, capacity: 4, sortOrder: 0, active: true }
    }),
  })

/**
 * A step that has nothing to do returns null, and the evening then opens a new ticket in its
 * place.
 */
type Step = (ticket: Ticket, draw: Dice, state: State) => [type: string, data: object] | null

const WARES = ['soup', 'tea', 'grill', 'bread', 'set', 'steak']
/**
 * Shared by lines, splits and tickets, which differ by their prefix. It is set anew each minute,
 * so minute 3 counts from 301 whatever was played before.
 */
let ids = 0
const choose = (draw: Dice) => [
  { stepId: 'main', itemId: draw.pick(MAINS) },
  { stepId: 'drink', itemId: 'tea' },
]
/**
 * Gives one or two lines of one to three pieces each. Both may be the same dish, so equal dishes
 * on separate lines occur too.
 */
const order = (draw: Dice): BasketLine[] =>
  Array.from({ length: 1 + draw.below(2) }, () => {
    const itemId = draw.pick(WARES)
    const modifierIds = itemId === 'steak' && draw.chance(0.6) ? ['red'] : []
    const quantity = 1 + draw.below(3)
    const id = `l${++ids}`
    return {
      id,
      itemId,
      quantity,
      modifierIds,
      ...(itemId === 'set' && { choices: choose(draw) }),
      ...(draw.chance(0.2) && { note: 'Hot' }),
    }
  })
const voidReason = { reason: 'Changed their mind' }

/**
 * Steps are picked by position from the values, so adding or reordering one changes what the seeds
 * play.
 */
const STEPS: Record<string, Step> = {
  add: ({ id }, draw) => ['ticket.lines.add', { id, lines: order(draw) }],
  change: ({ revision, version, ...ticket }, draw) => {
    // Each quantity moves by -1, 0 or +1. A line of 1 that draws -1 ends at 0 and is filtered out,
    // which removes the dish.
    const lines = ticket.lines
      .map((line) => ({
        ...line,
        quantity: Math.max(0, line.quantity + draw.below(3) - 1),
        ...(line.choices && { choices: choose(draw) }),
      }))
      .filter((line) => line.quantity > 0)
    if (!lines.length) return null
    const { id, name, ext } = ticket
    return ['ticket.save', { id, name, ext, lines, voidReason, expectedRevision: revision, expectedVersion: version }]
  },
  send: ({ id }) => ['production.send', { ticketId: id }],
  /** Some guests send a dish back when the bill comes. */
  pay: ({ id, lines, version }, draw) => {
    // The first line is dropped only if another remains, so this never empties a bill that had
    // lines.
    const eaten = lines.length > 1 && draw.chance(0.4) ? lines.slice(1) : lines
    const payments = [{ methodId: 'cash', amount: 90_000_000 }]
    return ['sale.complete', { ticketId: id, lines: eaten, payments, voidReason, expectedVersion: version }]
  },
  hold: ({ id, lines }, draw) => {
    const at = draw.below(lines.length)
    return ['production.send', { ticketId: id, hold: [lineIdOf(lines[at] as BasketLine, at)] }]
  },
  release: ({ id }) => ['production.release', { ticketId: id }],
  leave: ({ id }) => ['ticket.delete', { id, voidReason }],
  tell: ({ id }) => ['production.send', { ticketId: id, mode: 'changes' }],
  move: ({ id }, draw) => ['restaurant.table.move', { id, toTableId: draw.pick(TABLES), keep: true }],
  // The draw may hit the ticket itself. If the engine refuses that, the evening goes on.
  merge: ({ id }, draw, { tickets }) => ['restaurant.table.merge', { id, targetId: draw.pick(tickets).id }],
  split: ({ id, lines }, draw) => {
    const at = draw.below(lines.length)
    const { quantity } = lines[at] as BasketLine
    // Moves at least one piece and at most the whole line: of 3 pieces, 1, 2 or 3.
    const moved = { lineId: lineIdOf(lines[at] as BasketLine, at), quantity: 1 + draw.below(quantity) }
    return ['ticket.split', { id, newId: `s${++ids}`, lines: [moved] }]
  },
}

/** What each station was told to make and not to make, dish by dish. */
function quantitiesOf(slips: readonly KitchenOrder[]): Record<string, number> {
  // Cancelled dishes have negative quantities, so 2 sent and 2 taken back give 0. Such sums are
  // dropped below, and the dish then compares equal to one that was never sent.
  const sums: Record<string, number> = {}
  for (const slip of slips) {
    for (const line of slip.lines) {
      const key = `${slip.stationId} ${line.key}`
      sums[key] = roundQuantity((sums[key] ?? 0) + line.quantity)
    }
  }
  return Object.fromEntries(
    Object.entries(sums)
      .filter(([, quantity]) => quantity !== 0)
      .sort(),
  )
}

function expectedQuantities(state: State): Record<string, number> {
  const orders = [...state.tickets.map(({ lines }) => lines), ...state.sales.map((sale) => saleDishes(sale as SaleRow))]
  // A part counts in full at each of its stations: 2 pieces with two stations give 2 for each. The
  // bare slips have just the fields that quantitiesOf reads, so both sides are summed by the same
  // code.
  const slips = orders.flatMap((lines) =>
    linesParts(state, lines, null).flatMap(({ part, stations }) =>
      stations.map((stationId) => ({ stationId, lines: [part] }) as unknown as KitchenOrder),
    ),
  )
  return quantitiesOf(slips)
}

/** What the stations would be told to make, and what to stop making, if these tables were sent now. */
function pendingQuantities(state: State, tickets: readonly Ticket[]) {
  const slips = tickets.flatMap(({ id }) => planSend(state, id).slips)
  // Sums the two signs apart. Added up together, one piece to make and one of the same dish to
  // cancel would give 0 and hide both orders.
  const quantitiesWithSign = (sign: number) =>
    quantitiesOf(
      slips.map(({ station, lines }) => {
        return { stationId: station.id, lines: lines.filter(({ quantity }) => quantity * sign > 0) } as KitchenOrder
      }),
    )
  return [quantitiesWithSign(1), quantitiesWithSign(-1)]
}

/** Guests who pay apart or sit down together change nothing of what is cooked. */
function checkRegrouped(before: State, after: State): void {
  // Compares by identity: a ticket counts as changed if its object isn't in the other state. This
  // covers replaced, removed and new tickets alike.
  const changed = (a: State, b: State) => a.tickets.filter((ticket) => !b.tickets.includes(ticket))
  const [then, now] = [changed(before, after), changed(after, before)]
  // Of equal dishes, slips can't tell which ones wait.
  if (then.some(({ lines }) => lines.some(lineHeld))) return
  // Sums over all touched tickets, not ticket by ticket: 3 unsent soups split into 2 and 1 must
  // still ask for 3.
  expect(pendingQuantities(after, now)).toEqual(pendingQuantities(before, then))
}

/** Plays the evening, minute by minute; each draws for itself, so that an evening can be cut short. */
function evening(seed: number, minutes: readonly number[], sentCounters: boolean): State {
  let state = restaurant(sentCounters)
  ids = 0
  const play = (type: string, data: object, minute: number) => {
    const at = new Date(Date.parse(NOON) + minute * 60_000).toISOString()
    try {
      // The command gets a frozen state, so a handler that writes into it throws a TypeError,
      // which the catch below passes on.
      const next = applyCommand(deepFreeze(state), command(type, { ...data }, { at }))
      if (type === 'ticket.split' || type === 'restaurant.table.merge') checkRegrouped(state, next)
      // Reached only if the command was accepted and the regrouping check passed.
      state = next
    } catch (error) {
      // Refusals are a normal part of the evening. Other errors, failed expectations of
      // checkRegrouped among them, must go on to fail the test.
      if (!(error instanceof EngineError)) throw error
    }
  }
  /** Whatever waits goes out. */
  const serve = (ticketId: string | undefined, minute: number) => {
    // The release goes first, so that held lines no longer wait when the send runs.
    play('production.release', { ticketId }, minute)
    play('production.send', { ticketId }, minute)
  }
  for (const minute of minutes) {
    // Seed and minute alone set the dice: seed 2 at minute 3 gives 1994 + 23757 = 25751. Leaving
    // out a minute therefore doesn't shift the draws of the others, though they may meet other
    // tickets.
    const draw = dice(seed * 997 + minute * 7919)
    ids = minute * 100
    // With no open ticket, or in about one minute of ten, this is null and a new ticket is opened.
    const ticket = state.tickets.length && draw.chance(0.9) ? draw.pick(state.tickets) : null
    const step = ticket && draw.pick(Object.values(STEPS))(ticket, draw, state)
    const id = `t${++ids}`
    const seat = { restaurant: { tableId: draw.pick(TABLES), covers: 2 } }
    if (!step) play('ticket.save', { id, name: id, lines: order(draw), ext: seat }, minute)
    else {
      const [type] = step
      const ticketId = ticket?.id
      // Dishes still waiting go out before payment, because the last round below serves only
      // tickets that are still open.
      if (type === 'sale.complete') serve(ticketId, minute)
      play(...step, minute)
      // As the till does by itself.
      if (['ticket.save', 'ticket.delete', 'sale.complete'].includes(type))
        play('production.send', { ticketId, mode: 'changes' }, minute)
    }
  }
  // The loop keeps the list it started with, although play replaces the state in each round.
  // Minute 1000 lies after the last one played.
  for (const { id } of state.tickets) serve(id, 1_000)
  return state
}
const SEEDS = Array.from({ length: 60 }, (_seed, at) => at + 1)
const MINUTES = Array.from({ length: 90 }, (_minute, at) => at)

test.each(SEEDS)('kitchen slips match paid dishes and open tickets after a busy evening (seed %i)', (seed) => {
  // Each seed is played with the counters on and off, and the slips must add up either way.
  for (const sentCounters of [true, false]) {
    const state = evening(seed, MINUTES, sentCounters)
    expect(quantitiesOf(state.kitchenOrders)).toEqual(expectedQuantities(state))
  }
})
