/*
 * Plays random but repeatable evenings through `applyCommand` and balances two tallies per dish:
 * what tickets accepted and what cooks took from slips. A command that the engine refuses changes
 * neither the state nor the orders, so the draws needn't be valid. At the end all open tickets are
 * sent and all new slips cooked, after which the tallies must be equal. A second test plays fixed
 * steps to show which dishes leave a station that is switched off.
 */
import { expect, test } from 'vitest'
import { EngineError } from '../../core/errors.ts'
import { applyCommand } from '../../engine/apply.ts'
import type { State } from '../../state/model.ts'
import { dice } from '../../testing/random-day.ts'
import { command, deepFreeze, item, NOON, run, shop } from '../../testing/shop.ts'
import { lineIdOf } from './line-data.ts'

/**
 * An evening on which stations are switched off and on, dishes get other stations and guests sit elsewhere, while the cooks
 * work: each dish is cooked exactly once.
 */

const DISHES = ['soup', 'tea', 'beer']
/**
 * The part before the hyphen is the zone, so `out-1` lies in the zone that the terrace bar serves
 * in place of the bar.
 */
const TABLES = ['in-1', 'in-2', 'out-1', 'out-2']
const to = (...stationIds: string[]) => ({ production: { stationIds } })

const restaurant = (sentCounters: boolean): State =>
  shop({
    settings: {
      plugins: { production: { enabled: true, config: { sentCounters } }, restaurant: { enabled: true } },
    } as unknown as State['settings'],
    items: [item('soup', 30_000), item('tea', 15_000, { ext: to('bar') }), item('beer', 40_000, { ext: to('bar') })],
    stations: [
      { id: 'kitchen', name: 'Kitchen', active: true },
      { id: 'bar', name: 'Bar', active: true },
      { id: 'terrace-bar', name: 'Terrace bar', active: true, replaces: 'bar', zoneIds: ['out'] },
    ],
    restaurantZones: ['in', 'out'].map((id) => ({ id, storeId: 'main', name: id, sortOrder: 0, active: true })),
    restaurantTables: TABLES.map((id) => {
      const zoneId = id.slice(0, id.indexOf('-'))
      return { id, storeId: 'main', zoneId, name: id, capacity: 4, sortOrder: 0, active: true }
    }),
  })

