import { expect, test } from 'vitest'
import { createOfflineWorker, MEDIA_CACHE } from './offline-worker.ts'

const ROOT = 'http://shop/'
const PHOTO = `${ROOT}api/media/${'a'.repeat(64)}`

/** The part of the browser's cache that the worker uses. */
function cacheStorage() {
  const stores = new Map<string, Map<string, Response>>()
  const urlOf = (key: RequestInfo | URL) => (key instanceof Request ? key.url : String(key))
  const open = (name: string) => {
    const rows = stores.get(name) ?? new Map<string, Response>()
    stores.set(name, rows)
    return {
      match: async (key: RequestInfo) => rows.get(urlOf(key))?.clone(),
      put: async (key: RequestInfo, response: Response) => void rows.set(urlOf(key), response),
      delete: async (key: RequestInfo) => rows.delete(urlOf(key)),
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

async function worker(version = 'one', caches = cacheStorage(), held: LockInfo[] = []) {
  const network: { answer: (url: string) => Promise<Response> | Response } = { answer: () => new Response('fresh') }
  const release = { version, files: ['', 'assets/app.js', `assets/${version}.js`] }
  const locks = { query: async () => ({ held }) }
  const fetch = async (request: Request | string) => network.answer(typeof request === 'string' ? request : request.url)
  const made = createOfflineWorker({ root: new URL(ROOT), release, caches, locks, fetch })
  await made.install()
  const ask = async (path: string, mode: RequestMode = 'cors') => {
    const request = new Request(new URL(path, ROOT))
    Object.defineProperty(request, 'mode', { value: mode })
    const work: Promise<unknown>[] = []
    const answer = await made.answer(request, (more) => work.push(more))
    await Promise.all(work)
    return answer?.text()
  }
  const offline = () => {
    network.answer = () => Promise.reject(new TypeError('Failed to fetch'))
  }
  return { ...made, caches, network, ask, offline }
}

test('without a network the page and its files come from the release, and calls never do', async () => {
  const { ask, offline } = await worker()
  offline()
  for (const path of ['/', '/?mode=kitchen', '/index.html', '/some-page']) {
    expect(await ask(path, 'navigate')).toBe(`stored ${ROOT}`)
  }
  expect(await ask('/assets/app.js?v=2')).toBe(`stored ${ROOT}assets/app.js`)
  for (const path of ['/api/bootstrap', `/api/media/${'A'.repeat(64)}`, 'http://elsewhere/assets/app.js']) {
    expect(await ask(path)).toBeUndefined()
  }
})

test('the secret in a mail’s link is stored nowhere', async () => {
  const { ask } = await worker()
  expect(await ask('/console/reset?t=secret', 'navigate')).toBeUndefined()
})

test('a window opens the pages of its own release until it leaves, whatever came since', async () => {
  const held = [{ name: `${ROOT}assets/one.js` }, { name: 'another lock' }]
  const { caches } = await worker('one')
  await caches.open(MEDIA_CACHE)
  const before = await worker('two', caches, held)
  const { ask, offline } = await worker('three', caches, held)
  const kept = async () => (await caches.keys()).map((name) => name.replace('tobrena-pos-', ''))
  // The one before still answers while the newest is being installed.
  await before.ask('/', 'navigate')
  expect(await kept()).toEqual(['shell-one', 'media', 'shell-two', 'shell-three'])

  offline()
  await ask('/', 'navigate')
  expect(await kept()).toEqual(['shell-one', 'media', 'shell-three'])
  expect(await ask('/assets/one.js')).toBe(`stored ${ROOT}assets/one.js`)

  held.shift()
  await ask('/', 'navigate')
  expect(await kept()).toEqual(['media', 'shell-three'])
})

test('a photo stays visible offline until the server or a sign-out takes it away', async () => {
  const { ask, network, offline, clearMedia, caches } = await worker()
  const stored = async () => (await caches.match(PHOTO)) !== undefined
  await ask(PHOTO)
  network.answer = () => new Response('broken', { status: 500 })
  expect([await ask(PHOTO), await stored()]).toEqual(['broken', true])
  network.answer = () => new Response('gone', { status: 404 })
  expect([await ask(PHOTO), await stored()]).toEqual(['gone', false])

  // Read for one party, arriving after another has signed in.
  network.answer = async () => {
    await clearMedia()
    return new Response('theirs')
  }
  expect([await ask(PHOTO), await stored()]).toEqual(['theirs', false])
  network.answer = () => new Response('ours')
  await ask(PHOTO)
  offline()
  expect(await ask(PHOTO)).toBe('ours')
})

test('a full disk keeps nobody from a photo', async () => {
  const { ask, caches } = await worker()
  Object.assign(caches, { open: async () => ({ put: async () => Promise.reject(new Error('QuotaExceededError')) }) })
  expect(await ask(PHOTO)).toBe('fresh')
})
