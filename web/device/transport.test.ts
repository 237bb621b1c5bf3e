/*
 * Checks how the transport sorts server answers into results, refusals and offline failures, and
 * how storage behaves behind the Android bridge. The tests feed it fake fetch functions or a
 * simulated Android app. The main distinction is the error's status: a refusal by the shop server
 * keeps it, while a timeout, a proxy page or a cut-off body leaves it undefined. The sync engine
 * relies on this, because it reports the server as unreachable when a request fails without a
 * status.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createAndroid } from '../../dev/android/bridge.ts'
import { t } from '../i18n.ts'
import { createBridge } from './hardware/bridge.ts'
import { createStorage } from './store/storage.ts'
import { createTransport, REQUEST_TIMEOUT_MS, type ServerError } from './transport.ts'

// Fake timers would otherwise leak into later tests, also when the test that set them fails.
afterEach(() => vi.useRealTimers())

/**
 * Turns a rejection into a value, so that message, status and code can be compared together. A
 * request that succeeds gives null, which no toMatchObject check accepts.
 */
const failure = (work: Promise<unknown>) =>
  work.then(
    () => null,
    (error: ServerError) => error,
  )

test('requests through the Android app carry the ETag and the report grant in their address', async () => {
  const asked: string[] = []
  const events = new EventTarget()
  const app = createAndroid({
    events,
    fetch: async (url) => {
      asked.push(String(url))
      // Only addresses with "commands" are refused, so one fake server covers both outcomes.
      const refused = String(url).includes('commands')
      return new Response(refused ? '{"error":"No","code":"NO"}' : '{"notModified":true}', {
        status: refused ? 409 : 200,
      })
    },
  })
  const bridge = createBridge(app)
  const { request, setReportGrant } = createTransport({ bridge, events })
  // The space shows that the grant is encoded: "a b" arrives as "a%20b".
  setReportGrant(() => 'a b')
  expect(await request('GET', '/api/bootstrap', undefined, '', { ifNoneMatch: 't/1' })).toEqual({ notModified: true })
  await request('GET', '/api/reports?from=1')
  // This path merely starts like the reports path, so it must not receive the grant.
  await request('GET', '/api/reports-old')
  expect(asked.map((url) => url.replace('http://shop', ''))).toEqual([
    '/api/bootstrap?since=t%2F1',
    '/api/reports?from=1&grant=a%20b',
    '/api/reports-old',
  ])
  expect(await failure(request('POST', '/api/commands', {}))).toMatchObject({ message: 'No', status: 409, code: 'NO' })
})

test('a request without an answer counts as offline, not as refused', async () => {
  vi.useFakeTimers()
  // Never answers by itself. It settles only when the transport aborts its signal, and rejects
  // with the abort reason.
  const stuck: typeof fetch = (_url, init) =>
    new Promise((_resolve, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason)))
  // The rejection handler is attached before the clock moves, so the timeout can't surface as an
  // unhandled rejection.
  const waiting = failure(createTransport({ fetch: stuck }).request('GET', '/api/bootstrap'))
  await vi.advanceTimersByTimeAsync(REQUEST_TIMEOUT_MS)
  expect(await waiting).toMatchObject({ code: 'NETWORK_TIMEOUT' })
  expect((await waiting)?.status).toBeUndefined()

  const events = new EventTarget()
  const offline = createTransport({ bridge: createBridge(createAndroid({ events })), events })
  expect((await failure(offline.request('GET', '/api/bootstrap')))?.status).toBeUndefined()
})

test('answers of proxies and login pages, and incomplete ones, count as offline', async () => {
  const page = '<!DOCTYPE html><title>Welcome</title>'
  // The headers arrive with status 200, but reading the body fails.
  const broken = new ReadableStream({ pull: (body) => body.error(new TypeError('Connection lost')) })
  // A response body can be read only once, so each answer gets a transport of its own.
  const answers = [
    new Response(page),
    new Response(''),
    ...[403, 404, 502].map((status) => new Response(page, { status })),
    new Response('Bad Gateway', { status: 502 }),
    Response.json({ message: 'no healthy upstream' }, { status: 503 }),
    new Response(broken),
  ]
  const events = new EventTarget()
  const app = createAndroid({ events, fetch: async () => new Response(page) })
  const transports = [
    ...answers.map((answer) => createTransport({ fetch: async () => answer })),
    createTransport({ bridge: createBridge(app), events }),
  ]
  for (const { request } of transports) {
    const error = await failure(request('POST', '/api/staff/grant', {}))
    // Comparing the message too makes an unexpected success fail here, since its status would also
    // be undefined.
    expect([error?.message, error?.status]).toEqual([t('storage.timeout'), undefined])
  }
  // JSON that breaks off in the middle counts as offline despite its status 200.
  const half = createTransport({ fetch: async () => new Response('{"token":"device.') })
  expect((await failure(half.request('POST', '/api/devices/enroll', {})))?.message).toBe(t('storage.timeout'))
  // The same 404 page lost its status for the POST above, but this GET keeps it.
  const older = createTransport({ fetch: async () => new Response(page, { status: 404 }) })
  expect(await failure(older.request('GET', '/api/notices'))).toMatchObject({ status: 404 })
  // A status of 500 is still the server's own answer if the JSON body has an error and a code,
  // unlike the 503 above, which has only a message.
  const full = createTransport({
    fetch: async () => Response.json({ error: 'Full', code: 'DISK_FULL' }, { status: 500 }),
  })
  expect(await failure(full.request('POST', '/api/commands', {}))).toMatchObject({ status: 500, code: 'DISK_FULL' })
})

test('an empty answer is accepted only for a sign-in, a removed display and a closed month', async () => {
  const { request } = createTransport({ fetch: async () => new Response('') })
  await request('POST', '/api/session', {})
  await request('DELETE', '/api/display/phone-1')
  await request('POST', '/api/p/l10n_id/periods/close', {})
  expect((await failure(request('POST', '/api/display/publish', {})))?.message).toBe(t('storage.timeout'))
})

test('ORIGIN_DENIED doesn’t count as a refusal, and its text names the SHOP_URL to set', async () => {
  // Builds a new response per call, as a used body can't be read again.
  const answer = () => Response.json({ error: 'Elsewhere only', code: 'ORIGIN_DENIED' }, { status: 403 })
  const { request, unknownAddress } = createTransport({ fetch: async () => answer() })
  const error = await failure(request('POST', '/api/staff/grant', {}, 'https://kasir.example.id'))
  expect(error?.status).toBeUndefined()
  expect(error?.message).toContain('SHOP_URL=https://kasir.example.id')
  expect(unknownAddress()).toBe('https://kasir.example.id')
})

test('the Android app stores the workspace, and a refused read or write is an error', async () => {
  const app = createAndroid({ events: new EventTarget() })
  const storage = createStorage({ bridge: createBridge(app) })
  const workspace = { version: 1, state: {}, outbox: [], deviceId: 'android-1' } as never
  // An empty device gives null, which is why a failed load below has to reject instead.
  expect([await storage.load(), await storage.stamp()]).toEqual([null, undefined])
  await storage.update(undefined, () => workspace)
  expect(await storage.load()).toEqual(workspace)
  app.refusals.set('save', { code: 'FULL', error: 'The disk is full' })
  await expect(storage.save(null)).rejects.toThrow('The disk is full')
  // If the device seemed empty, the next sign-in would overwrite its data.
  app.refusals.set('load', { code: 'DAMAGED', error: 'The file is damaged' })
  await expect(storage.load()).rejects.toThrow('The file is damaged')
})
