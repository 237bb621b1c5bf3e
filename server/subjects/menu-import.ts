/*
 * Takes photos and PDFs of a menu, has them read by the shop's service and answers with a draft
 * for the catalogue. A job collects pages until it is submitted; from then on its status follows
 * from the clock, and the first request after the reading time fetches the menu and stores it with
 * the job. Jobs refer to page files by content hash, so several jobs can share a file. Asking for
 * the overview also deletes expired jobs and the files that no remaining job uses.
 */
import { createHash, randomBytes } from 'node:crypto'
import { DAY_MS, localDay } from '../../shared/core/time.ts'
import { pdfPageCount } from '../../shared/setup/menu-document.ts'
import { normalizeMenu } from '../../shared/setup/menu-draft.ts'
import { type Call, type Routes, refuse, trimmedText } from '../call.ts'
import { defineList } from '../lists.ts'
import type { Shop } from '../shop.ts'
import { nowByWork } from '../trusted-time.ts'

/** Imports menus from photos. Each import is kept for a month. */

interface Source {
  /**
   * SHA-256 of the bytes in hex, also the key of the stored file and of the photo. The same page
   * sent twice has the same id.
   */
  id: string
  mime: string
  /**
   * Counts from 0: the number of pages in the sources before this one.
   */
  startPage: number
  pageCount: number
  bytes: number
}

interface Job {
  id: string
  createdAt: string
  sources: Source[]
  /**
   * Missing until the job is submitted. Its local month decides which quota the pages count
   * against.
   */
  sentAt?: string
  appliedAt?: string
  /** The transcribed menu. */
  menu?: object
}

interface StoredFile {
  type: string
  /**
   * Base64 without the prefix of the data URL.
   */
  data: string
}

const MAX_PAGES = 12
const MAX_PAGE_BYTES = 1_048_576
const COST_PER_PAGE = 500
const MONTHLY_QUOTA = 60
const KEPT_DAYS = 30
/** Simulated times of the reading service. */
const QUEUED_MS = 1_000
/**
 * Counted from submission, not from the end of the queue: a job is running from 1,000 ms until
 * 3,000 ms have passed.
 */
const READ_MS = 3_000

const DATA_URL = /^data:([\w/+.-]+);base64,([A-Za-z0-9+/]+={0,2})$/
const PDF = 'application/pdf'
/** The first bytes of a file, since its stated type may be wrong. */
const FILE_SIGNATURES: ReadonlyArray<readonly [type: string, start: RegExp]> = [
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/png', /^\x89PNG/],
  ['image/webp', /^RIFF[\s\S]{4}WEBP/],
  [PDF, /^%PDF-/],
]

const storedJobs = defineList<Job>('menu-imports')
const storedFiles = defineList<StoredFile>('menu-pages')

