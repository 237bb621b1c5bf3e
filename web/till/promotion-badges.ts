/*
 * Builds the small promotion labels as markup, for an item's tile and for a line. A tile's label
 * is worked out from the running promotions that target the item, a line's from the promotions
 * kept on the line itself. Both return false if there is nothing to show.
 */
import { promotionLabel, promotionTargets } from '../../shared/catalogue/promotions.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Promotion } from '../../shared/schemas/promotions.ts'
import { html, type Markup } from '../ui/html.ts'

/** What runs on an item, and what a line received, in a few words. */
export function createPromotionBadges(money: (amount: number) => string) {
  /** `live` are the promotions running now. */
  function tileBadge(item: Item, live: readonly Promotion[]): Markup | false {
    const own = live.length ? live.filter((promotion) => promotionTargets(promotion, item)) : []
    const [first] = own
    if (!first) return false
    const names = own.map((promotion) => promotion.name).join(' + ')
    // With three matching promotions, the badge names the first and adds “+2”, while its title
    // lists the three names.
    const others = own.length > 1 && ` +${own.length - 1}`
    return html`<span class="promo-badge" data-promotion="${first.id}" title="${names}">${promotionLabel(first, money)} ${first.name}${others}</span>`
  }

  function lineBadge({ promotions }: Pick<SaleLine, 'promotions'>): Markup | false {
    if (!promotions?.length) return false
    // A line names its promotions in full, without shortening them to a count.
    const labels = promotions.map((promotion) => `${promotion.name} ${promotionLabel(promotion, money)}`)
    return html`<span class="promo-badge">${labels.join(' + ')}</span>`
  }

  return { tileBadge, lineBadge }
}
