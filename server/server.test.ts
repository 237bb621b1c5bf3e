/*
 * Sends requests to the shop server inside the test process and checks its answers, its state and
 * its journal. All tests but the one on cookie renewal start with openTill, which returns callers
 * for the owner, a till and fresh browsers, beside the journal, a movable clock and a restart. The
 * till's commands go through push, which boils an answer down to its status and the refusal's
 * code, while the owner posts lists of commands directly. Tests of syncing pass the etag of one
 * bootstrap answer to the next request, so the order of pulls, changes and restarts is what they
 * examine.
 */
import { expect, test } from 'vitest'
import type { State } from '../shared/state/model.ts'
import { command, item, NOON, shop } from '../shared/testing/shop.ts'
import { valueItem } from '../shared/testing/studio.ts'
import { cardAccount, cardRef } from '../shared/value/cards.ts'
import { prepaidBalance, unitsBalance } from '../shared/value/lots.ts'
import { readPull } from '../shared/wire/exchange.ts'
import { memoryJournal } from './journal.ts'
import type { JournalRow } from './records.ts'
import { createShopServer } from './server.ts'
import { coffeeSale, openTill, PIN } from './testing.ts'

/**
 * Four base64 characters carry three bytes, so these 40 stand for the 30 bytes that the photo test
 * expects in the store.
 */
const PHOTO = `data:image/png;base64,${'A'.repeat(40)}`

test('a till can sell only with a valid grant of the staff member who typed their PIN', async () => {
  const { push, grant, till, enrol, browser, clock } = await openTill()
  // A grant is text with a dot in the middle: facts as base64url JSON, then a proof. The test
  // changes staffId in the facts and keeps the old proof, so the two no longer belong together.
  const [facts = '', proof] = grant.split('.')
  const forged = { ...JSON.parse(Buffer.from(facts, 'base64url').toString()), staffId: 'owner' }
  const upsert = command('entity.upsert', item('coffee', 1), { entity: 'items', actor: 'ana', grant })
  const discount = { type: 'percent', value: 50, name: 'Friend', reasonId: 'regular' }

  expect(await push(coffeeSale({ grant }))).toEqual([200])
  expect(await push(coffeeSale())).toEqual([409, 'STAFF_GRANT_REQUIRED'])
  const text = `${Buffer.from(JSON.stringify(forged)).toString('base64url')}.${proof}`
  expect(await push(coffeeSale({ actor: 'owner', grant: text }))).toEqual([409, 'STAFF_GRANT_INVALID'])
  // This grant is unchanged and belongs to ana, but the command names the owner as its actor. That
  // gives a different refusal from a grant whose facts were altered.
  expect(await push(coffeeSale({ actor: 'owner', grant }))).toEqual([409, 'STAFF_ACTOR_MISMATCH'])
  // The caller is signed in as till-1, so a command in the name of till-2 is refused although
  // ana's grant is valid.
  expect(await push(coffeeSale({ grant, deviceId: 'till-2' }))).toEqual([409, 'FORBIDDEN'])
  expect(await push(upsert)).toEqual([409, 'STAFF_PERMISSION_DENIED'])
  // Half of 25,000 is 12,500, so the payment covers the discounted price exactly. The refusal must
  // therefore come from the size of the discount and not from a wrong sum.
  expect(await push(coffeeSale({ grant }, { discount, payments: [{ methodId: 'cash', amount: 12_500 }] }))).toEqual([
    409,
    'APPROVAL_REQUIRED',
  ])

  expect(await till('POST /api/staff/grant', { staffId: 'ana', pin: '0000', deviceId: 'till-1' })).toMatchObject([
    403,
    { code: 'INVALID_PIN' },
  ])
  // openTill has already enrolled the till with this code, so a second device can't use it.
  expect(await browser()('POST /api/devices/enroll', { ...enrol, deviceId: 'till-2' })).toMatchObject([
    409,
    { code: 'ENROLL_CODE_USED' },
  ])
  expect(await browser()('GET /api/bootstrap')).toMatchObject([401, { code: 'UNAUTHORIZED' }])
  // The clock and the sale's own time both move on by 30 days, so the sale lies after the end of
  // the grant whichever of the two is compared with it.
  clock.now += 30 * 86_400_000
  expect(await push(coffeeSale({ grant, at: new Date(clock.now).toISOString() }))).toEqual([409, 'STAFF_GRANT_EXPIRED'])
})

