/*
 * Draws the open tickets of the active store: a panel with a tile for each named place, and below
 * it a card for each ticket that the member may see. Both parts match tickets to places by a key
 * made from the ticket's name, so the name is what puts a ticket on a table. The panel counts
 * tickets of the store without regard to visibility, while the cards go through the access check
 * first. Totals, bill marks and kitchen marks come from the dependencies, and buttons just name an
 * action and an id for handlers elsewhere.
 */
import { visibleTickets } from '../../shared/access/visibility.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { restaurantOn } from '../../shared/plugins/restaurant/floor.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { placeNames, sortTicketsByPlace, ticketKey, ticketsByKey } from '../../shared/tickets/places.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { tableOf } from '../../shared/tickets/seats.ts'
import { ticketClaim } from '../../shared/tickets/ticket-claim.ts'
import type { Client } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import type { KitchenNews } from '../kitchen/kitchen-news.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, iconButton, primary } from '../ui/kit.ts'
import { live, longList } from '../ui/live.ts'
import { ticketPaidLine } from '../ui/order-state.ts'
import { staffName } from '../ui/staff-name.ts'
import { empty, tag } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'

/** The page of open tickets, with the shop's tables. */

export type TicketsClient = Pick<Client, 'state' | 'page' | 'money' | 'actor' | 'role' | 'roleId' | 'can' | 'now'>

export interface TicketsDeps extends KitchenNews {
  /** The buttons for the bill of one ticket: print it, send it, release it. */
  billActions(ticket: Ticket): Content
  /** Empty unless a bill binds the ticket. */
  unbillButton(ticket: Ticket): Content
  /** Shows that the guests hold a bill, and whether it is out of date. */
  billChip(ticket: Ticket): Content
  /** Current total of an open ticket. */
  ticketTotal(ticket: Ticket): number
  /** Marks a ticket with a slip that was never printed. */
  unprintedMark(ticketId: string): Content
}

/**
 * Length of the piece of the id that stands in as the heading of a ticket without a name.
 */
const ID_TAIL_LENGTH = 6
const CARD_SIZE = { height: 80 }

