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

/** One day in one shop in which money comes and goes in every way that there is, drawn from a seed. */

export const TILLS = ['one', 'two']
export const FLOAT = 500_000
const CARDS = ['A', 'B', 'C', 'D', 'E', 'F'].map((name) => cardRef(`GIFTCARD${name}`))
const CUSTOMERS = ['budi', 'citra']
const COFFEE = { itemIds: ['coffee'], categoryIds: [], tags: [] }
const HALF = { outcome: 'keep', percent: 50 } as const

/** A shop with a drawer on each till. */
export function moneyShop(seed: number, tills: readonly string[] = TILLS): State {
  const shop = busyShop(seed % 2 ? 'average' : 'standard')
  const [main] = shop.stores
  const rounding = [
    { cashRounding: 100, cashRoundingMode: 'nearest' },
    { cashRounding: 500, cashRoundingMode: 'up' },
    { cashRounding: 1_000, cashRoundingMode: 'down' },
  ][seed % 3]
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

/** One thing that somebody may do; nothing when there is nothing to do it with. */
type Deed = (state: State, draw: Dice, at: string) => [type: string, data: object] | null

/** Coins that people have. */
const coins = (amount: number) => Math.ceil(amount / 1_000) * 1_000

/** Money for an amount: cards and transfers with tips, and the last of it often in cash. */
function inMoney(amount: number, { below, chance, pick }: Dice, tips: boolean): PaymentInput[] {
  const rows: PaymentInput[] = []
  let left = amount
  while (left > 10_000 && chance(0.4)) {
    const part = 1 + below(left - 5_000)
    rows.push({ methodId: pick(['card', 'bank']), amount: part, ...(tips && chance(0.3) && { tip: 1 + below(5_000) }) })
    left -= part
  }
  if (left <= 0) return rows
  const tip = tips && chance(0.2) ? 1_000 : 0
  if (chance(0.3)) return [...rows, { methodId: 'card', amount: left }]
  return [...rows, { methodId: 'cash', amount: coins(left) + tip + pick([0, 1_000, 50_000]), ...(tip && { tip }) }]
}

/** What a customer and the bearer of a card have with the shop pays the goods first, as far as somebody wants it to. */
function payMixed(state: State, payload: SalePayload, draw: Dice, at: string, held = 0): PaymentInput[] {
  const basket = computeBasket(state, payload, { at, value: true })
  const redeemed = redeemRows(basket)
  const due = valueDue(basket, redeemed) - held
  let goods = due - (basket.valueTotal ?? 0)
  const rows: PaymentInput[] = []
  const take = (room: number, row: Omit<PaymentInput, 'amount'>) => {
    const most = Math.min(room, goods)
    if (most < 1) return
    const amount = draw.chance(0.5) ? most : 1 + draw.below(most)
    rows.push({ ...row, amount })
    goods -= amount
  }
  const { customerId, engagementId } = payload
  for (const { id, remaining } of engagementId ? engagementDeposits(state, engagementId) : []) {
    take(remaining, { methodId: 'value:deposit', depositId: id })
  }
  if (customerId && draw.chance(0.5)) {
    for (const { id, remaining } of freeDeposits(state, customerId).slice(0, 2)) {
      take(remaining, { methodId: 'value:deposit', depositId: id })
    }
  }
  if (customerId && draw.chance(0.5)) {
    take(payableBalance(state, customerAccountId(customerId), at, basket.lines), { methodId: 'value:prepaid' })
  }
  const code = draw.pick(CARDS)
  if (draw.chance(0.6)) take(prepaidBalance(state, cardAccount(code), at), { methodId: 'value:prepaid', code })
  if (customerId && !basket.valueTotal && draw.chance(0.3)) take(goods, { methodId: 'tab' })
  return [...rows, ...inMoney(due - sum(rows, (row) => row.amount), draw, true)]
}

const GOODS = ['coffee', 'cake', 'water', 'coffee']
const goodsLine = ({ below, chance, pick }: Dice): BasketLine => ({
  itemId: pick(GOODS),
  quantity: 1 + below(3),
  ...(chance(0.2) && { discount: { type: 'percent' as const, value: 7.5, name: 'Regular' } }),
})

const mixedSale: Deed = (state, draw, at) => {
  const customerId = draw.pick([null, ...CUSTOMERS, ...CUSTOMERS])
  const lines: BasketLine[] = Array.from({ length: draw.below(4) }, () => goodsLine(draw))
  if (customerId && draw.chance(0.3)) lines.push({ itemId: 'coffee', quantity: 1 + draw.below(2), redeem: {} })
  if (customerId && draw.chance(0.3)) lines.push({ itemId: draw.pick(['pass', 'balance']), quantity: 1 })
  if (draw.chance(0.3)) {
    lines.push({ itemId: 'gift', quantity: 1, price: 10_000 + draw.below(90_000), code: draw.pick(CARDS) })
  }
  if (!lines.length) return null
  const payload: SalePayload = { storeId: 'main', customerId, lines }
  return ['sale.complete', { ...payload, payments: payMixed(state, payload, draw, at) }]
}

const takeDeposit: Deed = (_state, draw) => {
  const amount = 1 + draw.below(90_000)
  return ['deposit.take', { customerId: draw.pick(CUSTOMERS), amount, payments: inMoney(amount, draw, false) }]
}

const returnDeposit: Deed = (state, draw) => {
  const held = freeDeposits(state, draw.pick(CUSTOMERS))
  if (!held.length) return null
  const { id, remaining } = draw.pick(held)
  const amount = 1 + draw.below(remaining)
  const methodId = draw.pick(['cash', 'bank', 'value:prepaid'])
  return ['deposit.refund', { depositId: id, amount, reason: 'Asked', payments: [{ methodId, amount }] }]
}

const settle: Deed = (_state, draw) => {
  const amount = 1 + draw.below(60_000)
  return ['account.settle', { customerId: draw.pick(CUSTOMERS), amount, payments: inMoney(amount, draw, false) }]
}

/** Typed too high, which leaves the drawer that was said to have it, or handed out again. */
const unsettle: Deed = (state, draw) => {
  const paid = (state.accountPayments ?? []).filter(({ id }) => settlementRemaining(state, id) > 0)
  if (!paid.length) return null
  const { id } = draw.pick(paid)
  const amount = draw.chance(0.3) ? settlementRemaining(state, id) : 1 + draw.below(settlementRemaining(state, id))
  const payments = draw.chance(0.5) && { payments: [{ methodId: draw.pick(['cash', 'bank']), amount }] }
  return ['account.unsettle', { saleId: id, amount, reason: 'Typed wrong', ...payments }]
}

const order: Deed = (_state, draw, at) => {
  const lines = Array.from({ length: 1 + draw.below(3) }, () => ({ itemId: draw.pick(GOODS), quantity: 1 }))
  const dueAt = new Date(Date.parse(at) + (1 + draw.below(40)) * 3_600_000).toISOString()
  const amount = 1 + draw.below(20_000)
  const deposit = draw.chance(0.7) && { deposit: { amount, payments: inMoney(amount, draw, false) } }
  const policyId = draw.pick(['half', 'default'])
  return ['engagement.save', { kind: 'order', customerId: draw.pick(CUSTOMERS), policyId, dueAt, lines, ...deposit }]
}

const pickUp: Deed = (state, draw, at) => {
  const orders = openEngagements(state)
  if (!orders.length) return null
  const { id, customerId, lines: ordered } = draw.pick(orders)
  const lines: BasketLine[] = ordered.map((line) => ({
    itemId: line.itemId,
    quantity: line.quantity,
    engagementLineId: line.id,
  }))
  if (draw.chance(0.3)) lines.push({ itemId: 'coffee', quantity: 1 })
  const payload: SalePayload = { storeId: 'main', customerId, engagementId: id, lines }
  return ['sale.complete', { ...payload, payments: payMixed(state, payload, draw, at) }]
}

const cancelOrder: Deed = (state, draw) => {
  const orders = openEngagements(state)
  if (!orders.length) return null
  const { id } = draw.pick(orders)
  const [outcome, amount] = [draw.pick(['refund', 'credit', 'keep']), engagementHeld(state, id)]
  const payments = outcome === 'refund' && amount > 0 && { payments: [{ methodId: 'cash', amount }] }
  return ['engagement.cancel', { id, outcome, reason: 'Ill', override: true, ...payments }]
}

const openTable: Deed = (_state, draw, at) => {
  const lines = Array.from({ length: 1 + draw.below(4) }, () => goodsLine(draw))
  const customerId = draw.pick([null, ...CUSTOMERS])
  return ['ticket.save', { id: `t${at.slice(11, 16)}`, name: at, storeId: 'main', customerId, lines }]
}

const atTable =
  (deed: (state: State, ticket: State['tickets'][number], draw: Dice, at: string) => ReturnType<Deed>): Deed =>
  (state, draw, at) =>
    state.tickets.length ? deed(state, draw.pick(state.tickets), draw, at) : null

const payPart = atTable((state, { id }, draw, at) => {
  const due = ticketDue(state, id, at)?.due
  if (!due) return null
  const amount = draw.chance(0.3) ? due : 1 + draw.below(due)
  const methodId = draw.pick(['cash', 'card', 'bank'])
  const tendered = methodId === 'cash' && { tendered: amount + 50_000 }
  return ['ticket.pay', { ticketId: id, methodId, amount, ...(amount === due && { clears: true }), ...tendered }]
})

const returnPart: Deed = (state, draw) => {
  const parts = (state.ticketPayments ?? []).filter((row) => row.kind === 'payment')
  const methodId = draw.pick([undefined, 'cash', 'bank'])
  return parts.length
    ? [
        'ticket.refundPayment',
        { paymentId: draw.pick(parts).id, reason: 'Pays for all', ...(methodId && { methodId }) },
      ]
    : null
}

const splitTable = atTable((_state, { id, lines, version }, draw, at) => {
  const { id: lineId, quantity } = draw.pick(lines)
  const moved = [{ lineId, quantity: 1 + draw.below(quantity) }]
  return ['ticket.split', { id, newId: `h${at.slice(11, 16)}`, expectedVersion: version, lines: moved }]
})

const mergeTables = atTable((state, { id }, draw) => {
  const other = draw.pick(state.tickets).id
  return other === id ? null : ['ticket.merge', { ids: [id, other], targetId: id }]
})

const collect = atTable((state, ticket, draw, at) => {
  const { id, ...basket } = pricedTicket(ticket)
  const held = ticketDue(state, id, at)?.paid ?? 0
  const payload = { ...basket, ticketId: id, expectedPaid: held } as SalePayload
  return ['sale.complete', { ...payload, payments: payMixed(state, payload, draw, at, held) }]
})

/** As it was paid, or otherwise: value that was sold goes back in money, and goods also as credit of the shop. */
function returnedBy(goods: number, value: number, { customerId }: { customerId: string | null }, draw: Dice) {
  if (draw.chance(0.5)) return {}
  const credit = draw.pick([
    { methodId: draw.pick(['cash', 'bank', 'card']) },
    ...(customerId ? [{ methodId: 'value:prepaid' }, { methodId: 'tab' }, { methodId: 'value:deposit' }] : []),
    { methodId: 'value:prepaid', code: draw.pick(CARDS), issue: true },
  ])
  const money = value + draw.below(goods + 1)
  const rows = [
    { methodId: draw.pick(['cash', 'bank', 'card']), amount: money },
    { ...credit, amount: goods + value - money },
  ]
  return { payments: rows.filter((row) => row.amount > 0) }
}

/** Some of the goods, and now and then value that was sold, in whichever way the money goes back. */
const giveBack: Deed = (state, draw, at) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  if (!sales.length) return null
  const sale = draw.pick(sales)
  const { id: saleId, valueLines = [] } = sale
  const voided = draw.chance(0.3)
  const goods = (refundStatus(state, saleId)?.lines ?? []).flatMap(({ lineId, remaining }) =>
    remaining > 0 && (voided || draw.chance(0.6))
      ? [{ lineId, quantity: voided || draw.chance(0.4) ? remaining : 1 }]
      : [],
  )
  const value = valueLines.filter(() => voided || draw.chance(0.4)).map(({ id }) => ({ lineId: id, quantity: 1 }))
  const lines = [...goods, ...value]
  if (!lines.length) return null
  const { total, valueTotal = 0 } = refundPreview(state, { saleId, lines, at })
  const seen = knownChangeIds(state, saleId)
  const terms = { seen, ...(voided && { void: true }), ...(draw.chance(0.2) && { refundTip: true }) }
  return ['sale.refund', { saleId, lines, reason: 'Unwanted', ...terms, ...returnedBy(total, valueTotal, sale, draw) }]
}

