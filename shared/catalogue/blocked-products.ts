import { findById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { Goods } from '../stock/goods.ts'

const isOff = (row: { active?: boolean } | undefined) => row?.active === false

/**
 * Names of the products and options that can't be sold once the item is saved like this: they need it, or a variant
 * that is switched off.
 */
export function namesBlockedBy(
  { items, modifierGroups }: Pick<State, 'items' | 'modifierGroups'>,
  editedItem: Item,
): string[] {
  const stored = findById(items, editedItem.id)
  if (!stored || isOff(stored)) return []
  const isBlocked = ({ itemId, variantId }: Goods) => {
    if (itemId !== editedItem.id) return false
    const findVariant = (item: Item) => findById(item.variants, variantId)
    return isOff(editedItem) || (isOff(findVariant(editedItem)) && !isOff(findVariant(stored)))
  }
  const products = items.filter((item) => !isOff(item) && !item.deleted && item.components?.some(isBlocked))
  const options = modifierGroups.flatMap((group) =>
    group.options.filter(({ ingredient }) => ingredient && isBlocked(ingredient)),
  )
  return [...products, ...options].map(({ name }) => name)
}
