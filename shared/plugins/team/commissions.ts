/*
 * Turns the receipts of a date range into commission per seller. commissionSteps walks the
 * receipts, picks a rule version for each line by the day of the original sale, and sums amounts
 * per seller and version in one map. Rates are applied after the last receipt, in
 * staffCommissions, because tiers depend on the total base. The generator yields between receipts
 * so that a caller can split the work, while computeCommissions runs it in one go.
 */
import { compareStrings, getOrCreate } from '../../core/groups.ts'
import { runToEnd, type StepsResult } from '../../core/incremental-sum.ts'
import { roundMoney } from '../../core/money.ts'
import { rowById } from '../../core/row-index.ts'
import { DEFAULT_TIME_ZONE, localDay, parseInstant } from '../../core/time.ts'
import { findById, roundQuantity } from '../../core/validate.ts'
import { fingerprint } from '../../documents/fingerprint.ts'
import { isCancelled } from '../../receipts/figures.ts'
import type { ReceiptRow, RefundLine, SaleRow } from '../../receipts/rows.ts'
import { eachReceiptBetween, utcDaysAround } from '../../receipts/scope.ts'
import { RECEIPT_TYPES, writtenAt } from '../../receipts/written.ts'
import type { State } from '../../state/model.ts'
import { pickRule, type RuleVersion, ruleVersions } from './commission-rules.ts'
import type { CommissionRule, StaffCommission } from './rows.ts'

/** Commissions of each seller in a period, under the rules of the days on which they sold. */

/**
 * The formatter returns the day of an instant in the shop's time zone, or an empty text if there is no valid instant.
 */
export function dayFormatter({ settings }: Pick<State, 'settings'>): (at: string | null | undefined) => string {
  let zone = settings.timeZone || DEFAULT_TIME_ZONE
  try {
    // Tries the zone once on instant 0; if localDay throws, the default zone takes over, so a bad
    // setting does not break later calls.
    localDay(0, zone)
  } catch {
    zone = DEFAULT_TIME_ZONE
  }
  return (at) => {
    const instant = at ? parseInstant(at) : Number.NaN
    return Number.isNaN(instant) ? '' : localDay(instant, zone)
  }
}

type Rates = Pick<CommissionRule, 'type' | 'value' | 'tiers' | 'tierMode'>

/** Commission of one seller under one version. Tiers apply to the total of the whole period. */
export function ruleCommission({ type, value, tiers, tierMode }: Rates, base: number, units: number): number {
  // A fixed rule pays per unit and ignores base and tiers.
  if (type === 'fixed') return roundMoney(value * units)
  // When returns outweigh sales the tiers are skipped: a base of -200 at 5 percent gives -10.
  if (!tiers?.length || base <= 0) return roundMoney((base * value) / 100)
  if (tierMode === 'retroactive') {
    // The last tier reached sets the rate for the whole base, so tiers must be in ascending order
    // of from. With value 5 and a tier of 7 from 1000, a base of 1500 gives 105.
    const tier = tiers.findLast(({ from }) => from <= base)
    return roundMoney((base * (tier?.value ?? value)) / 100)
  }
  const steps = [{ from: 0, value }, ...tiers]
  // Each step pays its own rate on its slice of the base. With value 5 and a tier of 7 from 1000,
  // a base of 1500 sums 1000 * 5 and 500 * 7 to 8500, which makes 85. Steps beyond the base count
  // as zero.
  const percentSum = steps.reduce((sum, step, index) => {
    const end = Math.min(base, steps[index + 1]?.from ?? base)
    return sum + Math.max(0, end - step.from) * step.value
  }, 0)
  return roundMoney(percentSum / 100)
}

/** Sales and returns of one seller under one version. */
interface RuleSales {
  staffId: string
  version: RuleVersion
  sold: number
  returns: number
  units: number
  lines: number
}

/** Fields of a receipt line that commissions read; older receipts may lack some. */
type CommissionLine = Partial<Pick<RefundLine, 'lineId' | 'taxable' | 'taxInclusive' | 'costTotal' | 'categoryId'>> &
  Pick<RefundLine, 'id' | 'itemId' | 'quantity'> & { system?: string }

const roundOrZero = (value: number | undefined) => Math.round(value ?? 0)

