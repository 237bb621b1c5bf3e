import { sum } from '../../shared/core/money.ts'
import { tableOf } from '../../shared/plugins/restaurant/floor.ts'
import type { RefundRow, SaleRow } from '../../shared/sale/receipt-rows.ts'
import type { BasketLine, SaleLine } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { changesOf, linesOf } from './table-work.ts'

/** Dishes that were taken off at one till while their guests paid the whole table at another: they may want that money back. */

export interface PaidAnyway {
  sale: SaleRow
  dishes: Array<Pick<BasketLine, 'itemId' | 'variantId' | 'quantity'>>
  amount: number
}

/** Guests stay no longer; those at the table before them had bills of their own. */
const STAY = 3 * 60 * 60_000

type Dish = Pick<BasketLine, 'itemId' | 'variantId' | 'note'>
const isLike = (one: Dish, other: Dish) =>
  one.itemId === other.itemId &&
  (one.variantId ?? null) === (other.variantId ?? null) &&
  (one.note ?? '') === (other.note ?? '')

/** What guests still have of a line, once some of it was given back. */
function leftOf(refunds: readonly RefundRow[], line: SaleLine): number {
  const back = refunds.flatMap(({ lines }) => lines).filter(({ lineId }) => lineId === line.id)
  return line.quantity - sum(back, ({ quantity }) => quantity)
}

/** The receipt on which they are; none once somebody counted its drawer, since its guests are gone. */
export function paidAnyway({ sales, shifts }: State, command: ClientCommand): PaidAnyway | null {
  const { type, data, at } = command
  const { takenOff } = changesOf(command)
  if (type !== 'ticket.save' || !takenOff.length) return null
  const kept = linesOf(data)
  const seat = tableOf(data as Partial<Ticket>)
  const isTheirs = (row: State['sales'][number]): row is SaleRow =>
    row.type === 'SALE' &&
    tableOf(row) === seat &&
    Math.abs(Date.parse(row.at) - Date.parse(at)) < STAY &&
    shifts.find(({ id }) => id === row.shiftId)?.status !== 'closed' &&
    kept.every((line) => row.lines.some((sold) => isLike(sold, line)))
  for (const sale of sales.filter(isTheirs).reverse()) {
    const refunds = sales.filter((row): row is RefundRow => row.type === 'REFUND' && row.originalSaleId === sale.id)
    const paid = takenOff.flatMap((dish) => {
      const like = sale.lines.filter((sold) => isLike(sold, dish))
      const wanted = sum(kept, (line) => (isLike(line, dish) ? line.quantity : 0))
      const quantity = Math.min(dish.quantity, sum(like, (line) => leftOf(refunds, line)) - wanted)
      const [line] = like
      return line && quantity > 0
        ? { ...dish, quantity, amount: Math.round((line.total * quantity) / line.quantity) }
        : []
    })
    if (paid.length) return { sale, dishes: paid, amount: sum(paid, (dish) => dish.amount) }
  }
  return null
}
