import { offsetOf } from '../../shared/catalogue/business-clock.ts'
import { pausedUntil, portionsLeft, ticketQuantity } from '../../shared/catalogue/portions.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/sheet-done.ts'
import { formatNumber, type TextKey } from '../i18n.ts'
import { showInForm } from '../shell/form-check.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { clockText } from './limit-words.ts'

/** What a dish that runs out needs: a pause, or a count of what is left today. */

const MINUTE_MS = 60_000
const CLOCK = /^([01]\d|2[0-3]):([0-5]\d)$/

export type SheetClient = Pick<Client, 'state' | 'page' | 't' | 'now' | 'can' | 'command' | 'errorText' | OpensSheets>

export function createAvailabilitySheet(client: SheetClient, page: Document) {
  const { t } = client
  let open = { itemId: '', storeId: '' }

  const offsetMs = () => offsetOf(client.state.settings.utcOffsetMinutes) * MINUTE_MS

  /** The next instant at which the shop's clock shows this time. */
  function nextInstant(text: string): string | null {
    const [, hours, minutes] = CLOCK.exec(text) ?? []
    if (hours === undefined) return null
    const now = Date.parse(client.now())
    const local = now + offsetMs()
    const midnight = local - (local % DAY_MS)
    const at = midnight + (Number(hours) * 60 + Number(minutes)) * MINUTE_MS - offsetMs()
    return new Date(at > now ? at : at + DAY_MS).toISOString()
  }

  function statusText(storeId: string, itemId: string) {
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
    // The basket's own copy of the catalogue holds no stock.
    const item = rowById(client.state.items, itemId) ?? rowById(client.page.basketCatalog?.items ?? [], itemId)
    if (!item || !client.can('sale.complete')) return
    open = { itemId, storeId }
    const { paused, portions } = statusText(storeId, itemId)
    const count = portionsLeft(client.state, storeId, itemId, null, client.now())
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
    const portionsField = field('portions', t('avail.portionsField'), count?.initial ?? '', 'number', limits)
    const counts = [
      html`<div class="side-by-side">${portionsField}${ghost(t('avail.portionsSet'), 'avail-portions')}</div>`,
      count && ghost(t('avail.portionsClear'), 'avail-portions-clear'),
    ]
    const body = html`<p class="muted">${paused || t('avail.onSale')} · ${portions || t('avail.noLimit')}</p>
      ${paused && primary(t('avail.resume'), 'avail-resume')}
      ${fieldGroup(t('avail.pauseTitle'), pauses)}
      ${fieldGroup(t('avail.portionsTitle'), counts)}
      ${item.trackStock !== false && storeId === client.page.activeStore && listGroup(stock)}`
    client.showModal(item.name, body, null, { kind: 'sheet', footer: false, name: 'availability' })
  }

  const typed = (name: string) =>
    page.querySelector<HTMLInputElement>(`#modal-root [name="${name}"]`)?.value.trim() ?? ''

  function refuse(text: string): void {
    if (!showInForm(page, text)) client.toast(text, { error: true })
  }

  async function send(change: () => Promise<unknown>, done: string): Promise<void> {
    try {
      await change()
    } catch (error) {
      refuse(client.errorText(error))
      return
    }
    finishSheet(client, done)
  }

  const pause = (until: string) =>
    send(() => client.command('availability.pause', { ...open, until }), t('avail.pausedToast'))
  function setPortions(count: number | null, done: string): Promise<void> {
    const ordered = ticketQuantity(client.state, open.storeId, open.itemId)
    return send(() => client.command('availability.portions', { ...open, count, ...(ordered && { ordered }) }), done)
  }

  function pauseAtTime(): unknown {
    const until = nextInstant(typed('untilTime'))
    return until ? pause(until) : refuse(t('avail.timeInvalid'))
  }

  function savePortions(): unknown {
    const text = typed('portions').replace(/[.,\s](?=\d{3}\b)/g, '')
    if (!/^\d+$/.test(text)) return refuse(t('avail.portionsInvalid'))
    const count = Number(text)
    return setPortions(count, t('avail.portionsToast', { count: formatNumber(count) }))
  }

  return {
    openSheet,
    statusText,
    actions: {
      'avail-pause': ({ dataset }: HTMLElement) => pause(dataset.id ?? ''),
      'avail-pause-time': pauseAtTime,
      'avail-resume': () => send(() => client.command('availability.resume', open), t('avail.resumedToast')),
      'avail-portions': savePortions,
      'avail-portions-clear': () => setPortions(null, t('avail.unlimitedToast')),
    },
  }
}
