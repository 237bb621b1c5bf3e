/*
 * Drives a random trading day from a seed and hands each accepted command to a callback, with the
 * state before and after. `moneyShop` builds the opening state, and an action then reads a state
 * and returns the type and data of a command, or null if it finds nothing to act on. `runMoneyDay`
 * stamps the id, time and till on it and runs it on the latest state, even if the action read an
 * older one. Payments are worked out with the imported pricing and balance functions, so most code
 * here only chooses amounts and methods. All choices come from one stream of draws: adding,
 * removing or reordering a draw changes the rest of the day for every seed.
 */
import { settlementRemaining } from '../accounts/open-settlements.ts'
import { shiftExpected } from '../cash/expected.ts'
import { knownChangeIds } from '../checkout/as-seen.ts'
import { refundPreview } from '../checkout/refund-preview.ts'
import { EngineError } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { DEFAULT_POLICY } from '../orders/settings.ts'
import { refundStatus } from '../receipts/refund-status.ts'
import { computeBasket } from '../sale/basket.ts'
import type { BasketLine, PaymentInput, SalePayload } from '../sale/rows.ts'
import { valueDue } from '../sale/value-rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { ticketDue } from '../tickets/payments.ts'
import { pricedTicket } from '../tickets/ticket-record.ts'
import { customerAccountId } from '../value/account.ts'
import { cardAccount, cardRef } from '../value/cards.ts'
import { freeDeposits } from '../value/deposits.ts'
import { prepaidBalance } from '../value/lots.ts'
import { engagementDeposits, engagementHeld, openEngagements } from '../value/orders.ts'
import { payableBalance } from '../value/prepaid-payments.ts'
import { redeemRows } from '../value/punch-cards.ts'
import { busyShop, type Dice, dice } from './random-day.ts'
import { command, NOON, openShift, run } from './shop.ts'
import { valueItem } from './studio.ts'

/** A random day in one shop in which money moves in all possible ways. The same seed gives the same day. */

const TILLS = ['one', 'two']
/**
 * Used for the opening shifts and again by `closeShift`, so a drawer starts with the same cash
 * whenever it is opened.
 */
export const FLOAT = 500_000
/**
 * Sales, payments and refunds draw from the same few cards, so a card is often topped up, spent
 * and issued again within a day.
 */
const CARDS = ['A', 'B', 'C', 'D', 'E', 'F'].map((name) => cardRef(`GIFTCARD${name}`))
const CUSTOMERS = ['budi', 'citra']
const COFFEE = { itemIds: ['coffee'], categoryIds: [], tags: [] }
/**
 * Serves both as the late and the no-show outcome of the `half` policy below.
 */
const HALF = { outcome: 'keep', percent: 50 } as const

/** A shop with a drawer on each till. */
export function moneyShop(seed: number, tills: readonly string[] = TILLS): State {
  // The seed picks each setting by a different remainder. Seed 7 gives `average` (7 % 2 = 1),
  // rounding up to 500 (7 % 3 = 1) and inclusive prices (7 % 4 = 3). A remainder of 3 by 4 is odd,
  // so inclusive prices go only with `average`.
  const shop = busyShop(seed % 2 ? 'average' : 'standard')
  const [main] = shop.stores
  const rounding = [
    { cashRounding: 100, cashRoundingMode: 'nearest' },
    { cashRounding: 500, cashRoundingMode: 'up' },
    { cashRounding: 1_000, cashRoundingMode: 'down' },
  ][seed % 3]
  // Only the first store is kept. The pass and balance prices aren't round, so sums with them need
  // cash rounding.
  return {
    ...shop,
    settings: {
      ...shop.settings,
      prepaid: { enabled: true, storeCredit: true },
      giftcards: { enabled: true },
      orders: { enabled: true, policies: [{ ...DEFAULT_POLICY, id: 'half', afterWindow: HALF, noShow: HALF }] },
    } as State['settings'],
    stores: [{ ...main, ...rounding, ...(seed % 4 === 3 && { pricesInclude: 'all' }) }] as State['stores'],
    shifts: tills.map((id) => openShift(id, { deviceId: id, startingCash: FLOAT })),
    items: [
      ...shop.items,
      valueItem('pass', 95_003, { type: 'units', units: 5, targets: COFFEE }),
      valueItem('balance', 90_001, { type: 'stored' }),
      valueItem('gift', 0, { type: 'giftcard', amountMode: 'free', min: 10_000, max: 1_000_000 }),
    ],
  }
}

