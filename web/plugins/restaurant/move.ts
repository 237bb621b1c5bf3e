import { sum } from '../../../shared/core/money.ts'
import { findById } from '../../../shared/core/validate.ts'
import { type FloorTable, floorPlan, ticketsAt } from '../../../shared/plugins/restaurant/floor.ts'
import { type TablePreview, tablePreview } from '../../../shared/plugins/restaurant/preview.ts'
import type { Table } from '../../../shared/schemas/floor.ts'
import { ticketStore } from '../../../shared/state/shops.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import { tableOf } from '../../../shared/tickets/seats.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import { type SyncingClient, syncBriefly } from '../../client/sync-briefly.ts'
import { signedMoney, t } from '../../i18n.ts'
import { ticketById } from '../../tickets/ticket-words.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { dataAttr, listGroup, listRow, summaryRow } from '../../ui/kit.ts'
import { empty, notice } from '../../ui/states.ts'
import { noteText } from './preview-notes.ts'
import type { Tables } from './tables.ts'

/** Guests change tables, or join others: where to, and what it does to their bill before it is done. */

export type MoveClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'can' | 'money' | 'actor' | 'now' | OpensSheets>

export interface MoveDeps {
  ticketTotal(ticket: Ticket): number
  assertNotAtTill(...ids: readonly string[]): void
  /** Guests who hold a bill give it back first; `then` goes on after that. */
  billedGuard(tickets: readonly Ticket[], then: () => unknown): boolean
}

/** Ids never hold a bar. */
const pair = (a: string, b: string): string => `${a}|${b}`
const both = ({ dataset }: HTMLElement): [string, string] => {
  const [one = '', other = ''] = (dataset.id ?? '').split('|')
  return [one, other]
}

