import { type MenuCandidate, menuCandidates } from '../../shared/catalogue/menu-suggestion.ts'
import { isMenu } from '../../shared/catalogue/menus.ts'
import { clone } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import type { State } from '../../shared/state/model.ts'
import { replaceBasket } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type Content, html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { minuteOf, remembered } from '../ui/remembered.ts'
import type { Basket } from './basket.ts'

/** Offers to sell what stands in the basket as a set menu, where that is cheaper for the guest. */

interface MenuSuggestDeps {
  basket: Pick<Basket, 'catalogState' | 'salePayload' | 'tried'>
  scheduleCart(): void
}

type SuggestClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'render' | 'toast' | 'uid' | 'now'>

const NONE: readonly MenuCandidate[] = []

export function createMenuSuggestUI(client: SuggestClient, { basket, scheduleCart }: MenuSuggestDeps) {
  const { page, t } = client
  const known = remembered<readonly MenuCandidate[]>()

  function isOn(priced: State): boolean {
    const { state } = client
    if (findById(state.stores, page.activeStore)?.menuSuggest === false) return false
    // What the kitchen has already would have to be cancelled there and sent again.
    const { currentTicket } = page
    if (currentTicket && state.kitchenOrders.some((order) => order.ticketId === currentTicket)) return false
    return priced.items.some((item) => isMenu(item) && item.active !== false && !item.deleted)
  }

  function candidates(): readonly MenuCandidate[] {
    if (!page.basket.length) return NONE
    const priced = basket.catalogState()
    if (!isOn(priced)) return NONE
    const at = client.now()
    // Promotions start and end on the minute.
    return known([priced, JSON.stringify(basket.salePayload()), minuteOf(at)], () =>
      menuCandidates(priced, page.basket, {
        storeId: page.activeStore,
        at,
        newId: client.uid(),
        // What the guest pays: a punch card may pay for a dish by itself, and for no set.
        total: (lines) => amountToCollect(basket.tried(basket.salePayload(lines))),
      }),
    )
  }

  function chip(): Content {
    const [best] = candidates()
    if (!best) return null
    const text = t('menu.convert', { amount: client.money(best.saving) })
    return html`<button type="button" class="chip" data-action="menu-convert" data-id="${best.itemId}" data-saving="${best.saving}">${uiIcon('percent')}${text}</button>`
  }

  function convert({ dataset }: HTMLElement): void {
    const offer = candidates().find(({ itemId }) => itemId === dataset.id)
    if (!offer) return
    replaceBasket(page, clone(offer.lines))
    client.render()
    scheduleCart()
    client.toast(t('menu.converted', { name: offer.name }))
  }

  return { chip, candidates, actions: { 'menu-convert': convert } } satisfies Screen & Record<string, unknown>
}
