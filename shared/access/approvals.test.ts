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

const COMP = { comp: true, name: 'Guest' }
const percent = (value: number) => ({ type: 'percent', value, name: 'Regular' })
const line = (itemId: string, discount?: unknown, quantity = 1) => ({
  itemId,
  quantity,
  ...(discount ? { discount } : {}),
})
const sale = (...lines: unknown[]) => ({ lines, payments: [] })

const SHIFT = { id: 'shift', storeId: 'main', staffId: 'ana', actor: 'ana', deviceId: 'd', note: '', openedAt: '' }
const TICKET = { id: 'T', storeId: 'main', lines: [{ id: '1', itemId: 'coffee', quantity: 3 }] }
const SLIP = {
  id: 'k',
  ticketId: 'T',
  stationId: 'bar',
  snapshot: [{ itemId: 'coffee', variantId: null, quantity: 3 }],
}

const PAID = {
  kitchenOrders: [],
  ticketPayments: [{ id: 'p', kind: 'payment', ticketId: 'T', amount: 10_000 }],
} as unknown as Partial<State>

const CARD_SLIP = { methodId: 'edc', amount: 10_000, reference: '4711' }
const PAID_TWICE = { ...sale(line('coffee')), ticketId: 'T', payments: [CARD_SLIP] }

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

function withRole(id: string, changes: Partial<Role>): Role[] {
  return DEFAULT_ROLES.map((role) => (role.id === id ? { ...role, ...changes } : role))
}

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
  return approvalNeeds(business(overrides), { role, type, data, at: NOON, ...input })
}

const points = { ...sale(line('feast')), customerId: 'c', discount: 50_000, redeemedPoints: 20_000 }