export function createTableMoves(client: MoveClient, tables: Tables, deps: MoveDeps) {
  const { money } = client
  const signed = (amount: number) => signedMoney(amount, money)
  const ticketOf = (id: string): Ticket => ticketById(client.state, id)

  const total = (tickets: readonly Ticket[]): string => money(sum(tickets, deps.ticketTotal))

  // ---------- where to ----------

  function pickTable({ dataset: { id = '' } }: HTMLElement): void {
    const ticket = ticketOf(id)
    deps.assertNotAtTill(id)
    const tile = ({ table, tickets }: FloorTable): Markup => {
      const taken = { count: tickets.length, total: total(tickets) }
      const text = tickets.length ? t('plugin.restaurant.occupiedBy', taken) : t('tickets.free')
      const state = tickets.length ? 'occupied' : 'free'
      return html`<button type="button" class="table-tile" data-state="${state}" ${dataAttr('floor-move-to', pair(id, table.id))}><b class="table-name">${table.name}</b> <span class="table-facts">${text}</span></button>`
    }
    const plan = floorPlan(client.state, ticketStore(ticket))
    const zones = plan.map(({ zone, tables: places }) => {
      const others = places.filter(({ table }) => table.id !== tableOf(ticket))
      return others.length > 0 && html`<h3>${zone.name}</h3><div class="tables">${others.map(tile)}</div>`
    })
    const body = plan.length ? zones : empty(t('plugin.restaurant.empty'), '', { icon: 'floor' })
    const title = t('plugin.restaurant.moveTitle', { name: ticket.name || t('common.openTicket') })
    client.showModal(title, html`${body}`, null, { footer: false, name: 'floor-move' })
  }

  /** Somebody sits there: join them, or keep two bills. */
  function showOccupied(ticket: Ticket, table: Table, others: readonly Ticket[]): void {
    const joined = client.can('ticket.merge') ? others : []
    const rows = joined.map((other) => {
      const seen = tables.visible(other)
      return listRow({
        title: t('plugin.restaurant.mergeInto', { name: other.name || table.name }),
        subtitle: seen
          ? money(deps.ticketTotal(other))
          : t('plugin.restaurant.openedBy', { name: tables.servedBy(other) }),
        leading: uiIcon(seen ? 'plus' : 'lock'),
        action: 'floor-merge-into',
        id: pair(ticket.id, other.id),
        attrs: { disabled: !seen },
      })
    })
    const keep = listRow({
      title: t('plugin.restaurant.keepTwo'),
      subtitle: t('plugin.restaurant.keepTwoHelp'),
      leading: uiIcon('tickets'),
      action: 'floor-keep-two',
      id: pair(ticket.id, table.id),
    })
    client.showModal(t('plugin.restaurant.occupiedTitle', { name: table.name }), listGroup([rows, keep]), null, {
      kind: 'sheet',
      footer: false,
      name: 'floor-occupied',
    })
  }

  function chooseTarget(row: HTMLElement): void {
    const [id, tableId] = both(row)
    const ticket = ticketOf(id)
    const table = findById(client.state.restaurantTables, tableId)
    if (!table) throw new Error(t('error.TABLE_UNKNOWN'))
    const others = ticketsAt(client.state, table).filter((other) => other.id !== id)
    if (others.length) showOccupied(ticket, table, others)
    else previewMove(ticket, tableId, false)
  }

  // ---------- what it does ----------

  const offline = (preview: TablePreview): boolean => preview.mode === 'merge' && client.networkDown()

  function previewBody(preview: TablePreview): Markup {
    const { refusal, before, after, delta = 0, notes } = preview
    const warning = (text: string) => html`<div role="alert">${notice(text, 'warn')}</div>`
    const sums = before && [
      summaryRow(t('plugin.restaurant.before'), money(before.total)),
      summaryRow(t('plugin.restaurant.after'), money((after ?? before).total)),
      summaryRow(t('plugin.restaurant.delta'), signed(delta), 'total'),
    ]
    const waits = offline(preview) && warning(t('plugin.restaurant.mergeOffline'))
    return html`${refusal && warning(t(`error.${refusal}`))}${waits}<div class="table-sums">${sums}</div>
      <ul class="table-notes stack tight">${notes.map((note) => html`<li>${noteText(note, signed)}</li>`)}</ul>`
  }

  function showPreview(request: { id: string; toTableId?: string; targetId?: string }, send: () => Promise<string>) {
    deps.assertNotAtTill(request.id, request.targetId ?? '')
    const preview = tablePreview(client.state, { ...request, actor: client.actor(), at: client.now() })
    const merges = preview.mode === 'merge'
    const confirm = async () => {
      if (preview.refusal) throw new Error(t(`error.${preview.refusal}`))
      if (offline(preview)) throw new Error(t('plugin.restaurant.mergeOffline'))
      // After this, a conflict with a colleague shows here, and not once the guests have sat down.
      await syncBriefly(client)
      const done = await send()
      finishSheet(client, done)
    }
    client.showModal(
      t(merges ? 'plugin.restaurant.previewMerge' : 'plugin.restaurant.previewMove'),
      previewBody(preview),
      confirm,
      {
        kind: 'sheet',
        cta: true,
        submit: t(merges ? 'plugin.restaurant.confirmMerge' : 'plugin.restaurant.confirmMove'),
        disabled: preview.refusal !== null || offline(preview),
        name: 'floor-preview',
      },
    )
  }

  function previewMove(ticket: Ticket, toTableId: string, keep: boolean): void {
    const { id, revision = 0 } = ticket
    showPreview({ id, toTableId }, async () => {
      const more = { storeId: ticketStore(ticket), ...(keep && { keep }), expectedRevision: revision }
      await client.command('restaurant.table.move', { id, toTableId, ...more })
      return t('plugin.restaurant.moved', { name: findById(client.state.restaurantTables, toTableId)?.name ?? '' })
    })
  }

  function keepTwo(row: HTMLElement): void {
    const [id, tableId] = both(row)
    previewMove(ticketOf(id), tableId, true)
  }

  function mergeInto(row: HTMLElement): void {
    const [id, targetId] = both(row)
    const ticket = ticketOf(id)
    if (deps.billedGuard([ticket, ticketOf(targetId)], () => mergeInto(row))) return
    const { revision = 0 } = ticket
    showPreview({ id, targetId }, async () => {
      const target = ticketOf(targetId)
      const expectedRevisions = { [id]: revision, [targetId]: target.revision ?? 0 }
      await client.command('restaurant.table.merge', { id, targetId, storeId: ticketStore(ticket), expectedRevisions })
      return t('plugin.restaurant.merged')
    })
  }

  const actions: ActionTable = {
    'floor-move': pickTable,
    'floor-move-to': chooseTarget,
    'floor-merge-into': mergeInto,
    'floor-keep-two': keepTwo,
  }
  return { actions }
}
