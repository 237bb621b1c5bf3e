import { getOrCreate } from '../../core/groups.ts'
import { createIncrementalSum, runToEnd } from '../../core/incremental-sum.ts'
import { sum } from '../../core/money.ts'
import type { ReceiptRow } from '../../receipts/rows.ts'

/** Finds receipt numbers that no sale has. The tax office asks about each; a refused sale explains its number. */

interface RefusalEntry {
  number?: unknown
  code?: string
  message?: string
  at?: string
  rejectedAt?: string
  deviceId?: string
  commandId?: string
  accepted?: boolean
}

/** Includes the details of the refused sale, if there is one. */
function createGap(prefix: string, n: number, refusal: RefusalEntry | undefined) {
  const { code = null, message = null, at = null } = refusal ?? {}
  const { rejectedAt = null, deviceId = null, commandId = null } = refusal ?? {}
  const missing = { number: `${prefix}-${n}`, prefix, n, justified: refusal !== undefined }
  return { ...missing, code, message, at, rejectedAt, deviceId, commandId }
}

export type Gap = ReturnType<typeof createGap>

function parseReceiptNumber(value: unknown): { prefix: string; n: number } | null {
  const match = typeof value === 'string' ? /^(.*)-(\d{1,9})$/s.exec(value) : null
  return match ? { prefix: match[1] ?? '', n: Number(match[2]) } : null
}

/** Consecutive numbers, and the time of the last sale among them. */
type Run = [first: number, last: number, at: string]

const byFirst = ([a]: Run, [b]: Run) => a - b

/**
 * Runs of used numbers, by till and by store. Since nearly all numbers are consecutive, years of sales are a few runs.
 */
export const numberRuns = createIncrementalSum<ReceiptRow, Map<string, Map<string, Run[]>>>(
  () => new Map(),
  (tills, sale) => {
    const parsed = sale.type === 'SALE' && !sale.archived ? parseReceiptNumber(sale.number) : null
    if (!parsed) return
    const stores = getOrCreate(tills, parsed.prefix, () => new Map<string, Run[]>())
    const runs = getOrCreate(stores, sale.storeId, () => [])
    const last = runs.at(-1)
    if (last && parsed.n === last[1] + 1) last.splice(1, 2, parsed.n, sale.at)
    else runs.push([parsed.n, parsed.n, sale.at])
  },
)

interface GapScope {
  sales: readonly ReceiptRow[]
  rejections: readonly RefusalEntry[]
  storeId: string
  inRange?: (at: string) => boolean
}

/** The sum of all tills' highest numbers, also of refused sales. What exceeds the number of sales is missing. */
export function sumHighestNumbers({ sales, rejections }: Pick<GapScope, 'sales' | 'rejections'>): number {
  const highest = new Map<string, number>()
  for (const [prefix, stores] of runToEnd(numberRuns(sales)))
    highest.set(prefix, lastNumber([...stores.values()].flat()))
  for (const row of rejections) {
    const { prefix, n } = parseReceiptNumber(row.number) ?? { prefix: '', n: 0 }
    highest.set(prefix, Math.max(highest.get(prefix) ?? 0, n))
  }
  return sum([...highest.values()])
}

/** The gaps between the runs, up to the highest number. */
function* missingRanges(runs: readonly Run[], highest: number): Generator<readonly [first: number, last: number]> {
  let next = 1
  for (const [first, last] of runs.toSorted(byFirst)) {
    if (next > highest) return
    if (first > next) yield [next, Math.min(first - 1, highest)]
    next = Math.max(next, last + 1)
  }
  if (next <= highest) yield [next, highest]
}

const lastNumber = (runs: readonly Run[]) => runs.reduce((highest, [, last]) => Math.max(highest, last), 0)

function countNumbers(runs: readonly Run[]): number {
  const highest = lastNumber(runs)
  return highest - sum([...missingRanges(runs, highest)], ([first, last]) => last - first + 1)
}

/**
 * Finds the missing receipt numbers of a store, by till. `inRange` judges a gap by the time of its refused sale, or
 * else of the store's last sale before it. A gap without such a time is always listed.
 */
export function receiptGaps({ sales, rejections, storeId, inRange = () => true }: GapScope) {
  const numbers = runToEnd(numberRuns(sales))
  const refusedNumbers = new Map<string, Map<number, RefusalEntry>>()
  for (const row of rejections) {
    const parsed = row.accepted ? null : parseReceiptNumber(row.number)
    if (!parsed) continue
    const prefixRefusals = getOrCreate(refusedNumbers, parsed.prefix, () => new Map<number, RefusalEntry>())
    if (!prefixRefusals.has(parsed.n)) prefixRefusals.set(parsed.n, row)
  }

  const gaps: Gap[] = []
  const storePrefixes = [...numbers].flatMap(([prefix, stores]) => (stores.has(storeId) ? prefix : []))
  const prefixes = [...new Set([...storePrefixes, ...refusedNumbers.keys()])].sort((a, b) => a.localeCompare(b))
  const tills = prefixes.map((prefix) => {
    const previousCount = gaps.length
    const stores = numbers.get(prefix) ?? new Map<string, Run[]>()
    const accepted = stores.get(storeId) ?? []
    const refusals = refusedNumbers.get(prefix) ?? new Map<number, RefusalEntry>()
    const highest = Math.max(lastNumber(accepted), ...refusals.keys())
    // Numbers of other stores count as used: the till may have stood there before.
    for (const [first, last] of missingRanges([...stores.values()].flat(), highest)) {
      const [previousRun] = accepted.filter((run) => run[1] < first).sort(([, a], [, b]) => b - a)
      for (let n = first; n <= last; n++) {
        const refusal = refusals.get(n)
        const at = refusal?.at || previousRun?.[2]
        if (!at || inRange(at)) gaps.push(createGap(prefix, n, refusal))
      }
    }
    return { prefix, highest, accepted: countNumbers(accepted), gaps: gaps.length - previousCount }
  })
  const justified = gaps.filter((gap) => gap.justified).length
  return { tills, gaps, justified, unexplained: gaps.length - justified }
}

export type GapReport = ReturnType<typeof receiptGaps>
