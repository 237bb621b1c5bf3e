/** Who may do what, as data: the bases, and every named permission. A command names the one that covers it. */

export const ROLE_BASES = ['owner', 'manager', 'cashier', 'waiter', 'stock'] as const
export type RoleBase = (typeof ROLE_BASES)[number]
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
export type PermissionGroup = (typeof PERMISSION_GROUPS)[number]

export interface Permission<Id extends string = string> {
  readonly id: Id
  readonly group: PermissionGroup
  /** A right to read: it covers no command and is never put under a PIN. */
  readonly view: boolean
}

function covers<const Id extends string>(id: Id, group: PermissionGroup): Permission<Id> {
  return Object.freeze({ id, group, view: false })
}

function view<const Id extends string>(id: Id, group: PermissionGroup): Permission<Id> {
  return Object.freeze({ id, group, view: true })
}

/** The order is part of the format: it is the order of every stored permission list. */
export const PERMISSIONS = Object.freeze([
  covers('sale.complete', 'sale'),
  covers('receipt.send', 'sale'),
  covers('sale.refund', 'sale'),
  covers('print.reprint', 'sale'),
  covers('shift.manage', 'money'),
  covers('cash.move', 'money'),
  covers('account.settle', 'money'),
  covers('drawer.open', 'money'),
  view('shift.viewExpected', 'money'),
  covers('ticket.save', 'tickets'),
  covers('ticket.split', 'tickets'),
  covers('ticket.merge', 'tickets'),
  covers('ticket.delete', 'tickets'),
  covers('kitchen.send', 'tickets'),
  view('tickets.viewAll', 'tickets'),
  covers('customers.write', 'customers'),
  covers('stock.submit', 'stock'),
  covers('stock.write', 'stock'),
  covers('stock.review', 'stock'),
  covers('task.complete', 'tasks'),
  covers('task.manage', 'tasks'),
  covers('catalog.write', 'catalog'),
  covers('price.override', 'sale'),
  view('sales.viewAll', 'sale'),
  covers('table.move', 'tickets'),
  covers('ticket.cancel', 'tickets'),
  covers('drawer.noSale', 'money'),
  view('customers.view', 'customers'),
  view('reports.view', 'reports'),
])

export type PermissionId = (typeof PERMISSIONS)[number]['id']
export const PERMISSION_IDS: readonly PermissionId[] = PERMISSIONS.map((permission) => permission.id)
/** What a role may put under a manager's PIN. */
export const APPROVABLE: readonly PermissionId[] = PERMISSIONS.filter((row) => !row.view).map((row) => row.id)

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
  'price.override',
  'sales.viewAll',
  'table.move',
  'ticket.cancel',
  'drawer.noSale',
  'customers.view',
]
const WAITER: readonly PermissionId[] = [
  'ticket.save',
  'ticket.split',
  'ticket.merge',
  'kitchen.send',
  'customers.write',
  'task.complete',
  'price.override',
  'table.move',
  'customers.view',
]

/** The ceiling of each base: a role never holds a permission outside it. */
export const BASE_PERMISSIONS: Readonly<Record<RoleBase, readonly PermissionId[]>> = Object.freeze({
  owner: PERMISSION_IDS,
  manager: PERMISSION_IDS,
  cashier: CASHIER,
  waiter: WAITER,
  stock: ['stock.submit', 'task.complete'] as const,
})

/** What a base holds until the owner decides otherwise. */
export const DEFAULT_PERMISSIONS: Readonly<Record<RoleBase, readonly PermissionId[]>> = Object.freeze({
  ...BASE_PERMISSIONS,
  cashier: CASHIER.filter((id) => id !== 'sales.viewAll'),
  waiter: WAITER.filter((id) => id !== 'price.override'),
})

/**
 * Permissions that came later, the older ones that implied them (none: every role did), and the version they came with.
 * A role written in that version or since says itself whether it holds them.
 */
export const IMPLIED: ReadonlyArray<readonly [PermissionId, readonly PermissionId[], number]> = [
  ['price.override', ['sale.complete', 'ticket.save'], 2],
  ['sales.viewAll', [], 2],
  ['table.move', ['ticket.save'], 2],
  ['ticket.cancel', ['ticket.delete'], 2],
  ['drawer.noSale', ['drawer.open'], 2],
  ['customers.view', ['customers.write'], 2],
  ['reports.view', [], 2],
]

/** Rises with each row that `IMPLIED` gains. */
export const PERMISSIONS_VERSION = 2
