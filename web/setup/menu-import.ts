/*
 * Runs the dialogs in which the owner chooses menu pages, accepts the cost, sends the files and
 * waits for the result. The start dialog is drawn from three shared variables, settings, files and
 * isCostAccepted, so handlers change those first and then call showStart. Sending creates a job
 * with the first file, adds the other files to it, submits it and starts polling; a job that is
 * ready goes on to the review. Picking files, polling and resuming compare currentDialog with the
 * object they noted at their start, so a late answer can't replace a newer dialog.
 */
import '../ui/styles/menu-import.css'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type ServerError, withParams } from '../device/transport.ts'
import { formatDate, formatNumber, t, tIf } from '../i18n.ts'
import { pickFiles } from '../shell/files.ts'
import { fieldGroup, switchRow } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, statusLine, summaryRow, textButton } from '../ui/kit.ts'
import { empty, notice } from '../ui/states.ts'
import { type ImportSettings, JOB_STATUSES, type MenuJob } from './menu-job.ts'
import { ACCEPTED_TYPES, countPages, createMenuFile, encodePage, type MenuFile } from './menu-pages.ts'
import { createMenuReview } from './menu-review.ts'

/** Imports a printed menu: the server has photos or a PDF transcribed, and the owner reviews the result. */

const API_PATH = '/api/import/menu'
/**
 * The pause starts after an answer has arrived, so slow requests never overlap.
 */
const POLL_INTERVAL_MS = 1_200
const MAX_EARLIER_JOBS = 5
/**
 * File sizes are rounded to whole KB but shown as at least 1: 300 bytes give 1 KB, and 2,600 bytes
 * give 3 KB.
 */
const KB = 1_024
const SHEET = 'menu-import'

/**
 * An applied job counts as ready too, so its review can be opened again from the list of earlier
 * jobs.
 */
const isReady = ({ status }: MenuJob) => status === 'done' || status === 'applied'