/** Draws a command, or returns null if the state has nothing to apply it to. */
type Action = (state: State, draw: Dice, at: string) => [type: string, data: object] | null

/** Rounds up to an amount that people can pay in cash. */
const roundUpToCoins = (amount: number) => Math.ceil(amount / 1_000) * 1_000

/** Draws payments for an amount: some by card or transfer, and the rest often in cash. */
function drawPayments(amount: number, { below, chance, pick }: Dice, tips: boolean): PaymentInput[] {
  // Tips differ by method: on a card or transfer row the tip comes on top of `amount`, while a
  // cash `amount` is everything handed over, tip included.
  const rows: PaymentInput[] = []
  let remaining = amount
  while (remaining > 10_000 && chance(0.4)) {
    // The loop needs more than 10,000 and a part leaves at least 5,000. With 12,000 remaining, the
    // part is 1 to 7,000, so the last row always has something to pay.
    const part = 1 + below(remaining - 5_000)
    rows.push({ methodId: pick(['card', 'bank']), amount: part, ...(tips && chance(0.3) && { tip: 1 + below(5_000) }) })
    remaining -= part
  }
  // True only if nothing was due from the start, which gives an empty list.
  if (remaining <= 0) return rows
  const tip = tips && chance(0.2) ? 1_000 : 0
  if (chance(0.3)) return [...rows, { methodId: 'card', amount: remaining }]
  // The cash is often more than is due, so that there is change. For 12,300 with a tip of 1,000
  // and 50,000 extra, the row holds 13,000 + 1,000 + 50,000 = 64,000.
  return [
    ...rows,
    { methodId: 'cash', amount: roundUpToCoins(remaining) + tip + pick([0, 1_000, 50_000]), ...(tip && { tip }) },
  ]
}

/** Pays some of the goods by deposits, prepaid value and gift cards, and the rest in money. */
function drawMixedPayments(state: State, payload: SalePayload, draw: Dice, at: string, held = 0): PaymentInput[] {
  const basket = computeBasket(state, payload, { at, value: true })
  const redeemed = redeemRows(basket)
  // `held` is what an open ticket has already received, so only the rest is paid here.
  const due = valueDue(basket, redeemed) - held
  // Sold passes, balances and gift cards must be paid in money, so their total is taken out of
  // what deposits and credit may cover. Of 150,000 due with a pass of 95,003, they can pay 54,997.
  let goods = due - (basket.valueTotal ?? 0)
  const rows: PaymentInput[] = []
  // Adds a row and lowers `goods`, so the order of the calls decides which source pays first. With
  // 30,000 available and 12,000 of goods left, the limit is 12,000. Half of the rows use the whole
  // limit, which empties balances or covers the goods. Below 1, no row is added.
  const addPayment = (available: number, row: Omit<PaymentInput, 'amount'>) => {
    const limit = Math.min(available, goods)
    if (limit < 1) return
    const amount = draw.chance(0.5) ? limit : 1 + draw.below(limit)
    rows.push({ ...row, amount })
    goods -= amount
  }
  const { customerId, engagementId } = payload
  // Deposits of the order being picked up come first, before the customer's free ones.
  for (const { id, remaining } of engagementId ? engagementDeposits(state, engagementId) : []) {
    addPayment(remaining, { methodId: 'value:deposit', depositId: id })
  }
  if (customerId && draw.chance(0.5)) {
    for (const { id, remaining } of freeDeposits(state, customerId).slice(0, 2)) {
      addPayment(remaining, { methodId: 'value:deposit', depositId: id })
    }
  }
  if (customerId && draw.chance(0.5)) {
    addPayment(payableBalance(state, customerAccountId(customerId), at, basket.lines), { methodId: 'value:prepaid' })
  }
  const code = draw.pick(CARDS)
  // The card is drawn without regard to its balance: an empty one gives a limit below 1 and so no
  // row.
  if (draw.chance(0.6)) addPayment(prepaidBalance(state, cardAccount(code), at), { methodId: 'value:prepaid', code })
  // The tab is offered last, for goods that nothing else covered, and only if the basket sells no
  // value.
  if (customerId && !basket.valueTotal && draw.chance(0.3)) addPayment(goods, { methodId: 'tab' })
  // The rest includes all sold value, since the rows above only lowered the goods.
  return [...rows, ...drawPayments(due - sum(rows, (row) => row.amount), draw, true)]
}

