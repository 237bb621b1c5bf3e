import { clone, omitEmpty } from '../../shared/core/json.ts'
import type { OrderCopy } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { BasketLine, DiscountSpec } from '../../shared/sale/rows.ts'
import type { Ext } from '../../shared/schemas/ext.ts'
import type { CatalogSnapshot } from '../../shared/state/snapshot.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { CartSnapshot, Envelope, Ordering } from '../device/envelope.ts'
import { t } from '../i18n.ts'
import type { ReadOnly } from './read-only.ts'

/** The basket of this till, with its ticket or order. Only the functions here change it. */

interface Basket {
  basket: BasketLine[]
  customerId: string
  basketDiscount: DiscountSpec
  /** The chosen dining option. A chosen order type takes precedence. */
  diningOption: string
  /** Id of the order type chosen for this basket. */
  orderTypePick: string
  basketNote: string
  redeemedPoints: number
  basketExt: Ext | null
  /** Set while the basket is an order for another day: it ignores today's stock, and isn't paid now. */
  ordering: Ordering | null
  basketVoidReason: unknown
  /** The catalogue as it was when the first line was rung up, and its version. */
  basketCatalog: CatalogSnapshot | null
  basketCatalogVersion: string | null
  currentTicket: string | null
  /** The ticket as it was loaded. Saves are compared with it. */
  ticketRevision: number | null
  ticketVersion: string | null
  ticketLines: BasketLine[] | null
  pendingTicketName: string
  /**
   * Id of the sale that the payment page last opened for this basket. Payments that were received for it refer to this
   * id.
   */
  saleId: string
  /** Index of the line that the last tap added or changed, to scroll to it. */
  touchedLine: number | null
  /** On a phone, the basket covers the tiles. */
  basketExpanded: boolean
}

export type BasketMemory = ReadOnly<Basket>

const write: (page: BasketMemory, changes: Partial<Basket>) => void = Object.assign

const NO_TICKET = { currentTicket: null, ticketRevision: null, ticketVersion: null, ticketLines: null }

export const emptyBasket = (): Basket => ({
  basket: [],
  customerId: '',
  basketDiscount: 0,
  diningOption: '',
  orderTypePick: '',
  basketNote: '',
  redeemedPoints: 0,
  basketExt: null,
  ordering: null,
  basketVoidReason: null,
  basketCatalog: null,
  basketCatalogVersion: null,
  ...NO_TICKET,
  pendingTicketName: '',
  saleId: '',
  touchedLine: null,
  basketExpanded: false,
})

export function resetBasket(page: BasketMemory): void {
  write(page, emptyBasket())
}

// ---------- lines ----------

/** Like `Array.splice`, returns the removed lines. */
export const spliceLines = (page: BasketMemory, place: number, count: number, ...lines: BasketLine[]): BasketLine[] =>
  (page.basket as BasketLine[]).splice(place, count, ...lines)

/** Puts a new array in place of the basket: an open payment recognizes by it that its own basket is gone. */
export function replaceBasket(page: BasketMemory, basket: BasketLine[]): void {
  write(page, { basket, touchedLine: null })
}

/** Scrolls to this line when the page is drawn next. */
export function scrollToLine(page: BasketMemory, touchedLine: number | null): void {
  write(page, { touchedLine })
}

export function setBasketExpanded(page: BasketMemory, basketExpanded: boolean): void {
  write(page, { basketExpanded })
}

// ---------- customer and price ----------

/** Attaches a customer. Points that another customer redeemed are taken back. */
export function attachCustomer(page: BasketMemory, customerId: string): void {
  if (page.redeemedPoints && page.customerId !== customerId) setBasketDiscount(page, 0)
  write(page, { customerId })
}

/**
 * Changes the customer. Throws if the basket holds an order that was placed before, since it belongs to its customer.
 */
export function sellTo(page: BasketMemory, customerId: string): void {
  if ((isPickup(page) || page.ordering?.id) && customerId !== page.customerId)
    throw new Error(t('error.ENGAGEMENT_MISMATCH'))
  attachCustomer(page, customerId)
}

/** Also replaces the chosen order type, or clears it if none is given. */
export function setDiningOption(page: BasketMemory, diningOption: string, orderTypePick = ''): void {
  write(page, { diningOption, orderTypePick })
}

