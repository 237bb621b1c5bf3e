/*
 * Leads staff from picking a table to a confirmed move or merge. A tapped table goes straight to a
 * preview if nobody else sits there, otherwise through a sheet that offers merging or keeping two
 * bills. Each step passes its two ids to the next in the `data-id` of the tapped element, and
 * looks the ticket up again instead of holding on to it. Both routes end in `showPreview`, which
 * shows the effect on the bill and runs the command only after a sync.
 */
import { sum } from '../../../shared/core/money.ts'
import { findById } from '../../../shared/core/validate.ts'
import { type FloorTable, floorPlan, ticketsAt } from '../../../shared/plugins/restaurant/floor.ts'
import { type TablePreview, tablePreview } from '../../../shared/plugins/restaurant/preview.ts'
import type { Table } from '../../../shared/schemas/floor.ts'
import { storeIdOf } from '../../../shared/state/shops.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import { tableOf } from '../../../shared/tickets/seats.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import { type SyncingClient, syncBriefly } from '../../client/sync-briefly.ts'
import { signedMoney, t } from '../../i18n.ts'
import { requireOpenTicket } from '../../tickets/ticket-words.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { dataAttr, listGroup, listRow, summaryRow } from '../../ui/kit.ts'
import { empty, notice } from '../../ui/states.ts'
import { noteText } from './preview-notes.ts'
import type { Tables } from './tables.ts'

/** Sheets for moving a ticket to another table or merging it, with a preview of the bill. */

export type MoveClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'can' | 'money' | 'actor' | 'now' | OpensSheets>

export interface MoveDeps {
  ticketTotal(ticket: Ticket): number
  assertNotAtTill(...ids: readonly string[]): void
  /**
   * If guests have a printed bill, asks to release it first, and returns true. `onReleased` runs once a single bill is
   * released.
   */
  billedGuard(tickets: readonly Ticket[], onReleased: () => unknown): boolean
}

/** Ids never contain a `|`. */
const joinIds = (a: string, b: string): string => `${a}|${b}`
/**
 * The id 't1|b2' gives 't1' and 'b2'. An element without an id gives two empty strings, so the
 * lookups that follow decide what happens.
 */
const splitIds = ({ dataset }: HTMLElement): [string, string] => {
  const [first = '', second = ''] = (dataset.id ?? '').split('|')
  return [first, second]
}

