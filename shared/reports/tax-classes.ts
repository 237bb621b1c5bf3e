import { getOrCreate } from '../core/groups.ts'
import { rowById } from '../core/row-index.ts'
import { safeAdd, storedAmount } from '../receipts/amounts.ts'
import { isOrderTax } from '../receipts/charges.ts'
import { netAmount, type ReceiptFigures, usesFiscalClasses } from '../receipts/figures.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { lineTaxClass } from '../sale/discounts.ts'
import type { State } from '../state/model.ts'

/** Turnover of one fiscal class, for the tax declaration. */
export interface TaxClassRow {
  taxClass: string
  /** Sales without taxes and service charge. */
  base: number
  service: number
  tax: number
  /** The part of `tax` on the whole order. */
  orderTax: number
}

export interface TaxRow {
  taxId: string
  name: string
  rate: number
  kind: string
  included: boolean
  amount: number
}

export const UNCLASSIFIED = 'unclassified'

const emptyClass = (taxClass: string): TaxClassRow => ({ taxClass, base: 0, service: 0, tax: 0, orderTax: 0 })

type TaxClasses = Map<string, TaxClassRow>

export function addTax(
  taxes: Map<string, TaxRow>,
  detail: Omit<TaxRow, 'kind'> & { kind?: string },
  sign: number,
): void {
  const row = getOrCreate(taxes, detail.taxId, () => {
    const { taxId, name, rate, kind = 'standard', included } = detail
    return { taxId, name, rate, kind, included: included === true, amount: 0 }
  })
  row.amount = safeAdd(row.amount, sign * storedAmount(detail.amount, 'tax.amount'))
}

function addToClass(classes: TaxClasses, amounts: TaxClassRow, sign: number): void {
  const { taxClass, base, service, tax, orderTax } = amounts
  const row = getOrCreate(classes, taxClass, () => emptyClass(taxClass))
  row.base = safeAdd(row.base, sign * base)
  row.service = safeAdd(row.service, sign * service)
  row.tax = safeAdd(row.tax, sign * tax)
  row.orderTax = safeAdd(row.orderTax, sign * orderTax)
}

/** Refunds are split if their sale was, so that goods without an order tax are taken off its classes again. */
function isSplitByClass({ sales }: Pick<State, 'sales'>, receipt: ReceiptRow): boolean {
  const sale = receipt.type === 'REFUND' && rowById(sales, receipt.originalSaleId)
  return usesFiscalClasses(receipt) || (sale ? usesFiscalClasses(sale) : false)
}

/**
 * Splits a receipt by the fiscal classes of its lines. The rest is unclassified, so that the classes always add up to
 * the receipt. Ignores receipts that aren't split by class.
 */
export function addTaxClasses(
  state: State,
  sale: ReceiptRow,
  figures: ReceiptFigures,
  classes: TaxClasses,
  taxes?: Map<string, TaxRow>,
): void {
  if (!isSplitByClass(state, sale)) return
  const { sign, serviceCharge, tax } = figures
  const unclassified: TaxClassRow = {
    taxClass: UNCLASSIFIED,
    base: netAmount(figures),
    service: serviceCharge,
    tax,
    orderTax: 0,
  }
  for (const line of sale.lines ?? []) {
    const lineAmounts = emptyClass(line.taxClass ?? lineTaxClass(state, line))
    for (const detail of line.taxDetails ?? []) {
      if (isOrderTax(detail)) lineAmounts.orderTax += storedAmount(detail.amount, 'tax.amount')
      if (taxes) addTax(taxes, detail, sign)
    }
    if (lineAmounts.taxClass === UNCLASSIFIED) {
      unclassified.orderTax += lineAmounts.orderTax
      continue
    }
    lineAmounts.tax = storedAmount(line.tax, 'line.tax')
    lineAmounts.service = storedAmount(line.serviceCharge, 'line.serviceCharge')
    lineAmounts.base = storedAmount(line.total, 'line.total') - lineAmounts.tax - lineAmounts.service
    addToClass(classes, lineAmounts, sign)
    unclassified.base -= lineAmounts.base
    unclassified.service -= lineAmounts.service
    unclassified.tax -= lineAmounts.tax
  }
  if (unclassified.base || unclassified.service || unclassified.tax || unclassified.orderTax)
    addToClass(classes, unclassified, sign)
}

export function classRows(classes: TaxClasses): TaxClassRow[] {
  return [...classes.values()].sort((a, b) => (a.taxClass < b.taxClass ? -1 : 1))
}
