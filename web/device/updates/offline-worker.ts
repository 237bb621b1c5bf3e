import { DISPLAY_PAGE, isDisplayQuery, resolveShortCut } from '../../../shared/wire/short-cuts.ts'
import { isShopResponse } from '../shop-answer.ts'

/** Caches the application and its photos, so that a till starts fast and offline. */

const SHELL_CACHES = 'tobrena-pos-shell-'
export const MEDIA_CACHE = 'tobrena-pos-media'
const MEDIA_PATH = /\/api\/media\/[0-9a-f]{64}$/
/** The photo doesn't exist, or the device may not see it any more. */
const DENIED_STATUSES = [401, 403, 404]
/** After this, the cached copy is used. */
const NETWORK_WAIT_MS = 1_000

/** The version changes with any of the files. */
export interface ClientRelease {
  version: string
  /** Paths relative to the application's folder. The empty one is the page. */
  files: readonly string[]
}

interface WorkerDeps {
  root: URL
  release: ClientRelease
  caches: CacheStorage
  /** Each open window holds a lock with the address of its main module. */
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

  /** A hotel's network may answer with its sign-in page, which must not be cached as the till. */
  async function isProgramFile(response: Response, address: string): Promise<boolean> {
    if (!response.headers.get('content-type')?.startsWith('text/html')) return true
    return /(\/|\.html)$/.test(address) && (await response.clone().text()).includes('assets/')
  }

  /** Replaces a cache that a full disk or a power cut has damaged: it stays unreadable, also when there is room again. */
  async function openShellCache(): Promise<Cache> {
    try {
      const cache = await caches.open(shellCache)
      await cache.match(page)
      return cache
    } catch {
      // Throws without the shop, which alone has the files.
      await fetch(page)
      await caches.delete(shellCache)
      return caches.open(shellCache)
    }
  }

  /** Throws if a file is missing, so that the previous release stays active. */
  async function install(): Promise<void> {
    const cache = await openShellCache()
    const files = release.files.map((file) => new Request(new URL(file, root), { cache: 'reload' }))
    await cache.addAll(files)
    for (const file of files) {
      const response = await cache.match(file)
      if (response && (await isProgramFile(response, file.url))) continue
      await Promise.all(files.map((entry) => cache.delete(entry)))
      throw new Error(`The shop did not give ${file.url}`)
    }
  }

  /** Restores files that the browser deleted to free space. Returns whether all are present. */
  async function restoreProgram(): Promise<boolean> {
    const cache = await openShellCache()
    const responses = await Promise.all(release.files.map((file) => cache.match(new URL(file, root).href)))
    if (responses.every(Boolean)) return true
    return install().then(
      () => true,
      () => false,
    )
  }

  /**
   * Keeps old releases that are still open in a window, and always the one before this: a page that is still loading
   * holds no lock yet.
   */
  async function dropOldReleases(): Promise<void> {
    const names = await caches.keys()
    // Caches are listed by age. A later one may be a release that is being installed.
    const older = names.slice(0, names.indexOf(shellCache)).filter((name) => name.startsWith(SHELL_CACHES))
    const { held = [] } = await locks.query()
    for (const name of older.slice(0, -1)) {
      const cache = await caches.open(name)
      const running = await Promise.all(held.map((lock) => cache.match(String(lock.name))))
      if (!running.some(Boolean)) await caches.delete(name)
    }
  }

  /** A full disk is no reason to fail the request. */
  const store = (cache: Cache, key: RequestInfo, response: Response): Promise<void> =>
    cache.put(key, response.clone()).catch(() => undefined)

  /** Cache first, since files of a release never change. */
  async function fromShell(request: Request, key: string): Promise<Response> {
    // If the cache is damaged, the page still opens from the shop.
    const cache = await caches.open(shellCache).catch(() => null)
    const stored = await cache?.match(key).catch(() => undefined)
    if (stored) return stored
    const response = await fetch(request)
    const isWhole = response.ok && response.type === 'basic' && !response.redirected
    if (cache && isWhole && (await isProgramFile(response, key))) await store(cache, key, response)
    return response
  }

