import { linesWithout, roundQuantity } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import type { KitchenOrder, SlipLine, SlipStatus } from '../../shared/tickets/rows.ts'
import { withCurrentGuests } from '../../shared/tickets/slip-now.ts'
import { findStruckOut, type StruckOut } from '../../shared/tickets/struck-out.ts'
import { slipsOfGuests } from '../../shared/tickets/ticket-slips.ts'
import { formatDate, type TextKey, t } from '../i18n.ts'
import { attributes, classes, html, joinFacts, type Markup } from '../ui/html.ts'
import type { IconName } from '../ui/icons.ts'
import { type ButtonOptions, ghost, primary } from '../ui/kit.ts'
import { slipLine } from './slip-print.ts'
import {
  allergyText,
  cancellationText,
  orderTypeLabel,
  slipBanner,
  slipStatusText,
  stationLabel,
  ticketTitle,
  typeBanner,
} from './slip-words.ts'

/** The card of a slip, with buttons for its next steps. */

interface SlipCard {
  slip: KitchenOrder
  /** Slips that only cancel dishes on this card. They are closed with its next step. */
  cancels: readonly KitchenOrder[]
  /** Slips that cancelled dishes on this card since its last step, also if they order other dishes. */
  recentCancels: readonly KitchenOrder[]
  /** True if the slip arrived after an outage: the cooks may have been told in person. */
  arrivedLate?: boolean
}

const FINISHED_STATUSES: readonly SlipStatus[] = ['served', 'cancelled']
const MINUTE_MS = 60_000
/** Waiting time after which a slip is highlighted, and after which it is late. */
const WARNING_MINUTES = 10
const LATE_MINUTES = 20
/** Slips with more dishes may be longer than the screen: their buttons are at the top. */
const LONG_SLIP_DISHES = 10

const NEXT_STEPS: Readonly<Partial<Record<SlipStatus, readonly (readonly [label: TextKey, status: SlipStatus])[]>>> = {
  new: [
    ['kitchen.start', 'preparing'],
    ['kitchen.status.ready', 'ready'],
  ],
  preparing: [['kitchen.status.ready', 'ready']],
  ready: [['kitchen.markServed', 'served']],
}

export const isFinished = ({ status }: KitchenOrder): boolean => FINISHED_STATUSES.includes(status)

/**
 * The current state of a slip for the screen: with the guests' present table, and cancelled dishes struck out in place.
 */
export function slipToShow(
  state: State,
  slip: KitchenOrder,
  struckOut: StruckOut,
  needsNoCard: (line: SlipLine) => boolean,
) {
  const rows = slip.lines.filter((line) => !needsNoCard(line))
  const isWanted = (line: SlipLine) => line.quantity !== struckOut.quantityOf(line)
  const wantedLines = rows
    .filter(isWanted)
    .map((line) => ({ ...line, quantity: roundQuantity(line.quantity - struckOut.quantityOf(line)) }))
  const current = withCurrentGuests(state, { ...slip, lines: wantedLines })
  const remaining = [...current.lines]
  const lines = rows.flatMap((line): SlipLine[] => [
    ...(isWanted(line) ? remaining.splice(0, 1) : []),
    ...(struckOut.quantityOf(line) > 0 ? [{ ...line, quantity: -struckOut.quantityOf(line) }] : []),
  ])
  return { ...current, lines }
}

/**
 * The current state of a slip for paper: without the dishes that were cancelled since, or with all as cancelled if none
 * are left. A slip that is closed stays as it was.
 */
export function slipToPrint(state: State, slip: KitchenOrder): KitchenOrder {
  if (slip.closedAt) return slip
  const struckOut = findStruckOut(slipsOfGuests(state, slip))
  const remaining = slip.lines.flatMap((line) =>
    line.quantity < 0 ? line : linesWithout([line], struckOut.quantityOf),
  )
  const lines = remaining.length ? remaining : slip.lines.map((line) => ({ ...line, quantity: -line.quantity }))
  return withCurrentGuests(state, { ...slip, lines })
}

function minutesWaiting(slip: KitchenOrder, now: string): number | null {
  const minutes = Math.floor((Date.parse(now) - Date.parse(slip.createdAt)) / MINUTE_MS)
  return Number.isNaN(minutes) ? null : Math.max(0, minutes)
}