function evening(seed: number, minutes: readonly number[], sentCounters: boolean) {
  let state = restaurant(sentCounters)
  const cooked: Record<string, number> = {}
  const ordered: Record<string, number> = {}
  /** How much of each cancellation a cook has followed: its slip may be closed afterwards. */
  const spared = new Map<string, number>()
  const log: string[] = []

  function play(type: string, data: object, minute: number, more: object = {}): boolean {
    // The time travels in the command, so an evening doesn't depend on the clock.
    const at = new Date(Date.parse(NOON) + minute * 60_000).toISOString()
    try {
      // Freezing the old state makes a command that writes to it throw a TypeError instead of
      // passing unnoticed. `state` is replaced only if the command succeeds.
      state = applyCommand(deepFreeze(state), command(type, { ...data }, { at, ...more }))
      log.push(`${minute} ${type} ${JSON.stringify(data)}`)
      return true
    } catch (error) {
      // Only an EngineError counts as a refusal. Anything else is a crash and must fail the test.
      if (!(error instanceof EngineError)) throw error
      return false
    }
  }

  /** A cook takes the oldest slip, and leaves out what was cancelled before anybody began. */
  function cook(stationId: string, minute: number): boolean {
    const slip = state.kitchenOrders.find((row) => row.stationId === stationId && row.status === 'new')
    if (!slip) return false
    for (const { key, itemId, quantity } of slip.lines) {
      // Negative lines are cancellations. They are taken off the positive lines below, not cooked.
      if (quantity <= 0) continue
      let due = quantity
      for (const { id, lines } of state.kitchenOrders.filter(
        (row) => row.stationId === stationId && row.status !== 'cancelled',
      )) {
        const off = lines.find((line) => line.key === key && line.quantity < 0)
        const before = spared.get(`${id} ${key}`) ?? 0
        // Takes off no more than is still due, and no more than earlier slips left of this
        // cancellation. With 3 due and a cancellation of 2, 1 is cooked and 2 are marked as
        // spared, so the next slip with that key can't subtract them again.
        const left = Math.min(due, off ? -off.quantity - before : 0)
        spared.set(`${id} ${key}`, before + left)
        due -= left
      }
      cooked[itemId] = (cooked[itemId] ?? 0) + due
    }
    return play('kitchen.status', { id: slip.id, status: 'preparing' }, minute)
  }

  const serve = (ticketId: string, minute: number) => {
    // `play` reports a refusal by its result, which is ignored here, so the send follows even if
    // there was nothing to release.
    play('production.release', { ticketId }, minute)
    play('production.send', { ticketId }, minute)
  }

  for (const minute of minutes) {
    // The dice depend only on seed and minute: seed 1 at minute 2 gives 997 + 15838 = 16835. The
    // list of minutes can thus be shortened to narrow down a failure without changing the dice of
    // those that remain.
    const draw = dice(seed * 997 + minute * 7919)
    const ticket = state.tickets.length ? draw.pick(state.tickets) : null
    const lines = Array.from({ length: 1 + draw.below(2) }, (_, at) => {
      return { id: `l${minute}-${at}`, itemId: draw.pick(DISHES), quantity: 1 + draw.below(3) }
    })
    const order = (type: string, data: object) => {
      // Lines count as ordered only if the engine took the command. Otherwise the cooks could
      // never catch up with the tally.
      if (!play(type, { ...data, lines }, minute)) return
      for (const { itemId, quantity } of lines) ordered[itemId] = (ordered[itemId] ?? 0) + quantity
    }
    const station = draw.pick(['kitchen', 'bar', 'terrace-bar'])
    // The width of each range below sets how often an action comes up: sending has 3 to 5 and
    // cooking 6 and 7, while a table move has only 8. Without an open ticket, a new one is saved
    // whatever the draw.
    const what = draw.below(14)
    if (!ticket || what === 0) {
      order('ticket.save', {
        id: `t${minute}`,
        name: 'T',
        ext: { restaurant: { tableId: draw.pick(TABLES), covers: 2 } },
      })
    } else if (what <= 2) order('ticket.lines.add', { id: ticket.id })
    else if (what <= 5) play('production.send', { ticketId: ticket.id }, minute)
    else if (what <= 7) cook(station, minute)
    else if (what === 8)
      play('restaurant.table.move', { id: ticket.id, toTableId: draw.pick(TABLES), keep: true }, minute)
    else if (what === 9)
      play('restaurant.table.merge', { id: ticket.id, targetId: draw.pick(state.tickets).id }, minute)
    else if (what === 10) {
      const at = draw.below(ticket.lines.length)
      const line = ticket.lines[at]!
      // Moves at least 1 and at most the whole quantity of the line.
      const moved = { lineId: lineIdOf(line, at), quantity: 1 + draw.below(line.quantity) }
      play('ticket.split', { id: ticket.id, newId: `s${minute}`, lines: [moved] }, minute)
    } else if (what === 11) {
      // This is the new value: true only if the station is off now, so the command toggles it.
      const active = state.stations?.find(({ id }) => id === station)?.active === false
      play('entity.upsert', { id: station, active }, minute, { entity: 'stations' })
    } else if (what === 12) {
      // Dishes are never routed to the terrace bar directly. It comes in only as the replacement
      // for the bar.
      const ext = to(draw.pick(['kitchen', 'bar']))
      play('entity.upsert', { id: draw.pick(DISHES), ext }, minute, { entity: 'items' })
    } else {
      // The loop after the evening sends only tickets that are still open, so this one is sent
      // before it is paid.
      serve(ticket.id, minute)
      const payments = [{ methodId: 'cash', amount: 90_000_000 }]
      play('sale.complete', { ticketId: ticket.id, lines: ticket.lines, payments }, minute)
    }
  }
  // Runs long after the last minute, so that lines not sent during the evening still reach a slip
  // before the final cooking.
  for (const { id } of state.tickets) serve(id, 1_000)
  // The loop has no body: each call of `cook` moves one slip out of `new`, and the first call
  // without such a slip returns false.
  for (const { id } of state.stations ?? []) while (cook(id, 1_001));
  return { cooked, ordered, log }
}

const MINUTES = Array.from({ length: 60 }, (_minute, at) => at)

test('each dish is cooked once while stations, routes and tables change', () => {
  for (let seed = 1; seed <= 40; seed++) {
    for (const sentCounters of [false, true]) {
      const { cooked, ordered } = evening(seed, MINUTES, sentCounters)
      // Seed and setting are part of the compared value, so that a failure names the evening to
      // replay.
      expect([seed, sentCounters, cooked]).toEqual([seed, sentCounters, ordered])
    }
  }
})

test('switching off a station moves only dishes that were sent recently and not printed', () => {
  // The order id joins the id of the send command, `one`, with the station. That is why `send`
  // sets its command id.
  const printed = command('production.printed', { orderId: 'one:bar', ok: true, transport: 'tcp' })
  const off = command('entity.upsert', { id: 'bar', active: false }, { entity: 'stations' })
  const order = (itemId: string, minute = 0) => {
    const lines = [{ itemId, quantity: 2 }]
    const at = new Date(Date.parse(NOON) + minute * 60_000).toISOString()
    return command('ticket.lines.add', { id: 't', name: 'T', lines }, { at })
  }
  const send = (id: string) => command('production.send', { ticketId: 't' }, { id })
  const next = (...steps: object[]) => {
    const state = run(restaurant(false), order('beer'), send('one'), off, ...steps, send('two'))
    // Drops the slip of the first send and returns one string per later slip, with its item ids
    // joined by commas.
    return state.kitchenOrders.slice(1).map(({ lines }) => lines.map(({ itemId }) => itemId).join())
  }
  // The beer was sent at minute 0 and nothing shows that the bar has it, so at minute 5 it moves
  // to a new slip along with the tea. Once it is reported as printed, it stays and only the tea is
  // sent.
  expect(next(order('tea', 5))).toEqual(['beer,tea'])
  expect(next(printed, order('tea', 5))).toEqual(['tea'])
  // A kitchen that never touches its screen.
  expect(next(order('tea', 40))).toEqual(['tea'])
})
