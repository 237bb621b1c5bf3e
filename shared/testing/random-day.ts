/*
 * Builds a two-store shop with awkward amounts and draws till commands for it, one at a time, from
 * seeded dice. A step is picked by weight, reads the given state and returns a command without
 * applying it, so the caller has to apply each command before later refunds, voids, corrections
 * and tips can find its sale. Sales are priced with the real basket code first, so that the drawn
 * payments fit the total. The dice hold a running number that each draw advances. Adding, removing
 * or reordering a draw therefore changes everything that follows for the same seed.
 */
import { refundPreview } from '../checkout/refund-preview.ts'
import { roundQuantity } from '../core/validate.ts'
import { effectivePayments } from '../receipts/records.ts'
import { refundStatus } from '../receipts/refund-status.ts'
import type { SaleRow } from '../receipts/rows.ts'
import { computeBasket } from '../sale/basket.ts'
import type { BasketLine, MenuPick, PaymentInput, SalePayload } from '../sale/rows.ts'
import { saleTipTotal } from '../sale/tips.ts'
import type { MenuChoice } from '../schemas/menus.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { command, item, NOON, shop } from './shop.ts'

/** Random commands of a day at the till. The same seed gives the same commands. */

export interface Dice {
  /** A whole number from 0 to `limit` - 1. */
  below: (limit: number) => number
  /**
   * True with the given probability, in steps of a thousandth: 0.25 holds for draws 0 to 249 of
   * 1,000.
   */
  chance: (odds: number) => boolean
  /**
   * The list must not be empty, since an empty one gives undefined in spite of the type. Callers
   * check their candidates first.
   */
  pick: <T>(list: readonly T[]) => T
}

export function dice(seed: number): Dice {
  let state = seed
  const below = (limit: number) => {
    // `Math.imul` keeps the low 32 bits of the product, which plain multiplication would lose to
    // floating point. The mask clears the sign bit, so the state stays between 0 and 2^31 - 1.
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff
    // The low bits of such a generator repeat after short cycles, so the lowest 8 are dropped. The
    // other 23 bits divided by 2^23 give a fraction below 1, so the result never reaches `limit`.
    // Seed 0 gives state 12,345, then 48 / 8,388,608, and so 0 for a limit of 10.
    return Math.floor(((state >>> 8) / 0x800000) * limit)
  }
  return { below, chance: (odds) => below(1_000) < odds * 1_000, pick: (list) => list[below(list.length)]! }
}

/**
 * The device id has the same form as the one that sales and refunds send, `till-main` or
 * `till-annex`. Change them together, because the shop requires a shift.
 */
const shift = (storeId: string) => ({
  id: `shift-${storeId}`,
  storeId,
  staffId: 'ana',
  deviceId: `till-${storeId}`,
  startingCash: 500_000,
  status: 'open' as const,
  openedAt: NOON,
  actor: 'ana',
  note: '',
})

/** The cost of a gift box. Its stock isn't counted. */
export const GIFT_COST = 701

/**
 * Spreading copies the top level alone, so the items built from this share one `stockByStore`
 * object, and both stores of the shirt share `sizes`. A write in place to one would show in the
 * others.
 */
const stocked = { trackStock: true, stockByStore: { main: 9_999, annex: 9_999 } }
const sizes = { s: 999, m: 999 }

/**
 * The first item is the default and costs nothing extra. Each further one adds 2,500 to the menu's
 * price.
 */
const menuChoices = (defaultItemId: string, ...otherItemIds: string[]): MenuChoice[] => [
  { itemId: defaultItemId, supplement: 0, isDefault: true },
  ...otherItemIds.map((itemId) => ({ itemId, supplement: 2_500 })),
]
/**
 * Each step takes exactly one choice. `drawMenuPicks` repeats these step and item ids by hand, so
 * a change here needs one there.
 */
