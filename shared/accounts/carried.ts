import type { State } from '../state/model.ts'
import { aboutMove } from '../value/about-line.ts'
import { accountDuesOf } from '../value/dues.ts'
import type { CarriedDue } from './rows.ts'

/**
 * What an account has still to pay of the receipts that a copy leaves out. The copy is given its own rows without what it is
 * told of the others; what it holds of refunds and payments takes its share there.
 */
export function carriedDues(whole: State, copy: State, accountId: string): CarriedDue[] {
  const open = accountDuesOf(whole, accountId).rows.filter(({ remaining }) => remaining > 0)
  if (!open.length) return []
  const known = new Map(accountDuesOf(copy, accountId).rows.map((row) => [row.saleId, row]))
  return open.flatMap(({ saleId, number, storeId, at, dueAt, charged, refunded }): CarriedDue[] => {
    const own = known.get(saleId)
    if (own?.charged) return []
    const amount = charged - refunded + (own?.refunded ?? 0)
    const about = aboutMove(whole, { id: saleId, accountId, kind: 'charge' })
    const named = { saleId, ...(number && { number }), ...(storeId && { storeId }) }
    return [{ ...named, at, dueAt, amount, ...(about && { about }) }]
  })
}
