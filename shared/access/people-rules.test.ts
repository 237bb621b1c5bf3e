/*
 * Saves staff and role rows through `savedRow` and checks the normalized row that comes back, or
 * the text of the refusal. The table covers changes that break a rule about owners, seeded roles,
 * shops or bases. The tests after it cover changes that are accepted but altered on the way:
 * fields removed, names trimmed, and permission lists filled in or cut to the base.
 */
import { expect, test } from 'vitest'
import type { PlainObject } from '../core/validate.ts'
import { DEFAULT_PERMISSIONS, PERMISSIONS_VERSION } from '../schemas/permissions.ts'
import type { State } from '../state/model.ts'
import { savedRow } from '../testing/entities.ts'
import { refusal, shop } from '../testing/shop.ts'

/**
 * `ana` is assigned to `main` alone in the table, so a role for her in `B` has no matching shop.
 */
const stores = [
  { id: 'main', name: 'Main' },
  { id: 'B', name: 'B' },
]

// Cases that name no base are judged against `cashier`, as the permissions case shows:
// `stock.write` lies beyond that base, `sale.complete` doesn't.
test.each<[string, string, PlainObject, string]>([
  [
    'switching off the last owner',
    'staff',
    { id: 'owner', active: false },
    'LAST_OWNER: data: at least one active owner must remain',
  ],
  [
    'a role in a store where the staff member doesn’t work',
    'staff',
    { id: 'ana', storeIds: ['main'], storeRoles: { B: 'waiter' } },
    "STORE_ROLE_NOT_ASSIGNED: data.storeRoles: B not among the member's shops",
  ],
  [
    'another base for a default role',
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
    'permissions beyond the base of the role',
    'roles',
    { id: 'r', name: 'Till', permissions: ['stock.write', 'sale.complete'] },
    'PERMISSION_NOT_IN_BASE: data.permissions: stock.write beyond the "cashier" base',
  ],
  [
    'removing permissions from the owner role',
    'roles',
    { id: 'owner', permissions: ['sale.complete'] },
    'ROLE_SYSTEM_LOCKED: data: the owner role keeps every right',
  ],
  [
    'switching off a role that staff still have',
    'roles',
    { id: 'cashier', active: false },
    'ROLE_IN_USE: data.active: active staff members still have this role',
  ],
])('a change of staff or roles is refused: %s', (_name, entity, data, expected) => {
  // `toBe` compares the whole text, so a changed path or detail fails here even if the error code
  // stays the same.
  expect(refusal(() => savedRow(shop({ stores }), entity, data))).toBe(expected)
})

test('an owner can get another role if a second owner exists, but no store roles', () => {
  const second = { id: 'wayan', name: 'Wayan', role: 'owner' as const }
  // Without `wayan`, making `owner` a manager would fail with LAST_OWNER, since no other active
  // owner would remain.
  const state = shop({ staff: [...shop().staff, second], stores })
  expect(savedRow(state, 'staff', { id: 'owner', role: 'manager' })).toMatchObject({ role: 'manager' })
  // `finalizeStaff` drops an owner's `storeRoles` before it compares them with the member's shops,
  // so the field disappears without a refusal.
  const stored = savedRow(state, 'staff', { id: 'wayan', storeRoles: { B: 'cashier' } })
  expect(stored).not.toHaveProperty('storeRoles')
})

test('a new role gets the permissions of its base, and approvals only for its own permissions', () => {
  expect(savedRow(shop(), 'roles', { id: 'r', name: ' Shift lead ', base: 'manager' })).toMatchObject({
    name: 'Shift lead',
    permissions: DEFAULT_PERMISSIONS.manager,
    permissionsVersion: PERMISSIONS_VERSION,
  })
  // `sale.refund` is dropped because the role doesn't hold it, and `tickets.viewAll` because a
  // right to read can't be put under a PIN.
  const approvals = ['tickets.viewAll', 'sale.refund', 'sale.complete']
  const permissions = ['sale.complete', 'tickets.viewAll']
  expect(savedRow(shop(), 'roles', { id: 'r', name: 'Till', permissions, approvals })).toMatchObject({
    permissions: ['sale.complete', 'tickets.viewAll'],
    approvals: ['sale.complete'],
  })
})

test('saving an older role keeps its implied permissions, within its base', () => {
  // The row has no `permissionsVersion`, so it counts as written before the implied permissions
  // existed. `sale.complete` brings `price.override`, and `reports.view` comes without a
  // condition, but `table.move` would need `ticket.save`.
  const old = { id: 'old', name: 'Old', base: 'manager', permissions: ['sale.complete', 'stock.write'], approvals: [] }
  const state = shop({ roles: [{ ...old, active: true }] as unknown as NonNullable<State['roles']> })
  const asked = ['sale.complete', 'stock.write', 'price.override', 'table.move', 'reports.view']
  // No change here names permissions, so the stored ones are used with the new base. The result
  // follows the order of `asked` and leaves out other implied rights.
  const rightsOf = (data: PlainObject) => {
    const { permissions } = savedRow(state, 'roles', { id: 'old', ...data }) as unknown as { permissions: string[] }
    return asked.filter((id) => permissions.includes(id))
  }
  expect(rightsOf({ name: 'Older' })).toEqual(['sale.complete', 'stock.write', 'price.override', 'reports.view'])
  // The cashier base contains neither `stock.write` nor `reports.view`, so moving the role there
  // removes both instead of refusing the change.
  expect(rightsOf({ base: 'cashier' })).toEqual(['sale.complete', 'price.override'])
})
