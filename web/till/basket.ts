import { findItemOption, itemModifierGroups } from '../../shared/catalogue/modifiers.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { orderNumber } from '../../shared/documents/order-block.ts'
import { lineHeld } from '../../shared/plugins/production/line-data.ts'
import { restaurantOn } from '../../shared/plugins/restaurant/floor.ts'
import { isFirm, isLimitReached, type SellingLimit } from '../../shared/sale/limits.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item, Variant } from '../../shared/schemas/items.ts'
import { isPickup, orderAhead, type PickupLine, pickupOrderId, scrollToLine, spliceLines } from '../client/basket.ts'
import type { ActionTable, Client, NoticeOptions } from '../client/client.ts'
import { currencySymbol } from '../ui/money-field.ts'
import { createBasketPricing, type PricingClient, type PricingDeps } from './basket-pricing.ts'
import { findByCode } from './codes.ts'
import { assertKept, takesOrders, wishOf } from './ordering.ts'
import { createStockLimits } from './stock-limits.ts'
import { createVariantPicker } from './variant-picker.ts'

/** The basket being rung up: what a tap on an item does to it, and what it costs. */

type BasketClient = PricingClient &
  Pick<Client, 'money' | 'toast' | 'render' | 'showModal' | 'closeModal' | 'can' | 'hidden' | 'uid'>

export interface BasketDeps extends PricingDeps {
  /** Opens the line editor; without an index for a new line of the item. */
  editLine(index: number | null, itemId?: string, preset?: Partial<BasketLine>): unknown
  /** True when a limit that a manager may pass over stops the till; `retry` runs once they agree. */
  availabilityCheck(retry: () => unknown): boolean
  /** Sells a balance, a pass or a gift card, which is asked for first. */
  sellValue(item: Item): unknown
  /** Saves the basket on the device, shortly after. */
  scheduleCart(): void
  resetBasket(): void
  /** How much has come for the order at hand, whose sale is yet to be made. */
  moneyHere(): number
  /** Dishes that the kitchen got and this basket no longer holds. */
  pendingVoids(): ReadonlyArray<{ itemId: string }>
  checkout(): void
}

interface AddOptions {
  variantId?: string | null
  /** A manager let a paused item pass. */
  passed?: boolean
  /** Whoever scans looks at the goods: what stops them is said as an error. */
  scanned?: boolean
}

const isValue = (item: Item | undefined) => item?.kind === 'value'

