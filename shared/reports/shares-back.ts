import { rowsWhere } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import type { TicketPayment } from '../tickets/rows.ts'
import { newestFirst, type Selection } from './groups.ts'
import { staffNameOf } from './who.ts'

/** The day in UTC on which a guest got back what they had paid of a table. */
const backDay = ({ kind, at }: TicketPayment) => (kind === 'refund' ? at.slice(0, 10) : null)

/** What guests got back of the shares that they had paid, who gave it to them, and why. It is no refund: nothing was sold yet. */
export function sharesGivenBack(state: State, { nearDay, keep }: Omit<Selection, 'receipts'>) {
  const rows = rowsWhere(state.ticketPayments, backDay, nearDay).filter(keep)
  return newestFirst(rows).map(({ id, at, storeId, shiftId, actor, amount, tip = 0, methodId, name, ...row }) => ({
    id,
    at,
    storeId,
    shiftId,
    staffId: actor,
    staffName: staffNameOf(state, actor),
    methodId,
    method: name,
    reasonId: ('reasonId' in row && row.reasonId) || null,
    reason: 'reason' in row ? row.reason : '',
    amount: amount + tip,
  }))
}

export type ShareBackRow = ReturnType<typeof sharesGivenBack>[number]
