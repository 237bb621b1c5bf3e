import { createIncrementalSum, runToEnd } from '../../core/incremental-sum.ts'
import { sum } from '../../core/money.ts'
import { getOrCreate } from '../../receipts/amounts.ts'
import type { ReceiptRow } from '../../receipts/rows.ts'

/** Receipt numbers that no sale carries. The tax office asks after each; a refusal explains it. */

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

/** With what its refusal says, if there is one. */
function gapOf(prefix: string, n: number, refusal: RefusalEntry | undefined) {
  const { code = null, message = null, at = null } = refusal ?? {}
  const { rejectedAt = null, deviceId = null, commandId = null } = refusal ?? {}
  const missing = { number: `${prefix}-${n}`, prefix, n, justified: refusal !== undefined }
  return { ...missing, code, message, at, rejectedAt, deviceId, commandId }
}

export type Gap = ReturnType<typeof gapOf>

function readNumber(value: unknown): { prefix: string; n: number } | null {
  const found = typeof value === 'string' ? /^(.*)-(\d{1,9})$/s.exec(value) : null
  return found ? { prefix: found[1] ?? '', n: Number(found[2]) } : null
}

/** Numbers without a gap, from the first to the last of them, and when that one was sold. */
type Run = [first: number, last: number, at: string]

const byFirst = ([one]: Run, [other]: Run) => one - other

/** The numbers that sales carry, by till and by store. Nearly each follows the one before: years of them are a few runs. */
export const numbersOf = createIncrementalSum<ReceiptRow, Map<string, Map<string, Run[]>>>(
  () => new Map(),
  (tills, sale) => {
    const read = sale.type === 'SALE' && !sale.archived ? readNumber(sale.number) : null
    if (!read) return
    const stores = getOrCreate(tills, read.prefix, () => new Map<string, Run[]>())
    const runs = getOrCreate(stores, sale.storeId, () => [])
    const last = runs.at(-1)
    if (last && read.n === last[1] + 1) last.splice(1, 2, read.n, sale.at)
    else runs.push([read.n, read.n, sale.at])
  },
)

interface GapScope {
  sales: readonly ReceiptRow[]
  rejections: readonly RefusalEntry[]
  storeId: string
  inRange?: (at: string) => boolean
}

/** The highest number that any till gave. */
export function highestNumber({ sales, rejections }: Pick<GapScope, 'sales' | 'rejections'>): number {
  const runs = [...runToEnd(numbersOf(sales)).values()].flatMap((stores) => [...stores.values()].flat())
  return rejections.reduce((most, row) => Math.max(most, readNumber(row.number)?.n ?? 0), highestOf(runs))
}

/** The numbers up to one that are in no run: the first and the last of each row of them. */
function* missingIn(runs: readonly Run[], highest: number): Generator<readonly [first: number, last: number]> {
  let next = 1
  for (const [first, last] of runs.toSorted(byFirst)) {
    if (next > highest) return
    if (first > next) yield [next, Math.min(first - 1, highest)]
    next = Math.max(next, last + 1)
  }
  if (next <= highest) yield [next, highest]
}

const highestOf = (runs: readonly Run[]) => runs.reduce((most, [, last]) => Math.max(most, last), 0)

function countOf(runs: readonly Run[]): number {
  const highest = highestOf(runs)
  return highest - sum([...missingIn(runs, highest)], ([first, last]) => last - first + 1)
}

export function receiptGaps({ sales, rejections, storeId, inRange = () => true }: GapScope) {
  const numbers = runToEnd(numbersOf(sales))
  const refused = new Map<string, Map<number, RefusalEntry>>()
  for (const row of rejections) {
    const read = row.accepted ? null : readNumber(row.number)
    if (!read) continue
    const own = getOrCreate(refused, read.prefix, () => new Map<number, RefusalEntry>())
    if (!own.has(read.n)) own.set(read.n, row)
  }

  const gaps: Gap[] = []
  const own = [...numbers].flatMap(([prefix, stores]) => (stores.has(storeId) ? prefix : []))
  const prefixes = [...new Set([...own, ...refused.keys()])].sort((a, b) => a.localeCompare(b))
  const tills = prefixes.map((prefix) => {
    const before = gaps.length
    const stores = numbers.get(prefix) ?? new Map<string, Run[]>()
    const accepted = stores.get(storeId) ?? []
    const refusals = refused.get(prefix) ?? new Map<number, RefusalEntry>()
    const highest = Math.max(highestOf(accepted), ...refusals.keys())
    // Some were sold in another shop, where the till stood before.
    for (const [first, last] of missingIn([...stores.values()].flat(), highest)) {
      const [below] = accepted.filter((run) => run[1] < first).sort(([, one], [, other]) => other - one)
      for (let n = first; n <= last; n++) {
        const refusal = refusals.get(n)
        const at = refusal?.at || below?.[2]
        if (!at || inRange(at)) gaps.push(gapOf(prefix, n, refusal))
      }
    }
    return { prefix, highest, accepted: countOf(accepted), gaps: gaps.length - before }
  })
  const justified = gaps.filter((gap) => gap.justified).length
  return { tills, gaps, justified, unexplained: gaps.length - justified }
}

export type GapReport = ReturnType<typeof receiptGaps>