export function createTicketsPage(client: TicketsClient, deps: TicketsDeps) {
  const storePlaces = () => placeNames(client.state, client.page.activeStore)
  // A ticket without a store counts for whichever store is active. Access isn't checked here, so
  // the result is fit for occupancy but not for listing tickets.
  const storeTickets = () =>
    client.state.tickets.filter((ticket) => !ticket.storeId || ticket.storeId === client.page.activeStore)

  /** Sorts by place, so that the tickets of one table stand together. */
  const groupTickets = (tickets: readonly Ticket[]): Ticket[] => sortTicketsByPlace(tickets, storePlaces())

  // ---------- places ----------

  function placeTile(name: string, tickets: readonly Ticket[]): Markup {
    // Two tickets are enough to tell the three cases apart. A free place is a button that carries
    // the place name, a place with one ticket is a button that loads it, and a shared place is no
    // button, since a press couldn't tell which ticket is meant.
    const [first, second] = tickets
    const tileContent = (state: Content) => html`<b>${name}</b><small>${state}</small>`
    if (!first) {
      return html`<button type="button" class="place" data-action="start-place" data-id="${name}">${tileContent(t('tickets.free'))}</button>`
    }
    const total = html`<span class="amount">${client.money(sum(tickets, deps.ticketTotal))}</span>`
    const state = second ? t('tickets.groupCount', { count: tickets.length }) : t('tickets.occupied')
    const text = tileContent(html`${state} · ${total}`)
    if (second) return html`<span class="place occupied">${text}</span>`
    return html`<button type="button" class="place occupied" data-action="load-ticket" data-id="${first.id}">${text}</button>`
  }

  /** A colleague's table shows as taken, even if this member can't open its ticket. */
  function placesPanel(): Markup | '' {
    const places = storePlaces()
    if (!places.length) return ''
    // Uses the tickets of the whole store rather than the visible ones; otherwise a colleague's
    // table would be offered as free.
    const ticketsByPlace = ticketsByKey(storeTickets())
    // Place names go through the same key as ticket names. With places Table 2 and Table 1, and
    // tickets named `Table 1` and ` table 1 `, one of two places is free.
    const freeCount = places.filter((name) => !ticketsByPlace.has(ticketKey(name))).length
    const tiles = places.map((name) => placeTile(name, ticketsByPlace.get(ticketKey(name)) ?? []))
    return html`<section class="panel"><header class="shift-head"><h2>${t('tickets.places')}</h2><span class="muted">${t('tickets.placesFree', { free: freeCount, total: places.length })}</span></header><div class="places">${tiles}</div></section>`
  }

  // ---------- cards ----------

  function ticketFacts(ticket: Ticket): Markup {
    const { state } = client
    const { customerId } = ticket
    // A customer id without a record, or with a nameless one, reads as a general customer; a
    // ticket without an id reads as a walk-in.
    const customer = findById(state.customers, customerId)?.name || t(customerId ? 'common.customer' : 'common.walkIn')
    const claim = ticketClaim(ticket, client.now())
    // A claim is worth a tag if somebody else holds it. The member's own claim stays unmarked.
    const claimTag =
      claim &&
      claim.by !== client.actor() &&
      tag(t('tickets.claimedBy', { name: staffName(client.state, claim.by) }), 'orange')
    const unsent = deps.unsent(ticket)
    const opener =
      ticket.createdBy && ` · ${t('tickets.openedBy', { name: staffName(client.state, ticket.createdBy) })}`
    // The space is added together with a mark, so absent marks leave no gap.
    return html`<p class="ticket-facts">${customer} · ${t('common.lines', { count: ticket.lines.length })}${opener}${[claimTag, unsent && tag(unsent.mark, 'orange'), deps.billChip(ticket)].map((mark) => mark && html` ${mark}`)}</p>`
  }

  /** True for guests who ordered before they got a table, if this member may seat them. */
  const canSeat = (ticket: Ticket): boolean =>
    restaurantOn(client.state, client.page.activeStore) && !tableOf(ticket) && client.can('table.move')

  function ticketButtons(ticket: Ticket): Markup {
    const { id } = ticket
    // Printing the kitchen slips is offered once an order for this ticket exists, whatever its
    // state.
    const hasSlips = client.state.kitchenOrders.some((order) => order.ticketId === id)
    const smallButton = (label: Content, action: string) => ghost(label, action, { id })
    // Phones fold the button that sends, so this one bears the mark, too.
    const unprinted = deps.unprintedMark(id)
    const moreButton = html`<button type="button" class="ghost page-more" data-action="page-more" aria-expanded="false" aria-label="${t('shell.moreActions')}">${uiIcon('more-vert')}${unprinted}</button>`
    return html`<div class="ticket-actions with-more">
      ${primary(t('tickets.resume'), 'load-ticket', id)}${moreButton}
      ${client.can('ticket.split') && smallButton(t('tickets.split'), 'split-ticket')}
      ${canSeat(ticket) && smallButton(t('tickets.seat'), 'floor-move')}
      ${client.can('kitchen.send') && smallButton(html`${t('tickets.sendKitchen')}${unprinted}`, 'kitchen-send')}
      ${deps.billActions(ticket)}
      ${hasSlips && smallButton(t('tickets.printKitchen'), 'kitchen-print-ticket')}</div>`
  }

  function ticketCard(ticket: Ticket): Markup {
    // An empty ticket needs just the right to delete. One with lines also needs the right to
    // cancel, because deleting it drops what was ordered.
    const canDelete = client.can('ticket.delete') && (!ticket.lines.length || client.can('ticket.cancel'))
    const total = deps.ticketTotal(ticket)
    // Parts already paid don't lower the total on the card; they are set against it in the line
    // below. With a total of 50,000 and 20,000 paid, 30,000 is due. If more was paid than the
    // ticket now costs, the amount due stops at 0.
    const paid = ticketPaid(client.state, ticket.id)
    // Takes the last change if there is one, then the creation, then `at`, which the type doesn't
    // declare. The time shows only on a ticket without a note.
    const time = formatDate(ticket.updatedAt || ticket.createdAt || (ticket as { at?: string }).at)
    return html`<article class="panel ticket-card">
      <header><h3>${ticket.name || ticket.id.slice(-ID_TAIL_LENGTH)}</h3>${tag(t('common.open.status'), 'green')}${
        canDelete && iconButton('close', t('tickets.delete'), 'delete-ticket', { id: ticket.id })
      }</header>
      ${ticketFacts(ticket)}
      <div class="ticket-total">${deps.unbillButton(ticket)}<b class="amount">${client.money(total)}</b></div>
      ${ticketPaidLine({ paid, due: Math.max(0, total - paid) }, client)}
      ${deps.cancelledNotice(ticket)}
      <p class="muted">${ticket.note || time}</p>
      ${ticketButtons(ticket)}</article>`
  }

  function ticketCards(tickets: readonly Ticket[]): Markup {
    // A map keeps its insertion order, so the groups follow the order in which the sorted tickets
    // arrive.
    const groups = [...ticketsByKey(tickets, true).values()]
    // `flatMap` removes one level of arrays. A group of one becomes the bare ticket, and a larger
    // group, wrapped once more, stays an array: [[a], [b, c]] turns into [a, [b, c]].
    // `renderEntry` relies on this to choose between a card and a titled section.
    const entries = groups.flatMap((group) => (group.length === 1 ? group : [group]))
    const renderEntry = (entry: Ticket | Ticket[]) => {
      if (!Array.isArray(entry)) return ticketCard(entry)
      const name = entry[0]?.name || t('pos.savedTicket')
      const count = t('tickets.groupCount', { count: entry.length })
      return html`<section class="ticket-group stack tight"><h2>${name} · ${count}</h2>${entry.map(ticketCard)}</section>`
    }
    return longList('div', { class: 'stack tight' }, entries, renderEntry, CARD_SIZE)
  }

  function renderTickets(): Markup {
    const viewer = { role: client.roleId(), actorId: client.actor() }
    // The access check comes before the grouping, so tickets the member may not see appear neither
    // in the cards nor in the counts of their headings.
    const tickets = groupTickets(visibleTickets(client.state, viewer, client.page.activeStore))
    const tools = [
      client.role() === 'owner' &&
        ghost(t('tickets.configure'), 'edit-entity', {
          id: client.page.activeStore,
          icon: 'settings',
          attrs: { 'data-entity': 'stores' },
        }),
      client.can('ticket.merge') && ghost(t('tickets.merge'), 'merge-tickets', { disabled: tickets.length < 2 }),
      primary(t('tickets.newSale'), 'next-sale', '', { icon: 'plus' }),
    ]
    const list = tickets.length
      ? ticketCards(tickets)
      : html`<section class="panel">${empty(t('tickets.empty'), t('tickets.emptyHint'), { icon: 'tickets' })}</section>`
    // The places stay on the page even if the list is empty, since a waiter can start a ticket
    // from a free one.
    return live('main', { class: 'main' }, pageHeading('', '', tools), placesPanel(), list)
  }

  return { renderTickets, groupTickets, placesPanel }
}
