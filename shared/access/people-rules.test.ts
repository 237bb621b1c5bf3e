import { expect, test } from 'vitest'
import type { PlainObject } from '../core/validate.ts'
import { DEFAULT_PERMISSIONS, PERMISSIONS_VERSION } from '../schemas/permissions.ts'
import type { State } from '../state/model.ts'
import { savedRow } from '../testing/entities.ts'
import { refusal, shop } from '../testing/shop.ts'

const stores = [
  { id: 'main', name: 'Main' },
  { id: 'B', name: 'B' },
]

test.each<[string, string, PlainObject, string]>([
  [
    'the last owner',
    'staff',
    { id: 'owner', active: false },
    'LAST_OWNER: data: at least one active owner must remain',
  ],
  [
    'a role in a shop where the member does not work',
    'staff',
    { id: 'ana', storeIds: ['main'], storeRoles: { B: 'waiter' } },
    "STORE_ROLE_NOT_ASSIGNED: data.storeRoles: B not among the member's shops",
  ],
  [
    'another base for a seeded role',
    'roles',
    { id: 'cashier', base: 'waiter' },
    'ROLE_SYSTEM_LOCKED: data.base: the seeded role "cashier" keeps its base',
  ],
  [
    'a second owner role',
    'roles',
    { id: 'r', name: 'Boss', base: 'owner' },
    'ROLE_SYSTEM_LOCKED: data.base: only the seeded owner role has every right',
  ],
  ['a role without a name', 'roles', { id: 'r', name: ' ' }, 'REQUIRED_FIELD: data.name'],
  [
    'rights beyond the base',
    'roles',
    { id: 'r', name: 'Till', permissions: ['stock.write', 'sale.complete'] },
    'PERMISSION_NOT_IN_BASE: data.permissions: stock.write beyond the "cashier" base',
  ],
  [
    'an owner with fewer rights',
    'roles',
    { id: 'owner', permissions: ['sale.complete'] },
    'ROLE_SYSTEM_LOCKED: data: the owner role keeps every right',
  ],
  [
    'a role switched off while in use',
    'roles',
    { id: 'cashier', active: false },
    'ROLE_IN_USE: data.active: active staff members still have this role',
  ],
])('refuses %s', (_name, entity, data, expected) => {
  expect(refusal(() => savedRow(shop({ stores }), entity, data))).toBe(expected)
})

test('an owner may go once there is another, and is owner in every shop', () => {
  const second = { id: 'wayan', name: 'Wayan', role: 'owner' as const }
  const state = shop({ staff: [...shop().staff, second], stores })
  expect(savedRow(state, 'staff', { id: 'owner', role: 'manager' })).toMatchObject({ role: 'manager' })
  const stored = savedRow(state, 'staff', { id: 'wayan', storeRoles: { B: 'cashier' } })
  expect(stored).not.toHaveProperty('storeRoles')
})

test('a new role starts with the rights of its base, and keeps only the PINs it can ask', () => {
  expect(savedRow(shop(), 'roles', { id: 'r', name: ' Shift lead ', base: 'manager' })).toMatchObject({
    name: 'Shift lead',
    permissions: DEFAULT_PERMISSIONS.manager,
    permissionsVersion: PERMISSIONS_VERSION,
  })
  const approvals = ['tickets.viewAll', 'sale.refund', 'sale.complete']
  const permissions = ['sale.complete', 'tickets.viewAll']
  expect(savedRow(shop(), 'roles', { id: 'r', name: 'Till', permissions, approvals })).toMatchObject({
    permissions: ['sale.complete', 'tickets.viewAll'],
    approvals: ['sale.complete'],
  })
})

test('the list of an older role is stored as it was read, cut to its base', () => {
  const old = { id: 'old', name: 'Old', base: 'manager', permissions: ['sale.complete', 'stock.write'], approvals: [] }
  const state = shop({ roles: [{ ...old, active: true }] as unknown as NonNullable<State['roles']> })
  const asked = ['sale.complete', 'stock.write', 'price.override', 'table.move', 'reports.view']
  const rightsOf = (data: PlainObject) => {
    const { permissions } = savedRow(state, 'roles', { id: 'old', ...data }) as unknown as { permissions: string[] }
    return asked.filter((id) => permissions.includes(id))
  }
  expect(rightsOf({ name: 'Older' })).toEqual(['sale.complete', 'stock.write', 'price.override', 'reports.view'])
  expect(rightsOf({ base: 'cashier' })).toEqual(['sale.complete', 'price.override'])
})