/**
 * Coffee is listed twice to be drawn half of the time. It's also the one item that the pass
 * covers.
 */
const GOODS = ['coffee', 'cake', 'water', 'coffee']
const drawGoodsLine = ({ below, chance, pick }: Dice): BasketLine => ({
  itemId: pick(GOODS),
  quantity: 1 + below(3),
  ...(chance(0.2) && { discount: { type: 'percent' as const, value: 7.5, name: 'Regular' } }),
})

const mixedSale: Action = (state, draw, at) => {
  // One sale in five has no customer, and then nothing that needs an account is added: no
  // redemption, pass or balance.
  const customerId = draw.pick([null, ...CUSTOMERS, ...CUSTOMERS])
  const lines: BasketLine[] = Array.from({ length: draw.below(4) }, () => drawGoodsLine(draw))
  // The empty `redeem` names no lot, which leaves the choice of the lot to the engine.
  if (customerId && draw.chance(0.3)) lines.push({ itemId: 'coffee', quantity: 1 + draw.below(2), redeem: {} })
  if (customerId && draw.chance(0.3)) lines.push({ itemId: draw.pick(['pass', 'balance']), quantity: 1 })
  if (draw.chance(0.3)) {
    // The price runs from 10,000 to 99,999, within the limits of the `gift` item in `moneyShop`.
    lines.push({ itemId: 'gift', quantity: 1, price: 10_000 + draw.below(90_000), code: draw.pick(CARDS) })
  }
  if (!lines.length) return null
  // The same payload is priced and sent, so the payments fit the basket as the till sees it.
  const payload: SalePayload = { storeId: 'main', customerId, lines }
  return ['sale.complete', { ...payload, payments: drawMixedPayments(state, payload, draw, at) }]
}

const takeDeposit: Action = (_state, draw) => {
  const amount = 1 + draw.below(90_000)
  return ['deposit.take', { customerId: draw.pick(CUSTOMERS), amount, payments: drawPayments(amount, draw, false) }]
}

/**
 * Returns 1 up to all that remains of one free deposit, in a single row of the same amount.
 * `value:prepaid` turns it into store credit.
 */
const returnDeposit: Action = (state, draw) => {
  const held = freeDeposits(state, draw.pick(CUSTOMERS))
  if (!held.length) return null
  const { id, remaining } = draw.pick(held)
  const amount = 1 + draw.below(remaining)
  const methodId = draw.pick(['cash', 'bank', 'value:prepaid'])
  return ['deposit.refund', { depositId: id, amount, reason: 'Asked', payments: [{ methodId, amount }] }]
}

/**
 * The amount doesn't depend on what the customer owes.
 */
const settle: Action = (_state, draw) => {
  const amount = 1 + draw.below(60_000)
  return ['account.settle', { customerId: draw.pick(CUSTOMERS), amount, payments: drawPayments(amount, draw, false) }]
}

/** Takes back part of a settlement: the amount was typed too high, or the money is returned. */
const unsettle: Action = (state, draw) => {
  const paid = (state.accountPayments ?? []).filter(({ id }) => settlementRemaining(state, id) > 0)
  if (!paid.length) return null
  const { id } = draw.pick(paid)
  const amount = draw.chance(0.3) ? settlementRemaining(state, id) : 1 + draw.below(settlementRemaining(state, id))
  // Without payments the settlement is only lowered, as for a typing error. With them, the same
  // amount is also handed back.
  const payments = draw.chance(0.5) && { payments: [{ methodId: draw.pick(['cash', 'bank']), amount }] }
  return ['account.unsettle', { saleId: id, amount, reason: 'Typed wrong', ...payments }]
}

