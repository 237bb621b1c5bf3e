/*
 * Decides what a tap on a table leads to, and shows the ticket sheet with its next steps. A tap
 * seats new guests, names the waiter in charge, lists several bills or shows the single one,
 * depending on how many tickets there are and how many this operator may see. The open sheet is
 * rebuilt after each sync and redrawn if it differs. Opening the order claims the ticket before it
 * is loaded, so that colleagues see it as taken.
 */
import { findById } from '../../../shared/core/validate.ts'
import { ticketsAt } from '../../../shared/plugins/restaurant/floor.ts'
import { manifest } from '../../../shared/plugins/restaurant/manifest.ts'
import { pluginConfig } from '../../../shared/plugins/switches.ts'
import { ticketPaid } from '../../../shared/receipts/held-parts.ts'
import type { Table } from '../../../shared/schemas/floor.ts'
import { storeIdOf } from '../../../shared/state/shops.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import { coversOf, tableOf } from '../../../shared/tickets/seats.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { goToTill } from '../../client/on-screen.ts'
import { formatDate, t } from '../../i18n.ts'
import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { dishSummary, requireOpenTicket } from '../../tickets/ticket-words.ts'
import { html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow } from '../../ui/kit.ts'
import { closedTicketText, ticketPaidLine } from '../../ui/order-state.ts'
import { CLOCK, type Tables } from './tables.ts'

/** Opens the order of a tapped table, or a choice among several. */

export type TicketSheetClient = Pick<Client, 'state' | 'page' | 'command' | 'can' | 'money' | OpensSheets>

interface SheetDeps extends Pick<KitchenNews, 'cancelledNotice' | 'unsent'> {
  ticketTotal(ticket: Ticket): number
  openTable(table: Table): void
  assertFree(): void
  loadTicket(id: string): void
}

