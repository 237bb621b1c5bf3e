import { clone, omitEmpty } from '../../shared/core/json.ts'
import type { ToldOrder } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { BasketLine, DiscountSpec } from '../../shared/sale/rows.ts'
import type { Ext } from '../../shared/schemas/ext.ts'
import type { CatalogSnapshot } from '../../shared/state/snapshot.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { CartSnapshot, Envelope, Ordering } from '../device/envelope.ts'
import { t } from '../i18n.ts'
import type { ReadOnly } from './owned.ts'

/** What is rung up at this till, with the ticket or the order that it belongs to. Only the functions here change it. */

interface Basket {
  basket: BasketLine[]
  customerId: string
  basketDiscount: DiscountSpec
  /** How the order is eaten, as somebody chose. An order type that was chosen decides first. */
  diningOption: string
  /** Id of the order type picked for this basket. */
  orderTypePick: string
  basketNote: string
  redeemedPoints: number
  basketExt: Ext | null
  /** The basket is an order for another day: no stock of today limits it, and nobody pays it now. */
  ordering: Ordering | null
  basketVoidReason: unknown
  /** The catalogue frozen when the first line was rung up, and its version. */
  basketCatalog: CatalogSnapshot | null
  basketCatalogVersion: string | null
  currentTicket: string | null
  /** The ticket as it was loaded: what a save is built on. */
  ticketRevision: number | null
  ticketVersion: string | null
  ticketLines: BasketLine[] | null
  pendingTicketName: string
  /** The sale that this basket was last to be paid as: money that came for it names it, whatever is ordered instead. */
  saleId: string
  /** Index of the line that the last tap added or changed, to bring it into view. */
  touchedLine: number | null
  /** Whether the basket covers the tiles, on a phone. */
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

/** A new customer: nothing of the last one stays. */
export function resetBasket(page: BasketMemory): void {
  write(page, emptyBasket())
}

// ---------- its lines ----------

/** Puts lines in the place of others, and gives those that went. */
export const putLines = (page: BasketMemory, place: number, count: number, ...lines: BasketLine[]): BasketLine[] =>
  (page.basket as BasketLine[]).splice(place, count, ...lines)

/** Other lines, in a list of their own: whoever knows the last one, as an open payment does, sees that it is over. */
export function ringUpInstead(page: BasketMemory, basket: BasketLine[]): void {
  write(page, { basket, touchedLine: null })
}

/** The next drawing brings this line into view. */
export function pointAt(page: BasketMemory, touchedLine: number | null): void {
  write(page, { touchedLine })
}

export function expandBasket(page: BasketMemory, basketExpanded: boolean): void {
  write(page, { basketExpanded })
}

// ---------- whom it is for, and what it costs them ----------

/** Whom the basket is for from now on: the points of somebody else pay for none of it. */
export function attachCustomer(page: BasketMemory, customerId: string): void {
  if (page.redeemedPoints && page.customerId !== customerId) giveDiscount(page, 0)
  write(page, { customerId })
}

/** Somebody says whom the basket is for: what was ordered is handed over to nobody else. */
export function sellTo(page: BasketMemory, customerId: string): void {
  if ((isPickup(page) || page.ordering?.id) && customerId !== page.customerId)
    throw new Error(t('error.ENGAGEMENT_MISMATCH'))
  attachCustomer(page, customerId)
}

export function serveAs(page: BasketMemory, diningOption: string, orderTypePick = ''): void {
  write(page, { diningOption, orderTypePick })
}

export function noteOnOrder(page: BasketMemory, basketNote: string): void {
  write(page, { basketNote })
}

/** Points pay by the discount that this one replaces: they would be spent for nothing. */
export function giveDiscount(page: BasketMemory, basketDiscount: DiscountSpec): void {
  write(page, { basketDiscount, redeemedPoints: 0 })
}

export function payWithPoints(page: BasketMemory, redeemedPoints: number, value: number): void {
  write(page, { redeemedPoints, basketDiscount: { type: 'fixed', value } })
}

/** Gives a function that takes back whatever is tried with the customer, the discount and the order type. */
export function keepTerms(page: BasketMemory): () => void {
  const { customerId, redeemedPoints, basketDiscount, orderTypePick, diningOption } = page
  return () => write(page, { customerId, redeemedPoints, basketDiscount, orderTypePick, diningOption })
}

/** The basket keeps these prices until it is sold. */
export function freezePrices(page: BasketMemory, basketCatalog: CatalogSnapshot, basketCatalogVersion: string): void {
  write(page, { basketCatalog, basketCatalogVersion })
}

/** An empty basket has promised no price: a sheet that was only looked at, or a line that was taken out, keeps none. */
export function letGoOfPrices(page: BasketMemory): void {
  if (!page.basket.length) write(page, { basketCatalog: null, basketCatalogVersion: null })
}

/** The sale that the order is paid as. */
export function payAs(page: BasketMemory, saleId: string): void {
  write(page, { saleId })
}

// ---------- an open ticket ----------

/** A table of the floor, and how many sit there. */
export interface SeatAt {
  tableId: string
  covers: number
}

/** The lines of a ticket in the basket, and what a save of them is built on. */
const linesOf = (ticket: Ticket) => ({
  basket: clone(ticket.lines),
  ticketLines: clone(ticket.lines),
  ticketRevision: ticket.revision ?? 0,
  ticketVersion: ticket.version ?? null,
  basketCatalog: null,
})

export function openTicket(page: BasketMemory, ticket: Ticket): void {
  write(page, {
    ...linesOf(ticket),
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
    // The name is known also once another till has closed the ticket.
    pendingTicketName: ticket.name ?? '',
  })
}

/** The ticket was changed from elsewhere. */
export function reloadLines(page: BasketMemory, ticket: Ticket): void {
  write(page, { ...linesOf(ticket), touchedLine: null })
}

/** Guests sit down at a free place: their order becomes a ticket once it is saved. */
export function startOrderAt(page: BasketMemory, pendingTicketName: string, table?: SeatAt): void {
  const seated = table && { basketExt: { restaurant: table } as unknown as Ext, diningOption: 'dine_in' }
  write(page, { pendingTicketName, diningOption: '', orderTypePick: '', ordering: null, ...seated })
}

/** Leaves a place where nothing was saved: nobody else knows of that order. */
export function leavePlace(page: BasketMemory): void {
  const { restaurant: _seat, ...ext } = page.basketExt ?? {}
  write(page, {
    pendingTicketName: '',
    basketExt: Object.keys(ext).length ? ext : null,
    ...(!page.orderTypePick && { diningOption: '' }),
  })
}

/** Somebody else closed the ticket: what was ordered since is an order of its own, for the next save. */
export function orderAnew(page: BasketMemory, basket: BasketLine[], pendingTicketName: string): void {
  giveDiscount(page, 0)
  write(page, { ...NO_TICKET, basket, basketVoidReason: null, pendingTicketName })
}

/** Why dishes go that the kitchen has made. */
export function explainVoids(page: BasketMemory, basketVoidReason: unknown): void {
  write(page, { basketVoidReason })
}

// ---------- an order for another day ----------

/** A line of an order that is being collected names that order until the basket is sold. */
export type PickupLine = BasketLine & { pickupEngagementId?: string }

/** The order that the basket hands over. */
export const pickedUp = ({ basket }: { basket: readonly PickupLine[] }): string | undefined =>
  basket.find((line) => line.pickupEngagementId)?.pickupEngagementId

/** Whether nobody has changed the order at the till since it was opened there. */
export const isAsOpened = ({ basket, ticketLines }: Pick<BasketMemory, 'basket' | 'ticketLines'>): boolean =>
  JSON.stringify(basket) === JSON.stringify(ticketLines)

/** What is paid here and can be opened at other tills too: a saved ticket, or an order that its customer picks up. */
export const orderAtHand = (page: Pick<BasketMemory, 'basket' | 'currentTicket'>): string | null =>
  page.currentTicket ?? pickedUp(page) ?? null

/** Whether the basket is an order that is picked up: it is its customer's alone, and sold whole. */
export const isPickup = (page: Pick<BasketMemory, 'basket'>): boolean => pickedUp(page) !== undefined

export function orderAhead(page: BasketMemory): void {
  if (!page.ordering) write(page, { ordering: {} })
}

export function sellNow(page: BasketMemory): void {
  write(page, { ordering: null })
}

type Ordered = Pick<Engagement, 'id' | 'customerId'>

/** The customer of an order has come for the goods. */
export function handOver(page: BasketMemory, { id, customerId }: Ordered, goods: readonly BasketLine[]): void {
  const basket = goods.map((line): PickupLine => ({ ...line, pickupEngagementId: id }))
  write(page, { basket, customerId, ordering: null })
}

/** The customer wants other goods; `changedFrom` is what the till knew of the order. */
export function changeOrder(
  page: BasketMemory,
  { id, customerId }: Ordered,
  basket: BasketLine[],
  changedFrom: ToldOrder,
): void {
  write(page, { basket, customerId, ordering: { id, changedFrom } })
}

// ---------- its saved copy ----------

export function cartOf(page: BasketMemory & { readonly activeStore: string }): CartSnapshot {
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
    // The very object: comparing its thousands of rows would cost more than the write.
    basketCatalog: page.basketCatalog,
    ...(currentTicket && { ticketRevision, ticketVersion, ticketLines: ticketLines?.map(clone) ?? null }),
    ...omitEmpty({ orderTypePick: page.orderTypePick, pendingTicketName, basketExt: clone(basketExt), ordering }),
  }
}

/** The basket as it was before the page was left. */
export function restoreBasket(page: BasketMemory, cart: CartSnapshot, { state, catalogVersion }: Envelope): void {
  // A tap edits the line in the basket; the stored one must stay as it is, or the change would never be stored.
  // The code of a new card was on the page that is gone: nobody could be handed that card.
  const basket = clone((cart.basket ?? []).filter(({ code }) => code == null))
  write(page, {
    basket,
    customerId: cart.customerId ?? '',
    basketDiscount: clone(cart.basketDiscount ?? 0),
    // Where the shop has order types, the rules that chose one for this basket choose it again.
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
  letGoOfPrices(page)
}
