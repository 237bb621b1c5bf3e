import type { Promotion } from '../../../shared/schemas/promotions.ts'
import type { Feature } from '../feature.ts'

/** Some dishes are cheaper all day, and guests have read by how much. */

const TEA_OFF = 2_000
const SWEET_OFF = 20
const OFFERS: readonly Promotion[] = [
  { id: 'tea', name: 'Tea time', type: 'fixed', value: TEA_OFF, itemIds: ['tea'] },
  { id: 'sweet', name: 'Sweet day', type: 'percent', value: SWEET_OFF, itemIds: ['tea', 'cake'] },
]

export const offers: Feature = {
  odds: 40,
  opens({ state }) {
    state.promotions = [...OFFERS]
  },
  *reads({ shop, state }) {
    const lines = state().sales.flatMap((sale) => (sale.type === 'SALE' ? sale.lines : []))
    for (const line of lines.filter(({ itemId }) => OFFERS[1]?.itemIds?.includes(itemId))) {
      const price = shop.menu.find(({ id }) => id === line.itemId)?.costs(line) ?? 0
      const each = line.itemId === 'tea' ? TEA_OFF * line.quantity : 0
      const off = each + ((price - each) * SWEET_OFF) / 100
      if (line.promotion !== off)
        yield { kind: 'not as offered', detail: `${line.quantity} ${line.name}: ${line.promotion} off, and not ${off}` }
    }
  },
}
