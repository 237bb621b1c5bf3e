/*
 * Checks how a member's usual role, store list and roles per store combine into the role and the
 * dashboard stores that they get. Except in the last test, the states hold no `roles`, so the
 * default roles decide.
 */
import { expect, test } from 'vitest'
import { PERMISSION_IDS } from './permissions.ts'
import { dashboardShops, roleApprovals, rolePermissions, roleProfile, staffRole } from './role-rights.ts'

const stores = [{ id: 'A' }, { id: 'B' }, { id: 'C' }]

test('a store role replaces the role of a staff member in that store, except for owners', () => {
  const mia = { id: 'mia', role: 'manager', storeRoles: { B: 'cashier' } }
  expect([staffRole({}, mia), staffRole({}, mia, 'A'), staffRole({}, mia, 'B')]).toEqual([
    'manager',
    'manager',
    'cashier',
  ])
  expect(staffRole({}, { ...mia, role: 'owner' }, 'B')).toBe('owner')
})

// Null means all stores and an empty list means none. `storeIds` of ['C', 'A'] gives ['A', 'C'],
// because the result is filtered from the state's `stores` and keeps their order.
test.each([
  ['an owner', { role: 'owner', storeRoles: { B: 'cashier' } }, null],
  ['a manager of all stores', { role: 'manager' }, null],
  ['a manager who is a cashier in one store', { role: 'manager', storeRoles: { B: 'cashier' } }, ['A', 'C']],
  ['a manager of some stores', { role: 'manager', storeIds: ['C', 'A'] }, ['A', 'C']],
  ['a cashier who manages one store', { role: 'cashier', storeRoles: { B: 'manager' } }, ['B']],
  ['a cashier', { role: 'cashier' }, []],
])('the dashboard shows %s only the stores that they manage', (_name, member, expected) => {
  expect(dashboardShops({ stores }, { id: 'm', ...member })).toEqual(expected)
})

test('an owner has all permissions and needs no approvals, and an inactive role has none', () => {
  const owner = { base: 'owner', permissions: [], approvals: ['sale.refund' as const] } as const
  expect(rolePermissions({ ...owner, permissions: [], approvals: [] })).toEqual(PERMISSION_IDS)
  expect(roleApprovals({ ...owner, permissions: [], approvals: [...owner.approvals] })).toEqual([])
  // A stored role hides the default role with the same id, so the active default `cashier` doesn't
  // step in for this inactive one.
  expect(roleProfile({ roles: [{ id: 'cashier', base: 'cashier', active: false }] }, 'cashier')).toBeNull()
})
