/*
 * Checks how the payment rows of a bill change when it is split evenly or by dish. The cases build
 * a session with `bill`, edit its rows directly or through the pay functions, split it, and
 * compare the amounts in row order. Splitting changes the session in place, so later steps in a
 * case start from the rows that earlier ones left. Kept payments stay in front, new shares follow,
 * and a rest that a limited method can't pay comes last.
 */
import { expect, test } from 'vitest'
import type { PickupLine } from '../client/basket.ts'
import { changeMethod, setRowAmount } from './pay-amounts.ts'
import { activeRow, addRow, type PayMethod, type PayRow, type PaySession } from './pay-session.ts'
import {
  addPart,
  draftAmount,
  newDraft,
  partLabel,
  type SplitLine,
  splitEvenly,
  stepLine,
  unassigned,
  unpaidQuantities,
} from './split-draft.ts'

const METHODS: PayMethod[] = [
  { id: 'cash', name: 'Cash', type: 'cash' },
  { id: 'qris', name: 'QRIS', type: 'qris' },
  { id: 'deposit', name: 'Deposit', type: 'deposit' },
]

/**
 * Starts with one open cash row for the whole total. `more` is spread last to override the
 * defaults, and the row is added after that, so that it belongs to the finished session. The cast
 * is needed because `priced` has no sale: functions that read `priced.sale`, such as `partLabel`,
 * need another session.
 */
function bill(total: number, more: Partial<PaySession> = {}): PaySession {
  const session = {
    priced: { state: {} },
    total,
    held: 0,
    paidParts: [],
    rounding: null,
    basket: [],
    methods: METHODS,
    rows: [],
    activeId: 0,
    extras: [],
    ...more,
  } as unknown
  addRow(session as PaySession, 'cash', total)
  return session as PaySession
}
const amounts = ({ rows }: PaySession) => rows.map((row) => row.amount)

test('an even split uses existing coins, and doesn’t change received payments', () => {
  // The shares must add up to 100,000, the bill rounded to the nearest 100. Rounding 33,333
  // separately for each guest would give 3 × 33,300 = 99,900, so one share has to take the missing
  // 100.
  const three = bill(100_001, { rounding: { step: 100, mode: 'nearest' } })
  splitEvenly(three, 3)
  expect(amounts(three)).toEqual([33_300, 33_400, 33_300])

  // The received amount counts, not the share of an earlier split.
  for (const share of [10_000, 30_000]) {
    // Of 100,000, 40,000 is held and 20,000 has come in by QRIS, so 40,000 is left for two guests.
    // Counting the old share instead would leave 50,000 or 30,000.
    const paid = bill(100_000, { held: 40_000 })
    const came = { id: 'a', amount: 20_000, seen: true }
    Object.assign(paid.rows[0] ?? {}, { methodId: 'qris', amount: 20_000, share, came })
    addRow(paid, 'cash', 40_000)
    splitEvenly(paid, 2)
    expect(amounts(paid)).toEqual([20_000, 20_000, 20_000])
  }
})

test('rounding up a cash share doesn’t reduce the QRIS shares of a split bill', () => {
  const session = bill(6_200, { rounding: { step: 100, mode: 'up' } })
  splitEvenly(session, 3)
  // The exact shares are 2,066, 2,066 and 2,068. Only the first stays in cash and rounds up to
  // 2,100. The extra 34 must not be taken off the QRIS rows, so the amounts add up to 6,234.
  for (const row of session.rows.slice(1)) changeMethod(session, row, METHODS[1] as PayMethod)
  expect(amounts(session)).toEqual([2_100, 2_066, 2_068])
})

test('splitting a bill uses the balance of a gift card only once', () => {
  const card = {
    name: 'card',
    // Limits deposit rows to 30,000. Undefined means that the card sets no limit for the row.
    maxAmount: (row: { methodId: string }) => (row.methodId === 'deposit' ? 30_000 : undefined),
  }
  const session = bill(100_000, { extras: [card] })
  Object.assign(session.rows[0] ?? {}, { methodId: 'deposit' })
  splitEvenly(session, 2)
  // The card can't pay its full share of 50,000, so the missing 20,000 becomes a row of its own.
  expect(amounts(session)).toEqual([30_000, 50_000, 20_000])
  // The card row is now a share of the earlier split, so it is divided again instead of being kept
  // as a prepayment. A share of 25,000 is within the card's limit, and no rest row remains.
  splitEvenly(session, 4)
  expect(amounts(session)).toEqual([25_000, 25_000, 25_000, 25_000])

  const lines: SplitLine[] = [{ id: 1, name: 'Satay', quantity: 4, total: 100_000, soldByWeight: false }]
  // Here the card already pays a part of the bill before any split, so it is kept and guests
  // divide only the other 70,000.
  const paid = () => {
    const session = bill(100_000, { extras: [card] })
    Object.assign(session.rows[0] ?? {}, { methodId: 'deposit', amount: 30_000 })
    addRow(session, 'cash', 70_000)
    return session
  }
  const even = paid()
  splitEvenly(even, 2)
  expect(amounts(even)).toEqual([30_000, 35_000, 35_000])
  const byItem = paid()
  // One of four portions costs 25,000. After the card and two guests, only 20,000 is left, which
  // limits the third guest's share.
  for (let guest = 0; guest < 3; guest++) addPart(byItem, lines, { ...newDraft(byItem), shares: new Map([[1, 1]]) })
  expect(amounts(byItem)).toEqual([30_000, 25_000, 25_000, 20_000])
})