test.each<[string, ReturnType<typeof needs>, unknown[]]>([
  ['a discount at the ceiling', needs('cashier', 'sale.complete', sale(line('coffee', percent(20)))), []],
  [
    'a discount just above it',
    needs('cashier', 'sale.complete', sale(line('coffee', percent(20.01), 100))),
    [{ action: 'discount', percent: 20.01, limit: 20, amount: 200_100 }],
  ],
  ['20.004 %, which is 20 %', needs('cashier', 'sale.complete', sale(line('odd', 1_000))), []],
  [
    'the lower of the shop’s ceiling and the role’s',
    needs('cashier', 'sale.complete', sale(line('coffee', percent(12))), {
      ...withStore({ maxDiscountPercent: 15 }),
      roles: withRole('cashier', { limits: { discountPercent: 10 } }),
    }),
    [{ action: 'discount', percent: 12, limit: 10, amount: 1_200 }],
  ],
  [
    'a discount without what points paid of it',
    needs('cashier', 'sale.complete', points, withStore({ maxDiscountPercent: 14 })),
    [{ action: 'discount', percent: 15, limit: 14, amount: 30_000 }],
  ],
  ['any discount of a manager', needs('manager', 'sale.complete', sale(line('coffee', percent(90)))), []],
  [
    'every comp, together',
    needs('manager', 'sale.complete', sale(line('coffee', COMP), line('tea', COMP))),
    [{ action: 'comp', amount: 15_000 }],
  ],
  [
    'a restricted preset',
    needs('cashier', 'sale.complete', sale(line('coffee', { id: 'family' }), line('tea', { id: 'family' }))),
    [{ action: 'restricted', discountIds: ['family'], amount: 750 }],
  ],
  [
    'dishes taken off after the kitchen had them',
    needs('waiter', 'ticket.save', { id: 'T', lines: [line('coffee')] }),
    [{ action: 'void', amount: 20_000 }],
  ],
  [
    'dishes that a colleague added since, paid from an older copy',
    needs(
      'cashier',
      'sale.complete',
      { ...sale(line('coffee')), ticketId: 'T', expectedVersion: 'v1' },
      { tickets: [{ ...TICKET, version: 'v2' }] },
    ),
    [],
  ],
  [
    'dishes never sent',
    needs('waiter', 'ticket.save', { id: 'T', lines: [line('coffee')] }, { kitchenOrders: [] }),
    [],
  ],
  [
    'a ticket deleted with its lines',
    needs('owner', 'ticket.delete', { id: 'T' }),
    [{ action: 'ticket.delete', lines: 1, amount: 30_000 }],
  ],
  [
    'a drawer at the tolerance',
    needs('cashier', 'shift.close', { id: 'shift', actualCash: 90_000 }, withStore({ maxCashDifference: 10_000 })),
    [],
  ],
  [
    'a drawer beyond it',
    needs(
      'cashier',
      'shift.close',
      { id: 'shift', denominations: [{ value: 89_999, count: 1 }] },
      withStore({ maxCashDifference: 10_000 }),
    ),
    [{ action: 'cash.difference', amount: -10_001, limit: 10_000 }],
  ],
  [
    'a drawer that only the server can compare',
    needs(
      'cashier',
      'shift.close',
      { id: 'shift', actualCash: 100_000 },
      { ...withStore({ maxCashDifference: 10_000 }), history: { partial: true, from: '2099-01-01T16:00:00.000Z' } },
    ),
    [{ action: 'cash.difference', limit: 10_000 }],
  ],
  ['a drawer where nothing is tolerated or asked', needs('cashier', 'shift.close', { id: 'shift', actualCash: 0 }), []],
  ['a refund by a cashier', needs('cashier', 'sale.refund', { saleId: 's' }), [{ action: 'refund' }]],
  [
    'a table whose guests had paid more than it comes to now',
    needs('cashier', 'sale.complete', { ...sale(line('tea')), ticketId: 'T', expectedPaid: 10_000 }, PAID),
    [{ action: 'refund', amount: 5_000 }],
  ],
  [
    'a table that a slip pays once more',
    needs('cashier', 'sale.complete', { ...PAID_TWICE, expectedPaid: 10_000 }, PAID),
    [{ action: 'refund', amount: 10_000 }],
  ],
  [
    'the same by a till that doesn’t say what it knew of their money: the shop refuses it',
    needs('cashier', 'sale.complete', PAID_TWICE, PAID),
    [],
  ],
  [
    'money that went back out of the drawer for its guest',
    needs('cashier', 'cash.move', { shiftId: 'shift', type: 'out', amount: 400_000, moneyId: 'slip-1' }),
    [{ action: 'refund', amount: 400_000 }],
  ],
  [
    'cash that a refused sale is said to have handed out',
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
    'money that is said to have come into the drawer of somebody else',
    needs('cashier', 'cash.move', {
      shiftId: 'shift',
      type: 'out',
      amount: 1,
      came: [{ methodId: 'cash', amount: 500_000 }],
      cameIn: 'another',
    }),
    [{ action: 'refund', amount: 500_000 }],
  ],
  ['ice for the bar', needs('cashier', 'cash.move', { shiftId: 'shift', type: 'out', amount: 5_000 }), []],
  [
    'one that others paid since its till heard of it',
    needs('cashier', 'sale.complete', { ...sale(line('tea')), ticketId: 'T', expectedPaid: 0 }, PAID),
    [],
  ],
  ['another customer on a paid sale', needs('cashier', 'sale.setCustomer', {}), [{ action: 'customer' }]],
  [
    'what the role holds under a PIN',
    needs('waiter', 'kitchen.send', {}, { roles: withRole('waiter', { approvals: ['kitchen.send'] }) }),
    [{ action: 'permission', permissions: ['kitchen.send'] }],
  ],
  [
    'that its slip came out of the printer',
    needs('waiter', 'production.printed', {}, { roles: withRole('waiter', { approvals: ['kitchen.send'] }) }),
    [],
  ],
])('measures %s', (_name, measured, expected) => {
  expect(measured).toEqual(expected)
})

