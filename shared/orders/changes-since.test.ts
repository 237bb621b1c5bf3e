/*
 * Checks how saves from two tills combine when both started from the same copy of an order. A
 * shared starting state holds one order with two lines, and `change` builds saves that carry the
 * copy taken from it. Commands run one after the other, so the last one meets an order that has
 * changed since its copy. Lines, agreed prices, other fields and refusals are covered, as are
 * saves without a copy, which replace the order.
 */
import { expect, test } from 'vitest'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { command, item, openShift, refusal, run, shop } from '../testing/shop.ts'
import { findEngagement } from '../value/orders.ts'
import { orderCopy } from './changes-since.ts'
import type { Engagement } from './rows.ts'

/** Two tills change one order: the second one to save it doesn't know of the first one's change. */

const DUE = '2026-03-07T09:30:00.000Z'
const LATER = '2026-03-08T09:30:00.000Z'
/**
 * Goods without an id count as a new line in a save, even if the order already has the same goods.
 */
const CAKE = { itemId: 'cake', quantity: 1 }
const CANDLES = { itemId: 'candle', quantity: 2 }
const TEA = { itemId: 'tea', quantity: 1 }
/**
 * These ids are the ones the stored lines get in `opened`. With them, a save refers to those lines
 * instead of adding new ones.
 */
const [FIRST, SECOND] = [
  { ...CAKE, id: 1 },
  { ...CANDLES, id: 2 },
]

const save = (overrides: object) =>
  command('engagement.save', { id: 'o1', kind: 'order', customerId: 'rina', dueAt: DUE, ...overrides })
const order = (state: State) => findEngagement(state, 'o1') as Engagement

/**
 * The tests start from this state, or from a copy of it with other prices.
 */
const opened = run(
  shop({
    settings: { orders: { enabled: true } } as State['settings'],
    items: [item('cake', 100_000), item('candle', 5_000), item('tea', 8_000)],
    customers: [{ id: 'rina', name: 'Rina', active: true }] as State['customers'],
    paymentMethods: [{ id: 'cash', name: 'Cash', type: 'cash', active: true }] as State['paymentMethods'],
    shifts: [openShift('one')],
  }),
  save({ lines: [CAKE, CANDLES], pickupBy: { name: 'Bima' } }),
)
const changedFrom = orderCopy(order(opened))
/**
 * `pickupBy` is repeated because a field that differs from the copy counts as changed by this
 * till.
 */
const change = (lines: object[], overrides: object = {}) =>
  save({ lines, pickupBy: { name: 'Bima', phone: '' }, changedFrom, ...overrides })
const PAID = command('deposit.take', {
  customerId: 'rina',
  engagementId: 'o1',
  amount: 20_000,
  payments: [{ methodId: 'cash', amount: 20_000 }],
})

// Each row has a name, what the other till does first, the lines this till then sends, and the
// lines expected. A changed quantity is current plus sent minus copied: 6 + 3 - 2 = 7 candles if
// both tills raise them, 0 + 5 - 2 = 3 if the other till removed them, and 6 + 0 - 1 = 5 cakes if
// this till removes the line.
test.each<[string, Command | Command[], object[], string]>([
  [
    'order lines that two tills add are all kept',
    change([FIRST, SECOND, TEA]),
    [FIRST, SECOND, CAKE],
    '1 cake, 2 candle, 1 tea, 1 cake',
  ],
  [
    'an order line that another till removed stays removed if this till changes another one',
    change([FIRST]),
    [{ ...FIRST, quantity: 2 }, SECOND],
    '2 cake',
  ],
  [
    'only the added quantity of an order line is kept if another till removed the line',
    change([FIRST]),
    [FIRST, { ...SECOND, quantity: 5 }],
    '1 cake, 3 candle',
  ],
  [
    'quantity changes of an order line at two tills add up',
    change([FIRST, { ...SECOND, quantity: 6 }]),
    [FIRST, { ...SECOND, quantity: 3 }],
    '1 cake, 7 candle',
  ],
  ['an order line can be removed at two tills', change([FIRST]), [FIRST], '1 cake'],
  [
    'an order line that was added after two tills removed another one is kept',
    [change([FIRST]), save({ lines: [FIRST, TEA] })],
    [FIRST],
    '1 cake, 1 tea',
  ],
  [
    'removing an order line keeps the quantity that another till added to it',
    [change([FIRST]), save({ lines: [{ ...FIRST, quantity: 6 }] })],
    [SECOND],
    '5 cake',
  ],
  [
    'an order line that another till removed stays removed if this till adds one',
    change([SECOND]),
    [FIRST, SECOND, TEA],
    '2 candle, 1 tea',
  ],
  [
    'an order line can be added after another till took a deposit',
    PAID,
    [FIRST, SECOND, TEA],
    '1 cake, 2 candle, 1 tea',
  ],
])('%s', (_, other, lines, expected) => {
  // `flat` lets a row give one command or a list. The joined text also checks the order of the
  // lines.
  const { lines: kept } = order(run(opened, ...[other].flat(), change(lines)))
  expect(kept.map(({ itemId, quantity }) => `${quantity} ${itemId}`).join(', ')).toBe(expected)
})

