import { isOrderTax, serviceExempt } from '../receipts/charges.ts'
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

/** What a tax may be owed on: the restaurant tax spares goods that are no service. */
const taxable = (state: State, tax: { kind?: string }) =>
  state.items.filter(
    (item) => !item.deleted && item.kind !== 'value' && !(isOrderTax(tax) && serviceExempt(state, item)),
  )

/**
 * All that a shop sells, with its first tax on it: whoever adds it may mean everything, and would owe it on what nobody
 * ticked. One of several taxes may be meant for some, which are then ticked.
 */
export function firstTaxed(state: State, id: string): Array<Pick<Item, 'id' | 'taxIds'>> {
  const [tax, other] = state.taxes.filter(({ active }) => active !== false)
  if (tax?.id !== id || other) return []
  return taxable(state, tax).map((item) => ({ id: item.id, taxIds: [...new Set([...(item.taxIds ?? []), id])] }))
}

/** The taxes that most others carry: the next item would be sold without. Before the first, only one that stands alone is sure. */
export function usualTaxes(state: State): (row: Pick<Item, 'categoryId'>) => string[] {
  const active = state.taxes.filter((tax) => tax.active !== false)
  const usual = active.filter((tax) => {
    const sold = taxable(state, tax)
    const known = tax.kind === 'pb1' || (tax.kind !== 'order' && (sold.length > 0 || active.length === 1))
    return known && most(sold, ({ taxIds = [] }) => taxIds.includes(tax.id))
  })
  return (row) => usual.filter((tax) => !isOrderTax(tax) || !serviceExempt(state, row)).map((tax) => tax.id)
}
