/*
 * Checks that a refund planned by `planRefund` is what the engine then books. A case builds a shop
 * with `house`, plays commands on it with `run`, and passes the resulting state to
 * `refundAsPlanned`, which plans the refund, sends it as `sale.refund` and compares the two sets
 * of payments. The state it hands back lets a second refund start where the first ended. The
 * tables cover chosen mixes of payment methods, settled, moved and written-off debts. A seeded
 * random run near the end keeps its own count of the drawer and compares it with the engine's
 * after the steps.
 */
import { describe, expect, it } from 'vitest'
import { accountPockets } from '../accounts/pockets.ts'
import { shiftExpected } from '../cash/expected.ts'
import { sum } from '../core/money.ts'
import { amountWithExtras, effectiveSale } from '../receipts/records.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { dice } from '../testing/random-day.ts'
import { command, item, NOON, openShift, refusal, run, shop } from '../testing/shop.ts'
import { receivableBalance } from '../value/ledger.ts'
import { isCorrectable } from './corrections.ts'
import { AS_PAID, planRefund } from './way-back.ts'

/**
 * Card alone has a surcharge. Expected card amounts below include it, so 60,000 of goods paid by
 * card return as 61,200.
 */
const METHODS: PaymentMethod[] = [
  { id: 'cash', name: 'Cash', type: 'cash', active: true },
  { id: 'card', name: 'Card', type: 'card', active: true, surchargePercent: 2 },
  { id: 'qris', name: 'QRIS', type: 'qris', active: true },
  { id: 'room', name: 'Room', type: 'account', active: true },
]
const value = { type: 'stored', amountMode: 'fixed' } as const

/**
 * `more` is spread last and replaces whole keys: a test that passes `stores` loses the cash
 * rounding of 500 and the tips set here.
 */
function house(more: Partial<State> = {}): State {
  const start = shop({
    paymentMethods: METHODS,
    stores: [{ id: 'main', name: 'Main', cashRounding: 500, tipsEnabled: true }],
    settings: { orders: { enabled: true }, prepaid: { enabled: true } } as State['settings'],
    customers: [{ id: 'budi', name: 'Budi' }],
    items: [item('dish', 1_000), item('cake', 60_000), item('credit', 100_000, { kind: 'value', value })],
    shifts: [openShift('day')],
    ...more,
  })
  // Room charges name the account `villa`, so it has to be open before any sale is played.
  return run(start, command('account.open', { id: 'villa', kind: 'folio', label: 'Villa' }))
}

/**
 * Amounts by method id. A method can occur once, so a sale with two payments by one method must
 * list its payments by hand.
 */
type Paid = Record<string, number>
/**
 * The extra fields that a payment by these methods carries: which account is charged, or which
 * deposit pays.
 */
const VALUE: Record<string, object> = { room: { accountId: 'villa' }, 'value:deposit': { depositId: 'd' } }
const payments = (paid: Paid) =>
  Object.entries(paid).map(([methodId, amount]) => ({ methodId, amount, ...VALUE[methodId] }))
/** Dishes cost 1,000 each, so that any round amount can be refunded. */
const sell = (paid: Paid, id = 's', more = {}) => {
  // The goods are made to match the money: card 60,000 and cash 40,000 give 100 dishes. With an
  // empty `paid` the quantity is 0, so such callers pass their own `lines` and `payments` in
  // `more`, which is spread last.
  const lines = [{ itemId: 'dish', quantity: sum(Object.values(paid), (amount) => amount) / 1_000 }]
  return command('sale.complete', { id, customerId: 'budi', lines, payments: payments(paid), ...more })
}
/**
 * Debts are settled in cash, which is why the random test adds the same amount to the drawer.
 */
const settle = (amount: number) =>
  command('account.settle', { accountId: 'villa', amount, payments: payments({ cash: amount }) })