test('reducing an ordered quantity keeps the agreed price, also after changes at two tills', () => {
  const dearer = { ...opened, items: opened.items.map((row) => ({ ...row, price: row.price * 2 })) }
  const ten = run(opened, change([FIRST, { ...SECOND, quantity: 10 }]))
  const savedCopy = orderCopy(order(ten))
  // The line comes from the newer copy, not from SECOND, because its id may have changed when the
  // quantity was raised.
  const less = (quantity: number) => change([FIRST, { ...savedCopy.lines[1], quantity }], { changedFrom: savedCopy })
  // Both tills reduce from 10: the first save leaves 8, the second 8 + 7 - 10 = 5. The price stays
  // 5,000, although candles cost 10,000 by then.
  const both = order(run({ ...ten, items: dearer.items }, less(8), less(7)))
  expect(both.lines[1]).toMatchObject({ quantity: 5, unitPrice: 5_000, total: 25_000 })
  // A till that sends no copy has priced it as today, and taken money for that.
  const [, alone] = order(run(dearer, save({ lines: [FIRST, { ...SECOND, quantity: 1 }] }))).lines
  expect(alone).toMatchObject({ quantity: 1, unitPrice: 10_000 })
})

test('an order with a deposit can’t lose lines, and a cancelled order can’t change', () => {
  // Leaving out the cake removes a line, which a deposit forbids. Adding one is allowed, as the
  // table above shows.
  expect(refusal(() => run(opened, PAID, change([SECOND])))).toContain('ENGAGEMENT_LINES_LOCKED')
  // A refund without payments is accepted here because the order holds no deposit.
  const cancel = command('engagement.cancel', { id: 'o1', outcome: 'refund', reason: 'Ill' })
  expect(refusal(() => run(opened, cancel, change([FIRST, SECOND, TEA])))).toContain('ENGAGEMENT_CLOSED')
})

test('changes of different fields at two tills are merged, unless a till sends no earlier copy', () => {
  const lines = [FIRST, SECOND]
  const moved = change(lines, { dueAt: LATER, note: 'Bima, 7' })
  // The second save still sends the old date and no note. Both match its copy, so the stored
  // values stay and only `pickupBy` changes.
  const both = order(run(opened, moved, change(lines, { pickupBy: { name: 'Sari' } })))
  expect(both).toMatchObject({ dueAt: LATER, note: 'Bima, 7', pickupBy: { name: 'Sari' } })
  // Without `changedFrom` the save is taken as it is, so the tea that the other till added is
  // dropped.
  const replaced = order(run(opened, change([FIRST, SECOND, TEA]), save({ lines })))
  expect(replaced).toMatchObject({ dueAt: DUE, lines: [{ id: 1 }, { id: 2 }] })
  expect(replaced.lines).toHaveLength(2)
})
