/*
 * Sends requests to a test shop as its owner, a till, Mia or a new browser, and checks what is
 * refused and with which code. A call gives the status and the body. `push` sends a command: after
 * `openOffice` it gives 'accepted' or the error code, after `openTill` the status and the code.
 * Tests open a shop of their own, and the steps within a test build on each other, because
 * sign-ins, commands and the clock change that same shop. Many refusals are paired with a similar
 * request that must succeed, so that a server that refuses everything fails too.
 */
import { expect, test } from 'vitest'
import { rightsVersion } from '../shared/schemas/role-rights.ts'
import type { State } from '../shared/state/model.ts'
import { command, item } from '../shared/testing/shop.ts'
import { approvalWithProof, verifyPin, withProof } from '../web/device/pin-crypto.ts'
import { coffeeSale, openOffice, openTill, PASSWORD, PIN } from './testing.ts'

/**
 * Access, tried by a manager who wants more than she may have. Mia runs the beach shop, and is a cashier in the main
 * one.
 */

const pulledState = ([, { state }]: [number, { state?: unknown }]) => state as State

test('an account gets only the sales of its own stores, and neither accounts nor tills get PIN hashes', async () => {
  const { mia, owner, till, grant, browser } = await openOffice()
  const sold = coffeeSale({ grant })
  const mailed = command('receipt.email', { saleId: sold.id, to: 'guest@example.com' }, { actor: 'ana', grant })
  expect(await till('POST /api/commands', { commands: [sold, mailed] })).toMatchObject([200, { rejected: [] }])
  const copy = pulledState(await mia('GET /api/bootstrap'))
  expect([copy.sales, copy.receiptRequests, copy.history?.partial]).toEqual([[], [], true])
  // Asking directly must not show more than the copy does, neither by the sale's id nor by its
  // store. The answer is an empty list, not an error.
  for (const query of [`id=${sold.id}`, 'storeId=main']) {
    expect(await mia(`GET /api/sales?${query}`)).toMatchObject([200, { sales: [] }])
  }
  // Plain objects inherit a property named `constructor`, so looking up the report kind in one
  // could find a function. It has to count as an unknown kind.
  expect(await mia('GET /api/reports?kind=constructor&storeId=beach')).toMatchObject([501, {}])

  const ownerIn = (state: State) => state.staff.find(({ id }) => id === 'owner')!
  // Checks the PIN against the state that was sent, so it can succeed only if that copy holds a
  // usable hash.
  const opens = (state: State) => verifyPin(PIN, ownerIn(state))
  const copies = [
    copy,
    ...(await Promise.all([till, owner].map(async (call) => pulledState(await call('GET /api/bootstrap'))))),
  ]
  // The order is Mia, the till, the owner. The last one shows that the PIN itself is right, so the
  // other two fail because of what their copies lack.
  expect(await Promise.all(copies.map(opens))).toEqual([false, false, true])
  // The returned version matches what the account sees of the approver, until the PIN changes.
  const approver = { staffId: 'owner', pin: PIN, deviceId: 'desk' }
  const [, { rightsVersion: version }] = await mia('POST /api/staff/grant', approver)
  // Mia's copy is masked, and the version worked out from it must still equal the server's. If
  // masking changed it, a grant would look outdated as soon as it was given.
  expect(rightsVersion(copy, ownerIn(copy))).toBe(version)
  const changed = command('entity.upsert', { id: 'owner', pinHash: 'a'.repeat(64) }, { entity: 'staff' })
  await owner('POST /api/commands', { commands: [changed] })
  const now = pulledState(await mia('GET /api/bootstrap'))
  expect(rightsVersion(now, ownerIn(now))).not.toBe(version)

  // A PIN set by an owner's account also comes back masked.
  await owner('POST /api/accounts/password', { staffId: 'owner', password: PASSWORD })
  const account = browser()
  const signIn = { account: 'owner', password: PASSWORD, deviceId: 'laptop' }
  await account('POST /api/session/account', signIn)
  const [, { etag }] = await account('GET /api/bootstrap')
  const own = { actor: 'owner', deviceId: 'laptop' }
  const set = command('entity.upsert', { id: 'ana', pinHash: 'b'.repeat(64) }, { entity: 'staff', ...own })
  await account('POST /api/commands', { commands: [set] })
  // The etag is from before the PIN change. With a 304, the laptop would keep its old copy, so a
  // changed PIN must change the etag even though the hash isn't shown.
  expect((await account('GET /api/bootstrap', undefined, { 'if-none-match': `"${etag}"` }))[0]).toBe(200)
})