const MENU_STEPS = [
  { id: 'drink', name: 'Drink', min: 1, max: 1, choices: menuChoices('coffee') },
  { id: 'bite', name: 'Bite', min: 1, max: 1, choices: menuChoices('cake', 'water') },
]

/**
 * A café whose taxes and charges are added to its prices, and an annex whose prices include them. The amounts are
 * chosen to be hard to round.
 */
export function busyShop(costing: 'standard' | 'average'): State {
  // Built once just for its default settings, which the settings below extend. `requireShift` has
  // to be set again because `shop` turns it off.
  const start = shop()
  return shop({
    settings: { ...start.settings, requireShift: true, loyaltyRate: 1.5, pointsValue: 100, costing },
    stores: [
      { id: 'main', name: 'Main', serviceChargeRate: 5, cashRounding: 100, tipsEnabled: true },
      {
        id: 'annex',
        name: 'Annex',
        serviceChargeRate: 7.5,
        pricesInclude: 'all',
        cashRounding: 500,
        cashRoundingMode: 'up',
        tipsEnabled: true,
      },
    ],
    shifts: [shift('main'), shift('annex')],
    categories: [{ id: 'retail', name: 'Retail', serviceChargeExempt: true }],
    taxes: [
      { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' },
      { id: 'ppn', name: 'PPN', rate: 11, included: true },
      { id: 'levy', name: 'Levy', rate: 0.7 },
    ],
    promotions: [{ id: 'sale', name: 'Sale', type: 'percent', value: 12.5, itemIds: ['shirt'] }],
    modifierGroups: [
      {
        id: 'extras',
        name: 'Extras',
        options: [
          { id: 'shot', name: 'Shot', price: 4_550, ingredient: { itemId: 'beans', quantity: 0.009 } },
          { id: 'oat', name: 'Oat milk', price: 6_333, ingredient: { itemId: 'milk', quantity: 0.167 } },
        ],
      },
      { id: 'wrapping', name: 'Wrapping', options: [{ id: 'gift', name: 'Gift box', price: 2_999, cost: GIFT_COST }] },
    ],
    orderTypes: [
      { id: 'table', name: 'Table', kind: 'dine_in' },
      { id: 'box', name: 'Boxed', kind: 'takeaway', fee: { name: 'Packaging', amount: 1_999, pb1: true } },
      { id: 'rider', name: 'Rider', kind: 'delivery', commission: { percent: 17.5, fixed: 1_000 } },
      { id: 'app', name: 'App', kind: 'platform', settlementCustomerId: 'app' },
    ],
    items: [
      item('beans', 0, { ...stocked, cost: 210_000 }),
      item('milk', 0, { ...stocked, cost: 18_333 }),
      item('coffee', 23_333, {
        taxIds: ['pb1'],
        modifierGroupIds: ['extras'],
        components: [
          { itemId: 'beans', quantity: 0.019 },
          { itemId: 'milk', quantity: 0.151 },
        ],
      }),
      // Nobody typed what it costs.
      item('cake', 17_777, { ...stocked, taxIds: ['pb1'], modifierGroupIds: ['wrapping'] }),
      item('rice', 14_999, { ...stocked, categoryId: 'retail', soldByWeight: true, taxIds: ['ppn'], cost: 11_111 }),
      item('water', 3_501, {
        ...stocked,
        categoryId: 'retail',
        taxIds: ['levy'],
        cost: 2_003,
        units: [
          { id: 'crate', name: 'Crate', factor: 24, price: 79_990, sellable: true, purchasable: true, active: true },
        ],
      }),
      item('shirt', 0, {
        trackStock: true,
        stockByStore: { main: sizes, annex: sizes },
        categoryId: 'retail',
        taxIds: ['ppn', 'levy'],
        variants: [
          { id: 's', name: 'S', price: 89_999, cost: 40_007 },
          { id: 'm', name: 'M', price: 94_999, cost: 41_009 },
        ],
      }),
      item('break', 37_001, { taxIds: ['pb1'], menu: { allocation: 'list', steps: MENU_STEPS } }),
    ],
    customers: [
      { id: 'budi', name: 'Budi', points: 50_000 },
      { id: 'citra', name: 'Citra', points: 50_000 },
      { id: 'app', name: 'App', points: 50_000 },
    ],
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'card', name: 'Card', type: 'card', active: true, surchargePercent: 2.3 },
      { id: 'bank', name: 'Bank', type: 'transfer', active: true },
      { id: 'tab', name: 'Tab', type: 'account', active: true },
    ],
  })
}

