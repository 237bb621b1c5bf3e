import { findById } from '../../../shared/core/validate.ts'
import { ticketsAt } from '../../../shared/plugins/restaurant/floor.ts'
import { manifest } from '../../../shared/plugins/restaurant/manifest.ts'
import { pluginConfig } from '../../../shared/plugins/switches.ts'
import { ticketPaid } from '../../../shared/receipts/held-parts.ts'
import type { Table } from '../../../shared/schemas/floor.ts'
import { ticketStore } from '../../../shared/state/shops.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import { coversOf, tableOf } from '../../../shared/tickets/seats.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { goToTill } from '../../client/on-screen.ts'
import { formatDate, t } from '../../i18n.ts'
import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { dishSummary, ticketById } from '../../tickets/ticket-words.ts'
import { html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow } from '../../ui/kit.ts'
import { closedTicketText, ticketPaidLine } from '../../ui/order-state.ts'
import { CLOCK, type Tables } from './tables.ts'

/** What a tap on a table leads to: its order, or the choice among several. */

export type TicketSheetClient = Pick<Client, 'state' | 'page' | 'command' | 'can' | 'money' | OpensSheets>

interface SheetDeps extends Pick<KitchenNews, 'aboutCancelled' | 'unsent'> {
  ticketTotal(ticket: Ticket): number
  openTable(table: Table): void
  assertFree(): void
  loadTicket(id: string): void
}

export function createTicketSheet(client: TicketSheetClient, tables: Tables, deps: SheetDeps) {
  const { visible, servedBy, foreignClaim, claimText, isPaid } = tables

  const ticketOf = (id: string | undefined): Ticket => ticketById(client.state, id)

  const claimMinutes = (ticket: Ticket): number =>
    pluginConfig(client.state, manifest, ticketStore(ticket)).claimMinutes

  /** Bills of one table mostly have the same name: guest, time and waiter tell them apart. */
  function billRow(ticket: Ticket, table: Table): Markup {
    const { state } = client
    const guest = findById(state.customers, ticket.customerId)?.name
    const since = formatDate(ticket.createdAt, CLOCK)
    const opened = [guest, since, t('plugin.restaurant.openedBy', { name: servedBy(ticket) })]
    return listRow({
      title: ticket.name || table.name,
      subtitle: [
        joinFacts([t('common.lines', { count: ticket.lines.length }), dishSummary(state, ticket)]),
        joinFacts(opened),
      ],
      trailing: html`<b class="amount">${client.money(deps.ticketTotal(ticket))}</b>`,
      action: 'floor-ticket',
      id: ticket.id,
    })
  }

  function sheetOf(ticket: Ticket) {
    const { id } = ticket
    const place = findById(client.state.restaurantTables, tableOf(ticket))?.name ?? ticket.name
    const claim = foreignClaim(ticket)
    const total = deps.ticketTotal(ticket)
    const paid = ticketPaid(client.state, id)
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
    return {
      title: joinFacts([place, client.money(total)]),
      body: html`<p class="muted">${t('plugin.restaurant.openedBy', { name: servedBy(ticket) })} · ${lines}</p>${ticketPaidLine({ paid, due: Math.max(0, total - paid) }, client)}${deps.aboutCancelled(ticket)}${listGroup([open, send, covers, move])}`,
    }
  }

  function showTicket(ticket: Ticket): void {
    const { title, body } = sheetOf(ticket)
    /** Follows what colleagues do: a table that they are done with can be opened, and a paid one is gone. */
    function onSync(): void {
      const now = findById(client.state.tickets, ticket.id)
      if (!now) {
        client.closeModal()
        client.toast(closedTicketText(client.state, ticket.id, ticket.name))
        return
      }
      const next = sheetOf(now)
      // Without news, nothing moves under a finger on its way to a button.
      if (next.title !== title || next.body.text !== body.text) showTicket(now)
    }
    client.showModal(title, body, null, { kind: 'sheet', footer: false, name: 'floor-ticket', onSync })
  }

  function chooseTicket(table: Table, tickets: readonly Ticket[]): void {
    const rows = tickets.map((ticket) => billRow(ticket, table))
    client.showModal(table.name, listGroup(rows), null, { kind: 'sheet', footer: false, name: 'floor-tickets' })
  }

  function tapTable({ dataset }: HTMLElement): void {
    const table = findById(client.state.restaurantTables, dataset.id)
    const tickets = table ? ticketsAt(client.state, table) : []
    if (!table || (table.active === false && !tickets.length)) throw new Error(t('error.TABLE_UNKNOWN'))
    const [only, second] = tickets.filter(visible)
    if (!tickets.length) deps.openTable(table)
    else if (!only) client.toast(t('plugin.restaurant.notYours', { name: servedBy(tickets[0]) }))
    else if (second) chooseTicket(table, tickets.filter(visible))
    else showTicket(only)
  }

  /** The table is in this operator's hands until the order is saved, or the time runs out. */
  async function openTicket({ dataset }: HTMLElement): Promise<void> {
    const ticket = ticketOf(dataset.id)
    const { id } = ticket
    if (client.page.currentTicket !== id) {
      deps.assertFree()
      await client.command('ticket.claim', { id, minutes: claimMinutes(ticket), storeId: ticketStore(ticket) })
      client.closeModal()
      deps.loadTicket(id)
      return
    }
    // The order is open at the till already.
    client.closeModal()
    goToTill(client.page)
    client.render()
  }

  const actions: ActionTable = {
    'floor-table': tapTable,
    'floor-ticket': ({ dataset }) => showTicket(ticketOf(dataset.id)),
    'floor-open': openTicket,
  }
  return { actions }
}