test('an account acts only as its own staff member, with the member’s role in each affected store', async () => {
  const table3 = { id: 'table-3', storeId: 'beach', zoneId: 'z', name: '3', capacity: 2, sortOrder: 0, active: true }
  const { mia, push, till, owner, grant: ofAna } = await openOffice({ restaurantTables: [table3] })
  const approver = { staffId: 'owner', pin: PIN, deviceId: 'desk' }
  const [, { grant }] = await mia('POST /api/staff/grant', approver)
  const dearer = (more: object) => push('entity.upsert', { id: 'coffee', price: 1 }, { entity: 'items', ...more })
  // The grant is real, made with the owner's PIN on Mia's own connection. It still doesn't let her
  // account send commands in the owner's name.
  expect(await dearer({ actor: 'owner', grant })).toBe('STAFF_ACTOR_MISMATCH')
  // She is a manager in the named shop, but a cashier in the one that the money comes from.
  const signed = { actor: 'ana', deviceId: 'till-1', grant: ofAna }
  const table = { id: 't1', name: 'Table 1', lines: [{ itemId: 'coffee', quantity: 1 }] }
  const part = { id: 'p1', ticketId: 't1', methodId: 'cash', amount: 5_000 }
  const commands = [command('ticket.save', table, signed), command('ticket.pay', part, signed)]
  expect(await till('POST /api/commands', { commands })).toMatchObject([200, { rejected: [] }])
  // `storeId` is only what the command claims. The payment was taken at the till of the main shop,
  // and that decides which of Mia's roles counts.
  const back = { paymentId: 'p1', reason: 'Changed their mind', storeId: 'beach' }
  expect(await push('ticket.refundPayment', back)).toBe('STAFF_PERMISSION_DENIED')

  // She no longer works in that shop, so she may not release its bills either.
  const moved = command('entity.upsert', { id: 'mia', storeIds: ['beach'], storeRoles: null }, { entity: 'staff' })
  await owner('POST /api/commands', { commands: [moved] })
  // With a new session, the refusals below are about the store and not about an old sign-in.
  await mia('POST /api/session/account', { account: 'mia', password: PASSWORD, deviceId: 'desk' })
  expect(await push('ticket.unbill', { ticketId: 't1' })).toBe('STAFF_STORE_DENIED')
  // The command's own id is that of a table at the beach, where Mia may act. The store has to come
  // from the bill in `ticketId`, not from whatever else that id matches.
  expect(await push('ticket.unbill', { ticketId: 't1' }, { id: table3.id })).toBe('STAFF_STORE_DENIED')
})