export function createBasketController(client: BasketClient, deps: BasketDeps) {
  const { t, page, toast } = client
  const pricing = createBasketPricing(client, deps)
  const { catalogState, freezeCatalog } = pricing

  const basketItem = (id: string): Item | undefined => rowById(catalogState().items, id)
  const optionGroups = (item: Item) => itemModifierGroups(catalogState(), item)
  const limits = createStockLimits(client, { basketItem, catalogState })
  const picker = createVariantPicker(client, limits.variantRows)

  const optionName = (item: Item | undefined, optionId: string): string =>
    (item && findItemOption(catalogState(), item, optionId)?.option.name) ?? ''

  // ---------- adding ----------

  /** The item that a manager let pass, until it lies in this basket: choosing its size or options asks for no second PIN. */
  let letPass: { itemId: string; basket: readonly BasketLine[] } | null = null

  /** True while a manager has to agree; `go` runs once they did. */
  function waitsForManager(item: Item, go: () => unknown): boolean {
    if (letPass?.itemId === item.id && letPass.basket === page.basket) return false
    return deps.availabilityCheck(() => {
      letPass = { itemId: item.id, basket: page.basket }
      go()
    })
  }

  /** True when a limit stops what was tapped: it says why, or waits for a manager. */
  function stopped(item: Item, limit: SellingLimit | undefined, again: () => unknown, error = false): boolean {
    if (!limit) return false
    if (!isFirm(limit)) return waitsForManager(item, again)
    toast(limits.limitText(item, limit), { error, ...(limit.reason === 'stock' && orderInstead(again)) })
    return true
  }

  /** At a table, lines already sent to the kitchen stay as they are: a new one is added beside them. */
  function sentLines(): ReadonlySet<string | undefined> {
    const atTable = page.currentTicket && restaurantOn(client.state, page.activeStore)
    return new Set(atTable ? page.ticketLines?.map((line) => line.id) : [])
  }

  function plainLine(itemId: string, variantId: string | null): BasketLine | undefined {
    const sent = sentLines()
    return page.basket.find(
      (line) =>
        line.itemId === itemId &&
        (line.variantId ?? null) === variantId &&
        !line.modifierIds?.length &&
        !line.discount &&
        !line.note &&
        line.negotiatedPrice === undefined &&
        !line.engagementLineId &&
        !line.unitId &&
        !line.redeem &&
        !lineHeld(line) &&
        !(line.id && sent.has(line.id)),
    )
  }

  /** Puts lines in the place of others. Where they have no price, or change what an order promised, all stays as it was. */
  function replace(place: number, count: number, ...lines: BasketLine[]): void {
    const before = spliceLines(page, place, count, ...lines)
    const goBack = () => spliceLines(page, place, lines.length, ...before)
    try {
      assertKept(client)
    } catch (refused) {
      goBack()
      throw refused
    }
    const refused = pricing.unpriced()
    if (!refused) return
    goBack()
    if (!pricing.unpriced()) throw refused
    spliceLines(page, place, count, ...lines)
  }

  /** More of an ordered dish is a line of its own, since the ordered quantity keeps its price. */
  function moreOf(line: BasketLine, index: number | null): boolean {
    const before = index === null ? undefined : page.basket[index]
    const isDish = (other: BasketLine) => wishOf(other) === wishOf(line)
    const quantity = roundQuantity(line.quantity - (before?.quantity ?? 0))
    if (!before?.engagementLineId || quantity <= 0 || !isDish(before)) return false
    const { engagementLineId: _ordered, pickupEngagementId: _order, ...more } = line as PickupLine
    const beside = page.basket.findIndex((other) => !other.engagementLineId && isDish(other))
    const known = page.basket[beside]
    if (known) putLine({ ...known, quantity: roundQuantity(known.quantity + quantity) }, beside)
    else putLine({ ...more, id: client.uid(), quantity }, null)
    return true
  }

  /** Puts a line in its place, a new one at the end. */
  function putLine(line: BasketLine, index: number | null): void {
    if (moreOf(line, index)) return
    const { basket } = page
    // Value that is sold stays last: the lines of goods are priced by their place.
    const value = basket.findIndex((each) => isValue(basketItem(each.itemId)))
    const place = index ?? (value < 0 || isValue(basketItem(line.itemId)) ? basket.length : value)
    replace(place, index === null ? 0 : 1, line)
    scrollToLine(page, place)
    letPass = null
  }

  /** What the shop lacks today may be ordered for another day. */
  function orderInstead(add: () => unknown): NoticeOptions {
    const run = () => {
      orderAhead(page)
      add()
    }
    return takesOrders(client) && !isPickup(page) ? { action: { label: t('orders.button'), run } } : {}
  }

  function addUnit(item: Item, variant: Variant | null): void {
    const variantId = variant?.id ?? null
    const line = plainLine(item.id, variantId)
    const added = { id: client.uid(), itemId: item.id, quantity: 1, modifierIds: [], ...(variantId && { variantId }) }
    if (line) putLine({ ...line, quantity: roundQuantity(line.quantity + 1) }, page.basket.indexOf(line))
    else putLine(added, null)
    client.render()
  }

  function addItem(itemId: string, options: AddOptions = {}): void {
    const known = basketItem(itemId)
    if (known && isValue(known)) {
      deps.sellValue(known)
      return
    }
    const { variantId = null, passed = false } = options
    if (known) {
      if (passed) letPass = { itemId, basket: page.basket }
      const around = limits.limitsBeside().offer(known, variantId)
      const limit = around.find(isLimitReached)
      if (stopped(known, limit, () => addItem(itemId, options), options.scanned)) return
      if (around.some(({ reason }) => reason === 'ingredient')) toast(t('avail.ingredientWarn', { item: known.name }))
    }

    freezeCatalog()
    const item = basketItem(itemId)
    if (!item) return
    const variant = findById(item.variants, variantId) ?? null
    const undecided = !!item.variants?.length && !variant
    const needsEditor = optionGroups(item).length > 0 || !!item.soldByWeight || !!item.variablePrice
    if (undecided && !needsEditor && !item.menu) picker.pickVariant(item)
    else if (undecided || needsEditor || item.menu) {
      deps.editLine(null, itemId, variant ? { variantId: variant.id } : {})
    } else addUnit(item, variant)
  }

  /** Adds what a barcode or SKU names; false when nothing has that code. */
  function addByCode(code: string): boolean {
    const found = findByCode(code, page.basketCatalog?.items ?? client.state.items)
    if (found) addItem(found.item.id, { variantId: found.variantId, scanned: true })
    return found !== null
  }

  // ---------- changing and removing ----------

  /** @public */
  function undoToast(message: string, undo: () => unknown): void {
    toast(message, { action: { label: t('till.undo'), run: undo } })
  }

  const lineName = (line: BasketLine & { name?: string }): string =>
    basketItem(line.itemId)?.name ?? line.name ?? t('common.item')

  function changed(): void {
    client.render()
    deps.scheduleCart()
  }

  /** Refuses to change a line of an order that is picked up: it is handed over whole. */
  function assertNotOrdered(line: BasketLine): void {
    if (line.engagementLineId && !page.ordering) throw new Error(t('error.ENGAGEMENT_LINES_LOCKED'))
  }

  function removeLine(index: number): void {
    const { basket } = page
    const line = basket[index]
    if (!line) return
    assertNotOrdered(line)
    if (basket.length === 1 && holdsMoney()) return
    const name = lineName(line)
    replace(index, 1)
    changed()
    const isCooked = deps.pendingVoids().some(({ itemId }) => itemId === line.itemId)
    undoToast(t(isCooked ? 'till.cookedRemoved' : 'till.lineRemoved', { name }), () => {
      // Paid, parked or cleared since: the line must not come back in the next customer's basket.
      if (page.basket !== basket || basket.includes(line)) return
      const place = Math.min(index, basket.length)
      spliceLines(page, place, 0, line)
      scrollToLine(page, place)
      changed()
    })
  }

  function increase(index: number): void {
    const line = page.basket[index]
    if (!line) return
    const more = { ...line, quantity: roundQuantity(line.quantity + 1) }
    const item = basketItem(line.itemId)
    if (item && stopped(item, limits.limitOn(more, index), () => increase(page.basket.indexOf(line)))) return
    // This refuses more of a dish that was switched off since: the table only keeps what it has.
    putLine(more, index)
    client.render()
  }

  function decrease(index: number): void {
    const line = page.basket[index]
    if (!line) return
    assertNotOrdered(line)
    const quantity = roundQuantity(line.quantity - 1)
    if (quantity <= 0 && page.basket.length === 1 && holdsMoney()) return
    if (quantity > 0) putLine({ ...line, quantity }, index)
    else replace(index, 1)
    client.render()
  }

  /** Before an order is cleared, its guest gets back the money that came for it. True where there is some. */
  function holdsMoney(): boolean {
    // A table that was saved keeps its order, and the money with it.
    const amount = page.currentTicket ? 0 : deps.moneyHere()
    if (!amount) return false
    const text = t('action.clearPaid', { amount: client.money(amount) })
    client.showModal(t('checkout.leavePaid'), text, deps.checkout, { kind: 'dialog', submit: t('action.toPayment') })
    return true
  }

  function confirmClear(): void {
    if (holdsMoney()) return
    const clear = () => {
      deps.resetBasket()
      client.closeModal()
      client.render()
    }
    const order = pickupOrderId(page) ?? page.ordering?.id
    if (page.currentTicket || order) {
      // The dishes stay on the table, or ordered: only this till lets go of them.
      const saved = page.pendingTicketName || t('common.openTicket')
      const name = order ? `${t('orders.button')} #${orderNumber(order)}` : saved
      const submit = t('ticket.leave', { name })
      client.showModal(submit, t('ticket.left', { name }), clear, { kind: 'dialog', submit })
      return
    }
    const text = t('action.clearBody', { count: page.basket.length })
    client.showModal(t('action.clearTitle'), text, clear, {
      kind: 'dialog',
      danger: true,
      submit: t('action.clearSubmit'),
    })
  }

  const canPrice = (): boolean => client.can('price.override')

  const idOf = (element: HTMLElement) => element.dataset.id ?? ''
  const indexOf = (element: HTMLElement) => Number(idOf(element))

  const actions: ActionTable = {
    'add-item': (element) => addItem(idOf(element)),
    'pick-variant': (element) => {
      client.closeModal()
      addItem(element.dataset.item ?? '', { variantId: idOf(element) })
    },
    'variant-details': (element) => {
      client.closeModal()
      deps.editLine(null, idOf(element))
    },
    'edit-line': (element) => deps.editLine(indexOf(element)),
    'remove-line': (element) => {
      client.closeModal()
      removeLine(indexOf(element))
    },
    increase: (element) => increase(indexOf(element)),
    decrease: (element) => decrease(indexOf(element)),
    'clear-basket': confirmClear,
  }

  return {
    ...pricing,
    ...limits,
    refuseStock: (item: Item, variantId?: string | null) =>
      limits.refuseStock(item, variantId, orderInstead(client.render)),
    ...picker,
    basketItem,
    optionGroups,
    optionName,
    lineName,
    putLine,
    waitsForManager,
    addItem,
    addByCode,
    removeLine,
    undoToast,
    canPrice,
    currencySymbol,
    actions,
  }
}

export type Basket = ReturnType<typeof createBasketController>
