import { completeSale } from '../checkout/complete.ts'
import { refundSale } from '../checkout/refunds.ts'
import { nullIfRefused } from '../core/errors.ts'
import { isActive } from '../core/validate.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import { calculateSale } from '../sale/basket.ts'
import type { BasketLine, DiscountSpec } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import { roleBase } from '../schemas/role-rights.ts'
import type { Command } from '../state/command.ts'
import { cloneState } from '../state/copies.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { choice, type Draw, drawsOf, type Weighted, weightedChoice } from './demo-draws.ts'

/**
 * The demo's sales so far, so that its reports are not empty. The sale engine itself makes every receipt, on a copy of
 * the state that is then dropped: only the receipts stay.
 */

export const DEMO_HISTORY_DEVICE = 'demo-history'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/** The demo's shop is in Bali. */
const OFFSET = 8 * HOUR
const CLOSING_HOUR = 22
const CASH_NOTE = 50_000

const HOURS: ReadonlyArray<Weighted<number>> = [
  [7, 1],
  [8, 3],
  [9, 4],
  [10, 5],
  [11, 5],
  [12, 6],
  [13, 5],
  [14, 3],
  [15, 3],
  [16, 4],
  [17, 5],
  [18, 6],
  [19, 5],
  [20, 3],
  [21, 1],
]
const POPULARITY: Readonly<Record<string, number>> = { coffee: 7, water: 5, juice: 4, bowl: 3, cake: 3 }
const CASHLESS_TYPES: Readonly<Record<string, number>> = { qris: 4, card: 2, ewallet: 1, transfer: 1 }
const SELLERS = ['owner', 'manager', 'cashier']

/** The texts that discounts and refunds carry, in the device's language. */
interface HistoryLabels {
  ticketDiscounts?: readonly string[]
  lineDiscount?: string
  refunds?: readonly string[]
}

interface Shop {
  storeId: string
  items: ReadonlyArray<Weighted<Item>>
  sellers: readonly string[]
  cashier: string
  cash: PaymentMethod
  cashless: ReadonlyArray<Weighted<PaymentMethod>>
  labels: Required<HistoryLabels>
}

/** What chance decided of one receipt. */
interface Visit {
  lines: BasketLine[]
  discount?: DiscountSpec
  seller: string
  method: PaymentMethod
  roundsUp: boolean
  returns: boolean
  returnsAfter: number
  returnReason: string
}

interface Return {
  at: number
  sale: SaleRow
  reason: string
}

const orElse = (texts: readonly string[] | undefined, usual: readonly string[]) => (texts?.length ? texts : usual)

/** Who sells what here, and how it is paid; null when the shop could not sell at all. */
function shopOf(state: State, labels: HistoryLabels): Shop | null {
  const sellers = state.staff.filter(
    (member) => member.active !== false && SELLERS.includes(roleBase(state, member.role) ?? ''),
  )
  const methods = state.paymentMethods.filter(isActive)
  const cash = methods.find((method) => method.type === 'cash')
  const items = state.items.filter((item) => item.active !== false && !item.variants?.length && !item.variablePrice)
  const cashier = sellers.find((member) => roleBase(state, member.role) === 'cashier') ?? sellers[0]
  if (!items.length || !cashier || !cash) return null
  const ofType = (type: string) => methods.filter((method) => method.type === type).length
  return {
    storeId: state.stores.find(isActive)?.id ?? MAIN_STORE,
    items: items.map((item) => [item, POPULARITY[item.id] ?? 1]),
    sellers: sellers.map((member) => member.id),
    cashier: cashier.id,
    cash,
    cashless: methods.flatMap((method) => {
      const weight = CASHLESS_TYPES[method.type]
      return weight ? [[method, weight / ofType(method.type)] as const] : []
    }),
    labels: {
      ticketDiscounts: orElse(labels.ticketDiscounts, ['Happy hour', 'Staff', 'Regular customer']),
      lineDiscount: labels.lineDiscount || 'Damaged packaging',
      refunds: orElse(labels.refunds, ['Wrong item', 'Quality issue']),
    },
  }
}

function drawLines(draw: Draw, { items }: Shop): BasketLine[] {
  const wanted = draw() < 0.6 ? 1 : draw() < 0.75 ? 2 : 3
  const chosen = new Set<Item>()
  while (chosen.size < Math.min(wanted, items.length)) chosen.add(weightedChoice(items, draw()))
  return [...chosen].map((item) => {
    // Steps of 0.05 by division: a multiplication leaves noise that the engine refuses.
    const quantity = item.soldByWeight ? Math.round((0.3 + draw() * 1.2) * 20) / 20 : draw() < 0.8 ? 1 : 2
    return { itemId: item.id, quantity }
  })
}

