import type { ReceiptRow } from '../../sale/receipt-rows.ts'

/** Receipt numbers that no sale carries. The tax office asks after each; a refusal explains it. */

export interface RefusalEntry {
  number?: unknown
  code?: string
  message?: string
  at?: string
  rejectedAt?: string
  deviceId?: string
  commandId?: string
  accepted?: boolean
}

export interface Gap {
  number: string
  prefix: string
  n: number
  justified: boolean
  code: string | null
  message: string | null
  at: string | null
  rejectedAt: string | null
  deviceId: string | null
  commandId: string | null
}

export interface GapReport {
  tills: Array<{ prefix: string; highest: number; accepted: number; gaps: number }>
  gaps: Gap[]
  justified: number
  unexplained: number
}

function readNumber(value: unknown): { prefix: string; n: number } | null {
  const found = typeof value === 'string' ? /^(.*)-(\d{1,9})$/s.exec(value) : null
  return found ? { prefix: found[1] ?? '', n: Number(found[2]) } : null
}

interface Till {
  highest: number
  accepted: Map<number, string>
  /** Sold in another shop, where the till stood before. */
  elsewhere: Set<number>
  refused: Map<number, RefusalEntry>
}

interface GapScope {
  sales: readonly ReceiptRow[]
  rejections: readonly RefusalEntry[]
  storeId: string
  inRange?: (at: string) => boolean
}

function tillsOf({ sales, rejections, storeId }: GapScope): Array<[string, Till]> {
  const tills = new Map<string, Till>()
  const tillAt = (value: unknown) => {
    const read = readNumber(value)
    if (!read) return null
    const till = tills.get(read.prefix) ?? { highest: 0, accepted: new Map(), elsewhere: new Set(), refused: new Map() }
    tills.set(read.prefix, till)
    till.highest = Math.max(till.highest, read.n)
    return { till, n: read.n }
  }
  for (const sale of sales) {
    if (sale.storeId !== storeId || sale.type !== 'SALE' || sale.archived) continue
    const found = tillAt(sale.number)
    found?.till.accepted.set(found.n, sale.at)
  }
  for (const row of rejections) {
    const found = row.accepted ? null : tillAt(row.number)
    if (found && !found.till.refused.has(found.n)) found.till.refused.set(found.n, row)
  }
  for (const sale of sales) {
    if (sale.storeId === storeId || sale.type !== 'SALE' || sale.archived) continue
    const read = readNumber(sale.number)
    if (read) tills.get(read.prefix)?.elsewhere.add(read.n)
  }
  return [...tills].sort(([one], [other]) => one.localeCompare(other))
}

export function receiptGaps({ inRange = () => true, ...scope }: GapScope): GapReport {
  const gaps: Gap[] = []
  const tills = tillsOf(scope).map(([prefix, { highest, accepted, elsewhere, refused }]) => {
    const before = gaps.length
    let last: string | null = null
    for (let n = 1; n <= highest; n++) {
      const soldAt = accepted.get(n)
      if (soldAt !== undefined) {
        last = soldAt
        continue
      }
      if (elsewhere.has(n)) continue
      const refusal = refused.get(n)
      const at = refusal?.at || last
      if (at && !inRange(at)) continue
      gaps.push({
        ...{ number: `${prefix}-${n}`, prefix, n, justified: refusal !== undefined },
        code: refusal?.code ?? null,
        message: refusal?.message ?? null,
        at: refusal?.at ?? null,
        rejectedAt: refusal?.rejectedAt ?? null,
        deviceId: refusal?.deviceId ?? null,
        commandId: refusal?.commandId ?? null,
      })
    }
    return { prefix, highest, accepted: accepted.size, gaps: gaps.length - before }
  })
  const justified = gaps.filter((gap) => gap.justified).length
  return { tills, gaps, justified, unexplained: gaps.length - justified }
}
