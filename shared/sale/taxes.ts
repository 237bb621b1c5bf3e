import { fail } from '../core/errors.ts'
import { allocate, includedTax, percentOf, sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { includedChargeLine, isOrderTax, itemTaxClass } from '../receipts/charges.ts'
import type { Tax } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { retotal } from './line-totals.ts'
import type { SaleLine, TaxDetail } from './rows.ts'

/** An order tax limited to some stores is charged in no other, however an item came by it. */
function appliesIn(tax: Tax, storeId: string): boolean {
  return !isOrderTax(tax) || !tax.storeIds?.length || tax.storeIds.includes(storeId)
}

/** The taxes a sold item carries: its own in their order, then the order taxes that target its fiscal class. */
export function resolveTaxes(state: State, item: Item, storeId: string): Tax[] {
  const charged = (tax: Tax | undefined) => tax !== undefined && tax.active !== false && appliesIn(tax, storeId)
  const taxClass = itemTaxClass(state, item)
  const ticked = [...new Set(item.taxIds)].map((id) => findById(state.taxes, id)).filter((tax) => charged(tax)) as Tax[]
  // The café preset ticks its tax on everything: what was exempted since is free of it.
  const own = taxClass === 'exempt' ? ticked.filter((tax) => !isOrderTax(tax)) : ticked
  if (!taxClass) return own
  const targeted = state.taxes.filter(
    (tax) => isOrderTax(tax) && tax.taxClass === taxClass && charged(tax) && !own.includes(tax),
  )
  return [...own, ...targeted.sort((a, b) => (a.id < b.id ? -1 : 1))]
}

function detail({ id, name, rate }: Tax, included: boolean, amount: number): TaxDetail {
  return { taxId: id, name, rate, included, amount }
}

/** Inclusive taxes are carved out of the amount together, exclusive ones added one by one. */
export function lineTaxDetails(taxable: number, taxes: readonly Tax[]): TaxDetail[] {
  const inclusive = taxes.filter((tax) => tax.included)
  const rates = inclusive.map((tax) => tax.rate)
  const shares = allocate(includedTax(taxable, sum(rates)), rates)
  return [
    ...inclusive.map((tax, index) => detail(tax, true, shares[index] ?? 0)),
    ...taxes.filter((tax) => !tax.included).map((tax) => detail(tax, false, percentOf(taxable, tax.rate))),
  ]
}

/** Puts the line taxes on a line, and returns its order taxes, which are worked out for the order as a whole. */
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
  retotal(line)
  return orderTaxes
}
