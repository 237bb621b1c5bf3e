import { findItemOption, itemModifierGroups, optionLabels } from '../../shared/catalogue/modifiers.ts'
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
import { assertPaidLinesKept, lineContentKey, takesOrders } from './ordering.ts'
import { createStockLimits } from './stock-limits.ts'
import { createVariantPicker } from './variant-picker.ts'

/** Adds, changes and removes the lines of the basket. */

type BasketClient = PricingClient &
  Pick<Client, 'money' | 'toast' | 'render' | 'showModal' | 'closeModal' | 'can' | 'hidden' | 'uid'>

export interface BasketDeps extends PricingDeps {
  /** Without an index, the editor adds a new line. */
  editLine(index: number | null, itemId?: string, preset?: Partial<BasketLine>): unknown
  /** Asks a manager to approve. Returns true if the tap has to wait for that. `retry` runs once they do. */
  askManager(retry: () => unknown): boolean
  /** Opens the sheet for a balance, a pass or a gift card. */
  sellValue(item: Item): unknown
  /** Saves the basket on the device after a short delay. */
  scheduleCart(): void
  resetBasket(): void
  /** Money already received for the basket, whose sale isn't booked yet. */
  unbookedMoney(): number
  /** Dishes that the kitchen received and that were removed from the basket. */
  pendingVoids(): ReadonlyArray<{ itemId: string }>
  checkout(): void
}

interface AddOptions {
  variantId?: string | null
  /** A manager approved a paused item. */
  passed?: boolean
  /** Limits are shown as errors, since a scanning user doesn't look at the screen. */
  scanned?: boolean
}

const isValueItem = (item: Item | undefined) => item?.kind === 'value'

