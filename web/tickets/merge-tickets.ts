import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { dishLines } from '../../shared/tickets/lost-dishes.ts'
import { inPlaceOrder, placeNames } from '../../shared/tickets/places.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { tableOf } from '../../shared/tickets/seats.ts'
import { assertNoParts } from '../../shared/tickets/ticket-guards.ts'
import { expectedMarks } from '../../shared/tickets/ticket-record.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { type HearingClient, hearOthers } from '../client/hear-others.ts'
import { sheetDone } from '../client/sheet-done.ts'
import { t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { checkedValues } from '../ui/forms.ts'
import { type Content, html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { voidList } from './kitchen-voids.ts'
import type { SplitDeps } from './split-ticket.ts'
import { dishWords, ticketById } from './ticket-words.ts'

/** Joins open tickets into one, or deletes one that nobody will pay. */

export interface MergeDeps extends SplitDeps {
  askReason: AskReason
  /** The state of a ticket's bill, beside its name. */
  billChip(ticket: Ticket): Content
}

export function createMergeTickets(
  client: HearingClient & Pick<Client, 'state' | 'command' | OpensSheets>,
  deps: MergeDeps,
) {
  const done = (text: string) => {
    deps.followTicket()
    sheetDone(client, text)
  }

  /** Money stays where it was paid, and guests where they sit. */
  const mainOf = (chosen: readonly Ticket[]): Ticket | undefined =>
    chosen.find(({ id }) => ticketPaid(client.state, id) > 0) ?? chosen.find(tableOf) ?? chosen[0]

  /** Which order the others join, and the tables that nobody sits at afterwards. */
  function outcome(chosen: readonly Ticket[]): string {
    const target = mainOf(chosen)
    if (!target || chosen.length < 2) return ''
    const { tickets, restaurantTables } = client.state
    const kept = tickets.filter((ticket) => ticket === target || !chosen.includes(ticket)).map(tableOf)
    const left = new Set(chosen.map(tableOf).filter((id) => id && !kept.includes(id)))
    const free = [...left].flatMap((id) => findById(restaurantTables, id)?.name ?? [])
    const into = t('ticket.mergeInto', { name: target.name || t('common.openTicket') })
    return free.length ? `${into} ${t('ticket.mergeFrees', { count: free.length, names: free.join(', ') })}` : into
  }

  async function merge(chosen: readonly Ticket[]): Promise<void> {
    const target = mainOf(chosen)
    if (!target || chosen.length < 2) throw new Error(t('ticket.mergeMin'))
    if (deps.billedGuard(chosen, () => merge(chosen))) return
    if (chosen.some((ticket) => ticket.discount)) throw new Error(t('ticket.mergeDiscount'))
    await client.command('ticket.merge', { ids: chosen.map((ticket) => ticket.id), targetId: target.id })
    done(t('ticket.merged'))
  }

  function mergeTickets(): void {
    const { state, page } = client
    const here = state.tickets.filter((ticket) => ticket.storeId === page.activeStore)
    const tickets = inPlaceOrder(here, placeNames(state, page.activeStore))
    const rows = tickets.map(
      (ticket) =>
        html`<label class="choice"><input type="checkbox" name="ticket" value="${ticket.id}"><span class="choice-name"><span>${ticket.name || t('common.openTicket')}</span><small class="step-words">${dishWords(client.state, ticket)}</small>${deps.billChip(ticket)}</span></label>`,
    )
    const chosenIn = (form: HTMLFormElement) => {
      const ids = checkedValues(form, 'ticket')
      return tickets.filter((ticket) => ids.includes(ticket.id))
    }
    const tell = ({ form }: HTMLInputElement) => {
      const line = form?.querySelector('.merge-outcome')
      if (form && line) line.textContent = outcome(chosenIn(form))
    }
    client.showModal(
      t('ticket.mergeTitle'),
      html`<div class="stack tight">${rows}</div><p class="merge-outcome" role="status"></p>`,
      async (form) => {
        // The table whose guests have just paid a share is the one that stays.
        await hearOthers(client)
        await merge(chosenIn(form))
      },
      {
        kind: 'sheet',
        cta: true,
        submit: t('tickets.merge'),
        name: 'ticket-merge',
        change: [{ on: '[name="ticket"]', run: tell }],
      },
    )
  }

  function deleteTicket(id: string): void {
    const ticket = ticketById(client.state, id)
    // Refused before a manager is asked to approve it.
    assertNoParts(client.state, ticket)
    const dishes = voidList(dishLines(client.state, ticket))
    const options = {
      title: t('action.deleteTicketTitle'),
      notice: notice(`${t('action.deleteTicketBody')} ${dishes}`, 'warn'),
      note: true,
      submit: t('common.delete'),
    }
    deps.askReason('void', options, async (voidReason) => {
      // A colleague may have ordered there just now: nobody meant to delete that.
      await hearOthers(client)
      await client.command('ticket.delete', { id, voidReason, ...expectedMarks(ticket) })
      done(t('voids.ticketDeleted'))
    })
  }

  const actions: ActionTable = {
    'merge-tickets': mergeTickets,
    'delete-ticket': ({ dataset }) => deleteTicket(dataset.id ?? ''),
  }
  return { mergeTickets, deleteTicket, actions }
}
