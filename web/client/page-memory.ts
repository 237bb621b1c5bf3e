import { zonedDay } from '../../shared/core/time.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { TIME_ZONE } from '../i18n.ts'
import { type BasketMemory, emptyBasket } from './basket.ts'
import { initialNetwork, type NetworkMemory } from './network.ts'
import { initialScreen, openPage, type ScreenMemory } from './on-screen.ts'
import { initialSignIn, type SignedInMemory, setActiveStore, signInAs } from './signed-in.ts'

/** The calendar day in the business's time zone, not the device's. */
export function dayOf(instant: string): string {
  return zonedDay(instant, TIME_ZONE)
}

/**
 * The state of this page. Everything may read it, but each part is changed only by the functions of its own file. It is
 * lost when the page closes, except for what the envelope's cart saves.
 */
export type PageMemory = BasketMemory & SignedInMemory & NetworkMemory & ScreenMemory

/** Writable, so that tests can fill it. */
export const createPageMemory = () => ({
  ...emptyBasket(),
  ...initialSignIn(),
  ...initialNetwork(),
  ...initialScreen(),
})

/** Opens a workspace on the page, and signs out the last operator. */
export function enterWorkspace(page: PageMemory, state: State | undefined, operator?: string): void {
  setActiveStore(page, state?.stores[0]?.id ?? MAIN_STORE)
  signInAs(page, operator ?? state?.staff[0]?.id ?? '', null)
  openPage(page, page.view)
}