/**
 * Gives Budi the prepaid balance that later sales by `value:prepaid` draw on. It must be played
 * before them and name the same customer as `sell`.
 */
const recharge = command('sale.complete', {
  id: 'top',
  customerId: 'budi',
  lines: [{ itemId: 'credit', quantity: 1 }],
  payments: payments({ cash: 100_000 }),
})
/**
 * Without an amount, the transfer takes all that the villa owes at that moment: 200,000 after a
 * charge of 300,000 and a payment of 100,000.
 */
const moveToBudi = command('account.transfer', { fromAccountId: 'villa', toAccountId: 'cust:budi', reason: 'Agency' })
const writeOff = (amount: number, accountId = 'villa') =>
  command('account.writeoff', { accountId, amount, reason: 'Moved away' })

const saleOf = (state: State, id = 's') => effectiveSale(state, state.sales.find((row) => row.id === id) as SaleRow)

/** Refunds as planned, and checks that the engine books the same payments. */
function refundAsPlanned(state: State, quantity: number | null, way = AS_PAID, id = 's') {
  // Read from the state passed in, so a second refund has to be given the state after the first.
  const sale = saleOf(state, id)
  const voided = quantity === null
  const lines = voided
    ? [...sale.lines, ...(sale.valueLines ?? [])].map((line) => ({ lineId: line.id, quantity: line.quantity }))
    : [{ lineId: 1, quantity }]
  const plan = planRefund(state, sale, { lines, way, at: NOON, voided })
  // The plan has no payments if nothing is due or the engine must derive them from the sale. The
  // key is then left out of the command altogether.
  const named = plan.payments && { payments: plan.payments }
  const data = { saleId: id, lines, ...named, reason: 'Wrong', ...(voided && { void: true }) }
  const after = run(state, command('sale.refund', data))
  // Pairs in booking order, with surcharge, rounding and tips. Two payments by one method stay
  // separate in this comparison.
  const ways = (rows: typeof plan.rows) => rows.map((row) => [row.methodId, amountWithExtras(row)])
  expect(ways(after.sales.at(-1)?.payments ?? [])).toEqual(ways(plan.rows))
  // Turning the pairs into an object keeps just the last amount of a method. Tests with several
  // payments by one method must look at `after` instead.
  return { after, ways: Object.fromEntries(ways(plan.rows)) as Paid }
}