  /** The server only has the files of the newest release. */
  const fromOldRelease = async (request: Request): Promise<Response> =>
    (await caches.match(request.url)) ?? (await fetch(request))

  /** Resolves with the cached response once the network has had its time. */
  const afterWait = (response: Response): Promise<Response> =>
    new Promise((resolve) => setTimeout(() => resolve(response), NETWORK_WAIT_MS))

  /** Throws if the page is missing or cut off. */
  async function fetchPage(request: Request): Promise<Response> {
    const response = await fetch(request)
    const text = await response.clone().text()
    if (response.type === 'opaqueredirect' || (response.ok && text)) return response
    throw new Error(`No page: HTTP ${response.status}`)
  }

  /**
   * Any address opens the program, unless the server has another page there. Such pages aren't cached, since they may
   * be a hotel's sign-in.
   */
  async function otherPage(request: Request): Promise<Response> {
    const { pathname, search } = new URL(request.url)
    const target = resolveShortCut(pathname, search)
    if (target) return Response.redirect(new URL(target, root))
    const cached = await (await caches.open(shellCache)).match(page)
    if (!cached) return fetch(request)
    return Promise.race([fetchPage(request), afterWait(cached)]).catch(() => cached)
  }

  /** Asks the server first, although photos never change: the device may not be allowed to see this one any more. */
  async function fetchPhoto(request: Request): Promise<Response> {
    const epoch = mediaEpoch
    const cached = await caches.match(request.url, { cacheName: MEDIA_CACHE })
    // If the cache was cleared meanwhile, another business may use this device, and must not see the photo.
    const cachedPhoto = () => (epoch === mediaEpoch ? cached : undefined)
    // A photo never changes, so with a cached copy the request may be cut short.
    const limitedRequest = cached ? new Request(request, { signal: AbortSignal.timeout(NETWORK_WAIT_MS) }) : request
    let response: Response
    try {
      response = await fetch(limitedRequest)
      if (!(await isShopResponse(response, request.url))) return cachedPhoto() ?? response
    } catch {
      return cachedPhoto() ?? Response.error()
    }
    const cache = response.ok || DENIED_STATUSES.includes(response.status) ? await caches.open(MEDIA_CACHE) : null
    if (cache && response.ok && epoch === mediaEpoch) await store(cache, request.url, response)
    if (DENIED_STATUSES.includes(response.status)) await cache?.delete(request.url)
    return response
  }

  /** Returns null if the browser should handle the request itself. */
  function answer(request: Request, keepAlive: (work: Promise<unknown>) => void): Promise<Response> | null {
    const url = new URL(request.url)
    const { pathname } = url
    const isNavigation = request.mode === 'navigate'
    const isOwn = request.method === 'GET' && url.origin === root.origin
    if (isOwn && MEDIA_PATH.test(pathname)) return fetchPhoto(request)
    if (!isOwn || pathname.includes('/api/')) return null
    // Links in mails contain secrets, which must not be cached.
    if (pathname.startsWith(accountPages) && pathname !== accountPages) return null
    if (isNavigation && pages.has(pathname)) {
      keepAlive(dropOldReleases())
      return fromShell(request, isDisplayQuery(url.search) ? new URL(DISPLAY_PAGE, root).href : page)
    }
    if (!isNavigation && shell.has(pathname)) return fromShell(request, new URL(pathname, root).href)
    if (!isNavigation && pathname.startsWith(modules)) return fromOldRelease(request)
    return isNavigation ? otherPage(request) : null
  }

  async function clearMedia(): Promise<void> {
    mediaEpoch += 1
    await caches.delete(MEDIA_CACHE)
  }

  return { install, restoreProgram, answer, clearMedia }
}