test('a staff member’s grant ends if their role changes, and the refused sale is listed for the owner', async () => {
  const { push, till, grant, owner } = await openTill()
  // The grant was issued for ana's former role. It is neither altered nor too old here, so the
  // change of role alone must end it.
  const promoted = command('entity.upsert', { id: 'ana', role: 'waiter' }, { entity: 'staff' })
  await owner('POST /api/commands', { commands: [promoted] })
  const late = coffeeSale({ grant }, { number: 'K7-1' })
  expect(await push(late)).toEqual([409, 'GRANT_REVOKED'])
  const row = { commandId: late.id, code: 'GRANT_REVOKED', deviceName: 'Bar', number: 'K7-1', amount: 25_000 }
  expect(await owner('GET /api/rejections?storeId=main')).toMatchObject([200, { rows: [row] }])
  // The fleet's counter covers refused sales that still need attention: it is 1 after the refusal
  // and 0 once the till reports the money as returned. The row itself stays in the list and is
  // marked as settled.
  const fleetWith = (rejected: number) => [200, { incidents: { counters: { rejected } } }]
  expect(await owner('GET /api/fleet')).toMatchObject(fleetWith(1))
  // The till returned the money, so the office must not return it again.
  expect(await till(`POST /api/rejections/${late.id}/settled`, { how: 'returned' })).toEqual([200, { ok: true }])
  expect(await owner('GET /api/rejections')).toMatchObject([200, { rows: [{ ...row, settled: 'returned' }] }])
  expect(await owner('GET /api/fleet')).toMatchObject(fleetWith(0))
  const order = { id: 't1', lines: [{ itemId: 'coffee', quantity: 1 }] }
  // A refused ticket gets the same code as the sale, but it doesn't raise the counter, which stays
  // at 0.
  expect(await push(command('ticket.save', order, { actor: 'ana', grant }))).toEqual([409, 'GRANT_REVOKED'])
  expect(await owner('GET /api/fleet')).toMatchObject(fleetWith(0))
})

test('a discount that was allowed after the basket was opened is accepted with the older catalogue', async () => {
  const { push, till, owner } = await openTill()
  const limit = (discountPercent: number) =>
    command('entity.upsert', { id: 'cashier', base: 'cashier', limits: { discountPercent } }, { entity: 'roles' })
  // The order matters: the till reads its catalogue version while the limit is 5 percent, and ana
  // gets her grant after it has risen to 20. The sale names the older version and takes 20 percent
  // off 25,000, which leaves 20,000. It would be refused if the limit of 5 from that version were
  // the only one considered.
  await owner('POST /api/commands', { commands: [limit(5)] })
  const [, { catalogVersion }] = await till('GET /api/bootstrap')
  await owner('POST /api/commands', { commands: [limit(20)] })
  const [, { grant }] = await till('POST /api/staff/grant', { staffId: 'ana', pin: '4711', deviceId: 'till-1' })
  const discount = { type: 'percent', value: 20, name: 'Friend', reasonId: 'regular' }
  const sale = { discount, payments: [{ methodId: 'cash', amount: 20_000 }] }
  expect(await push(coffeeSale({ grant: String(grant), catalogVersion: String(catalogVersion) }, sale))).toEqual([200])
})

test('later commands with the id of a refused sale don’t change its listed amount', async () => {
  const { push, owner, grant } = await openTill()
  // Without a grant this sale is refused, and it is listed with the price of one coffee, 25,000.
  const sold = coffeeSale({}, { number: 'K7-1' })
  await push(sold)
  // Both commands reuse the id of the refused sale, one from another device and one without lines.
  // Neither may replace the device or the amount in the row that is already there.
  await push({ ...sold, deviceId: 'till-2', grant }, { ...sold, data: { lines: [] } })
  const row = { number: 'K7-1', amount: 25_000, deviceId: 'till-1' }
  expect(await owner('GET /api/rejections')).toMatchObject([200, { rows: [row] }])
})

test('the journal stores only a short entry for a refused command with very long texts', async () => {
  const edc = { id: 'edc', name: 'EDC', type: 'card', active: true }
  const { push, grant, journal } = await openTill({ paymentMethods: [edc] as State['paymentMethods'] })
  const size = () => JSON.stringify(journal.rows).length
  const before = size()
  const long = 'x'.repeat(100_000)
  const paid = { methodId: 'edc', amount: 25_000, reference: long }
  // Five long texts make each of the three commands over 500,000 characters long, while all three
  // together may add less than 8,000 to the journal. The second sale also has a long id, actor,
  // time and type, so those fields must be shortened or left out too.
  const data = { number: long, storeId: long, shiftId: long, ticketId: long, payments: [paid] }
  await push(coffeeSale({ grant }, data), coffeeSale({ grant, id: long, actor: long, at: long, type: long }, data))
  // Spreading the payment repeats its fields at the top level, so the long reference occurs there
  // as well as in the list of payments.
  await push(command('ticket.pay', { ...data, ...paid }, { actor: 'ana', grant }))
  expect(size() - before).toBeLessThan(8_000)
})

