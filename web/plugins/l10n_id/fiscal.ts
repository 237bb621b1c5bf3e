/*
 * Draws the tax screen from the client's state and the server's answers, which it keeps in
 * variables of one closure. Each draw chooses between a notice, a skeleton and the full page, and
 * starts a load if there are no figures for the selected store and month, if they are too old, or
 * if the connection was lost since. The parts of a month are requested side by side and stored as
 * a value or an error each, so one failure leaves the others readable. Closing a month and the
 * reload button go through the same load, which never runs twice at once.
 */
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
import { type Answer, type Answers, API_ROOT, type FiscalRecord, type Verification } from './answers.ts'
import { createExports, type ExportsDeps } from './exports.ts'
import { createFolds } from './folds.ts'
import { closingPanel, gapsPanel, monthButton, recapPanel, verifyPanel } from './month.ts'
import { createScale } from './scale.ts'
import { formatMoment, monthName, taxPanel, taxText } from './words.ts'

/**
 * The tax page: what to declare for a month, what is still missing, and the button that closes the month. All figures
 * come from the server, which knows the whole history and earlier declarations.
 */

export const MONTHS_OFFERED = 14
export const AUDITOR_LOG_LIMIT = 30
/** Figures are loaded again after this time, since the shop goes on selling. */
const FRESH_MS = 60_000

/**
 * Gives null both for a part that is not there yet and for one that failed. Code that must tell
 * them apart looks for 'error' in the answer itself.
 */
const loadedValue = <T>(part: Answer<T> | undefined): T | null => (part && 'value' in part ? part.value : null)

