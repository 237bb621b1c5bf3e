/*
 * Replays invented visits through `completeSale` and `refundSale` on one scratch state, day by day
 * from the oldest, and returns the receipts that pile up there. `describeShop` first settles what
 * can be sold, by whom and how it is paid. Each day then has its own generator, seeded by the
 * date, which draws the times and after them the visits one by one. The order of these draws
 * decides the result, so an added, removed or moved draw changes the receipts that follow it that
 * day.
 */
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
import { choice, createDraw, type Draw, type Weighted, weightedChoice } from './demo-draws.ts'

/**
 * Past sales for the demo, so that its reports aren't empty. The sale engine makes them on a copy of the state, of
 * which only the receipts are kept.
 */

export const DEMO_HISTORY_DEVICE = 'demo-history'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
/**
 * Added to a time, this makes the UTC date functions return the local date and weekday.
 */
const BALI_OFFSET_MS = 8 * HOUR_MS
const CLOSING_HOUR = 22
const CASH_NOTE = 50_000

/**
 * The weights add up to 59, so noon gets 6 of 59 receipts on average, about one in ten. The last
 * hour ends before `CLOSING_HOUR`.
 */
const HOUR_WEIGHTS: ReadonlyArray<Weighted<number>> = [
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
/**
 * By item id. Items that aren't listed count as 1.
 */
const POPULARITY: Readonly<Record<string, number>> = { coffee: 7, water: 5, juice: 4, bowl: 3, cake: 3 }
/**
 * By type of payment method. Methods of other types are never drawn as cashless.
 */
const CASHLESS_TYPES: Readonly<Record<string, number>> = { qris: 4, card: 2, ewallet: 1, transfer: 1 }
const SELLER_ROLES = ['owner', 'manager', 'cashier']

/** Names of discounts and reasons for refunds, in the device's language. */
interface HistoryLabels {
  ticketDiscounts?: readonly string[]
  lineDiscount?: string
  refunds?: readonly string[]
}

interface DemoShop {
  storeId: string
  items: ReadonlyArray<Weighted<Item>>
  sellers: readonly string[]
  cashier: string
  cash: PaymentMethod
  cashless: ReadonlyArray<Weighted<PaymentMethod>>
  labels: Required<HistoryLabels>
}

/** The random choices for one receipt. */
interface Visit {
  lines: BasketLine[]
  discount?: DiscountSpec
  seller: string
  method: PaymentMethod
  roundsUp: boolean
  isRefunded: boolean
  refundDelayMs: number
  refundReason: string
}

/**
 * Waits here until the sales of its day are made.
 */
interface DueRefund {
  at: number
  sale: SaleRow
  reason: string
}

/**
 * An empty list also gets the defaults, since `choice` would return undefined for it.
 */
const textsOr = (texts: readonly string[] | undefined, defaults: readonly string[]) =>
  texts?.length ? texts : defaults

/** Returns null if the shop has no simple item, no seller or no cash method. */
function describeShop(state: State, labels: HistoryLabels): DemoShop | null {
  const sellers = state.staff.filter(
    (member) => member.active !== false && SELLER_ROLES.includes(roleBase(state, member.role) ?? ''),
  )
  const methods = state.paymentMethods.filter(isActive)
  const cash = methods.find((method) => method.type === 'cash')
  // A drawn line has only an item id and a quantity, so items that also need a variant or a price
  // are left out.
  const items = state.items.filter((item) => item.active !== false && !item.variants?.length && !item.variablePrice)
  const cashier = sellers.find((member) => roleBase(state, member.role) === 'cashier') ?? sellers[0]
  if (!items.length || !cashier || !cash) return null
  const countOfType = (type: string) => methods.filter((method) => method.type === type).length
  return {
    storeId: state.stores.find(isActive)?.id ?? MAIN_STORE,
    items: items.map((item) => [item, POPULARITY[item.id] ?? 1]),
    sellers: sellers.map((member) => member.id),
    cashier: cashier.id,
    cash,
    cashless: methods.flatMap((method) => {
      // Methods of one type share its weight: two card methods get 1 each, not 2.
      const weight = CASHLESS_TYPES[method.type]
      return weight ? [[method, weight / countOfType(method.type)] as const] : []
    }),
    labels: {
      ticketDiscounts: textsOr(labels.ticketDiscounts, ['Happy hour', 'Staff', 'Regular customer']),
      lineDiscount: labels.lineDiscount || 'Damaged packaging',
      refunds: textsOr(labels.refunds, ['Wrong item', 'Quality issue']),
    },
  }
}

function drawLines(draw: Draw, { items }: DemoShop): BasketLine[] {
  // Gives one line in 60% of the visits, two in 30% (0.4 × 0.75) and three in 10%.
  const count = draw() < 0.6 ? 1 : draw() < 0.75 ? 2 : 3
  const chosen = new Set<Item>()
  // The set ignores an item drawn twice, and the loop draws again. Without the limit of
  // `items.length`, it would never end in a shop with fewer items than `count`.
  while (chosen.size < Math.min(count, items.length)) chosen.add(weightedChoice(items, draw()))
  // Goods sold by weight get 0.3 to 1.5 in steps of 0.05, such as 0.9 for a draw of 0.5. Others
  // get 1, or 2 in one of five cases.
  return [...chosen].map((item) => {
    // Divides, since multiplying by 0.05 gives rounding errors that the engine refuses.
    const quantity = item.soldByWeight ? Math.round((0.3 + draw() * 1.2) * 20) / 20 : draw() < 0.8 ? 1 : 2
    return { itemId: item.id, quantity }
  })
}

/** Draws all numbers in a fixed order, whatever they decide, so that a day always repeats exactly. */
function drawVisit(draw: Draw, shop: DemoShop): Visit {
  const { labels, cashless } = shop
  const lines = drawLines(draw, shop)
  const seller = draw() < 0.7 ? shop.cashier : choice(shop.sellers, draw())
  const discountName = draw() < 0.07 ? choice(labels.ticketDiscounts, draw()) : null
  const [first] = lines
  // The draw comes first in the condition, so that it is also used up if the ticket already has a
  // discount. A visit never gets both discounts.
  if (draw() < 0.04 && discountName === null && first) {
    first.discount = { type: 'fixed', value: 5000, name: labels.lineDiscount }
  }
  // Drawn before the choice between cash and cashless, so that a cash visit uses it up too.
  const methodDraw = draw()
  const method = cashless.length && draw() < 0.4 ? weightedChoice(cashless, methodDraw) : shop.cash
  // The fields are evaluated from top to bottom, so their order is part of the order of the draws.
  return {
    lines,
    ...(discountName !== null && { discount: { type: 'percent', value: 10, name: discountName } }),
    seller,
    method,
    roundsUp: draw() < 0.6,
    isRefunded: draw() < 0.035,
    refundDelayMs: (20 + Math.floor(draw() * 100)) * MINUTE_MS,
    refundReason: choice(labels.refunds, draw()),
  }
}

/** Random times for a day's receipts. Weekends have more, and so do later days. */
function drawTimes(draw: Draw, midnight: number, days: number, daysAgo: number): number[] {
  const weekday = new Date(midnight + BALI_OFFSET_MS).getUTCDay()
  const average = weekday === 0 || weekday === 6 ? 17 : 11
  // Growth adds 0.1 on the oldest day and `days / 10` today. With thirty days, a weekday today has
  // 14 to 20 receipts and a weekend day 20 to 26.
  const count = Math.round(average + draw() * 6 + (days - daysAgo) / 10)
  const times = Array.from({ length: count }, () => {
    const hour = weightedChoice(HOUR_WEIGHTS, draw())
    const minute = Math.floor(draw() * 60)
    return midnight + hour * HOUR_MS + minute * MINUTE_MS + Math.floor(draw() * 60) * 1000
  })
  // The position in this list becomes the receipt's number, so the numbers follow the time.
  return times.sort((a, b) => a - b)
}

function demoCommand(type: string, data: Command['data'] & { id: string }, actor: string, time: number): Command {
  return { id: data.id, type, data, actor, deviceId: DEMO_HISTORY_DEVICE, at: new Date(time).toISOString() }
}

function sell(scratch: State, { storeId }: DemoShop, id: string, visit: Visit, time: number): SaleRow | null {
  const { lines, discount, method, roundsUp, seller } = visit
  const data = { id, storeId, lines, ...(discount && { discount }) }
  return nullIfRefused(() => {
    // The total must be known before the sale, because the payment is part of the command.
    const { total } = calculateSale(scratch, data, { at: new Date(time).toISOString() })
    // Pays with whole notes: a total of 80,000 gives 100,000, while 50,000 stays as it is.
    // Cashless payments are always exact.
    const amount = method.type === 'cash' && roundsUp ? Math.ceil(total / CASH_NOTE) * CASH_NOTE : total
    const payment = { methodId: method.id, amount, ...(method.type === 'qris' && { verified: true }) }
    return completeSale(
      scratch,
      demoCommand('sale.complete', { ...data, payments: total ? [payment] : [] }, seller, time),
    )
  })
}

/**
 * Refunds the full quantity of the first line only, so a sale with more lines is refunded in part.
 * If the engine refuses, the sale simply stays without a refund.
 */
function refundFirstLine(scratch: State, { at, sale, reason }: DueRefund): void {
  const [line] = sale.lines
  if (!line) return
  const lines = [{ lineId: line.id, quantity: line.quantity }]
  const data = { id: `${sale.id}-refund`, saleId: sale.id, lines, reason }
  nullIfRefused(() => refundSale(scratch, demoCommand('sale.refund', data, sale.actor, at)))
}

interface HistoryOptions {
  /** The current time in milliseconds. No receipt is later. */
  now?: number
  /**
   * Includes today, so 30 starts 29 days ago.
   */
  days?: number
  labels?: HistoryLabels
}

/** Returns the receipts of the last days, oldest first. */
export function demoHistory(
  state: State,
  { now = Date.now(), days = 30, labels = {} }: HistoryOptions = {},
): ReceiptRow[] {
  const shop = describeShop(state, labels)
  if (!shop) return []
  // Starting without receipts means that the result contains only generated ones. No shift is
  // opened and no stock is added for these sales, hence the two changed settings.
  const scratch: State = {
    ...cloneState(state),
    sales: [],
    stockMovements: [],
    settings: { ...state.settings, requireShift: false, allowNegativeStock: true },
  }
  // Local midnight as a UTC time. At 15:00 UTC on 10 May it is 23:00 local time, and the result is
  // 16:00 UTC on 9 May.
  const today = Math.floor((now + BALI_OFFSET_MS) / DAY_MS) * DAY_MS - BALI_OFFSET_MS
  for (let daysAgo = days - 1; daysAgo >= 0; daysAgo--) {
    const midnight = today - daysAgo * DAY_MS
    const day = new Date(midnight + BALI_OFFSET_MS).toISOString().slice(0, 10)
    const draw = createDraw(`tobrena-demo:${day}`)
    const refunds: DueRefund[] = []
    for (const [index, time] of drawTimes(draw, midnight, days, daysAgo).entries()) {
      const visit = drawVisit(draw, shop)
      // Must come after `drawVisit`: a later visit still uses up its draws, so the earlier
      // receipts are the same at any time of the day.
      if (time > now) continue
      const sale = sell(scratch, shop, `demo-${day}-${String(index + 1).padStart(2, '0')}`, visit, time)
      // A sale at 21:30 with a delay of 60 minutes is refunded at 22:00. Sales end before that
      // hour, so no refund precedes its sale.
      const at = Math.min(time + visit.refundDelayMs, midnight + CLOSING_HOUR * HOUR_MS)
      if (sale && visit.isRefunded && at <= now) refunds.push({ at, sale, reason: visit.refundReason })
    }
    for (const refund of refunds.sort((a, b) => a.at - b.at)) refundFirstLine(scratch, refund)
  }
  // Needed because a day's refunds are added after all its sales, even those made later than the
  // refund.
  return scratch.sales.toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at))
}
