/*
 * Runs the offline worker without a browser, on in-memory caches, locks and a network whose
 * answers each test sets. `worker` installs a release, and its `ask` sends a request and waits for
 * the work that the answer leaves behind. Passing the same caches to another `worker` call
 * installs a further release on the same device. Program files read `stored` and their address,
 * whereas the network says `fresh` by default, so the text tells where an answer came from.
 */
import { expect, test } from 'vitest'
import { createOfflineWorker, MEDIA_CACHE } from './offline-worker.ts'

const ROOT = 'http://shop/'
const PHOTO = `${ROOT}api/media/${'a'.repeat(64)}`
const photo = (bytes: string) => new Response(bytes, { headers: { 'content-type': 'image/png' } })
/**
 * The server's own kind of error, in JSON. `page` below is what a proxy or a Wi-Fi login sends
 * instead.
 */
const refusal = (status: number) => Response.json({ error: `refused: ${status}` }, { status })
const page = (status = 200) =>
  new Response('<!doctype html>Wi-Fi', { status, headers: { 'content-type': 'text/html' } })

/** An in-memory `CacheStorage` with the methods that the worker uses. */
function cacheStorage() {
  const stores = new Map<string, Map<string, Response>>()
  const urlOf = (key: RequestInfo | URL) => (key instanceof Request ? key.url : String(key))
  // Creates a missing store, as browsers do. Reopening keeps its place, so `keys` lists the stores
  // in the order of their creation.
  const open = (name: string) => {
    const rows = stores.get(name) ?? new Map<string, Response>()
    stores.set(name, rows)
    return {
      // A body can be read only once, so a copy is handed out and the stored response stays
      // readable.
      match: async (key: RequestInfo) => rows.get(urlOf(key))?.clone(),
      put: async (key: RequestInfo, response: Response) => void rows.set(urlOf(key), response),
      delete: async (key: RequestInfo) => rows.delete(urlOf(key)),
      // Stores a text made from the address without asking the network, so an installation
      // succeeds whatever `network.answer` is.
      addAll: async (keys: Request[]) =>
        keys.forEach((key) => void rows.set(key.url, new Response(`stored ${key.url}`))),
    }
  }
  const match = async (key: RequestInfo) =>
    [...stores.values()]
      .map((rows) => rows.get(urlOf(key)))
      .find(Boolean)
      ?.clone()
  const caches = { open: async (name: string) => open(name), match, keys: async () => [...stores.keys()] }
  return { ...caches, delete: async (name: string) => stores.delete(name) } as unknown as CacheStorage
}

/**
 * `running` is read anew at each query, so a test can close a window by removing its lock from the
 * array.
 */
async function worker(version = 'one', caches = cacheStorage(), running: LockInfo[] = []) {
  const network: { answer: (url: string) => Promise<Response> | Response } = { answer: () => new Response('fresh') }
  // The last file exists in this release only, which lets a test tell whose files are still
  // stored.
  const release = { version, files: ['', 'assets/app.js', `assets/${version}.js`] }
  const locks = { query: async () => ({ held: running }) }
  const fetch = async (request: Request | string) => network.answer(typeof request === 'string' ? request : request.url)
  const made = createOfflineWorker({ root: new URL(ROOT), release, caches, locks, fetch })
  await made.install()
  const ask = async (path: string, mode: RequestMode = 'cors') => {
    const request = new Request(new URL(path, ROOT))
    // The `Request` constructor refuses the mode `navigate`, so the property is replaced.
    Object.defineProperty(request, 'mode', { value: mode })
    const work: Promise<unknown>[] = []
    const answer = await made.answer(request, (more) => work.push(more))
    // Without this wait, a test could look at the caches before the worker has finished storing or
    // deleting.
    await Promise.all(work)
    return answer?.text()
  }
  const offline = () => {
    network.answer = () => Promise.reject(new TypeError('Failed to fetch'))
  }
  return { ...made, caches, network, ask, offline }
}

test('the offline worker serves the page and its files without a network, but no API answers', async () => {
  const { ask, offline } = await worker()
  offline()
  for (const path of ['/', '/?mode=kitchen', '/index.html', '/some-page']) {
    expect(await ask(path, 'navigate')).toBe(`stored ${ROOT}`)
  }
  expect(await ask('/assets/app.js?v=2')).toBe(`stored ${ROOT}assets/app.js`)
  // Undefined means that the worker leaves the request to the browser. The name in capitals isn't
  // taken for a photo, unlike the lower-case one in `PHOTO`.
  for (const path of ['/api/bootstrap', `/api/media/${'A'.repeat(64)}`, 'http://elsewhere/assets/app.js']) {
    expect(await ask(path)).toBeUndefined()
  }
})