const changeCustomer: Deed = (state, draw) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  return sales.length
    ? ['sale.setCustomer', { saleId: draw.pick(sales).id, customerId: draw.pick([null, ...CUSTOMERS]) }]
    : null
}

const correct: Deed = (state, draw) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  if (!sales.length) return null
  const { id: saleId, total } = draw.pick(sales)
  const payments = draw.chance(0.3) ? [{ methodId: 'tab', amount: total }] : inMoney(total, draw, false)
  return ['sale.repay', { saleId, payments, reason: 'Wrong button' }]
}

const tipLater: Deed = (state, draw) => {
  const sales = state.sales.filter((row) => row.type === 'SALE')
  const tip = draw.pick([
    { methodId: 'cash', amount: 1_000 },
    { methodId: 'card', amount: 1 + draw.below(5_000) },
  ])
  return sales.length ? ['sale.tip', { saleId: draw.pick(sales).id, ...tip }] : null
}

const openShifts = (state: State) => state.shifts.filter((shift) => shift.status === 'open')

/** Somebody goes home, and the next one counts the same float. */
const closeShift: Deed = (state, draw) => {
  const open = openShifts(state)
  if (open.length < TILLS.length) return ['shift.open', { startingCash: FLOAT }]
  const shift = draw.pick(open)
  return ['shift.close', { id: shift.id, actualCash: Math.max(0, shiftExpected(state, shift)) }]
}

