import { linesWithout, roundQuantity } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import type { KitchenOrder, SlipLine, SlipStatus } from '../../shared/tickets/rows.ts'
import { withCurrentGuests } from '../../shared/tickets/slip-now.ts'
import { type StruckOut, strikeOut } from '../../shared/tickets/struck-out.ts'
import { slipsOfGuests } from '../../shared/tickets/ticket-slips.ts'
import { formatDate, type TextKey, t } from '../i18n.ts'
import { attributes, classes, html, joinFacts, type Markup } from '../ui/html.ts'
import type { IconName } from '../ui/icons.ts'
import { type ButtonOptions, ghost, primary } from '../ui/kit.ts'
import { slipLine } from './slip-print.ts'
import {
  allergyText,
  cancelledBy,
  orderLabel,
  slipBanner,
  slipStatus,
  stationLabel,
  ticketTitle,
  typeBanner,
} from './slip-words.ts'

/** An order as its cook reads it, and takes it to the next step. */

interface SlipCard {
  slip: KitchenOrder
  /** What cancels dishes on it, and says nothing else: whoever goes on with the card has seen it. */
  cancels: readonly KitchenOrder[]
  /** The same, and what orders others in their place, since anybody touched the card. */
  news: readonly KitchenOrder[]
  /** It came after an outage: its cooks may have been told by mouth. */
  isLate?: boolean
}

const FINISHED: readonly SlipStatus[] = ['served', 'cancelled']
const MINUTE = 60_000
/** From here on an order stands out, and from here on it is late. */
const SOON = 10
const LATE = 20
/** With so many dishes a slip may be longer than the screen: its buttons stand above them. */
const LONG = 10

const NEXT: Readonly<Partial<Record<SlipStatus, readonly (readonly [label: TextKey, status: SlipStatus])[]>>> = {
  new: [
    ['kitchen.start', 'preparing'],
    ['kitchen.status.ready', 'ready'],
  ],
  preparing: [['kitchen.status.ready', 'ready']],
  ready: [['kitchen.markServed', 'served']],
}

export const isFinished = ({ status }: KitchenOrder): boolean => FINISHED.includes(status)

/** An order as it is now: with the table where its guests sit, and what was cancelled struck out where it stands. */
export function slipToRead(state: State, slip: KitchenOrder, off: StruckOut, isElsewhere: (line: SlipLine) => boolean) {
  const rows = slip.lines.filter((line) => !isElsewhere(line))
  const isLeft = (line: SlipLine) => line.quantity !== off.quantityOf(line)
  const kept = rows
    .filter(isLeft)
    .map((line) => ({ ...line, quantity: roundQuantity(line.quantity - off.quantityOf(line)) }))
  const now = withCurrentGuests(state, { ...slip, lines: kept })
  const left = [...now.lines]
  const lines = rows.flatMap((line): SlipLine[] => [
    ...(isLeft(line) ? left.splice(0, 1) : []),
    ...(off.quantityOf(line) > 0 ? [{ ...line, quantity: -off.quantityOf(line) }] : []),
  ])
  return { ...now, lines }
}

/** The same on paper, where a cook reads only what is left to make; of an order that was all taken off, just that. */
export function slipToPrint(state: State, slip: KitchenOrder): KitchenOrder {
  if (slip.closedAt) return slip
  const off = strikeOut(slipsOfGuests(state, slip))
  const left = slip.lines.flatMap((line) => (line.quantity < 0 ? line : linesWithout([line], off.quantityOf)))
  const lines = left.length ? left : slip.lines.map((line) => ({ ...line, quantity: -line.quantity }))
  return withCurrentGuests(state, { ...slip, lines })
}

function minutesWaiting(slip: KitchenOrder, now: string): number | null {
  const minutes = Math.floor((Date.parse(now) - Date.parse(slip.createdAt)) / MINUTE)
  return Number.isNaN(minutes) ? null : Math.max(0, minutes)
}

function actions({ slip, cancels }: SlipCard): Markup {
  const { id, lines, status } = slip
  const seen = { 'data-seen': cancels.map((cancel) => cancel.id).join(' ') || null }
  const step = (to: SlipStatus) => ({ attrs: { ...seen, 'data-status': to } })
  /** Beside the next step, which alone is spelled out: an order takes a third less of the screen. */
  const small = (icon: IconName, text: string, action: string, options: ButtonOptions) =>
    ghost(html`<span class="visually-hidden">${text}</span>`, action, {
      ...options,
      icon,
      attrs: { ...options.attrs, title: text },
    })
  const print = small('print', t('common.print'), 'kitchen-print', { id })
  if (isFinished(slip)) return html`<div class="slip-actions">${print}</div>`
  if (lines.length > 0 && lines.every(({ quantity }) => quantity < 0)) {
    return html`<div class="slip-actions">${primary(t('kitchen.seen'), 'kitchen-status', id, step('cancelled'))}${print}</div>`
  }
  const next = (NEXT[status] ?? []).map(([label, to], at) =>
    at === 0
      ? primary(t(label), 'kitchen-status', id, step(to))
      : small('check', t(label), 'kitchen-status', { id, ...step(to) }),
  )
  const cancel = small('close', t('common.cancel'), 'kitchen-cancel', { id, danger: true, attrs: seen })
  return html`<div class="slip-actions">${next}${print}${cancel}</div>`
}

function notices({ slip, news, isLate }: SlipCard): Markup {
  const banner = (text: string | undefined, kind = '') => text && html`<p class="slip-banner${kind}">${text}</p>`
  const about = joinFacts([...new Set([slipBanner(slip), ...news.map((row) => cancelledBy(row, slip))])])
  const change = slip.revision > 1 && t('kitchen.revision', { revision: slip.revision })
  const details = !about && slip.metadataOnly && t('kitchen.metadataOnly')
  return html`${banner(typeBanner(slip))}${isLate && banner(t('kitchen.slip.late'))}${change && html`<p class="slip-note">${change}</p>`}${banner(about)}${details && html`<p class="slip-note">${details}</p>`}${banner(allergyText(slip), ' allergy')}${slip.text && html`<p class="slip-text">${slip.text}</p>`}`
}

export function slipCard(card: SlipCard, now: string): Markup {
  const { slip } = card
  const minutes = isFinished(slip) ? null : minutesWaiting(slip, now)
  const waiting = minutes ?? 0
  const state = isFinished(slip) ? 'is-done' : waiting >= LATE ? 'late' : waiting >= SOON && 'soon'
  const count = new Set(slip.lines.map(({ key }) => key)).size
  const meta = [stationLabel(slip), orderLabel(slip), count > 0 && t('kitchen.lineCount', { count })]
  const wait =
    minutes !== null &&
    html`<span class="slip-wait" ${attributes({ title: formatDate(slip.createdAt) })}>${t('kitchen.elapsed', { minutes })}</span>`
  const head = html`<header class="slip-head"><h2>${ticketTitle(slip.ticketName)}</h2><span class="slip-status">${slipStatus(slip)}</span>${wait}<span class="slip-meta">${meta.filter(Boolean).join(' · ')}</span></header>`
  const isLong = !isFinished(slip) && slip.lines.length > LONG
  return html`<article class="${classes('slip', state)}" data-status="${slip.status}">${isLong ? html`<div class="slip-top">${head}${actions(card)}</div>` : head}
    ${notices(card)}<ul class="slip-lines">${slip.lines.map(slipLine)}</ul>${slip.note && html`<p class="slip-text">${slip.note}</p>`}${!isLong && actions(card)}</article>`
}
