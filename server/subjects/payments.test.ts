/*
 * Drives payments through the HTTP routes of a test shop, from attempt or share to receipt, refund
 * or payout, and checks what the exception list shows at each stage. The first tests use a fake
 * provider whose transactions the owner plays; the later ones use card slips, QR payments and cash
 * that tills report themselves. Steps within a test build on each other, so their order matters.
 * Several tests move the shop's clock forward before they read the list, because a refused payment
 * isn't shown to others at once.
 */
import { expect, test } from 'vitest'
import { shiftExpected, shiftMethodExpected } from '../../shared/cash/expected.ts'
import { PAYMENT_PRESETS } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { command } from '../../shared/testing/shop.ts'
import { coffeeSale, openOffice, openTill, PIN } from '../testing.ts'

/**
 * The provider is a fake one, so a test decides when a payment succeeds by posting a deed to its
 * transaction.
 */
const TERMINAL = { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true } as const
/**
 * 25,000 is the price of one coffee in these tests, so a request pays for exactly one.
 */
const paymentRequest = { staffId: 'ana', methodId: 'terminal', amount: 25_000 }

test('a provider payment can be used only once, and can’t be refunded by a cashier', async () => {
  const { till, push, grant, owner } = await openTill({
    settings: { orders: { enabled: true } } as State['settings'],
    customers: [{ id: 'rina', name: 'Rina', active: true }],
    paymentMethods: [...PAYMENT_PRESETS, TERMINAL] as State['paymentMethods'],
  })
  // `more` comes last, so a test can override the defaults, for example to ask for a refund.
  const start = (more: object) => till('POST /api/payments/attempts', { ...paymentRequest, grant, ...more })
  // Has the shape of a deposit, which is a receipt with its own amount and payments.
  const paid = (attemptId: string) => ({
    amount: 25_000,
    payments: [{ methodId: 'terminal', amount: 25_000, attemptId }],
  })
  const byAna = { actor: 'ana', grant }
  const order = { kind: 'order', customerId: 'rina', dueAt: '2026-03-07T09:30:00.000Z' }
  const ordered = (deposit: object) =>
    command('engagement.save', { ...order, lines: [{ itemId: 'coffee', quantity: 2 }], deposit }, byAna)

  // The attempt names r1, the id of the deposit's receipt and not of the order. That is how the
  // deposit can claim it below.
  await start({ id: 'attempt-1', saleId: 'r1' })
  // Tills can't confirm payments in the provider's name.
  const play = 'POST /api/provider/transactions/attempt-1'
  expect((await till(play, { deed: 'pay' }))[0]).toBe(403)
  // The attempt exists but hasn't succeeded yet, and that is checked before anything else about
  // it.
  expect(await push(ordered({ id: 'r1', ...paid('attempt-1') }))).toEqual([409, 'PAYMENT_NOT_CONFIRMED'])
  await owner(play, { deed: 'pay' })
  // An attempt that nobody started is a mismatch, not an unconfirmed payment.
  expect(await push(ordered(paid('made-up-1')))).toEqual([409, 'PAYMENT_ATTEMPT_MISMATCH'])
  expect(await push(ordered({ id: 'r1', ...paid('attempt-1') }))).toEqual([200])
  const { payments } = paid('attempt-1')
  // The sale even has the same id as the deposit, but the attempt is allocated by now, and that
  // check comes before the match.
  expect(await push(coffeeSale(byAna, { id: 'r1', payments }))).toEqual([409, 'PAYMENT_ALREADY_ALLOCATED'])
  // The request carries Ana's valid grant, so what is refused is the refund itself.
  expect(await start({ id: 'refund-1', kind: 'refund', refundOf: 'attempt-1' })).toMatchObject([403, {}])
})