export function createTicketSheet(client: TicketSheetClient, tables: Tables, deps: SheetDeps) {
  const { isVisible, waiterName, foreignClaim, claimText, isPaid } = tables

  const getTicket = (id: string | undefined): Ticket => requireOpenTicket(client.state, id)

  // Depends on the store of the ticket, not on the active store. The help text and the claim both
  // use it, so the time promised is the time claimed.
  const claimMinutes = (ticket: Ticket): number => pluginConfig(client.state, manifest, storeIdOf(ticket)).claimMinutes

  /** Bills of a table mostly have the same name, so rows also show guest, time and waiter. */
  function billRow(ticket: Ticket, table: Table): Markup {
    const { state } = client
    const guest = findById(state.customers, ticket.customerId)?.name
    const openedTime = formatDate(ticket.createdAt, CLOCK)
    const openedFacts = [guest, openedTime, t('plugin.restaurant.openedBy', { name: waiterName(ticket) })]
    return listRow({
      title: ticket.name || table.name,
      subtitle: [
        joinFacts([t('common.lines', { count: ticket.lines.length }), dishSummary(state, ticket)]),
        joinFacts(openedFacts),
      ],
      trailing: html`<b class="amount">${client.money(deps.ticketTotal(ticket))}</b>`,
      action: 'floor-ticket',
      id: ticket.id,
    })
  }

  // Returns the title and body without showing them, so that `onSync` can build them again and
  // compare.
  function sheetContent(ticket: Ticket) {
    const { id } = ticket
    // Falls back to the ticket's own name if its table is not found.
    const tableName = findById(client.state.restaurantTables, tableOf(ticket))?.name ?? ticket.name
    // Set only for a claim held by somebody else: an operator's own claim doesn't lock the row.
    const claim = foreignClaim(ticket)
    const total = deps.ticketTotal(ticket)
    const paid = ticketPaid(client.state, id)
    // Shown only while no colleague holds the ticket, because the text of a claim takes precedence
    // in the row below.
    const help = isPaid(ticket)
      ? t('plugin.restaurant.paidHelp')
      : t('plugin.restaurant.openHelp', { minutes: claimMinutes(ticket) })
    const open = listRow({
      title: t('plugin.restaurant.open'),
      subtitle: claim ? claimText(claim) : help,
      leading: uiIcon(claim ? 'lock' : 'tickets'),
      action: 'floor-open',
      id,
      className: 'next-step',
      attrs: { disabled: Boolean(claim) },
    })
    const unsent = deps.unsent(ticket)
    // Without the right to send, this is `false` instead of a row. With nothing unsent the row
    // stays and only its subtitle is missing.
    const send =
      client.can('kitchen.send') &&
      listRow({
        title: t('tickets.sendKitchen'),
        subtitle: unsent && `${unsent.mark}: ${unsent.dishes}`,
        leading: uiIcon('kitchen'),
        action: 'kitchen-send',
        id,
      })
    const covers = listRow({
      title: t('plugin.restaurant.coversEdit'),
      subtitle: t('plugin.restaurant.covers', { covers: coversOf(ticket) }),
      leading: uiIcon('customers'),
      action: 'floor-covers',
      id,
    })
    const move =
      client.can('table.move') &&
      listRow({
        title: t('plugin.restaurant.move'),
        subtitle: t('plugin.restaurant.moveHelp'),
        leading: uiIcon('transfer'),
        action: 'floor-move',
        id,
      })
    const lines = t('common.lines', { count: ticket.lines.length })
    // The amount due never drops below zero: with a total of 50 and 60 already paid, 0 is due, not
    // -10.
    return {
      title: joinFacts([tableName, client.money(total)]),
      body: html`<p class="muted">${t('plugin.restaurant.openedBy', { name: waiterName(ticket) })} · ${lines}</p>${ticketPaidLine({ paid, due: Math.max(0, total - paid) }, client)}${deps.cancelledNotice(ticket)}${listGroup([open, send, covers, move])}`,
    }
  }

  // Each call ties `onSync` to the title and body it has just drawn. A redraw therefore has to go
  // through this function, or later syncs would compare with outdated content.
  function showTicket(ticket: Ticket): void {
    const { title, body } = sheetContent(ticket)
    /** Follows the changes of colleagues: the ticket may become free to open, or be paid and closed. */
    function onSync(): void {
      // Looked up by id on each sync, because the ticket given at first may be outdated. If it is
      // gone, the sheet closes and a toast tells why, so nobody taps actions for a closed ticket.
      const current = findById(client.state.tickets, ticket.id)
      if (!current) {
        client.closeModal()
        client.toast(closedTicketText(client.state, ticket.id, ticket.name))
        return
      }
      const next = sheetContent(current)
      // Redraws only if something changed, so that no button moves under a finger.
      if (next.title !== title || next.body.text !== body.text) showTicket(current)
    }
    client.showModal(title, body, null, { kind: 'sheet', footer: false, name: 'floor-ticket', onSync })
  }

  function showTicketChoice(table: Table, tickets: readonly Ticket[]): void {
    const rows = tickets.map((ticket) => billRow(ticket, table))
    client.showModal(table.name, listGroup(rows), null, { kind: 'sheet', footer: false, name: 'floor-tickets' })
  }

  function tapTable({ dataset }: HTMLElement): void {
    const table = findById(client.state.restaurantTables, dataset.id)
    const tickets = table ? ticketsAt(client.state, table) : []
    // A table switched off still opens while guests have tickets there, so their orders can be
    // finished. Switched off and empty, it is treated like an unknown table.
    if (!table || (table.active === false && !tickets.length)) throw new Error(t('error.TABLE_UNKNOWN'))
    // Two names are enough to tell none, one and several apart. Of three tickets with one visible,
    // that one opens directly; with two visible, staff choose between them.
    const [only, second] = tickets.filter(isVisible)
    // Tests all tickets, not just the visible ones. Otherwise a table whose tickets are hidden
    // from this operator would look free and new guests could be seated there.
    if (!tickets.length) deps.openTable(table)
    else if (!only) client.toast(t('plugin.restaurant.notYours', { name: waiterName(tickets[0]) }))
    else if (second) showTicketChoice(table, tickets.filter(isVisible))
    else showTicket(only)
  }

  /** Claims the ticket for this operator until the order is saved or the time runs out. */
  async function openTicket({ dataset }: HTMLElement): Promise<void> {
    const ticket = getTicket(dataset.id)
    const { id } = ticket
    // A ticket that is already open at the till is neither claimed nor loaded again; the till is
    // just brought to the front.
    if (client.page.currentTicket !== id) {
      // Comes before the claim, so that if it throws, the ticket isn't left claimed by an operator
      // who can't open it.
      deps.assertFree()
      // Awaited before the sheet closes: if the claim fails, the sheet stays and the ticket isn't
      // loaded.
      await client.command('ticket.claim', { id, minutes: claimMinutes(ticket), storeId: storeIdOf(ticket) })
      client.closeModal()
      deps.loadTicket(id)
      return
    }
    // The order is already open at the till.
    client.closeModal()
    goToTill(client.page)
    client.render()
  }

  const actions: ActionTable = {
    'floor-table': tapTable,
    'floor-ticket': ({ dataset }) => showTicket(getTicket(dataset.id)),
    'floor-open': openTicket,
  }
  return { actions }
}
