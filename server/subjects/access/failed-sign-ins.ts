import type { Visitor } from '../../call.ts'
import { defineList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'

/** Lists failed sign-ins for the owner, one row per network and account. */

interface FailedSignIn extends Visitor {
  /** Empty for unknown names and for access keys. */
  staffId: string
  count: number
  /** When the last attempt failed. */
  at: string
}

const MAX_ROWS = 30
/** Limits how often rows are saved, since strangers may use many addresses. */
const WRITE_INTERVAL_MS = 60_000

/** Saved at 4, 8, 16 and so on: anybody may mistype a few times. */
const isWorthSaving = (count: number) => count >= 4 && (count & (count - 1)) === 0

const failedSignIns = defineList<FailedSignIn>('failed-sign-ins')

export function createFailedSignIns(shop: Shop) {
  const saved = failedSignIns(shop)
  let savedAt = 0
  const rows = new Map(saved.all().map((row) => [`${row.staffId} ${row.ip}`, row]))

  /** Counts a failed sign-in. Most are counted in memory only, so that guessing can't fill the disk. */
  function add(visitor: Visitor, staffId = ''): void {
    const id = `${staffId} ${visitor.ip}`
    const count = (rows.get(id)?.count ?? 0) + 1
    const row = { ...visitor, staffId, count, at: new Date(shop.now()).toISOString() }
    rows.delete(id)
    rows.set(id, row)
    if (isWorthSaving(count) && Math.abs(shop.now() - savedAt) >= WRITE_INTERVAL_MS) {
      savedAt = shop.now()
      saved.put(id, row)
    }
    const [oldest = ''] = rows.size > MAX_ROWS ? rows.keys() : []
    if (rows.delete(oldest) && saved.get(oldest)) saved.put(oldest, null)
  }

  /** Newest first. */
  const all = () => [...rows.values()].reverse()
  return { add, all }
}

export type FailedSignInLog = ReturnType<typeof createFailedSignIns>