test('a manager can’t resolve the payment exceptions or stock counts of another store', async () => {
  // Mia manages another store than `main`. Here `push` takes a type and data, and gives the error
  // code alone.
  const { mia, push, till, owner, grant } = await openOffice()
  const write = (entity: string, data: object) => command('entity.upsert', { ...data }, { entity })
  const beer = { id: 'beer', name: 'Beer', price: 30_000, trackStock: true }
  // The method and the item must exist before the till can count the beer or start a payment with
  // the terminal.
  await owner('POST /api/commands', { commands: [write('paymentMethods', TERMINAL), write('items', beer)] })
  const count = { id: 'count', storeId: 'main', lines: [{ itemId: 'beer', quantity: 5 }] }
  const commands = [command('staff.count.submit', count, { actor: 'ana', grant })]
  expect((await till('POST /api/commands', { commands }))[0]).toBe(200)
  // The count was accepted from Ana's till in `main`, so the refusal concerns who reviews it.
  expect(await push('staff.document.review', { id: 'count', decision: 'apply' })).toBe('STAFF_PERMISSION_DENIED')

  await till('POST /api/payments/attempts', {
    ...paymentRequest,
    grant,
    id: 'attempt-1',
    saleId: 's1',
    storeId: 'main',
  })
  // The provider reports the payment twice. The counter of 1 below shows that this doesn't make a
  // second entry.
  for (const deed of ['pay', 'pay']) await owner('POST /api/provider/transactions/attempt-1', { deed })
  const [, { exceptions }] = await till('GET /api/payments/exceptions')
  const [{ id }] = exceptions as [{ id: string }]
  // Reading isn't refused: the list is just empty for her.
  expect(await mia('GET /api/payments/exceptions')).toEqual([200, { exceptions: [] }])
  const settled = { resolution: 'written_off', note: 'Nobody knows' }
  // Knowing the entry's id doesn't help her, since resolving checks the store as well.
  expect((await mia(`POST /api/payments/exceptions/${id}/resolve`, settled))[0]).toBe(403)

  // The exception is part of the daily summary and of the fleet page.
  await till('POST /api/fleet/report', { hardware: { attention: [{ requestId: 'slip-1', state: 'outcome_unknown' }] } })
  const told = async (storeId: string) =>
    String((await owner(`GET /api/digest?storeId=${storeId}&day=2026-03-02`))[1].text)
  const { incidents } = (await owner('GET /api/fleet'))[1] as { incidents: { counters: object; rows: object[] } }
  expect(incidents.counters).toMatchObject({ print: 1, payment: 1 })
  // `toMatchObject` also compares the length of arrays, so there are exactly two incidents: the
  // unknown print and the payment.
  expect(incidents.rows).toMatchObject([{ source: 'slip-1' }, { label: 'Terminal', action: 'payment.resolve' }])
  // The summary is in Indonesian: one print and one payment need attention.
  expect(await told('main')).toContain('1 cetak · 1 pembayaran')
  expect(await told('beach')).not.toContain('pembayaran,')
  await owner(`POST /api/payments/exceptions/${id}/resolve`, settled)
  // Resolving takes away the payment alone; the print with the unknown outcome still counts.
  expect(await told('main')).toContain('1 cetak · 0 pembayaran')
})

test('a till can cancel its own payment request, but not one of another store', async () => {
  const { owner, till, browser, grant } = await openOffice()
  // The code carries the store, so the till that enrols with it belongs to `beach`.
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'beach' })
  // A browser with a session of its own, so the two tills don't share a login.
  const second = browser()
  const [, { token }] = await second('POST /api/devices/enroll', { code, deviceId: 'till-2' })
  await second('POST /api/session', { token })
  const terminal = command('entity.upsert', { ...TERMINAL }, { entity: 'paymentMethods' })
  await owner('POST /api/commands', { commands: [terminal] })
  // Ana signs in again at the second till, which gets its own grant to use in its requests.
  const [, signed] = await second('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'till-2' })
  const who = { staffId: 'ana', grant: signed.grant }
  await second('POST /api/payments/attempts', {
    ...paymentRequest,
    ...who,
    id: 'attempt-1',
    saleId: 's1',
    storeId: 'beach',
  })
  // The same cashier and method, but started at the first till and in `main`.
  await till('POST /api/payments/attempts', {
    ...paymentRequest,
    grant,
    id: 'attempt-2',
    saleId: 's2',
    storeId: 'main',
  })
  // Asks from the second till for both attempts, so the store is what differs between them.
  const cancel = async (id: string) => (await second(`POST /api/payments/attempts/${id}/cancel`, who))[0]
  expect([await cancel('attempt-1'), await cancel('attempt-2')]).toEqual([200, 403])
})