test('a share on an empty gift card can be changed to cash, and isn’t collected twice', () => {
  const empty = { name: 'card', maxAmount: (row: { methodId: string }) => (row.methodId === 'deposit' ? 0 : undefined) }
  const session = bill(100_000, { extras: [empty] })
  Object.assign(session.rows[0] ?? {}, { methodId: 'deposit', amount: 0 })
  splitEvenly(session, 2)
  expect(amounts(session)).toEqual([0, 50_000, 50_000])
  // The third row holds the 50,000 that the empty card couldn't pay. Once the first guest pays in
  // cash, that row must drop to 0, or the bill would be collected as 150,000.
  changeMethod(session, session.rows[0] as PayRow, METHODS[0] as PayMethod)
  expect(amounts(session)).toEqual([50_000, 50_000, 0])
})

test('an overpaid share reduces the shares of the last guests until its amount is corrected', () => {
  const session = bill(90_000)
  splitEvenly(session, 3)
  const [first] = session.rows as [PayRow]
  // The amounts are set one after another on the same session. The last guest gives way first:
  // 50,000 leaves 40,000, so the second keeps 30,000 and the third owes 10,000. At 35,000 the
  // second is back at 30,000, which shows that reductions start from the shares and not from the
  // already reduced amounts.
  const after = [50_000, 70_000, 35_000].map((amount) => {
    first.methodId = 'qris'
    setRowAmount(session, first, amount)
    return amounts(session)
  })
  expect(after).toEqual([
    [50_000, 30_000, 10_000],
    [70_000, 20_000, 0],
    [35_000, 30_000, 25_000],
  ])
  // After the last guest's amount is set, the one before owes the rest of the bill.
  const last = Object.assign(session.rows[2] as PayRow, { methodId: 'qris' })
  setRowAmount(session, last, 20_000)
  setRowAmount(session, first, 50_000)
  expect(amounts(session)).toEqual([50_000, 20_000, 20_000])
})

test('shares by dish add up to the total of the bill', () => {
  const lines: SplitLine[] = [
    { id: 1, name: 'Satay', quantity: 3, total: 100_000, soldByWeight: false },
    { id: 2, name: 'Fish', quantity: 1.25, total: 50_000, soldByWeight: true },
  ]
  const [satay, fish] = lines as [SplitLine, SplitLine]
  const session = bill(150_000)
  // Replaces an earlier equal split.
  splitEvenly(session, 2)
  // The second guest takes one Satay and the whole Fish, since a step on a weighed line takes all
  // 1.25 that is available. For the third guest no Fish is left, so the same step adds nothing.
  for (const label of ['Ayu', '', '']) {
    const draft = { ...newDraft(session), label }
    stepLine(draft, satay, unpaidQuantities(session, lines).get(1) ?? 0, 1)
    if (!label) stepLine(draft, fish, unpaidQuantities(session, lines).get(2) ?? 0, 1)
    addPart(session, lines, draft)
  }
  // A third of the Satay is 33,333 and a fraction. Pricing a portion after those already taken
  // gives 33,333, 33,334 and 33,333, so no unit is lost; the second guest also pays 50,000 for the
  // Fish.
  expect(amounts(session)).toEqual([33_333, 83_334, 33_333])
  const [ayu] = session.rows as [PayRow]
  expect(ayu.part).toEqual({ label: 'Ayu', lineShares: [{ lineId: 1, quantity: 1 }] })
  expect(partLabel({ priced: { sale: { lines } } } as unknown as PaySession, ayu)).toBe('Ayu · 1 × Satay')
  expect([unassigned(session), [...unpaidQuantities(session, lines).values()]]).toEqual([0, [0, 0]])
  const rest = bill(150_000)
  // With two open payments, neither is reused for the guest. A third row is added, and the first
  // shrinks from 150,000 to 116,667.
  addRow(rest, 'qris')
  addPart(rest, lines, { ...newDraft(rest), shares: new Map([[1, 1]]) })
  expect(amounts(rest)).toEqual([116_667, 0, 33_333])
  expect([newDraft(session).mode, draftAmount(session, lines, newDraft(session))]).toEqual(['items', 0])

  // A received payment covers one of the dishes, but doesn't name it.
  const paid = bill(50_000)
  // The total is raised only now, so that the row keeps its 50,000 and covers just a part of the
  // bill.
  Object.assign(paid, { total: 150_000 })
  Object.assign(paid.rows[0] ?? {}, { methodId: 'qris', came: { id: 'a', amount: 50_000, seen: true } })
  // The chosen dishes cost 150,000, but the draft is limited to the 100,000 that is still unpaid.
  const all = { ...newDraft(paid), shares: unpaidQuantities(paid, lines) }
  expect([unassigned(paid), draftAmount(paid, lines, all)]).toEqual([100_000, 100_000])
})

