import { fail } from '../core/errors.ts'
import { allocate, includedTax, percentOf, sum } from '../core/money.ts'
import { findById, isActive } from '../core/validate.ts'
import { includedChargeLine, isOrderTax, itemTaxClass } from '../receipts/charges.ts'
import type { Tax } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { updateLineTotals } from './line-totals.ts'
import type { SaleLine, TaxDetail } from './rows.ts'

/** An order tax may be limited to some stores. */
const appliesIn = (tax: Tax, storeId: string): boolean => !tax.storeIds?.length || tax.storeIds.includes(storeId)

/**
 * How much a regional tax says about the items that have it. The café preset ticks the restaurant tax on all, and gives
 * its class to their categories. Without a class it was added by hand, perhaps beside the one of the region.
 */
function precision(tax: Tax, taxClass: string): number {
  if (!tax.taxClass) return 0
  if (tax.taxClass === 'food_beverage') return 1
  return tax.taxClass === taxClass ? 3 : 2
}

/**
 * Returns the taxes of the item in their order, then the order taxes of its fiscal class. Of all these order taxes, only
 * the most precise are due: rooms pay the hotel tax, and the restaurant tax where there is none.
 */
export function resolveTaxes(
  state: State,
  item: Pick<Item, 'taxIds' | 'taxClass' | 'categoryId'>,
  storeId: string,
): Tax[] {
  const taxClass = itemTaxClass(state, item)
  const itemTaxes = [...new Set(item.taxIds)].flatMap((id) => findById(state.taxes, id) ?? []).filter(isActive)
  // The café preset adds its tax to all items, also to those that became exempt later. Third-party servers charge it.
  const isOwed = (tax: Tax) => !isOrderTax(tax) || (taxClass !== 'exempt' && appliesIn(tax, storeId))
  const ownTaxes = state.thirdParty ? itemTaxes : itemTaxes.filter(isOwed)
  const isTargeted = (tax: Tax) => isOrderTax(tax) && tax.taxClass === taxClass && appliesIn(tax, storeId)
  const classTaxes = taxClass ? state.taxes.filter((tax) => isTargeted(tax) && isActive(tax)) : []
  const targeted = classTaxes.filter((tax) => !ownTaxes.includes(tax))
  const taxes = [...ownTaxes, ...targeted.sort((a, b) => (a.id < b.id ? -1 : 1))]
  if (state.thirdParty) return taxes
  const highestPrecision = Math.max(...taxes.filter(isOrderTax).map((tax) => precision(tax, taxClass)))
  return taxes.filter((tax) => !isOrderTax(tax) || precision(tax, taxClass) === highestPrecision)
}

function taxDetail({ id, name, rate }: Tax, included: boolean, amount: number): TaxDetail {
  return { taxId: id, name, rate, included, amount }
}

/** Extracts inclusive taxes from the amount together, and adds exclusive ones one by one. */
export function lineTaxDetails(taxable: number, taxes: readonly Tax[]): TaxDetail[] {
  const inclusive = taxes.filter((tax) => tax.included)
  const rates = inclusive.map((tax) => tax.rate)
  const shares = allocate(includedTax(taxable, sum(rates)), rates)
  return [
    ...inclusive.map((tax, index) => taxDetail(tax, true, shares[index] ?? 0)),
    ...taxes.filter((tax) => !tax.included).map((tax) => taxDetail(tax, false, percentOf(taxable, tax.rate))),
  ]
}

/** Writes the line taxes on a line. Returns its order taxes, which are computed for the whole order. */
export function applyLineTaxes(state: State, store: Store, line: SaleLine, taxes: readonly Tax[], path: string): Tax[] {
  const orderTaxes = taxes.filter(isOrderTax)
  const lineTaxes = taxes.filter((tax) => !isOrderTax(tax))
  if (lineTaxes.length && includedChargeLine(state, store, line, orderTaxes)) {
    fail(
      'TAX_MIX_UNSUPPORTED',
      `${path}: "${line.name}" has its own tax while the store prices include service and order taxes`,
    )
  }
  line.taxDetails = lineTaxDetails(line.taxable, lineTaxes)
  updateLineTotals(line)
  return orderTaxes
}