const order: Action = (_state, draw, at) => {
  const lines = Array.from({ length: 1 + draw.below(3) }, () => ({ itemId: draw.pick(GOODS), quantity: 1 }))
  // Due 1 to 40 hours later. Steps are two minutes apart, so an order due in one hour is late
  // after 30 steps, which brings the late terms of its policy into play.
  const dueAt = new Date(Date.parse(at) + (1 + draw.below(40)) * 3_600_000).toISOString()
  const amount = 1 + draw.below(20_000)
  const deposit = draw.chance(0.7) && { deposit: { amount, payments: drawPayments(amount, draw, false) } }
  const policyId = draw.pick(['half', 'default'])
  return ['engagement.save', { kind: 'order', customerId: draw.pick(CUSTOMERS), policyId, dueAt, lines, ...deposit }]
}

const pickUp: Action = (state, draw, at) => {
  const orders = openEngagements(state)
  if (!orders.length) return null
  const { id, customerId, lines: ordered } = draw.pick(orders)
  // Each line names the order line that it fulfils. The extra coffee below has no such link and is
  // an ordinary sale line.
  const lines: BasketLine[] = ordered.map((line) => ({
    itemId: line.itemId,
    quantity: line.quantity,
    engagementLineId: line.id,
  }))
  if (draw.chance(0.3)) lines.push({ itemId: 'coffee', quantity: 1 })
  const payload: SalePayload = { storeId: 'main', customerId, engagementId: id, lines }
  return ['sale.complete', { ...payload, payments: drawMixedPayments(state, payload, draw, at) }]
}

const cancelOrder: Action = (state, draw) => {
  const orders = openEngagements(state)
  if (!orders.length) return null
  const { id } = draw.pick(orders)
  // The outcome is drawn without looking at the policy, hence `override` below. Only a refund with
  // money held lists a payment, for the whole amount held.
  const [outcome, amount] = [draw.pick(['refund', 'credit', 'keep']), engagementHeld(state, id)]
  const payments = outcome === 'refund' && amount > 0 && { payments: [{ methodId: 'cash', amount }] }
  return ['engagement.cancel', { id, outcome, reason: 'Ill', override: true, ...payments }]
}

const openTable: Action = (_state, draw, at) => {
  const lines = Array.from({ length: 1 + draw.below(4) }, () => drawGoodsLine(draw))
  const customerId = draw.pick([null, ...CUSTOMERS])
  // The id is the hour and minute of the step, such as `t05:02`. Two minutes a step keeps ids
  // apart for 720 steps, a full day. Split tickets start with `h`, so they can't clash with these.
  return ['ticket.save', { id: `t${at.slice(11, 16)}`, name: at, storeId: 'main', customerId, lines }]
}

/**
 * Picks the ticket before the action draws anything else, and gives null if no ticket is open.
 */
const onRandomTicket =
  (action: (state: State, ticket: State['tickets'][number], draw: Dice, at: string) => ReturnType<Action>): Action =>
  (state, draw, at) =>
    state.tickets.length ? action(state, draw.pick(state.tickets), draw, at) : null

const payPart = onRandomTicket((state, { id }, draw, at) => {
  const due = ticketDue(state, id, at)?.due
  if (!due) return null
  // The random branch can reach the full due too, so `clears` below is set by comparing the
  // amounts and not by the branch.
  const amount = draw.chance(0.3) ? due : 1 + draw.below(due)
  const methodId = draw.pick(['cash', 'card', 'bank'])
  const tendered = methodId === 'cash' && { tendered: amount + 50_000 }
  return ['ticket.pay', { ticketId: id, methodId, amount, ...(amount === due && { clears: true }), ...tendered }]
})

const returnPart: Action = (state, draw) => {
  // Payments that were already returned stay in this list, so the same one can be drawn twice.
  const parts = (state.ticketPayments ?? []).filter((row) => row.kind === 'payment')
  const methodId = draw.pick([undefined, 'cash', 'bank'])
  return parts.length
    ? [
        'ticket.refundPayment',
        { paymentId: draw.pick(parts).id, reason: 'Pays for all', ...(methodId && { methodId }) },
      ]
    : null
}

