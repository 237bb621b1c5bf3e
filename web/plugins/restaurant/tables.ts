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

/** What somebody on the floor sees of a table: whether it is free, who serves it, how long its guests sit there. */

type TableState = 'free' | 'locked' | 'claimed' | 'paid' | 'billed' | 'occupied'

export interface SeenTable extends FloorTable {
  state: TableState
  /** The tickets that this operator may see. */
  visible: Ticket[]
  amount: number
  /** Since the oldest ticket was opened. */
  minutes: number
  /** A colleague has it in hand. */
  claim: TicketClaim | undefined
  billed: boolean
  paid: boolean
}

export type TablesClient = Pick<Client, 'state' | 'page' | 'actor' | 'roleId' | 'now'>

const MINUTE = 60_000
export const CLOCK: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }

export const laysOutFloor = (client: Pick<Client, 'can'>): boolean => client.can('catalog.write')

export function createTables(client: TablesClient, ticketTotal: (ticket: Ticket) => number) {
  /** Who took the order, else who changed it last. */
  const servedBy = (ticket: Ticket | undefined): string =>
    staffName(client.state, ticket?.createdBy || ticket?.updatedBy)

  const visible = (ticket: Ticket): boolean =>
    ticketVisible(client.state, { role: client.roleId(), actorId: client.actor() }, ticket)

  function foreignClaim(ticket: Ticket): TicketClaim | undefined {
    const claim = ticketClaim(ticket, client.now())
    return claim && claim.by !== client.actor() ? claim : undefined
  }

  const claimText = ({ by, until }: TicketClaim): string =>
    t('plugin.restaurant.claimedBy', { name: staffName(client.state, by), time: formatDate(until, CLOCK) })

  function minutesSince(tickets: readonly Ticket[]): number {
    const opened = tickets.map((ticket) => Date.parse(ticket.createdAt || ticket.updatedAt || ''))
    const minutes = Math.floor((Date.parse(client.now()) - Math.min(...opened)) / MINUTE)
    return Math.max(0, minutes || 0)
  }

  /** Its guests paid all of it in shares, and it only waits to be closed. */
  function isPaid(ticket: Ticket): boolean {
    const total = ticketTotal(ticket)
    return total > 0 && ticketPaid(client.state, ticket.id) >= total
  }

  function see(place: FloorTable): SeenTable {
    const { tickets } = place
    const seen = tickets.filter(visible)
    const claim = tickets.map(foreignClaim).find(Boolean)
    const billed = seen.some((ticket) => billHeld(client.state, ticket.id))
    const paid = seen.length > 0 && seen.every(isPaid)
    const taken = (claim && 'claimed') || (paid && 'paid') || (billed && 'billed') || 'occupied'
    return {
      ...place,
      state: (!tickets.length && 'free') || (!seen.length && 'locked') || taken,
      visible: seen,
      amount: sum(seen, ticketTotal),
      minutes: minutesSince(tickets),
      claim,
      billed,
      paid,
    }
  }

  return { see, isPaid, visible, servedBy, foreignClaim, claimText }
}

export type Tables = ReturnType<typeof createTables>
