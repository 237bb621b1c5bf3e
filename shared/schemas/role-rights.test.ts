import { expect, test } from 'vitest'
import { PERMISSION_IDS } from './permissions.ts'
import { dashboardShops, roleApprovals, rolePermissions, roleProfile, staffRole } from './role-rights.ts'

const stores = [{ id: 'A' }, { id: 'B' }, { id: 'C' }]

test('a member has their own role, but for the shops that give them another', () => {
  const mia = { id: 'mia', role: 'manager', storeRoles: { B: 'cashier' } }
  expect([staffRole({}, mia), staffRole({}, mia, 'A'), staffRole({}, mia, 'B')]).toEqual([
    'manager',
    'manager',
    'cashier',
  ])
  expect(staffRole({}, { ...mia, role: 'owner' }, 'B')).toBe('owner')
})

test.each([
  ['an owner', { role: 'owner', storeRoles: { B: 'cashier' } }, null],
  ['a manager everywhere', { role: 'manager' }, null],
  ['a manager who is a cashier in one shop', { role: 'manager', storeRoles: { B: 'cashier' } }, ['A', 'C']],
  ['a manager of some shops', { role: 'manager', storeIds: ['C', 'A'] }, ['A', 'C']],
  ['a cashier who manages one shop', { role: 'cashier', storeRoles: { B: 'manager' } }, ['B']],
  ['a cashier', { role: 'cashier' }, []],
])('%s reads the figures of the right shops', (_name, member, expected) => {
  expect(dashboardShops({ stores }, { id: 'm', ...member })).toEqual(expected)
})

test('an owner holds everything and asks nobody; a role that is off holds nothing', () => {
  const owner = { base: 'owner', permissions: [], approvals: ['sale.refund' as const] } as const
  expect(rolePermissions({ ...owner, permissions: [], approvals: [] })).toEqual(PERMISSION_IDS)
  expect(roleApprovals({ ...owner, permissions: [], approvals: [...owner.approvals] })).toEqual([])
  expect(roleProfile({ roles: [{ id: 'cashier', base: 'cashier', active: false }] }, 'cashier')).toBeNull()
})
