import { asksDisplay, DISPLAY_PAGE, shortCut } from '../../../shared/wire/short-cuts.ts'
import { isOwnResponse } from '../own-answer.ts'

/** Keeps the application and its photos at hand, so that a till starts at once and without a network. */

const SHELL_CACHES = 'tobrena-pos-shell-'
export const MEDIA_CACHE = 'tobrena-pos-media'
const MEDIA_PATH = /\/api\/media\/[0-9a-f]{64}$/
/** The server's word that a photo is not, or no longer, the caller's to see. */
const GONE = [401, 403, 404]
/** Whoever sells waits no longer for what this device has too. */
const PATIENCE_MS = 1_000

/** What a release consists of; its version changes with any of its files. */
export interface ClientRelease {
  version: string
  /** Paths under the application's folder; the page itself is the empty one. */
  files: readonly string[]
}

interface WorkerDeps {
  root: URL
  release: ClientRelease
  caches: CacheStorage
  /** Each open window holds a lock with the address of the program that it runs. */
  locks: Pick<LockManager, 'query'>
  fetch(request: Request | string): Promise<Response>
}

export function createOfflineWorker({ root, release, caches, locks, fetch }: WorkerDeps) {
  const shellCache = `${SHELL_CACHES}${release.version}`
  const page = root.href
  const shell = new Set(release.files.map((file) => new URL(file, root).pathname))
  const pages = new Set([root.pathname, new URL('index.html', root).pathname])
  const modules = new URL('assets/', root).pathname
  const accountPages = new URL('console/', root).pathname
  let mediaEpoch = 0

  /** A hotel answers each address with its own sign-in page, which must not open in the till's place for weeks. */
  async function isOfProgram(response: Response, address: string): Promise<boolean> {
    if (!response.headers.get('content-type')?.startsWith('text/html')) return true
    return /(\/|\.html)$/.test(address) && (await response.clone().text()).includes('assets/')
  }

  /** All or nothing: when one file is missing, the release before keeps serving. */
  async function install(): Promise<void> {
    const cache = await caches.open(shellCache)
    const files = release.files.map((file) => new Request(new URL(file, root), { cache: 'reload' }))
    await cache.addAll(files)
    for (const file of files) {
      const response = await cache.match(file)
      if (response && (await isOfProgram(response, file.url))) continue
      await Promise.all(files.map((one) => cache.delete(one)))
      throw new Error(`The shop did not give ${file.url}`)
    }
  }

  /** A browser short of room drops files, and this worker stays: whether all of them are here again. */
  async function keepProgram(): Promise<boolean> {
    const cache = await caches.open(shellCache)
    const found = await Promise.all(release.files.map((file) => cache.match(new URL(file, root).href)))
    if (found.every(Boolean)) return true
    return install().then(
      () => true,
      () => false,
    )
  }

  /**
   * A till that stays open opens pages of its own release, however many came since: that one is kept until it leaves. The release
   * before this one always stays, since a page that is still loading holds no lock yet.
   */
  async function dropOldReleases(): Promise<void> {
    const names = await caches.keys()
    // In the order they came: behind this one may stand a release that is just being installed.
    const older = names.slice(0, names.indexOf(shellCache)).filter((name) => name.startsWith(SHELL_CACHES))
    const { held = [] } = await locks.query()
    for (const name of older.slice(0, -1)) {
      const cache = await caches.open(name)
      const running = await Promise.all(held.map((lock) => cache.match(String(lock.name))))
      if (!running.some(Boolean)) await caches.delete(name)
    }
  }

  /** A full disk keeps nobody from the answer itself. */
  const store = (cache: Cache, key: RequestInfo, response: Response): Promise<void> =>
    cache.put(key, response.clone()).catch(() => undefined)

  /** Files of a release never change, so a slow network never delays the start. */
  async function fromShell(request: Request, key: string): Promise<Response> {
    const cache = await caches.open(shellCache)
    const stored = await cache.match(key)
    if (stored) return stored
    const response = await fetch(request)
    const isWhole = response.ok && response.type === 'basic' && !response.redirected
    if (isWhole && (await isOfProgram(response, key))) await store(cache, key, response)
    return response
  }

  /** The server holds the files of the newest release only. */
  const fromOldRelease = async (request: Request): Promise<Response> =>
    (await caches.match(request.url)) ?? (await fetch(request))

  const later = (response: Response): Promise<Response> =>
    new Promise((resolve) => setTimeout(() => resolve(response), PATIENCE_MS))

  /** A page that breaks off, or isn't there, is none. */
  async function pageAt(request: Request): Promise<Response> {
    const response = await fetch(request)
    const text = await response.clone().text()
    if (response.type === 'opaqueredirect' || (response.ok && text)) return response
    throw new Error(`No page: HTTP ${response.status}`)
  }

  /** The program opens at any address. What else stands there is kept nowhere: it may be a hotel's sign-in. */
  async function otherPage(request: Request): Promise<Response> {
    const { pathname, search } = new URL(request.url)
    const target = shortCut(pathname, search)
    if (target) return Response.redirect(new URL(target, root))
    const kept = await (await caches.open(shellCache)).match(page)
    if (!kept) return fetch(request)
    return Promise.race([pageAt(request), later(kept)]).catch(() => kept)
  }

  async function photo(request: Request): Promise<Response> {
    const epoch = mediaEpoch
    const found = await caches.match(request.url, { cacheName: MEDIA_CACHE })
    // A clearing meanwhile means another party: the photo of the one before must not come back.
    const kept = () => (epoch === mediaEpoch ? found : undefined)
    // It is named by its bytes, so that a newer one can't be better.
    const asked = found ? new Request(request, { signal: AbortSignal.timeout(PATIENCE_MS) }) : request
    let response: Response
    try {
      response = await fetch(asked)
      if (!(await isOwnResponse(response, request.url))) return kept() ?? response
    } catch {
      return kept() ?? Response.error()
    }
    const cache = response.ok || GONE.includes(response.status) ? await caches.open(MEDIA_CACHE) : null
    if (cache && response.ok && epoch === mediaEpoch) await store(cache, request.url, response)
    if (GONE.includes(response.status)) await cache?.delete(request.url)
    return response
  }

  /** The answer to a request, or null when it goes to the network as if there were no worker. */
  function answer(request: Request, keepAlive: (work: Promise<unknown>) => void): Promise<Response> | null {
    const url = new URL(request.url)
    const { pathname } = url
    const navigation = request.mode === 'navigate'
    const own = request.method === 'GET' && url.origin === root.origin
    if (own && MEDIA_PATH.test(pathname)) return photo(request)
    if (!own || pathname.includes('/api/')) return null
    // The addresses in mails hold a secret, and what passes here is stored.
    if (pathname.startsWith(accountPages) && pathname !== accountPages) return null
    if (navigation && pages.has(pathname)) {
      keepAlive(dropOldReleases())
      return fromShell(request, asksDisplay(url.search) ? new URL(DISPLAY_PAGE, root).href : page)
    }
    if (!navigation && shell.has(pathname)) return fromShell(request, new URL(pathname, root).href)
    if (!navigation && pathname.startsWith(modules)) return fromOldRelease(request)
    return navigation ? otherPage(request) : null
  }

  async function clearMedia(): Promise<void> {
    mediaEpoch += 1
    await caches.delete(MEDIA_CACHE)
  }

  return { install, keepProgram, answer, clearMedia }
}