describe('a planned refund', () => {
  // Quantities are dishes of 1,000. Returning 75 of 150 halves both payments: 50,000 to the
  // prepaid balance and 25,000 for QRIS, which goes out in cash. A single dish splits into 500 and
  // 500, and the card's half becomes 510. In the tip case, the card gets 30,600 with its surcharge
  // plus the 1,250 that was tipped by QRIS.
  it.each<[string, unknown[], number | null, Paid]>([
    ['by the methods of the sale', [sell({ card: 60_000, cash: 40_000 })], null, { card: 61_200, cash: 40_000 }],
    ['to an account that still owes it', [sell({ room: 45_000 })], null, { room: 45_000 }],
    ['in cash if the account has paid', [sell({ room: 45_000 }), settle(45_000)], null, { cash: 45_000 }],
    [
      'in cash as far as the account has paid',
      [sell({ room: 45_000 }), settle(20_000)],
      null,
      { room: 25_000, cash: 20_000 },
    ],
    [
      'to the account if it owes more for other sales',
      [sell({ room: 45_000 }), sell({ room: 350_000 }, 'night'), settle(100_000)],
      45,
      { room: 45_000 },
    ],
    ['to the account that took over the debt', [sell({ room: 45_000 }), moveToBudi], null, { room: 45_000 }],
    [
      'to the prepaid balance that paid a part',
      [recharge, sell({ 'value:prepaid': 100_000, cash: 50_000 })],
      null,
      { 'value:prepaid': 100_000, cash: 50_000 },
    ],
    [
      'to the prepaid balance, and in cash for the part paid by QRIS',
      [recharge, sell({ 'value:prepaid': 100_000, qris: 50_000 })],
      75,
      { 'value:prepaid': 50_000, cash: 25_000 },
    ],
    ['in cash amounts that coins can pay', [sell({ card: 10_000, cash: 10_000 })], 1, { card: 510, cash: 500 }],
    [
      'with a tip that was added later',
      [sell({ card: 30_000, cash: 210_000 }), command('sale.tip', { saleId: 's', methodId: 'qris', amount: 1_250 })],
      null,
      { card: 31_850, cash: 210_000 },
    ],
  ])('returns the money %s', (_name, before, quantity, expected) => {
    expect(refundAsPlanned(run(house(), ...before), quantity).ways).toEqual(expected)
  })

  // Eight of 26 dishes are 8,000, of which cash paid 6,000 / 26,000, or 1,846. The odd 46 moves to
  // the other payment: cash gives 1,800 and the other 6,154 + 46 = 6,200, which is 6,324 by card
  // with its surcharge.
  it.each<[unknown[], Paid]>([
    [[sell({ card: 20_000, cash: 6_000 })], { card: 6_324, cash: 1_800 }],
    [[recharge, sell({ 'value:prepaid': 20_000, cash: 6_000 })], { 'value:prepaid': 6_200, cash: 1_800 }],
  ])('returns cash in whole coins even if the store doesn’t round: $1', (before, expected) => {
    const exact = house({ stores: [{ id: 'main', name: 'Main' }] as State['stores'] })
    expect(refundAsPlanned(run(exact, ...before), 8).ways).toEqual(expected)
  })

  it('returns to each of two deposits the amount that it paid', () => {
    const paidAhead = ['d', 'e'].map((id) =>
      command('deposit.take', { id, customerId: 'budi', amount: 20_000, payments: payments({ cash: 20_000 }) }),
    )
    // Together 26,000, the price of 26 dishes. The cash share ends in an odd 33, but in a full
    // refund both deposits already get back all they paid, so no other payment can take the 33 and
    // cash stays at 5,533.
    const paid = [
      { methodId: 'value:deposit', amount: 20_000, depositId: 'd' },
      { methodId: 'value:deposit', amount: 467, depositId: 'e' },
      { methodId: 'cash', amount: 5_533 },
    ]
    const exact = house({ stores: [{ id: 'main', name: 'Main' }] as State['stores'] })
    const sold = sell({}, 's', { lines: [{ itemId: 'dish', quantity: 26 }], payments: paid })
    const { after } = refundAsPlanned(run(exact, ...paidAhead, sold), 26)
    // Read from the booked sale, because `ways` would merge the two deposits into one entry.
    expect(after.sales.at(-1)?.payments.map(({ amount }) => amount)).toEqual([20_000, 467, 5_533])
  })

  // The pickup closes the order, so the deposit of 40,000 can't be used again and is paid out in
  // cash, although it was taken by card. The 20,000 paid at pickup returns to the card as 20,400.
  it('returns a deposit in cash if its order is closed', () => {
    const cake = { itemId: 'cake', quantity: 1 }
    const deposit = { id: 'd', amount: 40_000, payments: payments({ card: 40_000 }) }
    const order = {
      id: 'o',
      kind: 'order',
      customerId: 'budi',
      dueAt: '2026-03-03T04:00:00.000Z',
      lines: [cake],
      deposit,
    }
    const lines = [{ ...cake, engagementLineId: 1 }]
    const pickup = sell({ 'value:deposit': 40_000, card: 20_000 }, 's', { engagementId: 'o', lines })
    expect(refundAsPlanned(run(house(), command('engagement.save', order), pickup), null).ways).toEqual({
      card: 20_400,
      cash: 40_000,
    })
  })
})

