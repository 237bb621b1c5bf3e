import { createHash, randomBytes } from 'node:crypto'
import { DAY_MS, localDay } from '../../shared/core/time.ts'
import { type MenuDraft, pdfPageCount } from '../../shared/setup/menu-document.ts'
import { normalizeMenu } from '../../shared/setup/menu-draft.ts'
import { type Call, type Routes, refuse, textOf } from '../call.ts'
import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'
import { workedNow } from '../worked-days.ts'

/** Menus that are read from photos: each import with its pages and its draft, for a month. */

interface Source {
  id: string
  mime: string
  startPage: number
  pageCount: number
  bytes: number
}

interface Job {
  id: string
  createdAt: string
  sources: Source[]
  sentAt?: string
  appliedAt?: string
  draft?: MenuDraft
}

interface StoredFile {
  type: string
  data: string
}

const MOST_PAGES = 12
const MOST_BYTES = 1_048_576
const COST_PER_PAGE = 500
const PAGES_A_MONTH = 60
const KEPT_DAYS = 30
/** How long a menu waits for its turn, and how long it takes to read. */
const QUEUED_MS = 1_000
const READ_MS = 3_000

const DATA_URL = /^data:([\w/+.-]+);base64,([A-Za-z0-9+/]+={0,2})$/
const PDF = 'application/pdf'
/** What a file begins with tells what it is, whatever it is called. */
const STARTS: ReadonlyArray<readonly [type: string, start: RegExp]> = [
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/png', /^\x89PNG/],
  ['image/webp', /^RIFF[\s\S]{4}WEBP/],
  [PDF, /^%PDF-/],
]

const jobsOf = keptList<Job>('menu-imports')
const filesOf = keptList<StoredFile>('menu-pages')

