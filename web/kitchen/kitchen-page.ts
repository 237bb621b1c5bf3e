import { activeStationIds } from '../../shared/schemas/stations.ts'
import type { State } from '../../shared/state/model.ts'
import { fromEarlierDay } from '../../shared/tickets/earlier-slips.ts'
import type { KitchenOrder, SlipStatus } from '../../shared/tickets/rows.ts'
import { slipNow } from '../../shared/tickets/slip-now.ts'
import { formatDate, type TextKey, t } from '../i18n.ts'
import { attributes, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { chips, ghost, iconButton, primary, textButton } from '../ui/kit.ts'
import { live, longList } from '../ui/live.ts'
import { empty } from '../ui/states.ts'
import { slipColumns } from './slip-columns.ts'
import { slipLine } from './slip-print.ts'
import {
  allergyText,
  orderLabel,
  slipBanner,
  stationLabel,
  stationName,
  statusName,
  ticketTitle,
  typeBanner,
} from './slip-words.ts'

/** What a station watches: the orders of its shop, oldest first. */

export interface KitchenView {
  storeId: string
  /** A station's id, or `all`. */
  station?: string
  /** Finished orders show too. */
  history?: boolean
  now: string
  /** How many slips the screen has room for side by side. */
  columns?: number
}

const FINISHED: readonly SlipStatus[] = ['served', 'cancelled']
const MINUTE = 60_000
/** From here on an order stands out, and from here on it is late. */
const SOON = 10
const LATE = 20
/** With so many dishes a slip may be longer than the screen: its buttons stand above them. */
const LONG = 10
const SLIP = { height: 200, beside: true }

const NEXT: Readonly<Partial<Record<SlipStatus, readonly (readonly [label: TextKey, status: SlipStatus])[]>>> = {
  new: [
    ['kitchen.start', 'preparing'],
    ['kitchen.status.ready', 'ready'],
  ],
  preparing: [['kitchen.status.ready', 'ready']],
  ready: [['kitchen.markServed', 'served']],
}

const isFinished = ({ status }: KitchenOrder): boolean => FINISHED.includes(status)

function minutesWaiting(slip: KitchenOrder, now: string): number | null {
  const minutes = Math.floor((Date.parse(now) - Date.parse(slip.createdAt)) / MINUTE)
  return Number.isNaN(minutes) ? null : Math.max(0, minutes)
}

function actions(slip: KitchenOrder): Markup {
  const next = (NEXT[slip.status] ?? []).map(([label, status], at) => {
    const attrs = { 'data-status': status }
    return at === 0
      ? primary(t(label), 'kitchen-status', slip.id, { attrs })
      : ghost(t(label), 'kitchen-status', { id: slip.id, attrs })
  })
  const cancel = !isFinished(slip) && ghost(t('common.cancel'), 'kitchen-cancel', { id: slip.id, danger: true })
  return html`<div class="slip-actions">${next}${ghost(t('common.print'), 'kitchen-print', { id: slip.id })}${cancel}</div>`
}

function notices(slip: KitchenOrder): Markup {
  const banner = (text: string | undefined, kind = '') => text && html`<p class="slip-banner${kind}">${text}</p>`
  const about = slipBanner(slip)
  const change = slip.revision > 1 && t('kitchen.revision', { revision: slip.revision })
  const details = !about && slip.metadataOnly && t('kitchen.metadataOnly')
  return html`${banner(typeBanner(slip))}${change && html`<p class="slip-note">${change}</p>`}${banner(about)}${details && html`<p class="slip-note">${details}</p>`}${banner(allergyText(slip), ' allergy')}${slip.text && html`<p class="slip-text">${slip.text}</p>`}`
}

function card(slip: KitchenOrder, now: string): Markup {
  const minutes = isFinished(slip) ? null : minutesWaiting(slip, now)
  const waiting = minutes ?? 0
  const state = isFinished(slip) ? 'is-done' : waiting >= LATE ? 'late' : waiting >= SOON && 'soon'
  const meta = [stationLabel(slip), orderLabel(slip), t('kitchen.lineCount', { count: slip.lines.length })]
  const wait =
    minutes !== null &&
    html`<span class="slip-wait" ${attributes({ title: formatDate(slip.createdAt) })}>${t('kitchen.elapsed', { minutes })}</span>`
  const head = html`<header class="slip-head"><h2>${ticketTitle(slip.ticketName)}</h2><span class="slip-status">${statusName(slip)}</span>${wait}<span class="slip-meta">${meta.join(' · ')}</span></header>`
  const isLong = !isFinished(slip) && slip.lines.length > LONG
  return html`<article class="${classes('slip', state)}" data-status="${slip.status}">${isLong ? html`<div class="slip-top">${head}${actions(slip)}</div>` : head}
    ${notices(slip)}<ul class="slip-lines">${slip.lines.map(slipLine)}</ul>${slip.note && html`<p class="slip-text">${slip.note}</p>`}${!isLong && actions(slip)}</article>`
}

export function renderKitchen(state: State, view: KitchenView): Markup {
  const { storeId, station: chosen, history = false, now, columns = 1 } = view
  const here = state.kitchenOrders.filter((slip) => slip.storeId === storeId)
  const isEarlier = fromEarlierDay(state, storeId, now)
  const open = here.filter((slip) => !isFinished(slip) && !isEarlier(slip))
  // A station that was switched off keeps its tab until its last order is out. Its cook then sees what the others get.
  const stations = [...new Set([...activeStationIds(state), ...open.map((slip) => slip.stationId)])]
  const station = chosen && stations.includes(chosen) ? chosen : 'all'
  const isShown = (slip: KitchenOrder) => station === 'all' || slip.stationId === station
  const earlier = here.filter((slip) => isEarlier(slip) && isShown(slip))
  const shown = (history ? here.filter((slip) => !isEarlier(slip)) : open)
    .filter(isShown)
    .sort(
      (one, other) => Number(isFinished(one)) - Number(isFinished(other)) || (one.createdAt < other.createdAt ? -1 : 1),
    )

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
  // What is done stays as it was.
  const draw = (slip: KitchenOrder) => card(isFinished(slip) ? slip : slipNow(state, slip), now)
  const columnsOf = (slips: readonly KitchenOrder[]) =>
    live(
      'div',
      { class: 'slips' },
      slipColumns(slips, columns).map((column) => longList('div', { class: 'slip-column' }, column, draw, SLIP)),
    )
  return live(
    'main',
    { class: 'main kitchen' },
    chips({ label: t('kitchenSend.station'), action: 'kitchen-filter', value: station, options }),
    html`<div class="slip-counts">${counter('kitchen.toStart', 'new')}${counter('kitchen.status.preparing', 'preparing')}${counter('kitchen.toServe', 'ready')}${historyChip}${iconButton('sync', t('kitchen.refresh'), 'sync')}</div>`,
    shown.length
      ? columnsOf(shown)
      : html`<section class="panel">${empty(t('kitchen.emptyTitle'), t('kitchen.emptyHint'), { icon: 'kitchen' })}</section>`,
    earlier.length > 0 &&
      html`<section class="slips-earlier">${ghost(t('kitchen.clearEarlier'), 'kitchen-clear', { id: station })}<details class="fold"><summary>${t('kitchen.earlier', { count: earlier.length })}${uiIcon('expand')}</summary>${columnsOf(earlier)}</details></section>`,
  )
}