test('a command without a device is refused, and a refused receipt print isn’t listed', async () => {
  const { owner, push, grant } = await openTill()
  // Destructuring drops deviceId from a command that is otherwise complete, so its absence is the
  // reason for the refusal.
  const { deviceId: _left, ...nameless } = command('settings.update', { businessName: 'Kafe' })
  expect(await owner('POST /api/commands', { commands: [nameless] })).toMatchObject([409, { accepted: [] }])
  const paper = command('receipt.issue', { saleId: 'never', presentation: {} }, { actor: 'ana', grant })
  expect(await push(paper)).toEqual([409, 'UNKNOWN_SALE'])
  const [, { rows }] = await owner('GET /api/rejections')
  // toMatchObject also compares the length of arrays, so this single row shows that the refused
  // receipt was left out of the list.
  expect(rows).toMatchObject([{ commandId: nameless.id }])
})

test('a sale is refused if its provider payment is unknown to the server', async () => {
  const { push, grant } = await openTill()
  // The cash covers the full price of one coffee, so only the attemptId, which no provider payment
  // on the server matches, can cause the refusal.
  const payments = [{ methodId: 'cash', amount: 25_000, attemptId: 'a1' }]
  expect(await push(coffeeSale({ grant }, { payments }))).toEqual([409, 'PAYMENT_ATTEMPT_MISMATCH'])
})

test('a till can use its setup code again after a lost answer, until it is revoked', async () => {
  const { owner, browser, revoke } = await openTill()
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  const enrol = { code, deviceId: 'till-2', name: 'Kitchen' }
  const again = browser()
  // The first answer is ignored as if it had been lost. The same browser then sends the same code
  // and till id again, and must get a token that works for signing in.
  await again('POST /api/devices/enroll', enrol)
  const [, { token }] = await again('POST /api/devices/enroll', enrol)
  expect(await again('POST /api/session', { token })).toMatchObject([200, {}])
  // Somebody else may have read the code.
  const taken = { code: 'ENROLL_CODE_DEVICE_TAKEN' }
  expect(await browser()('POST /api/devices/enroll', enrol)).toMatchObject([409, taken])
  // After this, even the browser that enrolled the till can't repeat the request. Otherwise a
  // revoked till could let itself in again with its old code.
  revoke('till-2')
  expect(await again('POST /api/devices/enroll', enrol)).toMatchObject([409, { code: 'ENROLL_CODE_USED' }])
})

test('a till’s old key is valid until its new one is used, also after a server restart', async () => {
  const { browser, owner, till, restart } = await openTill()
  const newCode = async () => (await owner('POST /api/devices/enroll-code', { storeId: 'main' }))[1].code
  const reads = async () => (await till('GET /api/bootstrap'))[0]
  const renewed = { deviceId: 'till-1', name: 'Bar', storeId: 'main' }
  // The owner enrols till-1 again, which gives it a second key while the till still holds the
  // first. The restart comes before any use of the new key, so both must be restored from the
  // journal.
  const [, { token }] = await owner('POST /api/devices/enroll', renewed)
  restart()
  expect(await reads()).toBe(200)
  // Signing in is the first use of the new key, and it ends the old one: the same read changes
  // from 200 to 401.
  await browser()('POST /api/session', { token })
  expect(await reads()).toBe(401)

  const lost = { deviceId: 'till-2', code: await newCode() }
  const second = browser()
  expect((await second('POST /api/devices/enroll', lost))[0]).toBe(200)
  expect((await second('POST /api/devices/enroll', lost))[0]).toBe(200)
  restart()
  // The id till-2 has been enrolled twice by now. After the restart the same browser can still
  // claim it, this time with another code.
  expect((await second('POST /api/devices/enroll', { ...lost, code: await newCode() }))[0]).toBe(200)
})

test('a setup code is reported as expired for a day, and as invalid after that', async () => {
  const { browser, owner, clock } = await openTill()
  const newCode = async () => (await owner('POST /api/devices/enroll-code', { storeId: 'main' }))[1].code
  const code = await newCode()
  const enrolLater = async () => {
    // The first call checks the code after 20 hours, when it is still known as expired, and the
    // second after 40 hours, when it is unknown. A newer code is requested each time, which must
    // not make the server forget the old one too early. The awaits in the array below run one
    // after the other, so the clock moves in that order.
    clock.now += 20 * 3_600_000
    await newCode()
    return (await browser()('POST /api/devices/enroll', { code, deviceId: 'till-2' }))[1].code
  }
  expect([await enrolLater(), await enrolLater()]).toEqual(['ENROLL_CODE_EXPIRED', 'ENROLL_CODE_INVALID'])
})

