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
import { type ImportSettings, type MenuJob, STATUSES } from './menu-job.ts'
import { ACCEPTS, type MenuFile, menuFile, pagesIn, preparedPage } from './menu-pages.ts'
import { createMenuReview } from './menu-review.ts'

/** A printed menu becomes items: photos are read by the server's service, and the owner checks what it made of them. */

const ROOT = '/api/import/menu'
const ASK_AGAIN_MS = 1_200
const EARLIER = 5
const KB = 1_024
const SHEET = 'menu-import'

const isReady = ({ status }: MenuJob) => status === 'done' || status === 'applied'

export function createMenuImportUI(client: Client, { document }: { document: Document }) {
  const { money } = client
  let settings: ImportSettings = { configured: false, maxPages: 0, maxPageBytes: 0, monthlyQuota: 0, remaining: 0 }
  let files: MenuFile[] = []
  let accepted = false
  /** The dialog that is open now: an answer for an earlier one comes too late. */
  let current: object = {}

  const request = (method: string, path = '', body?: object) => client.request(method, `${ROOT}${path}`, body)
  const jobPath = (id: string, step = '') => `/${encodeURIComponent(id)}${step}`

  /** What a refusal says in the reader's language; a message of this screen is in it already. */
  function words(error: unknown): string {
    const { code, message } = error as ServerError
    return (code && tIf(`error.${code}`)) || message || t('mi.failedGeneric')
  }

  function tell(text: string): void {
    const box = document.getElementById('modal-error')
    if (!box) return
    box.textContent = text
    box.hidden = !text
  }

  const cost = () => (settings.costPerPage ?? 0) * pagesIn(files)

  // ---------- choosing the pages ----------

  function fileRow({ name, pageCount, size, thumbnail }: MenuFile, place: number): Markup {
    const pages = t('mi.pages', { count: pageCount })
    const picture = thumbnail ? html`<img src="${thumbnail}" alt="" width="40" height="40">` : t('mi.pdf')
    return listRow({
      title: name,
      subtitle: `${pages} · ${formatNumber(Math.max(1, Math.round(size / KB)))} KB`,
      leading: picture,
      trailing: textButton(t('mi.remove'), 'mi-remove', { id: place, small: true }),
    })
  }

  function earlier(): Markup | false {
    const jobs = (settings.jobs ?? []).filter((job) => STATUSES.includes(job.status)).slice(0, EARLIER)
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
    const count = pagesIn(files)
    const full = count >= settings.maxPages
    const chosen = files.length
      ? listGroup(files.map(fileRow))
      : empty(t('mi.pagesTitle'), t('mi.noPages', { max: settings.maxPages }), { icon: 'camera' })
    const add = html`<div class="menu-marks wrap">${ghost(t('mi.addPages'), 'mi-add', { icon: 'plus', disabled: full })}${ghost(t('mi.addPdf'), 'mi-add-pdf', { disabled: full })}</div>`
    const quota = t('mi.quota', { remaining: settings.remaining, total: settings.monthlyQuota })
    const price = t('mi.costFor', { count, each: money(settings.costPerPage ?? 0) })
    const accept = switchRow({
      label: t('mi.confirm', { amount: money(cost()) }),
      id: 'field-mi-accept',
      checked: accepted,
      attrs: { 'data-mi-accept': true },
    })
    return html`<p>${t('mi.intro')}</p>${fieldGroup(t('mi.pagesTitle'), [chosen, add])}${fieldGroup(t('mi.cost'), [
      summaryRow(price, money(cost())),
      html`<p class="muted">${quota}</p>`,
      accept,
    ])}${earlier()}`
  }

  function showStart(): void {
    const ready = settings.configured && files.length > 0 && accepted && settings.remaining > 0
    client.showModal(t('mi.title'), startBody(), send, {
      wide: true,
      name: SHEET,
      submit: t('mi.send'),
      disabled: !ready,
      change: [{ on: '[data-mi-accept]', run: accept }],
    })
  }

  const accept = ({ checked }: HTMLInputElement) => {
    accepted = checked
    showStart()
  }

  function drop(file: MenuFile | undefined): void {
    if (file?.thumbnail) URL.revokeObjectURL(file.thumbnail)
  }

  /** What can't be used is left out, and said; the others stay. */
  async function add(accepts: string): Promise<void> {
    const dialog = current
    const picked = await pickFiles(document, accepts)
    let failure = ''
    for (const file of picked) {
      try {
        const page = await menuFile(file, files, settings)
        if (page) files = [...files, page]
      } catch (error) {
        failure = words(error)
      }
    }
    if (!picked.length || dialog !== current) return
    accepted = false
    showStart()
    tell(failure)
  }

  async function send(): Promise<void> {
    if (!files.length || !accepted) throw new Error(t('mi.needConfirm'))
    let job: MenuJob | undefined
    // One file a request: none of them is too large for the way.
    for (const file of files) {
      const pages = [await preparedPage(document, file)]
      const path = job && jobPath(job.id, '/pages')
      job = (await request('POST', path, { pages, ...(!job && { submit: false }) })) as MenuJob
    }
    if (!job) return
    await request('POST', jobPath(job.id, '/submit'), {})
    forget()
    void wait(job.id)
  }

  function forget(): void {
    for (const file of files) drop(file)
    files = []
    accepted = false
  }

  // ---------- waiting ----------

  const waiting = () => document.querySelector('[data-mi-wait]')

  function showWaiting(text: string, tone: 'warn' | 'error'): void {
    const line = html`<div data-mi-wait>${tone === 'warn' ? statusLine(text, 'warn') : notice(text, 'error')}</div>`
    client.showModal(t('mi.title'), line, null, { wide: true, name: SHEET, footer: false })
  }

  /** Asks for the draft as long as somebody waits for it. The reading goes on without them, too. */
  async function wait(id: string): Promise<void> {
    const dialog = {}
    current = dialog
    showWaiting(t('mi.waiting'), 'warn')
    const gone = () => current !== dialog || !waiting()
    while (!gone()) {
      try {
        const job = (await request('GET', jobPath(id))) as MenuJob
        if (gone()) return
        if (isReady(job)) return openReview(job)
        if (job.status === 'failed') {
          const error = (job.error && (tIf(`error.${job.error}`) ?? job.error)) || ''
          return showWaiting(t('mi.failed', { error }), 'error')
        }
      } catch (error) {
        if (!gone()) showWaiting(words(error), 'error')
        return
      }
      await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
    }
  }

  // ---------- the review ----------

  const review = createMenuReview(client, {
    sheet: SHEET,
    confirm: (records) => client.request('POST', '/api/commands', { commands: records }),
    applied: (id, commands) => request('POST', jobPath(id, '/applied'), { commands }),
  })

  function openReview(job: MenuJob): void {
    current = {}
    review.open(job)
  }

  async function openEarlier(id = ''): Promise<void> {
    const dialog = current
    try {
      const job = (await request('GET', jobPath(id))) as MenuJob
      if (dialog !== current) return
      if (isReady(job)) openReview(job)
      else void wait(job.id)
    } catch (error) {
      tell(words(error))
    }
  }

  async function open(): Promise<void> {
    forget()
    settings = (await client.request('GET', withParams(ROOT, {}))) as ImportSettings
    current = {}
    showStart()
  }

  const actions: ActionTable = {
    'import-menu': open,
    'mi-add': () => add(ACCEPTS.images),
    'mi-add-pdf': () => add(ACCEPTS.pdf),
    'mi-remove': ({ dataset }) => {
      const place = Number(dataset.id)
      drop(files[place])
      files = files.filter((_, at) => at !== place)
      accepted = false
      showStart()
    },
    'mi-open': ({ dataset }) => openEarlier(dataset.id),
  }
  return { actions, parts: [{ actions: review.actions }] } satisfies Screen
}
