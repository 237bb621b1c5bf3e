/*
 * Checks which dishes cancelled by a station are still announced to those who serve the guests.
 * The states below are built by running commands on a test shop, and later ones start from earlier
 * ones, so `run` has to leave its input as it was. `read` turns the result of `dishesNotMade` into
 * short strings, which the tests compare. The cases cover removal, payment, refunds, splits,
 * waiting time and ordering again.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, item, NOON, refusal, run, shop } from '../testing/shop.ts'
import { dishesNotMade } from './not-made.ts'
import { findStruckOut } from './struck-out.ts'

const voidReason = { reason: 'Sold out' }
/**
 * The id tells whether it is the same line: saving `a` again changes it, while `b` is a coffee
 * ordered anew.
 */
const coffee = (quantity: number, id = 'a') => ({ id, itemId: 'coffee', quantity, modifierIds: [] })
const save = (lines: object[], id = 't1') => command('ticket.save', { id, name: id, lines, voidReason })
const send = (ticketId = 't1') => command('kitchen.send', { ticketId })
/**
 * Takes the slip's id from `state`, so that state must already contain the slip. This is why
 * callers run the earlier commands first and pass their result.
 */
const status = (state: State, at: number, to = 'cancelled', more = {}) =>
  command('kitchen.status', { id: state.kitchenOrders[at]?.id, status: to }, more)
const pay = (lines: object[]) =>
  command('sale.complete', { id: 's1', ticketId: 't1', lines, payments: [{ methodId: 'cash', amount: 100_000 }] })

/** What whoever serves the tables reads. */
const read = (state: State, at = NOON) =>
  dishesNotMade(state, 'main', at).map(({ lines, guestsId }) => {
    // The prefix is the ticket's id while guests have yet to pay, and the sale's id afterwards.
    return `${guestsId}: ${lines.map(({ quantity, name }) => `${quantity} ${name}`)}`
  })

const ordered = run(shop(), save([coffee(2)]), send())
const cancelled = run(ordered, status(ordered, 0))
const paidFirst = run(ordered, pay([coffee(2)]))
const tea = { id: 'b', itemId: 'tea', quantity: 1, modifierIds: [] }
const paidBoth = run(shop(), save([coffee(2), tea]), send(), pay([coffee(2), tea]))
/**
 * `lineId` is the line's number in the sale, from 1: in `paidBoth`, 1 is the coffee and 2 the tea.
 */
const giveBack = (lineId: number, quantity: number) =>
  command('sale.refund', { saleId: 's1', lines: [{ lineId, quantity }], reason: 'Sold out' })
/** Two coffees for one price. */
const twoCups = { itemId: 'coffee', supplement: 0 }
const steps = [{ id: 'cups', name: 'Cups', min: 2, max: 2, choices: [twoCups, { itemId: 'tea', supplement: 0 }] }]
const forTwo = item('for-two', 50_000, { menu: { allocation: 'list', steps } })
const pair = { itemId: 'for-two', quantity: 1, choices: [1, 2].map(() => ({ stepId: 'cups', itemId: 'coffee' })) }
/**
 * Refunding one set has to take back both of its coffees, 1 × 2, though no line of the sale is a
 * coffee itself.
 */
const paidSet = run(shop({ items: [...shop().items, forTwo] }), save([{ id: 'a', ...pair }]), send(), pay([pair]))
/**
 * Split after sending: one slip still lists two coffees, but each ticket now holds one.
 */
const halved = run(
  ordered,
  command('ticket.split', { id: 't1', newId: 't2', name: 't2', lines: [{ lineId: 'a', quantity: 1 }] }),
)
/**
 * Two hours after `NOON`, and so beyond the 90 minutes of `MAX_WAIT_MS`.
 */
const LATER = '2026-03-02T06:00:00.000Z'

