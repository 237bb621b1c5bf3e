import { findById } from '../../core/validate.ts'
import { isOrderTax, itemTaxClass } from '../../receipts/charges.ts'
import { resolveTaxes } from '../../sale/taxes.ts'
import type { State } from '../../state/model.ts'
import { orderTaxesIn } from './scales.ts'

/**
 * Finds the items that a store probably taxes wrongly: without a regional tax, because they have no tax class or it has
 * no tax, or with PPN beside it.
 */
export function findDoubtfulTaxes(state: State, storeId: string) {
  const items = state.items
    .filter((item) => item.active !== false && !item.deleted && item.kind !== 'value')
    .map((item) => ({
      category: findById(state.categories, item.categoryId),
      taxClass: itemTaxClass(state, item),
      taxes: resolveTaxes(state, item, storeId),
    }))
  const storeTaxes = orderTaxesIn(state, storeId)
  const taxedItems = items.filter(({ taxes }) => taxes.some(isOrderTax))
  const withTwoTaxes = taxedItems.filter(({ taxes }) => !taxes.every(isOrderTax))
  if (!storeTaxes.length) return { withoutClass: [], withoutTax: [], withTwoTaxes }

  // Where only some items are untaxed, somebody switched the tax off on them.
  const taxedCategories = new Set(taxedItems.map(({ category }) => category))
  const untaxedItems = items.filter(({ category }) => !taxedCategories.has(category))
  // A tax without a class may be meant for the items that have it.
  const isByClass = storeTaxes.some(({ taxClass }) => taxClass) || !taxedItems.length
  return {
    withoutClass: isByClass ? untaxedItems.filter(({ category }) => !category?.taxClass) : [],
    // No region's rate for activities is known, so that its proposal leaves this tax to the owner.
    withoutTax: untaxedItems.filter(
      ({ taxClass }) => taxClass && taxClass !== 'exempt' && !storeTaxes.some((tax) => tax.taxClass === taxClass),
    ),
    withTwoTaxes,
  }
}

export type DoubtfulItem = ReturnType<typeof findDoubtfulTaxes>['withTwoTaxes'][number]
