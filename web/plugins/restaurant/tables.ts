import { ticketVisible } from '../../../shared/access/visibility.ts'
import { sum } from '../../../shared/core/money.ts'
import type { FloorTable } from '../../../shared/plugins/restaurant/floor.ts'
import { ticketPaid } from '../../../shared/receipts/held-parts.ts'
import { billHeld } from '../../../shared/tickets/bills.ts'
import type { Ticket, TicketClaim } from '../../../shared/tickets/rows.ts'
import { ticketClaim } from '../../../shared/tickets/ticket-claim.ts'
import type { Client } from '../../client/client.ts'
import { formatDate, t } from '../../i18n.ts'
import { staffName } from '../../ui/staff-name.ts'

/**
 * The state of a table for staff on the floor: whether it is free, who serves it, and how long its guests have been
 * there.
 */

type TableState = 'free' | 'locked' | 'claimed' | 'paid' | 'billed' | 'occupied'

export interface TableView extends FloorTable {
  state: TableState
  /** The tickets that this operator may see. */
  visible: Ticket[]
  amount: number
  /** Minutes since the oldest ticket was opened. */
  minutes: number
  /** Set while a colleague works on one of its tickets. */
  claim: TicketClaim | undefined
  billed: boolean
  paid: boolean
}

export type TablesClient = Pick<Client, 'state' | 'page' | 'actor' | 'roleId' | 'now'>

const MINUTE_MS = 60_000
export const CLOCK: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }

export const canEditFloor = (client: Pick<Client, 'can'>): boolean => client.can('catalog.write')

export function createTables(client: TablesClient, ticketTotal: (ticket: Ticket) => number) {
  /** Name of the member who opened the ticket, else of the one who last changed it. */
  const waiterName = (ticket: Ticket | undefined): string =>
    staffName(client.state, ticket?.createdBy || ticket?.updatedBy)

  const isVisible = (ticket: Ticket): boolean =>
    ticketVisible(client.state, { role: client.roleId(), actorId: client.actor() }, ticket)

  function foreignClaim(ticket: Ticket): TicketClaim | undefined {
    const claim = ticketClaim(ticket, client.now())
    return claim && claim.by !== client.actor() ? claim : undefined
  }

  const claimText = ({ by, until }: TicketClaim): string =>
    t('plugin.restaurant.claimedBy', { name: staffName(client.state, by), time: formatDate(until, CLOCK) })

  function minutesOpen(tickets: readonly Ticket[]): number {
    const opened = tickets.map((ticket) => Date.parse(ticket.createdAt || ticket.updatedAt || ''))
    const minutes = Math.floor((Date.parse(client.now()) - Math.min(...opened)) / MINUTE_MS)
    return Math.max(0, minutes || 0)
  }

  /** True if shares cover the whole ticket, which only has to be closed. */
  function isPaid(ticket: Ticket): boolean {
    const total = ticketTotal(ticket)
    return total > 0 && ticketPaid(client.state, ticket.id) >= total
  }

  function viewTable(floorTable: FloorTable): TableView {
    const { tickets } = floorTable
    const visibleTickets = tickets.filter(isVisible)
    const claim = tickets.map(foreignClaim).find(Boolean)
    const billed = visibleTickets.some((ticket) => billHeld(client.state, ticket.id))
    const paid = visibleTickets.length > 0 && visibleTickets.every(isPaid)
    const occupiedState = (claim && 'claimed') || (paid && 'paid') || (billed && 'billed') || 'occupied'
    return {
      ...floorTable,
      state: (!tickets.length && 'free') || (!visibleTickets.length && 'locked') || occupiedState,
      visible: visibleTickets,
      amount: sum(visibleTickets, ticketTotal),
      minutes: minutesOpen(tickets),
      claim,
      billed,
      paid,
    }
  }

  return { viewTable, isPaid, isVisible, waiterName, foreignClaim, claimText }
}

export type Tables = ReturnType<typeof createTables>
