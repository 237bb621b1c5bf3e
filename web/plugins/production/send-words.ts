/*
 * Turns slips into short texts for whoever sends them: the stations they go to, each label once,
 * and what a planned slip changes there, decided by whether it has lines.
 */
import type { PlannedSlip, SendSource } from '../../../shared/plugins/production/plan.ts'
import { formerName } from '../../../shared/plugins/production/send.ts'
import type { State } from '../../../shared/state/model.ts'
import type { KitchenOrder } from '../../../shared/tickets/rows.ts'
import { t } from '../../i18n.ts'
import { dishNames, stationLabel, ticketTitle } from '../../kitchen/slip-words.ts'
import { html, type Markup } from '../../ui/html.ts'

/** Texts that describe what a send means for each station. */

export const stationNames = (slips: readonly KitchenOrder[]): string => [...new Set(slips.map(stationLabel))].join(', ')

export function slipSummary(state: State, slip: PlannedSlip, source: SendSource): Markup {
  const { lines } = slip
  if (!lines.length) {
    // Without lines, no dish changes. A former name means that the ticket was moved or renamed;
    // otherwise it is a plain update.
    const previousName = formerName(state, slip)
    if (previousName === undefined) return html`${t('plugin.production.send.update')}`
    return html`${t('plugin.production.send.move', { from: ticketTitle(previousName), to: ticketTitle(source.name) })}`
  }
  // Lines of +2 and −1 give both texts, and only then the dot between them.
  const added = dishNames(lines.filter((line) => line.quantity > 0))
  const cancelled = dishNames(lines.filter((line) => line.quantity < 0))
  return html`${added}${added && cancelled && ' · '}${cancelled && html`<span class="cancelled">${t('plugin.production.send.cancel', { items: cancelled })}</span>`}`
}