test('a manager can’t apply the stock count of another store, not even at a till', async () => {
  const { browser, owner, shop } = await openOffice({ items: [item('beans', 0, { trackStock: true })] })
  const [, { ticket }] = await browser()('POST /api/app/signin', { email: 'mia', password: PASSWORD })
  const tablet = browser()
  const [, { token }] = await tablet('POST /api/app/enroll', { ticket, storeId: 'beach', deviceId: 'tablet' })
  await tablet('POST /api/session', { token })
  const [, { grant }] = await tablet('POST /api/staff/grant', { staffId: 'mia', pin: PIN, deviceId: 'tablet' })
  // The owner submits a count for the store, and Mia applies it from the beach tablet. Gives the
  // error code, or undefined if it was accepted. The store's id is also the document's, which
  // keeps the two counts apart.
  const review = async (storeId: string) => {
    const counted = command('staff.count.submit', { id: storeId, storeId, lines: [{ itemId: 'beans', quantity: 7 }] })
    await owner('POST /api/commands', { commands: [counted] })
    const signed = { actor: 'mia', deviceId: 'tablet', grant: String(grant) }
    const applied = command('staff.document.review', { id: storeId, decision: 'apply' }, signed)
    return (await tablet('POST /api/commands', { commands: [applied] }))[1].code
  }
  expect([await review('main'), await review('beach')]).toEqual(['STAFF_PERMISSION_DENIED', undefined])
  // There is no entry for `main`, so the refused count has changed nothing.
  expect(shop().state.items[0]?.stockByStore).toEqual({ beach: 7 })
})

test('a manager can’t change, transfer or close the accounts of another store', async () => {
  const staff = [
    { id: 'owner', name: 'Owner', role: 'owner', active: true },
    { id: 'mia', name: 'Mia', role: 'manager', active: true, storeIds: ['beach'] },
  ]
  const { owner, push } = await openOffice({ staff })
  const rooms = ['main', 'beach'].map((id) =>
    command('account.open', { id: `room-${id}`, kind: 'folio', label: id, storeIds: [id] }),
  )
  // This account names no store, so it isn't Mia's to claim for the beach, as the third change
  // below tries.
  const agency = command('account.open', { id: 'agency', kind: 'agent', label: 'Agency' })
  expect((await owner('POST /api/commands', { commands: [...rooms, agency] }))[0]).toBe(200)
  const why = { reason: 'Mine' }
  // Each change reaches past the beach in another way: by the account itself, by its new stores,
  // by its parent, or by the account that money comes from or goes to. Checking only the first
  // account that a command names would let some of them through.
  const changes: ReadonlyArray<readonly [type: string, data: object]> = [
    ['account.update', { id: 'room-main', creditLimit: 1 }],
    ['account.update', { id: 'room-beach', storeIds: ['main'] }],
    ['account.update', { id: 'agency', storeIds: ['beach'] }],
    ['account.update', { id: 'room-beach', parentId: 'room-main' }],
    ['account.transfer', { fromAccountId: 'room-main', toAccountId: 'room-beach', ...why }],
    ['account.close', { id: 'room-beach', carryTo: { accountId: 'room-main' }, ...why }],
    ['statement.email', { accountId: 'room-main', recipient: 'mia@shop.example' }],
  ]
  for (const [type, data] of changes) expect(await push(type, data), type).toBe('STAFF_STORE_DENIED')
  // The same account closes without `carryTo`, so the refusal above was about where the balance
  // would go.
  expect(await push('account.close', { id: 'room-beach' })).toBe('accepted')
})

test('reducing an order that is ready needs an approval, also if only the command has the order’s id', async () => {
  const settings = { orders: { enabled: true } } as State['settings']
  const { owner, push, grant } = await openTill({ settings, customers: [{ id: 'rina', name: 'Rina' }] })
  const order = { kind: 'order', customerId: 'rina', dueAt: '2026-03-07T09:30:00.000Z' }
  const cups = (quantity: number) => ({ ...order, lines: [{ itemId: 'coffee', quantity }] })
  const made = [
    command('engagement.save', { ...cups(2), id: 'o1' }),
    command('engagement.status', { id: 'o1', status: 'ready' }),
  ]
  expect((await owner('POST /api/commands', { commands: made }))[0]).toBe(200)
  const signed = { actor: 'ana', grant }
  // The id `o1` is on the command here, while its data has none. The server must still find the
  // saved order and see that two cups become one.
  const fewer = command('engagement.save', cups(1), { ...signed, id: 'o1' })
  expect(await push(fewer)).toEqual([409, 'APPROVAL_REQUIRED'])
  // No order has the id `o2`, so this makes a new one with one cup. Nothing is reduced, and no
  // approval is needed.
  expect(await push({ ...fewer, id: 'o2' })).toEqual([200])
})