describe('the refund of a platform order', () => {
  const orderTypes = [{ id: 'app', name: 'App', kind: 'platform' as const, settlementCustomerId: 'budi' }]
  // The payment names no account unless `more` does. The charge then goes to the settlement
  // customer of the order type, `cust:budi`.
  const app = (more = {}) => ({
    orderTypeId: 'app',
    externalRef: 'A-1',
    payments: [{ methodId: 'room', amount: 45_000, ...more }],
  })
  const settled = (accountId: string) =>
    command('account.settle', { accountId, amount: 45_000, payments: payments({ cash: 45_000 }) })

  // The payout of 45,000 brought the account to 0. Crediting 25,000 takes it to -25,000, which the
  // platform will deduct. For an ordinary sale, a paid debt would have been returned in cash.
  it('is subtracted from the platform’s next payout', () => {
    const paid = run(house({ orderTypes }), sell({ room: 45_000 }, 's', app()), settled('cust:budi'))
    const { after, ways } = refundAsPlanned(paid, 25)
    expect(ways).toEqual({ room: 25_000 })
    expect(receivableBalance(after, 'cust:budi')).toBe(-25_000)
  })

  // The villa is a folio without a customer, so `staysOnAccount` doesn't hold the refund on the
  // account, and the paid debt is returned as money.
  it('is paid in cash if a guest charged the order to a room and has paid the room’s bill', () => {
    const sale = sell({ room: 45_000 }, 's', app({ accountId: 'villa' }))
    expect(refundAsPlanned(run(house({ orderTypes }), sale, settled('villa')), 25).ways).toEqual({ cash: 25_000 })
  })
})

describe('two refunds of one sale', () => {
  // The 350 and 550 dishes add up to the whole sale of 900,000. The first refund takes 350 / 900
  // of each payment: 175,000 of 450,000, or 178,500 by card. In the last case QRIS and cash go out
  // together: 350 / 900 of 810,000 is 315,000.
  it.each<[string, unknown[], [Paid, Paid]]>([
    [
      'QRIS and room charge',
      [sell({ qris: 450_000, room: 450_000 })],
      [
        { cash: 175_000, room: 175_000 },
        { cash: 275_000, room: 275_000 },
      ],
    ],
    [
      'QRIS and card',
      [sell({ qris: 450_000, card: 450_000 })],
      [
        { cash: 175_000, card: 178_500 },
        { cash: 275_000, card: 280_500 },
      ],
    ],
    [
      'QRIS and settled room charge',
      [sell({ qris: 450_000, room: 450_000 }), settle(450_000)],
      [{ cash: 350_000 }, { cash: 550_000 }],
    ],
    [
      'QRIS, room charge and little cash',
      [sell({ qris: 800_000, room: 90_000, cash: 10_000 })],
      [
        { cash: 315_000, room: 35_000 },
        { cash: 495_000, room: 55_000 },
      ],
    ],
  ])('return payments by %s in proportion', (_name, before, ways) => {
    const state = run(house(), ...before)
    const first = refundAsPlanned(state, 350)
    const second = refundAsPlanned(first.after, 550)
    expect([first.ways, second.ways]).toEqual(ways)
    // Whatever the split, the two refunds together must leave no debt for goods that are all back.
    expect(receivableBalance(second.after, 'villa')).toBe(0)
  })

  // The first 100,000 left the room charge untouched. The second must therefore go to the account
  // in full rather than half to the card, or the villa would still owe for returned goods.
  it('clear the account’s debt with the second if the first was all in cash', () => {
    const { after } = refundAsPlanned(run(house(), sell({ card: 100_000, room: 100_000 })), 100, 'cash')
    expect(refundAsPlanned(after, 100).ways).toEqual({ room: 100_000 })
  })
})