export function menuImportRoutes(shop: Shop): Routes {
  const jobs = storedJobs(shop)
  const files = storedFiles(shop)
  const addPhoto = (id: string, { type, data }: StoredFile) =>
    void shop.photos.set(id, { type, bytes: Buffer.from(data, 'base64') })
  // Pages stored earlier become available as photos again when the routes are created.
  for (const [id, file] of shop.lists.get('menu-pages') ?? []) addPhoto(id, file as StoredFile)

  const countPages = ({ sources }: Job) => sources.reduce((count, source) => count + source.pageCount, 0)

  /** The status, computed from the time, since nothing updates the job. */
  function jobStatus({ sentAt, appliedAt }: Job): string {
    if (appliedAt) return 'applied'
    const waited = sentAt ? shop.now() - Date.parse(sentAt) : 0
    // Without a reading service, jobs stay queued.
    if (waited < QUEUED_MS || !shop.services) return 'queued'
    return waited < READ_MS ? 'running' : 'done'
  }

  function summary(job: Job) {
    const { id, createdAt, sources } = job
    // Names a source once per page: a photo followed by a PDF of two pages gives three entries,
    // the last two alike.
    const pages = sources.flatMap((source) => Array.from({ length: source.pageCount }, () => source.id))
    return { id, status: jobStatus(job), createdAt, pageCount: pages.length, pages, sources }
  }

  /**
   * Has the menu read when somebody first asks for the result. Its draft is always compared with the current catalogue:
   * dishes may have been added since, by hand or from this menu.
   */
  function describeJob(job: Job) {
    // An applied job still gets its draft, even if nobody asked for it while it was done.
    const isRead = ['done', 'applied'].includes(jobStatus(job))
    const menu = isRead && (job.menu ?? shop.services?.readMenu(job.sources))
    if (!menu) return summary(job)
    // Stored so that later requests compare the same menu instead of having the pages read again.
    if (!job.menu) jobs.put(job.id, { ...job, menu })
    const { categories, items, modifierGroups = [] } = shop.state
    return { ...summary(job), draft: normalizeMenu(menu, { catalog: { categories, items, modifierGroups } }) }
  }

  /** Deletes old imports, and pages that no other import uses. */
  function deleteOldJobs(): void {
    const isOld = ({ createdAt }: Job) => nowByWork(shop) - Date.parse(createdAt) > KEPT_DAYS * DAY_MS
    // Collected before anything is deleted, from the jobs that stay: a page shared by an old and a
    // recent job keeps its file.
    const usedPages = new Set(jobs.all().flatMap((job) => (isOld(job) ? [] : job.sources.map(({ id }) => id))))
    for (const job of jobs.all().filter(isOld)) {
      for (const { id } of job.sources) if (!usedPages.has(id) && files.get(id)) files.put(id, null)
      jobs.put(job.id, null)
    }
  }

  function remainingQuota(): number {
    // The first seven characters are year and month, such as "2026-03", so the quota starts anew
    // with each local month.
    const month = localDay(shop.now()).slice(0, 7)
    const sent = jobs.all().filter(({ sentAt }) => sentAt && localDay(Date.parse(sentAt)).startsWith(month))
    return Math.max(0, MONTHLY_QUOTA - sent.reduce((count, job) => count + countPages(job), 0))
  }

  /** Also deletes old imports. */
  function overview() {
    deleteOldJobs()
    // ISO times in UTC sort as text in the order of time.
    const newest = jobs.all().sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
    return {
      configured: shop.services !== undefined,
      maxPages: MAX_PAGES,
      maxPageBytes: MAX_PAGE_BYTES,
      costPerPage: COST_PER_PAGE,
      monthlyQuota: MONTHLY_QUOTA,
      remaining: remainingQuota(),
      jobs: newest.filter((job) => job.sentAt).map(summary),
    }
  }

  const requireJob = ({ param }: Call): Job =>
    jobs.get(param('id')) ?? refuse(404, 'IMPORT_JOB_UNKNOWN', 'This import no longer exists')

  /** Accepts a picture of one page, or a PDF. */
  function parseFile(value: unknown, startPage: number): { source: Source; file: StoredFile } {
    // Input that is no data URL leaves both parts empty, which no signature matches, so it is
    // refused below.
    const [, type = '', data = ''] = DATA_URL.exec(trimmedText(value)) ?? []
    const bytes = Buffer.from(data, 'base64')
    // Latin-1 turns each byte into one character, so the signatures can be tested byte by byte.
    const text = bytes.toString('latin1')
    if (!FILE_SIGNATURES.some(([known, start]) => known === type && start.test(text))) {
      refuse(415, type === PDF ? 'MEDIA_TYPE_UNSUPPORTED' : 'INVALID_MEDIA', 'This is no picture and no PDF')
    }
    if (bytes.length > MAX_PAGE_BYTES) refuse(413, 'MEDIA_TOO_LARGE', 'The file is too large')
    const pageCount = type === PDF ? pdfPageCount(text) : 1
    if (!pageCount) refuse(415, 'INVALID_MEDIA', 'This document has no page')
    const id = createHash('sha256').update(bytes).digest('hex')
    return { source: { id, mime: type, startPage, pageCount, bytes: bytes.length }, file: { type, data } }
  }

  function addPages(job: Job, { body }: Call): Job {
    if (job.sentAt) refuse(409, 'IMPORT_JOB_SENT', 'This import was already sent')
    const pages = Array.isArray(body.pages) ? body.pages : []
    if (!pages.length) refuse(400, 'INVALID_MEDIA', 'A page is missing')
    // Works on a copy of the list, so that a refusal halfway leaves the job as it was.
    const nextJob = { ...job, sources: [...job.sources] }
    const added = pages.map((value) => {
      // Counts the files already taken from this request too: a photo, a PDF of two pages and
      // another photo start at 0, 1 and 3.
      const parsed = parseFile(value, countPages(nextJob))
      nextJob.sources.push(parsed.source)
      return parsed
    })
    // Checked before the first write, so a request with too many pages stores none of them.
    if (countPages(nextJob) > MAX_PAGES) refuse(409, 'IMPORT_TOO_MANY_PAGES', 'Too many pages for one import')
    for (const { source, file } of added) {
      if (!files.get(source.id)) files.put(source.id, file)
      addPhoto(source.id, file)
    }
    jobs.put(job.id, nextJob)
    return nextJob
  }

  function submitJob(job: Job): Job {
    if (job.sentAt) refuse(409, 'IMPORT_JOB_SENT', 'This import was already sent')
    // The whole job must fit: with 2 pages left, a job of 3 is refused.
    if (countPages(job) > remainingQuota()) refuse(409, 'IMPORT_QUOTA_REACHED', 'The quota of this month is used up')
    const sent = { ...job, sentAt: new Date(shop.now()).toISOString() }
    jobs.put(job.id, sent)
    return sent
  }

  function createJob(call: Call) {
    const createdAt = new Date(shop.now()).toISOString()
    const job = addPages({ id: randomBytes(8).toString('hex'), createdAt, sources: [] }, call)
    return describeJob(call.body.submit === true ? submitJob(job) : job)
  }

  function markApplied(call: Call) {
    const job = { ...requireJob(call), appliedAt: new Date(shop.now()).toISOString() }
    jobs.put(job.id, job)
    return describeJob(job)
  }

  return {
    'GET /api/import/menu': [['owner'], overview],
    'POST /api/import/menu': [['owner'], createJob],
    'GET /api/import/menu/:id': [['owner'], (call) => describeJob(requireJob(call))],
    'POST /api/import/menu/:id/pages': [['owner'], (call) => describeJob(addPages(requireJob(call), call))],
    'POST /api/import/menu/:id/submit': [['owner'], (call) => describeJob(submitJob(requireJob(call)))],
    'POST /api/import/menu/:id/applied': [['owner'], markApplied],
  }
}
