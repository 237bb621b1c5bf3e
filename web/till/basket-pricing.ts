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
import { pricingTime } from '../../shared/tickets/open-total.ts'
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
import { minuteOf, remembered } from '../ui/remembered.ts'
import { changedOrder } from './ordering.ts'
import type { TillPriceContext } from './tiles.ts'

/** What the basket costs, on the catalogue that was frozen when its first line was rung up. */

export interface OrderTypeChoice {
  orderTypeId?: string
  diningOption?: string
}

export interface PricingDeps {
  /** The order type of the basket, for every payload; empty where none is chosen. */
  orderType(): OrderTypeChoice
  /** The lines as they are sold, such as those that a punch card pays. */
  soldLines(lines: readonly BasketLine[]): readonly BasketLine[]
}

export type PricingClient = Pick<Client, 'state' | 'envelope' | 'page' | 't' | 'currentShift' | 'now'>

/** A failed pricing shows as zeros, with its error, so that the till still draws. */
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

  let built: { state: State; snapshot: CatalogSnapshot; version: string } | null = null

  /** The shop's catalogue, frozen once for each state: copying thousands of rows takes longer than a tap may. */
  function snapshotOf(state: State) {
    if (built?.state !== state) {
      const { catalogVersion = '', catalogSnapshots } = client.envelope ?? {}
      const snapshot = catalogSnapshots?.[catalogVersion] ?? buildCatalogSnapshot(state)
      built = { state, snapshot, version: catalogVersion || localCatalogVersion(snapshot) }
    }
    return built
  }

  function freezeCatalog(): void {
    if (page.basket.length && page.basketCatalog) return
    const { snapshot, version } = snapshotOf(client.state)
    freezePrices(page, snapshot, client.envelope?.catalogVersion ?? version)
  }

  /** Does ahead, while nobody waits, what the first tap of the next basket needs. */
  function prepareCatalog(): void {
    if (!page.basket.length) pricingState(client.state, snapshotOf(client.state).snapshot)
  }

  const catalogState = (): State => pricingState(client.state, page.basketCatalog)

  /** The state that the tiles show. A catalogue made ready for the next basket holds the same as the live one, and stays. */
  function tileState(): State {
    const { state } = client
    return pricingState(state, page.basketCatalog ?? (built?.state === state ? built.snapshot : null))
  }

  // ---------- the payload ----------

  function pickup(lines: readonly PickupLine[]): { lines: BasketLine[]; engagementId?: string } {
    const engagementId = pickupOrderId({ basket: lines })
    const copies: PickupLine[] = clone([...lines])
    if (!engagementId) return { lines: copies }
    return { lines: copies.map(({ pickupEngagementId: _, ...line }) => line), engagementId }
  }

  /**
   * The customer's group. One that was switched off changes no price: naming it would sell at another total than the one shown.
   */
  function customerGroup(): string | null {
    const groupId = findById(client.state.customers, page.customerId)?.groupId
    const group = findById((page.basketCatalog ?? client.state).customerGroups, groupId)
    return group && group.active !== false ? group.id : null
  }

  const diningOption = () => page.diningOption || 'takeaway'

  /** What decides on prices beside the goods. */
  const terms = () => ({
    customerId: page.customerId || null,
    storeId: page.activeStore,
    diningOption: diningOption(),
    ...orderType(),
  })

  /** Lines as they are sold. Where punch cards pay all of them, a discount and points have nothing left to pay. */
  function asSold(lines: readonly BasketLine[]) {
    const sold = pickup(soldLines(lines))
    const goods = sold.lines.filter(({ itemId }) => rowById(catalogState().items, itemId)?.kind !== 'value')
    const isPaid = goods.length > 0 && goods.every((line) => line.redeem)
    return {
      ...sold,
      discount: isPaid ? 0 : clone(page.basketDiscount),
      redeemedPoints: isPaid ? 0 : page.redeemedPoints,
    }
  }

  /** The basket as it is sold, or with other lines in it. */
  function salePayload(lines: readonly BasketLine[] = page.basket): SalePayload {
    const customerGroupId = customerGroup()
    return {
      ...asSold(lines),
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

  /** The time whose prices the basket has: guests who hold a bill pay those of its time. */
  function pricedAt(totalAt = (at: string) => calculateSale(catalogState(), salePayload(), { at }).total): string {
    const now = client.now()
    const ticket = findById(client.state.tickets, page.currentTicket)
    if (!ticket) return now
    // What was rung up here costs the same before it is saved as after.
    const changed = isBasketUnchanged(page) ? ticket : { ...ticket, updatedAt: now }
    return pricingTime(client.state, changed, now, totalAt)
  }

  const priceAsBilled = (priceAt: (at: string) => SalePreview): SalePreview =>
    priceAt(pricedAt((at) => priceAt(at).total))

  /** What this comes to in the place of the basket. It throws whatever the sale refuses. */
  const tried = (payload: SalePayload): SalePreview =>
    priceAsBilled((at) => calculateSale(catalogState(), payload, { at }))

  const saleMemo = remembered<SalePreview>()

  /** The priced basket, or another list of lines with what `extra` says of it. It never throws. */
  function safeSale(lines: readonly BasketLine[] = page.basket, extra: object = {}): TillSale {
    if (!lines.length) return zeroSale()
    const own = lines === page.basket
    const { redeemedPoints: _, ...sold } = asSold(lines)
    const payload: SalePayload = {
      ...(own ? sold : { ...pickup(lines), discount: page.basketDiscount }),
      ...terms(),
      // What was ordered on a ticket keeps its price once the item is switched off.
      ...(own && page.currentTicket && { ticketId: page.currentTicket }),
      ...extra,
    }
    const { state } = client
    function priceAt(at: string): SalePreview {
      const changed = changedOrder(client, payload.lines)
      const priced = changed ? { ...payload, lines: changed.lines } : payload
      return calculateSale(catalogState(), priced, { at, frozen: changed?.frozen ?? null })
    }
    try {
      if (!own) return calculateSale(state, payload, { at: client.now() })
      // Promotions start and end on the minute.
      const minute = payload.pricedAt ? '' : minuteOf(client.now())
      const price = () => (payload.pricedAt ? priceAt(payload.pricedAt) : priceAsBilled(priceAt))
      return saleMemo([state, page.basketCatalog, JSON.stringify(payload), minute], price)
    } catch (error) {
      // A discount may be for more than is rung up so far: the goods keep their price, and the payment says why.
      return { ...(payload.discount ? safeSale(lines, { ...extra, discount: 0 }) : zeroSale()), error }
    }
  }

  /** Why the goods have no price; nothing where only their discount is too large. */
  function unpriced(): unknown {
    const { error, lines } = safeSale()
    return lines.length ? undefined : error
  }

  /** Says whom the basket is for. A customer who can't have these goods is refused, before the goods lose their prices. */
  function sellTo(customerId: string): void {
    const goBack = snapshotTerms(page)
    const wasUnpriced = unpriced()
    attachTo(page, customerId)
    const refused = wasUnpriced ? undefined : unpriced()
    if (!refused) return
    goBack()
    throw refused
  }

  function lineListPrice(item: Item, variantId: string | null = null): number {
    const line = { itemId: item.id, quantity: 1, ...(variantId && { variantId }) }
    try {
      const [priced] = calculateSale(catalogState(), { lines: [line], ...terms() }, { at: client.now() }).lines
      if (priced) return priced.basePrice
    } catch {
      // An item that can't be sold now still shows its price.
    }
    return findById(item.variants, variantId)?.price ?? item.price
  }

  /** Service charge, taxes and what punch cards pay, with their words; `receipt` takes the language that receipts are printed in. */
  function chargeList(sale: SalePreview, receipt = false) {
    const { receiptLanguage } = client.state.settings
    const language = receipt && isLanguage(receiptLanguage) ? receiptLanguage : getLanguage()
    const words = { t: translator(language), percent: (rate: number) => formatNumber(rate, language) }
    const rows = receiptTaxRows(client.state, sale)
    const plain = rows.every(({ kind }) => kind === 'tax')
    const charges = rows
      .filter(({ kind, taxId, amount }) => kind !== 'tax' || taxId || amount !== 0 || (!receipt && plain))
      .map((row) => {
        const { kind, amount, included } = row
        return { kind, label: taxRowLabel(row, words), amount, ...(included && { included: true }) }
      })
    const byCard = amountToCollect(sale) - sale.total - (sale.valueTotal ?? 0)
    return byCard ? [...charges, { kind: 'card', label: words.t('prepaid.type.units'), amount: byCard }] : charges
  }

  return {
    freezeCatalog,
    prepareCatalog,
    catalogState,
    tileState,
    salePayload,
    pricedAt,
    tried,
    tillPriceContext,
    safeSale,
    unpriced,
    sellTo,
    lineListPrice,
    chargeList,
  }
}
