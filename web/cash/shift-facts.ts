import type { Shift } from '../../shared/cash/rows.ts'
import { sum } from '../../shared/core/money.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { voidedSaleIds } from '../../shared/receipts/figures.ts'
import { signedTotal } from '../../shared/receipts/receipt-lists.ts'
import type { State } from '../../shared/state/model.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/** Facts of a shift that several screens show. */

export const isShiftClosed = (shift: Shift): boolean => shift.status === 'closed' || Boolean(shift.closedAt)

/** Older tills stored the opening time in other fields. */
export function shiftOpenedAt(shift: Shift & { createdAt?: string; at?: string }): string | undefined {
  return shift.openedAt || shift.createdAt || shift.at
}

export const openingTimeText = (shift: Shift): string => formatDate(shiftOpenedAt(shift))

/** The number of sales that weren't voided, and their total less refunds, as the Z report will count them. */
export function shiftSales(state: State, shiftId: string): { receipts: number; total: number } {
  const voided = voidedSaleIds(state)
  const sales = rowsWith(state.sales, 'shiftId', shiftId)
  const receipts = sales.filter(({ id, type }) => type === 'SALE' && !voided.has(id)).length
  return { receipts, total: sum(sales, signedTotal) }
}

type CountResult = 'over' | 'short' | 'even'

export const countResult = (difference: number): CountResult =>
  difference > 0 ? 'over' : difference < 0 ? 'short' : 'even'

/** The result of a count in one line, large enough to read from afar. */
export function differenceLine(difference: number, money: (amount: number) => string): Markup {
  const result = countResult(difference)
  const amount = money(Math.abs(difference))
  const text = {
    even: t('shift.agrees'),
    over: t('shift.tooMuch', { amount }),
    short: t('shift.missing', { amount }),
  }[result]
  return html`<p class="verdict is-${result}">${uiIcon(result === 'even' ? 'check' : 'alert')}<b class="amount">${text}</b></p>`
}