test('an amount that was typed before a split by dish isn’t collected twice', () => {
  const lines: SplitLine[] = [{ id: 1, name: 'Coffee', quantity: 1, total: 25_000, soldByWeight: false }]
  const session = bill(25_000)
  setRowAmount(session, session.rows[0] as PayRow, 13_000)
  addRow(session, 'cash', 12_000)
  // The only dish costs the whole bill, so the 13,000 and 12,000 entered before must both drop to
  // 0.
  addPart(session, lines, { ...newDraft(session), shares: new Map([[1, 1]]) })
  expect(amounts(session)).toEqual([0, 0, 25_000])

  // Rounding of the rest must not increase the amount.
  const coins = bill(50_000, { rounding: { step: 100, mode: 'nearest' } })
  setRowAmount(coins, addRow(coins, 'qris'), 10_000)
  const satay: SplitLine = { id: 1, name: 'Satay', quantity: 3, total: 50_000, soldByWeight: false }
  // Two of three portions cost 33,333. With the typed 10,000 that leaves 6,667, which is 6,700 in
  // cash, while the typed amount stays as it is.
  addPart(coins, [satay], { ...newDraft(coins), shares: new Map([[1, 2]]) })
  expect(amounts(coins)).toEqual([6_700, 10_000, 33_333])
})

test('a deposit pays only one share of a split bill', () => {
  const methods = ({ rows }: PaySession) => rows.map((row) => row.methodId)
  const even = bill(90_000)
  // The deposit covers the whole bill, so it is not kept as a prepayment but replaced. The first
  // share takes over its method, and the others get the first method that isn't a guest's own
  // credit.
  Object.assign(even.rows[0] ?? {}, { methodId: 'deposit' })
  splitEvenly(even, 3)
  expect(methods(even)).toEqual(['deposit', 'cash', 'cash'])

  const lines: SplitLine[] = [{ id: 1, name: 'Satay', quantity: 2, total: 90_000, soldByWeight: false }]
  const byItem = bill(90_000)
  for (const methodId of ['deposit', 'cash']) {
    addPart(byItem, lines, { ...newDraft(byItem), shares: new Map([[1, 1]]) })
    // Set after the first guest's share was added, so that the active row is a deposit when the
    // second share picks its method.
    if (methodId === 'deposit') Object.assign(byItem.rows[0] ?? {}, { methodId })
  }
  expect(methods(byItem)).toEqual(['deposit', 'cash'])
})

test('splitting an order that has a deposit divides only the rest', () => {
  const lines: SplitLine[] = [{ id: 1, name: 'Court', quantity: 2, total: 280_000, soldByWeight: false }]
  // An order for 280,000 with a deposit of 100,000, which leaves 180,000 to split. The
  // `pickupEngagementId` on the basket line ties the bill to an order.
  const order = () => {
    const basket: PickupLine[] = [{ itemId: 'court', quantity: 2, pickupEngagementId: 'o' }]
    const session = bill(280_000, { basket })
    Object.assign(session.rows[0] ?? {}, { methodId: 'deposit', amount: 100_000 })
    addRow(session, 'cash', 180_000)
    // The deposit is selected.
    return Object.assign(session, { activeId: 1 })
  }
  const even = order()
  splitEvenly(even, 5)
  expect(amounts(even)).toEqual([100_000, 36_000, 36_000, 36_000, 36_000, 36_000])
  expect(even.rows[1]?.methodId).toBe('cash')
  // A share that uses the deposit can still get another method.
  Object.assign(even.rows[1] ?? {}, { methodId: 'deposit' })
  expect(activeRow(even)).toBe(even.rows[1])

  const byItem = order()
  // The first guest reuses the open cash row for one portion at 140,000. The second portion costs
  // the same, but only 40,000 of the bill is left.
  for (let guest = 0; guest < 2; guest++) addPart(byItem, lines, { ...newDraft(byItem), shares: new Map([[1, 1]]) })
  expect(amounts(byItem)).toEqual([100_000, 140_000, 40_000])
})