/**
 * Moves between one unit and the whole quantity of a line. The version comes from the state the
 * till saw, so a split based on an old state carries an old version.
 */
const splitTable = onRandomTicket((_state, { id, lines, version }, draw, at) => {
  const { id: lineId, quantity } = draw.pick(lines)
  const moved = [{ lineId, quantity: 1 + draw.below(quantity) }]
  return ['ticket.split', { id, newId: `h${at.slice(11, 16)}`, expectedVersion: version, lines: moved }]
})

const mergeTables = onRandomTicket((state, { id }, draw) => {
  // Both tickets come from the same list, so the same one can be drawn twice; then there is
  // nothing to merge.
  const other = draw.pick(state.tickets).id
  return other === id ? null : ['ticket.merge', { ids: [id, other], targetId: id }]
})

const payTicket = onRandomTicket((state, ticket, draw, at) => {
  const { id, ...basket } = pricedTicket(ticket)
  // `held` is sent as `expectedPaid` and also taken off the payments: of 80,000 due with 30,000
  // already paid, the rows cover 50,000.
  const held = ticketDue(state, id, at)?.paid ?? 0
  const payload = { ...basket, ticketId: id, expectedPaid: held } as SalePayload
  return ['sale.complete', { ...payload, payments: drawMixedPayments(state, payload, draw, at, held) }]
})

/**
 * Payments of a refund: as the sale was paid, or otherwise. Sold value is returned in money, and goods also as store
 * credit.
 */
function refundPayments(goods: number, value: number, { customerId }: { customerId: string | null }, draw: Dice) {
  // Half of the refunds name no payments, which leaves the split to the engine.
  if (draw.chance(0.5)) return {}
  // Without a customer only money or a newly issued card remain, as the other methods need an
  // account.
  const credit = draw.pick([
    { methodId: draw.pick(['cash', 'bank', 'card']) },
    ...(customerId ? [{ methodId: 'value:prepaid' }, { methodId: 'tab' }, { methodId: 'value:deposit' }] : []),
    { methodId: 'value:prepaid', code: draw.pick(CARDS), issue: true },
  ])
  // Money covers at least the sold value. With goods of 40,000 and value of 95,003, it is 95,003
  // to 135,003 and the credit row gets the rest. A rest of 0 is dropped by the filter.
  const money = value + draw.below(goods + 1)
  const rows = [
    { methodId: draw.pick(['cash', 'bank', 'card']), amount: money },
    { ...credit, amount: goods + value - money },
  ]
  return { payments: rows.filter((row) => row.amount > 0) }
}

/** Refunds some of the goods, and sometimes sold value. */
const refundSale: Action = (state, draw, at) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  if (!sales.length) return null
  const sale = draw.pick(sales)
  const { id: saleId, valueLines = [] } = sale
  // A void takes everything that remains, in full. Other refunds skip some lines and may take one
  // unit of a larger quantity.
  const voided = draw.chance(0.3)
  const goods = (refundStatus(state, saleId)?.lines ?? []).flatMap(({ lineId, remaining }) =>
    remaining > 0 && (voided || draw.chance(0.6))
      ? [{ lineId, quantity: voided || draw.chance(0.4) ? remaining : 1 }]
      : [],
  )
  const value = valueLines.filter(() => voided || draw.chance(0.4)).map(({ id }) => ({ lineId: id, quantity: 1 }))
  const lines = [...goods, ...value]
  if (!lines.length) return null
  // Previews exactly the lines that are sent, so that the payments add up to the refund at this
  // time.
  const { total, valueTotal = 0 } = refundPreview(state, { saleId, lines, at })
  // The changes that the till knows of. From an old state, this list lacks the newer ones.
  const seen = knownChangeIds(state, saleId)
  const terms = { seen, ...(voided && { void: true }), ...(draw.chance(0.2) && { refundTip: true }) }
  return [
    'sale.refund',
    { saleId, lines, reason: 'Unwanted', ...terms, ...refundPayments(total, valueTotal, sale, draw) },
  ]
}

