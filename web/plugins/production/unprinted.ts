import type { KitchenOrder } from '../../../shared/tickets/rows.ts'
import { type TextKey, t } from '../../i18n.ts'
import { stationLabel, ticketTitle } from '../../kitchen/slip-words.ts'
import { fieldGroup } from '../../ui/fields.ts'
import { html, type Markup } from '../../ui/html.ts'
import { ghost } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'

/** Slips that never came out of their printer, with what can be done about them. */

const again = (label: TextKey, action: string, id: string) => ghost(t(label), action, { id, small: true })

function problem(title: string, reasons: readonly string[], id: string): Markup {
  const lines = reasons.map((reason) => html`<span>${reason}</span>`)
  return notice(lines, 'error', {
    title,
    icon: 'print',
    actions: html`${again('plugin.production.print.retry', 'production-retry', id)}${again('plugin.production.print.reprint', 'production-reprint', id)}`,
  })
}

function reasonOf(slip: KitchenOrder): string {
  const last = slip.prints?.at(-1)
  const reason = last ? (last.error ?? t('plugin.production.print.badge')) : t('hw.cause.PROCESS_RESTARTED')
  return `${stationLabel(slip)}: ${reason}`
}

/** Those of one ticket, all at once. */
export const unprinted = (slips: readonly KitchenOrder[], ticketId: string): Markup | false =>
  slips.length > 0 && problem(t('plugin.production.print.title'), slips.map(reasonOf), ticketId)

/** Those of a device, one by one: also of tickets that are paid, and of sales at the counter. */
export const slipList = (slips: readonly KitchenOrder[]): Markup | false =>
  slips.length > 0 &&
  fieldGroup(
    t('plugin.production.print.title'),
    slips.map((slip) => problem(ticketTitle(slip.ticketName), [reasonOf(slip)], slip.id)),
  )
