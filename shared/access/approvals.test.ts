/*
 * Sends commands to the approval rules against a small shop in memory, and compares the exact
 * needs or the verdict that come back. Most cases change one part of that shop, such as a role, a
 * store or the kitchen's slips, and leave the rest alone. The first half asks what needs an
 * approval. The second half asks whether a given approval covers it, for one dish on the house.
 * Amounts follow from the item prices in the shop below, so a changed price there changes the
 * expected numbers in many cases.
 */
import { expect, test } from 'vitest'
import type { PlainObject } from '../core/validate.ts'
import type { PermissionId } from '../schemas/permissions.ts'
import { DEFAULT_ROLES } from '../schemas/role-rights.ts'
import type { Role } from '../schemas/roles.ts'
import type { Approval } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { buildCatalogSnapshot } from '../state/snapshot.ts'
import { item, NOON, run, shop } from '../testing/shop.ts'
import { giftCardLine, refundLines, sell, studio } from '../testing/studio.ts'
import { approvalNeeds, type NeedsRequest } from './approval-needs.ts'
import { approvalVerdict } from './approvals.ts'

/**
 * Carries no amount, since a comp takes off the whole line: 10,000 for a coffee, 5,000 for a tea.
 */
const COMP = { comp: true, name: 'Guest' }
const percent = (value: number) => ({ type: 'percent', value, name: 'Regular' })
/**
 * A discount may be an object or a plain number, which is an amount of money. The key is left out
 * when there is none, so that such lines look like lines nobody touched.
 */
const line = (itemId: string, discount?: unknown, quantity = 1) => ({
  itemId,
  quantity,
  ...(discount ? { discount } : {}),
})
/**
 * Payments stay empty because the needs are measured on the lines. Cases about money that goes
 * back add their own.
 */
const sale = (...lines: unknown[]) => ({ lines, payments: [] })

const SHIFT = { id: 'shift', storeId: 'main', staffId: 'ana', actor: 'ana', deviceId: 'd', note: '', openedAt: '' }
const TICKET = { id: 'T', storeId: 'main', lines: [{ id: '1', itemId: 'coffee', quantity: 3 }] }
/**
 * The kitchen has all three coffees of the ticket. Whatever a command leaves out of them is
 * therefore a void, at 10,000 for each coffee.
 */
const SLIP = {
  id: 'k',
  ticketId: 'T',
  stationId: 'bar',
  snapshot: [{ itemId: 'coffee', variantId: null, quantity: 3 }],
}

/**
 * The slips are removed here, so that a basket smaller than the ticket asks for no void and the
 * refund stands alone in the result.
 */
const PAID = {
  kitchenOrders: [],
  ticketPayments: [{ id: 'p', kind: 'payment', ticketId: 'T', amount: 10_000 }],
} as unknown as Partial<State>

const CARD_SLIP = { methodId: 'edc', amount: 10_000, reference: '4711' }
/**
 * The ticket already holds 10,000, and the card pays the full price of the coffee once more. So
 * the earlier 10,000 goes back to the guest.
 */
const PAID_TWICE = { ...sale(line('coffee')), ticketId: 'T', payments: [CARD_SLIP] }

/**
 * Overrides replace whole lists and are not merged into them: a case that passes tickets or items
 * has only those. A point is worth 1 here, so 20,000 points pay 20,000. The discount "family" is
 * restricted, which matters for cashiers and waiters.
 */
function business(overrides: Partial<State> = {}): State {
  return shop({
    staff: [
      { id: 'owner', name: 'Owner', role: 'owner' },
      { id: 'mia', name: 'Mia', role: 'manager' },
      { id: 'max', name: 'Max', role: 'manager', active: false },
      { id: 'ana', name: 'Ana', role: 'cashier' },
    ],
    items: [item('coffee', 10_000), item('tea', 5_000), item('odd', 4_999), item('feast', 200_000)],
    discounts: [{ id: 'family', name: 'Family', type: 'percent', value: 5, active: true, restricted: true }],
    customers: [{ id: 'c', name: 'Budi', points: 20_000 }],
    settings: { ...shop().settings, pointsValue: 1 },
    tickets: [TICKET],
    kitchenOrders: [SLIP] as unknown as State['kitchenOrders'],
    shifts: [{ ...SHIFT, startingCash: 100_000, status: 'open' }],
    ...overrides,
  })
}

