import { zonedDay } from '../../shared/core/time.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { TIME_ZONE } from '../i18n.ts'
import { type BasketMemory, emptyBasket } from './basket.ts'
import { type NetworkMemory, unheard } from './network.ts'
import { firstPage, openPage, type ScreenMemory } from './on-screen.ts'
import { nobodyYet, type SignedInMemory, signInAs, workIn } from './signed-in.ts'

/** The calendar day of an instant where the business is, whatever the device's own zone. */
export function dayOf(instant: string): string {
  return zonedDay(instant, TIME_ZONE)
}

/**
 * What this page shows and is ringing up: everybody reads it, and each part is changed by the functions of its file alone.
 * It ends with the page, but for what the envelope's cart saves.
 */
export type PageMemory = BasketMemory & SignedInMemory & NetworkMemory & ScreenMemory

/** Whoever makes a page, as a test does, may fill it. */
export const createPageMemory = () => ({ ...emptyBasket(), ...nobodyYet(), ...unheard(), ...firstPage() })

/** Opens a workspace on the page: who was at work in the last one is forgotten. */
export function enterWorkspace(page: PageMemory, state: State | undefined, operator?: string): void {
  workIn(page, state?.stores[0]?.id ?? MAIN_STORE)
  signInAs(page, operator ?? state?.staff[0]?.id ?? '', null)
  openPage(page, page.view)
}