export function createTableMoves(client: MoveClient, tables: Tables, deps: MoveDeps) {
  const { money } = client
  const formatDelta = (amount: number) => signedMoney(amount, money)
  const getTicket = (id: string): Ticket => requireOpenTicket(client.state, id)

  // Adds up the raw amounts and formats once, as `money` returns text that can't be summed.
  const formatTotal = (tickets: readonly Ticket[]): string => money(sum(tickets, deps.ticketTotal))

  // ---------- choosing a table ----------

  function pickTable({ dataset: { id = '' } }: HTMLElement): void {
    const ticket = getTicket(id)
    // Checked before the tables are offered, and again in `showPreview`, since the ticket may have
    // been opened at the till in between.
    deps.assertNotAtTill(id)
    const tile = ({ table, tickets }: FloorTable): Markup => {
      const occupancy = { count: tickets.length, total: formatTotal(tickets) }
      const text = tickets.length ? t('plugin.restaurant.occupiedBy', occupancy) : t('tickets.free')
      const state = tickets.length ? 'occupied' : 'free'
      return html`<button type="button" class="table-tile" data-state="${state}" ${dataAttr('floor-move-to', joinIds(id, table.id))}><b class="table-name">${table.name}</b> <span class="table-facts">${text}</span></button>`
    }
    const plan = floorPlan(client.state, storeIdOf(ticket))
    const zones = plan.map(({ zone, tables: zoneTables }) => {
      // Leaves out the table where the ticket already is, as moving there would change nothing.
      const otherTables = zoneTables.filter(({ table }) => table.id !== tableOf(ticket))
      // A zone with no other table yields `false` and so no heading: if the ticket sits at the
      // only table of a zone, that whole zone is skipped.
      return otherTables.length > 0 && html`<h3>${zone.name}</h3><div class="tables">${otherTables.map(tile)}</div>`
    })
    const body = plan.length ? zones : empty(t('plugin.restaurant.empty'), '', { icon: 'floor' })
    const title = t('plugin.restaurant.moveTitle', { name: ticket.name || t('common.openTicket') })
    client.showModal(title, html`${body}`, null, { footer: false, name: 'floor-move' })
  }

  /** Offers to merge with the guests at the table, or to keep two bills. */
  function showOccupied(ticket: Ticket, table: Table, seated: readonly Ticket[]): void {
    // Without the right to merge there are no rows for the seated guests, and keeping two bills is
    // the one choice left.
    const mergeable = client.can('ticket.merge') ? seated : []
    const rows = mergeable.map((target) => {
      // A ticket that this operator may not see is still listed, because it explains why the table
      // is taken. Its row names the waiter instead of the amount, shows a lock and can't be
      // tapped.
      const isVisible = tables.isVisible(target)
      return listRow({
        title: t('plugin.restaurant.mergeInto', { name: target.name || table.name }),
        subtitle: isVisible
          ? money(deps.ticketTotal(target))
          : t('plugin.restaurant.openedBy', { name: tables.waiterName(target) }),
        leading: uiIcon(isVisible ? 'plus' : 'lock'),
        action: 'floor-merge-into',
        id: joinIds(ticket.id, target.id),
        attrs: { disabled: !isVisible },
      })
    })
    // Carries the table's id as its second part, while the merge rows carry a ticket's id there.
    // The handlers rely on this difference, so the two actions can't share one handler.
    const keep = listRow({
      title: t('plugin.restaurant.keepTwo'),
      subtitle: t('plugin.restaurant.keepTwoHelp'),
      leading: uiIcon('tickets'),
      action: 'floor-keep-two',
      id: joinIds(ticket.id, table.id),
    })
    client.showModal(t('plugin.restaurant.occupiedTitle', { name: table.name }), listGroup([rows, keep]), null, {
      kind: 'sheet',
      footer: false,
      name: 'floor-occupied',
    })
  }

  function chooseTarget(row: HTMLElement): void {
    const [id, tableId] = splitIds(row)
    const ticket = getTicket(id)
    const table = findById(client.state.restaurantTables, tableId)
    if (!table) throw new Error(t('error.TABLE_UNKNOWN'))
    // The ticket being moved doesn't count as occupying the table. If it is the only one there,
    // the list is empty and the preview opens directly.
    const otherTickets = ticketsAt(client.state, table).filter((row) => row.id !== id)
    if (otherTickets.length) showOccupied(ticket, table, otherTickets)
    else previewMove(ticket, tableId, false)
  }

  // ---------- preview ----------

  const needsConnection = (preview: TablePreview): boolean => preview.mode === 'merge' && client.networkDown()

  function previewBody(preview: TablePreview): Markup {
    const { refusal, before, after, delta = 0, notes } = preview
    const warning = (text: string) => html`<div role="alert">${notice(text, 'warn')}</div>`
    // Without `before` there are no sums at all. Without `after` the old total stands in for the
    // new one: a bill of 80 then shows 80 before, 80 after and, if no delta is given, a change of
    // 0.
    const sums = before && [
      summaryRow(t('plugin.restaurant.before'), money(before.total)),
      summaryRow(t('plugin.restaurant.after'), money((after ?? before).total)),
      summaryRow(t('plugin.restaurant.delta'), formatDelta(delta), 'total'),
    ]
    const offlineWarning = needsConnection(preview) && warning(t('plugin.restaurant.mergeOffline'))
    return html`${refusal && warning(t(`error.${refusal}`))}${offlineWarning}<div>${sums}</div>
      <ul class="table-notes stack tight">${notes.map((note) => html`<li>${noteText(note, formatDelta)}</li>`)}</ul>`
  }

  // The request decides the kind of preview: a move names `toTableId`, a merge names `targetId`.
  // `send` runs the matching command and resolves to the message shown at the end.
  function showPreview(request: { id: string; toTableId?: string; targetId?: string }, send: () => Promise<string>) {
    // A move has no target ticket and passes an empty id instead, which matches no ticket open at
    // the till.
    deps.assertNotAtTill(request.id, request.targetId ?? '')
    const preview = tablePreview(client.state, { ...request, actor: client.actor(), at: client.now() })
    const isMerge = preview.mode === 'merge'
    // The refusal is the one found when the sheet opened, but the connection is asked about anew,
    // so a network lost since then still stops a merge. A move goes on without network.
    const confirm = async () => {
      if (preview.refusal) throw new Error(t(`error.${preview.refusal}`))
      if (needsConnection(preview)) throw new Error(t('plugin.restaurant.mergeOffline'))
      // Syncs first, so that a conflict with a colleague shows here, and not once the guests have sat down.
      await syncBriefly(client)
      // Runs after the sync, so anything `send` looks up itself comes from the refreshed state. If
      // the sync or the command throws, `finishSheet` is not reached and no success message
      // appears.
      const message = await send()
      finishSheet(client, message)
    }
    client.showModal(
      t(isMerge ? 'plugin.restaurant.previewMerge' : 'plugin.restaurant.previewMove'),
      previewBody(preview),
      confirm,
      {
        kind: 'sheet',
        cta: true,
        submit: t(isMerge ? 'plugin.restaurant.confirmMerge' : 'plugin.restaurant.confirmMove'),
        disabled: preview.refusal !== null || needsConnection(preview),
        name: 'floor-preview',
      },
    )
  }

  function previewMove(ticket: Ticket, toTableId: string, keepsTwoBills: boolean): void {
    // Read when the preview opens, not when it is confirmed, so the command names the revision
    // that staff based their decision on. A ticket without a revision counts as 0.
    const { id, revision = 0 } = ticket
    showPreview({ id, toTableId }, async () => {
      // `keep` is sent only for two bills: spreading `false` adds no property, so a plain move has
      // no such key.
      const details = {
        storeId: storeIdOf(ticket),
        ...(keepsTwoBills && { keep: keepsTwoBills }),
        expectedRevision: revision,
      }
      await client.command('restaurant.table.move', { id, toTableId, ...details })
      // Falls back to an empty name if the table is no longer in the state after the command.
      return t('plugin.restaurant.moved', { name: findById(client.state.restaurantTables, toTableId)?.name ?? '' })
    })
  }

  function previewWithTwoBills(row: HTMLElement): void {
    const [id, tableId] = splitIds(row)
    previewMove(getTicket(id), tableId, true)
  }

  function previewMerge(row: HTMLElement): void {
    const [id, targetId] = splitIds(row)
    const ticket = getTicket(id)
    // Stops here while the guard asks about a printed bill. After the release this function starts
    // over with the same row, so both tickets are looked up and checked again before a preview
    // shows.
    if (deps.billedGuard([ticket, getTicket(targetId)], () => previewMerge(row))) return
    const { revision = 0 } = ticket
    showPreview({ id, targetId }, async () => {
      const target = getTicket(targetId)
      const expectedRevisions = { [id]: revision, [targetId]: target.revision ?? 0 }
      await client.command('restaurant.table.merge', { id, targetId, storeId: storeIdOf(ticket), expectedRevisions })
      return t('plugin.restaurant.merged')
    })
  }

  const actions: ActionTable = {
    'floor-move': pickTable,
    'floor-move-to': chooseTarget,
    'floor-merge-into': previewMerge,
    'floor-keep-two': previewWithTwoBills,
  }
  return { actions }
}
