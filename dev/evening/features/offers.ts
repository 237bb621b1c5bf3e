/*
 * Gives the shop two lasting promotions, a fixed sum off tea and a percentage off tea and cake.
 * Afterwards it works out the discount of each sold line from the menu's own price rule, and
 * reports lines whose recorded promotion differs.
 */
import type { Promotion } from '../../../shared/schemas/promotions.ts'
import type { Feature } from '../feature.ts'

/** Promotions that last all day, alone and combined. */

const TEA_OFF = 2_000
const SWEET_OFF = 20
const OFFERS: readonly Promotion[] = [
  { id: 'tea', name: 'Tea time', type: 'fixed', value: TEA_OFF, itemIds: ['tea'] },
  { id: 'sweet', name: 'Sweet day', type: 'percent', value: SWEET_OFF, itemIds: ['tea', 'cake'] },
]

export const offers: Feature = {
  odds: 40,
  setUp({ state }) {
    state.promotions = [...OFFERS]
  },
  *findFaults({ shop, state }) {
    const lines = state().sales.flatMap((sale) => (sale.type === 'SALE' ? sale.lines : []))
    for (const line of lines.filter(({ itemId }) => OFFERS[1]?.itemIds?.includes(itemId))) {
      const price = shop.menu.find(({ id }) => id === line.itemId)?.linePrice(line) ?? 0
      const fixedDiscount = line.itemId === 'tea' ? TEA_OFF * line.quantity : 0
      // The percentage applies to what the fixed sum leaves. Two teas at 20,000 get 4,000 + 36,000
      // × 20 / 100 = 11,200 off.
      const discount = fixedDiscount + ((price - fixedDiscount) * SWEET_OFF) / 100
      if (line.promotion !== discount)
        yield {
          kind: 'not as offered',
          detail: `${line.quantity} ${line.name}: ${line.promotion} off, and not ${discount}`,
        }
    }
  },
}