const moveCash: Deed = (state, { below, pick }) => {
  const [shift] = openShifts(state)
  const data = { type: pick(['in', 'out']), amount: 1 + below(90_000), note: 'Change' }
  return shift ? ['cash.move', { shiftId: shift.id, ...data }] : null
}

/** Each as often as it stands here. */
export const DEEDS: readonly Deed[] = [
  ...[mixedSale, mixedSale, mixedSale, mixedSale, mixedSale, takeDeposit, takeDeposit, returnDeposit],
  ...[settle, settle, unsettle, order, order, pickUp, pickUp, cancelOrder, openTable, openTable, openTable],
  ...[payPart, payPart, returnPart, splitTable, mergeTables, collect, collect, giveBack, giveBack, giveBack, giveBack],
  ...[changeCustomer, correct, tipLater, moveCash, closeShift],
]

/** Plays the day; whoever looks on sees each command that passed, with the shop before and after it. */
export function moneyDay(
  seed: number,
  steps: number,
  watch: (record: Command, before: State, after: State) => void,
): { state: State; passed: ReadonlySet<string> } {
  const draw = dice(seed)
  const passed = new Set<string>()
  let state = moneyShop(seed)
  /** The shop as a till without a network still knows it. */
  let earlier = state
  for (let step = 0; step < steps; step++) {
    const at = new Date(Date.parse(NOON) + step * 120_000).toISOString()
    if (step % 10 === 0) earlier = state
    try {
      const deed = draw.pick(DEEDS)(draw.chance(0.15) ? earlier : state, draw, at)
      if (!deed) continue
      const record = command(deed[0], { ...deed[1] }, { id: `c${step}`, at, deviceId: draw.pick(TILLS) })
      const after = run(state, record)
      watch(record, state, after)
      passed.add(record.data.void ? 'void' : record.type)
      state = after
    } catch (error) {
      // What is refused leaves nothing behind, as at any till.
      if (!(error instanceof EngineError)) throw error
    }
  }
  return { state, passed }
}
