/*
 * Checks when a refused command may leave a device's list, and what remains of refused money when
 * it is settled or sent again. Commands run against a small shop to build the state that the
 * device sees, and the refused ones are put by hand into the `rejected` rows of an envelope. That
 * envelope goes to `pastRefusalIds`, `withMoneySettled`, `canResend`, `withRequeued` or
 * `quarantine`, and the tests compare the ids, resolutions or amounts that come back. The
 * envelopes are partial and cast, so a check that starts to read another field needs that field
 * added here.
 */
import { expect, test } from 'vitest'
import type { PlainObject } from '../../../shared/core/validate.ts'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import { saleFacts } from '../../../shared/wire/money-facts.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'
import { pastRefusalIds, withMoneySettled } from './past-refusals.ts'
import { quarantine } from './quarantine.ts'
import { moneyTaken } from './refused-money.ts'
import { canResend, withRequeued } from './send-again.ts'

/**
 * Shared starting point: an open ticket `t1` whose dish was sent to the kitchen. Many tests run
 * their own commands on it, so it must stay unchanged between them. Its bill is 25,000, which the
 * amounts further down rely on.
 */
const ordered = run(
  shop(),
  command('ticket.save', { id: 't1', name: 'Table 1', lines: [{ itemId: 'coffee', quantity: 1 }] }),
  command('kitchen.send', { ticketId: 't1' }),
)
const id = ordered.kitchenOrders[0]?.id
/**
 * Steps name the same kitchen slip, so a refused status can be compared with the one that the slip
 * has reached.
 */
const step = (status: string) => command('kitchen.status', { id, status })

test.each([
  ['start of a dish that is being prepared', 'preparing', ['preparing'], true],
  ['start of a dish that is ready', 'preparing', ['ready'], true],
  ['cancellation of a dish that was served', 'cancelled', ['ready', 'served'], true],
  ['serving of a dish that isn’t ready', 'served', ['preparing'], false],
])(
  'a refused kitchen status is settled only if the kitchen is already as far or further: %s',
  (_name, status, others, isPast) => {
    const refused = { id: 'r1', code: 'KITCHEN_TRANSITION_INVALID', command: step(status) }
    // Only the statuses in `others` are applied. The refused one stays outside the state, as the
    // shop never accepted it. In the last case the slip is at `preparing`, which ranks below
    // `served`, so the refusal still matters.
    const envelope = { state: run(ordered, ...others.map(step)), outbox: [], rejected: [refused] }
    expect(pastRefusalIds(envelope as unknown as Envelope)).toEqual(isPast ? ['r1'] : [])
  },
)

test('a waiter’s phone keeps the refused removal of a dish that guests may have paid for, until the shift is closed', () => {
  // An empty `lines` beside a dish in `changedFrom` makes this a pure removal. If it also added
  // dishes, it would be kept for that reason, whatever the shift or profile.
  const removal = command('ticket.save', { id: 't1', lines: [], changedFrom: { lines: [{ id: 'a', quantity: 1 }] } })
  const rejected = [{ id: 'r1', code: 'TICKET_CLOSED', command: removal }]
  const pastIds = (status: string, profile?: string) => {
    // The shift must not open after the removal's own time, because only an open shift that began
    // by then counts as uncounted. Closing it lifts the block for the waiter, and a device without
    // that profile is never blocked.
    const state = { ...shop(), shifts: [{ status, openedAt: NOON }] }
    return pastRefusalIds({ state, outbox: [], rejected, principal: { profile } } as unknown as Envelope)
  }
  expect([pastIds('open', 'waiter'), pastIds('closed', 'waiter'), pastIds('open')]).toEqual([[], ['r1'], ['r1']])
})

// If the opening were dropped while the deposit still waits, nothing in the list would explain the
// shift that the deposit belongs to. With an empty outbox no command names `early`, so the refusal
// is past.
test('a refused shift is kept as long as the deposit of an order names it', () => {
  const opened = { id: 'r1', code: 'SHIFT_ALREADY_OPEN', command: command('shift.open', { id: 'early' }) }
  const order = command('engagement.save', { deposit: { shiftId: 'early' } })
  const pastIds = (outbox: unknown[]) =>
    pastRefusalIds({ state: shop(), outbox, rejected: [opened] } as unknown as Envelope)
  expect([pastIds([order]), pastIds([])]).toEqual([[], ['r1']])
})

/**
 * What other devices have stored meanwhile: one applied document, one rejected with a reason, and
 * a clock-in with a break that is still running. The break's `end` is null, which must not match
 * any punch.
 */