test('a provider refund is accepted only in the store of its payment, and listed until a receipt has it', async () => {
  // The second store exists so that a refund can be asked for in the wrong one.
  const stores = ['main', 'beach'].map((id) => ({ id, name: id }))
  const { till, push, grant, owner, clock } = await openTill({
    stores,
    paymentMethods: [...PAYMENT_PRESETS, TERMINAL] as State['paymentMethods'],
  })
  const startAndPay = async (id: string, saleId: string) => {
    await till('POST /api/payments/attempts', { ...paymentRequest, grant, id, saleId })
    await owner(`POST /api/provider/transactions/${id}`, { deed: 'pay' })
  }
  // Gives the error code if there is one, otherwise the status, so that one value tells the
  // result.
  const startRefund = async (id: string, refundOf: string, more = {}) => {
    const body = { methodId: 'terminal', amount: 25_000, kind: 'refund', refundOf, id, ...more }
    const [status, { code }] = await owner('POST /api/payments/attempts', body)
    return code ?? status
  }
  // Each call moves the clock on by an hour, so entries that are held back at first are listed by
  // then.
  const told = async () => {
    clock.now += 3_600_000
    const [, { exceptions }] = await owner('GET /api/payments/exceptions')
    return (exceptions as Array<{ code: string; attemptId: string }>).map((row) => [row.code, row.attemptId])
  }
  const paidBy = (attemptId: string) => [{ methodId: 'terminal', amount: 25_000, attemptId }]
  const byAna = { actor: 'ana', grant }

  await startAndPay('paid-1234', 's1')
  expect(await push(coffeeSale(byAna, { id: 's1', payments: paidBy('paid-1234') }))).toEqual([200])
  // Everything but the store fits the payment, so the store alone causes the mismatch.
  expect(await startRefund('back-0000', 'paid-1234', { storeId: 'beach' })).toBe('PAYMENT_ATTEMPT_MISMATCH')
  // A till that doesn't know the receipt asks for a refund of the payment alone.
  expect(await startRefund('back-0000', 'paid-1234')).toBe('PAYMENT_ALREADY_ALLOCATED')
  // Naming the sale that holds the payment is what makes this refund acceptable, unlike the one
  // before.
  expect(await startRefund('back-1234', 'paid-1234', { saleId: 's1' })).toBe(200)
  // A refund can't be the source of another refund.
  expect(await startRefund('back-5678', 'back-1234')).toBe('PAYMENT_NOT_CONFIRMED')
  // paid-1234 isn't listed, since receipt s1 counts it. The refund is, because no receipt names it
  // yet.
  expect(await told()).toEqual([['REFUND_WITHOUT_RECEIPT', 'back-1234']])

  // A refunded payment can't pay for a sale.
  await startAndPay('paid-5678', 's2')
  // Checks for one entry among others, because back-1234 is still listed too.
  expect(await told()).toContainEqual(['SETTLED_OTHERWISE', 'paid-5678'])
  expect(await startRefund('back-5678', 'paid-5678')).toBe(200)
  // The refusal is a mismatch and not `PAYMENT_ALREADY_ALLOCATED`: no receipt has the payment, but
  // it has a refunded amount.
  expect(await push(coffeeSale(byAna, { id: 's2', payments: paidBy('paid-5678') }))).toEqual([
    409,
    'PAYMENT_ATTEMPT_MISMATCH',
  ])

  // Names s1 as the original sale, which holds paid-1234, the payment that back-1234 returns. Both
  // links are needed for the refund to match.
  const refund = { saleId: 's1', reason: 'Cold', lines: [{ lineId: 1, quantity: 1 }], payments: paidBy('back-1234') }
  const [status, body] = await owner('POST /api/commands', { commands: [command('sale.refund', refund)] })
  // The answer lists refused commands apart from its status, so both are checked.
  expect([status, body.rejected]).toEqual([200, []])
  // Nothing is left: back-1234 has its receipt, and paid-5678 was returned by back-5678.
  expect(await told()).toEqual([])
})

