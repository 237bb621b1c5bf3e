/*
 * Builds the sheet of one order and the table of actions that its buttons trigger. openSheet finds
 * the order, works out what is left to pay and what is held, and passes these to the functions
 * that render the tiles, rows and next steps. Buttons carry only the order's id, so handlers that
 * need the order look it up again in the current state. Status changes run a command and then
 * reopen the sheet, while pickup, payment, edits and papers are handed to the deps.
 */
import { optionLabels } from '../../shared/catalogue/modifiers.ts'
import type { Engagement, EngagementLine, OpenStatus } from '../../shared/orders/rows.ts'
import { specialLineStatus } from '../../shared/orders/special-lines.ts'
import { engagementHeld, findEngagement, isClosed } from '../../shared/value/orders.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { DAY_MONTH, formatDate, formatNumber, t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow, primary, tile } from '../ui/kit.ts'
import { headlineAmount, showMoneySheet } from '../ui/money-sheet.ts'
import { notice } from '../ui/states.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { withinTap } from '../ui/within-tap.ts'
import type { OrderMessages } from './order-messages.ts'
import { displayNumber, leftToPay, orderStatusLine } from './order-words.ts'

/** The sheet of an order, with its next step: mark it as ready, then hand it over. */

const DUE_FORMAT = { weekday: 'short', ...DAY_MONTH, hour: '2-digit', minute: '2-digit' } as const

type OrderSheetClient = Pick<Client, 'state' | 'command' | 'money' | 'now' | 'can' | 'canView' | OpensSheets>

/**
 * The steps that this sheet starts but doesn't carry out itself. They get the order as it was
 * found in the state at the time of the tap.
 */
interface OrderSheetDeps {
  messages: OrderMessages
  pickup(order: Engagement): unknown
  /** Changes its day, who picks it up, and its note. */
  changeOrder(order: Engagement): unknown
  changeGoods(order: Engagement): unknown
  takeDeposit(order: Engagement): unknown
  openCancelSheet(order: Engagement): unknown
  showPaper(order: Engagement, variant: 'voucher' | 'deposit'): unknown
}

