import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { refundedQuantity, refundedSoFar, refundsOfLine } from '../receipts/refund-status.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { BasketLine, SaleLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { AuditRow, State } from '../state/model.ts'
import { changesOf, linesOf } from './table-work.ts'

/** Dishes that one till took off while their guests paid them at another: they may want that money back. */

type Dish = Pick<BasketLine, 'itemId' | 'variantId' | 'quantity' | 'note'>

interface PaidAnyway {
  sale: SaleRow
  dishes: Dish[]
  amount: number
}

/** The longest that guests stay. */
const STAY = 6 * 60 * 60_000

const isLike = (one: Omit<Dish, 'quantity'>, other: Omit<Dish, 'quantity'>) =>
  one.itemId === other.itemId &&
  (one.variantId ?? null) === (other.variantId ?? null) &&
  (one.note ?? '') === (other.note ?? '')

/** How many of a receipt's line are paid: those that were refunded since don't count. */
const stillPaid = (state: State, sale: SaleRow, line: SaleLine): number =>
  line.quantity - refundedQuantity(refundsOfLine(refundedSoFar(state, sale.id), line.id))

/** Which dishes taken off a table are paid on this receipt. Of 2 coffees on it, 1 that is still `wanted` is there rightly. */
function paidOn(state: State, sale: SaleRow, off: readonly Dish[], wanted: readonly Dish[] = []): PaidAnyway | null {
  const paid = off.flatMap((dish) => {
    const like = sale.lines.filter((line) => isLike(line, dish))
    const kept = sum(wanted, (line) => (isLike(line, dish) ? line.quantity : 0))
    const quantity = Math.min(dish.quantity, sum(like, (line) => stillPaid(state, sale, line)) - kept)
    const [line] = like
    return line && quantity > 0
      ? { ...dish, quantity, amount: Math.round((line.total * quantity) / line.quantity) }
      : []
  })
  return paid.length ? { sale, dishes: paid, amount: sum(paid, ({ amount }) => amount) } : null
}

const isSale = (row: State['sales'][number] | undefined): row is SaleRow => row?.type === 'SALE'

/** The receipts that closed a table, or one that it had joined, the latest first. */
export function* receiptsOfTable({ audit, sales }: State, ticketId: unknown, since: number): Generator<SaleRow> {
  const isRecent = (row: AuditRow) => Date.parse(row.at) > since
  for (let place = audit.length - 1; place >= 0 && isRecent(audit[place] as AuditRow); place--) {
    const { refId, data: told } = audit[place] as AuditRow
    const tables = (told?.tables ?? []) as string[]
    const sale = tables.includes(String(ticketId)) ? rowById(sales, refId) : undefined
    if (isSale(sale)) yield sale
  }
}

/** The receipt of a table with these dishes. Once its drawer is counted the guests are gone, and it counts no more. */
function receiptOf(
  state: State,
  table: { id: unknown; at: string; but?: unknown },
  off: readonly Dish[],
  wanted?: readonly Dish[],
): PaidAnyway | null {
  for (const sale of receiptsOfTable(state, table.id, Date.parse(table.at) - STAY)) {
    if (sale.id === table.but) continue
    const isCounted = state.shifts.some(({ id, status }) => id === sale.shiftId && status === 'closed')
    const paid = isCounted ? null : paidOn(state, sale, off, wanted)
    if (paid) return paid
  }
  return null
}

/** Dishes that a command takes off though their guests have paid them, and the receipt. */
export function paidAnyway(state: State, command: ClientCommand): PaidAnyway | null {
  const { type, data, at } = command
  const { removed } = changesOf(command)
  if (!['ticket.save', 'ticket.delete'].includes(type) || !removed.length) return null
  return receiptOf(state, { id: data.id, at }, removed, linesOf(data))
}

/** The other receipt on which all dishes of a refused sale are paid. */
export function paidElsewhere(
  state: State,
  { type, data, at }: Pick<ClientCommand, 'type' | 'data' | 'at'>,
): SaleRow | null {
  const dishes = linesOf(data)
  if (type !== 'sale.complete' || !data.ticketId || !dishes.length) return null
  const paid = receiptOf(state, { id: data.ticketId, at, but: data.id }, dishes)
  const quantity = (rows: readonly Dish[]) => sum(rows, (dish) => dish.quantity)
  return paid && quantity(paid.dishes) >= quantity(dishes) ? paid.sale : null
}

/** Dishes of a receipt that another till had taken off before the guests paid. */
export function takenOffBefore(state: State, saleId: string): PaidAnyway | null {
  const sale = rowById(state.sales, saleId)
  const note = isSale(sale) && rowsWith(state.audit, 'refId', saleId).findLast(({ data }) => data?.takenOff)
  return note ? paidOn(state, sale, note.data?.takenOff as Dish[]) : null
}
