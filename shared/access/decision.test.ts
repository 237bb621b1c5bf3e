/*
 * Checks which commands the access decision lets through, and the reason it gives for each
 * refusal. Most tests are tables of partial requests: `business` builds a small state, `verdict`
 * fills in a cashier as the sender and reduces the decision to one word, and that word is compared
 * with the expected one. The tables cover roles, shops, drawers and stock in turn, and the last
 * tests call the functions for role permissions, sign-in grants and the view of one shop directly.
 * State is built anew inside each test, so cases don't depend on their order.
 */
import { expect, test } from 'vitest'
import { PERMISSIONS_VERSION, type PermissionId } from '../schemas/permissions.ts'
import { rightsVersion, rolePermissions, seedRoles } from '../schemas/role-rights.ts'
import type { State } from '../state/model.ts'
import { shop } from '../testing/shop.ts'
import { type AccessRequest, decide, grantStale, storeView } from './decision.ts'

/**
 * The keeper and the actor are the same member, and the drawer belongs to device 'd1'. The tests
 * on optional shifts rely on that device: they send from 'd1' unless a case names another.
 */
const shift = (id: string, staffId: string, storeId = 'main', status: 'open' | 'closed' = 'open') =>
  ({ id, staffId, storeId, status, actor: staffId, deviceId: 'd1', startingCash: 0, openedAt: '', note: '' }) as const

/**
 * Has one member for each role except 'timeclock'. The overrides are spread last and replace whole
 * collections, so a test that passes `staff` loses these five members instead of adding to them.
 */
function business(overrides: Partial<State> = {}): State {
  return shop({
    stores: [
      { id: 'main', name: 'Main' },
      { id: 'B', name: 'B' },
    ],
    staff: [
      { id: 'owner', name: 'Owner', role: 'owner' },
      { id: 'mia', name: 'Mia', role: 'manager' },
      { id: 'ana', name: 'Ana', role: 'cashier' },
      { id: 'wayan', name: 'Wayan', role: 'waiter' },
      { id: 'gus', name: 'Gus', role: 'stock' },
    ],
    ...overrides,
  })
}

/**
 * Without other values, Ana sends the command as a cashier. `role` isn't looked up from `actorId`,
 * so a case for another role that depends on the member has to pass both. The cast lets cases
 * leave out required fields. 'allowed' stands for a decision without a reason.
 */
function verdict(request: Partial<AccessRequest>): string {
  const decision = decide({ role: 'cashier', actorId: 'ana', state: business(), ...request } as AccessRequest)
  return decision.ok ? 'allowed' : decision.reason
}

// Each command as the owner, a manager, a cashier, a waiter, the stock base and a clock-in only member send it.
test.each<[string, Partial<AccessRequest>, string]>([
  [
    'owners, managers and cashiers can complete a sale',
    { type: 'sale.complete' },
    'allowed allowed allowed roleDenied roleDenied roleDenied',
  ],
  [
    'owners, managers, cashiers and waiters can save a ticket',
    { type: 'ticket.save' },
    'allowed allowed allowed allowed roleDenied roleDenied',
  ],
  [
    'owners, managers and cashiers can refund a sale',
    { type: 'sale.refund' },
    'allowed allowed allowed roleDenied roleDenied roleDenied',
  ],
  [
    'owners, managers, cashiers and waiters can print a bill',
    { type: 'ticket.bill' },
    'allowed allowed allowed allowed roleDenied roleDenied',
  ],
  [
    'owners, managers, cashiers and waiters can send dishes to the kitchen',
    { type: 'kitchen.send' },
    'allowed allowed allowed allowed roleDenied roleDenied',
  ],
  [
    'only owners and managers can change an item',
    { type: 'entity.upsert', entity: 'items' },
    'allowed allowed roleDenied roleDenied roleDenied roleDenied',
  ],
  [
    'only owners can change a staff member',
    { type: 'entity.upsert', entity: 'staff' },
    'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied',
  ],
  [
    'only owners can import staff, also if only the data of the command names the list',
    { type: 'entity.import', data: { entity: 'staff', rows: [] } },
    'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied',
  ],
  [
    'only owners can change settings',
    { type: 'settings.update' },
    'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied',
  ],
  [
    'only owners can turn on a plugin',
    { type: 'plugins.enable' },
    'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied',
  ],
  [
    'only owners and managers can change stock by hand',
    { type: 'stock.adjust' },
    'allowed allowed roleDenied roleDenied stockReview stockReview',
  ],
  [
    'owners, managers, cashiers and stock staff can submit a stock count',
    { type: 'staff.count.submit' },
    'allowed allowed allowed roleDenied allowed roleDenied',
  ],
  ['all roles can clock in', { type: 'staff.clock.in' }, 'allowed allowed allowed allowed allowed allowed'],
  [
    'no role can send a command of the server',
    { type: 'value.expire' },
    'serverOnly serverOnly serverOnly serverOnly serverOnly serverOnly',
  ],
  [
    'only owners and managers can send an unknown command',
    { type: 'launch' },
    'allowed allowed roleDenied roleDenied roleDenied roleDenied',
  ],
])('%s', (_name, request, expected) => {
  // The order has to match the words in each expected string. In 'allowed ownerOnly roleDenied …',
  // the second word is the manager's verdict. Joining them shows all six in one failure message.
  const roles = ['owner', 'manager', 'cashier', 'waiter', 'stock', 'timeclock']
  // No member of `business` has the role 'timeclock', so that request is sent with a null
  // `actorId` and is judged by its role alone.
  const memberOf = (role: string) => business().staff.find((member) => member.role === role)?.id ?? null
  expect(roles.map((role) => verdict({ ...request, role, actorId: memberOf(role) })).join(' ')).toBe(expected)
})

