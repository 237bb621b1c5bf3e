import { sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { type ChargedReceipt, isOrderTax, pricesIncluded, saleCharges } from '../receipts/charges.ts'
import type { State } from '../state/model.ts'
import type { PaperWords } from './words.ts'

export type ChargeKind = 'service' | 'fee' | 'pb1' | 'tax'

/** A charge below the subtotal, with the amount and rate stored with the sale. */
export interface PrintedTaxRow {
  kind: ChargeKind
  /** Null for service and fee, and for the row that sums up added taxes. */
  taxId: string | null
  name: string
  /** The shop's own text, printed instead of the tax's name. */
  label: string
  rate: number | null
  amount: number
  /** Inside the prices, not added to them. */
  included: boolean
}

/** A priced basket, a sale or a refund. */
export interface TaxedReceipt extends ChargedReceipt {
  orderFee?: number
  orderFeeName?: string
  pricesInclude?: 'all' | 'none'
}

/** The charges of a receipt in printing order: service, the order type's fee, order taxes, then the other taxes. */
export function receiptTaxRows(state: Pick<State, 'taxes'>, sale: TaxedReceipt): PrintedTaxRow[] {
  const isInclusive = pricesIncluded(sale)
  const receiptLabel = (taxId: string) => findById(state.taxes, taxId)?.receiptLabel ?? ''
  const includedOrderTaxes = new Set<string>()
  const lineTaxes = new Map<string, PrintedTaxRow>()
  for (const detail of (sale.lines ?? []).flatMap((line) => line.taxDetails ?? [])) {
    const { taxId, name, rate, amount, included } = detail
    if (isOrderTax(detail)) {
      if (included) includedOrderTaxes.add(taxId)
      continue
    }
    // Included taxes get their own rows: summed up with the added ones, they would seem to be paid twice.
    if (!isInclusive && !(included && amount)) continue
    const row = lineTaxes.get(taxId)
    if (row) row.amount += amount
    else lineTaxes.set(taxId, { kind: 'tax', taxId, name, label: receiptLabel(taxId), rate, amount, included })
  }

  const { serviceCharge, serviceChargeRate, serviceChargeName, pb1, otherTax } = saleCharges(sale)
  const rows: PrintedTaxRow[] = []
  if (serviceCharge || serviceChargeRate) {
    const service = { name: serviceChargeName, label: '', rate: serviceChargeRate, amount: serviceCharge }
    rows.push({ kind: 'service', taxId: null, ...service, included: isInclusive })
  }
  const { orderFee, orderFeeName: feeName = '' } = sale
  if (orderFee) {
    rows.push({ kind: 'fee', taxId: null, name: feeName, label: '', rate: null, amount: orderFee, included: false })
  }
  for (const { taxId, name, rate, amount } of pb1) {
    const included = includedOrderTaxes.has(taxId)
    rows.push({ kind: 'pb1', taxId, name, label: receiptLabel(taxId), rate, amount, included })
  }
  const namedTaxes = [...lineTaxes.values()]
  if (!isInclusive) {
    const unnamedTax = otherTax - sum(namedTaxes, (row) => row.amount)
    rows.push({ kind: 'tax', taxId: null, name: '', label: '', rate: null, amount: unnamedTax, included: false })
  }
  return [...rows, ...namedTaxes]
}

interface TaxLabelWords {
  t: PaperWords['t']
  /** Formats a rate in the language of the document. */
  percent?: (rate: number) => string
}

/** People also write the rate into the name: "PPN 11%" isn't printed as "PPN 11% 11%". */
export const nameWithoutRate = (name: string, rate: number): string =>
  name.replace(/\s+([\d.,]+)\s*%$/, (ending, typed) => (Number(typed.replace(',', '.')) === rate ? '' : ending))

export function taxRowLabel(row: PrintedTaxRow, { t, percent = String }: TaxLabelWords): string {
  const name = row.label || row.name || (row.kind === 'service' ? t('charges.service') : '')
  if (row.kind === 'tax' && !name) return t(row.included ? 'charges.includedTaxes' : 'common.taxes')
  if (row.kind === 'fee') return name || t('orderType.fee')
  const rate = row.rate ?? 0
  const params = { name: nameWithoutRate(name, rate), rate: percent(rate) }
  if (row.included) return t('charges.includedRate', params)
  return t(row.kind === 'service' ? 'charges.serviceRate' : 'charges.pb1Rate', params)
}
