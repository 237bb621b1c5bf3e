/*
 * Works out the service charge, the fee of the order type and the order taxes for a whole order,
 * and writes each line's share on the line itself. `applyOrderCharges` either takes the charges
 * out of prices that include them or adds them on top, then sums the shares into the order's
 * totals. `serviceOutOfTaxBase` is a second pass over lines that already carry their charges. Both
 * change the lines in place, and line totals are recomputed only after the tax details are final.
 */
import { orderTypeServiceRate } from '../catalogue/order-types.ts'
import { fail } from '../core/errors.ts'
import { percentOf, spreadByWeight, sum } from '../core/money.ts'
import { isOrderTax, pricesIncluded, serviceExempt, storeServiceRate } from '../receipts/charges.ts'
import type { Tax } from '../schemas/catalogue.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { OrderType } from '../schemas/order-types.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { applyIncludedCharges, extractCharges, orderTaxDetail } from './included-charges.ts'
import { updateLineTotals } from './line-totals.ts'
import type { OrderCharges, SaleLine } from './rows.ts'

/**
 * A working row for one line. `taxBase` starts at `net` and grows with the service share and a
 * taxed fee, so both must be spread before the taxes are computed.
 */
interface ChargedLine {
  line: SaleLine
  taxes: readonly Tax[]
  /** Before any tax. */
  net: number
  /** The amount on which order taxes are charged. */
  taxBase: number
}

/** Adds charges on top of the prices. Each is rounded once for the whole order, and then spread over the lines. */
function addCharges(
  state: State,
  lines: readonly SaleLine[],
  orderTaxes: ReadonlyArray<readonly Tax[]>,
  serviceChargeRate: number,
  fee: OrderType['fee'],
): void {
  const rows = lines.map((line, index): ChargedLine => {
    // A taxable amount of 11,000 with 1,000 of included tax has a net of 10,000.
    const net = line.taxable - line.taxInclusive
    return { line, taxes: orderTaxes[index] ?? [], net, taxBase: net }
  })

  // Exempt lines weigh 0: they neither raise the charge nor carry a share of it.
  const serviceBase = ({ line, net }: ChargedLine) => (serviceChargeRate > 0 && !serviceExempt(state, line) ? net : 0)
  // Nets of 10,000 and 20,000 at 5% give a charge of 1,500, spread as 500 and 1,000. The tax bases
  // become 10,500 and 21,000.
  spreadByWeight(percentOf(sum(rows, serviceBase), serviceChargeRate), rows, serviceBase, (row, share) => {
    row.line.serviceCharge = share
    row.taxBase += share
  })
  if (fee) {
    spreadByWeight(
      fee.amount,
      rows,
      (row) => Math.max(0, row.net),
      (row, share) => {
        row.line.orderFee = share
        // The fee is taxed unless `pb1` is explicitly false.
        if (fee.pb1 !== false) row.taxBase += share
      },
    )
  }

  // One entry for each tax id, so that a tax on several lines is computed and rounded once.
  const taxes = new Map(rows.flatMap((row) => row.taxes.map((tax) => [tax.id, tax])))
  for (const tax of taxes.values()) {
    // Compares objects, not ids: lines with the same tax must hold the same object to be counted.
    const carriers = rows.filter((row) => row.taxes.includes(tax))
    const weight = (row: ChargedLine) => row.taxBase
    // Each tax is charged on `taxBase` alone, not on other order taxes. Bases of 10,500 and 21,000
    // at 10% give 3,150, spread as 1,050 and 2,100.
    spreadByWeight(percentOf(sum(carriers, weight), tax.rate), carriers, weight, ({ line }, share) => {
      line.taxDetails.push(orderTaxDetail(tax, false, share))
    })
  }
  for (const line of lines) updateLineTotals(line)
}