/**
 * Ana made this sale, but it lies in shift 'sb', which Mia keeps in shop B. That is why Ana's tip
 * and refund are refused: the drawer counts, not who sold.
 */
const sale = { id: 's1', type: 'SALE', storeId: 'B', lines: [], payments: [], staffId: 'ana', shiftId: 'sb' }

// The two shift reasons differ by how the shift was found. A deposit that names 'sb' gives
// 'ownShift'. A sale that only names shop B falls back to the one open shift there, which is 'sb'
// again, and gives 'ownShiftSale'. Cases without a role are sent by Ana as a cashier.
test.each<[string, Partial<AccessRequest>, string]>([
  [
    'a till outside the main store can’t open a shift without storeId',
    { role: 'owner', type: 'shift.open', boundStoreId: 'B' },
    'otherShop',
  ],
  [
    'a till can open a shift for its own store',
    { role: 'owner', type: 'shift.open', boundStoreId: 'B', data: { storeId: 'B' } },
    'allowed',
  ],
  ['a till whose store was deleted can save tickets', { type: 'ticket.save', boundStoreId: 'gone' }, 'allowed'],
  [
    'a till can open its drawer for a sale of its own store',
    { type: 'drawer.open', boundStoreId: 'B', data: { origin: 'sale', refId: 's1' } },
    'allowed',
  ],
  [
    'a till can’t open its drawer for a sale of another store',
    { type: 'drawer.open', boundStoreId: 'main', data: { origin: 'sale', refId: 's1' } },
    'otherShop',
  ],
  [
    'a till can’t return a share that was paid in another store',
    { role: 'manager', type: 'ticket.refundPayment', boundStoreId: 'main', data: { storeId: 'main', paymentId: 'p1' } },
    'otherShop',
  ],
  [
    'a till can’t refund a sale of another store',
    { role: 'owner', type: 'sale.refund', boundStoreId: 'main', data: { saleId: 's1' } },
    'otherShop',
  ],
  [
    'a till can’t change the payment of a sale of another store',
    { role: 'manager', type: 'sale.repay', boundStoreId: 'main', data: { saleId: 's1' } },
    'otherShop',
  ],
  [
    'a waiter can’t cancel a dish in the kitchen of another store',
    { role: 'waiter', type: 'kitchen.cancel', boundStoreId: 'main', data: { id: 'slip' } },
    'otherShop',
  ],
  [
    'a cashier can’t record a sale for a colleague',
    { type: 'sale.complete', data: { staffId: 'mia' } },
    'operatorSelf',
  ],
  ['a cashier can’t close a colleague’s shift', { type: 'shift.close', data: { id: 'sb' } }, 'ownShift'],
  [
    'a cashier can’t sell into a colleague’s only open shift',
    { type: 'sale.complete', data: { storeId: 'B' } },
    'ownShiftSale',
  ],
  ['a cashier can’t refund from a colleague’s drawer', { type: 'sale.refund', data: { saleId: 's1' } }, 'ownShiftSale'],
  [
    'a cashier can’t add a deposit to a colleague’s shift',
    { type: 'engagement.save', data: { deposit: { shiftId: 'sb' } } },
    'ownShift',
  ],
  [
    'a cashier can’t add a tip to a sale of a colleague’s shift',
    { type: 'sale.tip', data: { saleId: 's1' } },
    'ownShift',
  ],
  ['a cashier can open an account', { type: 'account.open' }, 'allowed'],
  [
    'a cashier can’t open an account with a credit limit',
    { type: 'account.open', data: { creditLimit: 5 } },
    'roleDenied',
  ],
  [
    'a cashier can cancel an order and return its deposit',
    { type: 'engagement.cancel', data: { outcome: 'refund' } },
    'allowed',
  ],
  [
    'a cashier can’t return a deposit from a colleague’s drawer',
    { type: 'engagement.cancel', data: { outcome: 'refund', payments: [], storeId: 'B' } },
    'ownShiftSale',
  ],
  [
    'a cashier can’t cancel an order and keep its deposit',
    { type: 'engagement.cancel', data: { outcome: 'keep' } },
    'roleDenied',
  ],
  ['a cashier can’t complete a colleague’s task', { type: 'task.complete', data: { id: 'clean' } }, 'taskOtherStaff'],
  [
    'a cashier can’t complete a count task without a count',
    { type: 'task.complete', data: { id: 'count' } },
    'taskSubmission',
  ],
  [
    'a till can’t pause a dish for another store',
    { role: 'owner', type: 'availability.pause', boundStoreId: 'B', data: { storeId: 'main' } },
    'otherShop',
  ],
  [
    'a till can’t submit a count for another store',
    { role: 'stock', type: 'staff.count.submit', boundStoreId: 'B', data: { storeId: 'main' } },
    'otherShop',
  ],
  [
    'a cashier can change a customer’s phone number',
    { type: 'entity.upsert', entity: 'customers', data: { id: 'c', phone: '0812345', known: {} } },
    'allowed',
  ],
  [
    'a cashier can’t change a customer’s points',
    { type: 'entity.upsert', entity: 'customers', data: { id: 'c', points: 5 } },
    'loyalty',
  ],
  [
    'a cashier can’t change a customer’s credit limit',
    { type: 'entity.upsert', entity: 'customers', data: { id: 'c', creditLimit: 5 } },
    'customerFields',
  ],
  [
    'a sale can’t be voided after its shift was closed',
    { role: 'owner', type: 'sale.refund', data: { void: true, saleId: 's2' } },
    'voidClosedShift',
  ],
  [
    'a manager can’t change the QR code of a payment method',
    { role: 'manager', type: 'entity.upsert', entity: 'paymentMethods', data: { id: 'qris', qrImage: 'x' } },
    'paymentQr',
  ],
  [
    'a manager can rename a payment method',
    { role: 'manager', type: 'entity.upsert', entity: 'paymentMethods', data: { id: 'qris', name: 'QR' } },
    'allowed',
  ],
])('%s', (_name, request, expected) => {
  // 'sb' has to stay the only open shift in B, since the cases without `shiftId` rely on it as the
  // default. Sale 's2' differs from 's1' only in its closed shift, so even the owner can't void
  // it. Task 'clean' is refused for its assignee. Task 'count' has none, so its type and `refId`
  // lead to 'taskSubmission'.
  const state = business({
    shifts: [shift('sb', 'mia', 'B'), shift('old', 'ana', 'main', 'closed')],
    sales: [sale, { ...sale, id: 's2', shiftId: 'old' }] as unknown as State['sales'],
    tasks: [
      { id: 'clean', assigneeId: 'mia' },
      { id: 'count', type: 'inventory', refId: 'count' },
    ],
    ticketPayments: [{ id: 'p1', storeId: 'B' }] as State['ticketPayments'] & object,
    kitchenOrders: [{ id: 'slip', storeId: 'B' }] as State['kitchenOrders'],
  })
  expect(verdict({ ...request, state })).toBe(expected)
})

