import { findById } from '../../shared/core/validate.ts'
import {
  attachCustomer,
  cartSnapshot,
  replaceBasket,
  resetBasket,
  restoreBasket,
  startNewOrder,
  unfreezePrices,
} from '../client/basket.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { setActiveStore } from '../client/signed-in.ts'
import type { Envelope } from '../device/envelope.ts'
import { cartChanged } from '../device/store/cart.ts'
import { endedLinesIn } from '../device/sync/ended-lines.ts'
import { t } from '../i18n.ts'

/** The Android app takes the whole workspace at each write, so a burst of taps is written once. */
const PAUSE = 100

/** The basket as it was before the page was left, in its shop. */
export function restoreCart(page: PageMemory, envelope: Envelope): void {
  const { cart, state } = envelope
  if (!cart) return
  restoreBasket(page, cart, envelope)
  if (state.stores.some((store) => store.id === cart.activeStore)) setActiveStore(page, cart.activeStore)
}

interface CartSaverDeps {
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
    const cart = cartSnapshot(page)
    if (!cartChanged(stored.cart, cart)) return
    try {
      // Another window may have sold this basket meanwhile: `follow` then ends it here too.
      await persist((latest) => (endedLinesIn(latest, cart).length ? latest : { ...latest, cart }))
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
    if (page.basketCatalogVersion !== next.catalogVersion) unfreezePrices(page)
    const [known, customers] = [before.state.customers, next.state.customers]
    const isDeleted = known !== customers && findById(known, page.customerId) && !findById(customers, page.customerId)
    if (isDeleted) {
      attachCustomer(page, '')
      schedule()
    }
    if (frozen || String(next.endedLines ?? '') === String(before.endedLines ?? '')) return
    const revision = ({ state }: Envelope) => findById(state.tickets, page.currentTicket)?.revision
    const ticketMoved = page.currentTicket !== null && revision(before) !== revision(next)
    const ended = endedLinesIn(next, { ...page, ...(ticketMoved && { ticketLines: null }) })
    if (!ended.length) return
    const left = page.basket.filter((line) => !ended.includes(line))
    if (!left.length) resetBasket(page)
    // What this window alone has added stays, as a basket of its own.
    else if (ticketMoved) startNewOrder(page, left, page.pendingTicketName)
    else replaceBasket(page, left)
    toast(t('sync.basketEnded'))
    schedule()
  }

  /** Whether this page's basket is the stored one: another window may have stored its own. */
  const isStored = () => !cartChanged(envelope()?.cart, cartSnapshot(page))

  return { schedule, freeze, follow, isStored }
}
