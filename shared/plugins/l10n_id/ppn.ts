/*
 * Adds up the VAT of one store and month by rate. `ppnSteps` picks the documents of the month,
 * `receiptRates` splits each of them by rate, and `rateRow` sets refunds against sales. Amounts
 * stay positive until that last step; the sign of a document only decides which side it joins. The
 * work is a generator that yields between receipts, so a caller must run it to its end to get the
 * result.
 */
import { getOrCreate } from '../../core/groups.ts'
import type { StepsResult } from '../../core/incremental-sum.ts'
import { roundMoney, sum } from '../../core/money.ts'
import { wholeOr0 } from '../../core/validate.ts'
import { addSums, type Sums, zeroSums } from '../../receipts/amounts.ts'
import { fiscalTimeZone } from '../../receipts/fiscal-month.ts'
import { eachReceiptBetween } from '../../receipts/scope.ts'
import type { TaxDetail } from '../../sale/rows.ts'
import type { State } from '../../state/model.ts'
import { assertMonth, monthRange } from './months.ts'
import { type Closure, fiscalDocuments, idsDeclaredInOtherMonths, requireFiscalStore } from './recap.ts'
import { config, isVatRegistered, ppnRows } from './rules.ts'

/** The VAT of a month, for a shop that is registered for it. Each receipt counts in its own month. */

const FLOW_KEYS = ['documents', 'dpp', 'ppn'] as const
type PpnFlow = Sums<typeof FLOW_KEYS>

interface TaxedLine {
  taxable?: number
  taxDetails?: readonly TaxDetail[]
}

/** The VAT of one receipt by rate. */
function receiptRates(state: State, storeId: string, lines: readonly TaxedLine[]): Map<number, PpnFlow> {
  const rates = new Map<number, PpnFlow>()
  for (const line of lines) {
    // Passes one line at a time, so that each tax row can be paired with the taxable amount of its
    // own line.
    for (const { rate, included, amount } of ppnRows(state, { storeId, lines: [line] })) {
      // `documents` starts at 1 and isn't raised again: a receipt with two lines at 12% counts
      // once for that rate.
      const flow = getOrCreate(rates, rate, () => ({ documents: 1, dpp: 0, ppn: 0 }))
      // An included tax is taken out of the base: 112,000 with 12,000 included leaves 100,000.
      flow.dpp += wholeOr0(line.taxable) - (included ? amount : 0)
      flow.ppn += amount
    }
  }
  return rates
}

function rateRow(rate: number, sales: PpnFlow, refunds: PpnFlow) {
  const dpp = sales.dpp - refunds.dpp
  // Refund amounts turn negative here, and `0 - x` gives 0 where `-x` would give -0. Document
  // counts are added, not subtracted.
  return {
    rate,
    sales,
    refunds: { documents: refunds.documents, dpp: 0 - refunds.dpp, ppn: 0 - refunds.ppn },
    documents: sales.documents + refunds.documents,
    dpp,
    ppn: sales.ppn - refunds.ppn,
    /** The reduced tax base (11/12) that the law sets for the rate of 12%. */
    dppNilaiLain: rate === 12 ? roundMoney((dpp * 11) / 12) : 0,
  }
}

/** Returns null if the store isn't registered for VAT. */
export function* ppnSteps(
  state: State,
  { storeId, month: requestedMonth, closures = [] }: { storeId: string; month: string; closures?: readonly Closure[] },
) {
  const month = assertMonth(requestedMonth)
  const store = requireFiscalStore(state, storeId)
  const { npwp } = config(state, storeId)
  if (!isVatRegistered(state, storeId)) return null
  const timeZone = fiscalTimeZone(state, storeId)
  const range = monthRange(month, timeZone)
  const rates = new Map<number, { sales: PpnFlow; refunds: PpnFlow }>()
  let documents = 0
  const receipts = eachReceiptBetween(state, range.from, range.to)
  // A void counts as a refund only if another closed month declared its sale; otherwise both are
  // left out.
  const declaredIds = idsDeclaredInOtherMonths(closures, month)
  for (const { sale, sign, local, counted } of yield* fiscalDocuments(state, receipts, { storeId, declaredIds })) {
    yield
    if (!counted || local.month !== month) continue
    const receiptFlows = receiptRates(state, storeId, sale.lines ?? [])
    // Counts a receipt once even if it has two rates, so the `documents` of the rows can add up to
    // more than this.
    if (receiptFlows.size) documents += 1
    for (const [rate, flow] of receiptFlows) {
      const flows = getOrCreate(rates, rate, () => ({ sales: zeroSums(FLOW_KEYS), refunds: zeroSums(FLOW_KEYS) }))
      addSums(sign > 0 ? flows.sales : flows.refunds, flow)
    }
  }
  const rows = [...rates].sort(([a], [b]) => a - b).map(([rate, { sales, refunds }]) => rateRow(rate, sales, refunds))
  return {
    storeId,
    storeName: store.name || storeId,
    npwp: npwp || state.settings.taxNumber || '',
    month,
    timeZone,
    ...range,
    currency: state.settings.currency || 'IDR',
    rates: rows,
    totals: {
      documents,
      dpp: sum(rows, (row) => row.dpp),
      dppNilaiLain: sum(rows, (row) => row.dppNilaiLain),
      ppn: sum(rows, (row) => row.ppn),
      refundsPpn: sum(rows, (row) => row.refunds.ppn),
    },
  }
}

export type PpnRecap = NonNullable<StepsResult<typeof ppnSteps>>