// Covers both ways to lack a shop: not being assigned to it, and having a weaker role there than
// the one the command is judged by.
test('managers can change stock and receive transfers only in stores that they manage', () => {
  // Mia isn't assigned to B at all. She is assigned to C, but as a cashier, so her manager role
  // doesn't carry over to its stock. Ana is the reverse: a cashier who is a manager only in B.
  const staff = [
    { id: 'mia', name: 'Mia', role: 'manager', storeIds: ['main', 'C'], storeRoles: { C: 'cashier' } },
    { id: 'ana', name: 'Ana', role: 'cashier', storeRoles: { B: 'manager' } },
  ]
  // A transfer on its way from B to 'main'. Mia may receive it, which concerns her own shop, but
  // not cancel it, which concerns the sender's stock.
  const sent = {
    id: 'coming',
    type: 'transfer_shipment',
    status: 'sent',
    shipped: true,
    storeId: 'B',
    toStoreId: 'main',
  }
  // The payment cases name only `invoiceId`, so the shop has to come from this stored invoice. Mia
  // is refused and Ana is allowed for the same data.
  const bill = { id: 'bill', type: 'supplier_invoice', storeId: 'B' }
  const state = business({ staff, documents: [sent, bill] as unknown as State['documents'] })
  // `expected` comes first because the optional `entity` has to be last in the tuple. A missing
  // `storeId` doesn't count as another shop. A transfer saved as 'sent' to B is allowed, but saved
  // as 'received' it also concerns B's stock and is refused. For a new item, a stock of 0 in B is
  // no write to B, while 5 is.
  const cases: ReadonlyArray<readonly [expected: string, type: string, data: object, entity?: string]> = [
    ['allowed', 'stock.adjust', {}],
    ['stockOtherShop', 'stock.adjust', { storeId: 'B' }],
    ['stockOtherShop', 'stock.adjust', { storeId: 'C' }],
    ['stockOtherShop', 'stock.transfer', { fromStoreId: 'main', toStoreId: 'B' }],
    ['allowed', 'document.save', { type: 'transfer_shipment', status: 'sent', toStoreId: 'B' }],
    ['stockOtherShop', 'document.save', { type: 'transfer_shipment', status: 'received', toStoreId: 'B' }],
    ['allowed', 'document.update', { id: 'coming', status: 'received' }],
    ['stockOtherShop', 'document.update', { id: 'coming', status: 'cancelled' }],
    ['stockOtherShop', 'document.save', { type: 'supplier_payment', invoiceId: 'bill' }],
    ['stockOtherShop', 'document.save', { type: 'supplier_invoice', receiptIds: ['coming'] }],
    ['stockOtherShop', 'entity.upsert', { id: 'new', stockByStore: { main: 1, B: 5 } }, 'items'],
    ['allowed', 'entity.upsert', { id: 'new', stockByStore: { main: 1, B: 0 } }, 'items'],
  ]
  for (const [expected, type, data, entity] of cases) {
    // The data is passed as the message, since all cases share one test and a failure would
    // otherwise not show which one it was.
    expect(verdict({ role: 'manager', actorId: 'mia', type, data, entity, state }), JSON.stringify(data)).toBe(expected)
  }
  // Ana manages B, and is a cashier in the main shop.
  const byAna = (type: string, data: object) => verdict({ role: 'manager', actorId: 'ana', type, data, state })
  // The same role and member give opposite results in the two shops. In B her local role equals
  // the role passed here. In 'main' it is cashier, which doesn't allow writing stock.
  expect(byAna('stock.adjust', { storeId: 'B' })).toBe('allowed')
  expect(byAna('stock.adjust', { storeId: 'main' })).toBe('stockOtherShop')
  expect(byAna('document.save', { type: 'supplier_payment', invoiceId: 'bill' })).toBe('allowed')
})