/**
 * The sale is made by running its command, so the refund finds a real receipt with its line and
 * total. The tip is added by hand: 10,000 for the coffee and 2,000 on top make the 12,000 that a
 * full refund pays back.
 */
const TIPPED = {
  sales: run(business(), sell(['coffee'], 10_000, { id: 's', customerId: 'c' })).sales,
  tips: [{ id: 'tip', saleId: 's', amount: 2_000 }],
} as unknown as Partial<State>
const TIPPED_REFUND = { saleId: 's', lines: [{ lineId: 1, quantity: 1 }], refundTip: true }

/**
 * Keeps all other default roles, and replaces whole fields of this one: new limits drop the role's
 * former limits instead of adding to them.
 */
function withRole(id: string, changes: Partial<Role>): Role[] {
  return DEFAULT_ROLES.map((role) => (role.id === id ? { ...role, ...changes } : role))
}

/**
 * Leaves a single store with the id "main", to which the ticket and the shift belong. Under
 * another id, their limits would not be found.
 */
function withStore(changes: Partial<State['stores'][number]>): Partial<State> {
  return { stores: [{ id: 'main', name: 'Main', ...changes }] }
}

function needs(
  role: string,
  type: string,
  data: PlainObject,
  overrides: Partial<State> = {},
  input: Partial<NeedsRequest> = {},
) {
  // The input comes last, so a case can replace the time or the role's stored limits as well.
  return approvalNeeds(business(overrides), { role, type, data, at: NOON, ...input })
}

/**
 * Of the 50,000 taken off, 20,000 are paid with points. The remaining 30,000 are 15 percent of the
 * feast's 200,000, just above the limit of 14 that the case sets.
 */
const points = { ...sale(line('feast')), customerId: 'c', discount: 50_000, redeemedPoints: 20_000 }

