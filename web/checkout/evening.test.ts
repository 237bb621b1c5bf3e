/*
 * Runs seeded random till actions on an in-memory state and works out the same money twice. An
 * action prepares its amounts with the helpers of the payment and refund sheets, sends a command
 * that replaces the shared `state`, and then notes in `recorded` what should have moved. `close`
 * compares the notes of the open shift with the figures derived from the state. The actions share
 * `state`, `now`, `shiftId`, `payload` and `page`, so they have to run strictly one after another.
 * At the end the accounts are settled and the deposits returned, and the kinds of commands and
 * payments seen are counted.
 */
import { expect, test } from 'vitest'
import { accountPockets, pocketsSettled } from '../../shared/accounts/pockets.ts'
import { shiftExpected, shiftMethodExpected } from '../../shared/cash/expected.ts'
import { isCorrectable } from '../../shared/checkout/corrections.ts'
import { AS_PAID, planRefund } from '../../shared/checkout/way-back.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { amountWithExtras, effectiveSale, isCredit } from '../../shared/receipts/records.ts'
import { refundedSoFar, refundStatus } from '../../shared/receipts/refund-status.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import { computeBasket } from '../../shared/sale/basket.ts'
import { surchargeFor } from '../../shared/sale/payment-rules.ts'
import type { BasketLine, SalePayload } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { FLOAT, moneyShop } from '../../shared/testing/money-day.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { command, NOON, run } from '../../shared/testing/shop.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { cardRef } from '../../shared/value/cards.ts'
import { freeDeposits } from '../../shared/value/deposits.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { createTipRow } from '../payments/tip-row.ts'
import { createValueMethods } from '../prepaid/value-methods.ts'
import { openSession } from './open-session.ts'
import { changeMethod, keepExactAmounts, rowDue, setRowAmount, tipAmount } from './pay-amounts.ts'
import {
  addRow,
  findIncompleteRow,
  isManualQris,
  type OpenSheet,
  type PayExtra,
  type PaySession,
  rowMethod,
} from './pay-session.ts'
import { allRefundEntries, refundMethods, repayments } from './refund-data.ts'
import { payFigures } from './rehearsal.ts'
import { saleData } from './sale-data.ts'
import { createTicketShares } from './ticket-shares.ts'

/**
 * Plays evenings with all kinds of payments, refunds and corrections, and records the amounts that the screens show. At
 * every close, the drawer and the slips must match them.
 */

const EVENINGS = 12
/**
 * Steps are two minutes apart, so the last of 120 happens 238 minutes after `NOON`.
 */
const STEPS = 120
const GUESTS = ['budi', 'citra']
const ACCOUNTS = ['villa', ...GUESTS.map(customerAccountId)]
/**
 * Methods compared by their own totals at a close. Cash is compared separately, because the float
 * is part of it.
 */
const SLIPS = ['card', 'bank', 'qris']
const GOODS = ['coffee', 'cake', 'water']

/** Money received by each method, without what was paid out. */
type MoneyByMethod = Record<string, number>

/**
 * The helpers inside close over the variables of this one evening, so evenings share nothing but
 * the constants. Resolves to the kinds of commands and payments that occurred.
 */
