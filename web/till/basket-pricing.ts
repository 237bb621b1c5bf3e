import { nullIfRefused } from '../../shared/core/errors.ts'
import { clone } from '../../shared/core/json.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { receiptTaxRows, taxRowLabel } from '../../shared/documents/tax-rows.ts'
import { calculateSale } from '../../shared/sale/basket.ts'
import type { BasketLine, SalePayload, SalePreview } from '../../shared/sale/rows.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { State } from '../../shared/state/model.ts'
import {
  buildCatalogSnapshot,
  type CatalogSnapshot,
  localCatalogVersion,
  pricingState,
} from '../../shared/state/snapshot.ts'
import { oncePerTime, pricingTime, unpaidPricingTime } from '../../shared/tickets/open-total.ts'
import {
  sellTo as attachTo,
  freezePrices,
  isBasketUnchanged,
  type PickupLine,
  pickupOrderId,
  snapshotTerms,
} from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, getLanguage, isLanguage, translator } from '../i18n.ts'
import { createMemo, toMinute } from '../ui/memo.ts'
import { changedOrder } from './ordering.ts'
import type { TillPriceContext } from './tiles.ts'

/** Prices the basket with the catalogue that was frozen at its first line. */

export interface OrderTypeChoice {
  orderTypeId?: string
  diningOption?: string
}

export interface PricingDeps {
  /** Added to every payload. Empty if none is chosen. */
  orderType(): OrderTypeChoice
  /** Marks the lines that a punch card pays. */
  soldLines(lines: readonly BasketLine[]): readonly BasketLine[]
}

export type PricingClient = Pick<Client, 'state' | 'envelope' | 'page' | 't' | 'currentShift' | 'now'>

/** If pricing fails, all amounts are 0 and `error` is set, so that the till can still be drawn. */
export type TillSale = SalePreview & { error?: unknown }

const ZERO: Omit<SalePreview, 'change'> = {
  id: null,
  storeId: '',
  storeName: '',
  customerId: null,
  customerName: null,
  lines: [],
  itemCount: 0,
  subtotal: 0,
  lineDiscount: 0,
  ticketDiscount: 0,
  ticketDiscountDetail: null,
  discount: 0,
  taxable: 0,
  tax: 0,
  taxExclusive: 0,
  taxInclusive: 0,
  taxSummary: [],
  serviceCharge: 0,
  serviceChargeRate: 0,
  serviceChargeName: '',
  total: 0,
  costTotal: 0,
  redeemedPoints: 0,
  loyaltyEarned: 0,
  note: '',
  diningOption: null,
  payments: [],
  paid: 0,
  tendered: 0,
  due: 0,
  surcharge: 0,
  rounding: 0,
}
const zeroSale = (): SalePreview => ({ ...ZERO, lines: [], payments: [], taxSummary: [], change: 0 })

