import { ADDED_RIGHTS } from './added-rights.ts'

/** Who may do what, as data: the bases, and every named permission. A command names the one that covers it. */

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
  /** A right to read: it covers no command and is never put under a PIN. */
  readonly view: boolean
}

/** The rights that every stored role knows. The list is closed: a new right goes to the end of `ADDED_RIGHTS`. */
const FIRST = [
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

/** The order is part of the format: it is the order of every stored permission list. */
export const PERMISSIONS = Object.freeze(
  [...FIRST, ...ADDED].map(({ id, group, view }) => Object.freeze({ id, group, view })),
)

export type PermissionId = (typeof PERMISSIONS)[number]['id']
/** What a command may need: a right to read covers none. */
export type CommandPermissionId = Extract<(typeof FIRST)[number] | (typeof ADDED)[number], { view: false }>['id']
export const PERMISSION_IDS: readonly PermissionId[] = PERMISSIONS.map((permission) => permission.id)
/** What a role may put under a manager's PIN. */
export const APPROVABLE: readonly PermissionId[] = PERMISSIONS.filter((row) => !row.view).map((row) => row.id)

const addedFor = (base: RoleBase): PermissionId[] =>
  ADDED.filter(({ bases }: AddedRight) => bases.includes(base)).map(({ id }) => id)

const CASHIER: readonly PermissionId[] = [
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
  ...addedFor('cashier'),
]
const WAITER: readonly PermissionId[] = [
  'ticket.save',
  'ticket.split',
  'ticket.merge',
  'kitchen.send',
  'customers.write',
  'task.complete',
  ...addedFor('waiter'),
]

/** The ceiling of each base: a role never holds a permission outside it. */
export const BASE_PERMISSIONS: Readonly<Record<RoleBase, readonly PermissionId[]>> = Object.freeze({
  owner: PERMISSION_IDS,
  manager: PERMISSION_IDS,
  cashier: CASHIER,
  waiter: WAITER,
  stock: ['stock.submit', 'task.complete', ...addedFor('stock')],
})

/** What a base holds until the owner decides otherwise. */
export const DEFAULT_PERMISSIONS: Readonly<Record<RoleBase, readonly PermissionId[]>> = Object.freeze({
  ...BASE_PERMISSIONS,
  cashier: CASHIER.filter((id) => id !== 'sales.viewAll'),
  waiter: WAITER.filter((id) => id !== 'price.override'),
})

/** Seven came together in version 2; since then each right is a version of its own. */
const versionOf = (place: number) => Math.max(2, place - 4)

/** What came later, what implied it, and since which version a stored role says itself whether it holds it. */
export const IMPLIED: ReadonlyArray<readonly [PermissionId, readonly PermissionId[], number]> = ADDED.map(
  ({ id, impliedBy }, place) => [id, impliedBy, versionOf(place)],
)
export const PERMISSIONS_VERSION = versionOf(ADDED.length - 1)
