import { isEntityCommand } from '../access/command-permissions.ts'
import type { Shift } from '../cash/rows.ts'
import { groupBy } from '../core/groups.ts'
import { isPlainObject, roundQuantity } from '../core/validate.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { StockMovement } from '../stock/rows.ts'
import type { Ticket, TicketPayment } from '../tickets/rows.ts'

/**
 * Events for external applications, found by comparing the state before and after a command. Records that never change
 * are sent whole. For others only the id is sent, and the application reads the current value.
 */

/** The right that an integration key needs for each event. */
export const EVENT_SCOPES = Object.freeze({
  'sale.completed': 'sales:read',
  'sale.refunded': 'sales:read',
  'sale.voided': 'sales:read',
  'ticket.opened': 'sales:read',
  'ticket.updated': 'sales:read',
  'ticket.closed': 'sales:read',
  'ticket.paid': 'sales:read',
  'ticket.paymentRefunded': 'sales:read',
  'stock.changed': 'stock:read',
  'item.updated': 'catalog:read',
  'item.deleted': 'catalog:read',
  'customer.updated': 'customers:read',
  'customer.deleted': 'customers:read',
  'shift.opened': 'shifts:read',
  'shift.closed': 'shifts:read',
} as const)

type EventType = keyof typeof EVENT_SCOPES
/** @public */
export const EVENT_TYPES = Object.freeze(Object.keys(EVENT_SCOPES) as EventType[])

interface IntegrationEvent {
  type: EventType
  storeId: string | null
  resourceId: string | null
  /** The time on the till's clock, also if it was offline. */
  occurredAt: string | null
  payload: object
}

/** Prefixes of commands that never change items, so that items needn't be compared. */
const ITEMS_UNCHANGED_BY = [
  'sale.complete',
  'sale.refund',
  'sale.repay',
  'ticket.',
  'kitchen.',
  'receipt.',
  'print.',
  'drawer.',
  'shift.',
  'cash.move',
  'stock.adjust',
  'stock.transfer',
  'staff.',
]
/** Ignored in comparisons: stock changes have an event of their own. */
const STOCK_KEYS = ['stock', 'stockByStore']

interface Identified {
  id?: string
}

interface Change<T> {
  id: string
  row: T
  kind: 'created' | 'changed' | 'deleted'
}

function createEvent(
  type: EventType,
  storeId: string | null | undefined,
  resourceId: string | null | undefined,
  occurredAt: string | null | undefined,
  payload: object,
): IntegrationEvent {
  const text = (value: unknown) => (value === undefined || value === null ? null : String(value))
  return { type, storeId: text(storeId), resourceId: text(resourceId), occurredAt: occurredAt ?? null, payload }
}

/** Finds the rows that a command added. In lists that only grow, these are the last ones. */
function addedRows<T extends Identified>(before: readonly T[] = [], after: readonly T[] = []): T[] {
  const lastIndex = before.length - 1
  if (after.length > lastIndex && (lastIndex < 0 || after[lastIndex] === before[lastIndex]))
    return after.slice(lastIndex + 1)
  const known = new Set(before.map((row) => row.id))
  return after.filter((row) => row.id !== undefined && !known.has(row.id))
}

/** Without `ids`, all rows. */
function byId<T extends Identified>(rows: readonly T[] = [], ids: ReadonlySet<string> | null): Map<string, T> {
  const index = new Map<string, T>()
  for (const row of rows) {
    if (row?.id !== undefined && (!ids || ids.has(String(row.id)))) index.set(String(row.id), row)
  }
  return index
}

/** Compares the rows by id, without the fields in `ignore`. Includes added and deleted rows. */
function changedRows<T extends Identified>(
  before: readonly T[] | undefined,
  after: readonly T[] | undefined,
  { only = null, ignore = [] }: { only?: ReadonlySet<string> | null; ignore?: readonly string[] } = {},
): Change<T>[] {
  const comparableJson = (row: T) => JSON.stringify(row, (key, value) => (ignore.includes(key) ? undefined : value))
  const previousRows = byId(before, only)
  const currentRows = byId(after, only)
  const changes: Change<T>[] = []
  for (const [id, row] of currentRows) {
    const previous = previousRows.get(id)
    if (!previous) changes.push({ id, row, kind: 'created' })
    else if (previous !== row && comparableJson(previous) !== comparableJson(row))
      changes.push({ id, row, kind: 'changed' })
  }
  for (const [id, row] of previousRows) if (!currentRows.has(id)) changes.push({ id, row, kind: 'deleted' })
  return changes
}

function receiptEvent(row: ReceiptRow): IntegrationEvent {
  const refundType = row.type === 'REFUND' && row.void === true ? 'sale.voided' : 'sale.refunded'
  return createEvent(row.type === 'REFUND' ? refundType : 'sale.completed', row.storeId, row.id, row.at, row)
}

