import { optionLabels } from '../../shared/catalogue/modifiers.ts'
import { findById } from '../../shared/core/validate.ts'
import { menuPartLabel } from '../../shared/documents/sale-body.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { dishLines } from '../../shared/tickets/lost-dishes.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { wasOpen } from '../../shared/tickets/ticket-guards.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { voidList } from './kitchen-voids.ts'

/** Throws if the ticket was closed or never existed. */
export function requireOpenTicket(state: State, id: string | null | undefined): Ticket {
  const ticket = findById(state.tickets, id)
  if (ticket) return ticket
  throw new Error(t(id && wasOpen(state, id) ? 'error.TICKET_CLOSED' : 'error.UNKNOWN_TICKET'))
}

/** A dish with its details, to tell it from others of the same name. */
export const dishTitle = (name: string, words: readonly string[]): Markup =>
  html`${name}${words.length > 0 && html`<small class="step-words">${words.join(' · ')}</small>`}`

/** The variant, the options and the note of a line. */
export const lineDetails = (line: SaleLine): string[] =>
  [
    line.variantName,
    line.unitName,
    ...optionLabels(line.modifiers),
    ...(line.menu?.parts ?? []).map((part) => menuPartLabel(part, line)),
    line.note,
  ].flatMap((text) => text || [])

const MAX_NAMED_DISHES = 4

/** The first dishes of a ticket, to tell it from others of the same name. */
export function dishSummary(state: State, ticket: Ticket): string {
  const dishes = dishLines(state, ticket)
  return `${voidList(dishes.slice(0, MAX_NAMED_DISHES))}${dishes.length > MAX_NAMED_DISHES ? '…' : ''}`
}
