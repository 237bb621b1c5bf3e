import { toCSV } from '../../core/csv.ts'
import { sum } from '../../core/money.ts'
import { utcDaysAround } from '../../receipts/scope.ts'
import { tipRows } from '../../sale/tip-movements.ts'
import type { State } from '../../state/model.ts'
import { dayFormatter } from './commissions.ts'
import type { ServicePool } from './rows.ts'
import type { PoolPreview } from './service-pool.ts'
import { hours, nameOfStaff } from './timesheet.ts'

/** The pool as files: how it was shared, and what goes out with the wages. */

type AnyPool = PoolPreview | ServicePool

/** Some payroll programs want the last line ended as well. */
const file = (rows: Parameters<typeof toCSV>[0]) => `${toCSV(rows)}\r\n`

const SPLIT_COLUMNS = [
  ...['pool', 'store', 'from', 'to', 'status', 'preset', 'staff_id', 'staff', 'days', 'hours', 'points'],
  ...['coefficient', 'equal', 'weighted', 'total'],
]

export function poolCsv(pool: AnyPool): string {
  const { storeId, period, preset, participants, retentions, carriedOut } = pool
  const [id, status] = 'id' in pool ? [pool.id, pool.status] : ['preview', 'preview']
  const head = [id, storeId, period.from, period.to, status, preset]
  const apart = (name: string, amount: number) => [...head, '', name, '', '', '', '', '', '', amount]
  return file([
    SPLIT_COLUMNS,
    ...participants.map((member) => [
      ...[...head, member.staffId, member.name, member.days, hours(member.minutes), member.points],
      ...[member.coefficient, member.equal, member.weighted, member.total],
    ]),
    ...retentions.map(({ key, percent, amount }) => apart(`retention:${key} ${percent}%`, amount)),
    apart('carried_out', carriedOut),
  ])
}

/** Tips that were given to somebody themselves; those that the pool took are in its shares. */
function directTips(state: State, { storeId, period, base }: AnyPool): Map<string, number> {
  const tips = new Map<string, number>()
  if (base.tipsPooled) return tips
  const dayOf = dayFormatter(state)
  const [from, to] = utcDaysAround(period.from, period.to)
  const shares = tipRows(state, { storeId, from, to })
    .filter(({ at }) => dayOf(at) >= period.from && dayOf(at) <= period.to)
    .flatMap(({ staff }) => staff)
  for (const { staffId, amount } of shares) tips.set(staffId, (tips.get(staffId) ?? 0) + amount)
  return tips
}

export function payrollCsv(state: State, pool: AnyPool): string {
  const tips = directTips(state, pool)
  const members = new Map(pool.participants.map((member) => [member.staffId, member]))
  const ids = [...new Set([...members.keys(), ...tips.keys()])].sort()
  return file([
    ['store', 'from', 'to', 'staff_id', 'staff', 'tips_direct', 'service_pool', 'total'],
    ...ids.map((staffId) => {
      const member = members.get(staffId)
      const amounts = [tips.get(staffId) ?? 0, member?.total ?? 0]
      const name = member?.name ?? nameOfStaff(state, staffId)
      return [pool.storeId, pool.period.from, pool.period.to, staffId, name, ...amounts, sum(amounts)]
    }),
  ])
}