test('a provider payment can pay a share, or its sale after somebody marked the payment as allocated', async () => {
  const { till, push, grant, owner, clock } = await openTill({
    paymentMethods: [...PAYMENT_PRESETS, TERMINAL] as State['paymentMethods'],
  })
  const byAna = { actor: 'ana', grant }
  const startAndPay = async (id: string, saleId: string) => {
    await till('POST /api/payments/attempts', { ...paymentRequest, grant, id, saleId })
    await owner(`POST /api/provider/transactions/${id}`, { deed: 'pay' })
  }
  // Returns whole entries, because a later step needs the id of one to resolve it.
  const told = async () => {
    clock.now += 3_600_000
    return (await owner('GET /api/payments/exceptions'))[1].exceptions as Array<{ id: string; code: string }>
  }
  // The payment starts before its order has an id.
  await startAndPay('attempt-1', 's1')
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 2 }]
  // The attempt names sale s1 and no table. It may still pay this share, because `ticket.pay`
  // accepts attempts without a table.
  const share = { id: 'attempt-1', ticketId: 't1', methodId: 'terminal', amount: 25_000, attemptId: 'attempt-1' }
  // Both commands go in one push, the order first, since the share needs its table.
  expect(await push(command('ticket.save', { id: 't1', lines }, byAna), command('ticket.pay', share, byAna))).toEqual([
    200,
  ])
  // The share is paid back in cash although it came through the provider. The empty list below
  // shows that the attempt isn't owed again.
  const back = command('ticket.refundPayment', { paymentId: 'attempt-1', methodId: 'cash', reason: 'Left early' })
  await owner('POST /api/commands', { commands: [back] })
  expect(await told()).toEqual([])

  // Nobody sends a receipt for this one, so it becomes an entry.
  await startAndPay('attempt-2', 's2')
  const [entry] = await told()
  const resolution = { resolution: 'allocated', note: 'Ana’s till is offline' }
  await owner(`POST /api/payments/exceptions/${entry?.id}/resolve`, resolution)
  const payments = [{ methodId: 'terminal', amount: 25_000, attemptId: 'attempt-2' }]
  // The resolution `allocated` says that a receipt exists somewhere. It must not block that
  // receipt when the till comes online and sends it.
  expect(await push(coffeeSale(byAna, { id: 's2', payments }))).toEqual([200])
  expect(await told()).toEqual([])

  // The guest shows the same slip at two tills.
  const slip = { ticketId: 't1', methodId: 'edc-bca', amount: 25_000, reference: '481516' }
  // These shares name no attempt, so the provider check passes over them. The reference on the
  // slip is what gives the repeat away.
  await owner('POST /api/commands', { commands: [command('ticket.pay', slip, { deviceId: 'till-2' })] })
  expect(await push(command('ticket.pay', slip, byAna))).toEqual([409, 'PAYMENT_ALREADY_ALLOCATED'])
})

test('a till opened with the owner’s key doesn’t list its own refused payments as exceptions', async () => {
  const { till, owner, clock } = await openTill({ paymentMethods: PAYMENT_PRESETS as never })
  // Table t1 is never saved in this test, so the share can't be accepted.
  const slip = { ticketId: 't1', methodId: 'edc-bca', amount: 25_000, reference: '481516' }
  // The command names the device that sent it, and the list is later asked for by that name.
  const share = command('ticket.pay', slip, { deviceId: 'first' })
  await owner('POST /api/commands', { commands: [share] })
  clock.now += 60_000
  const exceptionsAt = async (asks: typeof till, deviceId: string) =>
    (await asks(`GET /api/payments/exceptions?deviceId=${deviceId}`))[1]
  // The owner's session names the sending till, which settles the payment by itself and so doesn't
  // see it as an exception.
  expect(await exceptionsAt(owner, 'first')).toEqual({ exceptions: [] })
  expect(await exceptionsAt(owner, 'office')).toMatchObject({ exceptions: [{ id: share.id }] })
  // A till's own session isn't taken for another device, whatever the query says, so it sees the
  // entry.
  expect(await exceptionsAt(till, 'first')).toMatchObject({ exceptions: [{ id: share.id }] })
})