const REPORTED = {
  staffDocuments: [
    {
      id: 'd1',
      status: 'applied',
      review: { decision: 'apply', note: '', by: 'ana', uncounted: { decision: 'keep' } },
    },
    { id: 'd2', status: 'rejected', review: { decision: 'reject', note: 'Torn', by: 'ana' } },
  ],
  timeEntries: [{ staffId: 'ana', clockIn: NOON, breaks: [{ start: NOON, end: null }] }],
}
/**
 * The default actor is also the reviewer in `REPORTED`. That is why a reason typed again may
 * differ in wording, while the same decision by `owner` with another reason is kept.
 */
const review = (data: PlainObject, actor = 'ana') => command('staff.document.review', data, { actor })
/**
 * Punches match if they are less than five minutes apart. One minute after noon is the same punch,
 * but an hour before noon would lose working time if it were dropped.
 */
const later = (minutes: number) => ({ actor: 'ana', at: new Date(Date.parse(NOON) + minutes * 60_000).toISOString() })

test.each([
  ['the same decision', 'STAFF_DOCUMENT_FINAL', review({ id: 'd1', decision: 'apply', uncounted: 'keep' }), true],
  ['another stock', 'STAFF_DOCUMENT_FINAL', review({ id: 'd1', decision: 'apply', uncounted: 'zero' }), false],
  ['the other one', 'STAFF_DOCUMENT_FINAL', review({ id: 'd1', decision: 'reject', note: 'Torn' }), false],
  ['a reason that was typed again', 'STAFF_DOCUMENT_FINAL', review({ id: 'd2', decision: 'reject', note: 'x' }), true],
  [
    'a colleague’s reason',
    'STAFF_DOCUMENT_FINAL',
    review({ id: 'd2', decision: 'reject', note: 'Late' }, 'owner'),
    false,
  ],
  ['a task that is done', 'TASK_COMPLETED', command('task.complete', { id: 't1' }), true],
  ['a report about it', 'TASK_UNAVAILABLE', command('staff.task.complete', { id: 't1' }), true],
  ['a note about it', 'TASK_COMPLETED', command('task.complete', { id: 't1', note: 'No soap left' }), false],
  ['a clock-in a minute later', 'CLOCK_ALREADY_IN', command('staff.clock.in', {}, later(1)), true],
  ['a break', 'BREAK_ALREADY_STARTED', command('staff.clock.breakStart', {}, later(1)), true],
  ['a clock-in an hour earlier', 'CLOCK_ALREADY_IN', command('staff.clock.in', {}, later(-60)), false],
])(
  'what was stored on another phone meanwhile is settled only if nothing is lost: %s',
  (_name, code, refused, isPast) => {
    const rejected = [{ id: 'r1', code, command: refused }]
    const envelope = { state: { ...shop(), ...REPORTED }, outbox: [], rejected }
    expect(pastRefusalIds(envelope as unknown as Envelope)).toEqual(isPast ? ['r1'] : [])
  },
)

test.each([
  ['card refunded by card', 'edc-bca', 'edc-bca', ['returned', 'returned']],
  // The terminal kept the money, and the drawer paid it out.
  ['card refunded in cash', 'edc-bca', 'cash', [undefined, undefined]],
  ['cash refunded in cash', 'cash', 'cash', ['returned', 'returned']],
])(
  'a refused share and its refund are settled only if both used the same payment method: %s',
  (_name, paidBy, methodId, settled) => {
    // The refund finds its payment through `paymentId`, which is the `id` in the share's data and
    // not the id of the command.
    const share = command('ticket.pay', { id: 'p1', ticketId: 't1', methodId: paidBy, amount: 20_000 })
    const back = command('ticket.refundPayment', { id: 'r1', paymentId: 'p1', methodId, reason: 'Wrong table' })
    // The share is applied here only so that `saleFacts` can describe the share and its refund.
    // The envelope below uses a plain `shop()`, where neither is booked, so just the two refused
    // rows can settle each other.
    const paid = run(ordered, share)
    const rejected = [share, back].map((refused) => ({
      id: refused.id,
      code: refused === share ? 'TICKET_CLOSED' : 'UNKNOWN_PAYMENT',
      command: refused,
      ...saleFacts(paid, refused),
    }))
    const { rejected: now } = withMoneySettled({ state: shop(), rejected } as unknown as Envelope, '')
    expect(now?.map(({ resolution }) => resolution?.how)).toEqual(settled)
  },
)

