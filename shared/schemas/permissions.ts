import { ADDED_RIGHTS } from './added-rights.ts'

/** Role bases and permissions. Each command names the permission that covers it. */

export const ROLE_BASES = ['owner', 'manager', 'cashier', 'waiter', 'stock'] as const
export type RoleBase = (typeof ROLE_BASES)[number]
/** @public */
export const ROLES = ROLE_BASES

export const PERMISSION_GROUPS = [
  'sale',
  'money',
  'tickets',
  'customers',
  'stock',
  'tasks',
  'catalog',
  'reports',
] as const
type PermissionGroup = (typeof PERMISSION_GROUPS)[number]

interface Permission {
  readonly id: string
  readonly group: PermissionGroup
  /** A right to see something. It covers no command and never requires a manager's PIN. */
  readonly view: boolean
}

/** Rights that every stored role knows. The list is closed: add new ones at the end of `ADDED_RIGHTS`. */
const ORIGINAL_RIGHTS = [
  { id: 'sale.complete', group: 'sale', view: false },
  { id: 'receipt.send', group: 'sale', view: false },
  { id: 'sale.refund', group: 'sale', view: false },
  { id: 'print.reprint', group: 'sale', view: false },
  { id: 'shift.manage', group: 'money', view: false },
  { id: 'cash.move', group: 'money', view: false },
  { id: 'account.settle', group: 'money', view: false },
  { id: 'drawer.open', group: 'money', view: false },
  { id: 'shift.viewExpected', group: 'money', view: true },
  { id: 'ticket.save', group: 'tickets', view: false },
  { id: 'ticket.split', group: 'tickets', view: false },
  { id: 'ticket.merge', group: 'tickets', view: false },
  { id: 'ticket.delete', group: 'tickets', view: false },
  { id: 'kitchen.send', group: 'tickets', view: false },
  { id: 'tickets.viewAll', group: 'tickets', view: true },
  { id: 'customers.write', group: 'customers', view: false },
  { id: 'stock.submit', group: 'stock', view: false },
  { id: 'stock.write', group: 'stock', view: false },
  { id: 'stock.review', group: 'stock', view: false },
  { id: 'task.complete', group: 'tasks', view: false },
  { id: 'task.manage', group: 'tasks', view: false },
  { id: 'catalog.write', group: 'catalog', view: false },
] as const satisfies readonly Permission[] & { length: 22 }

interface AddedRight extends Permission {
  bases: readonly RoleBase[]
  impliedBy: readonly string[]
}

const ADDED = ADDED_RIGHTS satisfies readonly AddedRight[]

/** The order is part of the format: stored permission lists have the same. */
export const PERMISSIONS = Object.freeze(
  [...ORIGINAL_RIGHTS, ...ADDED].map(({ id, group, view }) => Object.freeze({ id, group, view })),
)

export type PermissionId = (typeof PERMISSIONS)[number]['id']
/** Permissions that a command may need: all but rights to see something. */
export type CommandPermissionId = Extract<
  (typeof ORIGINAL_RIGHTS)[number] | (typeof ADDED)[number],
  { view: false }
>['id']
export const PERMISSION_IDS: readonly PermissionId[] = PERMISSIONS.map((permission) => permission.id)
/** Permissions for which a role may require a manager's PIN. */
export const APPROVABLE: readonly PermissionId[] = PERMISSIONS.filter((row) => !row.view).map((row) => row.id)

/** Those of `ADDED_RIGHTS` that this base may hold. */
const newerPermissionsFor = (base: RoleBase): PermissionId[] =>
  ADDED.filter(({ bases }: AddedRight) => bases.includes(base)).map(({ id }) => id)

const CASHIER_PERMISSIONS: readonly PermissionId[] = [
  'sale.complete',
  'receipt.send',
  'sale.refund',
  'print.reprint',
  'shift.manage',
  'drawer.open',
  'cash.move',
  'account.settle',
  'ticket.save',
  'ticket.split',
  'ticket.merge',
  'ticket.delete',
  'kitchen.send',
  'tickets.viewAll',
  'customers.write',
  'stock.submit',
  'task.complete',
  ...newerPermissionsFor('cashier'),
]
const WAITER_PERMISSIONS: readonly PermissionId[] = [
  'ticket.save',
  'ticket.split',
  'ticket.merge',
  'kitchen.send',
  'customers.write',
  'task.complete',
  ...newerPermissionsFor('waiter'),
]

/** All permissions that roles of a base can have. */
export const BASE_PERMISSIONS: Readonly<Record<RoleBase, readonly PermissionId[]>> = Object.freeze({
  owner: PERMISSION_IDS,
  manager: PERMISSION_IDS,
  cashier: CASHIER_PERMISSIONS,
  waiter: WAITER_PERMISSIONS,
  stock: ['stock.submit', 'task.complete', ...newerPermissionsFor('stock')],
})

/** Permissions of each base until the owner changes them. */
export const DEFAULT_PERMISSIONS: Readonly<Record<RoleBase, readonly PermissionId[]>> = Object.freeze({
  ...BASE_PERMISSIONS,
  cashier: CASHIER_PERMISSIONS.filter((id) => id !== 'sales.viewAll'),
  waiter: WAITER_PERMISSIONS.filter((id) => id !== 'price.override'),
})

/** Version 2 added seven rights at once. Since then, each right has a version of its own. */
const versionAddedIn = (index: number) => Math.max(2, index - 4)

/**
 * Added rights, the rights that imply them on older roles, and the version from which stored roles list them
 * explicitly.
 */
export const IMPLIED: ReadonlyArray<readonly [PermissionId, readonly PermissionId[], number]> = ADDED.map(
  ({ id, impliedBy }, index) => [id, impliedBy, versionAddedIn(index)],
)
export const PERMISSIONS_VERSION = versionAddedIn(ADDED.length - 1)
