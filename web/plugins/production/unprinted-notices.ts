import type { KitchenOrder } from '../../../shared/tickets/rows.ts'
import { type TextKey, t } from '../../i18n.ts'
import { stationLabel, ticketTitle } from '../../kitchen/slip-words.ts'
import { fieldGroup } from '../../ui/fields.ts'
import { html, type Markup } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import { TIMEOUT_ENDING } from './network-printer.ts'

/** Notices about slips that weren't printed, with buttons to print them. */

const printButton = (label: TextKey, action: string, id: string) => ghost(t(label), action, { id, small: true })

function printNotice(title: string, reasons: readonly string[], id: string, canReprint: boolean): Markup {
  const lines = reasons.map((reason) => html`<span>${reason}</span>`)
  return notice(lines, 'error', {
    title,
    icon: 'print',
    actions: html`${printButton('plugin.production.print.retry', 'production-retry', id)}${canReprint && printButton('plugin.production.print.reprint', 'production-reprint', id)}`,
  })
}

function failureText(slip: KitchenOrder): string {
  const lastPrint = slip.prints?.at(-1)
  const reason = lastPrint ? (lastPrint.error ?? t('plugin.production.print.badge')) : t('hw.cause.PROCESS_RESTARTED')
  return `${stationLabel(slip)}: ${reason.replace(TIMEOUT_ENDING, t('hw.hint.outcome_unknown'))}`
}

/** Shows one notice for all slips of a ticket. Waiters may not print copies. */
export const unprintedNotice = (
  slips: readonly KitchenOrder[],
  ticketId: string,
  canReprint: boolean,
): Markup | false =>
  slips.length > 0 && printNotice(t('plugin.production.print.title'), slips.map(failureText), ticketId, canReprint)

/** A notice for each slip of a device, also for paid tickets and sales at the counter. */
export const unprintedList = (slips: readonly KitchenOrder[], canReprint: boolean): Markup | false =>
  slips.length > 0 &&
  fieldGroup(
    t('plugin.production.print.title'),
    slips.map((slip) => printNotice(ticketTitle(slip.ticketName), [failureText(slip)], slip.id, canReprint)),
  )