test('a till that lost its sign-in keeps its id and name with a new setup code or the owner’s key', async () => {
  const stores = ['main', 'beach'].map((id) => ({ id, name: id }))
  const { browser, owner, key, shop, revoke } = await openTill({ stores })
  const codeFor = async (storeId: string) => (await owner('POST /api/devices/enroll-code', { storeId }))[1].code
  const lost = { deviceId: 'till-1', storeId: 'main' }
  const enrol = (more: object) => browser()('POST /api/devices/enroll', { ...lost, ...more })
  const mine = await codeFor('main')
  // A setup code belongs to the store it was issued for, so one for the beach can't restore a till
  // of the main store.
  expect(await enrol({ code: await codeFor('beach') })).toMatchObject([409, { code: 'ENROLL_CODE_STORE_MISMATCH' }])
  expect(await enrol({ token: 'owner.guess' })).toMatchObject([403, { code: 'ACCESS_KEY_INVALID' }])
  // Either proof must bring back the same till. No name is sent with the request, so the name Bar
  // can only come from the device that the server already knows.
  for (const proof of [{ code: mine }, { token: key }]) {
    const [, { token }] = await enrol(proof)
    const till = browser()
    await till('POST /api/session', { token })
    const [, { principal }] = await till('GET /api/bootstrap')
    expect(principal).toEqual({ kind: 'device', ...lost })
    expect(shop().devices.get('till-1')?.name).toBe('Bar')
  }
  // The code was spent on till-1 in the loop above, so it can't add another device.
  expect(await enrol({ code: mine, deviceId: 'till-2' })).toMatchObject([409, { code: 'ENROLL_CODE_USED' }])
  // A till can be revoked by its name, as here, or by its id, as the setup code test does with
  // till-2. The code that restored this till before doesn't work any more afterwards.
  revoke('Bar')
  expect(await enrol({ code: mine })).toMatchObject([409, { code: 'ENROLL_CODE_USED' }])
})

test('a browser stays signed in as long as it is used, since its cookie is renewed', async () => {
  let now = Date.parse(NOON)
  const server = createShopServer({ journal: memoryJournal(), now: () => now, mail() {} })
  const body = JSON.stringify({ token: server.newOwnerKey() })
  const signedIn = await server.handle({ method: 'POST', url: '/api/session', headers: {}, body })
  const given = signedIn.headers?.['set-cookie'] ?? ''
  // Each entry holds the days since the previous request and the set-cookie header expected after
  // them. Half a day brings no header, so renewed is undefined, while 30 and 300 days bring the
  // original one again. The token thus stays the same and only the cookie's lifetime starts anew.
  for (const [days, renewed] of [[0.5], [30, given], [0.5], [300, given]] as const) {
    now += days * 86_400_000
    // A browser sends back only the name and value of a cookie, so everything from the first
    // semicolon on is cut off.
    const headers = { cookie: given.split(';')[0] }
    const answer = await server.handle({ method: 'GET', url: '/api/bootstrap', headers })
    expect([answer.status, answer.headers?.['set-cookie']]).toEqual([200, renewed])
  }
})

test('a new owner’s key and a revoked till are written to disk before they are confirmed', async () => {
  const { journal, newKey, revoke } = await openTill()
  let safe = 0
  // Each flush notes how many rows the journal has at that moment. If a change added a row after
  // its last flush, or never flushed, the two numbers below would differ.
  journal.flush = () => {
    safe = journal.rows.length
  }
  for (const change of [newKey, () => revoke('Bar')]) {
    change()
    expect(safe).toBe(journal.rows.length)
  }
})

test('wrong keys and setup codes from one browser don’t lock out others', async () => {
  const { key, browser, owner } = await openTill()
  // The code is issued before the failed attempts, so the last check also shows that wrong guesses
  // don't use up a valid code.
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  const stranger = browser()
  // This makes 40 failed attempts, 20 with a key and 20 with a setup code. Two other browsers must
  // then succeed at their first attempt.
  for (let turn = 0; turn < 20; turn++) {
    await stranger('POST /api/session', { token: 'owner.guess' })
    await stranger('POST /api/devices/enroll', { code: 'AAAAAAAAAA', deviceId: 'x' })
  }
  expect(await browser()('POST /api/session', { token: key })).toMatchObject([200, {}])
  expect(await browser()('POST /api/devices/enroll', { code, deviceId: 'till-2' })).toMatchObject([200, {}])
})

