import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { findOpenTicket } from '../receipts/held-parts.ts'
import { refundedQuantity, refundedSoFar, refundsOfLine } from '../receipts/refund-status.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { BasketLine, SaleLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { AuditRow, State } from '../state/model.ts'
import { lineChanges, linesOf } from './table-work.ts'

/** Finds dishes that were removed at one till and paid at another: the guests may want a refund. */

type Dish = Pick<BasketLine, 'itemId' | 'variantId' | 'quantity' | 'note'>

interface PaidRemoval {
  sale: SaleRow
  dishes: Dish[]
  amount: number
}

const MAX_STAY_MS = 6 * 60 * 60_000

const isSameDish = (a: Omit<Dish, 'quantity'>, b: Omit<Dish, 'quantity'>) =>
  a.itemId === b.itemId && (a.variantId ?? null) === (b.variantId ?? null) && (a.note ?? '') === (b.note ?? '')

/** Without refunded quantities. */
const paidQuantity = (state: State, sale: SaleRow, line: SaleLine): number =>
  line.quantity - refundedQuantity(refundsOfLine(refundedSoFar(state, sale.id), line.id))

/**
 * The removed dishes that this receipt charges. Doesn't count as many as are still `wanted`, since they are charged
 * rightly.
 */
function findPaidDishes(
  state: State,
  sale: SaleRow,
  removed: readonly Dish[],
  wanted: readonly Dish[] = [],
): PaidRemoval | null {
  const paid = removed.flatMap((dish) => {
    const sameDishes = sale.lines.filter((line) => isSameDish(line, dish))
    const kept = sum(wanted, (line) => (isSameDish(line, dish) ? line.quantity : 0))
    const quantity = Math.min(dish.quantity, sum(sameDishes, (line) => paidQuantity(state, sale, line)) - kept)
    const [line] = sameDishes
    return line && quantity > 0
      ? { ...dish, quantity, amount: Math.round((line.total * quantity) / line.quantity) }
      : []
  })
  return paid.length ? { sale, dishes: paid, amount: sum(paid, ({ amount }) => amount) } : null
}

const isSale = (row: State['sales'][number] | undefined): row is SaleRow => row?.type === 'SALE'

/** Log entries of the sales that closed a table or one that joined it, latest first. */
function* closingsOfTable({ audit }: State, ticketId: unknown, since: number): Generator<AuditRow> {
  const isRecent = (row: AuditRow) => Date.parse(row.at) > since
  for (let place = audit.length - 1; place >= 0 && isRecent(audit[place] as AuditRow); place--) {
    const row = audit[place] as AuditRow
    const tables = (row.data?.tables ?? []) as string[]
    if (tables.includes(String(ticketId))) yield row
  }
}

/** Receipts of this table, and of tickets that took over dishes from it, latest first. */
export function* receiptsOfTable(state: State, ticketId: unknown, since: number): Generator<SaleRow> {
  for (const { refId } of closingsOfTable(state, ticketId, since)) {
    const sale = rowById(state.sales, refId)
    if (isSale(sale)) yield sale
  }
}

/** The name of a table, or of the one that it joined, also if another till has closed it before or after `at`. */
export function nameOfTable(state: State, ticketId: string, at: string): string | undefined {
  const open = findOpenTicket(state, ticketId)
  if (open) return open.name
  const [closing] = closingsOfTable(state, ticketId, Date.parse(at) - MAX_STAY_MS)
  const deletion = rowsWith(state.voids, 'ticketId', ticketId).at(-1)
  return (closing?.data?.ticketName as string | undefined) ?? deletion?.ticketName
}

/**
 * The latest receipt of the table that charges removed dishes. Ignores receipts of closed shifts: their guests have
 * left.
 */
function findReceiptCharging(
  state: State,
  table: { id: unknown; at: string; except?: unknown },
  removed: readonly Dish[],
  wanted?: readonly Dish[],
): PaidRemoval | null {
  for (const sale of receiptsOfTable(state, table.id, Date.parse(table.at) - MAX_STAY_MS)) {
    if (sale.id === table.except) continue
    const isCounted = state.shifts.some(({ id, status }) => id === sale.shiftId && status === 'closed')
    const paid = isCounted ? null : findPaidDishes(state, sale, removed, wanted)
    if (paid) return paid
  }
  return null
}

/** Dishes that a command removes though they are paid, with their receipt. */
export function findPaidRemoval(state: State, command: ClientCommand): PaidRemoval | null {
  const { type, data, at } = command
  const { removed } = lineChanges(command)
  if (!['ticket.save', 'ticket.delete'].includes(type) || !removed.length) return null
  return findReceiptCharging(state, { id: data.id, at }, removed, linesOf(data))
}

/** The receipt that already charges all dishes of a refused sale. */
export function findDuplicateReceipt(
  state: State,
  { type, data, at }: Pick<ClientCommand, 'type' | 'data' | 'at'>,
): SaleRow | null {
  const dishes = linesOf(data)
  if (type !== 'sale.complete' || !data.ticketId || !dishes.length) return null
  const paid = findReceiptCharging(state, { id: data.ticketId, at, except: data.id }, dishes)
  const quantity = (rows: readonly Dish[]) => sum(rows, (dish) => dish.quantity)
  return paid && quantity(paid.dishes) >= quantity(dishes) ? paid.sale : null
}

/** Dishes of a receipt that another till had removed before it was paid. */
export function removedBeforePaid(state: State, saleId: string): PaidRemoval | null {
  const sale = rowById(state.sales, saleId)
  const note = isSale(sale) && rowsWith(state.audit, 'refId', saleId).findLast(({ data }) => data?.takenOff)
  return note ? findPaidDishes(state, sale, note.data?.takenOff as Dish[]) : null
}
