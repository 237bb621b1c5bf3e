import { findById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { Goods } from '../stock/goods.ts'

const isOff = (row: { active?: boolean } | undefined) => row?.active === false

/** What can't be sold any more once an item is saved so: the products and the options that need it, or a size of it. */
export function stoppedBy({ items, modifierGroups }: Pick<State, 'items' | 'modifierGroups'>, next: Item): string[] {
  const stored = findById(items, next.id)
  if (!stored || isOff(stored)) return []
  const stops = ({ itemId, variantId }: Goods) => {
    if (itemId !== next.id) return false
    const size = (item: Item) => findById(item.variants, variantId)
    return isOff(next) || (isOff(size(next)) && !isOff(size(stored)))
  }
  const products = items.filter((item) => !isOff(item) && !item.deleted && item.components?.some(stops))
  const options = modifierGroups.flatMap((group) =>
    group.options.filter(({ ingredient }) => ingredient && stops(ingredient)),
  )
  return [...products, ...options].map(({ name }) => name)
}