/** Every number is drawn in the same order whatever it decides, so that a day repeats itself exactly. */
function drawVisit(draw: Draw, shop: Shop): Visit {
  const { labels, cashless } = shop
  const lines = drawLines(draw, shop)
  const seller = draw() < 0.7 ? shop.cashier : choice(shop.sellers, draw())
  const name = draw() < 0.07 ? choice(labels.ticketDiscounts, draw()) : null
  const [first] = lines
  if (draw() < 0.04 && name === null && first) {
    first.discount = { type: 'fixed', value: 5000, name: labels.lineDiscount }
  }
  const methodDraw = draw()
  const method = cashless.length && draw() < 0.4 ? weightedChoice(cashless, methodDraw) : shop.cash
  return {
    lines,
    ...(name !== null && { discount: { type: 'percent', value: 10, name } }),
    seller,
    method,
    roundsUp: draw() < 0.6,
    returns: draw() < 0.035,
    returnsAfter: (20 + Math.floor(draw() * 100)) * MINUTE,
    returnReason: choice(labels.refunds, draw()),
  }
}

function drawTimes(draw: Draw, midnight: number, days: number, daysAgo: number): number[] {
  const weekday = new Date(midnight + OFFSET).getUTCDay()
  const usual = weekday === 0 || weekday === 6 ? 17 : 11
  const count = Math.round(usual + draw() * 6 + (days - daysAgo) / 10)
  const times = Array.from({ length: count }, () => {
    const hour = weightedChoice(HOURS, draw())
    const minute = Math.floor(draw() * 60)
    return midnight + hour * HOUR + minute * MINUTE + Math.floor(draw() * 60) * 1000
  })
  return times.sort((a, b) => a - b)
}

function record(type: string, data: Command['data'] & { id: string }, actor: string, time: number): Command {
  return { id: data.id, type, data, actor, deviceId: DEMO_HISTORY_DEVICE, at: new Date(time).toISOString() }
}

function sell(scratch: State, { storeId }: Shop, id: string, visit: Visit, time: number): SaleRow | null {
  const { lines, discount, method, roundsUp, seller } = visit
  const data = { id, storeId, lines, ...(discount && { discount }) }
  return nullIfRefused(() => {
    const { total } = calculateSale(scratch, data, { at: new Date(time).toISOString() })
    const amount = method.type === 'cash' && roundsUp ? Math.ceil(total / CASH_NOTE) * CASH_NOTE : total
    const payment = { methodId: method.id, amount, ...(method.type === 'qris' && { verified: true }) }
    return completeSale(scratch, record('sale.complete', { ...data, payments: total ? [payment] : [] }, seller, time))
  })
}

function giveBack(scratch: State, { at, sale, reason }: Return): void {
  const [line] = sale.lines
  if (!line) return
  const lines = [{ lineId: line.id, quantity: line.quantity }]
  const data = { id: `${sale.id}-refund`, saleId: sale.id, lines, reason }
  nullIfRefused(() => refundSale(scratch, record('sale.refund', data, sale.actor, at)))
}

interface HistoryOptions {
  /** The present, in milliseconds: nothing is dated after it. */
  now?: number
  days?: number
  labels?: HistoryLabels
}

/** The receipts of the last days, oldest first. */
export function demoHistory(
  state: State,
  { now = Date.now(), days = 30, labels = {} }: HistoryOptions = {},
): ReceiptRow[] {
  const shop = shopOf(state, labels)
  if (!shop) return []
  const scratch: State = {
    ...cloneState(state),
    sales: [],
    stockMovements: [],
    settings: { ...state.settings, requireShift: false, allowNegativeStock: true },
  }
  const today = Math.floor((now + OFFSET) / DAY) * DAY - OFFSET
  for (let daysAgo = days - 1; daysAgo >= 0; daysAgo--) {
    const midnight = today - daysAgo * DAY
    const day = new Date(midnight + OFFSET).toISOString().slice(0, 10)
    const draw = drawsOf(`tobrena-demo:${day}`)
    const returns: Return[] = []
    for (const [index, time] of drawTimes(draw, midnight, days, daysAgo).entries()) {
      const visit = drawVisit(draw, shop)
      if (time > now) continue
      const sale = sell(scratch, shop, `demo-${day}-${String(index + 1).padStart(2, '0')}`, visit, time)
      const at = Math.min(time + visit.returnsAfter, midnight + CLOSING_HOUR * HOUR)
      if (sale && visit.returns && at <= now) returns.push({ at, sale, reason: visit.returnReason })
    }
    for (const refund of returns.sort((a, b) => a.at - b.at)) giveBack(scratch, refund)
  }
  return scratch.sales.toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at))
}
