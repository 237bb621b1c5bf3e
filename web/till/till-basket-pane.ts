/*
 * Builds the markup of the basket pane from the page, the state and the priced sale. renderBasket
 * is the entry: it prices the basket once with safeSale and hands that sale, the amount already
 * paid and the item count to the functions for the lines, summary and bar. Between renders the
 * pane remembers whether the summary is open and which lines it drew last. Its buttons carry
 * action names and ids; toggle-summary is the one action handled here.
 */
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { menuPartLabel } from '../../shared/documents/sale-body.ts'
import { restaurantOn } from '../../shared/plugins/restaurant/floor.ts'
import { lineSubtotal } from '../../shared/receipts/charges.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { lacksPrice } from '../../shared/sale/open-price.ts'
import type { BasketLine, SaleLine } from '../../shared/sale/rows.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { engagementHeld } from '../../shared/value/orders.ts'
import { isPickup, pickupOrderId } from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { formatNumber } from '../i18n.ts'
import { attributes, type Content, classes, factLine, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { initialsTile, stockMark, tileTint } from '../ui/item-tile.ts'
import { dataAttr, ghost, iconButton, primary, stepper, summaryRow, textButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { closedTicketText, ticketPaidLine } from '../ui/order-state.ts'
import { empty, notice, tag } from '../ui/states.ts'
import type { Basket } from './basket.ts'
import type { TillSale } from './basket-pricing.ts'
import { takesOrders } from './ordering.ts'
import type { TileGrid } from './tile-grid.ts'

/** The basket beside the tiles, with its lines, total and payment button. */

export type PaneClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'can' | 'hidden' | 'render'>

/**
 * Lists just the members of the basket and the tile grid that the pane uses, so a caller can pass
 * smaller objects. The callbacks bring in content whose origin the pane doesn't need to know.
 */
export interface PaneDeps {
  basket: Pick<
    Basket,
    'safeSale' | 'chargeList' | 'basketItem' | 'optionName' | 'stockMinus' | 'reservedInLine' | 'lineName'
  >
  tiles: Pick<TileGrid, 'tileStyle' | 'lineBadge'>
  orderTypeControl(): Content
  /** Content that plugins add to a line. */
  aboutLine(index: number): Content
  /** Offers a cheaper set menu. */
  menuChip(): Content
}

/** The amount left after guests have paid shares. */
const amountDue = (sale: TillSale, paid: number): number => Math.max(0, amountToCollect(sale) - paid)

export function createBasketPane(client: PaneClient, deps: PaneDeps) {
  const { t, page, money } = client
  const { basket, tiles } = deps
  /** True while a phone shows the rows above the total. */
  let summaryOpen = false

  function stockText(line: BasketLine): string {
    // A shortage comes before the note about quantities from orders, so a line shows at most one
    // of the two.
    if (basket.stockMinus(line)) return t('till.stockMinus')
    const count = basket.reservedInLine(line)
    return count > 0 ? t('till.fromOrders', { count: formatNumber(count) }) : ''
  }

  function lineDetail(line: BasketLine, priced: SaleLine | undefined): Content {
    const item = basket.basketItem(line.itemId)
    // Left out for a quantity of 1 and for a line that still lacks its price. Without a priced
    // line the catalogue price is used, and 0 if the item is missing too. The no-break spaces keep
    // quantity and price together.
    const quantity =
      line.quantity !== 1 &&
      !lacksPrice(item, line) &&
      `${formatNumber(line.quantity)}\u00a0×\u00a0${money(priced?.unitPrice ?? item?.price ?? 0)}`
    // The line's discount includes its promotion, which is taken off here: a discount of 5 with a
    // promotion of 2 shows as 3.
    const discount = priced ? priced.discount - (priced.promotion ?? 0) : 0
    const texts = [
      findById(item?.variants, line.variantId)?.name,
      findById(item?.units, line.unitId)?.name,
      ...(line.modifierIds ?? []).map((id) => basket.optionName(item, id)),
      // Includes sizes, as on the receipt.
      ...(priced?.menu?.parts ?? []).map((part) => menuPartLabel(part, line)),
      priced?.negotiated && t('price.nego'),
      quantity,
      discount > 0 && !priced?.redeem && `${t('pos.lineDiscount')} −\u00a0${money(discount)}`,
    ]
    const badge = priced && tiles.lineBadge(priced)
    const note = line.note && html`<span class="line-note">${line.note}</span>`
    // Parts that don't apply are false, undefined or empty, and the filter removes them so that no
    // separator stands without text.
    return html`${factLine(texts.filter(Boolean).join(' · '))} ${note}${badge} ${stockMark(stockText(line))}`
  }

  /**
   * Lets the style sheet reserve the amount's width, so that long names wrap around it. All digits are as wide as a 0.
   */
  const amountWidth = (sum: string) => attributes({ 'data-sum': sum.replaceAll(/\d/g, '0') })

  /** A balance or gift card always has quantity 1 and its own price. */
  function valueLine(line: BasketLine, index: number, item: Item): Markup {
    const style = tiles.tileStyle(item)
    // The price on the line comes before the one in the catalogue, because it can differ from sale
    // to sale.
    const sum = money(line.price ?? item.price)
    return live(
      'li',
      { class: 'basket-line is-value', 'data-line': index },
      html`<span class="line-content" ${amountWidth(sum)}>${item.name}</span>`,
      html`<span class="line-picture" style="${tileTint(item, style.category)}">${item.emoji || initialsTile(item, style)}</span>`,
      html`<span class="line-total amount">${sum}</span>`,
      html`<span class="line-detail">${t(`prepaid.type.${item.value?.type ?? 'stored'}`)}</span>`,
      iconButton('trash', t('till.removeLine'), 'remove-line', { id: index }),
    )
  }

  function basketLine(line: BasketLine, index: number, priced: SaleLine | undefined): Markup {
    const item = basket.basketItem(line.itemId)
    // Value items branch off before the stepper is built: their line offers removal instead of a
    // change of quantity.
    if (item?.kind === 'value') return valueLine(line, index, item)
    const name = basket.lineName(line)
    // The item can be missing from the catalogue while its line is still in the basket. This
    // substitute has enough for the tile's colour and initials, so the line can still be drawn and
    // removed.
    const shownItem = item ?? { id: line.itemId, name, price: 0 }
    const style = tiles.tileStyle(shownItem)
    const quantity = formatNumber(line.quantity)
    const edit = dataAttr('edit-line', index)
    // A line without its price shows a text instead of an amount. If the sale has no line at this
    // index, the sum is 0.
    const sum = lacksPrice(item, line) ? t('pos.freePrice') : money(priced ? lineSubtotal(priced) : 0)
    return live(
      'li',
      { class: 'basket-line', 'data-line': index },
      html`<button type="button" class="line-content" ${amountWidth(sum)} ${edit}>${name}${line.quantity !== 1 && html`<span class="line-quantity"> × ${quantity}</span>`}</button>`,
      html`<button type="button" class="line-picture" style="${tileTint(shownItem, style.category)}" ${edit}><span class="visually-hidden">${name}</span><span aria-hidden="true">${item?.emoji || initialsTile(shownItem, style)}</span></button>`,
      html`<span class="line-total amount">${sum}</span>`,
      html`<span class="line-detail">${lineDetail(line, priced)}</span>`,
      stepper({
        value: quantity,
        id: index,
        less: { action: 'decrease', label: t('pos.decrease') },
        more: { action: 'increase', label: t('pos.increase') },
      }),
      html`${deps.aboutLine(index)}`,
    )
  }

  // Stands in basket order: the position in this array is the line's index.
  let drawnLines: ReadonlyArray<{ line: BasketLine; goods: number; markup: Markup }> = []

  /** While only the basket is redrawn after a tap, unchanged lines are reused. */
  function basketLines(sale: TillSale): readonly Markup[] {
    // Other renders draw all lines anew, because the markup also depends on things that the
    // comparison below doesn't look at, such as the item's name or the language.
    const before = page.isTapRender ? drawnLines : []
    drawnLines = page.basket.map((line, index) => {
      // Basket and sale are matched by index, so the sale's lines must keep the order of the
      // basket.
      const [drawn, priced] = [before[index], sale.lines[index]]
      const goods = priced ? lineSubtotal(priced) : 0
      // Lines are compared by identity, so a change that leaves the subtotal alone, such as a new
      // note, needs a new line object to show up. The markup contains the index, and comparing by
      // position keeps it right: if the first of three lines is removed, the second is now
      // compared with the old first one, differs, and is drawn again with index 0.
      if (drawn?.line === line && drawn.goods === goods) return drawn
      return { line, goods, markup: basketLine(line, index, priced) }
    })
    return drawnLines.map(({ markup }) => markup)
  }

  /** Empty if the ticket has no name. */
  const ticketName = (): string => findById(client.state.tickets, page.currentTicket)?.name || page.pendingTicketName

  function head(count: number): Markup {
    const newName = t(page.ordering ? 'orders.button' : 'pos.newSale')
    const knownName = ticketName()
    // A ticket that is saved but has no name gets a general label. The label for a new sale or
    // order appears if there is neither a name nor a ticket.
    const name = knownName || (page.currentTicket ? t('pos.savedTicket') : newName)
    // A pending name is enough here, even before there is a ticket id. While ordering, the button
    // for leaving the ticket stays away, as orderNotice has its own way out.
    const isSavedTicket = !page.ordering && (knownName || page.currentTicket)
    const title = html`<div class="basket-title"><h2>${t('pos.currentTicket')}</h2><p><b>${name}</b>&nbsp;· ${t('common.items', { count: formatNumber(count) }).replaceAll(' ', '\u00a0')}</p></div>`
    return live(
      'div',
      { class: classes('basket-head', isSavedTicket && 'is-named') },
      iconButton('back', t('pos.basketClose'), 'collapse-basket', { className: 'basket-back' }),
      title,
      live(
        'div',
        { class: 'basket-tools' },
        isSavedTicket &&
          iconButton('close', t('ticket.leave', { name }), 'leave-ticket', { className: 'basket-leave' }),
        iconButton('percent', t('pos.discount'), 'ticket-discount'),
        iconButton('trash', t('pos.clear'), 'clear-basket', { disabled: !page.basket.length }),
        iconButton('more-vert', t('pos.ticketOptions'), 'basket-options'),
      ),
    )
  }

  /** The buttons for customer and order type. */
  function context(): Markup {
    const customer = findById(client.state.customers, page.customerId)
    // Third-party servers send phones no customers, also not those of tables.
    const isSet = page.customerId !== ''
    // If an id is set but its customer isn't in the state, the button shows the general word and
    // still counts as set, so the choice isn't mistaken for an empty one.
    const name = customer?.name ?? t(isSet ? 'common.customer' : 'pos.addCustomer')
    const button = html`<button type="button" class="context-button${isSet && ' set'}" ${dataAttr('choose-customer')}>${uiIcon(isSet ? 'person' : 'person-add')}<span>${name}</span></button>`
    return html`<div class="basket-context">${button}${deps.orderTypeControl()}</div>`
  }

  /** Warns that somebody else closed the order, before it is paid twice. */
  function closedOrderNotice(): Markup | false {
    const { currentTicket, pendingTicketName: name } = page
    const order = pickupOrderId(page) ?? page.ordering?.id
    // An order counts as closed once its id is no longer among the engagements. A new order has no
    // id yet and passes on to the ticket check.
    if (order && !findById(client.state.engagements, order)) return notice(t('error.ENGAGEMENT_CLOSED'), 'warn')
    // No notice without a ticket, or while the ticket is still in the state.
    if (!currentTicket || findById(client.state.tickets, currentTicket)) return false
    return notice(`${closedTicketText(client.state, currentTicket, name)} ${t('ticket.orderedSince')}`, 'warn')
  }

  /** Explains that this is an order and not a sale, with a way back. */
  function orderNotice(): Markup | false {
    // Comes first, so a pickup gets its own text and no button for leaving, even if the page is
    // ordering as well.
    if (isPickup(page)) return notice(t('orders.paidAtOnce'), 'info', { icon: 'orders' })
    if (!page.ordering) return false
    // The id tells an existing order that is being changed from a new one. Both buttons trigger
    // the same action; only the wording differs.
    const actions = textButton(t(page.ordering.id ? 'common.cancel' : 'orders.sellNow'), 'order-leave')
    return notice(t(page.ordering.id ? 'orders.changing' : 'orders.forLater'), 'info', { icon: 'orders', actions })
  }

  function summary(sale: TillSale, paid: number): Markup {
    // Charges of 0 would add rows that explain nothing, and would count as details below.
    const charges = basket.chargeList(sale).filter((row) => row.amount !== 0)
    // Without a discount or charges, the subtotal row and the toggle are both left out.
    const hasDetails = sale.discount !== 0 || charges.length > 0
    const value = !!sale.valueTotal && summaryRow(t('prepaid.basketValue'), money(sale.valueTotal))
    const discountText = `− ${money(sale.discount)}`
    const discountRow = html`<button type="button" class="summary-row" ${dataAttr('ticket-discount')}><span>${t('pos.discount')}</span><span class="amount">${discountText}</span></button>`
    // The sale's error alone isn't enough: the notice blames the discount, so it needs one on the
    // basket, and lines to which it applies.
    const isTooLarge = sale.error !== undefined && sale.lines.length > 0 && page.basketDiscount !== 0
    const tooLarge =
      isTooLarge &&
      notice(t('error.DISCOUNT_EXCEEDS_AMOUNT'), 'warn', { actions: textButton(t('pos.discount'), 'ticket-discount') })
    const open = summaryOpen
    const toggle =
      hasDetails &&
      html`<button type="button" class="summary-toggle" ${dataAttr('toggle-summary')} aria-expanded="${String(open)}">${t('pos.summaryDetails')} ${open ? '▴' : '▾'}</button>`
    // The rows above the total are in the markup whether the summary is open or not. The open
    // class leaves it to the style sheet to show or hide them.
    return live(
      'div',
      { class: classes('basket-summary', open && 'open') },
      hasDetails && summaryRow(t('common.subtotal'), money(sale.subtotal)),
      sale.discount !== 0 && discountRow,
      tooLarge,
      charges.map((row) => summaryRow(row.label, money(row.amount), `is-${row.kind}`)),
      value,
      html`<div class="summary-row total"><span>${t('common.total')}${toggle}</span><span class="amount">${money(amountToCollect(sale))}</span></div>`,
      ticketPaidLine({ paid, due: amountDue(sale, paid) }, client),
      sale.pricesInclude === 'all' &&
        !sale.taxExclusive &&
        html`<div class="summary-note">${tag(t('charges.pricesIncluded'))}</div>`,
    )
  }

  /** For members who can't take payments, such as waiters, the main action is saving, and then the next table. */
  function mainButton(sale: TillSale, paid: number, sells: boolean): Markup {
    const disabled = !page.basket.length
    const className = 'charge'
    // With an empty basket there is nothing to save, so members who can't sell get the way to the
    // floor instead of a disabled button. This must come before the cases below, which all return
    // a button.
    if (!sells && disabled && restaurantOn(client.state, page.activeStore)) {
      return primary(html`<span>${t('nav.floor')}</span>${uiIcon('chevron')}`, 'navigate', 'floor', { className })
    }
    const label = (text: string, amount: number) =>
      html`<span>${text}</span><span class="amount">${money(amount)}</span>`
    // Checked before the right to sell, so that a seller who is taking an order creates it here
    // instead of charging. The label shows the full total, not the amount still due.
    if (page.ordering)
      return primary(label(t('orders.button'), sale.total), 'order-create', '', { className, disabled })
    // Shows what is left to pay: with 50 to collect and 20 already paid by guests, the button says
    // 30. If more has been paid than is due, it says 0.
    if (sells) return primary(label(t('pos.charge'), amountDue(sale, paid)), 'checkout', '', { className, disabled })
    return primary(label(t('common.save'), sale.total), 'save-ticket', '', { className, disabled })
  }

  function bar(sale: TillSale, paid: number, count: number): Markup {
    const disabled = !page.basket.length
    // A pickup is paid at once, so saving and ordering are disabled for it even with lines in the
    // basket.
    const saveOptions = { disabled: disabled || isPickup(page) }
    const sellsNow = !page.ordering
    // Decides about two buttons: those who can sell get a separate save button here, while for the
    // others the main button already saves.
    const sells = client.can('sale.complete')
    const toggle = {
      type: 'button',
      class: 'ghost basket-toggle',
      'data-action': 'expand-basket',
      'aria-label': t('pos.basketPrefix', { count: formatNumber(count) }),
      title: t('pos.basketOpen'),
    }
    return live(
      'div',
      { class: 'basket-bar' },
      ticketName() && html`<b class="bar-place">${ticketName()}</b>`,
      live('button', toggle, uiIcon('cart'), count > 0 && html`<b class="badge-count">${formatNumber(count)}</b>`),
      sells &&
        sellsNow &&
        client.can('ticket.save') &&
        ghost(t('common.save'), 'save-ticket', { ...saveOptions, attrs: { title: t('pos.hold') } }),
      sellsNow &&
        takesOrders(client) &&
        ghost(t('orders.button'), 'order-create', { ...saveOptions, attrs: { title: t('orders.create') } }),
      mainButton(sale, paid, sells),
      // Announced to screen readers, because phones hide the total.
      live(
        'div',
        { class: 'visually-hidden', role: 'status' },
        html`<span>${t('common.total')} ${money(amountToCollect(sale))}</span>`,
      ),
    )
  }

  function menuOffer(): Markup | false {
    const offer = deps.menuChip()
    // Turns missing or empty content into false, so that no empty row is added. The offer is a
    // list item because renderBasket puts it at the end of the lines, which also means that an
    // empty basket shows none.
    return !!offer && html`<li class="basket-offer">${offer}</li>`
  }

  function renderBasket(): Markup {
    const lines = page.basket
    const sale = basket.safeSale()
    // Quantities can be fractions, and adding them leaves binary remainders: 0.1 + 0.2 gives
    // 0.30000000000000004, which would otherwise reach the title and the badge.
    const count = roundQuantity(lines.reduce((total, line) => total + line.quantity, 0))
    const order = pickupOrderId(page)
    // For a pickup, the money held for its order counts as paid; otherwise it is what was paid on
    // the current ticket. Summary and bar get the same figure, so the amounts due in both agree.
    const paid = order ? engagementHeld(client.state, order) : ticketPaid(client.state, page.currentTicket)
    const classNames = classes('basket', page.basketExpanded && 'expanded', !lines.length && 'is-empty')
    const content = lines.length
      ? live('ul', { class: 'basket-lines' }, basketLines(sale), menuOffer())
      : empty(t('pos.readyTitle'), t('pos.readyHint'), { icon: 'cart' })
    const attrs = { class: classNames, 'aria-label': t('pos.currentTicket') }
    return live(
      'section',
      attrs,
      head(count),
      context(),
      closedOrderNotice(),
      orderNotice(),
      content,
      summary(sale, paid),
      bar(sale, paid, count),
    )
  }

  const actions: ActionTable = {
    'toggle-summary': () => {
      summaryOpen = !summaryOpen
      // The flag is kept in this closure and not on the page, so the change needs a render to
      // become visible.
      client.render()
    },
  }
  return { renderBasket, actions }
}