test('the activity log includes changes that a manager has backdated', async () => {
  const { owner, push } = await openOffice()
  const setPrice = (price: number, more = {}) =>
    push('entity.upsert', { id: 'coffee', price }, { entity: 'items', ...more })
  expect([await setPrice(24_000), await setPrice(1, { at: '2026-02-20T04:00:00.000Z' })]).toEqual([
    'accepted',
    'accepted',
  ])
  const { audit } = pulledState(await owner('GET /api/bootstrap'))
  // The match also compares the length of the list, so both changes must be there and nothing
  // else.
  expect(audit.map(({ data }) => data?.changes)).toMatchObject([[{ to: 24_000 }], [{ to: 1 }]])
})

test('an approval from a till’s queue can’t be reused for another sale, discount or sign-in', async () => {
  const { till, push, grant } = await openTill()
  const [, { grant: ofOwner }] = await till('POST /api/staff/grant', { staffId: 'owner', pin: PIN, deviceId: 'till-1' })
  const sold = (percent: number) => {
    const discount = { type: 'percent', value: percent, name: 'Friend' }
    // 250 is one percent of 25,000, so the payment covers what the discount leaves: 12,500 at 50
    // percent and 2,500 at 90.
    return coffeeSale({ grant }, { discount, payments: [{ methodId: 'cash', amount: 250 * (100 - percent) }] })
  }
  const first = sold(50)
  const actions = [{ action: 'discount' as const, percent: 50, limit: 20 }]
  const approval = await approvalWithProof(first, { staffId: 'owner', actions, grant: String(ofOwner) })
  // Raises the approved percentage but keeps the proof that was made for 50.
  const more = { ...approval, actions: [{ ...actions[0]!, percent: 90 }] }
  // The untouched approval covers 50 percent, which is too little for this sale, so one is still
  // required. The edited approval on the next line no longer fits its proof, which gives another
  // code.
  expect(await push({ ...sold(90), id: first.id, approval })).toEqual([409, 'APPROVAL_REQUIRED'])
  expect(await push({ ...sold(90), id: first.id, approval: more })).toEqual([409, 'APPROVAL_GRANT_INVALID'])
  // The discount is the approved one, but the sale has an id of its own, and the proof belongs to
  // the first sale.
  expect(await push({ ...sold(50), approval })).toEqual([409, 'APPROVAL_GRANT_INVALID'])
  // Tries the approval's proof as the owner's sign-in for a sale without a discount.
  expect(await push(coffeeSale({ actor: 'owner', grant: String(approval.grant) }))).toEqual([
    409,
    'STAFF_GRANT_INVALID',
  ])
  // The refused attempts have neither used up the approval nor taken the sale's id, so the real
  // sale still goes through.
  expect(await push({ ...first, approval })).toEqual([200])
})

