import { compareStrings } from '../../core/groups.ts'
import { roundMoney } from '../../core/money.ts'
import { rowById } from '../../core/row-index.ts'
import { DEFAULT_TIME_ZONE, localDay, parseInstant } from '../../core/time.ts'
import { findById, roundQuantity } from '../../core/validate.ts'
import { fingerprint } from '../../documents/fingerprint.ts'
import { getOrCreate } from '../../receipts/amounts.ts'
import { isCancelled } from '../../receipts/figures.ts'
import type { ReceiptRow, RefundLine, SaleRow } from '../../receipts/rows.ts'
import { receiptsBetween, utcDaysAround } from '../../receipts/scope.ts'
import { RECEIPT_TYPES, writtenAt } from '../../receipts/written.ts'
import type { State } from '../../state/model.ts'
import { pickRule, type RuleVersion, ruleVersions } from './commission-rules.ts'
import type { CommissionRule, StaffCommission } from './rows.ts'

/** What each seller earned in a period, under the rules of the days on which they sold. */

/** The calendar day of an instant where the shop is; empty for what is none. */
export function dayFormatter({ settings }: Pick<State, 'settings'>): (at: string | null | undefined) => string {
  let zone = settings.timeZone || DEFAULT_TIME_ZONE
  try {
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

/** What one seller earns under one version, over the whole period. */
export function ruleCommission({ type, value, tiers, tierMode }: Rates, base: number, units: number): number {
  if (type === 'fixed') return roundMoney(value * units)
  if (!tiers?.length || base <= 0) return roundMoney((base * value) / 100)
  if (tierMode === 'retroactive') {
    const reached = tiers.findLast(({ from }) => from <= base)
    return roundMoney((base * (reached?.value ?? value)) / 100)
  }
  const steps = [{ from: 0, value }, ...tiers]
  const earned = steps.reduce((sum, step, index) => {
    const end = Math.min(base, steps[index + 1]?.from ?? base)
    return sum + Math.max(0, end - step.from) * step.value
  }, 0)
  return roundMoney(earned / 100)
}

/** What a seller did under one version. */
interface Earned {
  staffId: string
  version: RuleVersion
  sold: number
  returns: number
  units: number
  lines: number
}

/** The amounts that a commission reads of a line; an older receipt may lack some. */
type Line = Partial<Pick<RefundLine, 'lineId' | 'taxable' | 'taxInclusive' | 'costTotal' | 'categoryId'>> &
  Pick<RefundLine, 'id' | 'itemId' | 'quantity'> & { system?: string }

const whole = (value: number | undefined) => Math.round(value ?? 0)

export function computeCommissions(state: State, storeId: string | null, from: string, to: string) {
  const versions = ruleVersions(state)
  const dayOf = dayFormatter(state)
  const earned = new Map<string, Earned>()

  function addReceipt(row: ReceiptRow): void {
    const origin = row.type === 'REFUND' ? rowById(state.sales, row.originalSaleId) : row
    const source = origin ?? row
    const ruleDay = dayOf(writtenAt(source))
    const staffId = source.staffId || source.actor || 'unknown'
    const role = findById(state.staff, staffId)?.role ?? null
    const sign = row.type === 'REFUND' ? -1 : 1
    const soldLines = (origin as SaleRow | undefined)?.lines as readonly Line[] | undefined
    for (const line of row.lines as readonly Line[]) {
      const sold = sign > 0 ? line : soldLines?.find(({ id }) => id === line.lineId)
      // A deposit that the shop keeps was sold by nobody.
      if (line.system || sold?.system) continue
      const categoryId = line.categoryId ?? sold?.categoryId ?? null
      const at = { day: ruleDay, storeId: row.storeId, staffId, role, itemId: line.itemId, categoryId }
      const version = pickRule(versions, at)
      if (!version) continue
      const net = whole(line.taxable) - whole(line.taxInclusive)
      const amount = sign * (version.basis === 'margin' ? net - whole(line.costTotal) : net)
      const key = `${staffId} ${version.id}`
      const sum = getOrCreate(earned, key, () => ({ staffId, version, sold: 0, returns: 0, units: 0, lines: 0 }))
      sum[sign > 0 ? 'sold' : 'returns'] += amount
      sum.units += sign * line.quantity
      sum.lines += 1
    }
  }

  for (const row of versions.length ? receiptsBetween(state, ...utcDaysAround(from, to)) : []) {
    if ((storeId && row.storeId !== storeId) || isCancelled(row) || !RECEIPT_TYPES.includes(row.type)) continue
    const day = dayOf(writtenAt(row))
    if (day && day >= from && day <= to) addReceipt(row)
  }
  const rows = staffRows([...earned.values()])
  const preview = {
    storeId: storeId || null,
    from,
    to,
    rows,
    total: rows.reduce((sum, row) => sum + row.commission, 0),
  }
  return { ...preview, fingerprint: fingerprint(JSON.stringify(preview)) }
}

export type CommissionPreview = ReturnType<typeof computeCommissions>

export const noCommission = (staffId: string): StaffCommission => {
  return { staffId, base: 0, sold: 0, returns: 0, commission: 0, lines: 0, rules: [] }
}

function staffRows(earned: Earned[]): StaffCommission[] {
  earned.sort((a, b) => compareStrings(a.staffId, b.staffId) || compareStrings(a.version.id, b.version.id))
  const members = new Map<string, StaffCommission>()
  for (const { staffId, version, sold, returns, lines, units: exact } of earned) {
    const { id: versionId, ruleId, name, basis, type, value } = version
    const [base, units] = [sold + returns, roundQuantity(exact)]
    const commission = ruleCommission(version, base, units)
    const member = getOrCreate(members, staffId, () => noCommission(staffId))
    member.base += base
    member.sold += sold
    member.returns += returns
    member.commission += commission
    member.lines += lines
    member.rules.push({ ruleId, versionId, name, basis, type, value, base, units, commission })
  }
  return [...members.values()]
}