export function setOrderNote(page: BasketMemory, basketNote: string): void {
  write(page, { basketNote })
}

/** Sets the discount, and takes back redeemed points, which are stored as a discount too. */
export function setBasketDiscount(page: BasketMemory, basketDiscount: DiscountSpec): void {
  write(page, { basketDiscount, redeemedPoints: 0 })
}

/** Stores redeemed points with their value, as a discount. */
export function payWithPoints(page: BasketMemory, redeemedPoints: number, value: number): void {
  write(page, { redeemedPoints, basketDiscount: { type: 'fixed', value } })
}

/** Returns a function that restores the customer, the discount and the order type. */
export function snapshotTerms(page: BasketMemory): () => void {
  const { customerId, redeemedPoints, basketDiscount, orderTypePick, diningOption } = page
  return () => write(page, { customerId, redeemedPoints, basketDiscount, orderTypePick, diningOption })
}

/** Keeps these prices until the basket is sold. */
export function freezePrices(page: BasketMemory, basketCatalog: CatalogSnapshot, basketCatalogVersion: string): void {
  write(page, { basketCatalog, basketCatalogVersion })
}

/** Lets an empty basket follow the current prices again. */
export function unfreezePrices(page: BasketMemory): void {
  if (!page.basket.length) write(page, { basketCatalog: null, basketCatalogVersion: null })
}

export function setSaleId(page: BasketMemory, saleId: string): void {
  write(page, { saleId })
}

// ---------- an open ticket ----------

/** A table of the floor plan, and its number of guests. */
export interface TableSeating {
  tableId: string
  covers: number
}

/** The ticket's lines, and the version that a save is compared with. */
const loadedLines = (ticket: Ticket) => ({
  basket: clone(ticket.lines),
  ticketLines: clone(ticket.lines),
  ticketRevision: ticket.revision ?? 0,
  ticketVersion: ticket.version ?? null,
  basketCatalog: null,
})

export function openTicket(page: BasketMemory, ticket: Ticket): void {
  write(page, {
    ...loadedLines(ticket),
    customerId: ticket.customerId ?? '',
    basketDiscount: clone(ticket.discount ?? 0),
    redeemedPoints: ticket.redeemedPoints ?? 0,
    basketNote: ticket.note ?? '',
    diningOption: ticket.diningOption ?? '',
    orderTypePick: '',
    basketExt: clone(ticket.ext ?? null),
    basketVoidReason: null,
    ordering: null,
    currentTicket: ticket.id,
    // Kept for messages, since another till may close the ticket.
    pendingTicketName: ticket.name ?? '',
  })
}

/** Shows the ticket as others changed it. */
export function reloadLines(page: BasketMemory, ticket: Ticket): void {
  write(page, { ...loadedLines(ticket), touchedLine: null })
}

/** Starts an order at a free place. It becomes a ticket when it is saved. */
export function startOrderAt(page: BasketMemory, pendingTicketName: string, table?: TableSeating): void {
  const seating = table && { basketExt: { restaurant: table } as unknown as Ext, diningOption: 'dine_in' }
  write(page, { pendingTicketName, diningOption: '', orderTypePick: '', ordering: null, ...seating })
}

/** Leaves a place whose order was never saved. */
export function leavePlace(page: BasketMemory): void {
  const { restaurant: _seat, ...ext } = page.basketExt ?? {}
  write(page, {
    pendingTicketName: '',
    basketExt: Object.keys(ext).length ? ext : null,
    ...(!page.orderTypePick && { diningOption: '' }),
  })
}

/** After another till closed the ticket, turns the lines that were added here into a new order. */
export function startNewOrder(page: BasketMemory, basket: BasketLine[], pendingTicketName: string): void {
  setBasketDiscount(page, 0)
  write(page, { ...NO_TICKET, basket, basketVoidReason: null, pendingTicketName })
}

/** Sets why dishes are removed that the kitchen already has. */
export function setVoidReason(page: BasketMemory, basketVoidReason: unknown): void {
  write(page, { basketVoidReason })
}

// ---------- an order for another day ----------

/** Until it is sold, a line of an order that is picked up refers to that order. */
export type PickupLine = BasketLine & { pickupEngagementId?: string }

/** Id of the order that is picked up with this basket. */
export const pickupOrderId = ({ basket }: { basket: readonly PickupLine[] }): string | undefined =>
  basket.find((line) => line.pickupEngagementId)?.pickupEngagementId

