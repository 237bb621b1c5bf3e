/*
 * Checks account access from the outside: sign-in, invitations, resets, two-factor codes and the
 * rights of a signed-in account. Requests go through browser functions that take a route and a
 * body and return the status with the answer, and a browser stays signed in between its calls.
 * Tests that depend on time move clock.now by hand, and those that need a link take its token from
 * the collected mails. The order of steps within a test matters, since each builds on the
 * sessions, links and codes left by the one before.
 */
import { expect, test } from 'vitest'
import { command } from '../../../shared/testing/shop.ts'
import { coffeeSale, createTestShop, openOffice, PASSWORD } from '../../testing.ts'
import { codeAt, stepAt } from './totp.ts'

test('an account is signed out if its role or stores change', async () => {
  const { mia, owner } = await openOffice()
  // Shows that the session worked before the change, so that the 401 below can only come from it.
  expect(await mia('GET /api/bootstrap')).toMatchObject([200, { principal: { kind: 'staff', staffId: 'mia' } }])
  const moved = command('entity.upsert', { id: 'mia', storeIds: ['beach'], storeRoles: null }, { entity: 'staff' })
  expect(await owner('POST /api/commands', { commands: [moved] })).toMatchObject([200, {}])
  expect(await mia('GET /api/bootstrap')).toMatchObject([401, { code: 'SESSION_REVOKED' }])
})

test('an owner’s account can add tills without a setup code until its sign-in expires', async () => {
  const { owner, browser, clock } = await openOffice()
  // The account gets its password first, then signs in from a browser of its own, apart from the
  // one that holds the owner's session.
  await owner('POST /api/accounts/password', { staffId: 'owner', password: PASSWORD })
  const account = browser()
  await account('POST /api/session/account', { account: 'owner', password: PASSWORD, deviceId: 'desk' })
  const enrol = (deviceId: string) => account('POST /api/devices/enroll', { deviceId, storeId: 'main' })
  expect(await enrol('till-2')).toMatchObject([200, {}])
  // Only the clock changes between the two attempts, so the 403 is due to the age of the sign-in.
  clock.now += 31 * 86_400_000
  expect(await enrol('till-3')).toMatchObject([403, {}])
})

test('a refund from the office needs approval if its member is only a cashier in the store of the sale', async () => {
  const { push, grant, ...made } = await openOffice()
  const sold = coffeeSale({ grant })
  await made.till('POST /api/commands', { commands: [sold] })
  // The refund has to name the sale by its id, which is read from the shop's state after the till
  // has sent it.
  const [sale] = made.shop().state.sales
  const refund = { saleId: sale?.id, lines: [{ lineId: 1, quantity: 1 }], reason: 'Returned' }
  expect(await push('sale.refund', refund)).toBe('APPROVAL_REQUIRED')
})

test('a manager of only one store can change prices from the office', async () => {
  const { owner, browser } = await openOffice()
  // Ana is promoted before she signs in, because a change of role ends the sessions of an account,
  // as the first test shows.
  const promoted = command('entity.upsert', { id: 'ana', storeRoles: { beach: 'manager' } }, { entity: 'staff' })
  await owner('POST /api/commands', { commands: [promoted] })
  await owner('POST /api/accounts/password', { staffId: 'ana', password: PASSWORD })
  const ana = browser()
  await ana('POST /api/session/account', { account: 'ana', password: PASSWORD, deviceId: 'laptop' })
  const dearer = command('entity.upsert', { id: 'coffee', price: 26_000 }, { entity: 'items', actor: 'ana' })
  // The command has to carry the device id of the session, 'laptop'. The next test shows that
  // another id is refused.
  expect(await ana('POST /api/commands', { commands: [{ ...dearer, deviceId: 'laptop' }] })).toMatchObject([200, {}])
})

test('an account can’t send commands in the name of a till', async () => {
  const { push } = await openOffice()
  expect(await push('entity.upsert', { id: 'c', name: 'Budi' }, { entity: 'customers' })).toBe('accepted')
  // The customer and the member are the same as above; only the device id differs, so that alone
  // causes the refusal.
  expect(await push('entity.upsert', { id: 'c' }, { entity: 'customers', deviceId: 'till-1' })).toBe('FORBIDDEN')
})

test('a new owner’s key signs out all browsers that used the old one', async () => {
  const { browser, key, newKey } = createTestShop()
  const owner = browser()
  await owner('POST /api/session', { token: key })
  expect((await owner('GET /api/bootstrap'))[0]).toBe(200)
  // The browser keeps what it got for the old key, and its next request fails without any
  // sign-out.
  newKey()
  expect((await owner('GET /api/bootstrap'))[0]).toBe(401)
})

/**
 * Works because sendLink puts the address last in the text and the letters contain no earlier
 * 'http'. If no mail was sent, the text is empty and new URL throws, which fails the test.
 */
const tokenIn = (text = '') => new URL(text.slice(text.indexOf('http'))).searchParams.get('t')

test('two-factor codes are the same as in authenticator apps', () => {
  // A test vector of RFC 6238: the secret "12345678901234567890" at 1111111109 seconds.
  expect(codeAt('GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ', stepAt(1_111_111_109_000))).toBe('081804')
})