/** Computes the charges of an order, writes each line's share on it, and returns the totals. */
export function applyOrderCharges(
  state: State,
  store: Store,
  lines: SaleLine[],
  orderTaxes: ReadonlyArray<readonly Tax[]>,
  orderType: OrderType | null,
): OrderCharges {
  const rate = orderTypeServiceRate(orderType, storeServiceRate(store))
  // Without lines there is nothing to carry a fee, so none is charged.
  const fee = lines.length ? (orderType?.fee ?? null) : null
  const included = pricesIncluded(store)
  // Fails before any line is changed.
  if (included && orderType && fee) {
    fail(
      'TAX_MIX_UNSUPPORTED',
      `order type fee "${fee.name || orderType.id}": the prices of store "${store.name}" include service and order taxes; a fee on top is not supported there`,
    )
  }
  if (included) applyIncludedCharges(state, store, lines, orderTaxes, rate)
  else addCharges(state, lines, orderTaxes, rate, fee)
  // The service charge is summed from the lines, so that the total agrees with their shares.
  const charges: OrderCharges = {
    serviceCharge: sum(lines, (line) => line.serviceCharge),
    serviceChargeRate: rate,
    serviceChargeName: store.serviceChargeName ?? '',
    ...(included && { pricesInclude: 'all' }),
    ...(fee && { orderFee: fee.amount, orderFeeName: fee.name }),
  }
  return runHooks('pricing.orderCharges', state, charges, {
    storeId: store.id,
    store,
    lines,
    ...(orderType && { orderType }),
  })
}

interface TaxBaseOptions {
  rate?: number
  orderType?: OrderType | null
}

/**
 * Recomputes the order taxes of priced lines without the service charge in their base, as some regions require. Returns
 * the total service charge.
 */
export function serviceOutOfTaxBase(
  state: State,
  store: Store,
  lines: SaleLine[],
  { rate = storeServiceRate(store), orderType = null }: TaxBaseOptions = {},
): number {
  const orderTaxesOf = (line: SaleLine) => line.taxDetails.filter(isOrderTax)
  const isIncluded = (line: SaleLine) =>
    line.pricesInclude === 'all' && orderTaxesOf(line).some((detail) => detail.included)
  // Lines with order taxes inside their prices are left for `extractCharges` below. The others
  // keep their service charge, and only their tax changes.
  const exclusiveLines = lines.filter((line) => !isIncluded(line))
  const isFeeTaxed = orderType?.fee?.pb1 !== false
  // The base used by `addCharges`, less the service share. Without an order type, a fee on the
  // line counts as taxed.
  const weight = (line: SaleLine) => line.taxable - line.taxInclusive + (isFeeTaxed ? (line.orderFee ?? 0) : 0)

  const taxIds = new Set(exclusiveLines.flatMap((line) => orderTaxesOf(line).map((detail) => detail.taxId)))
  for (const taxId of taxIds) {
    const carriers = exclusiveLines.flatMap((line) => {
      const detail = line.taxDetails.find((entry) => entry.taxId === taxId && !entry.included)
      return detail ? [{ detail, weight: weight(line) }] : []
    })
    const total = sum(carriers, (row) => row.weight)
    // With a net of 30,000 and service of 1,500, a tax of 10% is now 3,000 instead of 3,150. The
    // existing details are overwritten, not added to.
    spreadByWeight(
      percentOf(total, carriers[0]?.detail.rate ?? 0),
      carriers,
      (row) => row.weight,
      (row, share) => {
        row.detail.amount = share
      },
    )
  }
  for (const line of exclusiveLines) if (orderTaxesOf(line).length) updateLineTotals(line)

  extractCharges(state, lines.filter(isIncluded), rate, (shown, service, tax) => {
    // Service and tax are fractions of the net price, and neither is charged on the other. A shown
    // price of 115,000 with 0.05 and 0.1 is divided by 1.15: the tax is 10,000, the service 5,000
    // and the net 100,000.
    const total = 1 + service + tax
    return { tax: (shown * tax) / total, service: (shown * service) / total }
  })
  return sum(lines, (line) => line.serviceCharge)
}