function ticketPaymentEvent(payment: TicketPayment): IntegrationEvent {
  const { id, ticketId, kind = 'payment', methodId, amount, storeId = null } = payment
  const type = kind === 'refund' ? 'ticket.paymentRefunded' : 'ticket.paid'
  return createEvent(type, storeId, ticketId, payment.at, { id, ticketId, kind, methodId, amount, storeId })
}

/** Returns one event per item, variant and shop, however many movements there are. */
function stockEvents(movements: readonly StockMovement[], at: string): IntegrationEvent[] {
  const stockKey = ({ itemId, variantId = null, storeId }: StockMovement) =>
    JSON.stringify([itemId, variantId, storeId])
  return [...groupBy(movements, stockKey).values()].map((rows) => {
    const { itemId, variantId = null, storeId, at: movedAt } = rows[0]
    const quantity = rows.reduce((total, row) => roundQuantity(total + (Number(row.quantity) || 0)), 0)
    const after = rows.at(-1)?.after ?? null
    const updatedAt = movedAt ?? at
    return createEvent('stock.changed', storeId, itemId, updatedAt, {
      itemId,
      variantId,
      storeId,
      quantity,
      after,
      updatedAt,
    })
  })
}

function ticketEvent({ id, row, kind }: Change<Ticket>, command: Command, sale?: ReceiptRow): IntegrationEvent {
  const { type, at, data } = command
  const { storeId = null, revision = null } = row
  const reference = { id, storeId, revision, updatedAt: at }
  if (kind !== 'deleted')
    return createEvent(kind === 'created' ? 'ticket.opened' : 'ticket.updated', storeId, id, at, reference)
  const paid = type === 'sale.complete' && data.ticketId === id && sale
  return createEvent('ticket.closed', storeId, id, at, {
    ...reference,
    closedBy: type,
    ...(paid && { saleId: sale.id }),
  })
}

function shiftEvents(shift: Shift, previous: Shift | undefined, at: string): IntegrationEvent[] {
  const { id, storeId = null, staffId = null, openedAt = at, closedAt } = shift
  const opened = createEvent('shift.opened', storeId, id, openedAt, { id, storeId, staffId, openedAt })
  const closed = closedAt && !previous?.closedAt ? [createEvent('shift.closed', storeId, id, closedAt, shift)] : []
  return previous ? closed : [opened, ...closed]
}

/** Ids that an entity command writes in this collection. Null for other commands. */
function entityTargets(command: Command, collection: string): Set<string> | null {
  if (!isEntityCommand(command.type)) return null
  const { data } = command
  if ((command.entity ?? data.entity) !== collection) return new Set()
  const rows: unknown[] = command.type !== 'entity.import' ? [data] : Array.isArray(data.rows) ? data.rows : []
  const ids = rows.map((row) => (isPlainObject(row) ? row.id : undefined))
  return new Set(ids.filter((id) => id !== undefined && id !== null).map(String))
}

/**
 * Ids of the customers that a command may have changed. Null for all of them. A command that never changes items only
 * changes the customers of its sales.
 */
function customerTargets(
  command: Command,
  sales: readonly ReceiptRow[],
  neverChangesItems: boolean,
): Set<string> | null {
  const targets = entityTargets(command, 'customers')
  if (targets || !neverChangesItems) return targets
  return new Set(sales.flatMap((sale) => (sale.customerId ? [String(sale.customerId)] : [])))
}

/** @public */
export function eventsFor(before: State, after: State, command: Command): IntegrationEvent[] {
  const { at, type } = command
  const sales = addedRows(before.sales, after.sales)
  const neverChangesItems = ITEMS_UNCHANGED_BY.some((prefix) => type.startsWith(prefix))
  const items = neverChangesItems ? new Set<string>() : entityTargets(command, 'items')
  const customers = customerTargets(command, sales, neverChangesItems)

  const referenceEvent = (kind: 'item' | 'customer', change: Change<Identified>) =>
    createEvent(`${kind}.${change.kind === 'deleted' ? 'deleted' : 'updated'}`, null, change.id, at, {
      id: change.id,
      updatedAt: at,
    })
  const shiftsBefore = byId(before.shifts, null)
  return [
    ...sales.map(receiptEvent),
    ...addedRows(before.ticketPayments, after.ticketPayments).map(ticketPaymentEvent),
    ...stockEvents(addedRows(before.stockMovements, after.stockMovements), at),
    ...changedRows(before.tickets, after.tickets).map((change) => ticketEvent(change, command, sales[0])),
    ...changedRows(before.items, after.items, { only: items, ignore: STOCK_KEYS }).map((row) =>
      referenceEvent('item', row),
    ),
    ...changedRows(before.customers, after.customers, { only: customers }).map((row) =>
      referenceEvent('customer', row),
    ),
    ...[...byId(after.shifts, null)].flatMap(([id, shift]) => shiftEvents(shift, shiftsBefore.get(id), at)),
  ]
}
