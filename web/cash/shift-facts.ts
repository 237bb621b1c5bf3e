import type { Shift } from '../../shared/cash/rows.ts'
import { sum } from '../../shared/core/money.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { voidedSaleIds } from '../../shared/receipts/figures.ts'
import { signedTotal } from '../../shared/receipts/receipt-lists.ts'
import type { State } from '../../shared/state/model.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/** What several of the shift's screens read off its row. */

export const isShiftClosed = (shift: Shift): boolean => shift.status === 'closed' || Boolean(shift.closedAt)

/** Rows from older tills name their opening time otherwise. */
export function openingOf(shift: Shift & { createdAt?: string; at?: string }): string | undefined {
  return shift.openedAt || shift.createdAt || shift.at
}

export const openingTime = (shift: Shift): string => formatDate(openingOf(shift))

/** The sales that hold, as the Z report will count them, and what they come to without what went back. */
export function shiftSales(state: State, shiftId: string): { receipts: number; total: number } {
  const voided = voidedSaleIds(state)
  const sales = rowsWith(state.sales, 'shiftId', shiftId)
  const receipts = sales.filter(({ id, type }) => type === 'SALE' && !voided.has(id)).length
  return { receipts, total: sum(sales, signedTotal) }
}

/** Whether the drawer holds too much, too little, or what it should. */
type Balance = 'over' | 'short' | 'even'

export const balanceOf = (difference: number): Balance => (difference > 0 ? 'over' : difference < 0 ? 'short' : 'even')

/** The answer that a count is made for, in one line to read from afar. */
export function verdict(difference: number, money: (amount: number) => string): Markup {
  const balance = balanceOf(difference)
  const amount = money(Math.abs(difference))
  const text = {
    even: t('shift.agrees'),
    over: t('shift.tooMuch', { amount }),
    short: t('shift.missing', { amount }),
  }[balance]
  return html`<p class="verdict is-${balance}">${uiIcon(balance === 'even' ? 'check' : 'alert')}<b class="amount">${text}</b></p>`
}