// The difference stays on the larger row, and the other one is settled. 43,100 − 45,100 leaves
// −2,000 on the refund, 43,100 − 20,000 leaves 23,100 on the sale, and equal amounts settle both.
test.each([
  ['the whole sale and a deposit', 45_100, ['refund', -2_000]],
  ['the whole sale', 43_100, []],
  ['a part of the sale', 20_000, ['sale', 23_100]],
])(
  'a refused sale and its refused refund leave only their difference to settle: refund of %s',
  (_name, amount, left) => {
    // Total and cash are equal and both rows name the shift `mine`, so they count as cash of one
    // drawer. Only then may a refund of another amount than the sale be set off against it.
    const row = (rowId: string, code: string, refused: ReturnType<typeof command>, cash: number) => ({
      id: rowId,
      code,
      command: refused,
      sale: { total: cash, cash, storeId: 'main', shiftId: 'mine' },
    })
    // `ENGAGEMENT_CLOSED` makes the refusal final. A sale that might still be accepted isn't
    // settled against its refund.
    const rejected = [
      row('sale', 'ENGAGEMENT_CLOSED', command('sale.complete', { id: 's1', engagementId: 'o1' }), 43_100),
      row('refund', 'UNKNOWN_SALE', command('sale.refund', { saleId: 's1' }), -amount),
    ]
    const { rejected: now = [] } = withMoneySettled({ state: shop(), rejected } as unknown as Envelope, '')
    expect(now.flatMap((refusal) => (refusal.resolution ? [] : [refusal.id, moneyTaken(refusal)?.cash]))).toEqual(left)
  },
)

test('a refused sale names its table, though its till has closed the ticket', () => {
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  // The sale has already run on the device's own state, so the row must get the table's name even
  // though the ticket was closed by the very sale that was refused.
  const sale = command('sale.complete', { ticketId: 't1', lines: ordered.tickets[0]?.lines, payments })
  const envelope = { state: run(ordered, sale), outbox: [sale] } as unknown as Envelope
  const refusal = { id: sale.id, code: 'UNKNOWN_TICKET' }
  expect(quarantine(envelope, [refusal], '').rejected).toMatchObject([{ table: 'Table 1' }])
})

test('a refused card sale is settled if its slip counts at another till, unless cash was paid out', () => {
  const slip = { methodId: 'edc-bca', amount: 25_000, reference: '481516' }
  const lines = ordered.tickets[0]?.lines
  // Both tills sell the same lines with the same slip reference, but under different sale ids. The
  // slip is therefore what links the refused sale to the booked one.
  const sell = (deviceId: string) =>
    command('sale.complete', { id: `of-${deviceId}`, ticketId: 't1', lines, payments: [slip] }, { deviceId })
  const refused = sell('till-1')
  const state = run(ordered, sell('till-2'))
  // Overrides the money facts of the refused sale: `taken` is what it took in all, and `cash` is
  // what the drawer gained, negative if cash was paid out.
  const settledWith = (cash: number, taken = 25_000) => {
    const sale = { ...saleFacts(ordered, refused)?.sale, cash, taken }
    const row = { id: refused.id, code: 'UNKNOWN_TICKET', command: refused, sale }
    const envelope = { state, outbox: [], rejected: [row] } as unknown as Envelope
    // The second value is 0 even for a settled sale. `pastRefusalIds` gets the envelope from
    // before settling, and a refusal like this leaves only once its resolution is marked as told.
    return [withMoneySettled(envelope, '').rejected?.[0]?.resolution?.how, pastRefusalIds(envelope).length]
  }
  expect([settledWith(0), settledWith(-15_000)]).toEqual([
    ['repaid', 0],
    [undefined, 0],
  ])
  // Shares had already paid the table, so the card payment was returned in cash.
  expect(settledWith(-25_000, 0)).toEqual([undefined, 0])
  // A dinner charged to a room leaves the list once the office knows that it is paid.
  expect(settledWith(0, 0)).toEqual(['repaid', 0])
})

test('a refused share that was refunded in cash can’t be resent if its ticket owes less by now', () => {
  const share = command('ticket.pay', { id: 'p1', ticketId: 't1', methodId: 'edc-bca', amount: 25_000 })
  const back = command('ticket.refundPayment', { paymentId: 'p1', methodId: 'cash', reason: 'Pays in cash' })
  const row = (refused: typeof share) => ({ id: refused.id, code: 'TICKET_OVERPAID', command: refused })
  // A friend's card payment at another till doesn't replace this one.
  const friend = { ticketId: 't1', methodId: 'edc-bca', amount: 5_000 }
  const others = command('ticket.pay', friend, { deviceId: 'till-2' })
  // Takes the refused rows as arguments, so that the same share can be tested with and without its
  // cash refund in the list.
  const follows = (state: typeof ordered, ...rows: Array<typeof share>) =>
    canResend({ state, rejected: rows.map(row) } as unknown as Envelope, row(share) as RejectedRow)
  const less = run(ordered, others)
  // After the friend's 5,000 the ticket owes 20,000, less than the share of 25,000. Only the first
  // case combines that with a refund of the full share, so only there is resending barred. On
  // `ordered` the whole 25,000 is still owed.
  expect([follows(less, share, back), follows(less, share), follows(ordered, share, back)]).toEqual([false, true, true])
})