test('a restart keeps all sales and sign-ins, and the journal contains no secrets', async () => {
  const { push, grant, till, restart, journal, key, shop: now } = await openTill()
  await push(coffeeSale({ grant }))
  const [, { etag, state }] = await till('GET /api/bootstrap')
  restart()
  // The shop is read through a function because a restart opens a new one. An object kept from
  // before would still show the old state.
  expect(now().state.sales).toHaveLength(1)
  expect(now().state.sales).toEqual((state as State).sales)
  // The etag was given out before the restart. It must still match afterwards, or every till would
  // download an unchanged state again.
  expect(await till('GET /api/bootstrap', undefined, { 'if-none-match': `"${etag}"` })).toEqual([304, {}])
  expect(await push(coffeeSale({ grant }))).toEqual([200])
  const text = JSON.stringify(journal.rows)
  // Keys and grants are made of two parts with a dot between them, and the search is for the
  // second part, which proves that they are genuine.
  for (const secret of [key, grant]) expect(text).not.toContain(secret.split('.')[1])
})

test('tills get the whole state again after an older journal was restored', async () => {
  const { push, grant, till, restart, journal, shop: now } = await openTill()
  await push(coffeeSale({ grant }))
  const [, { etag }] = await till('GET /api/bootstrap')
  const rows = journal.rows as JournalRow[]
  // Removing the newest row puts the journal back to an earlier point. The till's etag then
  // describes a state that the server no longer has, so the answer must be the whole state and not
  // 304.
  rows.pop()
  restart()
  const priced = (catalogVersion: string) => coffeeSale({ grant, catalogVersion })
  expect(await push(priced('shop:lost'), priced('shop:start'))).toEqual([409, 'CATALOG_VERSION_UNKNOWN'])
  const [status, { state }] = await till('GET /api/bootstrap', undefined, { 'if-none-match': `"${etag}"` })
  expect([status, (state as State).sales]).toEqual([200, now().state.sales])
})

test('a sale that failed because of a full disk is accepted when it is sent again', async () => {
  const { push, grant, journal, restart, shop: now } = await openTill()
  const sale = coffeeSale({ grant })
  const { append } = journal
  journal.append = () => {
    throw Object.assign(new Error('no space left'), { syscall: 'write' })
  }
  // The error is swallowed because the test only needs the failed attempt. The same command, with
  // the same id, is then sent again, and it must not be taken for one that was already stored.
  await push(sale).catch(() => undefined)
  journal.append = append
  expect(await push(sale)).toEqual([200])
  // Reopening from the journal shows that the sale was really stored, and only once, rather than
  // just kept in memory.
  restart()
  expect(now().state.sales).toHaveLength(1)
})

test('the server answers only after its changes are safe on disk', async () => {
  const { till, owner, journal } = await openTill()
  let unsafe = 0
  const append = () => {
    unsafe += 1
  }
  const flush = () => {
    unsafe = 0
  }
  Object.assign(journal, { append, flush })
  const grant = { staffId: 'ana', pin: PIN, deviceId: 'till-1' }
  // The elements of an array are evaluated from left to right, so unsafe is read just after the
  // answer has arrived. It is 0 only if no row was appended after the last flush.
  expect([await till('POST /api/staff/grant', grant), unsafe]).toMatchObject([[200, {}], 0])
  expect([await owner('POST /api/commands', { commands: [coffeeSale({ actor: 'owner' })] }), unsafe]).toMatchObject([
    [200, {}],
    0,
  ])
})

test('photos are stored apart, and the state has references to them', async () => {
  const { owner, shop: now } = await openTill()
  const picture = command('entity.upsert', { id: 'coffee', imageUrl: PHOTO }, { entity: 'items' })
  await owner('POST /api/commands', { commands: [picture] })
  const [, { state }] = await owner('GET /api/bootstrap')
  const { imageUrl = '' } = (state as State).items[0] ?? {}
  expect(imageUrl).toMatch(/^media:[0-9a-f]{64}$/)
  // The photo is stored under the reference without its prefix, and its size is that of the
  // decoded bytes, not of the data URL.
  expect(now().photos.get(imageUrl.slice('media:'.length))?.bytes).toHaveLength(30)
})

test('a customer display gets a new basket at once, until it is disconnected', async () => {
  const { till, browser } = await openTill()
  const [, { code }] = await till('POST /api/display/pair', { tillId: 'till-1', storeId: 'main' })
  const display = browser()
  // The code is typed in lower case with a space after the third character, as ABCDEF would become
  // "abc def". Pairing must accept it all the same.
  const typed = String(code).toLowerCase().replace(/^.../, '$& ')
  const [, { token }] = await display('POST /api/display/claim', { code: typed, name: 'Bar' })
  const authorization = { authorization: `Bearer ${token}` }
  // This request isn't awaited yet: it stays open until there is a basket to show. Awaiting it
  // here would block the test, since the basket is published below.
  const waiting = display('GET /api/display/feed?since=0', undefined, authorization)
  const publish = { tillId: 'till-1', snapshot: { phase: 'basket' } }
  expect(await till('POST /api/display/publish', publish)).toEqual([200, { displays: true, pending: false }])
  const [, shown] = await waiting
  expect(shown).toEqual({ seq: expect.any(Number), online: true, snapshot: { phase: 'basket' } })
  expect(await display('GET /api/display/feed?since=0')).toMatchObject([401, {}])
  // Nothing is newer than this seq, so the request waits again. Disconnecting the display must end
  // it with 401 instead of leaving it open.
  const next = display(`GET /api/display/feed?since=${shown.seq}`, undefined, authorization)
  const [, { items }] = await till('GET /api/display/list?tillId=till-1')
  await till(`DELETE /api/display/${(items as Array<{ id: string }>)[0]?.id}`)
  expect(await next).toMatchObject([401, {}])
})

