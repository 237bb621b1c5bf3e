import { ticketsWithDishesOf } from '../../shared/catalogue/past-orders.ts'
import { sum } from '../../shared/core/money.ts'
import { findDuplicateReceipt } from '../../shared/tickets/paid-anyway.ts'
import { similarSlip } from '../../shared/tickets/same-slip.ts'
import type { Client, NoticeOptions } from '../client/client.ts'
import { isSettled, type RejectedRow } from '../device/envelope.ts'
import { isDrawerOnly, moneyTaken } from '../device/refused/refused-money.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { methodName } from '../ui/method-name.ts'
import { paymentMethodsText } from './money-box.ts'
import { commandLabel, refusalSubject } from './refused-row.ts'

/** Announces refused payments soon, while the guest may still be reached. */
export function createRefusedNews(
  client: Pick<Client, 'envelope' | 'state' | 'page' | 'money' | 'toast'>,
  list: { locked(): boolean; open(): unknown },
) {
  const announcedIds = new Set<string>()
  let shownIds: string[] = []

  /** Empty if no money was taken. */
  function refusalText(row: RejectedRow): string {
    const takenMoney = moneyTaken(row)
    if (!takenMoney) return ''
    const { state, money } = client
    const { command } = row
    const table = refusalSubject(state, row)
    const amount = money(Math.abs(takenMoney.amount || takenMoney.cash))
    // Shares have no dishes to find a receipt by.
    const isClosed = row.part && !ticketsWithDishesOf(state, command.data.ticketId).length
    if (takenMoney.amount > 0 && ((table && isClosed) || findDuplicateReceipt(state, command))) {
      const method = paymentMethodsText(row, { money, methodName: (methodId) => methodName(state, { methodId }) })
      return t(similarSlip(state, row.command) ? 'money.compareSlips' : 'money.paidTwice', {
        table: table ?? t('common.openTicket'),
        amount,
        method,
      })
    }
    if (row.part && table && command.type === 'ticket.pay' && row.code === 'TICKET_OVERPAID') {
      return t('money.aboveBill', { table, amount })
    }
    return t('money.refused', { what: [commandLabel(command.type), table].filter(Boolean).join(' · '), amount })
  }

  /**
   * A button that opens the list of refusals. None while the till is locked, because settling money needs a signed-in
   * member.
   */
  function noticeOptions(): NoticeOptions {
    return list.locked() ? {} : { action: { label: t('common.open'), run: () => list.locked() || list.open() } }
  }

  const unsettledPayments = () => (client.envelope?.rejected ?? []).filter((row) => !isSettled(row) && moneyTaken(row))

  /** Payments of sales are followed elsewhere, and named in the banner. */
  const isFollowed = (row: RejectedRow) => row.command.type === 'sale.complete' && Number(moneyTaken(row)?.amount) > 0

  /** Announces each refusal once. */
  function announceNew(): void {
    for (const row of unsettledPayments().filter((refusal) => !announcedIds.has(refusal.id) && !isFollowed(refusal))) {
      announcedIds.add(row.id)
      client.toast(refusalText(row), { error: true, ...noticeOptions() })
    }
  }

  /**
   * Shown until the money is settled. It only appears while the basket is empty, so that nothing moves while ringing
   * up.
   */
  function banner(): Markup | false {
    const payments = unsettledPayments().filter((row) => !isDrawerOnly(row) && Number(moneyTaken(row)?.amount) > 0)
    if (!client.page.basket.length) shownIds = payments.map(({ id }) => id)
    const rows = payments.filter(({ id }) => shownIds.includes(id))
    const [first] = rows
    if (!first) return false
    const amount = client.money(sum(rows, (row) => moneyTaken(row)?.amount ?? 0))
    const text = rows.length > 1 ? t('money.severalRefused', { count: rows.length, amount }) : refusalText(first)
    return html`<div class="banner is-error" role="status">${uiIcon('alert')}<span>${text}</span><button type="button" class="ghost small" data-action="sync-status">${t('common.open')}</button></div>`
  }

  return { announceNew, banner, refusalText, noticeOptions }
}