test('the stored proof of a sale is valid for that sale only, also on a server restored from a backup', async () => {
  const { till, owner, key, journal, restart, push } = await openTill()
  // Marks where the backup ends. Ana's sign-in and the sale come later, so cutting the journal
  // here removes what they wrote to it.
  const copy = journal.rows.length
  const [, { grant }] = await till('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'till-1' })
  const sold = coffeeSale({ id: 'sold', grant: String(grant) })
  expect(await push(sold)).toEqual([200])
  // Replaces the grant with a proof for this sale, which is what a till keeps in its queue.
  const remembered = await withProof(sold)
  ;(journal.rows as unknown[]).splice(copy)
  restart()
  // Another sale with the same proof is refused, although the restored server has never seen the
  // first one.
  expect(await push({ ...coffeeSale(), grant: remembered.grant as string })).toEqual([409, 'STAFF_GRANT_INVALID'])
  // The command already carries a proof, and `withProof` runs on it again. The result must still
  // be valid, since a till may send a queued sale more than once.
  expect(await push(await withProof(remembered))).toEqual([200])

  // This backup is from before the till was enrolled, so its owner connects it again.
  ;(journal.rows as unknown[]).splice(journal.rows.findIndex(({ kind }) => kind === 'device'))
  restart()
  await owner('POST /api/session', { token: key })
  // The till's own connection is gone with its journal row, so the owner sends the sale. The proof
  // has to hold without that row.
  expect(await owner('POST /api/commands', { commands: [remembered] })).toMatchObject([200, { accepted: ['sold'] }])
})

test('a till’s command is refused if its id is reserved for the server', async () => {
  const { push, grant } = await openTill()
  // The grant is valid, so only the id can be the reason for the refusal.
  expect(await push(coffeeSale({ grant, id: 'server:mail:letter' }))).toEqual([409, 'SERVER_COMMAND'])
})

test('a new device can’t take the id of a till, and a revoked till can’t read anything', async () => {
  const { owner, browser, till, shop, restart, revoke } = await openOffice()
  const account = browser()
  // The owner's key opened these, so they are in no list of tills. Mia was the first to work at the second one.
  const [, { grant }] = await owner('POST /api/staff/grant', { staffId: 'mia', pin: PIN, deviceId: 'counter-2' })
  const signed = { actor: 'mia', deviceId: 'counter-2', grant: String(grant) }
  // Leaves `counter` and `counter-2` known to the server just by commands, both with and without a
  // staff member as sender.
  const commands = [{ deviceId: 'counter' }, signed, { deviceId: 'counter-2' }].map((sender) =>
    command('entity.upsert', { id: 'coffee', price: 1 }, { entity: 'items', ...sender }),
  )
  expect((await owner('POST /api/commands', { commands }))[0]).toBe(200)
  for (const deviceId of ['till-1', 'counter', 'counter-2']) {
    const signIn = { account: 'mia', password: PASSWORD, deviceId }
    const [, { principal }] = await account('POST /api/session/account', signIn)
    // The sign-in isn't refused. The browser gets another id, which may not even contain the one
    // it asked for.
    expect(principal).toMatchObject({ staffId: 'mia', deviceId: expect.not.stringContaining(deviceId) })
    const [, { ticket }] = await account('POST /api/app/signin', { email: 'mia', password: PASSWORD })
    const [, made] = await account('POST /api/app/enroll', { ticket, storeId: 'beach', deviceId })
    expect([made.storeId, made.deviceId === deviceId]).toEqual(['beach', false])
  }
  // Enrolling for the beach under this id has not moved the real till out of the main shop.
  expect(shop().devices.get('till-1')?.storeId).toBe('main')
  const [, made] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  const enrol = { code: made.code, deviceId: 'counter' }
  // No list of tills has it, so there is nothing to revoke first.
  const denied = { code: 'FORBIDDEN' }
  expect(await browser()('POST /api/devices/enroll', { ...enrol, storeId: 'main' })).toMatchObject([403, denied])
  const other = { deviceId: expect.not.stringContaining('counter') }
  // The refused attempt did not use up the code. Without `storeId` it connects the browser, again
  // under another id.
  expect(await browser()('POST /api/devices/enroll', enrol)).toMatchObject([200, other])

  expect((await till('GET /api/bootstrap'))[0]).toBe(200)
  // The error for an unknown name lists the tills that exist. The next line then finds `Bar` in
  // lower case.
  expect(() => revoke('Kitchen')).toThrow('Bar (till-1)')
  revoke('bar')
  // The revocation must be in the journal, or the till would be let in again after a restart.
  restart()
  expect((await till('GET /api/bootstrap'))[0]).toBe(401)
  const [, { devices }] = await owner('GET /api/fleet')
  expect(devices).toContainEqual(expect.objectContaining({ id: 'till-1', active: false }))
  // If the till is found, it gets a new key. The old one stays revoked.
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  expect((await browser()('POST /api/devices/enroll', { code, deviceId: 'till-1' }))[0]).toBe(200)
  expect((await till('GET /api/bootstrap'))[0]).toBe(401)
})

test('a new phone can’t take the id of a browser that is only used for clocking in', async () => {
  const settings = { plugins: { team: { enabled: true } } } as unknown as State['settings']
  const { owner, browser } = await openTill({ settings })
  const [, { grant }] = await owner('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'counter' })
  const signed = { actor: 'ana', deviceId: 'counter', grant: String(grant) }
  // Clocking in is the only command from `counter`, so its id has to count as taken without any
  // sale or change of an item.
  const punch = command('staff.clock.in', { storeId: 'main' }, signed)
  expect((await owner('POST /api/commands', { commands: [punch] }))[0]).toBe(200)
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main', profile: 'waiter' })
  const [, phone] = await browser()('POST /api/devices/enroll', { code, deviceId: 'counter' })
  expect(phone).toMatchObject({ storeId: 'main', deviceId: expect.not.stringContaining('counter') })
})

test('a till can’t use the grants, receipt numbers or id of another till', async () => {
  const { owner, browser, till, grant, push } = await openTill()
  // Ties the receipt prefix `K7` to the first till.
  await push(coffeeSale({ grant }, { number: 'K7-1' }))
  const newCode = async () => (await owner('POST /api/devices/enroll-code', { storeId: 'main' }))[1].code
  const second = browser()
  // Fetches a new code for each attempt, so that a refusal is about the id and not about a used
  // code.
  const enrol = async (deviceId: string) => second('POST /api/devices/enroll', { code: await newCode(), deviceId })
  expect(await enrol('till-1')).toMatchObject([409, { code: 'ENROLL_CODE_DEVICE_TAKEN' }])
  await second('POST /api/session', { token: (await enrol('till-2'))[1].token })
  const signIn = { staffId: 'ana', pin: PIN, deviceId: 'till-2' }
  const [, { grant: own }] = await second('POST /api/staff/grant', signIn)
  // Gives the error code, or undefined if the sale was accepted. The arguments can replace the
  // sender's id, the grant and the receipt number.
  const sell = async (more: object, data = {}) =>
    (await second('POST /api/commands', { commands: [coffeeSale({ deviceId: 'till-2', ...more }, data)] }))[1].code
  expect(await sell({ grant })).toBe('STAFF_GRANT_INVALID')
  expect(await sell({ grant: own }, { number: 'K7-2' })).toBe('RECEIPT_PREFIX_TAKEN')
  expect(await sell({ grant: own, deviceId: 'till-1' })).toBe('FORBIDDEN')
  const [, { rows }] = await owner('GET /api/rejections')
  // The third sale claimed to come from `till-1`, but the rejection is listed under the device
  // that sent it.
  expect((rows as Array<{ deviceId: string }>).map(({ deviceId }) => deviceId)).toEqual(['till-2', 'till-2', 'till-2'])
  // With its own grant, id and number, the second till can sell.
  expect(await sell({ grant: own })).toBeUndefined()
  expect((await till('GET /api/bootstrap'))[0]).toBe(200)
})

test.each([
  ['whose address changed', { email: 'new@shop.example' }],
  ['who left the team', { active: false }],
])('a password reset link no longer works for somebody %s', async (_who, change) => {
  const { owner, browser, mails } = await openOffice()
  const write = (data: object) =>
    owner('POST /api/commands', { commands: [command('entity.upsert', { id: 'mia', ...data }, { entity: 'staff' })] })
  // Takes the link from the second line of the newest mail, so it must be called before another
  // mail is sent.
  const token = () => new URL(mails.at(-1)!.text.split('\n')[1]!).searchParams.get('t')
  await write({ email: 'mia@shop.example' })
  await browser()('POST /api/accounts/verify', { token: token() })
  await browser()('POST /api/accounts/reset', { account: 'mia@shop.example' })
  const link = { token: token(), kind: 'reset' }
  // The link is good until the change, so the 410 below is not about a broken link.
  expect((await browser()('POST /api/accounts/link', link))[0]).toBe(200)
  await write(change)
  expect((await browser()('POST /api/accounts/link', link))[0]).toBe(410)
})

test('leaving the team ends an app sign-in, and a new email address ends an open invitation', async () => {
  const { owner, browser, mails } = await openOffice()
  const write = (data: object) =>
    owner('POST /api/commands', { commands: [command('entity.upsert', { ...data }, { entity: 'staff' })] })
  const app = browser()
  const [, { ticket }] = await app('POST /api/app/signin', { email: 'mia', password: PASSWORD })
  await write({ id: 'mia', active: false })
  const enrol = { ticket, storeId: 'beach', deviceId: 'tablet' }
  // The ticket was given while Mia was active, so enrolling has to check her again and not rely on
  // the sign-in.
  expect(await app('POST /api/app/enroll', enrol)).toMatchObject([403, { code: 'ENROLL_TICKET_INVALID' }])

  await owner('POST /api/accounts/invites', { name: 'Komang', email: 'komang@shop.example', role: 'manager' })
  const [, { invites }] = await owner('GET /api/accounts/invites')
  const [{ staffId }] = invites as [{ staffId: string }]
  const token = (text = '') => new URL(text.slice(text.indexOf('http'))).searchParams.get('t')
  const check = () => browser()('POST /api/accounts/link', { kind: 'invite', token: token(mails.at(-1)?.text) })
  expect((await check())[0]).toBe(200)
  await write({ id: staffId, email: 'komang.b@shop.example' })
  expect((await check())[0]).toBe(410)
  await browser()('POST /api/accounts/reset', { account: 'komang@shop.example' })
  // The one mail is the invitation. Neither the new address nor the reset request for the old one
  // has sent anything.
  expect(mails).toHaveLength(1)
  expect((await owner('GET /api/accounts/invites'))[1].invites).toMatchObject([{ status: 'revoked' }])
  await owner('POST /api/accounts/invites', { staffId })
  // Inviting by `staffId` uses the new address, and `check` now reads the link from this second
  // mail.
  expect([mails.at(-1)?.to, (await check())[0]]).toEqual(['komang.b@shop.example', 200])
})

test('PIN guesses at one till stay limited over days, and don’t block sign-in at another till', async () => {
  const { till, clock, owner, browser } = await openTill()
  const guess = (pin = '0000') => till('POST /api/staff/grant', { staffId: 'ana', pin, deviceId: 'till-1' })
  let checked = 0
  for (let hour = 0; hour < 24 * 7; hour++) {
    // A 403 means that the PIN was compared and was wrong. Of 24 × 7 × 10 = 1,680 guesses, fewer
    // than 30 may get that far.
    for (let turn = 0; turn < 10; turn++) if ((await guess())[0] === 403) checked += 1
    clock.now += 3_600_000
  }
  expect(checked).toBeLessThan(30)
  // Limits hold 10,000 names.
  for (let id = 0; id <= 10_000; id++) {
    await till('POST /api/staff/grant', { staffId: `invented-${id}`, pin: '0000', deviceId: 'till-1' })
  }
  // The 10,001 invented names are one more than the limits hold, and must not push out Ana's
  // entry. Even her right PIN has to wait at this till.
  expect((await guess(PIN))[0]).toBe(429)
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  const other = browser()
  const [, { token }] = await other('POST /api/devices/enroll', { code, deviceId: 'till-2' })
  await other('POST /api/session', { token })
  const signIn = { staffId: 'ana', pin: PIN, deviceId: 'till-2' }
  expect((await other('POST /api/staff/grant', signIn))[0]).toBe(200)
})

test('a manager can add twenty tills at once, and then only one a day', async () => {
  const { browser, clock } = await openOffice()
  const addTill = async (deviceId: string) => {
    // Each attempt has a new browser and a new ticket, so the limit has to follow the account.
    const [, { ticket }] = await browser()('POST /api/app/signin', { email: 'mia', password: PASSWORD })
    return (await browser()('POST /api/app/enroll', { ticket, storeId: 'beach', deviceId }))[0]
  }
  for (let turn = 0; turn < 20; turn++) expect(await addTill(`tablet-${turn}`)).toBe(200)
  expect(await addTill('one-more')).toBe(429)
  clock.now += 86_400_000
  // One day gives back one till, and the first call uses it. The calls run in order, so the second
  // is refused.
  expect([await addTill('next-day'), await addTill('too-soon')]).toEqual([200, 429])
  // Months later, two waiters begin on the same day.
  clock.now += 60 * 86_400_000
  // Unused days add up, so after 60 of them two tills on one day are fine.
  expect([await addTill('phone-1'), await addTill('phone-2')]).toEqual([200, 200])
})

test('a password or key that isn’t text is refused as wrong', async () => {
  const { browser } = await openOffice()
  // Turning this object into text throws a TypeError, because its own `toString` is null. It
  // survives JSON, so a careless conversion would end in a server error and not in a 403.
  const noText = { toString: null }
  const payload = Buffer.from(JSON.stringify({ mark: noText })).toString('base64url')
  expect(await browser()('POST /api/session/account', { account: 'mia', password: noText })).toMatchObject([403, {}])
  expect(await browser()('POST /api/session', { token: `${payload}.x` })).toMatchObject([403, {}])
})

test('a customer display connects with the right code after a thousand wrong ones, and only once', async () => {
  const { till, browser } = await openTill()
  const claim = async (code: unknown) => (await browser()('POST /api/display/claim', { code }))[0]
  const [, { code }] = await till('POST /api/display/pair', { tillId: 'till-1' })
  // Wrong codes must not lock the pairing, or anybody could keep a display from connecting.
  for (let turn = 0; turn < 1_000; turn++) await claim('AAAAAAA')
  expect([await claim(code), await claim(code)]).toEqual([200, 404])
})

test('a phone’s very long search text doesn’t block the server, and a very long id isn’t stored', async () => {
  const customers = Array.from({ length: 3_000 }, (_, index) => ({ id: `c${index}`, name: 'A', active: true }))
  const { owner, browser } = await openTill({ customers })
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main', profile: 'waiter' })
  const phone = browser()
  const [, { token }] = await phone('POST /api/devices/enroll', { code, deviceId: 'phone' })
  await phone('POST /api/session', { token })
  const [, { grant }] = await phone('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'phone' })
  // Measures CPU time, since a busy machine takes longer.
  const before = process.cpuUsage()
  // The text has 100,000 words. Comparing each with 3,000 customers would take 300 million steps.
  await phone('POST /api/customers/seek', { text: 'a '.repeat(100_000), grant })
  // The value is in microseconds, so the limit is one second.
  expect(process.cpuUsage(before).user).toBeLessThan(1_000_000)

  // The second id has 5,000 characters.
  const ids = ['paper', 'paper'.repeat(1_000)]
  const commands = ids.map((id) => command('receipt.issue', {}, { id, actor: 'ana', deviceId: 'phone' }))
  await phone('POST /api/commands', { commands })
  // The short id shows that refused commands are remembered. The long one was sent with it, but is
  // in neither list.
  expect(await phone('POST /api/relay/known', { ids })).toEqual([200, { known: [], refused: ['paper'] }])
})