test('a till with a damaged cache opens from the server, and offline after its cache was restored', async () => {
  const { ask, caches, offline, restoreProgram } = await worker()
  const { open, delete: remove } = caches
  // Opening fails until a store is deleted, so `restoreProgram` can succeed only if it deletes the
  // damaged one before it stores the files again.
  caches.open = () => Promise.reject(new Error('Unexpected internal error'))
  caches.delete = (name) => {
    caches.open = open
    return remove(name)
  }
  expect(await ask('/', 'navigate')).toBe('fresh')
  expect(await restoreProgram()).toBe(true)
  offline()
  expect(await ask('/', 'navigate')).toBe(`stored ${ROOT}`)
})

test('the offline worker stores no page that a proxy or a Wi-Fi login sent in the shop’s place', async () => {
  const { ask, network, caches } = await worker()
  // An error page or an empty answer is no use to a cashier, so the stored page is shown instead.
  for (const nobody of [() => page(502), () => page(404), () => new Response('')]) {
    network.answer = nobody
    expect(await ask('/some-page', 'navigate')).toBe(`stored ${ROOT}`)
  }
  // With status 200, the page is shown, as a Wi-Fi login needs it, but it isn't stored.
  network.answer = () => page()
  expect(await ask('/some-page', 'navigate')).toContain('Wi-Fi')
  expect(await caches.match(`${ROOT}some-page`)).toBeUndefined()

  // From here on, each file of a release arrives as an HTML page. The installation must fail and
  // leave none of them behind.
  const asked = caches.open
  caches.open = async (name) => {
    const cache = await asked(name)
    const addAll = async (files: Request[]) => void (await Promise.all(files.map((file) => cache.put(file, page()))))
    return Object.assign(cache, { addAll })
  }
  await expect(worker('two', caches)).rejects.toThrow('did not give')
  expect(await caches.match(`${ROOT}assets/two.js`)).toBeUndefined()
})

test('the offline worker leaves links with a secret to the browser', async () => {
  const { ask } = await worker()
  expect(await ask('/console/reset?t=secret', 'navigate')).toBeUndefined()
})

test('the offline worker keeps the previous release, and older ones while a window runs them', async () => {
  const running = [{ name: `${ROOT}assets/one.js` }, { name: 'another lock' }]
  const { caches } = await worker('one')
  await caches.open(MEDIA_CACHE)
  const before = await worker('two', caches, running)
  const { ask, offline } = await worker('three', caches, running)
  const kept = async () => (await caches.keys()).map((name) => name.replace('tobrena-pos-', ''))
  // The previous release still answers while the newest is being installed.
  await before.ask('/', 'navigate')
  // `shell-one` stays because a window holds its lock, and `shell-three` because release two
  // mustn't clear away a newer one.
  expect(await kept()).toEqual(['shell-one', 'media', 'shell-two', 'shell-three'])

  offline()
  await ask('/', 'navigate')
  expect(await kept()).toEqual(['shell-one', 'media', 'shell-two', 'shell-three'])
  expect(await ask('/assets/one.js')).toBe(`stored ${ROOT}assets/one.js`)

  // Once the last window of release one is closed, the next navigation removes its store.
  // `shell-two` stays as the previous release, though no lock names it.
  running.shift()
  await ask('/', 'navigate')
  expect(await kept()).toEqual(['media', 'shell-two', 'shell-three'])
  expect(await ask('/assets/two.js')).toBe(`stored ${ROOT}assets/two.js`)
})

test('a photo stays available offline until the server deletes it or somebody signs out', async () => {
  const { ask, network, offline, clearMedia, caches } = await worker()
  const stored = async () => (await caches.match(PHOTO)) !== undefined
  network.answer = () => photo('ours')
  await ask(PHOTO)
  network.answer = () => refusal(500)
  expect([await ask(PHOTO), await stored()]).toEqual(['{"error":"refused: 500"}', true])
  // None of these is an answer of the shop server, so even a 404 leaves the photo in place and the
  // stored copy is shown.
  for (const nobody of [() => page(), () => page(403), () => page(404), () => new Response('', { status: 502 })]) {
    network.answer = nobody
    expect([await ask(PHOTO), await stored()]).toEqual(['ours', true])
  }
  // The same status in the server's JSON does mean that the photo is gone.
  network.answer = () => refusal(404)
  expect([await ask(PHOTO), await stored()]).toEqual(['{"error":"refused: 404"}', false])

  // The photo arrives after another business has signed in.
  network.answer = async () => {
    await clearMedia()
    return photo('theirs')
  }
  // Whoever asked still gets the photo, but it isn't stored, since the media were cleared while
  // the request was under way.
  expect([await ask(PHOTO), await stored()]).toEqual(['theirs', false])
  network.answer = () => photo('ours')
  await ask(PHOTO)
  offline()
  expect(await ask(PHOTO)).toBe('ours')
})

test('a photo is shown though the disk is too full to store it', async () => {
  const { ask, caches } = await worker()
  // `ask` also waits for the storing, so the test would fail if the worker let this error through.
  Object.assign(caches, { open: async () => ({ put: async () => Promise.reject(new Error('QuotaExceededError')) }) })
  expect(await ask(PHOTO)).toBe('fresh')
})
