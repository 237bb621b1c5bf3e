import { clone, present } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PageMemory } from '../client/client.ts'
import { attachCustomer, resetBasket } from '../client/page-memory.ts'
import type { CartSnapshot, Envelope } from '../device/envelope.ts'
import { cartChanged } from '../device/store/cart.ts'
import { endedIn } from '../device/sync/ended-lines.ts'
import { t } from '../i18n.ts'

/** The Android app takes the whole workspace at each write, so a burst of taps is written once. */
const PAUSE = 100

function cartOf(page: PageMemory): CartSnapshot {
  const { basket, basketDiscount, ticketRevision, ticketVersion, ticketLines, currentTicket } = page
  const { pendingTicketName, basketExt, ordering } = page
  return {
    basket: clone(basket),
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
    ...(currentTicket && { ticketRevision, ticketVersion, ticketLines: clone(ticketLines) }),
    ...present({ orderTypePick: page.orderTypePick, pendingTicketName, basketExt: clone(basketExt), ordering }),
  }
}

/** An empty basket has promised no price: a sheet that was only looked at, or a line that was taken out, keeps none. */
function letGoOfPrices(page: PageMemory): void {
  if (!page.basket.length) Object.assign(page, { basketCatalog: null, basketCatalogVersion: null })
}

/** The basket as it was before the page was left. */
export function restoreCart(page: PageMemory, envelope: Envelope): void {
  const { cart, catalogVersion = null, state } = envelope
  if (!cart) return
  // A tap edits the line in the basket; the stored one must stay as it is, or the change would never be stored.
  // The code of a new card was on the page that is gone: nobody could be handed that card.
  page.basket = clone((cart.basket ?? []).filter(({ code }) => code == null))
  page.customerId = cart.customerId ?? ''
  page.basketDiscount = clone(cart.basketDiscount ?? 0)
  // Where the shop has order types, the rules that chose one for this basket choose it again.
  page.diningOption = cart.diningOption || (page.basket.length && !state.orderTypes?.length ? 'takeaway' : '')
  page.orderTypePick = cart.orderTypePick ?? ''
  page.basketNote = cart.basketNote ?? ''
  page.currentTicket = cart.currentTicket ?? null
  page.ticketRevision = cart.ticketRevision ?? null
  page.ticketVersion = cart.ticketVersion ?? null
  page.ticketLines = cart.ticketLines ?? null
  page.pendingTicketName = cart.pendingTicketName ?? ''
  page.basketExt = clone(cart.basketExt ?? null)
  page.ordering = cart.ordering ?? null
  page.redeemedPoints = cart.redeemedPoints ?? 0
  page.basketCatalogVersion = cart.basketCatalogVersion ?? catalogVersion
  page.basketCatalog = cart.basketCatalog ?? null
  letGoOfPrices(page)
  if (state.stores.some((store) => store.id === cart.activeStore)) page.activeStore = cart.activeStore
}

export interface CartSaverDeps {
  page: PageMemory
  envelope(): Envelope | null
  persist(change: (envelope: Envelope) => Envelope): Promise<void>
  showError(error: unknown): void
  toast(message: string): void
}

export function createCartSaver({ page, envelope, persist, showError, toast }: CartSaverDeps) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let frozen = false

  async function save(): Promise<void> {
    const stored = envelope()
    if (!stored || frozen) return
    const cart = cartOf(page)
    if (!cartChanged(stored.cart, cart)) return
    try {
      // Another window may have sold it in the meantime; this one then follows.
      await persist((latest) => (endedIn(latest, cart).length ? latest : { ...latest, cart }))
    } catch (error) {
      showError(error)
    }
  }

  function schedule(): void {
    clearTimeout(timer)
    if (envelope() && !frozen) timer = setTimeout(save, PAUSE)
  }

  /** While a sale is queued, nothing may bring its basket back. */
  function freeze(on: boolean): void {
    clearTimeout(timer)
    frozen = on
  }

  /** Lets go of old prices, of a deleted customer, and of what another window with the same basket has sold or saved as a ticket. */
  function follow(before: Envelope, next: Envelope): void {
    if (page.basketCatalogVersion !== next.catalogVersion) letGoOfPrices(page)
    const [known, customers] = [before.state.customers, next.state.customers]
    const isDeleted = known !== customers && findById(known, page.customerId) && !findById(customers, page.customerId)
    if (isDeleted) {
      attachCustomer(page, '')
      schedule()
    }
    if (frozen || String(next.endedLines ?? '') === String(before.endedLines ?? '')) return
    const revision = ({ state }: Envelope) => findById(state.tickets, page.currentTicket)?.revision
    const ticketMoved = page.currentTicket !== null && revision(before) !== revision(next)
    const ended = endedIn(next, { ...page, ...(ticketMoved && { ticketLines: null }) })
    if (!ended.length) return
    const left = page.basket.filter((line) => !ended.includes(line))
    if (!left.length) resetBasket(page)
    else {
      // What this window alone has added stays, as a basket of its own. An open payment knows by the new list.
      page.basket = left
      if (ticketMoved) Object.assign(page, { currentTicket: null, ticketRevision: null, ticketLines: null })
    }
    toast(t('sync.basketEnded'))
    schedule()
  }

  /** Another window of this till may have stored its own. */
  const isStored = () => !cartChanged(envelope()?.cart, cartOf(page))

  return { schedule, freeze, follow, isStored }
}