describe('the refund of a written-off debt', () => {
  const sacks = sell({ room: 300_000 })
  const payment = settle(100_000)
  // A payment is cancelled by the id of the command that settled it, so `payment` has to be the
  // same object that the case plays.
  const mistaken = command('account.unsettle', { saleId: payment.id, reason: 'Typed twice' })
  const deposit = command('deposit.take', {
    id: 'd',
    customerId: 'budi',
    amount: 100_000,
    payments: payments({ cash: 100_000 }),
  })
  // Write-offs are booked as negative amounts, so the sign is turned. A refund that undoes a
  // write-off lowers this sum, and 0 means that no loss remains.
  const lostOf = (state: State) => sum(state.valueEntries ?? [], (row) => (row.kind === 'writeoff' ? -row.amount : 0))

  // `owed` is the villa's balance after the steps and `lost` what stays written off. Of 300,000,
  // with 100,000 paid and 200,000 written off, three returns of 100 dishes give room, room, then
  // cash: the write-off is undone before money leaves the drawer. With the payment cancelled,
  // 100,000 is owed again, so returning 200,000 clears that and half of the write-off, and 100,000
  // stays lost.
  it.each<[string, unknown[], Array<[quantity: number, ways: Paid]>, owed: number, lost: number]>([
    ['if some goods are returned', [sacks, payment, writeOff(200_000)], [[200, { room: 200_000 }]], 0, 0],
    ['if all goods are returned', [sacks, payment, writeOff(200_000)], [[300, { room: 200_000, cash: 100_000 }]], 0, 0],
    [
      'if the goods are returned in three parts',
      [sacks, payment, writeOff(200_000)],
      [
        [100, { room: 100_000 }],
        [100, { room: 100_000 }],
        [100, { cash: 100_000 }],
      ],
      0,
      0,
    ],
    [
      'if the refund exceeds the write-off',
      [sacks, settle(250_000), writeOff(50_000)],
      [[100, { room: 50_000, cash: 50_000 }]],
      0,
      0,
    ],
    ['if the account paid after the write-off', [sacks, writeOff(200_000), payment], [[200, { room: 200_000 }]], 0, 0],
    [
      'if the account’s payment was cancelled',
      [sacks, payment, writeOff(200_000), mistaken],
      [[200, { room: 200_000 }]],
      0,
      100_000,
    ],
    ['if a part is still owed', [sacks, payment, writeOff(100_000)], [[100, { room: 100_000 }]], 0, 100_000],
    [
      'if the account has a newer bill',
      [sacks, payment, writeOff(200_000), sell({ room: 50_000 }, 'night')],
      [[200, { room: 200_000 }]],
      50_000,
      0,
    ],
    [
      'if another bill was written off with it',
      [sacks, sell({ room: 100_000 }, 'night'), writeOff(400_000)],
      [[300, { room: 300_000 }]],
      0,
      100_000,
    ],
    [
      'if another account had taken over the debt',
      [sacks, payment, moveToBudi, writeOff(200_000, 'cust:budi')],
      [[200, { room: 200_000 }]],
      0,
      0,
    ],
    [
      'if a part of the sale was paid in cash',
      [sell({ cash: 100_000, room: 200_000 }), writeOff(200_000)],
      [[200, { room: 200_000 }]],
      0,
      0,
    ],
    [
      'if a part of the sale was paid by deposit',
      [deposit, sell({ 'value:deposit': 100_000, room: 200_000 }), writeOff(200_000)],
      [[200, { room: 200_000 }]],
      0,
      0,
    ],
  ])('pays out only received money %s', (_name, before, steps, owed, lost) => {
    let state = run(house(), ...before)
    for (const [quantity, ways] of steps) {
      const back = refundAsPlanned(state, quantity)
      expect(back.ways).toEqual(ways)
      state = back.after
    }
    // `cust:budi` must end at 0 in every case, also where it had taken over the debt.
    const balances = ['villa', 'cust:budi'].map((account) => receivableBalance(state, account))
    expect([...balances, lostOf(state)]).toEqual([owed, 0, lost])
  })

  // Cash for the full 200,000 would hand out money that nobody had paid, since as much was written
  // off.
  it('is refused if it is requested in cash', () => {
    const state = run(house(), sacks, payment, writeOff(200_000))
    expect(refusal(() => refundAsPlanned(state, 200, 'cash'))).toContain('REFUND_PAYMENT_MISMATCH')
  })
})

