/*
 * Turns a pool, previewed or validated, into two CSV texts. `poolCsv` lists how the pot was split,
 * with the amounts that nobody received. `payrollCsv` gives one row per staff member and adds the
 * tips they got directly, which it reads from the state and not from the pool.
 */
import { toCSV } from '../../core/csv.ts'
import { sum } from '../../core/money.ts'
import { utcDaysAround } from '../../receipts/scope.ts'
import { tipRows } from '../../sale/tip-movements.ts'
import type { State } from '../../state/model.ts'
import { dayFormatter } from './commissions.ts'
import type { ServicePool } from './rows.ts'
import type { PoolPreview } from './service-pool.ts'
import { nameOfStaff, toHours } from './timesheet.ts'

/** CSV files of a pool: its shares, and the amounts for payroll. */

type AnyPool = PoolPreview | ServicePool

/** Ends the last line too, as some payroll programs require. */
const csvFile = (rows: Parameters<typeof toCSV>[0]) => `${toCSV(rows)}\r\n`

/**
 * Fifteen columns: the first six repeat the pool's head on each row. `poolCsv` fills them by
 * position, so a change here needs the same change in both kinds of row.
 */
const SPLIT_COLUMNS = [
  ...['pool', 'store', 'from', 'to', 'status', 'preset', 'staff_id', 'staff', 'days', 'hours', 'points'],
  ...['coefficient', 'equal', 'weighted', 'total'],
]

export function poolCsv(pool: AnyPool): string {
  const { storeId, period, preset, participants, retentions, carriedOut } = pool
  // A preview has no id yet, and its rows say `preview` for both id and status.
  const [id, status] = 'id' in pool ? [pool.id, pool.status] : ['preview', 'preview']
  const head = [id, storeId, period.from, period.to, status, preset]
  // Six blanks after the name put the amount under `total`, so that column also accounts for
  // retentions and the remainder.
  const unsharedRow = (name: string, amount: number) => [...head, '', name, '', '', '', '', '', '', amount]
  return csvFile([
    SPLIT_COLUMNS,
    ...participants.map((member) => [
      ...[...head, member.staffId, member.name, member.days, toHours(member.minutes), member.points],
      ...[member.coefficient, member.equal, member.weighted, member.total],
    ]),
    ...retentions.map(({ key, percent, amount }) => unsharedRow(`retention:${key} ${percent}%`, amount)),
    unsharedRow('carried_out', carriedOut),
  ])
}

/** Tips that members got themselves. Pooled tips are part of the shares. */
function directTips(state: State, { storeId, period, base }: AnyPool): Map<string, number> {
  const tips = new Map<string, number>()
  if (base.tipsPooled) return tips
  const toLocalDay = dayFormatter(state)
  const [from, to] = utcDaysAround(period.from, period.to)
  // The range in UTC days is a first cut. The filter then keeps the tips whose local day lies in
  // the period, both ends included.
  const shares = tipRows(state, { storeId, from, to })
    .filter(({ at }) => toLocalDay(at) >= period.from && toLocalDay(at) <= period.to)
    .flatMap(({ staff }) => staff)
  for (const { staffId, amount } of shares) tips.set(staffId, (tips.get(staffId) ?? 0) + amount)
  return tips
}

export function payrollCsv(state: State, pool: AnyPool): string {
  const tips = directTips(state, pool)
  const members = new Map(pool.participants.map((member) => [member.staffId, member]))
  // Someone with tips but no share still needs a row, and so does the reverse. Sorting by id keeps
  // the row order independent of the order of sales.
  const ids = [...new Set([...members.keys(), ...tips.keys()])].sort()
  return csvFile([
    ['store', 'from', 'to', 'staff_id', 'staff', 'tips_direct', 'service_pool', 'total'],
    ...ids.map((staffId) => {
      const member = members.get(staffId)
      const amounts = [tips.get(staffId) ?? 0, member?.total ?? 0]
      const name = member?.name ?? nameOfStaff(state, staffId)
      return [pool.storeId, pool.period.from, pool.period.to, staffId, name, ...amounts, sum(amounts)]
    }),
  ])
}
