import type { State } from '../state/model.ts'
import { describeMove } from '../value/describe-move.ts'
import { accountDuesOf } from '../value/dues.ts'
import type { CarriedDue } from './rows.ts'

/**
 * Open charges of an account whose receipts a copy of the state leaves out. Refunds and payments that the copy has are
 * deducted there. `copy` must come without its `history`.
 */
export function carriedDues(fullState: State, copy: State, accountId: string): CarriedDue[] {
  const openDues = accountDuesOf(fullState, accountId).rows.filter(({ remaining }) => remaining > 0)
  if (!openDues.length) return []
  const duesOfCopy = new Map(accountDuesOf(copy, accountId).rows.map((row) => [row.saleId, row]))
  return openDues.flatMap(({ saleId, number, storeId, at, dueAt, charged, refunded }): CarriedDue[] => {
    const dueOfCopy = duesOfCopy.get(saleId)
    if (dueOfCopy?.charged) return []
    const amount = charged - refunded + (dueOfCopy?.refunded ?? 0)
    const about = describeMove(fullState, { id: saleId, accountId, kind: 'charge' })
    const receipt = { saleId, ...(number && { number }), ...(storeId && { storeId }) }
    return [{ ...receipt, at, dueAt, amount, ...(about && { about }) }]
  })
}
