import { activeStationIds } from '../../shared/schemas/stations.ts'
import type { State } from '../../shared/state/model.ts'
import { earlierDayTest } from '../../shared/tickets/earlier-slips.ts'
import type { KitchenOrder, SlipLine, SlipStatus } from '../../shared/tickets/rows.ts'
import { stationCancelled, strikeOut } from '../../shared/tickets/struck-out.ts'
import { type TextKey, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { chips, ghost, iconButton, textButton } from '../ui/kit.ts'
import { live, longList } from '../ui/live.ts'
import { empty } from '../ui/states.ts'
import { isFinished, slipCard, slipToRead } from './slip-card.ts'
import { slipColumns } from './slip-columns.ts'
import { stationName } from './slip-words.ts'

/** What a station watches: the orders of its shop, oldest first. */

interface KitchenView {
  storeId: string
  /** A station's id, or `all`. */
  station?: string
  /** Finished orders show too. */
  history?: boolean
  now: string
  /** How many slips the screen has room for side by side. */
  columns?: number
  /** This device, on whose screen its own orders stood at once. */
  deviceId?: string | undefined
  /** Whether the shop server can clear what earlier days left there. */
  clears?: boolean
}

const SLIP = { height: 160, beside: true, above: 112 }

export function renderKitchen(state: State, view: KitchenView): Markup {
  const { storeId, station: chosen, history = false, now, columns = 1, deviceId, clears = true } = view
  const here = state.kitchenOrders.filter((slip) => slip.storeId === storeId)
  const isEarlier = earlierDayTest(state, storeId, now)
  const off = strikeOut(here)
  const isToDo = (slip: KitchenOrder) => !isFinished(slip) && !isEarlier(slip)
  /** Whether a cancelled line needs no card: it is struck out where a cook still reads it, or was cancelled there before. */
  const isElsewhere = (line: SlipLine) => off.slipsOf(line).some(isToDo) || stationCancelled(off, line)
  const isStruck = (slip: KitchenOrder) => !isFinished(slip) && slip.lines.length > 0 && slip.lines.every(isElsewhere)
  const cancelling = here.filter((slip) => slip.lines.some((line) => off.slipsOf(line).length > 0))
  const open = here.filter((slip) => isToDo(slip) && !isStruck(slip))
  // A station that was switched off keeps its tab until its last order is out. Its cook then sees what the others get.
  const stations = [...new Set([...activeStationIds(state), ...open.map((slip) => slip.stationId)])]
  const station = chosen && stations.includes(chosen) ? chosen : 'all'
  const isShown = (slip: KitchenOrder) => station === 'all' || slip.stationId === station
  const earlier = here.filter((slip) => isEarlier(slip) && isShown(slip))
  const shown = (history ? here.filter((slip) => !isEarlier(slip) && !isStruck(slip)) : open)
    .filter(isShown)
    .sort((a, b) => Number(isFinished(a)) - Number(isFinished(b)) || (a.createdAt < b.createdAt ? -1 : 1))

  const options = [
    { id: 'all', label: t('kitchen.allStations') },
    ...stations.map((id) => ({ id, label: stationName(state, id) })),
  ].map((option) => ({
    ...option,
    count: open.filter((slip) => option.id === 'all' || slip.stationId === option.id).length || undefined,
  }))
  const counter = (label: TextKey, status: SlipStatus) => {
    const slips = shown.filter((slip) => slip.status === status)
    return html`<span><b>${slips.length}</b> ${t(label)}</span>`
  }
  const historyChip = textButton(t(history ? 'kitchen.hideHistory' : 'kitchen.showHistory'), 'kitchen-history', {
    icon: 'clock',
    attrs: { 'aria-pressed': String(history) },
  })
  // Finished slips stay as they were.
  const draw = (slip: KitchenOrder) => {
    if (isFinished(slip)) return slipCard({ slip, cancels: [], news: [] }, now)
    const about = cancelling.filter((other) => other.lines.some((line) => off.slipsOf(line).includes(slip)))
    const touchedAt = slip.statusHistory.at(-1)?.at ?? ''
    const cancels = about.filter(isStruck)
    const news = about.filter(({ createdAt }) => createdAt >= touchedAt)
    const isLate = slip.unheard === true && slip.deviceId !== deviceId
    return slipCard({ slip: slipToRead(state, slip, off, isElsewhere), cancels, news, isLate }, now)
  }
  const drawColumn = (slips: readonly KitchenOrder[]) => longList('div', { class: 'stack' }, slips, draw, SLIP)
  const columnsOf = (slips: readonly KitchenOrder[]) =>
    live('div', { class: 'slips' }, slipColumns(slips, columns).map(drawColumn))
  return live(
    'main',
    { class: 'main kitchen' },
    chips({ label: t('kitchenSend.station'), action: 'kitchen-filter', value: station, options }),
    html`<div class="slip-counts">${counter('kitchen.toStart', 'new')}${counter('kitchen.status.preparing', 'preparing')}${counter('kitchen.toServe', 'ready')}${historyChip}${iconButton('sync', t('kitchen.refresh'), 'sync')}</div>`,
    shown.length
      ? columnsOf(shown)
      : html`<section class="panel">${empty(t('kitchen.emptyTitle'), t('kitchen.emptyHint'), { icon: 'kitchen' })}</section>`,
    earlier.length > 0 &&
      html`<section class="slips-earlier">${clears && ghost(t('kitchen.clearEarlier'), 'kitchen-clear', { id: station })}<details class="fold"><summary>${t('kitchen.earlier', { count: earlier.length })}${uiIcon('expand')}</summary>${columnsOf(earlier)}</details></section>`,
  )
}
