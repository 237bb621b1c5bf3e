import type { Engagement, EngagementLine, OpenStatus } from '../../shared/orders/rows.ts'
import { specialLineStatus } from '../../shared/orders/special-lines.ts'
import { engagementHeld, engagementPaid, findEngagement, isClosed } from '../../shared/value/orders.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { formatDate, formatNumber, t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow, primary, tile } from '../ui/kit.ts'
import { headlineAmount, showMoneySheet } from '../ui/money-sheet.ts'
import { notice } from '../ui/states.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import type { OrderMessages } from './order-messages.ts'
import { leftToPay, numbered, orderStatusLine } from './order-words.ts'

/** One order, with its next step: made, then handed over. */

const WHEN: Intl.DateTimeFormatOptions = {
  weekday: 'short',
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
}

type OrderSheetClient = Pick<Client, 'state' | 'command' | 'money' | 'now' | 'can' | 'canView' | OpensSheets>

interface OrderSheetDeps {
  messages: OrderMessages
  pickup(order: Engagement): unknown
  /** Its day, who comes, and its note. */
  changeOrder(order: Engagement): unknown
  changeGoods(order: Engagement): unknown
  takeDeposit(order: Engagement): unknown
  cancel(order: Engagement): unknown
  showPaper(order: Engagement, variant: 'voucher' | 'deposit'): unknown
}

export function createOrderSheet(client: OrderSheetClient, deps: OrderSheetDeps) {
  const { money } = client

  function orderOf({ dataset }: HTMLElement): Engagement {
    const order = findEngagement(client.state, dataset.id)
    if (!order) throw new Error(t('error.UNKNOWN_ENGAGEMENT'))
    return order
  }

  /** Whether what is ordered in has come. */
  function coming(order: Engagement, line: EngagementLine): string | false {
    const status = specialLineStatus(client.state, order, line)
    const { toOrder = 0, received = 0 } = line
    const some = received > 0 && received < toOrder
    return (
      !!status && `${t(`orders.in.${status}`)}${some ? ` (${formatNumber(received)}/${formatNumber(toOrder)})` : ''}`
    )
  }

  const lines = (order: Engagement): Markup =>
    html`<section>${order.note && notice(order.note, 'warn', { icon: 'chat' })}${listGroup(
      order.lines.map((line) => {
        const { quantity, name, variantName, modifiers = [], note, total } = line
        return listRow({
          title: html`${formatNumber(quantity)} × ${[name, variantName].filter(Boolean).join(' ')}`,
          subtitle: [...modifiers.map((option) => option.name), note, coming(order, line)].filter(Boolean).join(' · '),
          trailing: html`<span class="amount">${money(total)}</span>`,
        })
      }),
    )}</section>`

  /** Goods leave at a till, which charges what is left. The office has none. */
  const atTill = () => client.canView('pos')

  function nextSteps(order: Engagement, left: number): Content {
    const { id, status } = order
    const hand = t('orders.pickup')
    if (status === 'to_make') {
      return html`${atTill() && ghost(hand, 'order-pickup', { id })}${primary(
        t('orders.markReady'),
        'order-ready',
        id,
        {
          ...(deps.messages.reaches(order) && { icon: 'whatsapp' }),
          attrs: { title: t('orders.markReadyHelp') },
        },
      )}`
    }
    if (!atTill()) return false
    const due = left > 0 ? money(left) : t('orders.pickupPaid')
    return primary(labelWithAmount(hand, due), 'order-pickup', id)
  }

  function tiles({ id, kind }: Engagement, left: number, held: number): Markup {
    const deposit = t(kind === 'layaway' ? 'orders.instalment' : 'orders.takeDeposit')
    return html`<div class="action-tiles">${left > 0 && tile('cash', deposit, 'order-deposit', id)}${tile('print', t('orders.voucher'), 'order-voucher', id)}${
      held > 0 && tile('receipt', t('orders.depositReceipt'), 'order-receipt', id)
    }</div>`
  }

  function otherSteps({ id, kind, status, dueAt }: Engagement, left: number): Markup {
    const row = (icon: IconName, title: string, action: string, className?: string) =>
      listRow({ title, leading: uiIcon(icon), action, id, className })
    const isDue = Date.parse(client.now()) >= Date.parse(dueAt)
    return listGroup([
      status === 'ready' && row('whatsapp', t('orders.waReady'), 'order-wa'),
      status !== 'to_make' && row('refunds', t('orders.markToMake'), 'order-unready'),
      kind === 'layaway' && left > 0 && row('whatsapp', t('orders.remind'), 'order-remind'),
      row('edit', t('orders.changeWhen'), 'order-change'),
      atTill() && row('cart', t('orders.changeGoods'), 'order-goods'),
      isDue && status !== 'no_show' && row('alert', t('orders.noShow'), 'order-noshow'),
      client.can('sale.refund') && row('close', t('orders.cancel'), 'order-cancel', 'danger'),
    ])
  }

  function openSheet(id: string | undefined): void {
    const order = findEngagement(client.state, id)
    if (!order || isClosed(order)) return
    const { kind, dueAt, total } = order
    const [left, held] = [leftToPay(client.state, order), engagementHeld(client.state, order.id)]
    const when = html`${kind !== 'order' && `${t(`orders.kind.${kind}`)} · `}${formatDate(dueAt, WHEN)} ·&nbsp;${orderStatusLine(order, client.now())}`
    const paid = t('orders.sheetHeld', { paid: money(engagementPaid(client.state, order.id)), total: money(total) })
    const figure = headlineAmount({
      label: when,
      amount: html`<span data-order-left="${left}">${money(left)}</span>`,
      notes: [html`<span data-order-held="${held}">${paid}</span>`],
    })
    const side = html`${figure}${tiles(order, left, held)}${otherSteps(order, left)}`
    const deal = { side, next: nextSteps(order, left), main: lines(order), className: 'main-first' }
    showMoneySheet(client, `${order.customerName} · ${numbered(order)}`, { name: 'order-sheet', ...deal })
  }

  function reopen(id: string): void {
    client.closeModal()
    client.render()
    openSheet(id)
  }

  const mark = (status: OpenStatus) => async (element: HTMLElement) => {
    const id = element.dataset.id ?? ''
    await client.command('engagement.status', { id, status })
    reopen(id)
  }

  const actions: ActionTable = {
    'order-open': ({ dataset }) => openSheet(dataset.id),
    'order-ready': async (element) => {
      await mark('ready')(element)
      deps.messages.tellReady(orderOf(element))
    },
    'order-unready': mark('to_make'),
    'order-noshow': mark('no_show'),
    'order-wa': (element) => deps.messages.tellReady(orderOf(element)),
    'order-remind': (element) => deps.messages.remind(orderOf(element)),
    'order-change': (element) => deps.changeOrder(orderOf(element)),
    'order-goods': (element) => deps.changeGoods(orderOf(element)),
    'order-pickup': (element) => deps.pickup(orderOf(element)),
    'order-deposit': (element) => deps.takeDeposit(orderOf(element)),
    'order-cancel': (element) => deps.cancel(orderOf(element)),
    'order-voucher': (element) => deps.showPaper(orderOf(element), 'voucher'),
    'order-receipt': (element) => deps.showPaper(orderOf(element), 'deposit'),
  }
  return { openSheet, orderOf, actions }
}