export function createBasketController(client: BasketClient, deps: BasketDeps) {
  const { t, page, toast } = client
  const pricing = createBasketPricing(client, deps)
  const { catalogState, freezeCatalog } = pricing

  /** Finds an item in the basket's catalogue, whether or not the basket contains it. */
  const basketItem = (itemId: string): Item | undefined => rowById(catalogState().items, itemId)
  const optionGroups = (item: Item) => itemModifierGroups(catalogState(), item)
  const limits = createStockLimits(client, { basketItem, catalogState })
  const picker = createVariantPicker(client, limits.variantRows)

  /** With its group if the item has another option of this name, as for "Ice: Less" and "Sugar: Less". */
  function optionName(item: Item | undefined, optionId: string): string {
    const match = item && findItemOption(catalogState(), item, optionId)
    if (!match) return ''
    const { name } = match.option
    const namesakes = optionGroups(item).flatMap(({ options }) => options.filter((option) => option.name === name))
    return optionLabels([{ name, ...(namesakes.length > 1 && { groupName: match.group.name }) }]).join()
  }

  // ---------- adding ----------

  /** The approved item, until it is in this basket: choosing its size or options needs no second PIN. */
  let approved: { itemId: string; basket: readonly BasketLine[] } | null = null

  /**
   * Asks a manager to approve, unless they just did for this item. Returns true if it asked. `retry` runs once they do.
   */
  function askManagerOnce(item: Item, retry: () => unknown): boolean {
    if (approved?.itemId === item.id && approved.basket === page.basket) return false
    return deps.askManager(() => {
      approved = { itemId: item.id, basket: page.basket }
      retry()
    })
  }

  /** Shows the limit, or asks a manager to approve. Returns true if the item can't be added now. */
  function stopAtLimit(item: Item, limit: SellingLimit | undefined, retry: () => unknown, error = false): boolean {
    if (!limit) return false
    if (!isFirm(limit)) return askManagerOnce(item, retry)
    toast(limits.limitText(item, limit), { error, ...(limit.reason === 'stock' && orderAheadAction(retry)) })
    return true
  }

  /**
   * Ids of the ticket's saved lines. Empty unless at a table: there, saved lines aren't changed, and new ones are added
   * beside them.
   */
  function savedLineIds(): ReadonlySet<string | undefined> {
    const atTable = page.currentTicket && restaurantOn(client.state, page.activeStore)
    return new Set(atTable ? page.ticketLines?.map((line) => line.id) : [])
  }

  /** Finds a line whose quantity can be raised: without options, note or price of its own. */
  function findPlainLine(itemId: string, variantId: string | null): BasketLine | undefined {
    const savedIds = savedLineIds()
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
        !(line.id && savedIds.has(line.id)),
    )
  }

  /** Undoes the change and throws if it breaks what an order promised, or if the basket loses its price by it. */
  function replaceLines(index: number, count: number, ...lines: BasketLine[]): void {
    const before = spliceLines(page, index, count, ...lines)
    const restore = () => spliceLines(page, index, lines.length, ...before)
    try {
      assertPaidLinesKept(client)
    } catch (refused) {
      restore()
      throw refused
    }
    const refused = pricing.pricingError()
    if (!refused) return
    restore()
    if (!pricing.pricingError()) throw refused
    spliceLines(page, index, count, ...lines)
  }

  /** The quantity that has the price of the order, also if it was reduced meanwhile. */
  function orderedQuantity({ engagementLineId, quantity }: BasketLine): number {
    const original = page.ordering?.changedFrom?.lines.find(({ id }) => id === engagementLineId)
    return Math.max(quantity, original?.quantity ?? 0)
  }

  /** Finds what was added to an ordered dish, or returns -1. */
  const addedIndex = (line: BasketLine): number =>
    page.basket.findIndex((other) => !other.engagementLineId && lineContentKey(other) === lineContentKey(line))

  /**
   * Adds the extra quantity of an ordered dish as a separate line, because the ordered quantity keeps its price.
   * Returns false, and adds nothing, for any other change.
   */
  function addBesideOrdered(line: BasketLine, index: number | null): boolean {
    const ordered = index === null ? undefined : page.basket[index]
    if (!ordered?.engagementLineId || line.quantity <= orderedQuantity(ordered)) return false
    if (lineContentKey(ordered) !== lineContentKey(line)) return false
    const quantity = roundQuantity(line.quantity - ordered.quantity)
    const { engagementLineId: _ordered, pickupEngagementId: _order, ...more } = line as PickupLine
    const sameDishIndex = addedIndex(line)
    const sameDish = page.basket[sameDishIndex]
    if (sameDish) putLine({ ...sameDish, quantity: roundQuantity(sameDish.quantity + quantity) }, sameDishIndex)
    else putLine({ ...more, id: client.uid(), quantity }, null)
    return true
  }

  /** Without an index, the line is added. */
  function putLine(line: BasketLine, index: number | null): void {
    if (addBesideOrdered(line, index)) return
    const { basket } = page
    // Value items stay last, since other lines are priced by their position.
    const firstValueIndex = basket.findIndex((each) => isValueItem(basketItem(each.itemId)))
    const place =
      index ?? (firstValueIndex < 0 || isValueItem(basketItem(line.itemId)) ? basket.length : firstValueIndex)
    replaceLines(place, index === null ? 0 : 1, line)
    scrollToLine(page, place)
    approved = null
  }

  /**
   * The button of a notice that orders a sold-out item for another day. Empty if the member can't take such an order
   * now.
   */
  function orderAheadAction(add: () => unknown): NoticeOptions {
    const run = () => {
      orderAhead(page)
      add()
    }
    return takesOrders(client) && !isPickup(page) ? { action: { label: t('orders.button'), run } } : {}
  }

  /** Finds the same dish of an order if it was reduced. What is added again still has the price of the order. */
  const findReducedLine = (added: BasketLine): BasketLine | undefined =>
    page.basket.find((line) => line.quantity < orderedQuantity(line) && lineContentKey(line) === lineContentKey(added))

  function addUnit(item: Item, variant: Variant | null): void {
    const variantId = variant?.id ?? null
    const newLine = { id: client.uid(), itemId: item.id, quantity: 1, modifierIds: [], ...(variantId && { variantId }) }
    const line = findReducedLine(newLine) ?? findPlainLine(item.id, variantId)
    if (line) putLine({ ...line, quantity: roundQuantity(line.quantity + 1) }, page.basket.indexOf(line))
    else putLine(newLine, null)
    client.render()
  }

  function addItem(itemId: string, options: AddOptions = {}): void {
    const tapped = basketItem(itemId)
    if (tapped && isValueItem(tapped)) {
      deps.sellValue(tapped)
      return
    }
    const { variantId = null, passed = false } = options
    if (tapped) {
      if (passed) approved = { itemId, basket: page.basket }
      const reached = limits.limitsBeside().offer(tapped, variantId)
      const limit = reached.find(isLimitReached)
      if (stopAtLimit(tapped, limit, () => addItem(itemId, options), options.scanned)) return
      if (reached.some(({ reason }) => reason === 'ingredient')) toast(t('avail.ingredientWarn', { item: tapped.name }))
    }

    freezeCatalog()
    // After a line with a wrong price was removed, its corrected item gets the new one.
    pricing.offerChanges()
    const item = basketItem(itemId)
    if (!item) return
    const variant = findById(item.variants, variantId) ?? null
    const needsVariant = !!item.variants?.length && !variant
    const needsEditor = optionGroups(item).length > 0 || !!item.soldByWeight || !!item.variablePrice
    if (needsVariant && !needsEditor && !item.menu) picker.pickVariant(item)
    else if (needsVariant || needsEditor || item.menu) {
      deps.editLine(null, itemId, variant ? { variantId: variant.id } : {})
    } else addUnit(item, variant)
  }

  /** Returns false if no item has this code. */
  function addByCode(code: string): boolean {
    const found = findByCode(code, page.basketCatalog?.items ?? client.state.items)
    if (found) addItem(found.item.id, { variantId: found.variantId, scanned: true })
    return found !== null
  }

  // ---------- changing and removing ----------

  /** Shows a message with a button that undoes the step. @public */
  function undoToast(message: string, undo: () => unknown): void {
    toast(message, { action: { label: t('till.undo'), run: undo } })
  }

  const lineName = (line: BasketLine & { name?: string }): string =>
    basketItem(line.itemId)?.name ?? line.name ?? t('common.item')

  function renderAndSave(): void {
    client.render()
    deps.scheduleCart()
  }

  /** An order that is picked up must stay complete. */
  function assertNotOrdered(line: BasketLine): void {
    if (line.engagementLineId && !page.ordering) throw new Error(t('error.ENGAGEMENT_LINES_LOCKED'))
  }

  function removeLine(index: number): void {
    const { basket } = page
    const line = basket[index]
    if (!line) return
    assertNotOrdered(line)
    if (basket.length === 1 && askAboutPayment()) return
    const name = lineName(line)
    replaceLines(index, 1)
    renderAndSave()
    const isCooked = deps.pendingVoids().some(({ itemId }) => itemId === line.itemId)
    const savedText = isCooked ? 'till.cookedRemoved' : 'till.lineRemoved'
    const text = page.currentTicket && !page.basket.length ? 'till.lastRemoved' : savedText
    undoToast(t(text, { name }), () => {
      // After a payment or a new basket, the line must not appear in the next customer's.
      if (page.basket !== basket || basket.includes(line)) return
      const place = Math.min(index, basket.length)
      spliceLines(page, place, 0, line)
      scrollToLine(page, place)
      renderAndSave()
    })
  }

  function increase(index: number): void {
    const line = page.basket[index]
    if (!line) return
    const more = { ...line, quantity: roundQuantity(line.quantity + 1) }
    const item = basketItem(line.itemId)
    if (item && stopAtLimit(item, limits.exceededLimit(more, index), () => increase(page.basket.indexOf(line)))) return
    // Throws if the dish has been switched off: the table only keeps what it has.
    putLine(more, index)
    client.render()
  }

  function decrease(pressedIndex: number): void {
    const pressed = page.basket[pressedIndex]
    const added = pressed?.engagementLineId ? addedIndex(pressed) : -1
    const index = added < 0 ? pressedIndex : added
    const line = page.basket[index]
    if (!line) return
    assertNotOrdered(line)
    const quantity = roundQuantity(line.quantity - 1)
    // Can be undone: added again, an ordered dish would have today's price. The last dish of a ticket needs a notice.
    if (quantity <= 0 && (line.engagementLineId || (page.currentTicket && page.basket.length === 1))) {
      removeLine(index)
      return
    }
    if (quantity <= 0 && page.basket.length === 1 && askAboutPayment()) return
    if (quantity > 0) putLine({ ...line, quantity }, index)
    else replaceLines(index, 1)
    client.render()
  }

  /**
   * If money was received for the basket, offers to open the payment, where it can be returned. Returns true if it did.
   */
  function askAboutPayment(): boolean {
    // A saved ticket keeps its order and its money.
    const amount = page.currentTicket ? 0 : deps.unbookedMoney()
    if (!amount) return false
    const text = t('action.clearPaid', { amount: client.money(amount) })
    client.showModal(t('checkout.leavePaid'), text, deps.checkout, { kind: 'dialog', submit: t('action.toPayment') })
    return true
  }

  function confirmClear(): void {
    if (askAboutPayment()) return
    const clear = () => {
      deps.resetBasket()
      client.closeModal()
      client.render()
    }
    const order = pickupOrderId(page) ?? page.ordering?.id
    if (page.currentTicket || order) {
      // The dishes stay on the ticket or order; only this till closes it.
      const savedName = page.pendingTicketName || t('common.openTicket')
      const name = order ? `${t('orders.button')} #${orderNumber(order)}` : savedName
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

  /** True if the member may set prices. */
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
      limits.refuseStock(item, variantId, orderAheadAction(client.render)),
    ...picker,
    basketItem,
    optionGroups,
    optionName,
    lineName,
    putLine,
    askManagerOnce,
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