test('the money of a refused payment can be returned at any till, but only once', async () => {
  // Two tills are needed: `till` sends the payment that is refused, and `other` reads the list as
  // somebody else.
  const { till, push, grant, owner, browser, clock } = await openTill({ paymentMethods: PAYMENT_PRESETS as never })
  const byAna = { actor: 'ana', grant }
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  const other = browser()
  const [, { token }] = await other('POST /api/devices/enroll', { code, deviceId: 'till-2', name: 'Door' })
  await other('POST /api/session', { token })
  const order = (type: string, data: object) => command(type, { ...data })
  const table = { ticketId: 't1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 1 }] }
  // The order matters: both tables must exist before they are merged, and the sale then closes t1.
  // Shift `day` is opened for the payout further on.
  await owner('POST /api/commands', {
    commands: [
      order('ticket.save', { id: 't1', name: 'Table 1', lines: table.lines }),
      order('ticket.save', { id: 't2', name: 'Table 2', lines: [{ id: 'l2', itemId: 'coffee', quantity: 1 }] }),
      order('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' }),
      order('sale.complete', { ...table, payments: [{ methodId: 'cash', amount: 50_000 }] }),
      order('shift.open', { id: 'day', staffId: 'owner' }),
    ],
  })
  // The money came in shift `morning`, while the payout below is made from `day`. The two must not
  // be mixed up.
  const slip = { ticketId: 't1', methodId: 'edc-bca', amount: 25_000, reference: '481516', shiftId: 'morning' }
  const share = command('ticket.pay', slip, byAna)
  expect(await push(share)).toEqual([409, 'TICKET_CLOSED'])

  const read = async (asks = other) => (await asks('GET /api/payments/exceptions'))[1]
  // The till may still settle it by itself.
  expect(await read()).toEqual({ exceptions: [] })
  clock.now += 60_000
  const came = [{ methodId: 'edc-bca', amount: 25_000 }]
  // The entry has the id of the refused command, so the payout can name the money by it.
  const entry = { id: share.id, attempt: came[0], came, by: 'Ana', shiftId: 'morning', atCounter: true }
  expect(await read()).toMatchObject({ exceptions: [{ ...entry, table: 'Table 1' }] })
  // The sending till isn't shown its own refused payment, however long it waits.
  expect(await read(till)).toEqual({ exceptions: [] })

  // Also where the owner's key opened it, which names no till.
  expect((await owner('GET /api/payments/exceptions?deviceId=till-1'))[1]).toEqual({ exceptions: [] })

  // `moneyId` links the cash to the refused share, `came` says how the money was paid, and
  // `cameIn` in which shift.
  const back = { shiftId: 'day', type: 'out', amount: 25_000, moneyId: share.id, came, cameIn: 'morning' }
  const payOut = async () => (await owner('POST /api/commands', { commands: [command('cash.move', back)] }))[1].code
  // The payouts run one after the other. The first has no error code, so it was accepted; the
  // second finds the money gone.
  expect([await payOut(), await payOut()]).toEqual([undefined, 'PAYMENT_ALREADY_REFUNDED'])
  expect(await read()).toEqual({ exceptions: [] })
  expect(await owner('GET /api/rejections')).toMatchObject([200, { rows: [{}, { settled: 'returned' }] }])
  // The till sends the share again, without knowing of the payout.
  expect(await push(share)).toEqual([409, 'PAYMENT_ALREADY_REFUNDED'])

  // The same slip in a new command is money of its own, so the payout of the first share doesn't
  // settle it.
  const second = command('ticket.pay', slip, byAna)
  await push(second)
  clock.now += 60_000
  const resolution = { resolution: 'allocated', note: 'The same slip' }
  expect(await owner(`POST /api/payments/exceptions/${second.id}/resolve`, resolution)).toEqual([200, { ok: true }])
  // The office's decision reaches the sending till as `settled`, which is separate from the
  // exceptions.
  expect(await read(till)).toEqual({ exceptions: [], settled: [{ id: second.id, how: 'repaid' }] })
  await till(`POST /api/rejections/${second.id}/settled`, { how: 'repaid' })
  // Once the till has confirmed it, the notice isn't repeated.
  expect(await read(till)).toEqual({ exceptions: [] })

  // The till sends a part of the share again, twice. The remainders are listed apart, and nothing twice.
  const third = command('ticket.pay', slip, byAna)
  await push(third)
  // The ids are built from the third share's id, which marks the new commands as parts of the same
  // money.
  await push(command('ticket.pay', { ...slip, amount: 15_000 }, { ...byAna, id: `${third.id}-rest` }))
  await push(command('ticket.pay', { ...slip, amount: 4_000 }, { ...byAna, id: `${third.id}-rest2` }))
  clock.now += 60_000
  // 25,000 − 15,000 − 4,000 leaves 6,000 for the share itself. The three entries add up to the
  // 25,000 that came, so no part counts twice.
  const amounts = [6_000, 15_000, 4_000]
  expect(await read()).toMatchObject({ exceptions: amounts.map((amount) => ({ attempt: { amount } })) })
})