export function createOrderSheet(client: OrderSheetClient, deps: OrderSheetDeps) {
  // Only money is taken out of the client. The state is read from the client on each use, since a
  // copy made here would stay at the one from creation.
  const { money } = client

  // Throws instead of returning undefined, so an action on an order that is no longer in the state
  // stops with a message and no dep is called without an order.
  function orderOf({ dataset }: HTMLElement): Engagement {
    const order = findEngagement(client.state, dataset.id)
    if (!order) throw new Error(t('error.UNKNOWN_ENGAGEMENT'))
    return order
  }

  /** The state of goods that are ordered from elsewhere, with the quantity if only some have arrived. */
  function arrivalText(order: Engagement, line: EngagementLine): string | false {
    const status = specialLineStatus(client.state, order, line)
    const { toOrder = 0, received = 0 } = line
    // Counts are shown only for a part delivery: 2 received of 5 adds "(2/5)", while 0 or 5 of 5
    // shows the status alone. Missing counts are taken as 0, which is never partial.
    const isPartial = received > 0 && received < toOrder
    return (
      !!status &&
      `${t(`orders.in.${status}`)}${isPartial ? ` (${formatNumber(received)}/${formatNumber(toOrder)})` : ''}`
    )
  }

  // Empty parts of a title or subtitle are filtered out before joining, so no separator is left
  // standing alone.
  const lineList = (order: Engagement): Markup =>
    html`<section>${order.note && notice(order.note, 'warn', { icon: 'chat' })}${listGroup(
      order.lines.map((line) => {
        const { quantity, name, variantName, modifiers = [], note, total } = line
        return listRow({
          title: html`${formatNumber(quantity)} × ${[name, variantName].filter(Boolean).join(' ')}`,
          subtitle: [...optionLabels(modifiers), note, arrivalText(order, line)].filter(Boolean).join(' · '),
          trailing: html`<span class="amount">${money(total)}</span>`,
        })
      }),
    )}</section>`

  /** Only a till can hand goods over, since it charges the rest. The office can't. */
  const isTill = () => client.canView('pos')

  // The status decides the main button. An order still to make offers to be marked as ready, with
  // pickup as a second choice on a till. Any other open order offers only the pickup, which a till
  // alone may do, so elsewhere the result is false.
  function nextSteps(order: Engagement, remaining: number): Content {
    const { id, status } = order
    const pickupLabel = t('orders.pickup')
    if (status === 'to_make') {
      return html`${isTill() && ghost(pickupLabel, 'order-pickup', { id })}${primary(
        t('orders.markReady'),
        'order-ready',
        id,
        {
          ...(deps.messages.canReach(order) && { icon: 'whatsapp' }),
          attrs: { title: t('orders.markReadyHelp') },
        },
      )}`
    }
    if (!isTill()) return false
    // With 250,000 left the button carries that amount; with 0 it carries the text for a paid
    // order.
    const dueText = remaining > 0 ? money(remaining) : t('orders.pickupPaid')
    return primary(labelWithAmount(pickupLabel, dueText), 'order-pickup', id)
  }

  // The tile for a payment needs both something left to pay and the right to settle, and the
  // receipt needs money already held. The voucher has no condition.
  function tiles({ id, kind }: Engagement, remaining: number, heldAmount: number): Markup {
    const deposit = t(kind === 'layaway' ? 'orders.instalment' : 'orders.takeDeposit')
    return html`<div class="action-tiles">${remaining > 0 && client.can('account.settle') && tile('cash', deposit, 'order-deposit', id)}${tile('print', t('orders.voucher'), 'order-voucher', id)}${
      heldAmount > 0 && tile('receipt', t('orders.depositReceipt'), 'order-receipt', id)
    }</div>`
  }

  function moreActions({ id, kind, status, dueAt }: Engagement, remaining: number): Markup {
    const row = (icon: IconName, title: string, action: string, className?: string) =>
      listRow({ title, leading: uiIcon(icon), action, id, className })
    // Compared as instants, not as text. At exactly dueAt the order is due; before that the sheet
    // doesn't offer to mark a no-show.
    const isDue = Date.parse(client.now()) >= Date.parse(dueAt)
    return listGroup([
      status === 'ready' && row('whatsapp', t('orders.waReady'), 'order-wa'),
      status !== 'to_make' && row('refunds', t('orders.markToMake'), 'order-unready'),
      kind === 'layaway' && remaining > 0 && row('whatsapp', t('orders.remind'), 'order-remind'),
      row('edit', t('orders.changeWhen'), 'order-change'),
      isTill() && row('cart', t('orders.changeGoods'), 'order-goods'),
      isDue && status !== 'no_show' && row('alert', t('orders.noShow'), 'order-noshow'),
      client.can('sale.refund') && row('close', t('orders.cancel'), 'order-cancel', 'danger'),
    ])
  }

  // Does nothing for an unknown id or a closed order, so a tap on an outdated row, or a reopening
  // after the order has gone, leaves no sheet open.
  function openSheet(id: string | undefined): void {
    const order = findEngagement(client.state, id)
    if (!order || isClosed(order)) return
    const { kind, dueAt, total, pickupBy } = order
    // Computed once and passed down, so the headline, tiles and buttons agree. A total of 400,000
    // with 150,000 held leaves 250,000; more held than the total leaves 0.
    const [remaining, heldAmount] = [leftToPay(client.state, order), engagementHeld(client.state, order.id)]
    const when = html`${kind !== 'order' && `${t(`orders.kind.${kind}`)} · `}${formatDate(dueAt, DUE_FORMAT)} ·&nbsp;${orderStatusLine(order, client.now())}`
    const paid = t('orders.sheetHeld', { paid: money(heldAmount), total: money(total) })
    const figure = headlineAmount({
      label: when,
      amount: html`<span data-order-left="${remaining}">${money(remaining)}</span>`,
      notes: [
        html`<span data-order-held="${heldAmount}">${paid}</span>`,
        pickupBy?.name && t('order.doc.pickupBy', { name: pickupBy.name }),
      ],
    })
    const side = html`${figure}${tiles(order, remaining, heldAmount)}${moreActions(order, remaining)}`
    const content = { side, next: nextSteps(order, remaining), main: lineList(order), className: 'main-first' }
    showMoneySheet(client, `${order.customerName} · ${displayNumber(order)}`, { name: 'order-sheet', ...content })
  }

  // The order of steps matters: the old sheet goes, the page is rendered from the changed state,
  // and then the sheet is built anew over it.
  function reopen(id: string): void {
    client.closeModal()
    client.render()
    openSheet(id)
  }

  // Makes the handler for one status. It reopens the sheet only after the command has resolved; if
  // the command rejects, the open sheet stays and the error goes to the caller.
  const statusAction = (status: OpenStatus) => async (element: HTMLElement) => {
    const id = element.dataset.id ?? ''
    await client.command('engagement.status', { id, status })
    reopen(id)
  }

  // The keys must equal the action names given to the buttons, tiles and rows above.
  const actions: ActionTable = {
    'order-open': ({ dataset }) => openSheet(dataset.id),
    'order-ready': async (element) => {
      // orderOf runs only after this resolves, so sendReady gets the order from the state of that
      // moment. If this rejects, no message is sent.
      await withinTap(statusAction('ready')(element))
      deps.messages.sendReady(orderOf(element))
    },
    'order-unready': statusAction('to_make'),
    'order-noshow': statusAction('no_show'),
    'order-wa': (element) => deps.messages.sendReady(orderOf(element)),
    'order-remind': (element) => deps.messages.sendReminder(orderOf(element)),
    'order-change': (element) => deps.changeOrder(orderOf(element)),
    'order-goods': (element) => deps.changeGoods(orderOf(element)),
    'order-pickup': (element) => deps.pickup(orderOf(element)),
    'order-deposit': (element) => deps.takeDeposit(orderOf(element)),
    'order-cancel': (element) => deps.openCancelSheet(orderOf(element)),
    'order-voucher': (element) => deps.showPaper(orderOf(element), 'voucher'),
    'order-receipt': (element) => deps.showPaper(orderOf(element), 'deposit'),
  }
  return { openSheet, orderOf, actions }
}
