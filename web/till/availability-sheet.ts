/*
 * Works out an item's pause and portion count for a store, shows them in a sheet and sends the
 * changes made there. `openSheet` stores the item and store in `target`, which the sheet's actions
 * then use, so it must run before them. Typed text is read from the page when an action runs and
 * is checked before a command goes out. Commands pass through `sendChange`, which shows a failure
 * or finishes the sheet.
 */
import { offsetOrDefault } from '../../shared/catalogue/business-clock.ts'
import { pausedUntil, portionsLeft, ticketQuantity } from '../../shared/catalogue/portions.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { formatNumber, type TextKey } from '../i18n.ts'
import { showErrorInForm } from '../shell/form-check.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { clockText } from './limit-words.ts'

/** Pauses an item, or sets how many are left today. */

const MINUTE_MS = 60_000
/**
 * Hours need two digits: 08:00 matches, but 8:00 and 24:00 don't.
 */
const CLOCK_TIME = /^([01]\d|2[0-3]):([0-5]\d)$/

export type SheetClient = Pick<Client, 'state' | 'page' | 't' | 'now' | 'can' | 'command' | 'errorText' | OpensSheets>

export function createAvailabilitySheet(client: SheetClient, page: Document) {
  const { t } = client
  let target = { itemId: '', storeId: '' }

  const offsetMs = () => offsetOrDefault(client.state.settings.utcOffsetMinutes) * MINUTE_MS

  /** The next time at which the shop's clock shows `text`. */
  function nextInstant(text: string): string | null {
    // Text that doesn't match leaves `hours` undefined, so the caller gets null instead of an
    // invalid date.
    const [, hours, minutes] = CLOCK_TIME.exec(text) ?? []
    if (hours === undefined) return null
    const now = Date.parse(client.now())
    const localNow = now + offsetMs()
    // Adding the offset first makes the remainder count from the shop's midnight, not from
    // midnight in UTC.
    const midnight = localNow - (localNow % DAY_MS)
    const at = midnight + (Number(hours) * 60 + Number(minutes)) * MINUTE_MS - offsetMs()
    // At 12:00 in a shop 8 hours ahead of UTC, 08:00 has passed today, so a day is added and the
    // result is 00:00 UTC tomorrow. The current minute's own start also moves to tomorrow.
    return new Date(at > now ? at : at + DAY_MS).toISOString()
  }

  /** Texts about the item's pause and its portions, and how many are left. Null if they aren't counted. */
  function availabilityStatus(storeId: string, itemId: string) {
    const { state } = client
    const until = pausedUntil(state, storeId, itemId, null, client.now())
    const count = portionsLeft(state, storeId, itemId, null, client.now(), { openTickets: true })
    return {
      left: count?.left ?? null,
      paused: until ? t('avail.pausedUntil', { time: clockText(state, until) }) : '',
      portions: count
        ? t('avail.portionsOf', { left: formatNumber(count.left), initial: formatNumber(count.initial) })
        : '',
    }
  }

  function openSheet(itemId: string, storeId = client.page.activeStore): void {
    // Live rows first: the basket's catalogue has no stock.
    const item = rowById(client.state.items, itemId) ?? rowById(client.page.basketCatalog?.items ?? [], itemId)
    // Returning before `target` is set leaves the previous target unchanged.
    if (!item || !client.can('sale.complete')) return
    target = { itemId, storeId }
    const { left, paused, portions } = availabilityStatus(storeId, itemId)
    const pauseButton = (text: TextKey, id: string) => ghost(t(text), 'avail-pause', { id })
    const pauses = [
      html`<div class="side-by-side">${pauseButton('avail.pausePlusHour', 'plusHour')}${pauseButton('avail.pauseEndOfDay', 'endOfDay')}</div>`,
      ghost(t('avail.pauseAtTime'), 'avail-pause-time'),
      field('untilTime', t('avail.untilTime'), '', 'time', { full: true }),
    ]
    const stock = listRow({
      title: t('inventory.current'),
      trailing: formatNumber(stockOf(item, storeId)),
      action: 'tile-stock',
      id: itemId,
    })
    const limits = { min: 0, max: 100_000, step: 1, inputmode: 'numeric' } as const
    // Saving the count of the morning again would offer portions that are sold.
    const leftInWhole = left === null ? '' : Math.max(0, Math.floor(left))
    // A remainder of 2.5 is offered as 2 and a negative one as 0; the field stays empty while
    // nothing is counted.
    const portionsField = field('portions', t('avail.portionsField'), leftInWhole, 'number', limits)
    const counts = [
      html`<div class="side-by-side">${portionsField}${ghost(t('avail.portionsSet'), 'avail-portions')}</div>`,
      left !== null && ghost(t('avail.portionsClear'), 'avail-portions-clear'),
    ]
    // The stock row is limited to the active store, since its action carries the item's id but no
    // store.
    const body = html`<p class="muted">${paused || t('avail.onSale')} · ${portions || t('avail.noLimit')}</p>
      ${paused && primary(t('avail.resume'), 'avail-resume')}
      ${fieldGroup(t('avail.pauseTitle'), pauses)}
      ${fieldGroup(t('avail.portionsTitle'), counts)}
      ${item.trackStock !== false && storeId === client.page.activeStore && listGroup(stock)}`
    /** The sheet has no submit button that Enter could press. */
    const enter = [{ on: '[name="portions"]', run: () => Boolean(savePortions()) }]
    client.showModal(item.name, body, null, { kind: 'sheet', footer: false, name: 'availability', enter })
  }

  const fieldValue = (name: string) =>
    page.querySelector<HTMLInputElement>(`#modal-root [name="${name}"]`)?.value.trim() ?? ''

  function showErrorText(text: string): void {
    // The toast is the fallback for when the form couldn't show the error.
    if (!showErrorInForm(page, text)) client.toast(text, { error: true })
  }

  // Takes a function so that an error thrown while the command is being started is caught too. The
  // promise resolves even after a failure, so callers can't tell the outcome from it.
  async function sendChange(change: () => Promise<unknown>, successText: string): Promise<void> {
    try {
      await change()
    } catch (error) {
      showErrorText(client.errorText(error))
      return
    }
    finishSheet(client, successText)
  }

  const pause = (until: string) =>
    sendChange(() => client.command('availability.pause', { ...target, until }), t('avail.pausedToast'))
  // A null `count` removes the limit, whereas 0 is a real count that leaves nothing to sell.
  function setPortions(count: number | null, successText: string): Promise<void> {
    // The quantity is read when saving, not when the sheet opens; if it is 0, the command has no
    // `ordered` key.
    const ordered = ticketQuantity(client.state, target.storeId, target.itemId)
    return sendChange(
      () => client.command('availability.portions', { ...target, count, ...(ordered && { ordered }) }),
      successText,
    )
  }

  function pauseAtTime(): unknown {
    const until = nextInstant(fieldValue('untilTime'))
    return until ? pause(until) : showErrorText(t('avail.timeInvalid'))
  }

  // Returns a promise once the text is accepted and undefined after an error. The Enter handler
  // turns this into true or false, so true means that saving has begun, not that it succeeded.
  function savePortions(): unknown {
    // Drops separators that stand before exactly three digits: 1.200 becomes 1200, while 2,5 keeps
    // its comma and fails the check below.
    const text = fieldValue('portions').replace(/[.,\s](?=\d{3}\b)/g, '')
    if (!/^\d+$/.test(text)) return showErrorText(t('avail.portionsInvalid'))
    const count = Number(text)
    return setPortions(count, t('avail.portionsToast', { count: formatNumber(count) }))
  }

  return {
    openSheet,
    availabilityStatus,
    actions: {
      'avail-pause': ({ dataset }: HTMLElement) => pause(dataset.id ?? ''),
      'avail-pause-time': pauseAtTime,
      'avail-resume': () => sendChange(() => client.command('availability.resume', target), t('avail.resumedToast')),
      'avail-portions': savePortions,
      'avail-portions-clear': () => setPortions(null, t('avail.unlimitedToast')),
    },
  }
}
