import { allocate, roundMoney, spreadByWeight, sum } from '../core/money.ts'
import { includedChargeLine, isOrderTax, serviceExempt } from '../receipts/charges.ts'
import type { Tax } from '../schemas/catalogue.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { updateLineTotals } from './line-totals.ts'
import type { SaleLine, TaxDetail } from './rows.ts'

export function orderTaxDetail(tax: Tax, included: boolean, amount: number): TaxDetail {
  const kind = tax.kind === 'pb1' ? 'pb1' : 'order'
  return { taxId: tax.id, name: tax.name, rate: tax.rate, included, kind, amount }
}

/** A line of a store whose prices include the charges. `shown` is the price that the customer sees. */
interface ShownLine {
  line: SaleLine
  shown: number
  taxes: TaxDetail[]
}

/** Lines with the same charges at the same rates, which are computed together. */
interface FiscalGroup {
  serviceRate: number
  rows: ShownLine[]
}

function fiscalGroups(state: State, lines: readonly SaleLine[], serviceChargeRate: number): FiscalGroup[] {
  const groups = new Map<string, FiscalGroup>()
  for (const line of lines) {
    const taxes = line.taxDetails.filter((detail) => detail.included && isOrderTax(detail))
    const serviceRate = serviceChargeRate > 0 && !serviceExempt(state, line) ? serviceChargeRate : 0
    const key = [serviceRate, ...taxes.map((detail) => detail.taxId)].join(' ')
    const group = groups.get(key) ?? { serviceRate, rows: [] }
    group.rows.push({ line, shown: line.taxable + line.serviceCharge, taxes })
    groups.set(key, group)
  }
  return [...groups.values()]
}

/** Computes the tax and the service charge inside a displayed amount, unrounded. Rates are fractions. */
type Extraction = (shown: number, service: number, tax: number) => { tax: number; service: number }

/** Splits displayed prices into net amount and charges. Rounding differences go to the net amount. */
export function extractCharges(
  state: State,
  lines: readonly SaleLine[],
  serviceChargeRate: number,
  extract: Extraction,
): void {
  for (const { serviceRate, rows } of fiscalGroups(state, lines, serviceChargeRate)) {
    const rates = rows[0]?.taxes.map((detail) => detail.rate) ?? []
    const weight = (row: ShownLine) => row.shown
    const charges = extract(sum(rows, weight), serviceRate / 100, sum(rates) / 100)
    spreadByWeight(roundMoney(charges.service), rows, weight, ({ line }, share) => {
      line.serviceCharge = share
    })
    for (const [index, amount] of allocate(roundMoney(charges.tax), rates).entries()) {
      spreadByWeight(amount, rows, weight, ({ taxes }, share) => {
        const detail = taxes[index]
        if (detail) detail.amount = share
      })
    }
    for (const { line, shown } of rows) {
      line.taxable = shown - line.serviceCharge
      updateLineTotals(line)
    }
  }
}

/**
 * Computes the charges of a store whose prices include them. Each line keeps its displayed total. Returns the total
 * service charge.
 */
export function applyIncludedCharges(
  state: State,
  store: Store,
  lines: readonly SaleLine[],
  orderTaxes: ReadonlyArray<readonly Tax[]>,
  serviceChargeRate: number,
): number {
  const includedLines = lines.filter((line, index) => {
    const taxes = [...new Set(orderTaxes[index])].sort((a, b) => (a.id < b.id ? -1 : 1))
    if (!includedChargeLine(state, store, line, taxes)) return false
    line.taxDetails.push(...taxes.map((tax) => orderTaxDetail(tax, true, 0)))
    line.pricesInclude = 'all'
    return true
  })
  extractCharges(state, includedLines, serviceChargeRate, (shown, service, tax) => ({
    tax: (shown * tax) / (1 + tax),
    service: ((shown / (1 + tax)) * service) / (1 + service),
  }))
  return sum(lines, (line) => line.serviceCharge)
}
