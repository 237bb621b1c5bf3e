import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Client, NoticeOptions } from '../client/client.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { t } from '../i18n.ts'
import { fill } from '../ui/html.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'

/** Shows what the shop answered after a sale, such as a refusal, or a dish that was added to the table meanwhile. */

interface NewsDeps {
  /** The page, where the receipt may still be open. */
  document: Document
  ticketTotal(ticket: Ticket): number
  /** Names paid dishes that had been removed, or returns an empty string. */
  paidThoughRemoved(saleId: string): string
  /** Tells what to do with the money of a refused sale. Empty if none was received. */
  refusedText(row: RejectedRow): string
  /** A button that opens the list of refusals. */
  showRefused(): NoticeOptions
}

interface FollowedSale {
  saleId: string
  /** The change that the guests got at once. */
  change: number
  ticketId: string | null
  name: string
}

/** Earlier sales have been answered by then. */
const MAX_FOLLOWED = 50

export function createSaleNews(
  client: Pick<Client, 'state' | 'envelope' | 'currentShift' | 'money' | 'toast'>,
  { document, ticketTotal, paidThoughRemoved, refusedText, showRefused }: NewsDeps,
) {
  let followed: FollowedSale[] = []

  function showNews(saleId: string, text: string, isRefusal: boolean): void {
    client.toast(text, { error: isRefusal, ...(isRefusal && showRefused()) })
    const sheet = document.querySelector(`[data-receipt="${saleId}"]`)
    // A refusal replaces the message that the sale is complete.
    const place = (isRefusal && sheet?.querySelector('.receipt-done')) || sheet?.querySelector('[data-receipt-news]')
    if (place) fill(place, notice(text, isRefusal ? 'error' : 'warn'))
  }

  function refusalNews({ saleId, name }: FollowedSale): string {
    // A sale that was refused first may have been accepted later.
    if (rowById(client.state.sales, saleId)) return ''
    const row = client.envelope?.rejected?.find(({ command: { data } }) => data.id === saleId)
    // This till had voided the sale, so the guests have their money.
    if (row?.resolution?.how === 'returned') return ''
    return row ? refusedText(row) || t('ticketPay.notCounted', { name }) : ''
  }

  /**
   * Tells what guests still owe, for example for a dish that was added meanwhile. Unknown until the sale is accepted.
   */
  function amountLeftNews({ saleId, ticketId, name }: FollowedSale): string {
    if (!rowById(client.state.sales, saleId)) return ''
    const ticket = findById(client.state.tickets, ticketId)
    const due = ticket ? ticketTotal(ticket) - ticketPaid(client.state, ticket.id) : 0
    return due > 0 ? t('ticketPay.left', { name: ticket?.name || name, amount: client.money(due) }) : ''
  }

  /** Tells what to return to a guest whose share was paid twice. Other shop servers count that as change. */
  function refundNews({ saleId, name, change }: FollowedSale): string {
    const sale = rowById(client.state.sales, saleId)
    const amount = sale?.type === 'SALE' && (sale.sharesBack ?? sale.change - change)
    if (!amount || amount < 0) return ''
    // The sale may be in a colleague's shift.
    const shift = sale.shiftId !== client.currentShift()?.id && findById(client.state.shifts, sale.shiftId)
    const drawer = shift ? ` ${t('refund.drawer', { name: staffName(client.state, shift.staffId) })}` : ''
    return t('ticketPay.giveBack', { name, amount: client.money(amount) }) + drawer
  }

  /** Shows the shop's answers, once for each sale. */
  function showAnswers(): void {
    if (!client.envelope) return
    followed = followed.filter((sale) => {
      const refusal = refusalNews(sale)
      const text =
        refusal || [refundNews(sale), amountLeftNews(sale), paidThoughRemoved(sale.saleId)].filter(Boolean).join(' · ')
      if (text) showNews(sale.saleId, text, refusal !== '')
      return !text
    })
  }

  /** Shows what the shop answers to this sale, also after later syncs. */
  function followSale(
    { id, number, change }: Pick<SaleRow, 'id' | 'number' | 'change'>,
    table: { id: string | null; name: string },
  ): void {
    const name = table.name || `#${number ?? id}`
    followed = [...followed, { saleId: id, change, ticketId: table.id, name }].slice(-MAX_FOLLOWED)
    // Waits until the sale's receipt is open.
    setTimeout(showAnswers)
  }

  return { followSale, showAnswers }
}
