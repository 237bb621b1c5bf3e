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

/** What the shop answers once a sale was closed here: another till took the same money first, or a dish came meanwhile. */

interface NewsDeps {
  /** Where the receipt of the sale may still be open. */
  document: Document
  ticketTotal(ticket: Ticket): number
  /** Which paid dishes somebody had taken off; empty for none. */
  paidThoughRemoved(saleId: string): string
  /** What to do with the money of a refusal; empty where none was taken. */
  refusedText(row: RejectedRow, table: string): string
  /** The way to the list of what was refused. */
  showRefused(): NoticeOptions
}

interface Followed {
  saleId: string
  /** What its guests got back at once. */
  change: number
  ticketId: string | null
  name: string
}

/** So many sales are followed at once: the shop has answered those before them. */
const KEEP = 50

export function createSaleNews(
  client: Pick<Client, 'state' | 'envelope' | 'currentShift' | 'money' | 'toast'>,
  { document, ticketTotal, paidThoughRemoved, refusedText, showRefused }: NewsDeps,
) {
  let followed: Followed[] = []

  function tell(saleId: string, text: string, refused: boolean): void {
    client.toast(text, { error: refused, ...(refused && showRefused()) })
    const sheet = document.querySelector(`[data-receipt="${saleId}"]`)
    // The receipt says that the sale is complete: a refusal takes the place of that.
    const place = (refused && sheet?.querySelector('.receipt-done')) || sheet?.querySelector('[data-receipt-news]')
    if (place) fill(place, notice(text, refused ? 'error' : 'warn'))
  }

  function refusal({ saleId, name }: Followed): string {
    // Refused once, it was made again, and counts.
    if (rowById(client.state.sales, saleId)) return ''
    const row = client.envelope?.rejected?.find(({ command: { data } }) => data.id === saleId)
    return row ? refusedText(row, name) || t('ticketPay.notCounted', { name }) : ''
  }

  /** What guests still owe of the table, as for a dish that came meanwhile. Nobody can say before the sale counts. */
  function left({ saleId, ticketId, name }: Followed): string {
    if (!rowById(client.state.sales, saleId)) return ''
    const ticket = findById(client.state.tickets, ticketId)
    const due = ticket ? ticketTotal(ticket) - ticketPaid(client.state, ticket.id) : 0
    return due > 0 ? t('ticketPay.left', { name: ticket?.name || name, amount: client.money(due) }) : ''
  }

  /** What goes back to a guest whose share was paid here once more. A server that somebody else wrote counts it as change. */
  function back({ saleId, name, change }: Followed): string {
    const sale = rowById(client.state.sales, saleId)
    const amount = sale?.type === 'SALE' && (sale.sharesBack ?? sale.change - change)
    if (!amount || amount < 0) return ''
    // A colleague may have sold it here.
    const shift = sale.shiftId !== client.currentShift()?.id && findById(client.state.shifts, sale.shiftId)
    const drawer = shift ? ` ${t('refund.drawer', { name: staffName(client.state, shift.staffId) })}` : ''
    return t('ticketPay.giveBack', { name, amount: client.money(amount) }) + drawer
  }

  /** Tells what the shop answered, once for each sale. */
  function check(): void {
    if (!client.envelope) return
    followed = followed.filter((sale) => {
      const refused = refusal(sale)
      const text = refused || [back(sale), left(sale), paidThoughRemoved(sale.saleId)].filter(Boolean).join(' · ')
      if (text) tell(sale.saleId, text, refused !== '')
      return !text
    })
  }

  function follow(
    { id, number, change }: Pick<SaleRow, 'id' | 'number' | 'change'>,
    table: { id: string | null; name: string },
  ): void {
    const name = table.name || `#${number ?? id}`
    followed = [...followed, { saleId: id, change, ticketId: table.id, name }].slice(-KEEP)
    // The sale's receipt is about to open.
    setTimeout(check)
  }

  return { follow, check }
}
