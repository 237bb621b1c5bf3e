/*
 * Tests stock counts from submission to approval by running commands on a small stock room and
 * reading the stock that is left. The main rule is that a count holds for the minute it was made:
 * earlier movements are already in it, later ones are added, and the order of arrival or approval
 * doesn't matter. Other tests cover areas, sizes with shared stock, uncounted goods, recounts and
 * the refusals. The expected numbers rest on the starting stock of the room, such as 12 beers, 5
 * rice and shirts of 4 and 6.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { refusal, run } from '../testing/shop.ts'
import { approveDocument, minute, sellItem, staffCommand, stockIn, stockRoom } from '../testing/stock-room.ts'
import { type CountDocument, countComparison, countUncounted } from './count-review.ts'
import { isCountExcluded, staffExclusionHash } from './counts.ts'

const beer = (quantity: number) => [{ itemId: 'beer', quantity }]
/**
 * The overrides come last, so a case can replace the store or the lines as well as add a session.
 * The number is the minute of the count, which decides what is earlier or later.
 */
const counts = (id: string, at: number, lines: object[], overrides: object = {}, actor = 'budi') =>
  staffCommand(actor, 'staff.count.submit', { id, storeId: 'main', lines, ...overrides }, at)
/**
 * Its fixed id is what the counts below pass as sessionId, and also the id of the task that comes
 * with the session.
 */
const session = (overrides: object = {}) =>
  staffCommand('mia', 'staff.count.session', { id: 'ses', storeId: 'main', title: 'Bar', ...overrides })
/**
 * The cast hides a missing row, so pass only the id of a count that was submitted.
 */
const findDocument = (state: State, id: string) => state.staffDocuments.find((row) => row.id === id) as CountDocument

// The records run in the listed order, which is the order of arrival, while their last number is
// the minute they happened. In the first case 10 are counted and 2 sold later, which leaves 8. In
// the second, the sale of minute 3 arrives last but precedes the count of minute 5, so 10 stays.
test.each<[string, object[], number]>([
  [
    'approving a count keeps sales that were made after it',
    [counts('c', 0, beer(10)), sellItem('beer', 2, 5), approveDocument('c', 9)],
    8,
  ],
  [
    'a sale made before a count doesn’t change the counted stock if it arrives later',
    [counts('c', 5, beer(10)), approveDocument('c', 9), sellItem('beer', 2, 3)],
    10,
  ],
  [
    'two equal counts of an item don’t add up',
    [counts('a', 0, beer(10)), counts('b', 5, beer(10)), approveDocument('a', 8), approveDocument('b', 9)],
    10,
  ],
  [
    'the later of two counts applies, also if it is approved first',
    [counts('a', 0, beer(3)), counts('b', 5, beer(10)), approveDocument('b', 8), approveDocument('a', 9)],
    10,
  ],
  ['a count of 0 sets the stock to 0', [counts('c', 0, beer(0)), approveDocument('c', 9)], 0],
  [
    'a rejected count doesn’t change the stock',
    [counts('c', 0, beer(1)), approveDocument('c', 9, { decision: 'reject', note: 'No' })],
    12,
  ],
])('%s', (_rule, records, left) => {
  expect(stockIn(run(stockRoom(), ...records), 'beer')).toBe(left)
})

/**
 * Has the same document id as the loss below, so one list of approvals serves both. It carries a
 * photo because deliveries require one by default.
 */
const brings = (at: number) =>
  staffCommand(
    'budi',
    'staff.delivery.submit',
    {
      id: 'd',
      storeId: 'main',
      origin: 'shop',
      lines: beer(10),
      photos: [`data:image/png;base64,${'A'.repeat(40)}`],
    },
    at,
  )
/**
 * A loss needs no photo by default, unlike breakage.
 */
const breaks = (at: number) =>
  staffCommand('budi', 'staff.stockop.submit', { id: 'd', storeId: 'main', opType: 'loss', lines: beer(2) }, at)

