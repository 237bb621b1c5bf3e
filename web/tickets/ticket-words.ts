import type { Client } from '../app/client.ts'
import type { Markup } from '../ui/html.ts'
import { statusLine } from '../ui/kit.ts'

/** What was already paid on an open ticket. */
export function ticketPaidLine(
  { paid, due }: { paid: number; due: number },
  { t, money }: Pick<Client, 't' | 'money'>,
): Markup | false {
  if (paid <= 0) return false
  const text = t('ticketPay.summary', { paid: money(paid), due: money(due) })
  return statusLine(text, due > 0 ? 'warning' : 'ok', 'ticket-paid')
}
