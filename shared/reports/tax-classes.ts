import { getOrCreate, safeAdd, storedAmount } from '../receipts/amounts.ts'
import { isOrderTax } from '../receipts/charges.ts'
import { netAmount, type ReceiptFigures, usesFiscalClasses } from '../receipts/figures.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { lineTaxClass } from '../sale/discounts.ts'
import type { State } from '../state/model.ts'

/** The turnover as it is declared: by fiscal class. */
export interface TaxClassRow {
  taxClass: string
  /** What was sold, without taxes and service charge. */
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

/**
 * Splits a receipt by the classes of its lines. What no classified line carries is unclassified, so that the classes
 * always add up to the receipt.
 */
export function addTaxClasses(
  state: State,
  sale: ReceiptRow,
  figures: ReceiptFigures,
  classes: TaxClasses,
  taxes?: Map<string, TaxRow>,
): void {
  if (!usesFiscalClasses(sale)) return
  const { sign, serviceCharge, tax } = figures
  const rest: TaxClassRow = {
    taxClass: UNCLASSIFIED,
    base: netAmount(figures),
    service: serviceCharge,
    tax,
    orderTax: 0,
  }
  for (const line of sale.lines ?? []) {
    const part = emptyClass(line.taxClass ?? lineTaxClass(state, line))
    for (const detail of line.taxDetails ?? []) {
      if (isOrderTax(detail)) part.orderTax += storedAmount(detail.amount, 'tax.amount')
      if (taxes) addTax(taxes, detail, sign)
    }
    if (part.taxClass === UNCLASSIFIED) {
      rest.orderTax += part.orderTax
      continue
    }
    part.tax = storedAmount(line.tax, 'line.tax')
    part.service = storedAmount(line.serviceCharge, 'line.serviceCharge')
    part.base = storedAmount(line.total, 'line.total') - part.tax - part.service
    addToClass(classes, part, sign)
    rest.base -= part.base
    rest.service -= part.service
    rest.tax -= part.tax
  }
  if (rest.base || rest.service || rest.tax || rest.orderTax) addToClass(classes, rest, sign)
}

export function classRows(classes: TaxClasses): TaxClassRow[] {
  return [...classes.values()].sort((a, b) => (a.taxClass < b.taxClass ? -1 : 1))
}
