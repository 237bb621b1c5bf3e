import '../../ui/styles/tax.css'
import { findById } from '../../../shared/core/validate.ts'
import { monthDays, nextMonth, previousMonth } from '../../../shared/plugins/l10n_id/months.ts'
import { config, PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { fiscalMonth, fiscalTimeZone } from '../../../shared/receipts/fiscal-month.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { ActionTable, Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import { type ServerError, withParams } from '../../device/transport.ts'
import { t } from '../../i18n.ts'
import { field } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { type Content, classes, html, joinFacts, type Markup } from '../../ui/html.ts'
import { ghost, listGroup, listRow } from '../../ui/kit.ts'
import { live, type Piece } from '../../ui/live.ts'
import { notice, skeleton } from '../../ui/states.ts'
import { createAccesses } from './access.ts'
import { type Answers, type FiscalRecord, type Part, ROOT, type Verified } from './answers.ts'
import { createExports, type ExportsDeps } from './exports.ts'
import { createFolds } from './folds.ts'
import { closingPanel, gapsPanel, monthButton, recapPanel, verifyPanel } from './month.ts'
import { createScale } from './scale.ts'
import { moment, monthName, taxPanel, x } from './words.ts'

/**
 * The month's tax: what there is to declare, what still stands in the way, and the button that closes it. Every figure is
 * the server's: it knows the whole history, and what was declared.
 */

export const MONTHS_OFFERED = 14
export const AUDITOR_LOG_LIMIT = 30
/** The shop goes on selling while the page is open. */
const FRESH_MS = 60_000

const answerOf = <T>(part: Part<T> | undefined): T | null => (part && 'value' in part ? part.value : null)

export function createFiscalUI(client: Client, deps: Omit<ExportsDeps, 'shown'>) {
  const { money } = client
  const fold = createFolds(deps.document)
  let month = ''
  let record: FiscalRecord | null = null
  let loading = false
  let outdated = false
  let loadedAt = 0
  let wasDown = false
  let checking = false
  let verified: (Verified & { storeId: string; month: string }) | null = null

  const storeId = () => client.page.activeStore
  const now = () => Date.parse(client.now())
  const thisMonth = () => fiscalMonth(client.now(), fiscalTimeZone(client.state, storeId()))
  const isShown = (row: { storeId: string; month: string } | null) => row?.storeId === storeId() && row.month === month

  // ---------- reading ----------

  async function read<Name extends keyof Answers>(path: string, query: object): Promise<Part<Answers[Name]>> {
    try {
      return { value: (await client.request('GET', withParams(`${ROOT}/${path}`, { ...query }))) as Answers[Name] }
    } catch (error) {
      // A browser says in its own words that no answer came.
      const unanswered = (error as ServerError).status === undefined
      return { error: unanswered ? t('storage.timeout') : client.errorText(error) }
    }
  }

  const draw = () => void (client.page.view === 'fiscal' && client.render())

  /** Reads everything side by side. The amount shows as soon as it is there, whatever the other parts lack. */
  async function readMonth(asked: { storeId: string; month: string }): Promise<void> {
    const shop = { storeId: asked.storeId }
    const monthly = read<'monthly'>('monthly', asked)
    const others = Promise.all([
      read<'periods'>('periods', shop),
      read<'gaps'>('gaps', { ...shop, ...monthDays(asked.month) }),
      read<'auditors'>('auditors', {}),
      read<'log'>('auditors/log', { limit: AUDITOR_LOG_LIMIT }),
      config(client.state, asked.storeId).pkp ? read<'ppn'>('ppn', asked) : undefined,
    ])
    const before = isShown(record) ? record : null
    // Figures that were read before the connection went are better than none.
    if (!answerOf(await monthly) && client.networkDown() && answerOf(before?.monthly)) return
    record = { ...before, ...asked, monthly: await monthly }
    draw()
    const [periods, gaps, auditors, log, ppn] = await others
    record = { ...asked, monthly: await monthly, periods, gaps, auditors, log, ...(ppn && { ppn }) }
    loadedAt = now()
  }

  async function load(): Promise<void> {
    if (loading) return
    loading = true
    wasDown = false
    month ||= previousMonth(thisMonth())
    do {
      outdated = false
      await readMonth({ storeId: storeId(), month })
    } while (outdated)
    loading = false
    draw()
  }

  /** Shows what changed here, with the old figures in sight until the new ones are there. */
  async function reload(): Promise<void> {
    // What is being read already may be from before the change.
    outdated = true
    await load()
  }

  // ---------- the page ----------

  const retry = () => ghost(x('retry'), 'fiscal-reload', { small: true })

  /** A part of the page, or why it can't be shown. */
  function part<T>(
    name: string,
    title: string,
    found: Part<T> | undefined,
    draw: (value: T) => Markup,
  ): Markup | false {
    if (!found) return false
    if ('value' in found) return draw(found.value)
    return taxPanel(name, title, notice(found.error, 'error', { actions: retry() }))
  }

  function shopFold(): Markup | false {
    const store = findById(client.state.stores, storeId())
    if (!store) return false
    const { npwpd, nitku } = store.taxRegistration ?? {}
    const numbers = `NPWPD ${npwpd || x('notSet')} · NITKU ${nitku || x('notSet')}`
    return fold('shop', x('shop'), numbers, listGroup(listRow({ title: store.name || store.id, subtitle: numbers })))
  }

  function folded<T>(name: string, title: string, found: Part<T> | undefined, draw: (value: T) => [string, Content]) {
    return part(name, title, found, (value) => fold(name, title, ...draw(value)))
  }

  function monthPieces(shown: FiscalRecord): Piece[] {
    const { monthly, periods, gaps, auditors, log, ppn } = shown
    const closed = answerOf(monthly)?.status === 'closed'
    const vat = answerOf(ppn)?.recap
    const check = isShown(verified) ? verified : null
    const failed = monthly && 'error' in monthly && notice(monthly.error, 'error', { actions: retry() })
    return [
      live(
        'div',
        { class: 'tax-figures stack' },
        monthly && 'value' in monthly
          ? recapPanel(monthly.value, money)
          : html`<section class="panel tax-recap">${monthButton(shown.month)}${failed}</section>`,
        vat && exports.ppnPanel(vat),
        exports.exportsPanel(shown.month, answerOf(monthly) !== null),
      ),
      live(
        'div',
        { class: 'stack' },
        part('gaps', x('gaps'), gaps, gapsPanel),
        verifyPanel(shown.month, check, checking),
        part('closing', x('closing'), periods, ({ periods: rows = [] }) =>
          closingPanel(
            shown.month,
            {
              closed: closed || rows.some((row) => row.month === shown.month),
              running: shown.month >= thisMonth(),
              periods: rows,
            },
            money,
          ),
        ),
      ),
      shopFold(),
      folded('access', x('access'), auditors, ({ auditors: rows = [] }) => [
        joinFacts(rows.filter((row) => !row.revokedAt).map((row) => row.label)),
        accesses.list(rows),
      ]),
      folded('log', x('log'), log, ({ rows = [] }) => [
        rows.length ? x('log.rows', { count: rows.length }) : x('log.empty'),
        accesses.journal(rows),
      ]),
    ]
  }

  const main = (bare: boolean, ...pieces: Piece[]): Markup =>
    live('main', { class: classes('main office tax', bare && 'is-bare') }, ...pieces)

  function renderPage(): Markup {
    const { state, envelope } = client
    const isOn = findById(state.stores, storeId()) !== undefined && pluginActive(state, PLUGIN, storeId())
    const scaleOf = (bare: boolean) => isOn && scale.section(bare)
    if (envelope?.demo) return main(true, notice(x('demo')), scaleOf(true))
    if (!isOn) return main(true, notice(x('inactive')))
    if (!isShown(record)) record = null
    if (client.networkDown()) {
      wasDown = true
      if (!record || !answerOf(record.monthly)) return main(true, notice(x('offline'), 'off'), scaleOf(true))
      const when = moment(new Date(loadedAt).toISOString())
      return main(false, notice(x('offline.since', { when }), 'off'), scaleOf(false), ...monthPieces(record))
    }
    if (!loading && (!record || wasDown || now() - loadedAt > FRESH_MS)) void load()
    if (!record)
      return main(
        false,
        html`<section class="panel" aria-label="${x('loading')}">${skeleton()}</section>`,
        scaleOf(false),
      )
    return main(false, scale.alerts(), scaleOf(false), ...monthPieces(record))
  }

  // ---------- what can be done ----------

  function pickMonth(): void {
    const newest = thisMonth()
    const options = [{ id: newest, name: monthName(newest) }]
    // Months are closed in order: the one that is due next must be there, however long ago it was.
    const due = answerOf(record?.periods)?.periods?.[0]?.month ?? newest
    for (let id = newest; options.length < MONTHS_OFFERED || id > nextMonth(due); ) {
      id = previousMonth(id)
      options.push({ id, name: monthName(id) })
    }
    const show = (form: HTMLFormElement) => {
      month = formText(form, 'month')
      record = null
      client.closeModal()
      client.render()
    }
    const chosen = record?.month ?? month
    client.showModal(x('month'), field('month', x('month'), chosen, 'select', { options, full: true }), show, {
      kind: 'sheet',
      name: 'fiscal-month',
      submit: x('month.apply'),
    })
  }

  /** Takes seconds of the server, so that it runs only when somebody asks. */
  async function verify(): Promise<void> {
    if (checking || !record) return
    checking = true
    client.render()
    const asked = { storeId: record.storeId, month: record.month }
    try {
      const query = { storeId: asked.storeId, ...monthDays(asked.month) }
      const found = (await client.request('GET', withParams(`${ROOT}/verify`, query))) as Verified
      verified = { ...found, ...asked }
    } finally {
      checking = false
      client.render()
    }
  }

  function closeMonth(): void {
    if (!record) return
    const { month: closing, storeId: store } = record
    const name = monthName(closing)
    const close = async () => {
      await client.request('POST', `${ROOT}/periods/close`, { storeId: store, month: closing })
      client.closeModal()
      client.toast(x('close.done', { month: name }))
      await reload()
    }
    client.showModal(x('closeMonth'), html`<p>${x('close.confirm', { month: name })}</p>`, close, {
      kind: 'dialog',
      danger: true,
      submit: x('closeMonth'),
      name: 'fiscal-close',
    })
  }

  const scale = createScale(client, fold)
  const accesses = createAccesses(client, {
    document: deps.document,
    known: () => ({ accesses: answerOf(record?.auditors)?.auditors ?? [], storeId: record?.storeId ?? storeId() }),
    reload,
  })
  const exports = createExports(client, {
    ...deps,
    shown: () =>
      record && {
        storeId: record.storeId,
        month: record.month,
        monthly: answerOf(record.monthly),
        ppn: answerOf(record.ppn)?.recap ?? null,
      },
  })
  const actions: ActionTable = {
    'fiscal-reload': reload,
    'fiscal-month': pickMonth,
    'fiscal-verify': verify,
    'fiscal-close': closeMonth,
  }
  return {
    pages: { fiscal: renderPage },
    actions,
    parts: [{ actions: scale.actions }, { actions: accesses.actions }, { actions: exports.actions }],
  } satisfies Screen
}