// The needs are computed while this table is built, before a test runs, so an error in one row
// stops the whole file. Several rows sit right at a limit. 1,000 off 4,999 is 20.004 percent,
// which is rounded to 20 and passes, while 20.01 percent does not. A drawer of 90,000 against
// 100,000 is off by exactly the tolerated 10,000, and 89,999 is one too few.
test.each<[string, ReturnType<typeof needs>, unknown[]]>([
  [
    'a discount at the limit needs no approval',
    needs('cashier', 'sale.complete', sale(line('coffee', percent(20)))),
    [],
  ],
  [
    'a discount just above the limit needs approval',
    needs('cashier', 'sale.complete', sale(line('coffee', percent(20.01), 100))),
    [{ action: 'discount', percent: 20.01, limit: 20, amount: 200_100 }],
  ],
  [
    'a discount that exceeds the limit only by rounding needs no approval',
    needs('cashier', 'sale.complete', sale(line('odd', 1_000))),
    [],
  ],
  [
    'the lower limit of store and role applies to a discount',
    needs('cashier', 'sale.complete', sale(line('coffee', percent(12))), {
      ...withStore({ maxDiscountPercent: 15 }),
      roles: withRole('cashier', { limits: { discountPercent: 10 } }),
    }),
    [{ action: 'discount', percent: 12, limit: 10, amount: 1_200 }],
  ],
  [
    'points that pay for a sale don’t count as a discount',
    needs('cashier', 'sale.complete', points, withStore({ maxDiscountPercent: 14 })),
    [{ action: 'discount', percent: 15, limit: 14, amount: 30_000 }],
  ],
  [
    'a discount by a manager needs no approval',
    needs('manager', 'sale.complete', sale(line('coffee', percent(90)))),
    [],
  ],
  [
    'all lines on the house need one approval for their total',
    needs('manager', 'sale.complete', sale(line('coffee', COMP), line('tea', COMP))),
    [{ action: 'comp', amount: 15_000 }],
  ],
  [
    'a restricted discount on several lines needs one approval',
    needs('cashier', 'sale.complete', sale(line('coffee', { id: 'family' }), line('tea', { id: 'family' }))),
    [{ action: 'restricted', discountIds: ['family'], amount: 750 }],
  ],
  [
    'removing dishes needs approval after they were sent to the kitchen',
    needs('waiter', 'ticket.save', { id: 'T', lines: [line('coffee')] }),
    [{ action: 'void', amount: 20_000 }],
  ],
  [
    'paying an older copy of a ticket needs no approval for dishes that a colleague added',
    needs(
      'cashier',
      'sale.complete',
      { ...sale(line('coffee')), ticketId: 'T', expectedVersion: 'v1' },
      { tickets: [{ ...TICKET, version: 'v2' }] },
    ),
    [],
  ],
  [
    'removing dishes that were never sent needs no approval',
    needs('waiter', 'ticket.save', { id: 'T', lines: [line('coffee')] }, { kitchenOrders: [] }),
    [],
  ],
  [
    'deleting a ticket with lines needs approval, also for an owner',
    needs('owner', 'ticket.delete', { id: 'T' }),
    [{ action: 'ticket.delete', lines: 1, amount: 30_000 }],
  ],
  [
    'closing a shift with the tolerated cash difference needs no approval',
    needs('cashier', 'shift.close', { id: 'shift', actualCash: 90_000 }, withStore({ maxCashDifference: 10_000 })),
    [],
  ],
  [
    'closing a shift with more than the tolerated cash difference needs approval',
    needs(
      'cashier',
      'shift.close',
      { id: 'shift', denominations: [{ value: 89_999, count: 1 }] },
      withStore({ maxCashDifference: 10_000 }),
    ),
    [{ action: 'cash.difference', amount: -10_001, limit: 10_000 }],
  ],
  [
    'closing a shift needs approval if only the server knows the expected cash',
    needs(
      'cashier',
      'shift.close',
      { id: 'shift', actualCash: 100_000 },
      { ...withStore({ maxCashDifference: 10_000 }), history: { partial: true, from: '2099-01-01T16:00:00.000Z' } },
    ),
    [{ action: 'cash.difference', limit: 10_000 }],
  ],
  [
    'closing a shift needs no approval if the store sets no limit for cash differences',
    needs('cashier', 'shift.close', { id: 'shift', actualCash: 0 }),
    [],
  ],
  ['a refund by a cashier needs approval', needs('cashier', 'sale.refund', { saleId: 's' }), [{ action: 'refund' }]],
  [
    'a refund with its tip needs approval for both',
    needs('cashier', 'sale.refund', TIPPED_REFUND, TIPPED),
    [{ action: 'refund', amount: 12_000 }],
  ],
  [
    'a refund needs no approval for a tip that another till has added meanwhile',
    needs('cashier', 'sale.refund', { ...TIPPED_REFUND, seen: [] }, TIPPED),
    [{ action: 'refund', amount: 10_000 }],
  ],
  [
    'paying a ticket needs approval if its guests get money back',
    needs('cashier', 'sale.complete', { ...sale(line('tea')), ticketId: 'T', expectedPaid: 10_000 }, PAID),
    [{ action: 'refund', amount: 5_000 }],
  ],
  [
    'paying a paid ticket again by card needs approval for the refund',
    needs('cashier', 'sale.complete', { ...PAID_TWICE, expectedPaid: 10_000 }, PAID),
    [{ action: 'refund', amount: 10_000 }],
  ],
  [
    'paying a paid ticket again needs no approval if the till doesn’t send expectedPaid',
    needs('cashier', 'sale.complete', PAID_TWICE, PAID),
    [],
  ],
  [
    'returning received money to a guest from the drawer needs approval',
    needs('cashier', 'cash.move', { shiftId: 'shift', type: 'out', amount: 400_000, moneyId: 'slip-1' }),
    [{ action: 'refund', amount: 400_000 }],
  ],
  [
    'recording cash that a refused sale paid out needs approval',
    needs('cashier', 'cash.move', {
      shiftId: 'shift',
      type: 'out',
      amount: 1,
      came: [
        { methodId: 'cash', amount: -500_000 },
        { methodId: 'edc', amount: 500_001 },
      ],
    }),
    [{ action: 'refund', amount: 500_001 }],
  ],
  [
    'recording cash that came into another drawer needs approval',
    needs('cashier', 'cash.move', {
      shiftId: 'shift',
      type: 'out',
      amount: 1,
      came: [{ methodId: 'cash', amount: 500_000 }],
      cameIn: 'another',
    }),
    [{ action: 'refund', amount: 500_000 }],
  ],
  [
    'an expense from the drawer needs no approval',
    needs('cashier', 'cash.move', { shiftId: 'shift', type: 'out', amount: 5_000 }),
    [],
  ],
  [
    'paying a ticket needs no approval for money that another till received meanwhile',
    needs('cashier', 'sale.complete', { ...sale(line('tea')), ticketId: 'T', expectedPaid: 0 }, PAID),
    [],
  ],
  [
    'changing the customer of a paid sale needs approval',
    needs('cashier', 'sale.setCustomer', {}),
    [{ action: 'customer' }],
  ],
  [
    'a permission that the role has only with a PIN needs approval',
    needs('waiter', 'kitchen.send', {}, { roles: withRole('waiter', { approvals: ['kitchen.send'] }) }),
    [{ action: 'permission', permissions: ['kitchen.send'] }],
  ],
  [
    'reporting a printed slip needs no approval, even if sending it does',
    needs('waiter', 'production.printed', {}, { roles: withRole('waiter', { approvals: ['kitchen.send'] }) }),
    [],
  ],
])('%s', (_name, measured, expected) => {
  // The order of the needs counts too: the command's own rule comes first, then refunds, then
  // permissions.
  expect(measured).toEqual(expected)
})

