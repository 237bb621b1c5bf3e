/*
 * Works out which set menus could replace lines of the basket, shows the first as a button, and
 * swaps the lines when it is tapped. The button and the tap both go through `candidates`, which
 * rules out baskets that can't be converted before it prices anything. Its result is memoized, so
 * a redraw of an unchanged basket costs little.
 */
import { type MenuCandidate, menuCandidates } from '../../shared/catalogue/menu-suggestion.ts'
import { isMenu } from '../../shared/catalogue/menus.ts'
import { clone } from '../../shared/core/json.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import type { State } from '../../shared/state/model.ts'
import { replaceBasket } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type Content, html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { createMemo, toMinute } from '../ui/memo.ts'
import type { Basket } from './basket.ts'

/** Offers to convert the basket to a set menu if that is cheaper for the guest. */

interface MenuSuggestDeps {
  basket: Pick<Basket, 'catalogState' | 'salePayload' | 'priceSale'>
  scheduleCart(): void
}

type SuggestClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'render' | 'toast' | 'uid' | 'now'>

const NO_CANDIDATES: readonly MenuCandidate[] = []

export function createMenuSuggestUI(client: SuggestClient, { basket, scheduleCart }: MenuSuggestDeps) {
  const { page, t } = client
  const memo = createMemo<readonly MenuCandidate[]>()

  // The store's setting and the kitchen orders come from the live state, but the menus from the
  // catalogue that prices the basket. Just an explicit `false` switches the offers off: a store
  // without the setting has them.
  function isEnabled(priced: State): boolean {
    const { state } = client
    if (findById(state.stores, page.activeStore)?.menuSuggest === false) return false
    // Dishes that were sent to the kitchen would have to be cancelled and sent again.
    const { currentTicket } = page
    // The ticket is checked first, because a kitchen order without a ticket has a null `ticketId`,
    // which would equal the null of a basket without one.
    if (currentTicket && state.kitchenOrders.some((order) => order.ticketId === currentTicket)) return false
    return priced.items.some((item) => isMenu(item) && item.active !== false && !item.deleted)
  }

  function candidates(): readonly MenuCandidate[] {
    if (!page.basket.length) return NO_CANDIDATES
    const priced = basket.catalogState()
    if (!isEnabled(priced)) return NO_CANDIDATES
    // Read once, so that the memo's key and the prices are of the same moment.
    const at = client.now()
    // Sets that were added since the basket was started can't be sold in it.
    const isInCatalog = ({ itemId }: MenuCandidate) => rowById((page.basketCatalog ?? priced).items, itemId)
    // The payload is compared as text, since a new object with the same content would look like a
    // change. The time goes through `toMinute`, as the raw clock would differ at nearly every
    // redraw.
    return memo([priced, JSON.stringify(basket.salePayload()), toMinute(at)], () =>
      menuCandidates(priced, page.basket, {
        storeId: page.activeStore,
        at,
        newId: client.uid(),
        // The amount to pay, since punch cards pay for single dishes but not for sets.
        total: (lines) => amountToCollect(basket.priceSale(basket.salePayload(lines))),
      }).filter(isInCatalog),
    )
  }

  function chip(): Content {
    const [best] = candidates()
    if (!best) return null
    const text = t('menu.convert', { amount: client.money(best.saving) })
    return html`<button type="button" class="chip" data-action="menu-convert" data-id="${best.itemId}" data-saving="${best.saving}">${uiIcon('percent')}${text}</button>`
  }

  // Looks the offer up again instead of relying on what was drawn: the basket may have changed
  // since, and then nothing happens.
  function convert({ dataset }: HTMLElement): void {
    const offer = candidates().find(({ itemId }) => itemId === dataset.id)
    if (!offer) return
    // A copy, so that later changes to the basket's lines can't reach the memoized offer.
    replaceBasket(page, clone(offer.lines))
    client.render()
    scheduleCart()
    client.toast(t('menu.converted', { name: offer.name }))
  }

  return { chip, candidates, actions: { 'menu-convert': convert } } satisfies Screen & Record<string, unknown>
}
