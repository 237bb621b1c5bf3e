/*
 * Runs the session, the till setup and the enrolment with real server access over a fake client.
 * `browser` joins them around one object that holds the envelope and the page, and lists the
 * requests. A test supplies the stored envelope and the server's answers, starts an action and
 * then checks what is stored and what was sent. Actions that ask first only open a sheet:
 * `confirm` runs the handler of the latest one, so the action must come before it.
 */
import { expect, test } from 'vitest'
import { command, shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import type { Envelope } from '../device/envelope.ts'
import { createMemoryStorage } from '../device/store/memory-storage.ts'
import { mergeStoredQueues, type NextEnvelope } from '../device/store/writes.ts'
import { openWindow } from '../device/sync/fake-window.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { pageWith } from '../ui/fake-page.ts'
import { demoShop } from './demo-shop.ts'
import { createEnrolment } from './enrolment.ts'
import { type AppBridge, createServerAccess } from './server-access.ts'
import { createSession } from './session.ts'
import { createTillSetup } from './till-setup.ts'

/**
 * For sheets that are confirmed without any input.
 */
const FORM = {} as HTMLFormElement
/**
 * A command that the server refused, neither exported nor kept. Tests spread it to add those
 * marks.
 */
const row = { id: 'r', code: 'X', message: '', status: 400, at: '', command: command('x') }
/**
 * Makes server access behave as in a browser: it signs in and out by request instead of
 * configuring an app.
 */
const NO_APP: AppBridge = { native: () => false, offers: () => false, bridgeCall: () => null, config: () => ({}) }

/** A browser whose calls to the server are listed, with an answer for each that gives one. */
function browser(
  envelope: Partial<Envelope> | null,
  answers: Record<string, unknown> = {},
  bridge: AppBridge = NO_APP,
) {
  // Shared by requests and, in some tests, other steps, so that their order can be compared.
  const calls: string[] = []
  let submit: SubmitHandler | null = null
  let ids = 0
  // Null stands for a device without a workspace. Otherwise the given fields replace the defaults
  // of a real workspace with empty queues.
  const stored = envelope && ({ version: 1, state: shop(), outbox: [], deviceId: 'old', ...envelope } as Envelope)
  const client = {
    envelope: stored,
    // A getter, because `persist` replaces the whole envelope. Reading it without a workspace
    // throws.
    get state() {
      return (client.envelope as Envelope).state
    },
    page: { basket: [], activeStore: 'main', currentGrant: {}, currentStaff: 'ana' },
    async request(method: string, path: string) {
      calls.push(`${method} ${path}`)
      // Answers are looked up by path alone, so an error for `/api/session` hits both signing in
      // and signing out. The lookup happens at each call, which lets a test change the answers
      // between attempts. A path without an answer gives an empty object.
      const answer = answers[path]
      if (answer instanceof Error) throw answer
      return answer ?? {}
    },
    // A function receives the current envelope and returns the next one. A plain envelope is
    // merged with the stored queues instead.
    async persist(next: NextEnvelope) {
      client.envelope =
        typeof next === 'function' ? next(client.envelope as Envelope) : mergeStoredQueues(next, client.envelope)
    },
    showModal: (_title: string, _body: unknown, handler: SubmitHandler) => {
      submit = handler
    },
    closeModal() {},
    async sync() {},
    render() {},
    toast() {},
    errorText: String,
    homeView: () => 'pos',
    // Counts up, so the number in an id shows how many were drawn before it.
    uid: () => `new-${++ids}`,
    now: () => '2026-03-02T04:00:00.000Z',
  }
  const asClient = client as unknown as Client
  const access = createServerAccess(asClient, bridge)
  const identity = {
    applyBoundStore() {},
    mayDisconnect: () => true,
    boundStore: () => null,
    openStores: () => [],
    chooseStore(id: string) {
      client.page.activeStore = id
    },
  }
  const account = { blocked: () => false, reset() {} }
  const loadShop = () => Promise.resolve({ demoShop })
  const session = createSession(asClient, {
    watchers: () => [],
    access,
    identity,
    account,
    loadShop,
    resetBasket() {},
  })
  // Listed with the requests to show that the page changes only after them.
  const leaveOffice = () => void calls.push('till page')
  const setup = createTillSetup(asClient, { watchers: () => [], access, identity, cancelApproval() {}, leaveOffice })
  const page = pageWith()
  // Enrolment gets the session's real `connect`, so its tests also cover the download and the
  // replaced workspace.
  const enrolment = createEnrolment(asClient, { page, bridge, access, identity, connect: session.connect, leaveOffice })
  // Does nothing if no sheet has been opened.
  return { client, calls, page, session, setup, enrolment, confirm: async (form = FORM) => submit?.(form) }
}

test('connecting to a server replaces the workspace, also if its answer is the state without other fields', async () => {
  const state = shop()
  // This answer is the state itself, while the second one below wraps it together with a principal
  // and a version.
  const bare = browser({ demo: true }, { '/api/bootstrap': state })
  await bare.session.connect({ token: 'key', deviceId: 'given' })
  expect(bare.calls).toEqual(['POST /api/session', 'GET /api/bootstrap'])
  expect(bare.client.envelope).toMatchObject({
    demo: false,
    deviceId: 'given',
    principal: { kind: 'owner' },
    outbox: [],
  })
  expect(bare.client.page).toMatchObject({ currentGrant: null, currentStaff: 'owner', view: 'pos' })

  const principal = { kind: 'staff', staffId: 'ana', deviceId: 'web-1' } as const
  const account = browser(null, { '/api/bootstrap': { state, principal, catalogVersion: 'v2' } })
  // Somebody who is already signed in needs no key, so no session is requested. The device id then
  // comes from the principal.
  await account.session.connect({ signedIn: principal })
  expect(account.calls).toEqual(['GET /api/bootstrap'])
  expect(account.client.envelope).toMatchObject({ deviceId: 'web-1', principal, catalogVersion: 'v2' })
  expect(account.client.page.currentStaff).toBe('ana')
})

test('the first sync after a sign-in sends the ETag of the downloaded state', async () => {
  const { client, session } = browser(null, { '/api/bootstrap': { state: shop(), etag: 't1' } })
  await session.connect({ token: 'key' })
  // Opens a window on what `connect` stored, so the ETag must have been saved in the envelope and
  // not just kept in memory.
  const till = await openWindow(createMemoryStorage(client.envelope))
  await till.sync(false)
  expect(till.asked).toMatchObject([{ path: '/api/bootstrap', options: { ifNoneMatch: 't1' } }])
})

// One state lacks all fields, the other has a list but null settings.
test.each([{}, { items: [], settings: null }])(
  'connecting is refused, and the workspace kept, if the server sends no valid state: %j',
  async (state) => {
    const { client, session } = browser({}, { '/api/bootstrap': { state } })
    const before = client.envelope
    await expect(session.connect({ token: 'key' })).rejects.toThrow('The server data is invalid.')
    // Compares identity: even an equal envelope written again would fail.
    expect(client.envelope).toBe(before)
  },
)

test('an enrolment that is retried after lost answers makes only one till', async () => {
  // Changed between the attempts: first the enrolment fails, then only the download, then neither.
  const answers: Record<string, unknown> = { '/api/devices/enroll': new Error('offline') }
  const { client, calls, enrolment, confirm } = browser(null, answers)
  enrolment.enrollWithCode()
  // The same form is confirmed three times, as when somebody presses the button again.
  const form = fakeForm({ code: 'ABCDE-23456', name: 'Bar' })
  await expect(confirm(form)).rejects.toThrow('offline')
  Object.assign(answers, { '/api/devices/enroll': { token: 'key' }, '/api/bootstrap': new Error('offline') })
  await expect(confirm(form)).rejects.toThrow('offline')
  answers['/api/bootstrap'] = { state: shop() }
  await confirm(form)
  // The first id drawn is the one that is stored; an id drawn anew for a later attempt would have
  // a higher number.
  expect(client.envelope).toMatchObject({ deviceId: 'new-1' })
  // Two requests for three attempts: once the key has arrived, the last attempt only repeats the
  // download.
  expect(calls.filter((call) => call.endsWith('enroll'))).toHaveLength(2)
})

test('a scanned barcode is left to the till unless the button for scanning a setup code is shown', () => {
  const { enrolment, page } = browser(null)
  const camera = new EventTarget()
  const scans: unknown[] = []
  // Listeners of one target run in the order they were added. Enrolment must come first to be able
  // to withhold a scan from the till's listener.
  camera.addEventListener('tobrena-barcode', enrolment.enrollScanned)
  camera.addEventListener('tobrena-barcode', ({ detail }: CustomEventInit) => scans.push(detail.text))
  const scan = (text: string) => camera.dispatchEvent(new CustomEvent('tobrena-barcode', { detail: { text } }))
  page.body.innerHTML = '<button data-action="enroll-scan"></button>'
  scan('ABCDE-23456')
  page.body.innerHTML = ''
  scan('8991234567890')
  // The setup code is missing here because enrolment took it while the button was on the page.
  expect(scans).toEqual(['8991234567890'])
})

test('the app returns to its own server if connecting to another one fails', async () => {
  const settings = { apiUrl: 'http://shop' }
  // Acts as the app's store: merges the new settings and returns them without an error, which
  // `configure` accepts.
  const bridgeCall = (_name: string, text = '') => Object.assign(settings, JSON.parse(text))
  const app = { ...NO_APP, native: () => true, bridgeCall, config: () => settings }
  const { session } = browser({}, { '/api/bootstrap': new Error('offline') }, app)
  await expect(session.connect({ apiUrl: 'http://other', token: 'key' })).rejects.toThrow('offline')
  // Signing in had already switched the app to the other address before the download failed, so
  // the old one must be written back.
  expect(settings.apiUrl).toBe('http://shop')
})

// Once with the app's own server and once with another: in the first case only the key could be
// lost, in the second the address too.
test.each(['http://shop', 'http://other'])(
  'the app keeps its access key if the server at %s refuses a new one',
  async (apiUrl) => {
    const settings = { apiUrl: 'http://shop', token: 'good' }
    const bridgeCall = (_name: string, text = '') => Object.assign(settings, JSON.parse(text))
    const app = { ...NO_APP, native: () => true, bridgeCall, config: () => settings }
    const { enrolment, confirm } = browser({}, { '/api/session': new Error('Wrong access key.') }, app)
    enrolment.reconnect()
    await expect(confirm(fakeForm({ apiUrl, token: 'god' }))).rejects.toThrow('Wrong access key.')
    // Checks both settings together, so neither the mistyped key nor the other address may remain.
    expect(settings).toEqual({ apiUrl: 'http://shop', token: 'good' })
  },
)

test('connecting to another server drops the commands that the last one refused', async () => {
  const settings = { apiUrl: 'http://shop' }
  const bridgeCall = (_name: string, text = '') => Object.assign(settings, JSON.parse(text))
  const app = { ...NO_APP, native: () => true, bridgeCall, config: () => settings }
  // Even a refused command that is marked as kept goes when the server changes.
  const kept = { ...row, kept: true as const }
  const { client, session } = browser({ rejected: [kept] }, { '/api/bootstrap': { state: shop() } }, app)
  // The device id equals the stored one, so only the address shows that this is another server.
  await session.connect({ apiUrl: 'http://other', token: 'key', deviceId: 'old' })
  expect(client.envelope).toMatchObject({ deviceId: 'old' })
  expect(client.envelope).not.toHaveProperty('rejected')
})

test('the demo can’t replace a real workspace, and sends no requests', async () => {
  const real = browser({})
  await expect(real.session.startDemo()).rejects.toThrow('Sign out of your workspace before opening the demo.')
  const { client, calls, session } = browser({ demo: true })
  await session.startDemo()
  expect(client.envelope).toMatchObject({ demo: true, deviceId: 'new-1' })
  // Shows that the demo's own sales were loaded into the workspace.
  expect(client.state.sales.length).toBeGreaterThan(100)
  expect(calls).toEqual([])
})

// The last column is the expected refusal, or null if signing out must succeed.
test.each([
  ['queued commands', { outbox: [command('x')] }, 'Sync pending operations before disconnecting.'],
  ['a refused command that was not exported', { rejected: [row] }, '1 operation refused by the server would be erased'],
  ['a refused command that was exported', { rejected: [{ ...row, exported: true as const }] }, null],
  ['queued commands of a demo', { demo: true, outbox: [command('x')] }, null],
])('signing out is refused only if commands would be lost: %s', async (_name, envelope, refused) => {
  // Only opens the sheet. The refusal comes when it is confirmed.
  const { client, calls, session, confirm } = browser(envelope)
  await session.logout()
  if (refused) await expect(confirm()).rejects.toThrow(refused)
  else await confirm()
  expect(client.envelope === null).toBe(!refused)
  // A refused attempt must not reach the server, and a demo has no session there to end.
  expect(calls).toEqual(refused || 'demo' in envelope ? [] : ['DELETE /api/session'])
})

test('signing out deletes nothing if the server can’t be reached', async () => {
  const { client, session, confirm } = browser({}, { '/api/session': new Error('offline') })
  await session.logout()
  await expect(confirm()).rejects.toThrow('offline')
  // The server's session must end first. Erasing the workspace before that would lose it although
  // the sign-out failed.
  expect(client.envelope).not.toBeNull()
})

test('signing out stops if another window queues a sale meanwhile', async () => {
  const { client, session, confirm } = browser({})
  // Queues a sale while the request is under way. The check made before the request can't see it,
  // so the queue must be checked again before erasing.
  client.request = async () => {
    client.envelope = { ...client.envelope, outbox: [command('sale.complete')] } as Envelope
    return {}
  }
  await session.logout()
  await expect(confirm()).rejects.toThrow('Sync pending operations before disconnecting.')
  expect(client.envelope?.outbox).toHaveLength(1)
})

test('a device can’t be enrolled as a till from the demo, or without a staff member who has a PIN', () => {
  // Both refusals are thrown at once, before a sheet is opened, so they are caught without
  // `confirm`.
  expect(() => browser({ demo: true }).setup.enrollDevice()).toThrow('The demo cannot be linked to a real till.')
  expect(() => browser({}).setup.enrollDevice()).toThrow('First create a staff member with a PIN')
})

test('enrolling a device as a till opens the till’s page and removes PIN hashes from sent commands', async () => {
  const { staff } = shop()
  // Gives each member a PIN hash, without which `enrollDevice` would refuse.
  const state = shop({ staff: staff.map((member) => ({ ...member, pinHash: 'a'.repeat(64) })) })
  // Only the first command carries a hash; the second shows that others are left as they are.
  const sent = [command('entity.upsert', { id: 'ana', pinHash: 'a'.repeat(64) }), command('sale.complete', {})]
  const { client, calls, setup, confirm } = browser({ state, sent }, { '/api/devices/enroll': { token: 'key' } })
  // Puts the sync into the list, to check that it runs after the sign-in with the new key and
  // before the till's page opens.
  client.sync = async () => void calls.push('sync')
  setup.enrollDevice()
  await confirm(fakeForm({ name: 'Bar' }))
  expect(calls).toEqual(['POST /api/devices/enroll', 'POST /api/session', 'sync', 'till page'])
  // Just the hash is removed: the command stays in the list with the rest of its data.
  expect(client.envelope?.sent).toEqual([{ ...sent[0], data: { id: 'ana' } }, sent[1]])
})
