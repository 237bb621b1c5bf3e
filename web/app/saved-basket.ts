import { clone } from '../../shared/core/json.ts'
import { cartChanged } from '../device/cart.ts'
import type { CartSnapshot, Envelope } from '../device/envelope.ts'
import type { PageMemory } from './client.ts'
import { resetBasket } from './page-memory.ts'

/** Each write stores the whole workspace, so a burst of taps is written once. */
const PAUSE = 100

function cartOf(page: PageMemory): CartSnapshot {
  const { basket, basketDiscount, ticketRevision, ticketVersion, ticketLines, currentTicket } = page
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
  }
}

/** The basket as it was before the page was left. */
export function restoreCart(page: PageMemory, envelope: Envelope): void {
  const { cart, catalogVersion = null, state } = envelope
  if (!cart) return
  page.basket = cart.basket ?? []
  page.customerId = cart.customerId ?? ''
  page.basketDiscount = cart.basketDiscount ?? 0
  page.diningOption = cart.diningOption || 'takeaway'
  page.basketNote = cart.basketNote ?? ''
  page.currentTicket = cart.currentTicket ?? null
  page.ticketRevision = cart.ticketRevision ?? null
  page.ticketVersion = cart.ticketVersion ?? null
  page.ticketLines = cart.ticketLines ?? null
  page.redeemedPoints = cart.redeemedPoints ?? 0
  page.basketCatalogVersion = cart.basketCatalogVersion ?? catalogVersion
  page.basketCatalog = cart.basketCatalog ?? null
  if (state.stores.some((store) => store.id === cart.activeStore)) page.activeStore = cart.activeStore
}

export interface CartSaverDeps {
  page: PageMemory
  envelope(): Envelope | null
  persist(change: (envelope: Envelope) => Envelope): Promise<void>
  showError(error: unknown): void
}

export function createCartSaver({ page, envelope, persist, showError }: CartSaverDeps) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let frozen = false

  async function save(): Promise<void> {
    const stored = envelope()
    if (!stored || frozen) return
    const cart = cartOf(page)
    if (!cartChanged(stored.cart, cart)) return
    try {
      await persist((latest) => ({ ...latest, cart }))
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

  /** Lets go of a basket that another window, which had opened it too, has sold or saved as a ticket. */
  function follow(before: Envelope, { endedLines = [] }: Envelope): void {
    // A ticket that was laid aside and opened again holds the same lines.
    if (String(endedLines) === String(before.endedLines ?? '')) return
    const ended = page.basket.length > 0 && page.basket.every((line) => endedLines.includes(line.id ?? ''))
    if (ended && !frozen) resetBasket(page)
  }

  return { schedule, freeze, follow }
}