/**
 * The ids must be options of the `extras` group above. The empty list is one of four equal
 * outcomes, so a quarter of the coffees are plain.
 */
const EXTRAS = [[], ['shot'], ['oat'], ['shot', 'oat']]
/**
 * In a set menu this is drawn even when water is then picked, because the array of bites is built
 * before the outer `pick` runs. The picks of a menu therefore take three draws in either case.
 */
const WRAPPING = [[], ['gift']]

/** Draws choices in the set menu. */
const drawMenuPicks = ({ pick }: Dice): MenuPick[] => [
  { stepId: 'drink', itemId: 'coffee', modifierIds: pick(EXTRAS) },
  pick([
    { stepId: 'bite', itemId: 'water' },
    { stepId: 'bite', itemId: 'cake', modifierIds: pick(WRAPPING) },
  ]),
]

/**
 * One function for each ware, all equally likely. Quantities are whole except for rice, which
 * weighs from 0.25 to 3.249. Three in ten set menus carry no choices at all, and four in ten water
 * lines are counted in crates.
 */
const WARES: ReadonlyArray<(draw: Dice) => BasketLine> = [
  ({ below, pick }) => ({ itemId: 'coffee', quantity: 1 + below(7), modifierIds: pick(EXTRAS) }),
  ({ below, pick }) => ({ itemId: 'cake', quantity: 1 + below(3), modifierIds: pick(WRAPPING) }),
  (draw) => ({
    itemId: 'break',
    quantity: 1 + draw.below(3),
    ...(draw.chance(0.7) && { choices: drawMenuPicks(draw) }),
  }),
  ({ below }) => ({ itemId: 'rice', quantity: (250 + below(3_000)) / 1_000 }),
  ({ below, chance }) => ({ itemId: 'water', quantity: 1 + below(6), ...(chance(0.4) && { unitId: 'crate' }) }),
  ({ below, pick }) => ({ itemId: 'shirt', quantity: 1 + below(4), variantId: pick(['s', 'm']) }),
]

/**
 * Three lines in four have no discount, and the rest get one of three kinds with equal odds. The
 * fixed 1,111 stays below the cheapest line, a single water at 3,501. The full discount can bring
 * a basket to zero, which is why the callers check for a total above 0.
 */
function drawBasketLine(draw: Dice): BasketLine {
  const line = draw.pick(WARES)(draw)
  if (!draw.chance(0.25)) return line
  const comp = { type: 'percent' as const, value: 100, name: 'On the house', comp: true }
  const percent = { type: 'percent' as const, value: 7.5, name: 'Regular' }
  return { ...line, discount: draw.pick([percent, { type: 'fixed' as const, value: 1_111, name: 'Dented' }, comp]) }
}

/** Every store can round to this coin, and people tip in such coins. */
const COIN = 1_000

/**
 * Draws payments: some by card or transfer, and the rest in cash with change and perhaps a tip, or on the customer's
 * account.
 */