export function createFiscalUI(client: Client, deps: Omit<ExportsDeps, 'shownMonth'>) {
  const { money } = client
  const fold = createFolds(deps.document)
  // Empty means that the page follows the calendar. Once a month is picked it stays, even when the
  // next one begins.
  let pickedMonth = ''
  let record: FiscalRecord | null = null
  let isLoading = false
  // Tells a running load that its answers may be too old, so that it goes round once more.
  let isOutdated = false
  let loadedAt = 0
  let wasOffline = false
  let isVerifying = false
  let verified: (Verification & { storeId: string; month: string }) | null = null

  // These are functions, not values, because the store, the clock and the picked month can change
  // between two draws.
  const storeId = () => client.page.activeStore
  const currentTime = () => Date.parse(client.now())
  // Counted in the shop's time zone: at 2026-04-02T04:00Z it is April, so the month to declare is
  // 2026-03.
  const currentMonth = () => fiscalMonth(client.now(), fiscalTimeZone(client.state, storeId()))
  /** The last full month, unless another one was picked. A page that stays open goes on to the next. */
  const selectedMonth = () => pickedMonth || previousMonth(currentMonth())
  const isShown = (row: { storeId: string; month: string } | null) =>
    row?.storeId === storeId() && row.month === selectedMonth()

  // ---------- reading ----------

  async function requestPart<Name extends keyof Answers>(path: string, query: object): Promise<Answer<Answers[Name]>> {
    // A failure becomes a value, so this never rejects. Otherwise one refused part would reject
    // the whole `Promise.all` and leave `isLoading` set, and no later load could start.
    try {
      return { value: (await client.request('GET', withParams(`${API_ROOT}/${path}`, { ...query }))) as Answers[Name] }
    } catch (error) {
      // Without an answer, browsers give an error text of their own.
      const hasNoAnswer = (error as ServerError).status === undefined
      return { error: hasNoAnswer ? t('storage.timeout') : client.errorText(error) }
    }
  }

  const renderIfShown = () => void (client.page.view === 'fiscal' && client.render())

  /** Loads all parts in parallel. The amount to pay is shown as soon as it arrives. */
  async function loadMonth(scope: { storeId: string; month: string }): Promise<void> {
    const shop = { storeId: scope.storeId }
    // Not awaited yet, so that the other requests leave at the same time.
    const monthly = requestPart<'monthly'>('monthly', scope)
    const otherParts = Promise.all([
      requestPart<'periods'>('periods', shop),
      requestPart<'gaps'>('gaps', { ...shop, ...monthDays(scope.month) }),
      requestPart<'auditors'>('auditors', {}),
      requestPart<'log'>('auditors/log', { limit: AUDITOR_LOG_LIMIT }),
      config(client.state, scope.storeId).pkp ? requestPart<'ppn'>('ppn', scope) : undefined,
    ])
    // Figures of another store or month are no substitute, so they are dropped here. The early
    // return below leaves `loadedAt` alone, so the offline notice still tells the true age of the
    // figures.
    const previous = isShown(record) ? record : null
    // Older figures are better than none if the connection is lost.
    if (!loadedValue(await monthly) && client.networkDown() && loadedValue(previous?.monthly)) return
    // The earlier parts stay on screen beside the new amount until their own answers arrive. On a
    // first load they are undefined, and their panels are left out.
    record = { ...previous, ...scope, monthly: await monthly }
    renderIfShown()
    const [periods, gaps, auditors, log, ppn] = await otherParts
    // Built without `previous`, so a VAT recap disappears once the shop's `pkp` setting is off.
    record = { ...scope, monthly: await monthly, periods, gaps, auditors, log, ...(ppn && { ppn }) }
    // Failed parts count as loaded too. Since every finished load draws the page, and a draw may
    // start a load, a part that keeps failing would otherwise be requested without end.
    loadedAt = currentTime()
  }

  async function load(): Promise<void> {
    // A second caller returns at once. For `reload` that is enough, since it has set `isOutdated`
    // and the running load repeats itself.
    if (isLoading) return
    isLoading = true
    wasOffline = false
    do {
      // Cleared before the requests leave, not after, so that a change during the load is still
      // noticed at the end of the round.
      isOutdated = false
      await loadMonth({ storeId: storeId(), month: selectedMonth() })
    } while (isOutdated)
    // Must come before the draw: if the store or month was changed during the load, that draw
    // finds no matching record and has to be able to start the next load.
    isLoading = false
    renderIfShown()
  }

  /** Loads everything again after a change. The old figures stay until the new ones arrive. */
  async function reload(): Promise<void> {
    // A load that is already running may miss the change.
    isOutdated = true
    await load()
  }

  // ---------- the page ----------

  const retryButton = () => ghost(taxText('retry'), 'fiscal-reload', { small: true })

  /** Renders a part of the page, or its error. */
  function partPanel<T>(
    name: string,
    title: string,
    answer: Answer<T> | undefined,
    render: (value: T) => Markup,
  ): Markup | false {
    if (!answer) return false
    if ('value' in answer) return render(answer.value)
    return taxPanel(name, title, notice(answer.error, 'error', { actions: retryButton() }))
  }

  function shopFold(): Markup | false {
    const store = findById(client.state.stores, storeId())
    if (!store) return false
    // A store without a registration, or with an empty number, shows the "not set" text for it.
    const { npwpd, nitku } = store.taxRegistration ?? {}
    const numbers = `NPWPD ${npwpd || taxText('notSet')} · NITKU ${nitku || taxText('notSet')}`
    return fold(
      'shop',
      taxText('shop'),
      numbers,
      listGroup(listRow({ title: store.name || store.id, subtitle: numbers })),
    )
  }

  function foldedPart<T>(
    name: string,
    title: string,
    answer: Answer<T> | undefined,
    render: (value: T) => [string, Content],
  ) {
    // The name and title serve twice: for the panel with the error, and for the fold, which finds
    // out by its name whether it was open.
    return partPanel(name, title, answer, (value) => fold(name, title, ...render(value)))
  }

  function monthPieces(shownRecord: FiscalRecord): Piece[] {
    const { monthly, periods, gaps, auditors, log, ppn } = shownRecord
    // Either answer is enough to treat the month as closed, the recap's status or a row among the
    // closed periods, since one of the two may have failed.
    const closed = loadedValue(monthly)?.status === 'closed'
    const vat = loadedValue(ppn)?.recap
    // The result of a check is hidden while another store or month is shown, and is back when its
    // own is selected again.
    const verification = isShown(verified) ? verified : null
    const errorNotice = monthly && 'error' in monthly && notice(monthly.error, 'error', { actions: retryButton() })
    // Months are compared as text, which works for the form 2026-03: it is less than 2026-04, so
    // in April March is no longer running. Revoked accesses are left out of the fold's summary but
    // stay in its list.
    return [
      live(
        'div',
        { class: 'tax-figures stack' },
        monthly && 'value' in monthly
          ? recapPanel(monthly.value, money)
          : html`<section class="panel tax-recap">${monthButton(shownRecord.month)}${errorNotice}</section>`,
        vat && exports.ppnPanel(vat),
        exports.exportsPanel(shownRecord.month, loadedValue(monthly) !== null),
      ),
      live(
        'div',
        { class: 'stack' },
        partPanel('gaps', taxText('gaps'), gaps, gapsPanel),
        verifyPanel(shownRecord.month, verification, isVerifying),
        partPanel('closing', taxText('closing'), periods, ({ periods: rows = [] }) =>
          closingPanel(
            shownRecord.month,
            {
              closed: closed || rows.some((row) => row.month === shownRecord.month),
              running: shownRecord.month >= currentMonth(),
              periods: rows,
            },
            money,
          ),
        ),
      ),
      shopFold(),
      foldedPart('access', taxText('access'), auditors, ({ auditors: rows = [] }) => [
        joinFacts(rows.filter((row) => !row.revokedAt).map((row) => row.label)),
        accesses.accessList(rows),
      ]),
      foldedPart('log', taxText('log'), log, ({ rows = [] }) => [
        rows.length ? taxText('log.rows', { count: rows.length }) : taxText('log.empty'),
        accesses.callLog(rows),
      ]),
    ]
  }

  const mainElement = (isBare: boolean, ...pieces: Piece[]): Markup =>
    live('main', { class: classes('main office tax', isBare && 'is-bare') }, ...pieces)

  function renderPage(): Markup {
    const { state, envelope } = client
    const isOn = findById(state.stores, storeId()) !== undefined && pluginActive(state, PLUGIN, storeId())
    const scaleSection = (isBare: boolean) => isOn && scale.section(isBare)
    if (envelope?.demo) return mainElement(true, notice(taxText('demo')), scaleSection(true))
    if (!isOn) return mainElement(true, notice(taxText('inactive')))
    // Clears figures of another store or month before anything below can draw them.
    if (!isShown(record)) record = null
    // No load is started while offline. `wasOffline` remembers this, so the first draw with a
    // connection loads again even if the figures are still fresh.
    if (client.networkDown()) {
      wasOffline = true
      if (!record || !loadedValue(record.monthly))
        return mainElement(true, notice(taxText('offline'), 'off'), scaleSection(true))
      const when = formatMoment(new Date(loadedAt).toISOString())
      return mainElement(
        false,
        notice(taxText('offline.since', { when }), 'off'),
        scaleSection(false),
        ...monthPieces(record),
      )
    }
    // `load` sets `isLoading` before its first wait, so draws that follow don't start a second
    // one. Figures that are exactly 60 000 ms old still count as fresh.
    if (!isLoading && (!record || wasOffline || currentTime() - loadedAt > FRESH_MS)) void load()
    // The skeleton is only for a page without figures. During a refresh the old ones stay visible.
    if (!record)
      return mainElement(
        false,
        html`<section class="panel" aria-label="${taxText('loading')}">${skeleton()}</section>`,
        scaleSection(false),
      )
    return mainElement(false, scale.alerts(), scaleSection(false), ...monthPieces(record))
  }

  // ---------- what can be done ----------

  function pickMonth(): void {
    const newest = currentMonth()
    const options = [{ id: newest, name: monthName(newest) }]
    // Months are closed in order, so the list must go back to the next one to close.
    const lastClosed = loadedValue(record?.periods)?.periods?.[0]?.month ?? newest
    // Expects the newest closed month first in `periods`. If it is 2024-06 and now is 2026-04, the
    // list goes on past 14 entries down to 2024-07, 22 in all. With nothing closed, it stops at
    // 14.
    for (let id = newest; options.length < MONTHS_OFFERED || id > nextMonth(lastClosed); ) {
      id = previousMonth(id)
      options.push({ id, name: monthName(id) })
    }
    const show = (form: HTMLFormElement) => {
      pickedMonth = formText(form, 'month')
      record = null
      client.closeModal()
      client.render()
    }
    const chosen = record?.month ?? selectedMonth()
    client.showModal(
      taxText('month'),
      field('month', taxText('month'), chosen, 'select', { options, full: true }),
      show,
      {
        kind: 'sheet',
        name: 'fiscal-month',
        submit: taxText('month.apply'),
      },
    )
  }

  /** Runs only on request, since it takes the server some seconds. */
  async function verifyMonth(): Promise<void> {
    if (isVerifying || !record) return
    isVerifying = true
    client.render()
    // Copied before the request, because `record` may belong to another month by the time the
    // answer arrives. The result is then stored with the month it was made for.
    const scope = { storeId: record.storeId, month: record.month }
    try {
      const query = { storeId: scope.storeId, ...monthDays(scope.month) }
      const verification = (await client.request('GET', withParams(`${API_ROOT}/verify`, query))) as Verification
      verified = { ...verification, ...scope }
    } finally {
      // Also runs after a failure, so the button works again. An earlier result is kept, and the
      // error goes on to the caller.
      isVerifying = false
      client.render()
    }
  }

  /** Asks before it closes the month on screen. */
  function closeMonth(): void {
    if (!record) return
    // Fixed when the dialog opens, so that the month named in the question is the one that is
    // closed, even if the page changes behind it.
    const { month: closing, storeId: store } = record
    const name = monthName(closing)
    const close = async () => {
      // If the server refuses, nothing below runs: the dialog stays open and no success is
      // announced.
      await client.request('POST', `${API_ROOT}/periods/close`, { storeId: store, month: closing })
      client.closeModal()
      client.toast(taxText('close.done', { month: name }))
      await reload()
    }
    client.showModal(taxText('closeMonth'), html`<p>${taxText('close.confirm', { month: name })}</p>`, close, {
      kind: 'dialog',
      danger: true,
      submit: taxText('closeMonth'),
      name: 'fiscal-close',
    })
  }

  // The functions above use these three constants, but only when the page is drawn or an action
  // runs, which is after this setup has finished.
  const scale = createScale(client, fold)
  const accesses = createAccesses(client, {
    document: deps.document,
    loadedAccesses: () => ({
      accesses: loadedValue(record?.auditors)?.auditors ?? [],
      storeId: record?.storeId ?? storeId(),
    }),
    reload,
  })
  const exports = createExports(client, {
    ...deps,
    // Read at the moment of the call, so exports follow the month on screen. A part that failed is
    // passed on as null.
    shownMonth: () =>
      record && {
        storeId: record.storeId,
        month: record.month,
        monthly: loadedValue(record.monthly),
        ppn: loadedValue(record.ppn)?.recap ?? null,
      },
  })
  const actions: ActionTable = {
    'fiscal-reload': reload,
    'fiscal-month': pickMonth,
    'fiscal-verify': verifyMonth,
    'fiscal-close': closeMonth,
  }
  return {
    pages: { fiscal: renderPage },
    actions,
    parts: [{ actions: scale.actions }, { actions: accesses.actions }, { actions: exports.actions }],
  } satisfies Screen
}
