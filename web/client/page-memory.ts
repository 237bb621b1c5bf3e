import { zonedDay } from '../../shared/core/time.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { TIME_ZONE, t } from '../i18n.ts'
import { PAGE_SIZE } from '../ui/states.ts'
import type { PageMemory } from './client.ts'

/** The calendar day of an instant where the business is, whatever the device's own zone. */
export function dayOf(instant: string): string {
  return zonedDay(instant, TIME_ZONE)
}

const emptyBasket = () => ({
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
  currentTicket: null,
  ticketRevision: null,
  ticketVersion: null,
  ticketLines: null,
  pendingTicketName: '',
  saleId: '',
  touchedLine: null,
  basketExpanded: false,
})

export function createPageMemory(): PageMemory {
  return {
    view: 'pos',
    tab: '',
    search: '',
    category: 'all',
    listLimit: PAGE_SIZE,
    filters: '1',
    ...emptyBasket(),
    activeStore: MAIN_STORE,
    currentStaff: '',
    currentGrant: null,
    busy: false,
    syncRunning: false,
    lastError: '',
    serverUnreachable: false,
    answeredAt: 0,
    notKept: false,
    signedOut: false,
    navOpen: false,
    summaryOpen: false,
    hurried: false,
    operatorMenu: false,
    kitchenStation: 'all',
    kitchenHistory: false,
    presses: 0,
  }
}

/** Opens a workspace on the page: who was at work in the last one is forgotten. */
export function enterWorkspace(page: PageMemory, state: State | undefined, operator?: string): void {
  Object.assign(page, {
    activeStore: state?.stores[0]?.id ?? MAIN_STORE,
    currentStaff: operator ?? state?.staff[0]?.id ?? '',
    currentGrant: null,
    tab: '',
    search: '',
    navOpen: false,
    operatorMenu: false,
  })
}

/** Whom the basket is for from now on: the points of somebody else pay for none of it. */
export function attachCustomer(page: PageMemory, customerId: string): void {
  if (page.redeemedPoints && page.customerId !== customerId)
    Object.assign(page, { redeemedPoints: 0, basketDiscount: 0 })
  page.customerId = customerId
}

/** A line of an order that is being collected names that order until the basket is sold. */
export type PickupLine = BasketLine & { pickupEngagementId?: string }

/** The order that the basket hands over. */
export const pickedUp = ({ basket }: { basket: readonly PickupLine[] }): string | undefined =>
  basket.find((line) => line.pickupEngagementId)?.pickupEngagementId

/** What is paid here and can be opened at other tills too: a saved ticket, or an order that its customer picks up. */
export const orderAtHand = (page: Pick<PageMemory, 'basket' | 'currentTicket'>): string | null =>
  page.currentTicket ?? pickedUp(page) ?? null

/** What somebody ordered is theirs, and sold whole. */
export const isPickup = (page: Pick<PageMemory, 'basket'>): boolean => pickedUp(page) !== undefined

/** Somebody says whom the basket is for: what was ordered is handed over to nobody else. */
export function sellTo(page: PageMemory, customerId: string): void {
  if ((isPickup(page) || page.ordering?.id) && customerId !== page.customerId)
    throw new Error(t('error.ENGAGEMENT_MISMATCH'))
  attachCustomer(page, customerId)
}

/** A new customer: nothing of the last one stays. */
export function resetBasket(page: PageMemory): void {
  Object.assign(page, emptyBasket())
}
