import { rowsOf } from '../schemas/fields.ts'
import type { State } from '../state/model.ts'

interface TicketBill {
  id: string
  ticketId: string
}

interface BillRelease {
  id: string
  billId: string
}

/** Whether the guests of a ticket hold a bill: its latest one was not released, stale or not. */
export function billHeld(state: State, ticketId: string): boolean {
  const bill = rowsOf<TicketBill>(state, 'bills').findLast((row) => row.ticketId === ticketId)
  return bill !== undefined && !rowsOf<BillRelease>(state, 'billReleases').some((row) => row.billId === bill.id)
}