export function createMenuImportUI(client: Client, { document }: { document: Document }) {
  const { money } = client
  let settings: ImportSettings = { configured: false, maxPages: 0, maxPageBytes: 0, monthlyQuota: 0, remaining: 0 }
  let files: MenuFile[] = []
  let isCostAccepted = false
  /** Identifies the open dialog, so that answers for an earlier one are dropped. */
  let currentDialog: object = {}

  const request = (method: string, path = '', body?: object) => client.request(method, `${API_PATH}${path}`, body)
  const jobPath = (id: string, step = '') => `/${encodeURIComponent(id)}${step}`

  /** Translates the server's error codes. This screen's own messages are already translated. */
  function errorMessage(error: unknown): string {
    const { code, message } = error as ServerError
    return (code && tIf(`error.${code}`)) || message || t('mi.failedGeneric')
  }

  // An empty text clears and hides the box, so callers can pass their result without checking it
  // first.
  function showError(text: string): void {
    const box = document.getElementById('modal-error')
    if (!box) return
    box.textContent = text
    box.hidden = !text
  }

  // Counts pages, not files: at 20 per page, one photo and a PDF of 3 pages cost 4 × 20 = 80.
  // Without a price from the server the total is 0.
  const totalCost = () => (settings.costPerPage ?? 0) * countPages(files)

  // ---------- choosing the pages ----------

  function fileRow({ name, pageCount, size, thumbnail }: MenuFile, index: number): Markup {
    const pages = t('mi.pages', { count: pageCount })
    const picture = thumbnail ? html`<img src="${thumbnail}" alt="" width="40" height="40">` : t('mi.pdf')
    return listRow({
      title: name,
      subtitle: `${pages} · ${formatNumber(Math.max(1, Math.round(size / KB)))} KB`,
      leading: picture,
      trailing: textButton(t('mi.remove'), 'mi-remove', { id: index, small: true }),
    })
  }

  function earlierJobsGroup(): Markup | false {
    // Filters before cutting to five, so a job with an unknown status, for which the title below
    // has no text, doesn't take up a place.
    const jobs = (settings.jobs ?? []).filter((job) => JOB_STATUSES.includes(job.status)).slice(0, MAX_EARLIER_JOBS)
    const rows = jobs.map((job) => {
      const count = job.pageCount ?? job.pages?.length ?? 0
      return listRow({
        title: t(`mi.status.${job.status}`),
        subtitle: `${formatDate(job.createdAt)} · ${t('mi.pages', { count })}`,
        trailing: textButton(t('mi.resume'), 'mi-open', { id: job.id, small: true }),
      })
    })
    return rows.length > 0 && fieldGroup(t('mi.previous'), listGroup(rows))
  }

  function startBody(): Markup {
    if (!settings.configured) return notice(t('error.IMPORT_AI_UNAVAILABLE'), 'warn')
    const count = countPages(files)
    // The limit is on pages, so a single long PDF can disable both buttons.
    const isFull = count >= settings.maxPages
    const fileList = files.length
      ? listGroup(files.map(fileRow))
      : empty(t('mi.pagesTitle'), t('mi.noPages', { max: settings.maxPages }), { icon: 'camera' })
    const addButtons = html`<div class="menu-marks wrap">${ghost(t('mi.addPages'), 'mi-add', { icon: 'plus', disabled: isFull })}${ghost(t('mi.addPdf'), 'mi-add-pdf', { disabled: isFull })}</div>`
    const quota = t('mi.quota', { remaining: settings.remaining, total: settings.monthlyQuota })
    const price = t('mi.costFor', { count, each: money(settings.costPerPage ?? 0) })
    const acceptSwitch = switchRow({
      label: t('mi.confirm', { amount: money(totalCost()) }),
      id: 'field-mi-accept',
      checked: isCostAccepted,
      attrs: { 'data-mi-accept': true },
    })
    return html`<p>${t('mi.intro')}</p>${fieldGroup(t('mi.pagesTitle'), [fileList, addButtons])}${fieldGroup(
      t('mi.cost'),
      [summaryRow(price, money(totalCost())), html`<p class="muted">${quota}</p>`, acceptSwitch],
    )}${earlierJobsGroup()}`
  }

  function showStart(): void {
    const isReadyToSend = settings.configured && files.length > 0 && isCostAccepted && settings.remaining > 0
    client.showModal(t('mi.title'), startBody(), sendPages, {
      wide: true,
      name: SHEET,
      submit: t('mi.send'),
      disabled: !isReadyToSend,
      change: [{ on: '[data-mi-accept]', run: acceptCost }],
    })
  }

  // Redraws the dialog because the state of the send button is worked out in showStart.
  const acceptCost = ({ checked }: HTMLInputElement) => {
    isCostAccepted = checked
    showStart()
  }

  // PDFs have an empty thumbnail and are passed over. An object URL keeps its photo in memory
  // until it is revoked.
  function releaseThumbnail(file: MenuFile | undefined): void {
    if (file?.thumbnail) URL.revokeObjectURL(file.thumbnail)
  }

  /** Lets the owner pick files, adds the usable ones, and shows an error if there are others. */
  async function addFiles(accepts: string): Promise<void> {
    // Noted before the picker opens, because the owner can reach another dialog while files are
    // being chosen or read.
    const dialog = currentDialog
    const picked = await pickFiles(document, accepts)
    let failure = ''
    // Files are checked one after another, since each check needs the list with the files accepted
    // before it. With 9 of 10 pages chosen, the first of two new photos is added and the second is
    // refused. If several are refused, the last message is shown.
    for (const file of picked) {
      try {
        const page = await createMenuFile(file, files, settings)
        if (page) files = [...files, page]
      } catch (error) {
        failure = errorMessage(error)
      }
    }
    if (!picked.length || dialog !== currentDialog) return
    // The price has changed, so the owner has to accept it again.
    isCostAccepted = false
    showStart()
    showError(failure)
  }

  async function sendPages(): Promise<void> {
    if (!files.length || !isCostAccepted) throw new Error(t('mi.needConfirm'))
    let job: MenuJob | undefined
    // Sends one file per request, to stay below the size limit.
    for (const file of files) {
      const pages = [await encodePage(document, file)]
      // For the first file there is no job yet, so the path is undefined and request falls back to
      // the base path, which creates the job. Later files go to that job's pages.
      const path = job && jobPath(job.id, '/pages')
      job = (await request('POST', path, { pages, ...(!job && { submit: false }) })) as MenuJob
    }
    if (!job) return
    // The job was created with submit set to false, so this separate request follows once all the
    // files are there.
    await request('POST', jobPath(job.id, '/submit'), {})
    // Comes after the last request, so the chosen files and the consent are kept if sending fails.
    clearFiles()
    // Not awaited: otherwise the submit handler would last as long as the transcription.
    void pollJob(job.id)
  }

  // Thumbnails are released before the list is emptied, because the list holds the only reference
  // to their URLs.
  function clearFiles(): void {
    for (const file of files) releaseThumbnail(file)
    files = []
    isCostAccepted = false
  }

  // ---------- waiting ----------

  const findWaitingLine = () => document.querySelector('[data-mi-wait]')

  function showWaiting(text: string, tone: 'warn' | 'error'): void {
    const line = html`<div data-mi-wait>${tone === 'warn' ? statusLine(text, 'warn') : notice(text, 'error')}</div>`
    client.showModal(t('mi.title'), line, null, { wide: true, name: SHEET, footer: false })
  }

  /** Polls while its dialog is open. The server goes on without it. */
  async function pollJob(id: string): Promise<void> {
    const dialog = {}
    currentDialog = dialog
    showWaiting(t('mi.waiting'), 'warn')
    // The wait is over when another flow has set currentDialog, or when the waiting line has left
    // the page, as it does when the dialog is closed.
    const isClosed = () => currentDialog !== dialog || !findWaitingLine()
    while (!isClosed()) {
      try {
        const job = (await request('GET', jobPath(id))) as MenuJob
        // Checked again because the dialog may have been closed during the request; without this,
        // the review would open unasked.
        if (isClosed()) return
        if (isReady(job)) return openReview(job)
        if (job.status === 'failed') {
          // Prefers the translated error, then the raw code, then an empty text.
          const error = (job.error && (tIf(`error.${job.error}`) ?? job.error)) || ''
          return showWaiting(t('mi.failed', { error }), 'error')
        }
      } catch (error) {
        if (!isClosed()) showWaiting(errorMessage(error), 'error')
        return
      }
      await new Promise((resolve) => setTimeout(resolve, POLL_INTERVAL_MS))
    }
  }

  // ---------- the review ----------

  const review = createMenuReview(client, {
    sheet: SHEET,
    // Commands have their own address outside API_PATH, so this uses the client directly and not
    // the request helper.
    sendCommands: (records) => client.request('POST', '/api/commands', { commands: records }),
    markApplied: (id, commands) => request('POST', jobPath(id, '/applied'), { commands }),
  })

  function openReview(job: MenuJob): void {
    // A new object makes a running poll stop and a pending resume drop its answer.
    currentDialog = {}
    review.open(job)
  }

  async function resumeJob(id = ''): Promise<void> {
    const dialog = currentDialog
    try {
      const job = (await request('GET', jobPath(id))) as MenuJob
      if (dialog !== currentDialog) return
      if (isReady(job)) openReview(job)
      else void pollJob(job.id)
    } catch (error) {
      showError(errorMessage(error))
    }
  }

  async function open(): Promise<void> {
    clearFiles()
    settings = (await client.request('GET', withParams(API_PATH, {}))) as ImportSettings
    currentDialog = {}
    showStart()
  }

  const actions: ActionTable = {
    'import-menu': open,
    'mi-add': () => addFiles(ACCEPTED_TYPES.images),
    'mi-add-pdf': () => addFiles(ACCEPTED_TYPES.pdf),
    'mi-remove': ({ dataset }) => {
      // The id is the row's position when the list was drawn. Removing row 1 of 0, 1 and 2 moves
      // the last file to position 1, so the list must be redrawn before the next removal.
      const removedIndex = Number(dataset.id)
      releaseThumbnail(files[removedIndex])
      files = files.filter((_, index) => index !== removedIndex)
      isCostAccepted = false
      showStart()
    },
    'mi-open': ({ dataset }) => resumeJob(dataset.id),
  }
  return { actions, parts: [{ actions: review.actions }] } satisfies Screen
}