test('an invited manager can set a password once, and only with the newest link', async () => {
  const { owner, browser, mails, shop } = await openOffice()
  const invited = { name: 'Komang', email: 'komang@shop.example', role: 'manager', language: 'id', storeIds: ['beach'] }
  expect(await owner('POST /api/accounts/invites', invited)).toMatchObject([200, {}])
  const [, { invites }] = await owner('GET /api/accounts/invites')
  const [{ staffId }] = invites as [{ staffId: string }]
  expect(invites).toMatchObject([{ name: 'Komang', status: 'pending' }])
  // With a staffId the same invitation is sent again, which ends the first link and leaves two
  // mails.
  await owner('POST /api/accounts/invites', { staffId })

  // The subject is Indonesian because the invitation was made with language 'id'.
  expect(mails[0]?.subject).toBe('Owner mengundang Anda ke Tobrena')
  const komang = browser()
  const [first, second] = mails.map(({ text }) => tokenIn(text))
  const accept = (token = second) => komang('POST /api/accounts/invite/accept', { token, password: PASSWORD })
  expect(await accept(first)).toMatchObject([410, { code: 'TOKEN_INVALID' }])
  expect(await accept()).toMatchObject([200, { account: 'komang@shop.example' }])
  // The invitation saves the inactive member in the owner's name; accepting it saves them as
  // active in their own. Sending it again saves no member, so these two entries are adjacent.
  expect(
    shop()
      .state.audit.slice(-2)
      .map(({ actor }) => actor),
  ).toEqual(['owner', staffId])
  // Accepting drops all links of the member, so the token that has just worked is refused.
  expect(await accept()).toMatchObject([410, { code: 'TOKEN_INVALID' }])
  // The capital K checks that case doesn't matter in the address.
  const signIn = { account: 'Komang@shop.example', password: PASSWORD, deviceId: 'd' }
  expect(await komang('POST /api/session/account', signIn)).toMatchObject([200, { principal: { staffId } }])
  expect(await komang('GET /api/accounts/invites')).toMatchObject([403, {}])
  // An accepted invitation leaves the list instead of staying there with another status.
  expect(await owner('GET /api/accounts/invites')).toEqual([200, { invites: [] }])
})

test('an expired invitation link can be requested again, unless the owner revoked the invitation', async () => {
  const { owner, browser, mails, clock } = await openOffice()
  await owner('POST /api/accounts/invites', { name: 'Komang', email: 'komang@shop.example', role: 'manager' })
  const ask = () => browser()('POST /api/accounts/reset', { account: 'Komang@shop.example' })
  const check = () => browser()('POST /api/accounts/link', { kind: 'invite', token: tokenIn(mails.at(-1)?.text) })
  // Eight days is one more than an invitation lasts.
  clock.now += 8 * 86_400_000
  expect((await check())[0]).toBe(410)
  // The reset route also sends open invitations again, found by their address, so an invited
  // person needs no password yet to ask.
  await ask()
  expect((await check())[0]).toBe(200)

  const [, { invites }] = await owner('GET /api/accounts/invites')
  await owner('POST /api/accounts/invites/revoke', (invites as [object])[0])
  // A day passes so that the ten-minute limit between mails can't be what holds this one back. The
  // second link would still have six days left, so its 410 comes from the revocation.
  clock.now += 86_400_000
  await ask()
  expect([mails.length, (await check())[0]]).toEqual([2, 410])
})

test('an address can be invited again until its invitation is accepted', async () => {
  const { owner, shop } = await openOffice()
  const invite = (storeIds: string[]) =>
    owner('POST /api/accounts/invites', { name: 'Komang', email: 'komang@shop.example', role: 'manager', storeIds })
  await invite(['main'])
  const [, { invites }] = await owner('GET /api/accounts/invites')
  await owner('POST /api/accounts/invites/revoke', (invites as [object])[0])
  expect(await invite(['beach'])).toEqual([200, { ok: true }])
  // A revoked invitation still leads to its inactive member, whose id is used again. Hence there
  // is one Komang, with the new store, and not two.
  expect(shop().state.staff.filter(({ name }) => name === 'Komang')).toMatchObject([{ storeIds: ['beach'] }])
})