function slipActions({ slip, cancels }: SlipCard): Markup {
  const { id, lines, status } = slip
  const cancelAttrs = { 'data-seen': cancels.map((cancel) => cancel.id).join(' ') || null }
  const stepOptions = (to: SlipStatus) => ({ attrs: { ...cancelAttrs, 'data-status': to } })
  /** An icon alone: only the next step has a text, which saves a third of the card's height. */
  const smallButton = (icon: IconName, text: string, action: string, options: ButtonOptions) =>
    ghost(html`<span class="visually-hidden">${text}</span>`, action, {
      ...options,
      icon,
      attrs: { ...options.attrs, title: text },
    })
  const print = smallButton('print', t('common.print'), 'kitchen-print', { id })
  if (isFinished(slip)) return html`<div class="slip-actions">${print}</div>`
  if (lines.length > 0 && lines.every(({ quantity }) => quantity < 0)) {
    return html`<div class="slip-actions">${primary(t('kitchen.seen'), 'kitchen-status', id, stepOptions('cancelled'))}${print}</div>`
  }
  const nextButtons = (NEXT_STEPS[status] ?? []).map(([label, to], index) =>
    index === 0
      ? primary(t(label), 'kitchen-status', id, stepOptions(to))
      : smallButton('check', t(label), 'kitchen-status', { id, ...stepOptions(to) }),
  )
  const cancelButton = smallButton('close', t('common.cancel'), 'kitchen-cancel', {
    id,
    danger: true,
    attrs: cancelAttrs,
  })
  return html`<div class="slip-actions">${nextButtons}${print}${cancelButton}</div>`
}

function notices(state: State, { slip, recentCancels, arrivedLate }: SlipCard): Markup {
  const banner = (text: string | undefined, kind = '') => text && html`<p class="slip-banner${kind}">${text}</p>`
  const changes = joinFacts([
    ...new Set([slipBanner(state, slip), ...recentCancels.map((row) => cancellationText(state, row, slip))]),
  ])
  const revisionText = slip.revision > 1 && t('kitchen.revision', { revision: slip.revision })
  const details = !changes && slip.metadataOnly && t('kitchen.metadataOnly')
  return html`${banner(typeBanner(slip))}${arrivedLate && banner(t('kitchen.slip.late'))}${revisionText && html`<p class="slip-note">${revisionText}</p>`}${banner(changes)}${details && html`<p class="slip-note">${details}</p>`}${banner(allergyText(slip), ' allergy')}${slip.text && html`<p class="slip-text">${slip.text}</p>`}`
}

export function slipCard(state: State, card: SlipCard, now: string): Markup {
  const { slip } = card
  const minutes = isFinished(slip) ? null : minutesWaiting(slip, now)
  const waiting = minutes ?? 0
  const ageClass = isFinished(slip)
    ? 'is-done'
    : waiting >= LATE_MINUTES
      ? 'late'
      : waiting >= WARNING_MINUTES && 'soon'
  const count = new Set(slip.lines.map(({ key }) => key)).size
  const meta = [stationLabel(slip), orderTypeLabel(slip), count > 0 && t('kitchen.lineCount', { count })]
  const waitingTime =
    minutes !== null &&
    html`<span class="slip-wait" ${attributes({ title: formatDate(slip.createdAt) })}>${t('kitchen.elapsed', { minutes })}</span>`
  const head = html`<header class="slip-head"><h2>${ticketTitle(slip.ticketName)}</h2><span class="slip-status">${slipStatusText(slip)}</span>${waitingTime}<span class="slip-meta">${meta.filter(Boolean).join(' · ')}</span></header>`
  const isLong = !isFinished(slip) && slip.lines.length > LONG_SLIP_DISHES
  return html`<article class="${classes('slip', ageClass)}" data-status="${slip.status}">${isLong ? html`<div class="slip-top">${head}${slipActions(card)}</div>` : head}
    ${notices(state, card)}<ul class="slip-lines">${slip.lines.map(slipLine)}</ul>${slip.note && html`<p class="slip-text">${slip.note}</p>`}${!isLong && slipActions(card)}</article>`
}
