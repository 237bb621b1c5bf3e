/*
 * Builds shops for server tests at three levels: a bare server with its journal in memory, one
 * with an enrolled till, and one where a manager has also signed in at an office. Each level calls
 * the one below and adds to what it returns. Browsers go through the server's own request handler
 * and keep cookies, while the clock and the mails are plain objects that a test can set or read.
 */
import { pbkdf2Sync } from 'node:crypto'
import { EXTERNAL_SERVICES } from '../dev/outside/external-services.ts'
import type { PlainObject } from '../shared/core/validate.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import type { State } from '../shared/state/model.ts'
import { command, item, NOON, shop } from '../shared/testing/shop.ts'
import { memoryJournal } from './journal.ts'
import type { Mail } from './mail.ts'
import { createShopServer } from './server.ts'
import { serverFetch } from './test-fetch.ts'

/** A shop server in the test's process, with browsers and tills that call it. */

export const PIN = '4711'
export const pinSalt = Buffer.from('sixteen bytes ok').toString('base64')
/**
 * Computed once when the module loads, so that shops share the cost of 100,000 rounds.
 */
export const pinHash = pbkdf2Sync(PIN, Buffer.from(pinSalt, 'base64'), 100_000, 32, 'sha256').toString('hex')
const firstState = (overrides: Partial<State>): State => {
  const state = shop({ items: [item('coffee', 25_000)], ...overrides })
  // The member is spread last: one with a `pinHash` of its own keeps it, even null, and the others
  // get the hash of `PIN`.
  return { ...state, staff: state.staff.map((member) => ({ pinHash, pinSalt, ...member })) }
}

export function createTestShop(overrides: Partial<State> = {}) {
  const journal = memoryJournal()
  // An object, so that setting `clock.now` moves time for the running server and for one started
  // later.
  const clock = { now: Date.parse(NOON) }
  const mails: Mail[] = []
  const options = {
    journal,
    firstState: () => firstState(overrides),
    now: () => clock.now,
    mail: (mail: Mail) => void mails.push(mail),
    services: EXTERNAL_SERVICES,
  }
  const start = () => createShopServer(options)
  let server = start()
  const newFetch = (ip?: string) => serverFetch(() => server, ip)
  /** Creates a browser with its own cookie. Its calls return the status and the body. */
  const browser = (ip?: string) => {
    const fetch = newFetch(ip)
    return async (
      call: string,
      body?: object,
      headers: Record<string, string> = {},
    ): Promise<[number, PlainObject]> => {
      const [method = '', path = ''] = call.split(' ')
      const response = await fetch(path, { method, headers, ...(body && { body: JSON.stringify(body) }) })
      const text = await response.text()
      // Only text that starts with a brace is parsed. Other text, even a JSON array, comes as `{
      // text }`, and an empty body as `{}`.
      return [response.status, text.startsWith('{') ? JSON.parse(text) : text ? { text } : {}]
    }
  }
  // The new server gets the same journal, clock and mails. Browsers created earlier reach it with
  // their old cookies, since `newFetch` reads `server` at each call.
  const restart = () => {
    server = start()
  }
  const newKey = () => server.newOwnerKey()
  const revoke = (name: string) => server.revoke(name)
  return { journal, clock, mails, newFetch, browser, restart, newKey, revoke, key: newKey(), shop: () => server.shop }
}

/**
 * Opens a shop with an enrolled till, on which Ana has typed her PIN. `push` returns the status, and the codes of
 * refused commands.
 */
export async function openTill(overrides: Partial<State> = {}) {
  // The order matters: the owner's session gives the code, the code gives the till's token, the
  // token gives its session, and only then can Ana's PIN be exchanged for a grant.
  const testShop = createTestShop(overrides)
  const owner = testShop.browser()
  await owner('POST /api/session', { token: testShop.key })
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  const till = testShop.browser()
  const enrol = { code: String(code).toLowerCase(), deviceId: 'till-1', name: 'Bar' }
  const [, { token }] = await till('POST /api/devices/enroll', enrol)
  await till('POST /api/session', { token })
  const [, { grant }] = await till('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'till-1' })
  const push = async (...commands: Partial<ClientCommand>[]) => {
    const [status, body] = await till('POST /api/commands', { commands, deviceId: 'till-1' })
    const rejected = body.rejected as Array<{ code: string }>
    return [status, ...rejected.map((row) => row.code)]
  }
  return { ...testShop, owner, till, enrol, grant: String(grant), push }
}

export const coffeeSale = (attrs: Partial<ClientCommand> = {}, data: object = {}): ClientCommand => {
  // The price of one coffee in `firstState`. A test that passes other lines in `data` may have to
  // pass payments too.
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  return command(
    'sale.complete',
    { lines: [{ itemId: 'coffee', quantity: 1 }], payments, ...data },
    { actor: 'ana', ...attrs },
  )
}

export const PASSWORD = 'correct horse'

/** Opens an office: Mia is a manager of both shops, and a cashier in the main one. */
export async function openOffice(overrides: Partial<State> = {}) {
  const staff = [
    { id: 'owner', name: 'Owner', role: 'owner', active: true },
    { id: 'ana', name: 'Ana', role: 'cashier', active: true },
    { id: 'mia', name: 'Mia', role: 'manager', active: true, storeRoles: { main: 'cashier' } },
  ]
  const stores = ['main', 'beach'].map((id) => ({ id, name: id }))
  // A list in `overrides` replaces the whole list here, so other staff must still include Ana and
  // Mia, who sign in below.
  const testShop = await openTill({ staff, stores, ...overrides })
  await testShop.owner('POST /api/accounts/password', { staffId: 'mia', password: PASSWORD })
  const mia = testShop.browser()
  await mia('POST /api/session/account', { account: 'mia', password: PASSWORD, deviceId: 'desk' })
  const push = async (type: string, data: object, attrs = {}) => {
    const commands = [command(type, { ...data }, { actor: 'mia', deviceId: 'desk', ...attrs })]
    const [, { code }] = await mia('POST /api/commands', { commands })
    return code ?? 'accepted'
  }
  // Mia's `push` replaces the till's, which would return a status and codes instead of one word.
  return { ...testShop, mia, push }
}