test('only the part of a card slip that is on no receipt is returned, and the shift expects the whole slip', async () => {
  const { push, grant, owner, clock, shop } = await openTill({ paymentMethods: PAYMENT_PRESETS as never })
  const slip = { methodId: 'edc-bca', reference: 'BCA' }
  const table = { ticketId: 't1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 1 }] }
  const order = command('ticket.save', { id: 't1', lines: table.lines })
  // The receipt books 25,000 of the slip and closes the table.
  const sale = command('sale.complete', { ...table, id: 's1', shiftId: 'day', payments: [{ ...slip, amount: 25_000 }] })
  const opening = command('shift.open', { id: 'day', staffId: 'ana' })
  await owner('POST /api/commands', { commands: [opening, order, sale] })
  // The same slip arrives again with its whole amount, 40,000, after the table was closed.
  const share = command('ticket.pay', { ...slip, ticketId: 't1', amount: 40_000 }, { actor: 'ana', grant })
  expect(await push(share)).toEqual([409, 'TICKET_CLOSED'])
  clock.now += 60_000
  const read = async () => (await owner('GET /api/payments/exceptions'))[1].exceptions
  // The entry points to the similar slip that is already booked, so that people can see how much
  // is left over.
  expect(await read()).toMatchObject([{ like: { booked: { methodId: 'edc-bca', amount: 25_000 } } }])

  // 40,000 on the slip less the 25,000 on the receipt leaves 15,000 to return.
  const came = [{ methodId: 'edc-bca', amount: 15_000 }]
  const back = { shiftId: 'day', type: 'out', amount: 15_000, moneyId: share.id, came, cameIn: 'day' }
  await owner('POST /api/commands', { commands: [command('cash.move', back)] })
  expect(await read()).toEqual([])
  const { state } = shop()
  const [day] = state.shifts as [State['shifts'][number]]
  // The drawer paid out 15,000 and took no cash, hence −15,000. The card method expects 25,000
  // from the receipt and the 15,000 that came besides, because the payout was in cash and the slip
  // still stands.
  expect([shiftExpected(state, day), shiftMethodExpected(state, day, 'edc-bca')]).toEqual([-15_000, 40_000])
})

test('cash that was given back with a refused sale isn’t owed again, and is subtracted from the drawer', async () => {
  const { push, grant, owner, clock, shop } = await openTill({ paymentMethods: PAYMENT_PRESETS as never })
  const byAna = { actor: 'ana', grant }
  // `expectedPaid` tells the server which sum the till believes was already paid in shares.
  const table = { ticketId: 't1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 1 }], expectedPaid: 10_000 }
  const order = command('ticket.save', { id: 't1', lines: table.lines })
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'edc-bca', amount: 10_000, reference: 'BCA' })
  // The share of 10,000 and this 15,000 in cash pay the whole coffee, so the table is closed
  // before the late sale arrives.
  const rest = command('sale.complete', { ...table, payments: [{ methodId: 'cash', amount: 15_000 }] })
  await owner('POST /api/commands', {
    commands: [command('shift.open', { id: 'day', staffId: 'ana' }), order, share, rest],
  })
  // Another guest pays the whole bill, so the first one gets their share back.
  const payments = [{ methodId: 'qris', amount: 25_000, verified: true }]
  // The till has already handed the first guest's 10,000 back in cash when its sale is refused.
  const late = coffeeSale(byAna, { ...table, shiftId: 'day', payments, givesBack: 'Paid twice' })
  expect(await push(late)).toEqual([409, 'TICKET_REVISION_CONFLICT'])
  clock.now += 60_000
  const [, { exceptions }] = await owner('GET /api/payments/exceptions')
  // Of the 25,000 that came by QR code, 10,000 has left the drawer again, so 15,000 is still owed.
  expect(exceptions).toMatchObject([{ attempt: { methodId: 'qris', amount: 15_000 } }])

  const [{ came }] = exceptions as [{ came: object[] }]
  // `came` is passed on just as the list gave it, so the payout describes the money in the
  // server's own terms.
  const back = { shiftId: 'day', type: 'out', amount: 15_000, moneyId: late.id, came, cameIn: 'day' }
  expect((await owner('POST /api/commands', { commands: [command('cash.move', back)] }))[0]).toBe(200)
  const { state } = shop()
  const [day] = state.shifts as [State['shifts'][number]]
  // The drawer took 15,000 for the rest, gave back 10,000 with the refused sale and paid out
  // 15,000, which makes −10,000. The QR method still expects the full 25,000, since both returns
  // were in cash.
  expect([shiftExpected(state, day), shiftMethodExpected(state, day, 'qris')]).toEqual([-10_000, 25_000])
})

