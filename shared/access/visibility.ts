import type { Shift } from '../cash/rows.ts'
import { findById } from '../core/validate.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import { roleBase, roleCan } from '../schemas/role-rights.ts'
import type { Settings } from '../schemas/settings.ts'
import type { Store } from '../schemas/stores.ts'
import { storeIdOf } from '../state/shops.ts'
import type { Ticket } from '../tickets/rows.ts'
import { isOpenShift, shiftKeeper } from './predicates.ts'

/** Decides which sales, tickets and amounts a role sees. */

interface Viewer {
  role: string
  actorId?: string | null
}

/** Members who may not see all sales see their own, and those of their open shift. */
export function saleVisible(
  state: Rows,
  { role, actorId }: Viewer,
  sale: ReceiptRow & { createdBy?: string },
): boolean {
  if (roleCan(state, role, 'sales.viewAll')) return true
  if (!roleBase(state, role) || !actorId) return false
  if ([sale.staffId, sale.actor, sale.createdBy].includes(actorId)) return true
  const shift = findById(rowsOf<Shift>(state, 'shifts'), sale.shiftId)
  return shift !== undefined && isOpenShift(shift) && shiftKeeper(shift) === actorId
}

/** Members who may not see all tickets see those that they created or changed last, or all if the shop allows it. */
export function ticketVisible(state: Rows, { role, actorId }: Viewer, ticket: Ticket): boolean {
  if (roleCan(state, role, 'tickets.viewAll')) return true
  if (!roleBase(state, role)) return false
  const store = findById(rowsOf<Store>(state, 'stores'), storeIdOf(ticket))
  if (store?.ticketsVisibleToAll === true) return true
  return Boolean(actorId) && (ticket.createdBy === actorId || ticket.updatedBy === actorId)
}

/** The open tickets that a member sees at a till of this store. */
export const visibleTickets = (state: Rows, viewer: Viewer, storeId: string): Ticket[] =>
  rowsOf<Ticket>(state, 'tickets').filter(
    (ticket) => (!ticket.storeId || ticket.storeId === storeId) && ticketVisible(state, viewer, ticket),
  )

/** True if a role sees the expected cash of an open shift. @public */
export function canViewExpected(state: Rows, role: string): boolean {
  const settings = state.settings as Settings | undefined
  return roleCan(state, role, 'shift.viewExpected') || settings?.showExpectedAtClose === true
}