export function menuImportRoutes(shop: Shop): Routes {
  const jobs = jobsOf(shop)
  const files = filesOf(shop)
  const showFile = (id: string, { type, data }: StoredFile) =>
    void shop.photos.set(id, { type, bytes: Buffer.from(data, 'base64') })
  for (const [id, file] of shop.lists.get('menu-pages') ?? []) showFile(id, file as StoredFile)

  const pagesOf = ({ sources }: Job) => sources.reduce((count, source) => count + source.pageCount, 0)

  /** As it is now: reading goes on by itself. */
  function statusOf({ sentAt, appliedAt }: Job): string {
    if (appliedAt) return 'applied'
    const waited = sentAt ? shop.now() - Date.parse(sentAt) : 0
    // Without a service that reads menus it waits for one.
    if (waited < QUEUED_MS || !shop.outside) return 'queued'
    return waited < READ_MS ? 'running' : 'done'
  }

  function summary(job: Job) {
    const { id, createdAt, sources } = job
    const pages = sources.flatMap((source) => Array.from({ length: source.pageCount }, () => source.id))
    return { id, status: statusOf(job), createdAt, pageCount: pages.length, pages, sources }
  }

  function shown(job: Job) {
    const isRead = ['done', 'applied'].includes(statusOf(job))
    if (isRead && !job.draft && shop.outside) {
      const { categories, items, modifierGroups = [] } = shop.state
      const read = shop.outside.readMenu(job.sources)
      const draft = normalizeMenu(read, { catalog: { categories, items, modifierGroups } })
      jobs.put(job.id, { ...job, draft })
      return { ...summary(job), draft }
    }
    return { ...summary(job), ...(isRead && { draft: job.draft }) }
  }

  /** Old imports go, with the pages that no other one shows. */
  function forgetOld(): void {
    const isOld = ({ createdAt }: Job) => workedNow(shop) - Date.parse(createdAt) > KEPT_DAYS * DAY_MS
    const kept = new Set(jobs.all().flatMap((job) => (isOld(job) ? [] : job.sources.map(({ id }) => id))))
    for (const job of jobs.all().filter(isOld)) {
      for (const { id } of job.sources) if (!kept.has(id) && files.get(id)) files.put(id, null)
      jobs.put(job.id, null)
    }
  }

  function remaining(): number {
    const month = localDay(shop.now()).slice(0, 7)
    const sent = jobs.all().filter(({ sentAt }) => sentAt && localDay(Date.parse(sentAt)).startsWith(month))
    return Math.max(0, PAGES_A_MONTH - sent.reduce((count, job) => count + pagesOf(job), 0))
  }

  function settings() {
    forgetOld()
    const newest = jobs.all().sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
    return {
      configured: shop.outside !== undefined,
      maxPages: MOST_PAGES,
      maxPageBytes: MOST_BYTES,
      costPerPage: COST_PER_PAGE,
      monthlyQuota: PAGES_A_MONTH,
      remaining: remaining(),
      jobs: newest.filter((job) => job.sentAt).map(summary),
    }
  }

  const find = ({ param }: Call): Job =>
    jobs.get(param('id')) ?? refuse(404, 'IMPORT_JOB_UNKNOWN', 'This import no longer exists')

  /** A page of the menu, or a document of several. */
  function readFile(value: unknown, startPage: number): { source: Source; file: StoredFile } {
    const [, type = '', data = ''] = DATA_URL.exec(textOf(value)) ?? []
    const bytes = Buffer.from(data, 'base64')
    const text = bytes.toString('latin1')
    if (!STARTS.some(([known, start]) => known === type && start.test(text))) {
      refuse(415, type === PDF ? 'MEDIA_TYPE_UNSUPPORTED' : 'INVALID_MEDIA', 'This is no picture and no PDF')
    }
    if (bytes.length > MOST_BYTES) refuse(413, 'MEDIA_TOO_LARGE', 'The file is too large')
    const pageCount = type === PDF ? pdfPageCount(text) : 1
    if (!pageCount) refuse(415, 'INVALID_MEDIA', 'This document has no page')
    const id = createHash('sha256').update(bytes).digest('hex')
    return { source: { id, mime: type, startPage, pageCount, bytes: bytes.length }, file: { type, data } }
  }

  function withPages(job: Job, { body }: Call): Job {
    if (job.sentAt) refuse(409, 'IMPORT_JOB_SENT', 'This import was already sent')
    const given = Array.isArray(body.pages) ? body.pages : []
    if (!given.length) refuse(400, 'INVALID_MEDIA', 'A page is missing')
    const grown = { ...job, sources: [...job.sources] }
    const read = given.map((value) => {
      const found = readFile(value, pagesOf(grown))
      grown.sources.push(found.source)
      return found
    })
    if (pagesOf(grown) > MOST_PAGES) refuse(409, 'IMPORT_TOO_MANY_PAGES', 'Too many pages for one import')
    for (const { source, file } of read) {
      if (!files.get(source.id)) files.put(source.id, file)
      showFile(source.id, file)
    }
    jobs.put(job.id, grown)
    return grown
  }

  function send(job: Job): Job {
    if (job.sentAt) refuse(409, 'IMPORT_JOB_SENT', 'This import was already sent')
    if (pagesOf(job) > remaining()) refuse(409, 'IMPORT_QUOTA_REACHED', 'The quota of this month is used up')
    const sent = { ...job, sentAt: new Date(shop.now()).toISOString() }
    jobs.put(job.id, sent)
    return sent
  }

  function create(call: Call) {
    const createdAt = new Date(shop.now()).toISOString()
    const job = withPages({ id: randomBytes(8).toString('hex'), createdAt, sources: [] }, call)
    return shown(call.body.submit === true ? send(job) : job)
  }

  function applied(call: Call) {
    const job = { ...find(call), appliedAt: new Date(shop.now()).toISOString() }
    jobs.put(job.id, job)
    return shown(job)
  }

  return {
    'GET /api/import/menu': [['owner'], settings],
    'POST /api/import/menu': [['owner'], create],
    'GET /api/import/menu/:id': [['owner'], (call) => shown(find(call))],
    'POST /api/import/menu/:id/pages': [['owner'], (call) => shown(withPages(find(call), call))],
    'POST /api/import/menu/:id/submit': [['owner'], (call) => shown(send(find(call)))],
    'POST /api/import/menu/:id/applied': [['owner'], applied],
  }
}