// The first number is what lies on the shelf once the goods have moved: 12 + 10 = 22, or 12 - 2 =
// 10. The second is the stock if the same move follows a count of that shelf: 22 + 10 = 32, or 10
// - 2 = 8.
test.each<[string, (at: number) => object, number, number]>([
  ['goods received', brings, 22, 32],
  ['goods lost', breaks, 10, 8],
])('%s before a count are counted once, in any order of approval', (_what, moves, shelf, after) => {
  for (const order of [
    ['d', 'c'],
    ['c', 'd'],
  ]) {
    // Approvals start at minute 20, after both the count and the movement, so only their own order
    // varies.
    const approved = order.map((id, index) => approveDocument(id, 20 + index))
    // The movement of minute 0 is already in the count of minute 5. Adding it again would give 32
    // for the delivery.
    expect(stockIn(run(stockRoom(), moves(0), counts('c', 5, beer(shelf)), ...approved), 'beer')).toBe(shelf)
    // Those that came or went after it are not in it.
    expect(stockIn(run(stockRoom(), counts('c', 0, beer(shelf)), moves(5), ...approved), 'beer')).toBe(after)
  }
})

test('counts of an item in several places add up, and a repeated count of a place replaces the first', () => {
  const place = (id: string, at: number, quantity: number, area: string) =>
    counts(id, at, beer(quantity), { sessionId: 'ses', area })
  // Areas are compared by their words and numbers. The first and the last both become "rak 1 2",
  // so the count of 4 replaces that of 5, while "rak 12" is another place: 4 + 7 = 11.
  const both = [session(), place('a', 1, 5, 'Rak 1-2'), place('b', 5, 7, 'Rak 12'), place('c', 6, 4, 'rak1 2 ')]
  // Each approval reckons with the counts approved before it. In the order "cab" the stock goes
  // from 4 to 4, as the newer count of that place already applies, and then to 11.
  for (const order of ['abc', 'cab', 'bca']) {
    const state = run(stockRoom(), ...both, ...[...order].map((id, index) => approveDocument(id, 10 + index)))
    expect(stockIn(state, 'beer')).toBe(11)
  }
})

test('a count compares sizes with their own stock, or with the stock that they share', () => {
  // Counts 2 of size s and 4 of size m, each two below its stock.
  const sizes = ['s', 'm'].map((variantId, index) => ({ itemId: 'shirt', variantId, quantity: 2 + 2 * index }))
  const separate = run(stockRoom(), counts('c', 0, sizes))
  expect(countComparison(separate, findDocument(separate, 'c')).map((row) => row.difference)).toEqual([-2, -2])
  // Gives the shirt one stock of 9 for the shop instead of a stock for each size.
  const items = stockRoom().items.map((item) => (item.id === 'shirt' ? { ...item, stockByStore: { main: 9 } } : item))
  const shared = run(stockRoom({ items }), counts('c', 0, sizes))
  // Shared stock can't be compared by size, so both lines become one row without a size: 2 + 4 = 6
  // against 9.
  expect(countComparison(shared, findDocument(shared, 'c'))).toMatchObject([
    { variantId: null, counted: 6, appliedQuantity: 6, expectedAtReview: 9, difference: -3 },
  ])
  // Approval ends the sharing, as all sizes were counted: each now has its own stock.
  const applied = run(shared, approveDocument('c', 9))
  expect([stockIn(applied, 'shirt', 'main', 's'), stockIn(applied, 'shirt', 'main', 'm')]).toEqual([2, 4])
})

test('the comparison of a count shows the stock change that its approval applies', () => {
  const state = run(
    stockRoom(),
    session({ mode: 'partial' }),
    counts('c', 0, beer(10), { sessionId: 'ses' }),
    sellItem('beer', 2, 5),
  )
  // The sale lowered the stock from 12 to 10 and is added to the count as well: 10 - 2 = 8. The
  // difference is therefore 8 - 10 = -2.
  const row = { counted: 10, movementsAfterCount: -2, appliedQuantity: 8, expectedAtReview: 10, difference: -2 }
  // An exact match, so it also proves that the plain comparison carries no costs. These are added
  // for the review.
  expect(countComparison(state, findDocument(state, 'c'))).toEqual([
    { itemId: 'beer', variantId: null, countedAt: minute(0), ...row },
  ])
  const { review } = findDocument(run(state, approveDocument('c', 9)), 'c')
  // The value is the difference times the unit cost: -2 × 20,000 = -40,000.
  expect(review?.comparison).toMatchObject([{ ...row, unitCost: 20_000, value: -40_000, costSource: 'reference' }])
})