/** True if the ticket hasn't been changed here since it was opened. */
export const isBasketUnchanged = ({ basket, ticketLines }: Pick<BasketMemory, 'basket' | 'ticketLines'>): boolean =>
  JSON.stringify(basket) === JSON.stringify(ticketLines)

/** Id of the saved ticket or the order that is picked up. Other tills can open and pay it too. */
export const currentOrderId = (page: Pick<BasketMemory, 'basket' | 'currentTicket'>): string | null =>
  page.currentTicket ?? pickupOrderId(page) ?? null

/** True if the basket is an order that is picked up. It can only be sold to its customer, and as a whole. */
export const isPickup = (page: Pick<BasketMemory, 'basket'>): boolean => pickupOrderId(page) !== undefined

/** Turns the basket into an order for another day. */
export function orderAhead(page: BasketMemory): void {
  if (!page.ordering) write(page, { ordering: {} })
}

/** Turns an order for another day into a sale again. */
export function sellNow(page: BasketMemory): void {
  write(page, { ordering: null })
}

type OrderRef = Pick<Engagement, 'id' | 'customerId'>

/** Puts an order into the basket, to sell it to the customer who picks it up. */
export function startPickup(page: BasketMemory, { id, customerId }: OrderRef, lines: readonly BasketLine[]): void {
  const basket = lines.map((line): PickupLine => ({ ...line, pickupEngagementId: id }))
  write(page, { basket, customerId, ordering: null })
}

/** Puts an order into the basket to change it. `changedFrom` is the order as this till knows it. */
export function startOrderChange(
  page: BasketMemory,
  { id, customerId }: OrderRef,
  basket: BasketLine[],
  changedFrom: OrderCopy,
): void {
  write(page, { basket, customerId, ordering: { id, changedFrom } })
}

// ---------- saved copy ----------

export function cartSnapshot(page: BasketMemory & { readonly activeStore: string }): CartSnapshot {
  const { basketDiscount, ticketRevision, ticketVersion, ticketLines, currentTicket } = page
  const { pendingTicketName, basketExt, ordering } = page
  return {
    basket: page.basket.map(clone),
    customerId: page.customerId,
    basketDiscount: clone(basketDiscount),
    diningOption: page.diningOption,
    basketNote: page.basketNote,
    currentTicket,
    activeStore: page.activeStore,
    redeemedPoints: page.redeemedPoints,
    basketCatalogVersion: page.basketCatalogVersion,
    // Not cloned: an identical object is found equal without comparing its thousands of rows.
    basketCatalog: page.basketCatalog,
    ...(currentTicket && { ticketRevision, ticketVersion, ticketLines: ticketLines?.map(clone) ?? null }),
    ...omitEmpty({ orderTypePick: page.orderTypePick, pendingTicketName, basketExt: clone(basketExt), ordering }),
  }
}

/** Restores the basket after the page was closed. */
export function restoreBasket(page: BasketMemory, cart: CartSnapshot, { state, catalogVersion }: Envelope): void {
  // Cloned, since taps edit lines in place and a change is found by comparison with the stored copy. Lines with the
  // code of a new card are dropped: the code was only on the closed page.
  const basket = clone((cart.basket ?? []).filter(({ code }) => code == null))
  write(page, {
    basket,
    customerId: cart.customerId ?? '',
    basketDiscount: clone(cart.basketDiscount ?? 0),
    // If the shop has order types, their rules choose the option again.
    diningOption: cart.diningOption || (basket.length && !state.orderTypes?.length ? 'takeaway' : ''),
    orderTypePick: cart.orderTypePick ?? '',
    basketNote: cart.basketNote ?? '',
    currentTicket: cart.currentTicket ?? null,
    ticketRevision: cart.ticketRevision ?? null,
    ticketVersion: cart.ticketVersion ?? null,
    ticketLines: cart.ticketLines ?? null,
    pendingTicketName: cart.pendingTicketName ?? '',
    basketExt: clone(cart.basketExt ?? null),
    ordering: cart.ordering ?? null,
    redeemedPoints: cart.redeemedPoints ?? 0,
    basketCatalogVersion: cart.basketCatalogVersion ?? catalogVersion ?? null,
    basketCatalog: cart.basketCatalog ?? null,
  })
  unfreezePrices(page)
}
