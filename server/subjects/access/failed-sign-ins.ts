import type { Visitor } from '../../call.ts'
import { keptList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'

/** Who tried to get in and could not, for the owner to look at: a row for each place and account. */

interface FailedSignIns extends Visitor {
  /** None for a name that nobody here has, and for an access key. */
  staffId: string
  count: number
  /** Instant of the last one. */
  at: string
}

const MOST = 30
/** Strangers with many addresses fill no disk either. */
const SELDOM_MS = 60_000

/** From the fourth on, each time that there are twice as many: anybody mistypes a password. */
const isWorthKeeping = (count: number) => count >= 4 && (count & (count - 1)) === 0

const failuresOf = keptList<FailedSignIns>('failed-sign-ins')

export function createFailedSignIns(shop: Shop) {
  const kept = failuresOf(shop)
  let keptAt = 0
  const rows = new Map(kept.all().map((row) => [`${row.staffId} ${row.ip}`, row]))

  /** Whoever guesses all night fills no disk: fewer and fewer of them are written down. */
  function note(from: Visitor, staffId = ''): void {
    const id = `${staffId} ${from.ip}`
    const count = (rows.get(id)?.count ?? 0) + 1
    const row = { ...from, staffId, count, at: new Date(shop.now()).toISOString() }
    rows.delete(id)
    rows.set(id, row)
    if (isWorthKeeping(count) && Math.abs(shop.now() - keptAt) >= SELDOM_MS) {
      keptAt = shop.now()
      kept.put(id, row)
    }
    const [oldest = ''] = rows.size > MOST ? rows.keys() : []
    if (rows.delete(oldest) && kept.get(oldest)) kept.put(oldest, null)
  }

  /** The newest first. */
  const all = () => [...rows.values()].reverse()
  return { note, all }
}

export type FailedSignInLog = ReturnType<typeof createFailedSignIns>