test('approving a full count needs a decision about uncounted goods, also of sizes that are no longer sold', () => {
  const items = stockRoom().items.map((item) => {
    // Switches off size m only. The shirt itself stays active, and that is what decides whether
    // its stock is listed as uncounted.
    const variants = item.variants?.map((size) => ({ ...size, active: size.id === 's' }))
    return variants ? { ...item, variants } : item
  })
  // The beer count equals the stock, so beer is the one item that counts as done.
  const full = run(stockRoom({ items }), session({ mode: 'full' }), counts('c', 0, beer(12), { sessionId: 'ses' }))
  expect(countUncounted(full, full.staffSessions[0]).map((row) => [row.itemId, row.variantId, row.expected])).toEqual([
    ['rice', null, 5],
    ['shirt', 's', 4],
    ['shirt', 'm', 6],
  ])
  expect(refusal(() => run(full, approveDocument('c', 9)))).toContain('COUNT_UNCOUNTED_DECISION')
  // Both decisions start from the same state, so the results differ only by the choice made.
  const [zero, keep] = ['zero', 'keep'].map((uncounted) => run(full, approveDocument('c', 9, { uncounted })))
  expect(stockIn(zero as State, 'rice')).toBe(0)
  expect(stockIn(keep as State, 'rice')).toBe(5)
  // Keeping the stock still records the three uncounted lines in the review.
  expect(findDocument(keep as State, 'c').review?.uncounted?.lines).toHaveLength(3)
})

test('submitting a count completes the task of its session and its own task', () => {
  const task = staffCommand('mia', 'task.save', { id: 't', title: 'Count the bar' })
  const answers = (id: string, at: number, taskId: string) => counts(id, at, beer(1), { sessionId: 'ses', taskId })
  // The first count names its own task, the second the task of the session.
  const state = run(stockRoom(), session(), task, answers('a', 1, 't'), answers('b', 2, 'ses'))
  expect(state.staffDocuments.map(({ taskId }) => taskId)).toEqual(['t', 'ses'])
  // The first count completes both tasks at minute 1. The second, a minute later, leaves those
  // times as they are.
  expect(state.tasks.map(({ id, completedAt }) => [id, completedAt])).toEqual([
    ['ses', minute(1)],
    ['t', minute(1)],
  ])
})

test('staff can’t recount goods that they counted first', () => {
  const recount = { recount: true, excludeStaffId: 'mia' }
  const state = run(stockRoom(), session(recount))
  const [opened] = state.staffSessions
  expect(opened && isCountExcluded(opened, 'mia')).toBe(true)
  // The manager who opened the session is also the excluded person here, so the actor is cut out
  // before checking that the id appears nowhere else in the session.
  expect(JSON.stringify(opened).replace('"actor":"mia"', '')).not.toContain('mia')
  // Pins the exact result for one pair of ids, so any change in how the hash is made fails here.
  expect(staffExclusionHash('ses-1', 'stf-2')).toBe('6240a6c44e8917bcca804abb057f9e00af486a5bf09acf61f18f1e5d9a45e51d')
  const tries = (actor: string) => refusal(() => run(state, counts('c', 0, beer(1), { sessionId: 'ses' }, actor)))
  expect(tries('mia')).toContain('RECOUNT_OTHER_STAFF')
  // The helper returns a text that starts with "passed" if nothing was refused.
  expect(tries('budi')).toMatch(/^passed/)
})