export function createBasketPricing(client: PricingClient, { orderType, soldLines }: PricingDeps) {
  const { page } = client

  // ---------- the catalogue ----------

  let lastSnapshot: { state: State; snapshot: CatalogSnapshot; version: string } | null = null

  /** Cached per state, since copying thousands of rows takes too long for a tap. */
  function snapshotOf(state: State) {
    if (lastSnapshot?.state !== state) {
      const { catalogVersion = '', catalogSnapshots } = client.envelope ?? {}
      const snapshot = catalogSnapshots?.[catalogVersion] ?? buildCatalogSnapshot(state)
      lastSnapshot = { state, snapshot, version: catalogVersion || localCatalogVersion(snapshot) }
    }
    return lastSnapshot
  }

  function takeCurrentCatalog(): void {
    const { snapshot, version } = snapshotOf(client.state)
    freezePrices(page, snapshot, client.envelope?.catalogVersion ?? version)
  }

  /** Keeps the current catalogue for the basket, unless it has lines and a catalogue already. */
  function freezeCatalog(): void {
    if (!page.basket.length || !page.basketCatalog) takeCurrentCatalog()
  }

  /** Takes the current catalogue if the basket can't be sold with its own: a dish that was off may be on sale again. */
  function renewCatalog(): void {
    if (!nullIfRefused(() => calculateSale(catalogState(), salePayload(), { at: client.now() }))) takeCurrentCatalog()
  }

  /**
   * Takes the current catalogue if the basket costs the same with it. The customer who waits may want what was just
   * created: an item, its barcode, another size or a discount.
   */
  function offerChanges(): void {
    const { basket, basketCatalog, basketCatalogVersion } = page
    if (!basket.length || !basketCatalog || basketCatalogVersion === client.envelope?.catalogVersion) return
    const amountWith = (state: State) =>
      nullIfRefused(() => amountToCollect(priceAsBilled(shownPrice(state, salePayload()))))
    const amount = amountWith(client.state)
    if (amount !== null && amount === amountWith(catalogState())) takeCurrentCatalog()
  }

  /** Prepares the first tap of the next basket while the till is idle. */
  function prepareCatalog(): void {
    if (!page.basket.length) pricingState(client.state, snapshotOf(client.state).snapshot)
  }

  const catalogState = (): State => pricingState(client.state, page.basketCatalog)

  /** The state for the tiles. Reuses a prepared catalogue, which equals the live one. */
  function tileState(): State {
    const { state } = client
    return pricingState(state, page.basketCatalog ?? (lastSnapshot?.state === state ? lastSnapshot.snapshot : null))
  }

  // ---------- the payload ----------

  /** Copies the lines without the id of the order that is picked up, which is returned beside them. */
  function splitPickup(lines: readonly PickupLine[]): { lines: BasketLine[]; engagementId?: string } {
    const engagementId = pickupOrderId({ basket: lines })
    const copies: PickupLine[] = clone([...lines])
    if (!engagementId) return { lines: copies }
    return { lines: copies.map(({ pickupEngagementId: _, ...line }) => line), engagementId }
  }

  /** Id of the customer's group. Null for an inactive one: sending it would change the total that was shown. */
  function customerGroup(): string | null {
    const groupId = findById(client.state.customers, page.customerId)?.groupId
    const group = findById((page.basketCatalog ?? client.state).customerGroups, groupId)
    return group && group.active !== false ? group.id : null
  }

  const diningOption = () => page.diningOption || 'takeaway'

  /** Everything that prices depend on besides the items. */
  const pricingTerms = () => ({
    customerId: page.customerId || null,
    storeId: page.activeStore,
    diningOption: diningOption(),
    ...orderType(),
  })

  /** If punch cards pay for all lines, discounts and points are dropped. */
  function saleTerms(lines: readonly BasketLine[]) {
    const sold = splitPickup(soldLines(lines))
    const goods = sold.lines.filter(({ itemId }) => rowById(catalogState().items, itemId)?.kind !== 'value')
    const isPaid = goods.length > 0 && goods.every((line) => line.redeem)
    return {
      ...sold,
      discount: isPaid ? 0 : clone(page.basketDiscount),
      redeemedPoints: isPaid ? 0 : page.redeemedPoints,
    }
  }

  /** The payload of a sale, by default with the lines of the basket. */
  function salePayload(lines: readonly BasketLine[] = page.basket): SalePayload {
    const customerGroupId = customerGroup()
    return {
      ...saleTerms(lines),
      customerId: page.customerId || null,
      ...(customerGroupId && { customerGroupId }),
      storeId: page.activeStore,
      shiftId: client.currentShift()?.id ?? null,
      note: page.basketNote,
      diningOption: diningOption(),
      ...orderType(),
      ticketId: page.currentTicket,
      ...(page.currentTicket && page.ticketVersion && { expectedVersion: page.ticketVersion }),
      ...(page.basketVoidReason ? { voidReason: clone(page.basketVoidReason) } : {}),
      ...(page.basketExt && { ext: clone(page.basketExt) }),
    }
  }

  const tillPriceContext = (): TillPriceContext => ({
    at: client.now(),
    storeId: page.activeStore,
    groupId: customerGroup(),
    diningOption: diningOption(),
    ...orderType(),
  })

  // ---------- the price ----------

  /** The time at whose prices the basket is charged: for guests with a bill, that of the bill. */
  function basketPriceTime(
    totalAt = oncePerTime((at) => calculateSale(catalogState(), salePayload(), { at }).total),
  ): string {
    const now = client.now()
    const ticket = findById(client.state.tickets, page.currentTicket)
    if (!ticket) return now
    // Treat an edited ticket as just changed, so that saving it doesn't change its price.
    const changed = isBasketUnchanged(page) ? ticket : { ...ticket, updatedAt: now }
    // Other servers refuse earlier prices even from guests who have paid.
    const timeOf = client.state.thirdParty ? unpaidPricingTime : pricingTime
    return timeOf(client.state, changed, now, totalAt)
  }

  function priceAsBilled(price: (at: string) => SalePreview): SalePreview {
    const priceAt = oncePerTime(price)
    return priceAt(basketPriceTime((at) => priceAt(at).total))
  }

  /** Prices a payload like the basket, and throws whatever a sale would. */
  const priceSale = (payload: SalePayload): SalePreview =>
    priceAsBilled((at) => calculateSale(catalogState(), payload, { at }))

  /** Prices lines with a catalogue, as the screen shows them. What a changed order had before keeps its price. */
  function shownPrice(state: State, payload: SalePayload): (at: string) => SalePreview {
    const changed = changedOrder(client, payload.lines)
    const priced = changed ? { ...payload, lines: changed.lines } : payload
    return (at) => calculateSale(state, priced, { at, frozen: changed?.frozen ?? null, isShown: true })
  }

  const saleMemo = createMemo<SalePreview>()

  /** Prices lines for the screen, and never throws. `extra` overrides parts of the payload. */
  function safeSale(lines: readonly BasketLine[] = page.basket, extra: object = {}): TillSale {
    if (!lines.length) return zeroSale()
    const isBasket = lines === page.basket
    const { redeemedPoints: _, ...sold } = saleTerms(lines)
    const payload: SalePayload = {
      ...(isBasket ? sold : { ...splitPickup(lines), discount: page.basketDiscount }),
      ...pricingTerms(),
      // Ordered items keep their price after they are switched off.
      ...(isBasket && page.currentTicket && { ticketId: page.currentTicket }),
      ...extra,
    }
    const { state } = client
    try {
      if (!isBasket) return calculateSale(state, payload, { at: client.now(), isShown: true })
      const minute = payload.pricedAt ? '' : toMinute(client.now())
      const price = () => {
        const priceAt = shownPrice(catalogState(), payload)
        return payload.pricedAt ? priceAt(payload.pricedAt) : priceAsBilled(priceAt)
      }
      return saleMemo([state, page.basketCatalog, JSON.stringify(payload), minute], price)
    } catch (error) {
      // A discount may exceed the items so far. Show their price without it; the payment reports the error.
      return { ...(payload.discount ? safeSale(lines, { ...extra, discount: 0 }) : zeroSale()), error }
    }
  }

  /**
   * The error that keeps the basket from having a price. Undefined if there is none, or only the discount is too large.
   */
  function pricingError(): unknown {
    const { error, lines } = safeSale()
    return lines.length ? undefined : error
  }

  /** Changes the customer. If they can't have these items, keeps the earlier one and throws. */
  function sellTo(customerId: string): void {
    const restore = snapshotTerms(page)
    const errorBefore = pricingError()
    attachTo(page, customerId)
    const error = errorBefore ? undefined : pricingError()
    if (!error) return
    restore()
    throw error
  }

  function lineListPrice(item: Item, variantId: string | null = null): number {
    const line = { itemId: item.id, quantity: 1, ...(variantId && { variantId }) }
    try {
      const [priced] = calculateSale(catalogState(), { lines: [line], ...pricingTerms() }, { at: client.now() }).lines
      if (priced) return priced.basePrice
    } catch {
      // Items that can't be sold now still show a price.
    }
    return findById(item.variants, variantId)?.price ?? item.price
  }

  /** The rows for service charge, taxes and punch cards. With `forReceipt`, in the language of receipts. */
  function chargeList(sale: SalePreview, forReceipt = false) {
    const { receiptLanguage } = client.state.settings
    const language = forReceipt && isLanguage(receiptLanguage) ? receiptLanguage : getLanguage()
    const format = { t: translator(language), percent: (rate: number) => formatNumber(rate, language) }
    const rows = receiptTaxRows(client.state, sale)
    const hasOnlyTaxes = rows.every(({ kind }) => kind === 'tax')
    const charges = rows
      .filter(({ kind, taxId, amount }) => kind !== 'tax' || taxId || amount !== 0 || (!forReceipt && hasOnlyTaxes))
      .map((row) => {
        const { kind, amount, included } = row
        return { kind, label: taxRowLabel(row, format), amount, ...(included && { included: true }) }
      })
    const punchCardAmount = amountToCollect(sale) - sale.total - (sale.valueTotal ?? 0)
    return punchCardAmount
      ? [...charges, { kind: 'card', label: format.t('prepaid.type.units'), amount: punchCardAmount }]
      : charges
  }

  return {
    freezeCatalog,
    renewCatalog,
    offerChanges,
    prepareCatalog,
    catalogState,
    tileState,
    salePayload,
    basketPriceTime,
    priceSale,
    tillPriceContext,
    safeSale,
    pricingError,
    sellTo,
    lineListPrice,
    chargeList,
  }
}
