/*
 * Sends a shop the requests that strangers could send, and checks how it answers and what it
 * records. The first tests open an office of their own and call it through `browser` and `owner`.
 * From `beforeAll` on, the tests share one HTTP server with a database in a temporary folder, and
 * reach it through `send` or a bare socket. `ownerKey` is set there as well, so it can be read
 * inside tests but not in the tables of `test.each`, which are evaluated earlier.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { EXTERNAL_SERVICES } from '../dev/outside/external-services.ts'
import { openShopFile } from './opened-shop.ts'
import { serve } from './serve.ts'
import { openOffice, PASSWORD } from './testing.ts'
import { networkOf } from './visitor.ts'

/** Attacks on a shop that other devices can reach. */

test('wrong passwords don’t lock out other addresses or a signed-in browser, and are reported to the owner', async () => {
  const { browser, owner } = await openOffice()
  const signIn = (from: ReturnType<typeof browser>, password = PASSWORD) =>
    from('POST /api/session/account', { account: 'mia', password, deviceId: 'd' })
  // All three have the same address, so what tells them apart is the browser. Only Mia's has
  // signed in before the guessing starts.
  const [stranger, neighbour, mia] = [browser('10.0.0.66'), browser('10.0.0.66'), browser('10.0.0.66')]
  await signIn(mia)
  // Sent together, before the first result is known.
  const guesses = await Promise.all(Array.from({ length: 5 }, () => signIn(stranger, 'a wrong guess')))
  expect(guesses.map(([status]) => status)).toEqual(Array(5).fill(403))
  // With the five above this makes ten wrong guesses. After them even the right password gets 429
  // from a new browser at that address, while another address and Mia's own browser still get 200.
  for (let turn = 0; turn < 5; turn++) await signIn(stranger, 'a wrong guess')
  expect((await signIn(neighbour))[0]).toBe(429)
  expect((await signIn(browser('10.0.0.7')))[0]).toBe(200)
  expect((await signIn(mia))[0]).toBe(200)
  const [, { failed }] = await owner('GET /api/accounts/security')
  expect(failed).toMatchObject([{ staffId: 'mia', count: 10, ip: '10.0.0…' }])
})

test('wrong keys from many addresses add hardly any rows to the journal', async () => {
  const { browser, journal } = await openOffice()
  const before = journal.rows.length
  // Makes 200 wrong attempts, four from each of 50 addresses that differ in their third number, so
  // a limit per address alone wouldn't keep the journal short.
  for (let place = 0; place < 50; place++) {
    const stranger = browser(`10.0.${place}.1`)
    for (let turn = 0; turn < 4; turn++) await stranger('POST /api/session', { token: 'a guess' })
  }
  expect(journal.rows.length - before).toBeLessThan(3)
})

test.each(['password123', 'mia@shop.example', 'Indonesia1945', '1234567890'])(
  'an account can’t get the password %s, which is easy to guess',
  async (password) => {
    // The address is stored with a capital M but tried as a password in lower case, so the
    // comparison has to ignore case.
    const { owner } = await openOffice({
      staff: [{ id: 'mia', name: 'Mia', role: 'manager', active: true, email: 'Mia@shop.example' }],
    })
    const refused = await owner('POST /api/accounts/password', { staffId: 'mia', password })
    expect(refused).toMatchObject([400, { code: 'ACCOUNT_PASSWORD_COMMON' }])
  },
)

test('IPv6 addresses of the same network count as one caller', () => {
  // Written out, all three begin with 2001:db8:0:0, and only the later groups differ. The address
  // in the last check has 5 as its fourth group, so it is in another network.
  const [one, ...others] = ['2001:db8::1', '2001:db8::a:b:c:d', '2001:db8:0:0:7::'].map(networkOf)
  expect(others).toEqual([one, one])
  expect(networkOf('2001:db8:0:5::1')).not.toBe(one)
})

const folder = mkdtempSync(join(tmpdir(), 'shop-'))
let server: Awaited<ReturnType<typeof serve>>
let ownerKey = ''

beforeAll(async () => {
  const file = join(folder, 'shop.db')
  // Opened once only to create the owner's key, and closed again before `serve` opens the same
  // file.
  const first = openShopFile(file, { mail: () => undefined })
  ownerKey = first.newOwnerKey()
  first.close()
  const client = mkdtempSync(join(folder, 'client-'))
  writeFileSync(join(client, 'index.html'), 'the till')
  server = await serve({ file, client, address: 'https://kasir.example', services: EXTERNAL_SERVICES })
})
afterAll(async () => {
  // The server goes first, since its database is in the folder that is removed next.
  await server.close()
  rmSync(folder, { recursive: true })
})

interface Reply {
  status: number | undefined
  cookie: string
  text: string
  /** The body has the announced length. */
  isWhole: boolean
  /** The connection closes, so that a proxy opens a new one for the next caller. */
  closes: boolean
}