/** Yields after each receipt. */
export function* commissionSteps(state: State, storeId: string | null, from: string, to: string) {
  const versions = ruleVersions(state)
  const toLocalDay = dayFormatter(state)
  const salesByRule = new Map<string, RuleSales>()

  function addReceipt(row: ReceiptRow): void {
    // A refund follows its original sale for rule day and seller, so it takes commission back from
    // whoever earned it. If that sale is not found, the refund itself supplies both.
    const origin = row.type === 'REFUND' ? rowById(state.sales, row.originalSaleId) : row
    const soldReceipt = origin ?? row
    const ruleDay = toLocalDay(writtenAt(soldReceipt))
    const staffId = soldReceipt.staffId || soldReceipt.actor || 'unknown'
    const role = findById(state.staff, staffId)?.role ?? null
    const sign = row.type === 'REFUND' ? -1 : 1
    const soldLines = (origin as SaleRow | undefined)?.lines as readonly CommissionLine[] | undefined
    for (const line of row.lines as readonly CommissionLine[]) {
      const soldLine = sign > 0 ? line : soldLines?.find(({ id }) => id === line.lineId)
      // System lines, such as a deposit that the shop keeps, have no seller.
      if (line.system || soldLine?.system) continue
      const categoryId = line.categoryId ?? soldLine?.categoryId ?? null
      const criteria = { day: ruleDay, storeId: row.storeId, staffId, role, itemId: line.itemId, categoryId }
      const version = pickRule(versions, criteria)
      if (!version) continue
      const net = roundOrZero(line.taxable) - roundOrZero(line.taxInclusive)
      // Taxable 1210 with taxInclusive 210 nets 1000; with a costTotal of 600 a margin rule counts
      // 400, and a refund of that line -400.
      const amount = sign * (version.basis === 'margin' ? net - roundOrZero(line.costTotal) : net)
      const key = `${staffId} ${version.id}`
      const ruleSales = getOrCreate(salesByRule, key, () => ({
        staffId,
        version,
        sold: 0,
        returns: 0,
        units: 0,
        lines: 0,
      }))
      ruleSales[sign > 0 ? 'sold' : 'returns'] += amount
      ruleSales.units += sign * line.quantity
      ruleSales.lines += 1
    }
  }

  // Without rule versions no receipt is read and the rows stay empty. The UTC days only narrow the
  // scan; the local day checked below decides.
  for (const row of versions.length ? eachReceiptBetween(state, ...utcDaysAround(from, to)) : []) {
    yield
    if ((storeId && row.storeId !== storeId) || isCancelled(row) || !RECEIPT_TYPES.includes(row.type)) continue
    const day = toLocalDay(writtenAt(row))
    // Both ends count. A refund belongs to the day it was written, even though its rule comes from
    // the day of the sale.
    if (day && day >= from && day <= to) addReceipt(row)
  }
  const rows = staffCommissions([...salesByRule.values()])
  const preview = {
    storeId: storeId || null,
    from,
    to,
    rows,
    total: rows.reduce((sum, row) => sum + row.commission, 0),
  }
  return { ...preview, fingerprint: fingerprint(JSON.stringify(preview)) }
}

export type CommissionPreview = StepsResult<typeof commissionSteps>

export const computeCommissions = (...scope: Parameters<typeof commissionSteps>): CommissionPreview =>
  runToEnd(commissionSteps(...scope))

export const zeroCommission = (staffId: string): StaffCommission => {
  return { staffId, base: 0, sold: 0, returns: 0, commission: 0, lines: 0, rules: [] }
}

function staffCommissions(ruleSales: RuleSales[]): StaffCommission[] {
  // A fixed order keeps the JSON, and with it the fingerprint, independent of the order in which
  // sellers turned up.
  ruleSales.sort((a, b) => compareStrings(a.staffId, b.staffId) || compareStrings(a.version.id, b.version.id))
  const members = new Map<string, StaffCommission>()
  for (const { staffId, version, sold, returns, lines, units: exactUnits } of ruleSales) {
    const { id: versionId, ruleId, name, basis, type, value } = version
    const [base, units] = [sold + returns, roundQuantity(exactUnits)]
    // Rounded per version before summing, so a member's commission equals the sum of the rules
    // listed.
    const commission = ruleCommission(version, base, units)
    const member = getOrCreate(members, staffId, () => zeroCommission(staffId))
    member.base += base
    member.sold += sold
    member.returns += returns
    member.commission += commission
    member.lines += lines
    member.rules.push({ ruleId, versionId, name, basis, type, value, base, units, commission })
  }
  return [...members.values()]
}