test('a till downloads the state again after changes by others, but not after its own sales', async () => {
  const { push, till, owner, grant, restart } = await openTill()
  const [, first] = await till('GET /api/bootstrap')
  const asked = async (etag: unknown) =>
    (await till('GET /api/bootstrap', undefined, { 'if-none-match': `"${etag}"` }))[0]
  await push(coffeeSale({ grant }), coffeeSale({ grant }))
  expect(await asked(first.etag)).toBe(304)
  await owner('POST /api/commands', { commands: [command('entity.upsert', item('tea', 9_000), { entity: 'items' })] })
  // The till's own sale comes after the owner's new item. It must not hide that change by moving
  // the till's etag past it.
  await push(coffeeSale({ grant }))
  expect(await asked(first.etag)).toBe(200)

  const [, second] = await till('GET /api/bootstrap')
  await push(coffeeSale({ grant }))
  expect(await asked(second.etag)).toBe(304)
  // The journal may have been restored from a backup without the sale.
  restart()
  expect(await asked(second.etag)).toBe(200)
})

test('a closed room account is sent to the till again if a refund leaves a credit on it', async () => {
  const { push, till, owner, grant, clock } = await openTill({
    staff: [{ id: 'ana', name: 'Ana', role: 'manager', active: true }],
  })
  const on = (accountId: string) => [{ methodId: 'room', amount: 25_000, accountId }]
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const cash = [{ methodId: 'cash', amount: 25_000 }]
  // Accounts closed in the last weeks are sent in any case.
  const at = new Date(clock.now - 40 * 86_400_000).toISOString()
  // The villa's 25,000 moves to the agency, which pays it, and the suite pays its own bill before
  // it is closed. Both rooms thus end at zero and closed, so the first download lists the agency
  // alone.
  const commands = [
    command('entity.upsert', { id: 'room', name: 'Room', type: 'account' }, { entity: 'paymentMethods' }),
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa' }),
    command('account.open', { id: 'suite', kind: 'folio', label: 'Suite' }),
    command('account.open', { id: 'agency', kind: 'agent', label: 'PT Wisata' }),
    command('sale.complete', { lines, payments: on('villa') }),
    command('sale.complete', { id: 's', lines, payments: on('suite') }),
    command('account.settle', { accountId: 'suite', amount: 25_000, payments: cash }),
    command('account.close', { id: 'suite' }, { at }),
    command('account.close', { id: 'villa', carryTo: { accountId: 'agency' }, reason: 'Their bill' }, { at }),
    // The bill is settled, so the refund becomes a credit.
    command(
      'account.settle',
      { accountId: 'agency', amount: 25_000, payments: [{ methodId: 'cash', amount: 25_000 }] },
      { at },
    ),
  ]
  expect(await owner('POST /api/commands', { commands })).toMatchObject([200, { rejected: [] }])
  // Passing the etag of the last answer makes this a sync. If nothing has to be sent, the answer
  // has no state, and accounts and names are undefined.
  const known = async (tag = '') => {
    const [, { etag, state }] = await till('GET /api/bootstrap', undefined, { 'if-none-match': `"${tag}"` })
    const { accounts, history } = (state ?? {}) as Partial<State>
    return { etag: String(etag), accounts: accounts?.map(({ id }) => id), names: history?.accountNames }
  }
  const { etag, accounts, names } = await known()
  // The agency's bill still names the former account.
  expect([accounts, names]).toEqual([['agency'], { villa: 'Villa' }])
  const back = { saleId: 's', lines: [{ lineId: 1, quantity: 1 }], payments: on('suite'), reason: 'Cold' }
  // The refund puts 25,000 back on the suite, which was at zero, so the guest now has a credit.
  // This is the till's own command, yet it must not be answered with 304, because the till doesn't
  // hold the closed account.
  expect(await push(command('sale.refund', back, { actor: 'ana', grant }))).toEqual([200])
  expect((await known(etag)).accounts).toEqual(['suite', 'agency'])
})

