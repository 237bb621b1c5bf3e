import { findById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { Goods } from '../stock/goods.ts'
import { itemHasVariants } from '../stock/ledger.ts'
import { isMenu } from './menus.ts'

const isOff = (row: { active?: boolean } | undefined) => row?.active === false

/** False for a choice from before its item had variants, which doesn't say what to sell. */
function isOnSale(item: Item | undefined, { variantId }: Goods): boolean {
  if (!item || isOff(item)) return false
  const variant = findById(item.variants, variantId)
  return variant ? !isOff(variant) : !variantId && !itemHasVariants(item)
}

/**
 * Names of the products and options that can't be sold once the item is saved like this: they need it, or a variant
 * that is switched off, or a step of a set menu has too few choices left.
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
  const lacksChoices = (menu: Item, version: Item) =>
    isMenu(menu) &&
    menu.menu.steps.some(({ min, choices }) => {
      const findItem = (id: string) => (id === version.id ? version : findById(items, id))
      const onSale = choices.filter((choice) => isOnSale(findItem(choice.itemId), choice))
      // Each can be chosen once, but an only choice stands for the whole quantity.
      return onSale.length < (choices.length === 1 ? Math.min(min, 1) : min)
    })
  const products = items.filter(
    (item) =>
      !isOff(item) &&
      !item.deleted &&
      (item.components?.some(isBlocked) || (lacksChoices(item, editedItem) && !lacksChoices(item, stored))),
  )
  const options = modifierGroups.flatMap((group) =>
    group.options.filter(({ ingredient }) => ingredient && isBlocked(ingredient)),
  )
  return [...products, ...options].map(({ name }) => name)
}