/**
 * Names the shift itself, so a refusal gives 'ownShift' and not the 'ownShiftSale' of a shift
 * found by default.
 */
const shiftOfMia = { storeId: 'B', shiftId: 'sb' }

// `needed` is the verdict while shifts are required, `notNeeded` the one while they are optional.
// In the first case, `shiftId: null` is ignored if shifts are required: the check falls back to
// Mia's shift and refuses. If they are optional, null means that no drawer is used, so nothing is
// left to refuse.
test.each<[what: string, request: Partial<AccessRequest>, needed: string, notNeeded: string]>([
  [
    'can sell without a shift only if shifts are optional',
    { type: 'sale.complete', data: { storeId: 'B', shiftId: null } },
    'ownShiftSale',
    'allowed',
  ],
  [
    'can sell into a colleague’s shift only if shifts are optional',
    { type: 'sale.complete', data: shiftOfMia },
    'ownShift',
    'allowed',
  ],
  [
    'can’t sell into a colleague’s shift at another till',
    { type: 'sale.complete', data: shiftOfMia, deviceId: 'd2' },
    'ownShift',
    'ownShift',
  ],
  [
    'can take cash out of a colleague’s shift only if shifts are optional',
    { type: 'cash.move', data: shiftOfMia },
    'ownShift',
    'allowed',
  ],
  [
    'can void a sale of a colleague’s shift only if shifts are optional',
    { type: 'sale.refund', data: { saleId: 's1', void: true } },
    'ownShiftSale',
    'allowed',
  ],
  [
    'can add a tip to a sale of a colleague’s shift only if shifts are optional',
    { type: 'sale.tip', data: { saleId: 's1' } },
    'ownShift',
    'allowed',
  ],
  [
    'can’t close a colleague’s shift, even if shifts are optional',
    { type: 'shift.close', data: { id: 'sb' } },
    'ownShift',
    'ownShift',
  ],
])('a cashier %s', (_, request, ...expected) => {
  // Taken from the usual state so that `requireShift` is the only setting that differs between the
  // two runs.
  const { settings } = business()
  const shifts = [shift('sb', 'mia', 'B')]
  // True has to come first, since the results are compared with the columns `needed` and
  // `notNeeded` in that order.
  const verdicts = [true, false].map((requireShift) => {
    const state = business({ settings: { ...settings, requireShift }, shifts, sales: [sale] as never })
    // The request is spread last, so a case can replace 'd1', the device of Mia's shift. With
    // 'd2', the sale is refused even if shifts are optional.
    return verdict({ deviceId: 'd1', state, ...request })
  })
  expect(verdicts).toEqual(expected)
})