function drawPayments(total: number, customerId: string | null, draw: Dice): PaymentInput[] {
  const payments: PaymentInput[] = []
  let remaining = total
  // A tip comes on top of the amount, so it doesn't reduce what remains to be paid.
  const pay = (methodId: string, amount: number, tip = 0) => {
    payments.push({ methodId, amount, ...(tip > 0 && { tip }) })
    remaining -= amount
  }
  while (remaining > 20_000 && draw.chance(0.4)) {
    const methodId = draw.pick(['card', 'bank', 'cash'])
    const tip = methodId !== 'cash' && draw.chance(0.2) ? 1 + draw.below(2_000) : 0
    // At least 9,001 is left for the last payment. With 20,001 remaining, the part is between
    // 1,000 and 11,000.
    const part = 1_000 + draw.below(remaining - 10_000)
    // Cash parts are cut down to whole coins: 7,450 becomes 7,000. A part is never under 1,000, so
    // this can't give zero.
    pay(methodId, methodId === 'cash' ? part - (part % COIN) : part, tip)
  }
  // The loop always leaves something, so this is reached with nothing to pay just when the total
  // was zero from the start.
  if (remaining === 0) return payments
  // The last payment settles the bill. Paying on account needs a customer. Cash is handed over
  // with at least 2,000 extra, which covers a tip of 1,000 and the annex's rounding up to the next
  // 500.
  if (customerId && draw.chance(0.2)) pay('tab', remaining)
  else if (draw.chance(0.3)) pay('card', remaining)
  else pay('cash', remaining + 2 * COIN + draw.below(50_000), draw.chance(0.2) ? COIN : 0)
  return payments
}

/** The platform pays later, on its account. A free meal has no payment. */
function platformSale(state: State, payload: SalePayload, at: string): Command {
  // Priced at the same moment that the command carries, so that the payment equals the total
  // exactly.
  const { total } = computeBasket(state, payload, { at })
  const payments = total > 0 ? [{ methodId: 'tab', amount: total }] : []
  return command('sale.complete', { ...payload, payments }, { at, deviceId: `till-${payload.storeId}` })
}

/**
 * Draws the place, customer and lines, and prices the basket twice: once to see whether points or
 * a discount suit it, and again afterwards, because they change the total that the payments must
 * meet.
 */
function sale(state: State, draw: Dice, at: string): Command {
  const storeId = draw.pick(['main', 'annex'])
  const customerId = draw.pick([null, 'budi', 'citra'])
  const orderTypeId = draw.pick(storeId === 'main' ? ['table', 'box', 'rider'] : ['table', 'rider'])
  const lines = Array.from({ length: 1 + draw.below(5) }, () => drawBasketLine(draw))
  // The customer and order type drawn above are dropped here. The time serves as the platform's
  // reference, so it differs between sales as long as the caller moves the clock.
  if (draw.chance(0.1)) return platformSale(state, { storeId, orderTypeId: 'app', externalRef: at, lines }, at)
  const payload: SalePayload = { storeId, customerId, orderTypeId, lines }
  const worth = computeBasket(state, payload, { at }).total
  // At most 90 points are redeemed. At 100 each, as `pointsValue` sets, they take off 9,000, well
  // under the 20,000 that the basket must exceed.
  const points = customerId && worth > 20_000 && draw.chance(0.3) ? 1 + draw.below(90) : 0
  if (points) Object.assign(payload, { redeemedPoints: points, discount: { type: 'fixed', value: points * 100 } })
  else if (worth > 0 && draw.chance(0.3)) payload.discount = { type: 'percent', value: 8.25, name: 'Regular' }
  payload.payments = drawPayments(computeBasket(state, payload, { at }).total, customerId, draw)
  return command('sale.complete', { ...payload }, { at, deviceId: `till-${storeId}` })
}

const completedSales = (state: State) => state.sales.filter((row) => row.type === 'SALE') as SaleRow[]
const salesWithoutRefund = (state: State) => {
  // Rows that aren't refunds put `false` into the set, which matches no sale id. A sale counts as
  // refunded after any refund, even of a single line.
  const refunded = new Set(state.sales.map((row) => row.type === 'REFUND' && row.originalSaleId))
  return completedSales(state).filter((row) => !refunded.has(row.id))
}

/**
 * What differs between a void, a full refund and a partial one. An empty `methodIds` means the
 * same as none.
 */