const changeCustomer: Action = (state, draw) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  return sales.length
    ? ['sale.setCustomer', { saleId: draw.pick(sales).id, customerId: draw.pick([null, ...CUSTOMERS]) }]
    : null
}

const correctPayments: Action = (state, draw) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  if (!sales.length) return null
  const { id: saleId, total } = draw.pick(sales)
  // Replaces the payments by new ones for the same total. The tab is drawn even for a sale without
  // a customer.
  const payments = draw.chance(0.3) ? [{ methodId: 'tab', amount: total }] : drawPayments(total, draw, false)
  return ['sale.repay', { saleId, payments, reason: 'Wrong button' }]
}

const tipLater: Action = (state, draw) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  const tip = draw.pick([
    { methodId: 'cash', amount: 1_000 },
    { methodId: 'card', amount: 1 + draw.below(5_000) },
  ])
  return sales.length ? ['sale.tip', { saleId: draw.pick(sales).id, ...tip }] : null
}

const openShifts = (state: State) => state.shifts.filter((shift) => shift.status === 'open')

/** Closes a shift, or opens one with the same float if a till has none. */
const closeShift: Action = (state, draw) => {
  const open = openShifts(state)
  // The till isn't named here. `runMoneyDay` draws it, so it may be one that already has an open
  // shift.
  if (open.length < TILLS.length) return ['shift.open', { startingCash: FLOAT }]
  const shift = draw.pick(open)
  // The count equals the expected cash, so the shift closes without a difference. A drawer can't
  // hold less than nothing, hence the minimum of 0.
  return ['shift.close', { id: shift.id, actualCash: Math.max(0, shiftExpected(state, shift)) }]
}

const moveCash: Action = (state, { below, pick }) => {
  const [shift] = openShifts(state)
  const data = { type: pick(['in', 'out']), amount: 1 + below(90_000), note: 'Change' }
  return shift ? ['cash.move', { shiftId: shift.id, ...data }] : null
}

/** Each is drawn as often as it's listed. */
export const ACTIONS: readonly Action[] = [
  ...[mixedSale, mixedSale, mixedSale, mixedSale, mixedSale, takeDeposit, takeDeposit, returnDeposit],
  ...[settle, settle, unsettle, order, order, pickUp, pickUp, cancelOrder, openTable, openTable, openTable],
  ...[
    payPart,
    payPart,
    returnPart,
    splitTable,
    mergeTables,
    payTicket,
    payTicket,
    refundSale,
    refundSale,
    refundSale,
    refundSale,
  ],
  ...[changeCustomer, correctPayments, tipLater, moveCash, closeShift],
]

/** Runs the day. `watch` gets each accepted command, with the state before and after it. */
export function runMoneyDay(
  seed: number,
  steps: number,
  watch: (record: Command, before: State, after: State) => void,
): { state: State; passed: ReadonlySet<string> } {
  const draw = dice(seed)
  const acceptedTypes = new Set<string>()
  let state = moneyShop(seed)
  /** The state that an offline till still has. */
  let staleState = state
  for (let step = 0; step < steps; step++) {
    const at = new Date(Date.parse(NOON) + step * 120_000).toISOString()
    // Refreshed every ten steps, so the offline till lags by at most the commands of nine earlier
    // steps.
    if (step % 10 === 0) staleState = state
    try {
      // The action may read the old state, but the command runs on the current one below. That is
      // how late commands of an offline till arise.
      const action = draw.pick(ACTIONS)(draw.chance(0.15) ? staleState : state, draw, at)
      if (!action) continue
      const record = command(action[0], { ...action[1] }, { id: `c${step}`, at, deviceId: draw.pick(TILLS) })
      const after = run(state, record)
      // Called before `state` moves on, so the callback sees both sides. A failed assertion in it
      // isn't an `EngineError` and ends the run.
      watch(record, state, after)
      // Voids share the type of refunds, so they're listed apart to show that both occurred.
      acceptedTypes.add(record.data.void ? 'void' : record.type)
      state = after
    } catch (error) {
      // Refused commands change nothing.
      if (!(error instanceof EngineError)) throw error
    }
  }
  return { state, passed: acceptedTypes }
}