test('a role without permissionsVersion keeps permissions that were separated later', () => {
  const oldPermissions: PermissionId[] = ['sale.complete', 'price.override', 'table.move', 'stock.write']
  // Filtering `oldPermissions` makes the result follow the order of that list, whatever order
  // `rolePermissions` returns. The version is left out entirely if it isn't given, as in a role
  // that was stored without one.
  const rightsOf = (permissionsVersion?: number) => {
    const permissions = rolePermissions({
      base: 'cashier',
      permissions: ['sale.complete', 'stock.write'],
      ...(permissionsVersion && { permissionsVersion }),
    })
    return oldPermissions.filter((id) => permissions.includes(id))
  }
  // `price.override` is added though the role doesn't list it. `table.move` isn't, and
  // `stock.write` is missing from both results although the role lists it, because its base is
  // cashier.
  expect(rightsOf()).toEqual(['sale.complete', 'price.override'])
  // With a version, the role's list is taken as it stands, so `price.override` is no longer added.
  expect(rightsOf(2)).toEqual(['sale.complete'])
})

// Pins exact values, because a grant is compared by this version. If the same rights gave another
// hash, grants would become stale although nothing had changed for the member.
test('rightsVersion keeps its hash for unchanged permissions', () => {
  const permissions = [
    ...['sale.complete', 'receipt.send', 'sale.refund', 'print.reprint', 'price.override', 'shift.manage', 'cash.move'],
    ...['account.settle', 'drawer.open', 'drawer.noSale', 'ticket.save', 'ticket.split', 'ticket.merge'],
    ...['ticket.delete', 'ticket.cancel', 'kitchen.send', 'tickets.viewAll', 'table.move', 'customers.write'],
    ...['customers.view', 'stock.submit', 'task.complete'],
  ]
  // Carries the current version, so that no separated permissions are added to the list before it
  // is hashed.
  const roles = [{ id: 'cashier', base: 'cashier', permissions, permissionsVersion: PERMISSIONS_VERSION }]
  expect(rightsVersion({ roles }, { id: 'ana', role: 'cashier' })).toBe('bb01b1286bf51f0e2a3d4a788a70b414')
  // This state has no roles at all, so the rights of 'timeclock' have to come from the built-in
  // ones.
  expect(rightsVersion({}, { id: 'tina', role: 'timeclock' })).toBe('d4d45b37e69645c9c1304fa747f79fb3')
})

test('the sign-in grant of a staff member is stale once their rights change', () => {
  const state = business()
  // Index 2 is Ana, so this depends on the order of staff in `business`.
  const version = rightsVersion(state, state.staff[2])
  expect(grantStale(state, 'ana', version)).toBe(false)
  // Changes only what the cashier role may approve and leaves its permissions alone. The version
  // has to cover approvals as well, or the old grant would still pass.
  const roles = seedRoles({}).map((role) =>
    role.id === 'cashier' ? { ...role, approvals: ['sale.refund' as const] } : role,
  )
  expect(grantStale({ ...state, roles }, 'ana', version)).toBe(true)
  // A member who isn't in the state has no valid grant, whether or not a version is passed.
  expect(grantStale(state, 'nobody')).toBe(true)
})

test('storeView shows staff with their role in that store', () => {
  const state = business({ staff: [{ id: 'mia', name: 'Mia', role: 'manager', storeRoles: { B: 'cashier' } }] })
  expect(storeView(state, 'B').staff[0]?.role).toBe('cashier')
  // `toBe` compares identity: for a shop where Mia has no role of her own, the view has to keep
  // the same row, not an equal copy.
  expect(storeView(state, 'main').staff[0]).toBe(state.staff[0])
})