test('a new till first gets today’s sales, and the earlier ones with its next sync', async () => {
  const { push, owner, grant, clock } = await openTill()
  const daysAgo = (days: number) => new Date(clock.now - days * 86_400_000).toISOString()
  await push(coffeeSale({ grant, at: daysAgo(3) }), coffeeSale({ grant }))
  const [, first] = await owner('GET /api/bootstrap', undefined, { 'x-tobrena-forms': 'recent' })
  expect(first.state).toMatchObject({ sales: [{ at: daysAgo(0) }], history: { begins: true, partial: true } })
  // The same etag without the header for recent sales brings both sales. A first download that was
  // only partial must therefore never count as up to date.
  const [, next] = await owner('GET /api/bootstrap', undefined, { 'if-none-match': `"${first.etag}"` })
  expect((next.state as State).sales).toHaveLength(2)
  expect(next.state).not.toHaveProperty('history.begins')
  expect(await owner('GET /api/bootstrap', undefined, { 'if-none-match': `"${next.etag}"` })).toEqual([304, {}])

  // The first download of a new day doesn't include the previous one.
  clock.now += 86_400_000
  const morning = async (forms: string) => {
    const [, { state }] = await owner('GET /api/bootstrap', undefined, { 'x-tobrena-forms': forms })
    return (state as State).sales.length
  }
  expect([await morning('recent'), await morning('')]).toEqual([0, 2])
})

test('a sync downloads only the changes since the last one, or everything after a restart or several days', async () => {
  const { push, owner, till, grant, restart, clock, browser, key } = await openTill()
  const forms = { 'x-tobrena-forms': 'pieces changes' }
  // Builds the caller's state as a till does: readPull combines the answer with the last state if
  // it holds only changes. Without a last pull the header contains the text "undefined", which
  // matches no etag, so the whole state comes back.
  const pull = async (last: { tag: string; state: State } | null, caller = owner) => {
    const [, body] = await caller('GET /api/bootstrap', undefined, { ...forms, 'if-none-match': `"${last?.tag}"` })
    const { state } = readPull(body, last)
    return { whole: 'state' in body, tag: String(body.etag), state: state as State }
  }
  const first = await pull(null)
  await push(coffeeSale({ grant }), coffeeSale({ grant }))
  await owner('POST /api/commands', { commands: [command('settings.update', { logoDataUrl: PHOTO })] })
  const second = await pull(first)
  expect(second.state.sales).toHaveLength(2)
  expect(second.state.settings.logoDataUrl).toBe(PHOTO)
  // Applying the changes to the old state must give exactly what a full download gives, not just
  // the same number of sales.
  expect(second.state).toEqual((await owner('GET /api/bootstrap'))[1].state)
  expect([first.whole, second.whole]).toEqual([true, false])

  // Also if another browser of the owner's has asked often meanwhile.
  const phone = browser()
  await phone('POST /api/session', { token: key })
  const earlier = await pull(null, phone)
  // The owner's first browser syncs after each of five sales, while the phone's last pull was made
  // at two. The phone still gets only the changes and arrives at 2 + 5 = 7 sales.
  for (let last = second, sales = 0; sales < 5; sales++) {
    await push(coffeeSale({ grant }))
    last = await pull(last)
  }
  const later = await pull(earlier, phone)
  expect([later.whole, later.state.sales.length]).toEqual([false, 7])
  await push(coffeeSale({ grant }))
  restart()
  // The tag is from before the restart, so the server can't tell what has changed since and sends
  // all 8 sales.
  const third = await pull(second)
  expect([third.whole, third.state.sales.length]).toEqual([true, 8])

  // The server forgets what it sent to devices that don't come back.
  clock.now += 4 * 86_400_000
  await push(coffeeSale({ grant }))
  await pull(null, till)
  const fourth = await pull(third)
  expect([fourth.whole, fourth.state.sales.length]).toEqual([true, 9])
})

