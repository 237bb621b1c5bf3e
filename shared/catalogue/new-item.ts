import { isOrderTax, serviceExempt } from '../sale/charges.ts'
import type { Item } from '../schemas/items.ts'
import type { TaxClass } from '../schemas/validators.ts'
import type { State } from '../state/model.ts'

/** How a new item starts where nobody says it: as most others of its shop are. */

const most = (items: readonly Item[], is: (item: Item) => boolean) => items.filter(is).length * 2 >= items.length

/** In a shop that counts little, a new item would be out of stock before it was ever sold. */
export function countsStock({ items, settings }: Pick<State, 'items'> & Partial<Pick<State, 'settings'>>): boolean {
  // A set menu and value to spend later are never counted, in any shop.
  const sold = items.filter((item) => !item.deleted && !item.menu && item.kind !== 'value')
  // The first goods of a shop are counted, those of a café aren't.
  if (!sold.length) return settings?.businessType === 'shop'
  return most(sold, (item) => item.trackStock !== false)
}

/**
 * The fiscal class of a new category, where the shop's taxes go by class: without one its dishes would be sold untaxed.
 * `first` is the class of the shop's first categories.
 */
export function usualClass({ categories, taxes }: Pick<State, 'categories' | 'taxes'>, first?: TaxClass) {
  const classes = categories.flatMap(({ taxClass }) => taxClass || [])
  const usual = classes.find((one) => classes.filter((other) => other === one).length * 2 >= categories.length)
  if (usual || classes.length) return usual
  return taxes.some((tax) => tax.active !== false && tax.taxClass === first) ? first : undefined
}

const dishesOf = (state: State) =>
  state.items.filter((item) => !item.deleted && item.kind !== 'value' && !serviceExempt(state, item))

/**
 * The dishes of a shop with its first tax on them, the restaurant tax: whoever adds it means all that is sold, and would
 * owe it on what nobody ticked. One of several taxes may be meant for some, which are then ticked.
 */
export function firstTaxed(state: State, id: string): Array<Pick<Item, 'id' | 'taxIds'>> {
  const [tax, other] = state.taxes.filter(({ active }) => active !== false)
  if (tax?.id !== id || other || !isOrderTax(tax)) return []
  return dishesOf(state).map((item) => ({ id: item.id, taxIds: [...new Set([...(item.taxIds ?? []), id])] }))
}

/** The restaurant tax, where dishes carry it: the next dish would be sold without. */
export function usualTaxes(state: State): string[] {
  const dishes = dishesOf(state)
  return state.taxes
    .filter(({ kind, active }) => kind === 'pb1' && active !== false)
    .map((tax) => tax.id)
    .filter((id) => most(dishes, ({ taxIds = [] }) => taxIds.includes(id)))
}
