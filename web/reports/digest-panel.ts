/*
 * Shows the summary of one store's business day, with a form for store and day, a link that passes
 * the text on, and the state of its mailing. Each render works out the scope, then takes the text
 * from the cache, the server or the data on this device. A render may itself start a request; when
 * that ends, its cache entry is changed in place and a new render picks it up. The chosen day and
 * the cache belong to the panel object, so a new panel starts without them.
 */
import { isDay, lastCompletedDay } from '../../shared/core/business-day.ts'
import { findById, isPlainObject } from '../../shared/core/validate.ts'
import { digestLanguage } from '../../shared/documents/words.ts'
import { computeDigest } from '../../shared/reports/digest.ts'
import { digestFormatter } from '../../shared/reports/digest-format.ts'
import { digestRecipients } from '../../shared/reports/digest-schedule.ts'
import { digestText } from '../../shared/reports/digest-text.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { shopTimeZone } from '../../shared/state/time-zone.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { createStoreChoice } from '../client/store-choice.ts'
import { type ServerError, withParams } from '../device/transport.ts'
import { hasKey, localeOf, t, translate } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { reportStoreAccess } from '../ui/report-stores.ts'
import { notice, skeleton } from '../ui/states.ts'
import { dayText } from './periods.ts'

/** The summary of one business day as its owner gets it by mail: to read, and to pass on as a message. */

type DigestClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'now' | 'render' | 'request' | 'networkDown' | 'errorText'
>

interface DigestDeps {
  document: Document
  openExternal(address: string): void
  storeAllowed(storeId: string): boolean
}

interface Delivery {
  day: string
  to: string
  status: string
}

interface Answer {
  text: string
  sending?: boolean
  deliveries?: Delivery[]
}

/**
 * The text is absent while a first answer is on its way; the panel then draws a skeleton in its
 * place.
 */
interface Preview extends Partial<Answer> {
  notice?: string
}

/**
 * While pending, the time is the start of the request, afterwards its end. A value can stand
 * beside an error, when a refresh failed after an earlier success.
 */
interface CacheEntry {
  pending: boolean
  at: number
  value?: Answer
  error?: string
  status?: number
}

const ALL_STORES = 'all'
const FRESH_MS = 60_000
const MAX_ENTRIES = 30
const HTTP_FORBIDDEN = 403

