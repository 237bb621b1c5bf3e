import { zonedDay } from '../../shared/core/time.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { TIME_ZONE } from '../i18n.ts'
import { PAGE_SIZE } from '../ui/states.ts'
import { emptyBasket } from './basket.ts'
import type { PageMemory } from './client.ts'
import { unheard } from './network.ts'
import { nobodyYet, signInAs, workIn } from './signed-in.ts'

/** The calendar day of an instant where the business is, whatever the device's own zone. */
export function dayOf(instant: string): string {
  return zonedDay(instant, TIME_ZONE)
}

/** Whoever makes a page may fill it as they like; all others read it. */
export function createPageMemory(): PageMemory &
  ReturnType<typeof emptyBasket> &
  ReturnType<typeof nobodyYet> &
  ReturnType<typeof unheard> {
  return {
    view: 'pos',
    tab: '',
    search: '',
    category: 'all',
    listLimit: PAGE_SIZE,
    filters: '1',
    ...emptyBasket(),
    ...nobodyYet(),
    busy: false,
    ...unheard(),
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
  workIn(page, state?.stores[0]?.id ?? MAIN_STORE)
  signInAs(page, operator ?? state?.staff[0]?.id ?? '', null)
  Object.assign(page, {
    tab: '',
    search: '',
    navOpen: false,
    operatorMenu: false,
  })
}
