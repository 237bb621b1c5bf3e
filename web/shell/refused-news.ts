import { ticketsWith } from '../../shared/catalogue/as-ordered.ts'
import { sum } from '../../shared/core/money.ts'
import { tableNamed } from '../../shared/plugins/restaurant/floor.ts'
import { findDuplicateReceipt } from '../../shared/tickets/paid-anyway.ts'
import { similarSlip } from '../../shared/tickets/same-slip.ts'
import { customerNameIn } from '../../shared/value/about-line.ts'
import type { Client, NoticeOptions } from '../client/client.ts'
import { isSettled, type RejectedRow } from '../device/envelope.ts'
import { isDrawerOnly, moneyTaken } from '../device/refused/refused-money.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { methodName } from '../ui/method-name.ts'
import { methodsOf } from './money-box.ts'
import { commandLabel } from './refused-row.ts'

/** Money that the shop refused later: whoever took it may still reach the guest. */
export function createRefusedNews(
  client: Pick<Client, 'envelope' | 'state' | 'page' | 'money' | 'toast'>,
  list: { locked(): boolean; open(): unknown },
) {
  const told = new Set<string>()
  let inSight: string[] = []

  /** What to do with the money of one refusal; empty where none was taken. Its till may have closed the table by then. */
  function textOf(row: RejectedRow, closed?: string): string {
    const taken = moneyTaken(row)
    if (!taken) return ''
    const { state, money } = client
    const { command } = row
    const table = tableNamed(state, command.data) ?? row.table ?? customerNameIn(state, command.data) ?? closed
    const amount = money(Math.abs(taken.amount || taken.cash))
    // A share has no dishes that a receipt could name: its table is closed.
    const isClosed = row.part && !ticketsWith(state, command.data.ticketId).length
    if (taken.amount > 0 && ((table && isClosed) || findDuplicateReceipt(state, command))) {
      const method = methodsOf(row, { money, methodName: (methodId) => methodName(state, { methodId }) })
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

  /** Money is settled there in somebody's name: a locked till only says what happened. */
  function way(): NoticeOptions {
    return list.locked() ? {} : { action: { label: t('common.open'), run: () => list.locked() || list.open() } }
  }

  const unsettled = () => (client.envelope?.rejected ?? []).filter((row) => !isSettled(row) && moneyTaken(row))

  /** The till follows what it took with a sale, and the banner names that until somebody settled it. */
  const isFollowed = (row: RejectedRow) => row.command.type === 'sale.complete' && Number(moneyTaken(row)?.amount) > 0

  /** Once each. */
  function check(): void {
    for (const row of unsettled().filter((each) => !told.has(each.id) && !isFollowed(each))) {
      told.add(row.id)
      client.toast(textOf(row), { error: true, ...way() })
    }
  }

  /** Stays until somebody settled it. Nothing moves under the fingers of who rings up: it comes with an empty basket. */
  function banner(): Markup | false {
    const taken = unsettled().filter((row) => !isDrawerOnly(row) && Number(moneyTaken(row)?.amount) > 0)
    if (!client.page.basket.length) inSight = taken.map(({ id }) => id)
    const rows = taken.filter(({ id }) => inSight.includes(id))
    const [first] = rows
    if (!first) return false
    const amount = client.money(sum(rows, (row) => moneyTaken(row)?.amount ?? 0))
    const text = rows.length > 1 ? t('money.severalRefused', { count: rows.length, amount }) : textOf(first)
    return html`<div class="banner is-error" role="status">${uiIcon('alert')}<span>${text}</span><button type="button" class="ghost small" data-action="sync-status">${t('common.open')}</button></div>`
  }

  return { check, banner, textOf, way }
}