export function createDigestPanel(client: DigestClient, { document, openExternal, storeAllowed }: DigestDeps) {
  let chosenDay: string | undefined
  const chosenStore = createStoreChoice<string | undefined>(client.page, () => undefined)
  const cache = new Map<string, CacheEntry>()

  const allowedStores = () => reportStoreAccess(client.state.stores, storeAllowed, ALL_STORES)
  const nowMs = () => Date.parse(client.now())

  // Without a store, as in the view of all stores, the day starts at midnight.
  const lastDay = (store: Store | undefined) =>
    lastCompletedDay(nowMs(), store?.dayStartsAt || '00:00', shopTimeZone(client.state))

  /** Store and day to show; by default, the last completed day. */
  function digestScope(reportStoreId: string): { storeId: string; store: Store | undefined; day: string } {
    const { stores } = client.state
    const { activeStore } = client.page
    // The first id that may be read wins: the choice made in this panel, then the store of the
    // surrounding report, then the active store.
    const readableId = [chosenStore.value, reportStoreId, activeStore].find(allowedStores().reads)
    const storeId = readableId ?? stores[0]?.id ?? MAIN_STORE
    const store = findById(stores, storeId)
    return { storeId, store, day: chosenDay ?? lastDay(store) }
  }

  // The words and the number formats follow the language set for the summary, which can differ
  // from the one on screen.
  function localDigestText(storeId: string, day: string): string {
    const { state } = client
    const digest = computeDigest(state, { storeId, day })
    const language = digestLanguage(state)
    return digestText(
      digest,
      digestFormatter(language, translate, localeOf(language), digest.currency, digest.timeZone, nowMs()),
    )
  }

  /** Asks the server, and returns the cache entry for its answer. Until then, the entry has the previous text. */
  function fetchDigest(key: string, storeId: string, day: string, previous: CacheEntry | undefined): CacheEntry {
    const { value } = previous ?? {}
    const entry: CacheEntry = { pending: true, at: nowMs(), ...(value && { value }) }
    // A Map keeps the order of insertion, and setting an existing key wouldn't move it. Deleting
    // first puts a refreshed key at the end, so the size check below drops the entry whose request
    // began longest ago.
    cache.delete(key)
    cache.set(key, entry)
    if (cache.size > MAX_ENTRIES) cache.delete(cache.keys().next().value as string)
    void client
      .request('GET', withParams('/api/digest', { storeId, day }))
      .then((answer) => {
        // Throwing here sends an answer without a text down the same path as a failed request, so
        // the catch below records it in the entry.
        if (!isPlainObject(answer) || typeof answer.text !== 'string') throw new Error(t('storage.timeout'))
        entry.value = answer as unknown as Answer
      })
      .catch((error: ServerError) =>
        Object.assign(entry, { error: client.errorText(error), status: error.status ?? 0 }),
      )
      .finally(() => {
        // The 60 seconds count from the end of the request, for failures too. Otherwise the render
        // below could find a failed entry stale after a slow request, and ask again in a loop.
        Object.assign(entry, { pending: false, at: nowMs() })
        client.render()
      })
    return entry
  }

  /** The server's text, which includes more, or else one from the data on this device. */
  function digestPreview(storeId: string, day: string): Preview {
    // In these cases the device's text is final: no request is made and no notice is shown.
    if (!client.state.history || client.envelope?.demo) return { text: localDigestText(storeId, day) }
    const localPreview = (noticeText: string) => ({ text: localDigestText(storeId, day), notice: noticeText })
    const key = `${storeId} ${day}`
    let entry = cache.get(key)
    // This stands before the check for freshness, so a refused store and day isn't asked for again
    // while its entry stays in the cache. Without a network, the device's text is used even if a
    // server text is cached.
    if (client.networkDown() || entry?.status === HTTP_FORBIDDEN) return localPreview(t('digest.local'))
    // A pending entry is left alone however old it is, so renders during a slow request don't
    // start a second one. After an answer at 12:00:00, a render at 12:00:59 uses it and one at
    // 12:01:00 asks again.
    if (!entry || (!entry.pending && nowMs() - entry.at >= FRESH_MS)) entry = fetchDigest(key, storeId, day, entry)
    // The value goes before the error, so a failed refresh keeps the earlier text on screen. The
    // exception is a refusal, which the check above has caught by the next render.
    const { value, error } = entry
    // Shown without a notice while a newer text is loading.
    if (value) return value
    return error === undefined ? { notice: t('digest.loading') } : localPreview(t('digest.failed', { error }))
  }

  /** When and to whom the store's summary is mailed, and the status of the last mail. */
  function digestStatus(store: Store, { sending, deliveries = [] }: Preview): Markup {
    const recipients = digestRecipients(store)
    // The first case that applies wins. Only an explicit false means that mail is unavailable: a
    // text made on this device has no such field and falls through to the schedule.
    const scheduleText = !store.digestEnabled
      ? t('digest.sendOff')
      : !recipients.length
        ? t('digest.sendNoRecipient')
        : sending === false
          ? t('digest.sendUnavailable')
          : t('digest.sendOn', { time: store.digestTime || '07:00', to: recipients.join(', ') })
    // Relies on the server listing the newest delivery first.
    const [lastDelivery] = deliveries
    // A status without a translation is shown as the server wrote it.
    const key = `digest.status.${lastDelivery?.status}`
    const status = hasKey(key) ? t(key) : lastDelivery?.status
    const lastSentText =
      lastDelivery &&
      t('digest.lastSent', { day: dayText(lastDelivery.day, { year: 'numeric' }), to: lastDelivery.to, status })
    // Third-party servers may not try again.
    const retryText = !client.state.thirdParty && t('digest.sentAgain')
    // A failure replaces the muted line with a warning. The filter drops the sentence about the
    // retry when it is false, so no stray full stop remains.
    const failureNotice =
      lastDelivery?.status === 'failed' && notice([lastSentText, retryText].filter(Boolean).join('. '), 'warn')
    return html`<p>${scheduleText}</p>${failureNotice || (lastSentText && html`<p class="muted">${lastSentText}</p>`)}`
  }

  function panelBody(storeId: string, store: Store | undefined, day: string): Markup[] {
    // The form is built outside this function, so it stays usable for another day or store when
    // the summary can't be computed.
    try {
      const preview = digestPreview(storeId, day)
      const { text, notice: noticeText } = preview
      // Encoding keeps line breaks and characters such as & inside the message instead of ending
      // the parameter.
      const link = `https://wa.me/?text=${encodeURIComponent(text ?? '')}`
      const digestMarkup =
        text === undefined
          ? [skeleton('text', 8)]
          : [
              html`<a class="primary" href="${link}" target="_blank" rel="noopener" data-action="digest-whatsapp">${uiIcon('whatsapp')}${t('digest.whatsapp')}</a>`,
              html`<pre class="digest-text">${text}</pre>`,
            ]
      const statusMarkup = html`<div>${store && digestStatus(store, preview)}<p class="muted">${t('digest.previewHelp')}</p></div>`
      return [...(noticeText ? [notice(noticeText)] : []), ...digestMarkup, statusMarkup]
    } catch (error) {
      return [notice(client.errorText(error), 'error')]
    }
  }

  function digestPanel(reportStoreId: string): Markup {
    const { storeId, store, day } = digestScope(reportStoreId)
    const options = allowedStores().options(storeId)
    const form = html`<form class="report-dates" aria-label="${t('digest.previewTitle')}">
      ${field('digest-day', t('digest.day'), day, 'date')}${field('digest-store', t('reports.store'), storeId, 'select', { options })}
      ${ghost(t('digest.show'), 'digest-show')}
    </form>`
    return live('div', { class: 'digest' }, form, panelBody(storeId, store, day))
  }

  function scopeText(reportStoreId: string): string {
    const { storeId, store, day } = digestScope(reportStoreId)
    const date = dayText(day, { weekday: 'short', year: 'numeric' })
    return `${storeId === ALL_STORES ? t('reports.allStores') : (store?.name ?? storeId)} · ${date}`
  }

  const fieldValue = (name: string) =>
    document.querySelector<HTMLInputElement | HTMLSelectElement>(`#field-digest-${name}`)?.value ?? ''

  const actions: ActionTable = {
    'digest-show': () => {
      const day = fieldValue('day')
      // Thrown before anything is stored, so an invalid day leaves the previous choice in place.
      if (!isDay(day)) throw new Error(t('reports.datesRequired'))
      const storeId = fieldValue('store')
      // The last completed day isn't stored, so that the next one follows tomorrow.
      chosenDay = day === lastDay(findById(client.state.stores, storeId)) ? undefined : day
      chosenStore.value = storeId
      client.render()
    },
    'digest-whatsapp': (link) => openExternal((link as HTMLAnchorElement).href),
  }

  return { scopeText, panel: digestPanel, actions }
}
