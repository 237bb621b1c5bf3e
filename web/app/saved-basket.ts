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

/** The Android app writes the whole workspace each time, so several taps are saved together. */
const SAVE_DELAY_MS = 100

/** Restores the basket from before the page was closed, and its store. An empty one may be of a former store. */
export function restoreCart(page: PageMemory, envelope: Envelope): void {
  const { cart, state } = envelope
  if (!cart) return
  restoreBasket(page, cart, envelope)
  if (!page.basket.length) return
  if (state.stores.some((store) => store.id === cart.activeStore)) setActiveStore(page, cart.activeStore)
}

interface CartSaverDeps {
  page: PageMemory
  envelope(): Envelope | null
  /** Without a till, this page has no basket. The stored one is of a till in another window. */
  hasTill(): boolean
  persist(change: (envelope: Envelope) => Envelope): Promise<void>
  showError(error: unknown): void
  toast(message: string): void
}

export function createCartSaver({ page, envelope, hasTill, persist, showError, toast }: CartSaverDeps) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let frozen = false

  async function save(): Promise<void> {
    const stored = envelope()
    if (!stored || frozen || !hasTill()) return
    const cart = cartSnapshot(page)
    if (!cartChanged(stored.cart, cart)) return
    try {
      // If another window has sold this basket, `followWorkspace` ends it here, too.
      await persist((latest) => (endedLinesIn(latest, cart).length ? latest : { ...latest, cart }))
    } catch (error) {
      showError(error)
    }
  }

  function scheduleSave(): void {
    clearTimeout(timer)
    if (envelope() && !frozen) timer = setTimeout(save, SAVE_DELAY_MS)
  }

  /** Stops saving, or allows it again. Saving during a sale would restore its basket. */
  function freeze(isFrozen: boolean): void {
    clearTimeout(timer)
    frozen = isFrozen
  }

  /** Removes outdated prices, a deleted customer, and lines that another window has sold or saved as a ticket. */
  function followWorkspace(previous: Envelope, next: Envelope): void {
    if (page.basketCatalogVersion !== next.catalogVersion) unfreezePrices(page)
    const [previousCustomers, customers] = [previous.state.customers, next.state.customers]
    const isDeleted =
      previousCustomers !== customers &&
      findById(previousCustomers, page.customerId) &&
      !findById(customers, page.customerId)
    if (isDeleted) {
      attachCustomer(page, '')
      scheduleSave()
    }
    if (frozen || String(next.endedLines ?? '') === String(previous.endedLines ?? '')) return
    const revision = ({ state }: Envelope) => findById(state.tickets, page.currentTicket)?.revision
    const hasTicketChanged = page.currentTicket !== null && revision(previous) !== revision(next)
    const ended = endedLinesIn(next, { ...page, ...(hasTicketChanged && { ticketLines: null }) })
    if (!ended.length) return
    const remaining = page.basket.filter((line) => !ended.includes(line))
    if (!remaining.length) resetBasket(page)
    // Lines that were added only here become a basket of their own.
    else if (hasTicketChanged) startNewOrder(page, remaining, page.pendingTicketName)
    else replaceBasket(page, remaining)
    toast(t('sync.basketEnded'))
    scheduleSave()
  }

  /** False if another window has stored its own basket. */
  const isStored = () => !hasTill() || !cartChanged(envelope()?.cart, cartSnapshot(page))

  return { scheduleSave, freeze, followWorkspace, isStored }
}
