import { STAFF_SUBMISSIONS } from './command-lists.ts'

/** Who may do what, as data: the bases, and every named permission with the commands it covers. */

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

const CATALOG_COLLECTIONS = [
  'items',
  'categories',
  'taxes',
  'discounts',
  'promotions',
  'modifierGroups',
  'paymentMethods',
  'stations',
  'reasons',
  'suppliers',
  'priceLists',
  'customerGroups',
  'orderTypes',
]

function entityWrites(collections: readonly string[]): string[] {
  return collections.flatMap((name) => [`entity.upsert:${name}`, `entity.delete:${name}`, `entity.import:${name}`])
}

export interface Permission<Id extends string = string> {
  readonly id: Id
  readonly group: PermissionGroup
  readonly commands: readonly string[]
  /** A right to read: it covers no command and is never put under a PIN. */
  readonly view: boolean
}

function covers<const Id extends string>(id: Id, group: PermissionGroup, ...commands: string[]): Permission<Id> {
  return Object.freeze({ id, group, commands: Object.freeze(commands), view: false })
}

function view<const Id extends string>(id: Id, group: PermissionGroup): Permission<Id> {
  return Object.freeze({ id, group, commands: Object.freeze([]), view: true })
}

/** The order is part of the format: it is the order of every stored permission list. */
export const PERMISSIONS = Object.freeze([
  covers(
    'sale.complete',
    'sale',
    'sale.complete',
    'ticket.pay',
    'payment.start',
    'payment.cancel',
    'engagement.save',
    'engagement.status',
  ),
  covers('receipt.send', 'sale', 'receipt.email', 'receipt.whatsapp'),
  covers(
    'sale.refund',
    'sale',
    'sale.refund',
    'ticket.refundPayment',
    'sale.repay',
    'payment.refund',
    'payment.resolve',
    'deposit.refund',
    'prepaid.adjust',
    'value.adjust',
    'engagement.cancel',
  ),
  covers('print.reprint', 'sale', 'print.reprint'),
  covers('shift.manage', 'money', 'shift.open', 'shift.close'),
  covers('cash.move', 'money', 'cash.move'),
  covers(
    'account.settle',
    'money',
    'account.settle',
    'statement.email',
    'deposit.take',
    'prepaid.issue',
    'account.open',
    'account.close',
  ),
  covers('drawer.open', 'money', 'drawer.open'),
  view('shift.viewExpected', 'money'),
  covers('ticket.save', 'tickets', 'ticket.save', 'ticket.lines.add', 'ticket.claim'),
  covers('ticket.split', 'tickets', 'ticket.split'),
  covers('ticket.merge', 'tickets', 'ticket.merge', 'restaurant.table.merge'),
  covers('ticket.delete', 'tickets', 'ticket.delete'),
  covers('kitchen.send', 'tickets', 'kitchen.send', 'kitchen.status', 'production.send'),
  view('tickets.viewAll', 'tickets'),
  covers('customers.write', 'customers', ...entityWrites(['customers'])),
  covers('stock.submit', 'stock', ...STAFF_SUBMISSIONS),
  covers(
    'stock.write',
    'stock',
    'stock.adjust',
    'stock.transfer',
    'document.save',
    'document.update',
    'items.barcodes',
    'stock.cost.correct',
  ),
  covers(
    'stock.review',
    'stock',
    'staff.transfer.approve',
    'staff.transfer.cancel',
    'staff.document.review',
    'staff.config.update',
    'staff.count.session',
    'staff.delivery.expect',
  ),
  covers('task.complete', 'tasks', 'task.complete'),
  covers('task.manage', 'tasks', 'task.save'),
  covers(
    'catalog.write',
    'catalog',
    ...entityWrites(CATALOG_COLLECTIONS),
    'restaurant.zone.save',
    'restaurant.table.save',
  ),
  covers('price.override', 'sale'),
  view('sales.viewAll', 'sale'),
  covers('table.move', 'tickets', 'restaurant.table.move'),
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

/** Permissions that did not exist before version 2, and the older ones that implied them (none: every role did). */
export const IMPLIED: ReadonlyArray<readonly [PermissionId, readonly PermissionId[]]> = [
  ['price.override', ['sale.complete', 'ticket.save']],
  ['sales.viewAll', []],
  ['table.move', ['ticket.save']],
  ['ticket.cancel', ['ticket.delete']],
  ['drawer.noSale', ['drawer.open']],
  ['customers.view', ['customers.write']],
  ['reports.view', []],
]

export const PERMISSIONS_VERSION = 2