test('a till gets the balance of an old gift card or voucher after a refund to it', async () => {
  const targets = { itemIds: ['coffee'], categoryIds: [], tags: [] }
  const { push, till, owner, grant, clock } = await openTill({
    staff: [{ id: 'ana', name: 'Ana', role: 'manager', active: true }],
    items: [item('coffee', 25_000), valueItem('voucher', 25_000, { type: 'units', units: 1, bearer: true, targets })],
  })
  const [gift, voucher] = [cardRef('GIFTCARD1'), cardRef('VOUCHER1')]
  const inCash = { payments: [{ methodId: 'cash', amount: 25_000 }] }
  const at = new Date(clock.now - 40 * 86_400_000).toISOString()
  const commands = [
    command('settings.update', { prepaid: { enabled: true } }, { at }),
    command('prepaid.issue', { code: gift, amount: 25_000, ...inCash }, { at }),
    command('sale.complete', { lines: [{ itemId: 'voucher', quantity: 1, code: voucher }], ...inCash }, { at }),
  ]
  expect(await owner('POST /api/commands', { commands })).toMatchObject([200, { rejected: [] }])
  // The first sale takes the whole 25,000 from the gift card. The second uses the voucher's single
  // unit for the coffee and so needs no payment. Both balances are then 0.
  await push(
    coffeeSale({ grant }, { id: 's', payments: [{ methodId: 'value:prepaid', amount: 25_000, code: gift }] }),
    coffeeSale(
      { grant },
      { id: 'v', lines: [{ itemId: 'coffee', quantity: 1, redeem: { code: voucher } }], payments: [] },
    ),
  )
  const known = async (tag = '') => {
    const [, { etag, state }] = await till('GET /api/bootstrap', undefined, { 'if-none-match': `"${tag}"` })
    const time = new Date(clock.now).toISOString()
    // The balances are computed from the state that the till received, so they are right only if
    // that state includes the old card's entries. After a 304 there is no state, and left is
    // undefined.
    const left = state && [
      prepaidBalance(state as State, cardAccount(gift), time),
      unitsBalance(state as State, cardAccount(voucher), time),
    ]
    return { etag: String(etag), left }
  }
  const first = await known()
  expect(first.left).toEqual([0, 0])
  // Paying the sale in cash instead gives the gift card its 25,000 back, while the voucher stays
  // at 0. Refunding the other sale then returns the voucher's unit, with no money involved.
  await push(command('sale.repay', { saleId: 's', ...inCash, reason: 'Wrong button' }, { actor: 'ana', grant }))
  const second = await known(first.etag)
  expect(second.left).toEqual([25_000, 0])
  const back = { saleId: 'v', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
  await push(command('sale.refund', back, { actor: 'ana', grant }))
  expect((await known(second.etag)).left).toEqual([25_000, 1])
})

test('a till gets the due dates of old charges after it changed a stay or cancelled a settlement', async () => {
  const { push, till, owner, grant, clock } = await openTill({
    staff: [{ id: 'ana', name: 'Ana', role: 'manager', active: true }],
    customers: [{ id: 'budi', name: 'Budi' }],
    paymentMethods: [...shop().paymentMethods, { id: 'tab', name: 'Tab', type: 'account', active: true }],
  })
  const inDays = (days: number) => new Date(clock.now + days * 86_400_000).toISOString()
  // Makes a sale of 40 days ago that is put on an account: either one named in the payment, as for
  // the room, or that of the customer named in the sale, as for budi.
  const charge = (data: object, account = {}) => {
    const payments = [{ methodId: 'tab', amount: 25_000, ...account }]
    return coffeeSale({ at: inDays(-40), actor: 'owner' }, { ...data, payments })
  }
  const inCash = { amount: 25_000, payments: [{ methodId: 'cash', amount: 25_000 }] }
  const commands = [
    command('account.open', { id: 'room', kind: 'folio', label: 'Room', to: inDays(5) }, { at: inDays(-40) }),
    charge({}, { accountId: 'room' }),
    charge({ customerId: 'budi' }),
    command('account.settle', { id: 'paid', customerId: 'budi', ...inCash }, { at: inDays(-40) }),
    coffeeSale({ actor: 'owner' }),
  ]
  expect(await owner('POST /api/commands', { commands })).toMatchObject([200, { rejected: [] }])
  const known = async (tag = '') => {
    const [, { etag, state }] = await till('GET /api/bootstrap', undefined, { 'if-none-match': `"${tag}"` })
    const { room, 'cust:budi': budi } = (state as State | undefined)?.history?.carryDues ?? {}
    // A customer's own account has the key cust: followed by the customer's id. The result pairs
    // the due date of the room's oldest listed charge with the number of budi's open ones.
    return { etag: String(etag), dues: [room?.[0]?.dueAt, budi?.length] }
  }
  const first = await known()
  // The room's charge is due when the stay ends, in 5 days. Budi's was settled, so nothing is
  // listed for him. Extending the stay to 9 days must move the due date of the existing charge as
  // well.
  expect(first.dues).toEqual([inDays(5), undefined])
  expect(await push(command('account.update', { id: 'room', to: inDays(9) }, { actor: 'ana', grant }))).toEqual([200])
  const second = await known(first.etag)
  expect(second.dues).toEqual([inDays(9), undefined])
  const mistake = { saleId: 'paid', reason: 'Typed twice' }
  // Cancelling the settlement opens budi's charge of 25,000 again, so one due entry appears for
  // him, and the room's date stays as it was.
  expect(await push(command('account.unsettle', mistake, { actor: 'ana', grant }))).toEqual([200])
  expect((await known(second.etag)).dues).toEqual([inDays(9), 1])
})