interface RefundTerms {
  voided?: boolean
  tip?: boolean
  /** The methods by which the money goes back, whatever the sale was paid with. */
  methodIds?: readonly string[]
}

/**
 * The empty list stands twice to make a refund without chosen methods more likely, two in seven.
 * The last entry splits the money into two rows of the same method.
 */
const REFUND_METHODS = [[], [], ['cash'], ['bank'], ['card'], ['bank', 'cash'], ['cash', 'cash']]

/** Splits a total equally between the methods. The last one gets the remainder. */
function splitEvenly(total: number, methods: readonly string[]): PaymentInput[] {
  // `methods` must not be empty. A total of 10,001 over two methods gives 5,000 and 5,001. A total
  // of 1 gives 0 and 1, and the row with 0 is left out.
  const share = Math.floor(total / methods.length)
  const last = methods.length - 1
  const rows = methods.map((methodId, index) => ({ methodId, amount: index < last ? share : total - last * share }))
  return rows.filter((row) => row.amount > 0)
}

/**
 * A refund of the given lines, as the sale was paid or by other methods. A tip is refunded only together with money.
 */
function refund(state: State, sold: SaleRow, lines: unknown[], terms: RefundTerms, at: string): Command {
  const { id, storeId } = sold
  const { total, asPaid } = refundPreview(state, { saleId: id, lines })
  // A void counts as refunding the tip even though it doesn't set `refundTip`.
  const tipped = (terms.voided || terms.tip) && saleTipTotal(state, sold) > 0
  const onAccount = tipped && asPaid?.every((row) => row.type === 'account')
  // Methods that the caller chose come first. Otherwise, a refund with a tip that would go back
  // wholly on account is paid in cash instead. An empty list leaves `payments` out of the command.
  const methods = terms.methodIds?.length ? terms.methodIds : onAccount ? ['cash'] : []
  const data = {
    saleId: id,
    lines,
    reason: 'Unwanted',
    ...(total > 0 && methods.length > 0 && { payments: splitEvenly(total, methods) }),
    ...(terms.voided && { void: true }),
    ...(total > 0 && terms.tip && { refundTip: true }),
  }
  return command('sale.refund', data, { at, deviceId: `till-${storeId}` })
}

/**
 * Adds fractions as floating point numbers, so a caller that compares sums has to round the
 * difference.
 */
const totalQuantity = (lines: ReadonlyArray<{ quantity: number }>) =>
  lines.reduce((total, { quantity }) => total + quantity, 0)
/**
 * A sale without a refund status gives an empty list, so callers can treat it like one with
 * nothing left.
 */
const openLines = (state: State, saleId: string) =>
  refundStatus(state, saleId)?.lines.filter((line) => line.remaining > 0) ?? []

/** Sales with goods that aren't refunded yet. Reads the refunds only once, since there are months of them. */
function openSales(state: State): SaleRow[] {
  const refundedQuantities = new Map<string, number>()
  for (const row of state.sales) {
    if (row.type !== 'REFUND' || !row.originalSaleId) continue
    // A sale can have several refunds, so their quantities add up under its id.
    refundedQuantities.set(
      row.originalSaleId,
      (refundedQuantities.get(row.originalSaleId) ?? 0) + totalQuantity(row.lines),
    )
  }
  // Compares totals over all lines, mixing weights and pieces, which is enough to see that
  // something is left. Rounding matters: 0.8 - (0.7 + 0.1) leaves a tiny positive rest in floating
  // point, and the sale would look open.
  return completedSales(state).filter(
    ({ id, lines }) => roundQuantity(totalQuantity(lines) - (refundedQuantities.get(id) ?? 0)) > 0,
  )
}

/**
 * Gives null when no sale has goods left, and `nextCommand` then makes a sale. The terms name
 * neither a void nor a tip, so the tip stays paid.
 */
