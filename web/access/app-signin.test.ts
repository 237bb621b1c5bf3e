/*
 * Runs the Android sign-in against a test shop, from the form to the enrolled device, and checks
 * the helpers that read answers and addresses. `app` joins a simulated Android bridge and a
 * transport to a client stub that records sheets instead of drawing them. A test drives the flow
 * by submitting the latest sheet or calling a row's action, so its steps must follow the order in
 * which the flow opens sheets.
 */
import { expect, test } from 'vitest'
import { createAndroid } from '../../dev/android/bridge.ts'
import { createTestShop } from '../../server/testing.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { createBridge } from '../device/hardware/bridge.ts'
import { createTransport } from '../device/transport.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createAppSignin } from './app-signin.ts'
import { hostedServer, knownWorkspace, PORTAL_URL } from './portal.ts'
import { createServerAccess } from './server-access.ts'
import type { Connection } from './session.ts'
import { parseCandidates } from './sign-in-answer.ts'

const PASSWORD = 'correct horse'
/**
 * A null `pinHash` makes an owner without a PIN, which leads the flow to the sheet for a new one.
 */
const owner = (pinHash: string | null) => ({
  id: 'owner',
  name: 'Wayan',
  role: 'owner',
  email: 'w@shop.example',
  pinHash,
})

/** The Android app before it has a server, with a portal that knows one shop. */
async function app(state: Partial<State> = {}) {
  const testShop = createTestShop(state)
  const office = testShop.browser()
  // The office signs in with the shop's key first, since it then sets the password that the app
  // uses.
  await office('POST /api/session', { token: testShop.key })
  await office('POST /api/accounts/password', { staffId: 'owner', password: PASSWORD })

  const events = new EventTarget()
  const android = createAndroid({ events, fetch: testShop.newFetch() })
  const bridge = createBridge(android)
  const { request } = createTransport({ bridge, events })
  const sheets: Array<{ name?: string | undefined; submit: SubmitHandler | null }> = []
  const connections: Connection[] = []
  const stored = new Map<string, string>()
  const client = {
    envelope: null,
    state: { stores: [] },
    request,
    showModal: (_title: string, _body: unknown, submit: SubmitHandler | null, { name = '' } = {}) =>
      sheets.push({ name, submit }),
    // Closing does nothing, so `sheets` keeps the whole history and its last entry counts as the
    // open sheet.
    closeModal() {},
    toast() {},
    uid: () => 'new',
  } as unknown as Client
  const signin = createAppSignin(client, {
    page: { getElementById: () => null } as unknown as Document,
    bridge,
    access: createServerAccess(client, bridge),
    connect: async (connection) => void connections.push(connection),
    preferences: { getItem: (key) => stored.get(key) ?? null, setItem: (key, text) => void stored.set(key, text) },
  })
  const signIn = (password = PASSWORD) =>
    signin.forms['app-signin-form']?.(fakeForm({ signinEmail: 'w@shop.example', signinPassword: password }))
  // A sheet of rows has a null `submit`, so this does nothing there and the row's action must be
  // called instead.
  const submitSheet = async (values: Record<string, string>) => sheets.at(-1)?.submit?.(fakeForm(values))
  return { android, bridge, connections, sheets, signin, signIn, submitSheet, stored, testShop }
}

test('signing in to the Android app makes it a till, with a store, a name and a PIN', async () => {
  const { signIn, submitSheet, sheets, connections, stored, testShop, android, signin } = await app({
    staff: [owner(null)] as unknown as State['staff'],
    stores: ['main', 'beach'].map((id) => ({ id, name: id })),
  })
  await signIn()
  // Two stores make the store sheet open; with one, the flow would go straight to the till's name.
  signin.actions['app-signin-store']?.({ dataset: { id: 'beach' } } as unknown as HTMLElement)
  await submitSheet({ tillName: 'Bar' })
  // The refused PIN opens no new sheet, so the next line submits the same one again.
  await expect(submitSheet({ signinPin: '12a', signinPinConfirm: '12a' })).rejects.toThrow('4 to 8 digits')
  await submitSheet({ signinPin: '4712', signinPinConfirm: '4712' })
  expect(sheets.map(({ name }) => name)).toEqual(['app-signin-store', 'app-signin-till', 'app-signin-pin'])
  expect(connections).toMatchObject([{ apiUrl: 'http://shop', deviceId: 'android-1' }])
  expect(testShop.shop().devices.get('android-1')).toMatchObject({ name: 'Bar', storeId: 'beach' })

  expect([...stored.values()].join()).not.toMatch(new RegExp(`${PASSWORD}|${connections[0]?.token}`))
  const configured = android.calls.filter(([name]) => name === 'configure').map(([, settings]) => settings)
  // The portal is called without a key, then the shop's address is put back. Enrolling switches
  // again, so only the first two entries are compared.
  expect(configured.slice(0, 2)).toEqual([{ apiUrl: PORTAL_URL, token: '' }, { apiUrl: 'http://shop' }])
})

test('a wrong password at the app’s sign-in is refused, and the app keeps its own server', async () => {
  const { signIn, sheets, bridge } = await app()
  await expect(signIn('something else')).rejects.toMatchObject({ code: 'ACCOUNT_INVALID' })
  expect(sheets).toEqual([])
  // The `finally` in `callPortal` restores the address after a refused request, too.
  expect(bridge.config().apiUrl).toBe('http://shop')
})

test('parseCandidates keeps only workspaces with a sign-in ticket, and fills in missing names', () => {
  // The numeric store id becomes the string `1` and also serves as the name, while the store
  // without an id is dropped.
  const flat = { slug: 'bar', ticket: 't', memberName: 'Wayan', stores: [{ id: 1 }, {}] }
  expect(parseCandidates({ workspaces: [{ slug: 'closed' }, flat] })).toMatchObject([
    { workspace: { name: 'bar' }, name: 'Wayan', hasPin: true, stores: [{ id: '1', name: '1' }] },
  ])
  expect(parseCandidates({ error: 'x' })).toEqual([])
})

test('only the portal’s address and its subdomains count as hosted servers', () => {
  const portal = 'https://portal.example'
  const servers = [
    'https://portal.example',
    'https://bar.portal.example',
    'https://notportal.example',
    'not an address',
  ]
  expect(servers.map((server) => hostedServer(server, portal))).toEqual([true, true, false, false])
  // With no last sign-in, only the server's address can name a workspace. The portal's own address
  // is hosted but names none.
  expect(servers.map((server) => knownWorkspace({}, server, portal))).toEqual([
    '',
    'https://bar.portal.example',
    '',
    '',
  ])
})