// Each case names the records and the error code they must end in. Where more was sold than
// counted, 2 - 5 would leave -3, so the approval is refused and not the sale.
test.each<[string, object[], string]>([
  ['a first count with an excluded staff member', [session({ excludeStaffId: 'ana' })], 'RECOUNT_REQUIRED'],
  [
    'a recount assigned to the first counter',
    [session({ recount: true, excludeStaffId: 'ana', assigneeId: 'ana' })],
    'RECOUNT_OTHER_STAFF',
  ],
  ['an unknown category', [session({ scope: { categoryIds: ['x'] } })], 'UNKNOWN_SCOPE'],
  [
    'a session opened by a cashier',
    [staffCommand('ana', 'staff.count.session', { storeId: 'main', title: 'x' })],
    'STAFF_MANAGER_REQUIRED',
  ],
  [
    'an item outside the scope of its session',
    [
      session({ scope: { categoryIds: ['bar'] } }),
      counts('c', 0, [{ itemId: 'rice', quantity: 1 }], { sessionId: 'ses' }),
    ],
    'COUNT_OUT_OF_SCOPE',
  ],
  [
    'a session assigned to a colleague',
    [session({ assigneeId: 'ana' }), counts('c', 0, beer(1), { sessionId: 'ses' })],
    'TASK_OTHER_STAFF',
  ],
  [
    'a session of another store',
    [session(), counts('c', 0, beer(1), { storeId: 'ubud', sessionId: 'ses' })],
    'COUNT_SESSION_UNAVAILABLE',
  ],
  ['the same item twice', [counts('c', 0, [...beer(1), ...beer(2)])], 'DUPLICATE'],
  ['an item without tracked stock', [counts('c', 0, [{ itemId: 'lesson', quantity: 1 }])], 'STOCK_NOT_TRACKED'],
  ['an item without its size', [counts('c', 0, [{ itemId: 'shirt', quantity: 1 }])], 'INVALID_ID'],
  [
    'a time in the future',
    [counts('c', 0, [{ itemId: 'beer', quantity: 1, countedAt: minute(2) }])],
    'COUNT_TIME_IN_FUTURE',
  ],
  [
    'approval if more was sold since than was counted',
    [counts('c', 0, beer(2)), sellItem('beer', 5, 5), approveDocument('c', 9)],
    'INSUFFICIENT_STOCK',
  ],
  [
    'a second decision',
    [counts('c', 0, beer(2)), approveDocument('c', 8), approveDocument('c', 9)],
    'STAFF_DOCUMENT_FINAL',
  ],
])('a stock count refuses %s', (_what, records, code) => {
  // Looks for the specific code, so a case that fails early for another reason doesn't pass.
  expect(refusal(() => run(stockRoom(), ...records))).toContain(code)
})

test('crates and single bottles in one line of a stock count add up', () => {
  // A crate holds 12 bottles, so the entries make 24 + 7 = 31. An entry without a unit is in
  // bottles.
  const entries = [
    { unitId: 'crate', quantity: 2 },
    { unitId: null, quantity: 7 },
  ]
  const state = run(stockRoom(), counts('c', 0, [{ itemId: 'beer', entries }]))
  expect(findDocument(state, 'c').lines[0]).toMatchObject({
    quantity: 31,
    entries: [{ baseQuantity: 24 }, { unitName: 'bottle' }],
  })
  // The quantity of 3 contradicts the 31 that the entries add up to.
  const wrong = [{ itemId: 'beer', entries, quantity: 3 }]
  expect(refusal(() => run(stockRoom(), counts('c', 0, wrong)))).toContain('INVALID_QUANTITY')
})

test('approving a count includes stock corrections made since', () => {
  // Made at minute 8, between the count and its approval, so it has to be added like a sale.
  const correction = staffCommand(
    'owner',
    'stock.adjust',
    { itemId: 'beer', quantity: 3, reason: 'Behind the door' },
    8,
  )
  // Counted 2, sold 5, corrected by 3: 2 - 5 + 3 = 0. Without the correction the same approval is
  // refused, as the table above shows.
  const state = run(stockRoom(), counts('c', 0, beer(2)), sellItem('beer', 5, 5), correction, approveDocument('c', 9))
  expect(stockIn(state, 'beer')).toBe(0)
})
