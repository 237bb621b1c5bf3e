/*
 * Puts into words what happened to a ticket: why an open one is gone, and how much of one is paid.
 * Both functions only read their arguments, so callers decide when to show the result.
 */
import { findMergeTarget } from '../../shared/receipts/held-parts.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Markup } from './html.ts'
import { statusLine } from './kit.ts'

/** Explains why an open ticket disappeared: a colleague joined or closed it. */
export function closedTicketText(state: State, id: string | null, name = ''): string {
  // Without a merge target the ticket counts as closed elsewhere.
  const mergedTicket = findMergeTarget(state, id)
  const ticketName = name || t('common.openTicket')
  return mergedTicket
    ? t('ticket.joined', { name: ticketName, whole: mergedTicket.name })
    : t('ticket.closedElsewhere', { name: ticketName })
}

export function ticketPaidLine(
  { paid, due }: { paid: number; due: number },
  { money }: Pick<Client, 'money'>,
): Markup | false {
  if (paid <= 0) return false
  const text = t('ticketPay.summary', { paid: money(paid), due: money(due) })
  // With 50 paid and 20 due the line warns; with 0 due it is `ok`.
  return statusLine(text, due > 0 ? 'warn' : 'ok', 'ticket-paid')
}
