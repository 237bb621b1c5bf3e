import { expect, test } from 'vitest'
import { PERMISSIONS_VERSION, type PermissionId } from '../schemas/permissions.ts'
import { rightsVersion, rolePermissions, seedRoles } from '../schemas/role-rights.ts'
import type { State } from '../state/model.ts'
import { shop } from '../testing/shop.ts'
import { type AccessRequest, decide, grantStale, storeView } from './decision.ts'

const shift = (id: string, staffId: string, storeId = 'main', status: 'open' | 'closed' = 'open') =>
  ({ id, staffId, storeId, status, actor: staffId, deviceId: 'd1', startingCash: 0, openedAt: '', note: '' }) as const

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

function verdict(request: Partial<AccessRequest>): string {
  const decision = decide({ role: 'cashier', actorId: 'ana', state: business(), ...request } as AccessRequest)
  return decision.ok ? 'allowed' : decision.reason
}

// Each command as the owner, a manager, a cashier, a waiter, the stock base and a clock-in only member send it.
test.each<[string, Partial<AccessRequest>, string]>([
  ['a sale', { type: 'sale.complete' }, 'allowed allowed allowed roleDenied roleDenied roleDenied'],
  ['a saved ticket', { type: 'ticket.save' }, 'allowed allowed allowed allowed roleDenied roleDenied'],
  ['a refund', { type: 'sale.refund' }, 'allowed allowed allowed roleDenied roleDenied roleDenied'],
  ['a bill', { type: 'ticket.bill' }, 'allowed allowed allowed allowed roleDenied roleDenied'],
  ['a kitchen send', { type: 'kitchen.send' }, 'allowed allowed allowed allowed roleDenied roleDenied'],
  [
    'an item',
    { type: 'entity.upsert', entity: 'items' },
    'allowed allowed roleDenied roleDenied roleDenied roleDenied',
  ],
  [
    'a colleague',
    { type: 'entity.upsert', entity: 'staff' },
    'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied',
  ],
  [
    'an import that names its collection in its data alone',
    { type: 'entity.import', data: { entity: 'staff', rows: [] } },
    'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied',
  ],
  ['settings', { type: 'settings.update' }, 'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied'],
  ['a plugin', { type: 'plugins.enable' }, 'allowed ownerOnly roleDenied roleDenied roleDenied roleDenied'],
  ['stock by hand', { type: 'stock.adjust' }, 'allowed allowed roleDenied roleDenied stockReview stockReview'],
  ['a stock count', { type: 'staff.count.submit' }, 'allowed allowed allowed roleDenied allowed roleDenied'],
  ['clocking in', { type: 'staff.clock.in' }, 'allowed allowed allowed allowed allowed allowed'],
  [
    'what only the server sends',
    { type: 'value.expire' },
    'serverOnly serverOnly serverOnly serverOnly serverOnly serverOnly',
  ],
  ['a command nobody knows', { type: 'launch' }, 'allowed allowed roleDenied roleDenied roleDenied roleDenied'],
])('who may send %s', (_name, request, expected) => {
  const roles = ['owner', 'manager', 'cashier', 'waiter', 'stock', 'timeclock']
  const memberOf = (role: string) => business().staff.find((member) => member.role === role)?.id ?? null
  expect(roles.map((role) => verdict({ ...request, role, actorId: memberOf(role) })).join(' ')).toBe(expected)
})

const sale = { id: 's1', type: 'SALE', storeId: 'B', lines: [], payments: [], staffId: 'ana', shiftId: 'sb' }

