import { findMergeTarget } from '../../shared/receipts/held-parts.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Markup } from './html.ts'
import { statusLine } from './kit.ts'

/** What a colleague did to an order that was at hand, and is gone. */
export function goneText(state: State, id: string | null, name = ''): string {
  const whole = findMergeTarget(state, id)
  const named = name || t('common.openTicket')
  return whole ? t('ticket.joined', { name: named, whole: whole.name }) : t('ticket.closedElsewhere', { name: named })
}

/** What was already paid on an open ticket. */
export function ticketPaidLine(
  { paid, due }: { paid: number; due: number },
  { money }: Pick<Client, 'money'>,
): Markup | false {
  if (paid <= 0) return false
  const text = t('ticketPay.summary', { paid: money(paid), due: money(due) })
  return statusLine(text, due > 0 ? 'warn' : 'ok', 'ticket-paid')
}