test('each share that an offline till didn’t know of when it sold is listed to be returned', async () => {
  const { till, push, grant, owner } = await openTill({ paymentMethods: PAYMENT_PRESETS as never })
  const byAna = { actor: 'ana', grant }
  const table = { ticketId: 't1', lines: [{ id: 'l1', itemId: 'coffee', quantity: 1 }] }
  const share = (id: string, methodId: string, amount: number) =>
    command('ticket.pay', { id, ticketId: 't1', methodId, amount, reference: 'BCA' }, byAna)
  const slip = { methodId: 'edc-bca', amount: 25_000, reference: '481516' }
  // The till was offline and expected nothing to be paid, so its receipt charges the whole 25,000
  // while shares of 8,000 and 5,000 exist.
  const sale = { ...table, payments: [slip], expectedPaid: 0, offlineAt: '2026-03-02T04:00:00.000Z' }
  const order = command('ticket.save', { id: 't1', lines: table.lines }, byAna)
  const paid = [share('p1', 'edc-bca', 8_000), share('p2', 'qris', 5_000), coffeeSale(byAna, sale)]
  // The sale is accepted despite the wrong expectation, because the guest has already paid at the
  // offline till.
  expect(await push(order, ...paid)).toEqual([200])
  // The clock isn't moved here: these entries come from an accepted sale and are listed at once.
  const [, { exceptions }] = await till('GET /api/payments/exceptions')
  // The shares stay apart, each with its own method and amount. The card share also shows both
  // references, since it could be confused with the slip on the receipt.
  expect(exceptions).toMatchObject([
    { attempt: { methodId: 'qris', amount: 5_000 } },
    { attempt: { methodId: 'edc-bca', amount: 8_000 }, like: { here: 'BCA', there: '481516' } },
  ])
  // An owed share has its own id with `:owed` added, which the payout must use.
  const back = { shiftId: 'day', type: 'out', amount: 5_000, moneyId: 'p2:owed' }
  const send = async (type: string, data: object) =>
    (await owner('POST /api/commands', { commands: [command(type, { ...data })] }))[1].code
  // The payout needs an open shift whose drawer the cash leaves.
  await send('shift.open', { id: 'day', staffId: 'owner' })
  expect([await send('cash.move', back), await send('cash.move', back)]).toEqual([
    undefined,
    'PAYMENT_ALREADY_REFUNDED',
  ])
  // Returning p2 leaves the other share's entry as it was.
  expect((await till('GET /api/payments/exceptions'))[1]).toMatchObject({
    exceptions: [{ attempt: { amount: 8_000 } }],
  })
})