function partialRefund(state: State, draw: Dice, at: string): Command | null {
  const open = openSales(state)
  if (!open.length) return null
  const sold = draw.pick(open)
  const lines = openLines(state, sold.id)
    .filter((_line, index) => index === 0 || draw.chance(0.5))
    .map(({ lineId, itemId, remaining }) => {
      // Rice goes back in tenths of what remains, from one to nine, and other goods in whole
      // pieces from one up to all. A very small weight can round to zero, and then the whole
      // remainder is refunded, as a line needs a quantity.
      const part = itemId === 'rice' ? roundQuantity((remaining * (1 + draw.below(9))) / 10) : 1 + draw.below(remaining)
      return { lineId, quantity: part || remaining, ...(draw.chance(0.15) && { restock: false }) }
    })
  return refund(state, sold, lines, { methodIds: draw.pick(REFUND_METHODS) }, at)
}

/** Refunds all remaining goods of a sale, with its tips. */
export function refundRest(state: State, sold: SaleRow, at: string): Command | null {
  // Takes what earlier refunds left over, so it also works on a sale that was partly refunded.
  const lines = openLines(state, sold.id).map(({ lineId, remaining }) => ({ lineId, quantity: remaining }))
  return lines.length ? refund(state, sold, lines, { tip: true }, at) : null
}

/**
 * Picks among sales that were never refunded, so the sold quantities can be sent back in full.
 */
function voidSale(state: State, draw: Dice, at: string): Command | null {
  const candidates = salesWithoutRefund(state)
  if (!candidates.length) return null
  const sold = draw.pick(candidates)
  const lines = sold.lines.map(({ id, quantity }) => ({ lineId: id, quantity }))
  return refund(state, sold, lines, { voided: true, methodIds: draw.pick(REFUND_METHODS) }, at)
}

/** Corrects a sale that was paid only in cash to half a transfer, and any other to cash. */
function correctPayments(state: State, draw: Dice, at: string): Command | null {
  // A total of at least 2 makes sure that half of it isn't zero.
  const candidates = salesWithoutRefund(state).filter((row) => row.total > 1 && !saleTipTotal(state, row))
  if (!candidates.length) return null
  const sold = draw.pick(candidates)
  const { total } = sold
  const onlyCash = effectivePayments(state, sold).every((row) => row.type === 'cash')
  // A cash sale of 45,001 becomes 22,500 by transfer and 29,501 in cash, of which 7,000 is extra.
  // For any other sale the half is 0, so the transfer is left out and cash covers everything.
  const half = onlyCash ? Math.floor(total / 2) : 0
  const payments = [
    ...(half ? [{ methodId: 'bank', amount: half }] : []),
    { methodId: 'cash', amount: total - half + 7_000 },
  ]
  return command('sale.repay', { saleId: sold.id, payments, reason: 'Wrong button' }, { at })
}

function addTip(state: State, draw: Dice, at: string): Command | null {
  // The bill without tips must exceed 5,000, the highest tip drawn below, so a tip is always
  // smaller than the bill.
  const candidates = salesWithoutRefund(state).filter((row) => row.total - saleTipTotal(state, row) > 5_000)
  if (!candidates.length) return null
  const { id } = draw.pick(candidates)
  const tip = draw.pick([
    { methodId: 'cash', amount: COIN },
    { methodId: 'card', amount: 1 + draw.below(5_000) },
  ])
  return command('sale.tip', { saleId: id, ...tip }, { at })
}

/**
 * Repeated entries are weights: three in eight commands start as sales and two in eight as partial
 * refunds.
 */
const STEPS = [sale, sale, sale, partialRefund, partialRefund, voidSale, correctPayments, addTip]

/**
 * A step without a candidate returns null and a sale takes its place, so a shop without sales
 * starts with one. Equal commands need the same state and times as well as the same seed. Ids come
 * from a counter in shop.ts that runs on through the process.
 */
export function nextCommand(state: State, draw: Dice, at: string): Command {
  return draw.pick(STEPS)(state, draw, at) ?? sale(state, draw, at)
}