test('a sale is measured on the catalogue its basket is priced with', () => {
  const catalog = buildCatalogSnapshot(business(withStore({ maxDiscountPercent: 50 })))
  const changed = {
    ...withStore({ maxDiscountPercent: 5 }),
    items: [item('coffee', 99_000, { active: false })],
  }
  const paid = { ...sale(line('coffee', percent(30)), line('coffee', COMP)), ticketId: 'T' }
  expect(needs('cashier', 'sale.complete', paid, changed, { catalog })).toEqual([
    { action: 'comp', amount: 10_000 },
    { action: 'void', amount: 10_000 },
  ])
  expect(needs('cashier', 'sale.complete', paid, changed)).toEqual([
    { action: 'comp', amount: 99_000 },
    { action: 'discount', percent: 30, limit: 5, amount: 29_700 },
    { action: 'void', amount: 99_000 },
  ])
})

test('a discount is measured on the prices of the moment of its sale', () => {
  const lunch = { id: 'lunch', name: 'Lunch', startTime: '12:00', endTime: '14:00', entries: [] }
  const priceLists = [{ ...lunch, rule: { percent: -50 } }] as unknown as State['priceLists'] & object
  const paid = sale(line('coffee', 2_000))
  expect(needs('cashier', 'sale.complete', paid, { priceLists })).toMatchObject([{ percent: 40 }])
  expect(needs('cashier', 'sale.complete', paid, { priceLists }, { at: '2026-03-02T08:00:00.000Z' })).toEqual([])
})

test('role ceilings frozen with the sale hold over the present ones', () => {
  const caps = [{ id: 'cashier', base: 'cashier', limits: { discountPercent: 3 } }]
  expect(needs('cashier', 'sale.complete', sale(line('coffee', percent(5))), {}, { caps })).toEqual([
    { action: 'discount', percent: 5, limit: 3, amount: 500 },
  ])
})

function verdict(approval: Partial<Approval> | null, actorId = 'ana', overrides: Partial<State> = {}): string {
  const state = business(overrides)
  const role = state.staff.find((member) => member.id === actorId)?.role ?? actorId
  const data = sale(line('coffee', COMP))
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

const permissionsWithout = (id: PermissionId) => DEFAULT_ROLES[1]?.permissions?.filter((right) => right !== id) ?? []

test.each([
  ['nobody', verdict(null), 'approvalRequired'],
  ['a manager', verdict({}), 'approved'],
  ['a manager who approved something else', verdict({ actions: ['discount'] }), 'approvalRequired'],
  ['a manager who saw a smaller one', verdict({ actions: [{ action: 'comp', amount: 9_999 }] }), 'approvalRequired'],
  ['a manager who saw this one', verdict({ actions: [{ action: 'comp', amount: 10_000 }] }), 'approved'],
  ['a manager for themselves', verdict({}, 'mia'), 'approvalSelf'],
  ['the owner for themselves', verdict({ staffId: 'owner' }, 'owner'), 'approved'],
  [
    'the business’s own key, where nobody is on the team',
    verdict({ staffId: 'owner' }, 'owner', { staff: [] }),
    'approved',
  ],
  ['a colleague', verdict({ staffId: 'ana' }, 'owner'), 'approvalInvalid'],
  ['a manager who left', verdict({ staffId: 'max' }), 'approvalInvalid'],
  [
    'a manager who may not sell',
    verdict({}, 'ana', { roles: withRole('manager', { permissions: permissionsWithout('sale.complete') }) }),
    'approvalInvalid',
  ],
  [
    'a manager with a lower ceiling',
    verdict({}, 'ana', { roles: withRole('manager', { limits: { compAmount: 9_999 } }) }),
    'approverLimit',
  ],
])('a comp approved by %s', (_name, result, expected) => {
  expect(result).toBe(expected)
})

test('a gift card that is given back counts as the money that it cost', () => {
  const roles = withRole('manager', { limits: { refundAmount: 100_000 } })
  const state = run(studio({ roles }), sell([giftCardLine(200_000)], 200_000, { id: 's' }))
  const { type, data } = refundLines('s', [[1, 1]])
  const request = { role: 'manager', type, data, at: NOON }
  expect(approvalNeeds(state, request)).toEqual([{ action: 'refund', amount: 200_000, limit: 100_000 }])
})
