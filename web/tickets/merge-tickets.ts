/*
 * Offers two sheets that end in a server command: one joins several open tickets of the active
 * store into one, the other deletes a single ticket with a stated reason. While boxes are ticked,
 * the merge sheet previews the result with the same choice of surviving ticket that the merge
 * itself makes, so the two follow one rule. Both sheets sync briefly after they are submitted and
 * before they send their command. Once the command has succeeded, both end through the same
 * closing step, which first brings the basket into line and then finishes the sheet.
 */
import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { dishLines } from '../../shared/tickets/lost-dishes.ts'
import { placeNames, sortTicketsByPlace } from '../../shared/tickets/places.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { tableOf } from '../../shared/tickets/seats.ts'
import { assertNoParts } from '../../shared/tickets/ticket-guards.ts'
import { expectedMarks } from '../../shared/tickets/ticket-record.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { checkedValues } from '../ui/forms.ts'
import { type Content, html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { voidList } from './kitchen-voids.ts'
import type { SplitDeps } from './split-ticket.ts'
import { dishSummary, requireOpenTicket } from './ticket-words.ts'

/** Merges open tickets, or deletes one that won't be paid. */

export interface MergeDeps extends SplitDeps {
  askReason: AskReason
  /** The state of a ticket's bill, shown next to its name. */
  billChip(ticket: Ticket): Content
}

export function createMergeTickets(
  client: SyncingClient & Pick<Client, 'state' | 'command' | OpensSheets>,
  deps: MergeDeps,
) {
  // Call it only after the command has resolved: a failed command throws before this point, so
  // neither the basket nor the sheet is touched.
  const finish = (text: string) => {
    deps.followTicket()
    finishSheet(client, text)
  }

  /** The ticket that stays: one with payments, else one at a table. */
  const mergeTarget = (chosen: readonly Ticket[]): Ticket | undefined =>
    chosen.find(({ id }) => ticketPaid(client.state, id) > 0) ?? chosen.find(tableOf) ?? chosen[0]

  /** Names the ticket that stays, and the tables that become free. */
  function outcomeText(chosen: readonly Ticket[]): string {
    const target = mergeTarget(chosen)
    if (!target || chosen.length < 2) return ''
    const { tickets, restaurantTables } = client.state
    // A table stays occupied if the surviving ticket or any ticket outside the choice sits there.
    // For example, merging A at table 1 with B at table 2 into A frees table 2, but not if an
    // unchosen ticket C is also at table 2.
    const occupied = tickets.filter((ticket) => ticket === target || !chosen.includes(ticket)).map(tableOf)
    // The set names a table once even if several chosen tickets share it, and tickets without a
    // table drop out.
    const vacated = new Set(chosen.map(tableOf).filter((id) => id && !occupied.includes(id)))
    const vacatedNames = [...vacated].flatMap((id) => findById(restaurantTables, id)?.name ?? [])
    const text = t('ticket.mergeInto', { name: target.name || t('common.openTicket') })
    return vacatedNames.length
      ? `${text} ${t('ticket.mergeFrees', { count: vacatedNames.length, names: vacatedNames.join(', ') })}`
      : text
  }

  async function merge(chosen: readonly Ticket[]): Promise<void> {
    const target = mergeTarget(chosen)
    if (!target || chosen.length < 2) throw new Error(t('ticket.mergeMin'))
    // A true result means that the guard has taken over. It gets this same merge as its callback,
    // which then starts again from the top and picks the target anew.
    if (deps.billedGuard(chosen, () => merge(chosen))) return
    if (chosen.some((ticket) => ticket.discount)) throw new Error(t('ticket.mergeDiscount'))
    // The ids include the target's own.
    await client.command('ticket.merge', { ids: chosen.map((ticket) => ticket.id), targetId: target.id })
    finish(t('ticket.merged'))
  }

  /** Opens the sheet on which tickets are chosen and merged. */
  function mergeTickets(): void {
    const { state, page } = client
    const openTickets = state.tickets.filter((ticket) => ticket.storeId === page.activeStore)
    const tickets = sortTicketsByPlace(openTickets, placeNames(state, page.activeStore))
    const rows = tickets.map(
      (ticket) =>
        html`<label class="choice"><input type="checkbox" name="ticket" value="${ticket.id}"><span class="choice-name"><span>${ticket.name || t('common.openTicket')}</span><small class="step-words">${dishSummary(client.state, ticket)}</small>${deps.billChip(ticket)}</span></label>`,
    )
    const chosenTickets = (form: HTMLFormElement) => {
      // Filters the sorted list instead of mapping the ids, so the order on the sheet decides
      // which ticket comes first when payments and tables don't settle the target.
      const ids = checkedValues(form, 'ticket')
      return tickets.filter((ticket) => ids.includes(ticket.id))
    }
    const showOutcome = ({ form }: HTMLInputElement) => {
      const line = form?.querySelector('.merge-outcome')
      // With fewer than two boxes ticked the text is empty, which clears an earlier preview.
      if (form && line) line.textContent = outcomeText(chosenTickets(form))
    }
    client.showModal(
      t('ticket.mergeTitle'),
      html`<div class="stack tight">${rows}</div><p class="merge-outcome" role="status"></p>`,
      async (form) => {
        // A share that was just paid elsewhere decides which ticket stays.
        await syncBriefly(client)
        await merge(chosenTickets(form))
      },
      {
        kind: 'sheet',
        cta: true,
        submit: t('tickets.merge'),
        name: 'ticket-merge',
        change: [{ on: '[name="ticket"]', run: showOutcome }],
      },
    )
  }

  /** Asks for a reason, and deletes the ticket. */
  function deleteTicket(id: string): void {
    const ticket = requireOpenTicket(client.state, id)
    // Checked before a manager is asked to approve.
    assertNoParts(client.state, ticket)
    const dishes = voidList(dishLines(client.state, ticket))
    const options = {
      title: t('action.deleteTicketTitle'),
      notice: notice(`${t('action.deleteTicketBody')} ${dishes}`, 'warn'),
      note: true,
      submit: t('common.delete'),
    }
    deps.askReason('void', options, async (voidReason) => {
      // A colleague may have just added to the ticket, which must not be deleted then.
      await syncBriefly(client)
      // The marks come from the ticket as it was looked up before the question. Looking it up
      // again after the sync would make a colleague's change part of what is expected.
      await client.command('ticket.delete', { id, voidReason, ...expectedMarks(ticket) })
      finish(t('voids.ticketDeleted'))
    })
  }

  const actions: ActionTable = {
    'merge-tickets': mergeTickets,
    'delete-ticket': ({ dataset }) => deleteTicket(dataset.id ?? ''),
  }
  return { mergeTickets, deleteTicket, actions }
}