test('an account must set up two-factor sign-in if the shop requires it, and each code works once', async () => {
  const { owner, browser, clock } = await openOffice()
  await owner('POST /api/accounts/2fa/policy', { required: 'dashboard' })
  await owner('POST /api/accounts/password', { staffId: 'ana', password: PASSWORD })
  const cashier = { email: 'ana', password: PASSWORD }
  expect(await browser()('POST /api/app/signin', cashier)).toMatchObject([403, { code: 'ACCOUNT_ROLE_DENIED' }])
  const mia = browser()
  // Each call starts a new challenge, which the second step needs along with a code.
  const password = () => mia('POST /api/session/account', { account: 'mia', password: PASSWORD, deviceId: 'd' })
  const second = (challenge: unknown, code: unknown) => mia('POST /api/session/account/2fa', { challenge, code })

  const [, due] = await password()
  expect(due).toMatchObject({ twoFactor: 'enroll' })
  // The setup keeps the secret in the challenge, so the code has to be sent with the same
  // challenge to turn two-factor sign-in on.
  const [, { secret }] = await mia('POST /api/session/account/2fa/setup', { challenge: due.challenge })
  const code = codeAt(String(secret), stepAt(clock.now))
  const [status, { recoveryCodes }] = await second(due.challenge, code)
  expect([status, recoveryCodes]).toMatchObject([200, { length: 10 }])

  const [, { twoFactor, challenge }] = await password()
  expect(twoFactor).toBe('verify')
  // The clock hasn't moved, so the code still fits the present time and is refused only because it
  // was used.
  expect(await second(challenge, code)).toMatchObject([403, { code: 'TWO_FACTOR_INVALID' }])
  const [spare] = recoveryCodes as string[]
  // A wrong code leaves the challenge open, so it can be tried again with a recovery code.
  expect((await second(challenge, spare))[0]).toBe(200)
  // Success used up the former challenge, so a new one is needed to show that the recovery code
  // itself is spent.
  expect(await second((await password())[1].challenge, spare)).toMatchObject([403, { code: 'TWO_FACTOR_INVALID' }])
  expect(await mia('POST /api/accounts/2fa/disable', { currentPassword: PASSWORD, code })).toMatchObject([409, {}])
})

test('a password reset needs a confirmed email address, and signs out the account’s browsers', async () => {
  const { owner, mia, browser, mails } = await openOffice()
  const changed = command('entity.upsert', { id: 'mia', email: 'mia@shop.example' }, { entity: 'staff' })
  await owner('POST /api/commands', { commands: [changed] })
  const anyone = browser()
  // Returns the answer with the number of mails so far, since the answer alone doesn't tell
  // whether one was sent.
  const ask = async (account: string) => [await anyone('POST /api/accounts/reset', { account }), mails.length]
  // An unconfirmed address gets no reset link, since it may be mistyped.
  expect([await ask('nobody'), await ask('mia@shop.example')]).toEqual(Array(2).fill([[200, { ok: true }], 1]))
  await anyone('POST /api/accounts/verify', { token: tokenIn(mails[0]?.text) })
  // The clock stands still, yet this mail isn't held back: the refused request above never got as
  // far as noting a time for the limit.
  expect(await ask('mia@shop.example')).toEqual([[200, { ok: true }], 2])
  // Signs in anew after the change of address, so that the 401 at the end is due to the reset.
  await mia('POST /api/session/account', { account: 'mia', password: PASSWORD, deviceId: 'desk' })
  const chosen = { token: tokenIn(mails[1]?.text), password: 'another long one' }
  expect((await anyone('POST /api/accounts/reset/confirm', chosen))[0]).toBe(200)
  expect(await mia('GET /api/bootstrap')).toMatchObject([401, {}])
})

test('a new email address replaces the old one for sign-in once it is confirmed', async () => {
  const { owner, browser, mails } = await openOffice()
  const change = (email: string) => {
    const commands = [command('entity.upsert', { id: 'mia', email }, { entity: 'staff' })]
    return owner('POST /api/commands', { commands })
  }
  // The first address is confirmed too, because only then is it a sign-in name that the second can
  // replace.
  await change('old@shop.example')
  const confirm = () => browser()('POST /api/accounts/verify', { token: tokenIn(mails.at(-1)?.text) })
  await confirm()
  await change('new@shop.example')
  const signIn = async (account: string) =>
    (await browser()('POST /api/session/account', { account, password: PASSWORD, deviceId: 'd' }))[0]
  // Until the new address is confirmed, the former one still opens the account and the new one is
  // unknown.
  expect([await signIn('old@shop.example'), await signIn('new@shop.example')]).toEqual([200, 403])
  expect(mails.map(({ to }) => to)).toEqual(['old@shop.example', 'new@shop.example'])
  await confirm()
  expect([await signIn('old@shop.example'), await signIn('new@shop.example')]).toEqual([403, 200])
})

test('the app can become a till with an account, but only in the account’s own stores', async () => {
  const { browser } = await openOffice()
  const app = browser()
  const [, { ticket, stores, hasPin }] = await app('POST /api/app/signin', { email: 'mia', password: PASSWORD })
  expect([stores, hasPin]).toEqual([[{ id: 'beach', name: 'beach' }], true])
  const enrol = (storeId: string) => app('POST /api/app/enroll', { ticket, storeId, deviceId: 'tablet', name: 'Bar' })
  // A refused store doesn't use up the ticket: the same one succeeds for 'beach' next, and only
  // then is it spent.
  expect(await enrol('main')).toMatchObject([403, { code: 'NO_ENROLLABLE_STORE' }])
  const [, { token, apiUrl }] = await enrol('beach')
  expect(apiUrl).toBe('http://shop')
  expect(await enrol('beach')).toMatchObject([403, { code: 'ENROLL_TICKET_INVALID' }])
  // The token is sent in a header here, as the enrolled app would do.
  expect((await app('GET /api/bootstrap', undefined, { authorization: `Bearer ${token}` }))[0]).toBe(200)
})
