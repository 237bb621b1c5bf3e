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
import { type ServerError, withParams } from '../device/transport.ts'
import { hasKey, localeOf, t, translate } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { reportStores } from '../ui/report-stores.ts'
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

interface Preview extends Partial<Answer> {
  notice?: string
}

interface Entry {
  pending: boolean
  at: number
  value?: Answer
  error?: string
  status?: number
}

const ALL = 'all'
const FRESH_MS = 60_000
const MAX_ENTRIES = 30
const FORBIDDEN = 403

export function createDigestPanel(client: DigestClient, { document, openExternal, storeAllowed }: DigestDeps) {
  /** With the shop at work then: whoever goes to another means that one. */
  const asked: { day?: string; storeId?: string; atWork?: string } = {}
  const entries = new Map<string, Entry>()

  const choice = () => reportStores(client.state.stores, storeAllowed, ALL)
  const nowMs = () => Date.parse(client.now())

  /** The day that ended last, unless somebody chose another. */
  function digestScope(reported: string): { storeId: string; store: Store | undefined; day: string } {
    const { stores } = client.state
    const { activeStore } = client.page
    const chosen = asked.atWork === activeStore ? asked.storeId : undefined
    const known = [chosen, reported, activeStore].find(choice().reads)
    const storeId = known ?? stores[0]?.id ?? MAIN_STORE
    const store = findById(stores, storeId)
    const day = asked.day ?? lastCompletedDay(nowMs(), store?.dayStartsAt || '00:00', shopTimeZone(client.state))
    return { storeId, store, day }
  }

  function localText(storeId: string, day: string): string {
    const { state } = client
    const digest = computeDigest(state, { storeId, day })
    const language = digestLanguage(state)
    return digestText(
      digest,
      digestFormatter(language, translate, localeOf(language), digest.currency, digest.timeZone, nowMs()),
    )
  }

  function ask(key: string, storeId: string, day: string, known: Entry | undefined): Entry {
    const { value } = known ?? {}
    const entry: Entry = { pending: true, at: nowMs(), ...(value && { value }) }
    entries.delete(key)
    entries.set(key, entry)
    if (entries.size > MAX_ENTRIES) entries.delete(entries.keys().next().value as string)
    void client
      .request('GET', withParams('/api/digest', { storeId, day }))
      .then((answer) => {
        if (!isPlainObject(answer) || typeof answer.text !== 'string') throw new Error(t('storage.timeout'))
        entry.value = answer as unknown as Answer
      })
      .catch((error: ServerError) =>
        Object.assign(entry, { error: client.errorText(error), status: error.status ?? 0 }),
      )
      .finally(() => {
        Object.assign(entry, { pending: false, at: nowMs() })
        client.render()
      })
    return entry
  }

  /** The server's own text, which knows more; without it what this device can count. */
  function digestPreview(storeId: string, day: string): Preview {
    if (!client.state.history || client.envelope?.demo) return { text: localText(storeId, day) }
    const here = (words: string) => ({ text: localText(storeId, day), notice: words })
    const key = `${storeId} ${day}`
    let entry = entries.get(key)
    if (client.networkDown() || entry?.status === FORBIDDEN) return here(t('digest.local'))
    if (!entry || (!entry.pending && nowMs() - entry.at >= FRESH_MS)) entry = ask(key, storeId, day, entry)
    const { value, error } = entry
    // A newer text takes its place without a word.
    if (value) return value
    return error === undefined ? { notice: t('digest.loading') } : here(t('digest.failed', { error }))
  }

  /** Whether the shop gets it by mail, and how the last one went. */
  function digestStatus(store: Store, { sending, deliveries = [] }: Preview): Markup {
    const to = digestRecipients(store)
    const line = !store.digestEnabled
      ? t('digest.sendOff')
      : !to.length
        ? t('digest.sendNoRecipient')
        : sending === false
          ? t('digest.sendUnavailable')
          : t('digest.sendOn', { time: store.digestTime || '07:00', to: to.join(', ') })
    const [last] = deliveries
    const key = `digest.status.${last?.status}`
    const status = hasKey(key) ? t(key) : last?.status
    const told = last && t('digest.lastSent', { day: dayText(last.day, { year: 'numeric' }), to: last.to, status })
    const failed = last?.status === 'failed' && notice(`${told}. ${t('digest.sentAgain')}`, 'warn')
    return html`<p>${line}</p>${failed || (told && html`<p class="muted">${told}</p>`)}`
  }

  function body(storeId: string, store: Store | undefined, day: string): Markup[] {
    try {
      const preview = digestPreview(storeId, day)
      const { text, notice: words } = preview
      const link = `https://wa.me/?text=${encodeURIComponent(text ?? '')}`
      const message =
        text === undefined
          ? [skeleton('text', 8)]
          : [
              html`<a class="primary" href="${link}" target="_blank" rel="noopener" data-action="digest-whatsapp">${uiIcon('whatsapp')}${t('digest.whatsapp')}</a>`,
              html`<pre class="digest-text">${text}</pre>`,
            ]
      const about = html`<div class="digest-about">${store && digestStatus(store, preview)}<p class="muted">${t('digest.previewHelp')}</p></div>`
      return [...(words ? [notice(words)] : []), ...message, about]
    } catch (error) {
      return [notice(client.errorText(error), 'error')]
    }
  }

  function digestPanel(reported: string): Markup {
    const { storeId, store, day } = digestScope(reported)
    const options = choice().options(storeId)
    const form = html`<form class="report-dates" aria-label="${t('digest.previewTitle')}">
      ${field('digest-day', t('digest.day'), day, 'date')}${field('digest-store', t('reports.store'), storeId, 'select', { options })}
      ${ghost(t('digest.show'), 'digest-show')}
    </form>`
    return live('div', { class: 'digest' }, form, body(storeId, store, day))
  }

  function scopeText(reported: string): string {
    const { storeId, store, day } = digestScope(reported)
    const date = dayText(day, { weekday: 'short', year: 'numeric' })
    return `${storeId === ALL ? t('reports.allStores') : (store?.name ?? storeId)} · ${date}`
  }

  const typed = (name: string) =>
    document.querySelector<HTMLInputElement | HTMLSelectElement>(`#field-digest-${name}`)?.value ?? ''

  const actions: ActionTable = {
    'digest-show': () => {
      const day = typed('day')
      if (!isDay(day)) throw new Error(t('reports.datesRequired'))
      Object.assign(asked, { day, storeId: typed('store'), atWork: client.page.activeStore })
      client.render()
    },
    'digest-whatsapp': (link) => openExternal((link as HTMLAnchorElement).href),
  }

  return { scopeText, panel: digestPanel, actions }
}