const send = (method: string, path: string, headers: Record<string, string>, body = ''): Promise<Reply> =>
  new Promise((resolve, reject) => {
    const asked = request(server.localUrl, { path, method, headers }, async (answer) => {
      // Node's `request` doesn't decompress a body, so these are the bytes as sent and can be
      // compared with `content-length`. Without that header the comparison is with NaN, and
      // `isWhole` is false.
      const bytes = Buffer.concat(await answer.toArray())
      resolve({
        status: answer.statusCode,
        cookie: String(answer.headers['set-cookie'] ?? ''),
        text: bytes.toString(),
        isWhole: Number(answer.headers['content-length']) === bytes.length,
        closes: answer.headers.connection === 'close',
      })
    })
    asked.on('error', reject).end(body)
  })

// The key is right in every row, so only host and origin decide. In the fourth row they match each
// other but not the shop, which must not be enough. The text 'null' is what browsers send for a
// frame without an origin of its own.
test.each([
  ['the shop’s address', 'kasir.example', 'https://kasir.example', 200, true],
  ['a proxy that names itself', 'localhost', 'https://kasir.example', 200, true],
  ['this computer', 'localhost', 'http://localhost', 200, false],
  ['another name that points here', 'evil.example', 'https://evil.example', 403, false],
  ['a page of another site', 'kasir.example', 'https://evil.example', 403, false],
  ['a frame without an origin', 'localhost', 'null', 403, false],
])('a sign-in through %s (host %s, origin %s) is answered with %i', async (_name, host, origin, status, isSecure) => {
  // Only the rows that come through a proxy carry this header, and only their cookies must end
  // with `Secure`. The second row needs it although its host is localhost.
  const hop = isSecure ? { 'x-forwarded-for': '1.2.3.4, 10.0.0.5' } : {}
  const found = await send('POST', '/api/session', { host, origin, ...hop }, JSON.stringify({ token: ownerKey }))
  expect([found.status, found.cookie.endsWith('; Secure')]).toEqual([status, isSecure])
})

test('very long paths don’t slow the server, and /constructor opens the till', async () => {
  // Measures CPU time, since a busy machine takes longer.
  const before = process.cpuUsage()
  // 15,000 characters stay just below Node's default limit of 16 KiB for headers, so the path
  // reaches the server's own code.
  for (let turn = 0; turn < 20; turn++) await send('GET', '/'.repeat(15_000), {})
  // `cpuUsage` counts microseconds, so the limit is two seconds for all 20 requests.
  expect(process.cpuUsage(before).user).toBeLessThan(2_000_000)
  // Plain objects inherit a member named `constructor`, so a careless lookup by path would find a
  // function instead of the page.
  expect((await send('GET', '/constructor', {})).text).toBe('the till')
})

test('compressed answers announce their length, so that a proxy can’t pass on only half of one', async () => {
  const headers = { authorization: `Bearer ${ownerKey}`, 'accept-encoding': 'gzip' }
  expect((await send('GET', '/api/bootstrap', headers)).isWhole).toBe(true)
})

test('a setup code has the shop’s public address, also if it is created on the server’s computer', async () => {
  const headers = { authorization: `Bearer ${ownerKey}` }
  // No host is given, so the request names the local address, and the expected one can only come
  // from the `address` passed to `serve`.
  const { text } = await send('POST', '/api/devices/enroll-code', headers, JSON.stringify({ storeId: 'main' }))
  expect(JSON.parse(text)).toMatchObject({ server: 'https://kasir.example' })
})

test('a thousand unfinished requests don’t delay other ones', async () => {
  const idle = Array.from({ length: 1_000 }, () => {
    // Without a listener, an error on any of these sockets would be thrown and end the test run.
    const socket = connect(Number(new URL(server.localUrl).port), 'localhost').on('error', () => undefined)
    // Announces 20,000 bytes but sends one, so the server is left waiting for the rest.
    socket.write('POST /api/session HTTP/1.1\r\nHost: localhost\r\nContent-Length: 20000\r\n\r\n{')
    return socket
  })
  const began = performance.now()
  expect((await send('GET', '/', {})).text).toBe('the till')
  expect(performance.now() - began).toBeLessThan(2_000)
  for (const socket of idle) socket.destroy()
})

test.each([
  ['POST', '/api/session', 413],
  // A till whose session ended is told so, whatever it sends.
  ['POST', '/api/commands', 401],
  ['POST', '/', 405],
])('a far too large %s to %s is answered with %i, and its connection is closed', async (method, path, status) => {
  expect(await send(method, path, {}, 'x'.repeat(3_000_000))).toMatchObject({ status, closes: true })
  // The same request with an empty body keeps its connection, which shows that the size caused the
  // closing and not the refusal.
  expect(await send(method, path, {})).toMatchObject({ closes: false })
})