test.each<[string, Partial<AccessRequest>, string]>([
  [
    'a shift that names no shop lands in the main one',
    { role: 'owner', type: 'shift.open', boundStoreId: 'B' },
    'otherShop',
  ],
  ['its own shop', { role: 'owner', type: 'shift.open', boundStoreId: 'B', data: { storeId: 'B' } }, 'allowed'],
  ['a till whose shop is gone', { type: 'ticket.save', boundStoreId: 'gone' }, 'allowed'],
  [
    'the drawer of a sale made here',
    { type: 'drawer.open', boundStoreId: 'B', data: { origin: 'sale', refId: 's1' } },
    'allowed',
  ],
  [
    'the drawer of a sale made elsewhere',
    { type: 'drawer.open', boundStoreId: 'main', data: { origin: 'sale', refId: 's1' } },
    'otherShop',
  ],
  [
    'the return of a share paid elsewhere',
    { role: 'manager', type: 'ticket.refundPayment', boundStoreId: 'main', data: { storeId: 'main', paymentId: 'p1' } },
    'otherShop',
  ],
  [
    'money back for a sale made elsewhere',
    { role: 'owner', type: 'sale.refund', boundStoreId: 'main', data: { saleId: 's1' } },
    'otherShop',
  ],
  [
    'another way to pay for a sale made elsewhere',
    { role: 'manager', type: 'sale.repay', boundStoreId: 'main', data: { saleId: 's1' } },
    'otherShop',
  ],
  [
    'a dish that another shop is cooking',
    { role: 'waiter', type: 'kitchen.cancel', boundStoreId: 'main', data: { id: 'slip' } },
    'otherShop',
  ],
  ['a colleague’s name on a sale', { type: 'sale.complete', data: { staffId: 'mia' } }, 'operatorSelf'],
  ['a colleague’s shift', { type: 'shift.close', data: { id: 'sb' } }, 'ownShift'],
  ['a sale into a colleague’s only open shift', { type: 'sale.complete', data: { storeId: 'B' } }, 'ownShiftSale'],
  ['a refund out of a colleague’s drawer', { type: 'sale.refund', data: { saleId: 's1' } }, 'ownShiftSale'],
  ['a deposit into a colleague’s shift', { type: 'engagement.save', data: { deposit: { shiftId: 'sb' } } }, 'ownShift'],
  ['a tip on a colleague’s sale', { type: 'sale.tip', data: { saleId: 's1' } }, 'ownShift'],
  ['an account', { type: 'account.open' }, 'allowed'],
  ['an account on credit', { type: 'account.open', data: { creditLimit: 5 } }, 'roleDenied'],
  ['an order whose deposit goes back', { type: 'engagement.cancel', data: { outcome: 'refund' } }, 'allowed'],
  [
    'a deposit back out of a colleague’s drawer',
    { type: 'engagement.cancel', data: { outcome: 'refund', payments: [], storeId: 'B' } },
    'ownShiftSale',
  ],
  ['an order whose deposit is kept', { type: 'engagement.cancel', data: { outcome: 'keep' } }, 'roleDenied'],
  ['a colleague’s task', { type: 'task.complete', data: { id: 'clean' } }, 'taskOtherStaff'],
  ['a count that was only ticked off', { type: 'task.complete', data: { id: 'count' } }, 'taskSubmission'],
  [
    'a dish paused for another shop',
    { role: 'owner', type: 'availability.pause', boundStoreId: 'B', data: { storeId: 'main' } },
    'otherShop',
  ],
  [
    'a count sent from another shop’s till',
    { role: 'stock', type: 'staff.count.submit', boundStoreId: 'B', data: { storeId: 'main' } },
    'otherShop',
  ],
  [
    'a customer’s new number',
    { type: 'entity.upsert', entity: 'customers', data: { id: 'c', phone: '0812345', known: {} } },
    'allowed',
  ],
  ['a customer’s points', { type: 'entity.upsert', entity: 'customers', data: { id: 'c', points: 5 } }, 'loyalty'],
  [
    'a customer’s credit',
    { type: 'entity.upsert', entity: 'customers', data: { id: 'c', creditLimit: 5 } },
    'customerFields',
  ],
  [
    'a void after the shift was closed',
    { role: 'owner', type: 'sale.refund', data: { void: true, saleId: 's2' } },
    'voidClosedShift',
  ],
  [
    'a payment QR code',
    { role: 'manager', type: 'entity.upsert', entity: 'paymentMethods', data: { id: 'qris', qrImage: 'x' } },
    'paymentQr',
  ],
  [
    'that method without its code',
    { role: 'manager', type: 'entity.upsert', entity: 'paymentMethods', data: { id: 'qris', name: 'QR' } },
    'allowed',
  ],
])('judges %s', (_name, request, expected) => {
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

test('staff write the stock of their own shops, and receive there what others sent', () => {
  const staff = [
    { id: 'mia', name: 'Mia', role: 'manager', storeIds: ['main', 'C'], storeRoles: { C: 'cashier' } },
    { id: 'ana', name: 'Ana', role: 'cashier', storeRoles: { B: 'manager' } },
  ]
  const sent = {
    id: 'coming',
    type: 'transfer_shipment',
    status: 'sent',
    shipped: true,
    storeId: 'B',
    toStoreId: 'main',
  }
  const bill = { id: 'bill', type: 'supplier_invoice', storeId: 'B' }
  const state = business({ staff, documents: [sent, bill] as unknown as State['documents'] })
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
    expect(verdict({ role: 'manager', actorId: 'mia', type, data, entity, state }), JSON.stringify(data)).toBe(expected)
  }
  // Ana manages B, and is a cashier in the main shop.
  const byAna = (type: string, data: object) => verdict({ role: 'manager', actorId: 'ana', type, data, state })
  expect(byAna('stock.adjust', { storeId: 'B' })).toBe('allowed')
  expect(byAna('stock.adjust', { storeId: 'main' })).toBe('stockOtherShop')
  expect(byAna('document.save', { type: 'supplier_payment', invoiceId: 'bill' })).toBe('allowed')
})

const shiftOfMia = { storeId: 'B', shiftId: 'sb' }

test.each<[what: string, request: Partial<AccessRequest>, needed: string, notNeeded: string]>([
  ['sell into no shift', { type: 'sale.complete', data: { storeId: 'B', shiftId: null } }, 'ownShiftSale', 'allowed'],
  ['sell into it', { type: 'sale.complete', data: shiftOfMia }, 'ownShift', 'allowed'],
  ['sell into it at another till', { type: 'sale.complete', data: shiftOfMia, deviceId: 'd2' }, 'ownShift', 'ownShift'],
  ['take cash out of it', { type: 'cash.move', data: shiftOfMia }, 'ownShift', 'allowed'],
  ['void a sale of it', { type: 'sale.refund', data: { saleId: 's1', void: true } }, 'ownShiftSale', 'allowed'],
  ['add a tip to a sale of it', { type: 'sale.tip', data: { saleId: 's1' } }, 'ownShift', 'allowed'],
  ['close it', { type: 'shift.close', data: { id: 'sb' } }, 'ownShift', 'ownShift'],
])('beside a colleague’s shift a cashier may %s only where none is needed', (_, request, ...expected) => {
  const { settings } = business()
  const shifts = [shift('sb', 'mia', 'B')]
  const verdicts = [true, false].map((requireShift) => {
    const state = business({ settings: { ...settings, requireShift }, shifts, sales: [sale] as never })
    return verdict({ deviceId: 'd1', state, ...request })
  })
  expect(verdicts).toEqual(expected)
})

test('a role stored before permissions had versions keeps what it could do', () => {
  const oldPermissions: PermissionId[] = ['sale.complete', 'price.override', 'table.move', 'stock.write']
  const rightsOf = (permissionsVersion?: number) => {
    const permissions = rolePermissions({
      base: 'cashier',
      permissions: ['sale.complete', 'stock.write'],
      ...(permissionsVersion && { permissionsVersion }),
    })
    return oldPermissions.filter((id) => permissions.includes(id))
  }
  expect(rightsOf()).toEqual(['sale.complete', 'price.override'])
  expect(rightsOf(2)).toEqual(['sale.complete'])
})

test('the fingerprint of a member’s rights is the one the server computes', () => {
  const permissions = [
    ...['sale.complete', 'receipt.send', 'sale.refund', 'print.reprint', 'price.override', 'shift.manage', 'cash.move'],
    ...['account.settle', 'drawer.open', 'drawer.noSale', 'ticket.save', 'ticket.split', 'ticket.merge'],
    ...['ticket.delete', 'ticket.cancel', 'kitchen.send', 'tickets.viewAll', 'table.move', 'customers.write'],
    ...['customers.view', 'stock.submit', 'task.complete'],
  ]
  const roles = [{ id: 'cashier', base: 'cashier', permissions, permissionsVersion: PERMISSIONS_VERSION }]
  expect(rightsVersion({ roles }, { id: 'ana', role: 'cashier' })).toBe('bb01b1286bf51f0e2a3d4a788a70b414')
  expect(rightsVersion({}, { id: 'tina', role: 'timeclock' })).toBe('d4d45b37e69645c9c1304fa747f79fb3')
})

test('a grant is stale once its member’s rights change', () => {
  const state = business()
  const version = rightsVersion(state, state.staff[2])
  expect(grantStale(state, 'ana', version)).toBe(false)
  const roles = seedRoles({}).map((role) =>
    role.id === 'cashier' ? { ...role, approvals: ['sale.refund' as const] } : role,
  )
  expect(grantStale({ ...state, roles }, 'ana', version)).toBe(true)
  expect(grantStale(state, 'nobody')).toBe(true)
})

test('a shop sees its members with the role they have there', () => {
  const state = business({ staff: [{ id: 'mia', name: 'Mia', role: 'manager', storeRoles: { B: 'cashier' } }] })
  expect(storeView(state, 'B').staff[0]?.role).toBe('cashier')
  expect(storeView(state, 'main').staff[0]).toBe(state.staff[0])
})