// The villa pays its own 100,000 and then takes over 40,000 from `next`, which still owes 60,000.
// The refund of 200,000 is thus 100,000 in cash for the paid part and 100,000 against the open
// debts of 40,000 and 60,000. Counting the moved 40,000 for both accounts would leave a balance
// other than 0.
it('a debt that moved between two accounts of one sale is refunded once', () => {
  const room = (accountId: string) => ({ methodId: 'room', amount: 100_000, accountId })
  const state = run(
    house(),
    command('account.open', { id: 'next', kind: 'folio', label: 'Next door' }),
    sell({}, 's', { lines: [{ itemId: 'dish', quantity: 200 }], payments: [room('villa'), room('next')] }),
    settle(100_000),
    command('account.transfer', { fromAccountId: 'next', toAccountId: 'villa', amount: 40_000, reason: 'Family' }),
  )
  const { after, ways } = refundAsPlanned(state, 200)
  expect(ways).toEqual({ cash: 100_000, room: 100_000 })
  expect(['villa', 'next'].map((id) => receivableBalance(after, id))).toEqual([0, 0])
})

it('a charge on account can’t be corrected to another method after the account has paid', () => {
  const repay = command('sale.repay', { saleId: 's', payments: payments({ cash: 45_000 }), reason: 'Wrong button' })
  // The second sale leaves the villa owing 350,000, so the refusal doesn't depend on a balance of
  // 0.
  const paid = run(house(), sell({ room: 45_000 }), sell({ room: 350_000 }, 'night'), settle(45_000))
  expect(refusal(() => run(paid, repay))).toContain('REPAY_NOT_ALLOWED')
  // The same correction passes while nothing has been paid, which shows that the payment causes
  // the refusal.
  expect(run(house(), sell({ room: 45_000 }), repay).paymentCorrections).toHaveLength(1)
})