test('the rest of an overpaid share is listed in full, also if the share was reduced before', () => {
  const pay = (id: string, amount: number) => command('ticket.pay', { id, ticketId: 't1', methodId: 'edc-bca', amount })
  // The shares of 3,000 and 20,000 leave 2,000 of the bill, so 20,000 of the new 22,000 is left
  // over. The id `p1:over` is already in use, so the rest needs a further suffix to stay distinct.
  const state = run(ordered, pay('p1:over', 3_000), pay('p2', 20_000))
  const share = pay('p1', 22_000)
  const row = { id: share.id, code: 'TICKET_OVERPAID', command: share, ...saleFacts(state, share) }
  const envelope = { state, outbox: [], rejected: [row] } as unknown as Envelope
  const now = withRequeued(envelope, share.id, {}, (before, sent) => run(before, sent as typeof share), share.at)
  expect(now.rejected?.map(({ command: { data }, part }) => [data.id, part?.amount])).toEqual([
    ['p1:over:over', 20_000],
  ])
})

test('an overpaid share that is reduced twice keeps both rests in the list', () => {
  const pay = (amount: number) => command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount })
  const share = pay(22_000)
  const divide = (state: typeof ordered, refused: typeof share, rejected: RejectedRow[]) => {
    const row = { id: share.id, code: 'TICKET_OVERPAID', command: refused, ...saleFacts(ordered, refused) }
    const envelope = { state, outbox: [], rejected: [...rejected, row] } as unknown as Envelope
    return withRequeued(envelope, share.id, {}, (before) => before, share.at)
  }
  // 15,000 is still owed, so the share of 22,000 is cut to 15,000 and a rest of 7,000 is listed.
  const once = divide(run(ordered, pay(10_000)), share, [])
  // Starts from `ordered` again, now with 15,000 paid and 10,000 owed. The share that was cut to
  // 15,000 is refused and cut once more, which adds a rest of 5,000.
  const twice = divide(run(ordered, pay(15_000)), once.outbox[0] as typeof share, once.rejected ?? [])
  // Keyed by row id on purpose: if both rests had the same id, the second would replace the first
  // and only one amount would remain.
  const amounts = new Map(twice.rejected?.map((row) => [row.id, row.command.data.amount]))
  expect([...amounts.values()]).toEqual([7_000, 5_000])
})

test('a share that a payment provider took is resent in full, though its ticket owes less', () => {
  const others = command('ticket.pay', { ticketId: 't1', methodId: 'edc-bca', amount: 20_000 })
  // `attemptId` sets this share apart from the ones above. Only 5,000 is owed, yet the full 22,000
  // is queued and no rest is listed.
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'edc-bca', amount: 22_000, attemptId: 'a1' })
  const rejected = [{ id: share.id, code: 'TICKET_OVERPAID', command: share }]
  const envelope = { state: run(ordered, others), outbox: [], rejected } as unknown as Envelope
  const now = withRequeued(envelope, share.id, {}, (before) => before, share.at)
  expect([now.outbox.map(({ data }) => data.amount), now.rejected]).toEqual([[22_000], []])
})

test('the rest of an overpaid cash share is what is left after the bill is rounded to coins', () => {
  const [store] = ordered.stores
  const stores = [{ ...store, cashRounding: 500, cashRoundingMode: 'up' }] as typeof ordered.stores
  const others = command('ticket.pay', { ticketId: 't1', methodId: 'edc-bca', amount: 10_034 })
  const state = run({ ...ordered, stores }, others)
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 20_000 })
  const row = { id: share.id, code: 'TICKET_OVERPAID', command: share, ...saleFacts(state, share) }
  const envelope = { state, outbox: [], rejected: [row] } as unknown as Envelope
  const now = withRequeued(envelope, share.id, {}, (before, sent) => run(before, sent as typeof share), share.at)
  // 25,000 − 10,034 leaves 14,966, which rounds up to 15,000 in steps of 500. The payment books
  // 14,966 with a rounding of 34, and the rest is 20,000 − 15,000 = 5,000. Without the rounding it
  // would come out as 5,034.
  const { amount = 0, rounding = 0 } = now.state.ticketPayments?.at(-1) ?? {}
  expect([amount, rounding, now.rejected?.map(({ part }) => part?.cash)]).toEqual([14_966, 34, [5_000]])
})