test.each<[string, State, string[]]>([
  ['is announced while it is on its ticket', cancelled, ['t1: 2 coffee']],
  ['is announced with the quantity that is left on its ticket', run(cancelled, save([coffee(1)])), ['t1: 1 coffee']],
  [
    'isn’t announced after its ticket was deleted',
    run(cancelled, command('ticket.delete', { id: 't1', voidReason })),
    [],
  ],
  ['is announced if it is already paid', run(paidFirst, status(paidFirst, 0)), ['s1: 2 coffee']],
  [
    'is announced after another dish of its sale was refunded',
    run(paidBoth, giveBack(2, 1), status(paidBoth, 0)),
    ['s1: 2 coffee'],
  ],
  ['isn’t announced after it was refunded', run(paidBoth, status(paidBoth, 0), giveBack(1, 2), giveBack(2, 1)), []],
  ['isn’t announced after its set menu was refunded', run(paidSet, status(paidSet, 0), giveBack(1, 1)), []],
  [
    'is announced on each ticket that has some of it after a split',
    run(halved, status(halved, 0)),
    ['t1: 1 coffee', 't2: 1 coffee'],
  ],
  [
    'isn’t announced if it was cancelled two hours after it was sent',
    run(ordered, status(ordered, 0, 'cancelled', { at: LATER })),
    [],
  ],
])('a dish that its station cancelled %s', (_name, state, expected) => expect(read(state)).toEqual(expected))

test('a cancelled dish that is already paid is no longer announced after two hours', () => {
  // The slip is cancelled in time, so only the moment of reading differs: 0 minutes after closing
  // gives one row, 120 give none. This limit applies to guests who have paid, hence `paidFirst`.
  const cancelled = run(paidFirst, status(paidFirst, 0))
  expect([NOON, LATER].map((at) => read(cancelled, at).length)).toEqual([1, 0])
})

// Each case starts with two cancelled coffees on line `a`. The number is the quantity of coffee
// that must be left on new slips.
test.each([
  ['before it is removed', [save([coffee(2), coffee(2, 'b')]), send(), save([coffee(2, 'b')])], 2],
  ['as a new line', [save([coffee(2, 'b')]), send()], 2],
  ['in a smaller quantity', [save([coffee(1, 'b')]), send()], 1],
  ['after it was removed', [save([tea]), save([tea, coffee(1, 'b')]), send()], 1],
])('a cancelled dish that is ordered again %s is made once', (_name, steps, count) => {
  const { kitchenOrders, ...state } = run(cancelled, ...steps)
  const slips = kitchenOrders.filter(({ status }) => status === 'new')
  const made = slips.flatMap(({ lines }) => lines.filter(({ name }) => name === 'coffee'))
  // Comparing the whole list also proves that the coffee is on one line only, not spread over
  // several slips.
  expect(made.map(({ quantity }) => quantity)).toEqual([count])
  // The earlier cancellation must not strike out the new coffee as well.
  expect(findStruckOut(kitchenOrders).quantityOf(made[0] as never)).toBe(0)
  expect(read({ ...state, kitchenOrders })).toEqual([])
})

test('a station can cancel one dish of a kitchen slip, and the others stay on it', () => {
  const state = run(shop(), save([coffee(2), tea]), send())
  const [slip] = state.kitchenOrders
  const keys = slip?.lines.flatMap(({ key, name }) => (name === 'coffee' ? key : [])) ?? []
  const without = run(state, command('kitchen.cancel', { id: slip?.id, keys }, { deviceId: 'kitchen' }))
  // The coffee moves to a row of its own. Both rows keep `till-1`, the device that sent them,
  // although `kitchen` gave the command.
  const rows = without.kitchenOrders.map(({ status, lines, deviceId }) => [status, lines[0]?.name, deviceId])
  expect(rows).toEqual([
    ['new', 'tea', 'till-1'],
    ['cancelled', 'coffee', 'till-1'],
  ])
  // The coffee is still on the ticket, so it is announced, yet sending again finds no change and
  // doesn't order it a second time.
  expect(read(without)).toEqual(['t1: 2 coffee'])
  expect(refusal(() => run(without, send()))).toContain('KITCHEN_NO_CHANGES')
  // Its guests take it off: nobody has to strike it out.
  expect(run(without, save([tea])).kitchenOrders.at(-1)?.status).toBe('cancelled')
})

test('removing a cancelled dish from its ticket sends nothing to the station', () => {
  const state = run(cancelled, save([coffee(1)]))
  // The removal is recorded as a slip with quantity -1, but already as cancelled, since the
  // station has nothing left to strike out.
  expect(state.kitchenOrders.at(-1)).toMatchObject({ status: 'cancelled', lines: [{ quantity: -1 }] })
  expect(refusal(() => run(state, send()))).toContain('KITCHEN_NO_CHANGES')
})
