import { activeStationIds } from '../../shared/schemas/stations.ts'
import type { State } from '../../shared/state/model.ts'
import { earlierDayTest } from '../../shared/tickets/earlier-slips.ts'
import type { KitchenOrder, SlipLine, SlipStatus } from '../../shared/tickets/rows.ts'
import { findStruckOut, stationCancelled } from '../../shared/tickets/struck-out.ts'
import { formatDate, type TextKey, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { chips, ghost, iconButton, textButton } from '../ui/kit.ts'
import { live, longList } from '../ui/live.ts'
import { empty, notice } from '../ui/states.ts'
import { isFinished, slipCard, slipToShow } from './slip-card.ts'
import { slipColumns } from './slip-columns.ts'
import { stationName } from './slip-words.ts'

/** The kitchen screen: slips of a shop, oldest first. */

interface KitchenView {
  storeId: string
  /** The id of a station, or `all`. */
  station?: string
  /** Shows finished slips too. */
  history?: boolean
  now: string
  /** Number of slips that fit side by side. */
  columns?: number
  /** The id of this device. Its own slips are never marked as late, since they showed here at once. */
  deviceId?: string | undefined
  /** True if the shop server can clear the slips of earlier days. */
  canClear?: boolean
  /** Time of the last sync, if slips of other devices don't arrive any more. */
  aloneSince?: string | false | undefined
}

const HOURS = { hour: '2-digit', minute: '2-digit' } as const
const SLIP_SIZE = { height: 160, beside: true, above: 112 }

export function renderKitchen(state: State, view: KitchenView): Markup {
  const { storeId, station: chosen, history = false, now, columns = 1, deviceId, canClear = true, aloneSince } = view
  const storeSlips = state.kitchenOrders.filter((slip) => slip.storeId === storeId)
  const isEarlier = earlierDayTest(state, storeId, now)
  const struckOut = findStruckOut(storeSlips)
  const isPending = (slip: KitchenOrder) => !isFinished(slip) && !isEarlier(slip)
  /**
   * A cancelled line needs no card of its own if it is struck out on a pending slip, or if the station had cancelled
   * it.
   */
  const needsNoCard = (line: SlipLine) => struckOut.slipsOf(line).some(isPending) || stationCancelled(struckOut, line)
  const hasNothingToShow = (slip: KitchenOrder) =>
    !isFinished(slip) && slip.lines.length > 0 && slip.lines.every(needsNoCard)
  const cancellingSlips = storeSlips.filter((slip) => slip.lines.some((line) => struckOut.slipsOf(line).length > 0))
  const openSlips = storeSlips.filter((slip) => isPending(slip) && !hasNothingToShow(slip))
  // A deactivated station keeps its tab until its last slip is done. After that, its screen shows all stations.
  const stations = [...new Set([...activeStationIds(state), ...openSlips.map((slip) => slip.stationId)])]
  const station = chosen && stations.includes(chosen) ? chosen : 'all'
  const isShown = (slip: KitchenOrder) => station === 'all' || slip.stationId === station
  const earlierSlips = storeSlips.filter((slip) => isEarlier(slip) && isShown(slip))
  const shownSlips = (history ? storeSlips.filter((slip) => !isEarlier(slip) && !hasNothingToShow(slip)) : openSlips)
    .filter(isShown)
    .sort((a, b) => Number(isFinished(a)) - Number(isFinished(b)) || (a.createdAt < b.createdAt ? -1 : 1))

  const options = [
    { id: 'all', label: t('kitchen.allStations') },
    ...stations.map((id) => ({ id, label: stationName(state, id) })),
  ].map((option) => ({
    ...option,
    count: openSlips.filter((slip) => option.id === 'all' || slip.stationId === option.id).length || undefined,
  }))
  const renderStatusCount = (label: TextKey, status: SlipStatus) => {
    const slips = shownSlips.filter((slip) => slip.status === status)
    return html`<span><b>${slips.length}</b> ${t(label)}</span>`
  }
  const historyChip = textButton(t(history ? 'kitchen.hideHistory' : 'kitchen.showHistory'), 'kitchen-history', {
    icon: 'clock',
    attrs: { 'aria-pressed': String(history) },
  })
  // Finished slips aren't updated any more.
  const renderSlip = (slip: KitchenOrder) => {
    if (isFinished(slip)) return slipCard(state, { slip, cancels: [], recentCancels: [] }, now)
    const cancellations = cancellingSlips.filter((cancelling) =>
      cancelling.lines.some((line) => struckOut.slipsOf(line).includes(slip)),
    )
    const touchedAt = slip.statusHistory.at(-1)?.at ?? ''
    const cancels = cancellations.filter(hasNothingToShow)
    const recentCancels = cancellations.filter(({ createdAt }) => createdAt >= touchedAt)
    const arrivedLate = slip.unheard === true && slip.deviceId !== deviceId
    return slipCard(
      state,
      { slip: slipToShow(state, slip, struckOut, needsNoCard), cancels, recentCancels, arrivedLate },
      now,
    )
  }
  const renderColumn = (slips: readonly KitchenOrder[]) =>
    longList('div', { class: 'stack' }, slips, renderSlip, SLIP_SIZE)
  const renderColumns = (slips: readonly KitchenOrder[]) =>
    live('div', { class: 'slips' }, slipColumns(slips, columns).map(renderColumn))
  return live(
    'main',
    { class: 'main kitchen' },
    chips({ label: t('kitchenSend.station'), action: 'kitchen-filter', value: station, options }),
    html`<div class="slip-counts">${renderStatusCount('kitchen.toStart', 'new')}${renderStatusCount('kitchen.status.preparing', 'preparing')}${renderStatusCount('kitchen.toServe', 'ready')}${historyChip}${iconButton('sync', t('kitchen.refresh'), 'sync')}</div>`,
    aloneSince && notice(t('kitchen.offline', { time: formatDate(aloneSince, HOURS) }), 'warn', { icon: 'cloud-off' }),
    shownSlips.length || aloneSince
      ? renderColumns(shownSlips)
      : html`<section class="panel">${empty(t('kitchen.emptyTitle'), t('kitchen.emptyHint'), { icon: 'kitchen' })}</section>`,
    earlierSlips.length > 0 &&
      html`<section class="slips-earlier">${canClear && ghost(t('kitchen.clearEarlier'), 'kitchen-clear', { id: station })}<details class="fold"><summary>${t('kitchen.earlier', { count: earlierSlips.length })}${uiIcon('expand')}</summary>${renderColumns(earlierSlips)}</details></section>`,
  )
}