test('approvals of a sale are computed with the catalogue that its basket was priced with', () => {
  // Holds a coffee at 10,000 and a limit of 50 percent. The shop has since moved to 99,000 and 5
  // percent, and no longer sells coffee.
  const catalog = buildCatalogSnapshot(business(withStore({ maxDiscountPercent: 50 })))
  const changed = {
    ...withStore({ maxDiscountPercent: 5 }),
    items: [item('coffee', 99_000, { active: false })],
  }
  // Two coffees are sold of the three that the kitchen had, so one is void in both results.
  const paid = { ...sale(line('coffee', percent(30)), line('coffee', COMP)), ticketId: 'T' }
  // The 30 percent stay below the snapshot's 50, so no discount is listed, and both amounts use
  // the old price.
  expect(needs('cashier', 'sale.complete', paid, changed, { catalog })).toEqual([
    { action: 'comp', amount: 10_000 },
    { action: 'void', amount: 10_000 },
  ])
  // Without the snapshot today's shop decides: 30 percent of 99,000 are 29,700, and that is above
  // 5 percent.
  expect(needs('cashier', 'sale.complete', paid, changed)).toEqual([
    { action: 'comp', amount: 99_000 },
    { action: 'discount', percent: 30, limit: 5, amount: 29_700 },
    { action: 'void', amount: 99_000 },
  ])
})

// The same 2,000 off is 40 percent of a coffee at the lunch price of 5,000, but 20 percent of the
// full 10,000. Only the first is above the limit of 20, so the time of the command decides whether
// somebody is asked.
test('a discount is checked with the prices at the time of the sale', () => {
  const lunch = { id: 'lunch', name: 'Lunch', startTime: '12:00', endTime: '14:00', entries: [] }
  const priceLists = [{ ...lunch, rule: { percent: -50 } }] as unknown as State['priceLists'] & object
  const paid = sale(line('coffee', 2_000))
  expect(needs('cashier', 'sale.complete', paid, { priceLists })).toMatchObject([{ percent: 40 }])
  expect(needs('cashier', 'sale.complete', paid, { priceLists }, { at: '2026-03-02T08:00:00.000Z' })).toEqual([])
})

test('discount limits stored with a sale replace the current limits of the role', () => {
  // The shop's own limit would let 5 percent pass. The stored 3 percent must win, so a sale is
  // judged by the limits that came with it.
  const caps = [{ id: 'cashier', base: 'cashier', limits: { discountPercent: 3 } }]
  expect(needs('cashier', 'sale.complete', sale(line('coffee', percent(5))), {}, { caps })).toEqual([
    { action: 'discount', percent: 5, limit: 3, amount: 500 },
  ])
})