it('drawer and account balance are right after random sales, refunds, corrections and write-offs', () => {
  for (let seed = 1; seed <= 40; seed++) {
    const draw = dice(seed)
    let state = run(house(), recharge)
    // Starts after the recharge, whose cash is already in the shift. From here on the test adds
    // and subtracts cash by itself.
    let drawer = shiftExpected(state, state.shifts[0]!)
    // How many dishes of a sale can still be returned. Fully refunded sales are removed.
    const open = new Map<string, number>()
    // Sales with an earlier refund. They are not voided later, because a void here returns the
    // full quantity of the lines.
    const touched = new Set<string>()
    for (let step = 0; step < 40; step++) {
      const id = `s${step}`
      const known = [...open.keys()]
      const owed = receivableBalance(state, 'villa')
      // 0 and 1 sell, 2 settles, 3 corrects, 6 writes off and the rest refund. If nothing is owed,
      // 2 and 6 refund as well, and with no open sale every deed sells.
      const deed = draw.below(7)
      if (deed < 2 || !known.length) {
        const paid: Paid = {}
        for (const methodId of ['room', draw.pick(['cash', 'card', 'qris', 'value:prepaid'])])
          paid[methodId] = (1 + draw.below(40)) * 1_000
        // Leaves some sales with a single payment, which may be the room charge or the other
        // method.
        if (draw.chance(0.3)) delete paid[draw.pick(Object.keys(paid))]
        state = run(state, sell(paid, id))
        drawer += paid.cash ?? 0
        open.set(id, saleOf(state, id).lines[0]!.quantity)
      } else if (deed === 2 && owed > 0) {
        // Half of the payments clear the debt. The others can be any whole rupiah, so debts don't
        // stay multiples of 1,000.
        const amount = draw.chance(0.5) ? owed : 1 + draw.below(owed)
        state = run(state, settle(amount))
        drawer += amount
      } else if (deed === 6 && owed > 0) {
        state = run(state, writeOff(1 + draw.below(owed)))
      } else if (deed === 3) {
        const sale = saleOf(state, draw.pick(known))
        // Skipping leaves the state as it was, so the checks at the end of the step can be skipped
        // too.
        if (!isCorrectable(state, sale.id)) continue
        const paid = { [draw.pick(['cash', 'room'])]: sale.total }
        const correct = command('sale.repay', { saleId: sale.id, payments: payments(paid), reason: 'Wrong button' })
        // A sale paid by one method isn't corrected to that same method.
        if (sale.payments.length === 1 && (sale.payments[0]?.methodId ?? '') in paid) continue
        state = run(state, correct)
        // The whole total moves to one method. Correcting 30,000 on the room and 10,000 in cash to
        // cash adds 40,000 - 10,000 = 30,000 to the drawer.
        drawer += (paid.cash ?? 0) - sum(sale.payments, (row) => (row.type === 'cash' ? row.amount : 0))
      } else {
        const sale = draw.pick(known)
        const left = open.get(sale)!
        const whole = !touched.has(sale) && draw.chance(0.5)
        const quantity = whole ? null : 1 + draw.below(left)
        const { after, ways } = refundAsPlanned(state, quantity, AS_PAID, sale)
        state = after
        // Uses the planned cash, which includes rounding and the payouts for QRIS and settled
        // debts.
        drawer -= ways.cash ?? 0
        touched.add(sale)
        if (quantity === null || quantity === left) open.delete(sale)
        else open.set(sale, left - quantity)
      }
      // Seed and step stand on both sides so that a failure names the run and step to repeat.
      expect([seed, step, shiftExpected(state, state.shifts[0]!)]).toEqual([seed, step, drawer])
      // Yields 0 unless the balance is negative: a refund must not credit the villa with more than
      // it owes.
      expect([seed, step, Math.min(0, accountPockets(state, 'villa').receivable)]).toEqual([seed, step, 0])
    }
    const owed = receivableBalance(state, 'villa')
    // The settlement is left out if nothing is owed. Closing the account then shows that the
    // random steps left nothing on it that prevents this.
    const last = [...(owed ? [settle(owed)] : []), command('account.close', { id: 'villa' })]
    expect(run(state, ...last).accounts?.find(({ id }) => id === 'villa')?.status).toBe('closed')
  }
})

// The command can't name the deleted card, so the plan leaves the payments out and the engine
// returns them as paid, with the surcharge of 2 percent: 61,200.
it('a voided sale is refunded by its own payment methods, even if one was deleted since', () => {
  const deletion = command('entity.delete', { id: 'card' }, { entity: 'paymentMethods' })
  const sold = run(house(), sell({ card: 60_000, room: 40_000 }), deletion)
  expect(refundAsPlanned(sold, null).ways).toEqual({ card: 61_200, room: 40_000 })
})

// As QRIS, the method can't take money back, so cash is paid. As an account, it would book a debt
// for what had been money, so the payments are left out of the command and the sale's own card
// payment is returned.
it.each([
  ['qris', { cash: 100_000 }],
  ['account', { card: 100_000 }],
] as const)('a sale can be voided after its payment method got the type %s', (type, ways) => {
  const change = command('entity.upsert', { id: 'card', type, surchargePercent: 0 }, { entity: 'paymentMethods' })
  // Without surcharges before and after the change, the expected amounts are the plain 100,000.
  const methods = METHODS.map((method) => ({ ...method, surchargePercent: 0 }))
  const sold = run(house({ paymentMethods: methods }), sell({ card: 100_000 }), change)
  expect(refundAsPlanned(sold, null).ways).toEqual(ways)
})