function evening(seed: number) {
  const draw = dice(seed)
  const { below, chance, pick } = draw
  const page = createPageMemory()
  const start = moneyShop(seed, ['one'])
  const qris = { id: 'qris', name: 'QRIS', type: 'qris', active: true } as const
  let state: State = run(
    { ...start, paymentMethods: [...start.paymentMethods, qris] },
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa' }),
  )
  let [now, shiftId, ids] = [NOON, 'one', 0]
  let payload: SalePayload = { lines: [] }
  /** By receipt id, so that a correction replaces the amounts of its sale. */
  const recorded = new Map<string, { shiftId: string; money: MoneyByMethod }>()
  // Names of sent commands and of payment types on completed sales. The test at the end counts
  // them to notice a kind that no longer occurs.
  const seen = new Set<string>()

  // One counter serves sales, commands, shifts and notes, so their ids can't collide within an
  // evening.
  const uid = () => `u${++ids}`
  // The default is read at the time of the call, so a note belongs to the shift that is open then
  // and stops counting once `close` moves on.
  const record = (id: string, money: MoneyByMethod, drawer = shiftId) => recorded.set(id, { shiftId: drawer, money })
  const expectedMoney = (methodId: string) =>
    sum([...recorded.values()], (row) => (row.shiftId === shiftId ? (row.money[methodId] ?? 0) : 0))
  // If `run` throws, neither `state` nor `seen` changes. The result is `true` so that callers
  // using `nullIfRefused` can tell success from null. A voided refund is noted as `void` instead
  // of `sale.refund`.
  function send(type: string, data: object): true {
    state = run(state, command(type, { ...data }, { id: uid(), at: now, deviceId: 'one' }))
    seen.add('void' in data ? 'void' : type)
    return true
  }
  const client = {
    // A getter, because `send` replaces the whole state. A plain property would keep showing the
    // first one.
    get state() {
      return state
    },
    page,
    t,
    money: String,
    uid,
    now: () => now,
    networkDown: () => false,
    currentShift: () => findById(state.shifts, shiftId),
    command: async (type: string, data: object) => send(type, data),
  } as unknown as Client
  const value = createValueMethods(client, {
    sheet: {} as never,
    cards: { open() {} },
    // Priced from the current `payload`, so `sell` has to set that before it calls `pay`.
    sale: () => computeBasket(state, payload, { at: now, value: true }),
  })

  let open: PaySession | null = null
  // Does nothing while no session is open. The tip row reads the same `open`, which is why `pay`
  // assigns it before tapping a tip.
  const adjust = (work: () => void) => open && keepExactAmounts(open, work)
  const [tips] = createTipRow(client, { session: () => open, adjust } as unknown as OpenSheet) as [PayExtra & Screen]

  // ---------- money in ----------

  /** Enters random payments. Returns null if they can't be submitted. */
  function pay(extras: readonly PayExtra[]) {
    const session = openSession(client, { payload, catalog: state, extras }, { saleId: uid(), pricedAt: now })
    open = session
    // The sheet for entering a card is only a stub here, so this method isn't drawn.
    const methods = session.methods.filter(({ id }) => id !== 'value:card')
    for (let taps = below(4); taps > 0; taps--) {
      const row = chance(0.5) ? pick(session.rows) : addRow(session, 'cash')
      changeMethod(session, row, pick(methods))
      if (chance(0.6)) setRowAmount(session, row, 1_000 * (1 + below(80)))
      if (chance(0.2)) tips.actions?.['pay-tip']?.({ dataset: { id: '2000' } } as unknown as HTMLElement)
    }
    if (payFigures(session).remaining > 0) {
      const rest = addRow(session, 'cash')
      // Covers what is still due, at times with 50,000 too much, so that change has to be given.
      rest.amount = rowDue(session, rest) + pick([0, 50_000])
    }
    // Comes after the last edit of the rows, since `came` copies the row's amount and a later edit
    // would leave the two different.
    for (const row of session.rows)
      if (isManualQris(rowMethod(session, row))) row.came = { id: `seen-${row.id}`, amount: row.amount, seen: true }
    const figures = payFigures(session)
    if (figures.remaining > 0 || findIncompleteRow(session)) return null
    // Starts with the change taken off, since cash rows count in full below. If 25,000 is due and
    // 75,000 is handed over, the change is 50,000 and -50,000 + 75,000 leaves 25,000 in the
    // drawer.
    const money: MoneyByMethod = { cash: -figures.change }
    for (const [index, row] of session.rows.entries()) {
      const [{ type = '' } = {}, charge = 0] = [rowMethod(session, row), figures.rows[index]?.charge]
      // Rows with the same method add up. Methods other than cash count the charge from the
      // payment figures plus the tip, not the typed amount.
      money[row.methodId] =
        (money[row.methodId] ?? 0) + (type === 'cash' ? row.amount : charge + tipAmount(session, row))
    }
    return { session, money }
  }

  // Sells the given ticket's lines without a customer, or else a random basket. Amounts are noted
  // only once the command is accepted, so an abandoned or refused sale leaves no trace in
  // `recorded`.
  function sell(ticket?: State['tickets'][number]): void {
    const customerId = ticket ? null : pick([null, ...GUESTS])
    const lines: BasketLine[] = ticket
      ? ticket.lines
      : Array.from({ length: 1 + below(3) }, () => ({ itemId: pick(GOODS), quantity: 1 + below(3) }))
    if (!ticket && chance(0.3))
      lines.push({
        itemId: 'gift',
        quantity: 1,
        price: 10_000 + below(90_000),
        code: cardRef(`GIFTCARD${10_000 + ids}`),
      })
    // Replaces the whole basket, which has at most four lines by now, so a pass or balance is sold
    // alone.
    if (customerId && chance(0.2)) lines.splice(0, 9, { itemId: pick(['pass', 'balance']), quantity: 1 })
    payload = { storeId: 'main', customerId, lines, ...(ticket && { ticketId: ticket.id }) }
    // The page and the payload describe the same sale and have to change together before the
    // session is opened.
    Object.assign(page, { customerId: customerId ?? '', currentTicket: ticket?.id ?? null, basket: lines })
    // Without a customer, an account payment has to name the villa. With one, it names the villa
    // about half the time and otherwise carries no account id.
    const toVilla = !customerId || chance(0.5)
    const charge: PayExtra = {
      name: 'account',
      paymentData: (row, open) => (toVilla && rowMethod(open, row)?.type === 'account' ? { accountId: 'villa' } : {}),
    }
    const paid = pay([value, charge, tips])
    if (!paid) return
    const { session, money } = paid
    const number = `A1-${ids}`
    const context = { networkDown: () => false, state, payload: { ...payload, shiftId }, number }
    const sold = nullIfRefused(() => send('sale.complete', saleData(session, context)))
    if (!sold) return
    // Kept under the sale's own id, which lets `correct` overwrite it later.
    record(session.saleId, money)
    for (const { type } of state.sales.at(-1)?.payments ?? []) seen.add(type)
  }

  /** Saves a table, pays it, or takes a share for it. */
  async function share(): Promise<void> {
    // Works on the newest ticket. If there is none, this step only saves one, and a later step can
    // pay it.
    const ticket = state.tickets.at(-1)
    if (!ticket) {
      const lines = [{ id: uid(), itemId: pick(GOODS), quantity: 2 + below(5) }]
      send('ticket.save', { id: uid(), name: 'Table', storeId: 'main', lines })
      return
    }
    if (chance(0.5)) {
      sell(ticket)
      return
    }
    payload = { storeId: 'main', lines: ticket.lines, ticketId: ticket.id }
    Object.assign(page, { customerId: '', currentTicket: ticket.id, basket: ticket.lines })
    const session = openSession(client, { payload, catalog: state, extras: [] }, { saleId: uid(), pricedAt: now })
    const [row] = session.rows
    const method = pick(session.methods.filter(({ type }) => ['cash', 'card', 'transfer'].includes(type)))
    // A share is 5,000, so at least as much again stays open. With a total of 27,000 and 18,000
    // held, only 9,000 is open and no share is taken.
    if (!row || session.total - session.held < 10_000) return
    changeMethod(session, row, method)
    setRowAmount(session, row, 5_000)
    const [fee] = payFigures(session).rows
    const { takeShares } = createTicketShares(client, {
      askReason: () => undefined,
      releaseClaim: async () => undefined,
    })
    await takeShares(session, session.rows)
    // Read from the figures computed before the share was sent. Cash counts as the plain 5,000,
    // other methods as the charge that includes their fee.
    record(uid(), { [method.id]: method.type === 'cash' ? 5_000 : (fee?.charge ?? 0) })
  }

  /** Takes a payment by one method. Cash may be more than the amount, and other methods add their fee. */
  function takeMoney(type: string, amount: number, data: object): void {
    const method = pick(state.paymentMethods.filter(({ id }) => ['cash', 'card', 'bank'].includes(id)))
    const received = amount + (method.type === 'cash' ? pick([0, 50_000]) : 0)
    send(type, { ...data, amount, storeId: 'main', shiftId, payments: [{ methodId: method.id, amount: received }] })
    // Notes the amount and fee, not what was received. If 70,000 in cash is handed over for a
    // deposit of 20,000, the note says 20,000.
    record(uid(), { [method.id]: amount + surchargeFor(method, amount) })
  }

  function settle(accountId: string, all: boolean): void {
    // An account that owes nothing is skipped. Otherwise the payment is the full debt or a random
    // part of at least 1.
    const due = receivableBalance(state, accountId)
    if (due > 0) takeMoney('account.settle', all ? due : 1 + below(due), { accountId })
  }

  // ---------- money back ----------

  const sales = () => state.sales.flatMap((row) => (row.type === 'SALE' ? [effectiveSale(state, row)] : []))
  // True for a sale of the open shift that has no refunds yet. Voids and corrections both depend
  // on it, since their notes go to the open shift.
  const isUndoable = ({ id, shiftId: sold }: EffectiveSale) => sold === shiftId && !refundedSoFar(state, id).length

  function refundSale(): void {
    const sale = pick(sales())
    if (!sale) return
    const voided = isUndoable(sale) && chance(0.5)
    // Lines with nothing left are dropped, and the others join with a chance of 0.7. The list can
    // end up empty, in which case nothing is refunded.
    const some = (refundStatus(state, sale.id)?.lines ?? []).flatMap(({ lineId, remaining }) =>
      remaining > 0 && chance(0.7) ? [{ lineId, quantity: 1 + below(remaining) }] : [],
    )
    const lines = voided ? allRefundEntries(sale) : some
    if (!lines.length) return
    const { needsOtherMethod: another, selected } = refundMethods(state, sale, t, now)
    // Only a void can go back the way it was paid, and only if no other method is needed.
    const way = voided && !another ? AS_PAID : selected
    // Refused, for example, if a gift card was already spent.
    const back = nullIfRefused(() => planRefund(state, sale, { lines, way, at: now, voided }))
    if (!back) return
    const { payments, rows } = back
    // A void names no shift. Other refunds name the open one, even if the sale belongs to an
    // earlier shift.
    const more = { ...(voided ? { void: true } : { shiftId }), ...(payments && { payments }) }
    if (!nullIfRefused(() => send('sale.refund', { saleId: sale.id, lines, reason: 'Unwanted', ...more }))) return
    const money: MoneyByMethod = {}
    // Uses the rows of the plan, negated because money leaves. Credit rows are skipped, as they
    // take nothing from the drawer or the slips.
    for (const row of rows) if (!isCredit(row)) money[row.methodId] = (money[row.methodId] ?? 0) - amountWithExtras(row)
    record(uid(), money)
  }

  function correct(): void {
    const sale = pick(sales().filter((row) => isUndoable(row) && isCorrectable(state, row.id)))
    const method = pick(state.paymentMethods.filter(({ type }) => type !== 'account' || sale?.customerId))
    // A method that already paid part of the sale would be no correction.
    if (!sale || sale.payments.some(({ methodId }) => methodId === method.id)) return
    // Puts the whole total on the first payment, so that the new method takes over everything. A
    // sale paid with 30,000 and 20,000 becomes one row of 50,000.
    const wholeSale = { ...sale, payments: sale.payments.slice(0, 1).map((row) => ({ ...row, amount: sale.total })) }
    const payments = repayments(state, wholeSale, method)
    send('sale.repay', { saleId: sale.id, payments, reason: 'Wrong button' })
    const amount = sum(payments, (payment) => payment.amount)
    // Replaces the sale's note, so the old methods no longer count. The sale is from the open
    // shift, so the note stays in its shift.
    record(sale.id, { [method.id]: amount + surchargeFor(method, amount) })
  }

  function tipLater(): void {
    // Leaves out sales that were voided or already have a later tip.
    const sale = pick(sales().filter(({ id }) => !refundedSoFar(state, id).some((refund) => refund.void || refund.tip)))
    const methodId = pick(['cash', 'card'])
    if (!sale?.total || !nullIfRefused(() => send('sale.tip', { saleId: sale.id, methodId, amount: 1_000 }))) return
    record(uid(), { [methodId]: 1_000 })
  }

  function returnDeposit(guest: string): void {
    const [deposit] = freeDeposits(state, guest)
    if (!deposit) return
    // Returns all that remains of the deposit, in cash, whichever method it was paid by.
    const { id: depositId, remaining: amount } = deposit
    send('deposit.refund', { depositId, amount, reason: 'Leaves', shiftId, payments: [{ methodId: 'cash', amount }] })
    record(uid(), { cash: -amount })
  }

  // ---------- the evening ----------

  function close(): void {
    const shift = findById(state.shifts, shiftId)
    if (!shift) throw new Error('No shift')
    const slips = SLIPS.map((methodId) => [methodId, shiftMethodExpected(state, shift, methodId)])
    // The seed and time are part of the comparison, so a mismatch names the evening and moment to
    // replay.
    expect([seed, now, shiftExpected(state, shift), ...slips]).toEqual([
      ...[seed, now, FLOAT + expectedMoney('cash')],
      ...SLIPS.map((methodId) => [methodId, expectedMoney(methodId)]),
    ])
    send('shift.close', { id: shiftId, actualCash: FLOAT + expectedMoney('cash') })
    // Comes after the comparison and the closing command, which both need the old id. From here
    // on, `expectedMoney` starts again at zero.
    shiftId = uid()
    send('shift.open', { id: shiftId, startingCash: FLOAT })
  }

  // Repeated entries raise the odds: selling has 4 of 15. Closing has one entry and then a chance
  // of 0.2, so shifts usually span many steps.
  const steps: ReadonlyArray<() => unknown> = [
    ...[sell, sell, sell, sell].map((deed) => () => deed()),
    ...[share, share, refundSale, refundSale, refundSale, correct, tipLater],
    () => settle(pick(ACCOUNTS), chance(0.5)),
    () => takeMoney(pick(['deposit.take', 'prepaid.issue']), 1_000 * (1 + below(90)), { customerId: pick(GUESTS) }),
    () => returnDeposit(pick(GUESTS)),
    () => chance(0.2) && close(),
  ]

  async function play(): Promise<ReadonlySet<string>> {
    for (let step = 0; step < STEPS; step++) {
      // Set before the action, since prices and commands take their time from it. Step 30 is one
      // hour after `NOON`.
      now = new Date(Date.parse(NOON) + step * 120_000).toISOString()
      // Taking shares is asynchronous. Without the wait, the next step would change the shared
      // state in the middle of it.
      await pick(steps)()
    }
    for (const id of ACCOUNTS) settle(id, true)
    // Ends only because each return uses up the first free deposit.
    for (const guest of GUESTS) while (freeDeposits(state, guest).length) returnDeposit(guest)
    // Follows the last payments, so that they are compared too.
    close()
    const open = ACCOUNTS.filter((id) => !pocketsSettled(accountPockets(state, id)))
    // Lists the unsettled accounts with their pockets, so that a failure shows what is left on
    // them.
    expect([seed, open.map((id) => [id, accountPockets(state, id)])]).toEqual([seed, []])
    send('account.close', { id: 'villa' })
    return seen
  }
  return play()
}

test('drawer and slips match the amounts on screen, and every account can be closed (random evenings)', async () => {
  const seen = new Set<string>()
  for (let seed = 1; seed <= EVENINGS; seed++) for (const what of await evening(seed)) seen.add(what)
  // Counts distinct names over all evenings, so one evening may miss a kind. `account.open` isn't
  // among them, because it runs without `send`. The number has to change when an action adds or
  // drops a kind.
  expect(seen.size).toBe(21)
})