/**
 * Tries to sell one coffee on the house, a comp of 10,000, and returns "approved" or the reason
 * for the refusal. Unless a case says otherwise, Mia approves and Ana sells.
 */
function verdict(approval: Partial<Approval> | null, actorId = 'ana', overrides: Partial<State> = {}): string {
  const state = business(overrides)
  // In a shop without staff nobody is found, and the actor's id serves as the role. That works for
  // "owner", which is both.
  const role = state.staff.find((member) => member.id === actorId)?.role ?? actorId
  const data = sale(line('coffee', COMP))
  // Null stays null and means that no approval was sent. An empty object takes the defaults, whose
  // plain "comp" names no amount and so covers any.
  const fullApproval = approval && { staffId: 'mia', actions: ['comp' as const], ...approval }
  const result = approvalVerdict({
    state,
    role,
    type: 'sale.complete',
    data,
    actorId,
    approval: fullApproval,
    at: NOON,
  })
  return result.ok ? 'approved' : result.reason
}

/**
 * Reads the rights of the second default role, so it depends on the order of that list. The result
 * is put on the manager.
 */
const permissionsWithout = (id: PermissionId) => DEFAULT_ROLES[1]?.permissions?.filter((right) => right !== id) ?? []

// An approval with an amount covers needs up to that amount: 10,000 is enough for the coffee and
// 9,999 is not. The approver's own limit is checked apart from that and gives a reason of its own.
test.each([
  ['is refused without approval', verdict(null), 'approvalRequired'],
  ['can be approved by a manager', verdict({}), 'approved'],
  ['is refused if the manager approved something else', verdict({ actions: ['discount'] }), 'approvalRequired'],
  [
    'is refused if the manager approved a smaller amount',
    verdict({ actions: [{ action: 'comp', amount: 9_999 }] }),
    'approvalRequired',
  ],
  [
    'is accepted if the manager approved its amount',
    verdict({ actions: [{ action: 'comp', amount: 10_000 }] }),
    'approved',
  ],
  ['can’t be approved by the manager who sells it', verdict({}, 'mia'), 'approvalSelf'],
  ['can be approved by the owner who sells it', verdict({ staffId: 'owner' }, 'owner'), 'approved'],
  [
    'can be approved with the owner key if the shop has no staff',
    verdict({ staffId: 'owner' }, 'owner', { staff: [] }),
    'approved',
  ],
  ['can’t be approved by a cashier', verdict({ staffId: 'ana' }, 'owner'), 'approvalInvalid'],
  ['can’t be approved by an inactive manager', verdict({ staffId: 'max' }), 'approvalInvalid'],
  [
    'can’t be approved by a manager without permission to sell',
    verdict({}, 'ana', { roles: withRole('manager', { permissions: permissionsWithout('sale.complete') }) }),
    'approvalInvalid',
  ],
  [
    'can’t be approved by a manager with a lower limit',
    verdict({}, 'ana', { roles: withRole('manager', { limits: { compAmount: 9_999 } }) }),
    'approverLimit',
  ],
])('a dish on the house %s', (_name, result, expected) => {
  expect(result).toBe(expected)
})

test('refunding a gift card counts with its price towards the refund limit', () => {
  // A manager is asked only above the role's limit, unlike a cashier, for whom every refund needs
  // an approval. So the limit must lie below the card's price for this case to show anything.
  const roles = withRole('manager', { limits: { refundAmount: 100_000 } })
  const state = run(studio({ roles }), sell([giftCardLine(200_000)], 200_000, { id: 's' }))
  const { type, data } = refundLines('s', [[1, 1]])
  const request = { role: 'manager', type, data, at: NOON }
  // The limit is part of the need here, since it is what the 200,000 exceeded. A cashier's refund
  // lists none.
  expect(approvalNeeds(state, request)).toEqual([{ action: 'refund', amount: 200_000, limit: 100_000 }])
})
