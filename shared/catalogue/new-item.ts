import { findById, isActive } from '../core/validate.ts'
import { isOrderTax, orderTaxClass, serviceExempt } from '../receipts/charges.ts'
import type { Tax } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { TaxClass } from '../schemas/validators.ts'
import type { State } from '../state/model.ts'

/**
 * Defaults of new items and categories: they start like most others in the shop. Also the tax class of items that are
 * exceptions in their category.
 */

const isTrueForMost = (items: readonly Item[], isMatch: (item: Item) => boolean) =>
  items.filter(isMatch).length * 2 >= items.length

/** False in a shop that tracks little stock: there, a new item would be out of stock before its first sale. */
export function tracksStockByDefault({
  items,
  settings,
}: Pick<State, 'items'> & Partial<Pick<State, 'settings'>>): boolean {
  // Set menus and value items never have stock.
  const goods = items.filter((item) => !item.deleted && !item.menu && item.kind !== 'value')
  // The first goods of a shop have stock, those of a café don't.
  if (!goods.length) return settings?.businessType === 'shop'
  return isTrueForMost(goods, (item) => item.trackStock !== false)
}

/**
 * The tax class of a new category, without which its dishes might be sold untaxed. `initialClass` is for a shop whose
 * categories have none yet, if one of its taxes is for that class.
 */
export function defaultTaxClass({ categories, taxes }: Pick<State, 'categories' | 'taxes'>, initialClass?: TaxClass) {
  const classes = categories.flatMap(({ taxClass }) => taxClass || [])
  const commonClass = classes.find((a) => classes.filter((b) => b === a).length * 2 >= categories.length)
  if (commonClass || classes.length) return commonClass
  return taxes.some((tax) => tax.active !== false && tax.taxClass === initialClass) ? initialClass : undefined
}

/** The tax class of a category. One that is created with its item will have the usual class. */
function categoryTaxClass(state: State, id: Item['categoryId'] | undefined): TaxClass | undefined {
  const category = findById(state.categories, id)
  return id && !category ? defaultTaxClass(state) : category?.taxClass
}

/** Items that a tax may apply to: the restaurant tax excludes goods that aren't a service. */
const taxableItems = (state: State, tax: { kind?: string }) =>
  state.items.filter(
    (item) => !item.deleted && item.kind !== 'value' && !(isOrderTax(tax) && serviceExempt(state, item)),
  )

/**
 * Returns the taxable items with the tax added, or none unless it is the shop's only active tax. The first tax is
 * probably meant for everything, and would be owed on items without it, too. One of several taxes may be for some items
 * only.
 */
export function itemsWithFirstTax(state: State, id: string): Array<Pick<Item, 'id' | 'taxIds'>> {
  const [tax, secondTax] = state.taxes.filter(({ active }) => active !== false)
  if (tax?.id !== id || secondTax) return []
  return taxableItems(state, tax).map((item) => ({ id: item.id, taxIds: [...new Set([...(item.taxIds ?? []), id])] }))
}

/**
 * Returns a function for the tax ids of a new item: those that most others have. Before the first item, a tax is
 * certain only if there is no other.
 */
export function createTaxDefaults(state: State): (row: Pick<Item, 'categoryId'>) => string[] {
  const active = state.taxes.filter((tax) => tax.active !== false)
  const commonTaxes = active.filter((tax) => {
    const items = taxableItems(state, tax)
    const isCertain = tax.kind === 'pb1' || (tax.kind !== 'order' && (items.length > 0 || active.length === 1))
    return isCertain && isTrueForMost(items, ({ taxIds = [] }) => taxIds.includes(tax.id))
  })
  // PPN isn't due on what bears a regional tax, such as the first dishes in a shop that sells goods.
  return (row) => {
    const taxClass = categoryTaxClass(state, row.categoryId)
    const isRegional = active.some((tax) => isOrderTax(tax) && tax.taxClass && tax.taxClass === taxClass)
    const isUsual = (tax: Tax) => (isOrderTax(tax) ? taxClass !== 'exempt' && !serviceExempt(state, row) : !isRegional)
    return commonTaxes.filter(isUsual).map((tax) => tax.id)
  }
}

type TaxedItem = Partial<Pick<Item, 'taxIds' | 'taxClass' | 'categoryId'>>

/** The own class of an item after it was moved: it was an exception in a category, and stays one among the like. */
function keptTaxClass(state: State, item: TaxedItem, categoryId: TaxedItem['categoryId']): TaxClass | undefined {
  const isAlike = categoryTaxClass(state, categoryId) === categoryTaxClass(state, item.categoryId)
  return isAlike ? item.taxClass : undefined
}

/** The class of an item in a category that it is moved to, or of a new one. */
export const taxClassIn = (state: State, item: TaxedItem, categoryId: TaxedItem['categoryId']): TaxClass | undefined =>
  keptTaxClass(state, item, categoryId) ?? categoryTaxClass(state, categoryId)

/**
 * Returns the own class of an item that makes it bear the regional taxes that are switched on in its form (`taxIds`).
 * `shown` has those that it had before, when the form was opened.
 */
export function editedTaxClass(state: State, item: TaxedItem, shown: TaxedItem): { taxClass: TaxClass | null } {
  const regionalTaxes = state.taxes.filter((tax) => isOrderTax(tax) && isActive(tax))
  const isOn = ({ id }: Tax) => item.taxIds?.includes(id) === true
  const isSwitched = (tax: Tax) => isOn(tax) !== (shown.taxIds?.includes(tax.id) === true)
  if (!regionalTaxes.some(isSwitched)) return { taxClass: keptTaxClass(state, shown, item.categoryId) ?? null }
  const categoryClass = categoryTaxClass(state, item.categoryId)
  const categoryTaxes = regionalTaxes.filter(({ taxClass }) => taxClass && taxClass === categoryClass)
  const chosenTax = categoryTaxes.find(isOn) ?? regionalTaxes.find(isOn)
  // A category without a class may get one later.
  if (!chosenTax) return { taxClass: categoryTaxes.length || !categoryClass ? 'exempt' : null }
  const chosenClass = orderTaxClass(chosenTax)
  const isByClass = categoryTaxes.length > 0 || categoryClass === 'exempt'
  return { taxClass: isByClass && chosenClass !== categoryClass ? chosenClass : null }
}

/**
 * Returns the changes to items when their category gets another class. If the former tax was switched off on all of them,
 * such as the restaurant tax on rooms, they bear the new one.
 */
export function itemsOfNewClass(state: State, categoryId: string): Array<{ id: string; taxClass: null }> {
  const items = state.items.filter((item) => item.categoryId === categoryId && !item.deleted && item.kind !== 'value')
  return items.every(({ taxClass }) => taxClass === 'exempt') ? items.map(({ id }) => ({ id, taxClass: null })) : []
}
