/*
 * Plays random commands against a shop and keeps a second set of books beside the engine. `apply`
 * runs one command, checks the new receipts, enters their goods, points and cash in the books, and
 * then compares the books with the state. At the end it refunds what is left of each sale and
 * expects the refunds to mirror it. The books hold changes since the morning, so each comparison
 * adds them to the starting state.
 */
import { expect, it } from 'vitest'
import { shiftExpected } from '../cash/expected.ts'
import { portionsLeft } from '../catalogue/portions.ts'
import { sum } from '../core/money.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import { documentModel } from '../documents/document.ts'
import { effectiveSale } from '../receipts/records.ts'
import { refundedSoFar, refundStatus } from '../receipts/refund-status.ts'
import type { ReceiptRow, RefundRow, SaleRow } from '../receipts/rows.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import { saleTipTotal } from '../sale/tips.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { averageCosting } from '../stock/average-cost.ts'
import { stockOf } from '../stock/ledger.ts'
import { busyShop, dice, GIFT_COST, nextCommand, refundRest } from '../testing/random-day.ts'
import { command, NOON, run } from '../testing/shop.ts'

/**
 * Whole days of random trade. After all sales, refunds, corrections and tips, every figure adds up exactly, and once
 * everything is refunded the shop is as it was in the morning.
 */

const STEPS = 110
/**
 * One minute per step: 110 steps from noon end at 13:50, so the trade and the final refunds stay
 * within one day.
 */
const timeOfStep = (step: number) => new Date(Date.parse(NOON) + step * 60_000).toISOString()
/**
 * Rounds after each addition, so that errors of binary fractions can't pile up over many small
 * quantities.
 */
const add = (totals: Map<string, number>, key: string, amount: number) =>
  totals.set(key, roundQuantity((totals.get(key) ?? 0) + amount))

/** Sums all figures of receipts by name, so that receipts can be compared. */
function figures(receipts: readonly ReceiptRow[]): Record<string, number> {
  const totals = new Map<string, number>()
  for (const receipt of receipts) {
    for (const line of receipt.lines) {
      // A line of a refund names the line that it returns in `lineId`. Using that id puts both
      // under the same name.
      const id = 'lineId' in line ? line.lineId : line.id
      for (const [key, value] of Object.entries(line)) {
        // Unit prices and factors are the same on each refund and must not be added: two refunds
        // of one coffee at 25,000 would give 50,000 against 25,000 on the sale.
        const isFigure =
          typeof value === 'number' && !['id', 'lineId', 'basePrice', 'unitPrice', 'unitFactor'].includes(key)
        if (isFigure) add(totals, `${id} ${key}`, value)
      }
      for (const tax of line.taxDetails) add(totals, `${id} tax ${tax.taxId}`, tax.amount)
      for (const part of [...(line.stockComponents ?? []), ...(line.optionComponents ?? [])]) {
        add(totals, `${id} used ${part.itemId}`, part.totalQuantity)
      }
    }
    // A platform still takes its fixed fee on a free meal, and refunds follow the money.
    if (receipt.total > 0) add(totals, 'commission', receipt.channelCommission ?? 0)
    // Sales and refunds use different fields for the same points, so both are stored under one
    // name.
    add(totals, 'earned', receipt.type === 'SALE' ? receipt.loyaltyEarned : receipt.loyaltyReversed)
    add(totals, 'redeemed', receipt.type === 'SALE' ? receipt.redeemedPoints : receipt.redeemedPointsRestored)
  }
  // Zeros are dropped, since one side may hold a 0 where the other has no entry.
  return Object.fromEntries([...totals].filter(([, amount]) => amount !== 0))
}

/** The money that changed hands, with cash rounding and tips. */
const handedOver = (rows: readonly PaymentRow[]) =>
  sum(rows, (row) => row.amount + (row.rounding ?? 0) + (row.tip ?? 0))

/** A receipt is the sum of its lines and paid in full, and its taxes and tips are shared out completely. */
function checkReceipt(state: State, receipt: ReceiptRow): void {
  const { lines, payments } = receipt
  const line = (key: 'total' | 'subtotal' | 'taxable' | 'tax' | 'serviceCharge' | 'costTotal') =>
    sum(lines as Array<Record<typeof key, number>>, (row) => row[key])
  const { total, subtotal, taxable, tax, serviceCharge, costTotal, taxExclusive, orderFee = 0, discount } = receipt
  expect({ total, subtotal, taxable, tax, serviceCharge, costTotal }).toEqual({
    total: line('total'),
    subtotal: line('subtotal'),
    taxable: line('taxable'),
    tax: line('tax'),
    serviceCharge: line('serviceCharge'),
    costTotal: line('costTotal'),
  })
  // Together with the next check this ties the total to the subtotal. With a subtotal of 100, a
  // discount of 10 and a service charge of 5 included in the prices, `taxable` is 85. Without
  // exclusive tax or order fee the total is then 85 + 5 = 90.
  expect(taxable + taxExclusive + serviceCharge + orderFee).toBe(total)
  expect(subtotal - discount - (receipt.pricesInclude ? serviceCharge : 0)).toBe(taxable)
  expect(sum(receipt.taxSummary, (row) => row.amount)).toBe(tax)
  expect(sum(payments, (row) => row.amount)).toBe(total)
  expect(sum(payments, (row) => row.tip)).toBe(receipt.tip ?? 0)
  expect(sum(receipt.tipStaff ?? [], (share) => share.amount)).toBe(receipt.tip ?? 0)
  // Holds for refunds as well: their payments are stored as positive amounts, and a negative
  // rounding may not push one below zero.
  for (const row of payments) {
    expect(row.amount).toBeGreaterThanOrEqual(0)
    expect(handedOver([row])).toBeGreaterThanOrEqual(0)
  }
  // The printed rows must lead to the total by themselves. Rows marked as included are already
  // part of other amounts, so they count as 0.
  const printed = documentModel('receipt', receipt, { state }).totals.filter((row) => row.key !== 'total')
  expect(sum(printed, (row) => (row.included ? 0 : row.amount))).toBe(total)
}

/** The cost of a sale is the value of its goods in stock and of their gift boxes. */
function checkCost(state: State, { id, lines, costTotal }: SaleRow): void {
  const left = state.stockMovements.filter((row) => row.refId === id)
  // The parts of a set menu carry modifiers of their own, so a gift box can be on the line or on a
  // part.
  const boxed = lines.flatMap((line) => [line, ...(line.menu?.parts ?? [])])
  const boxes = sum(boxed, (row) => (row.modifierIds.includes('gift') ? row.quantity * GIFT_COST : 0))
  // Goods that leave have a negative value in the movements, so subtracting it adds their worth.
  const worth = boxes - sum(left, (row) => row.value)
  // Allows half a unit of rounding for each line and each movement: two lines with three movements
  // may differ by 2.5.
  expect(Math.abs(costTotal - worth)).toBeLessThanOrEqual((lines.length + left.length) / 2)
}

/** Goods, points and cash, counted independently of the engine. */
interface Books {
  /**
   * Keyed by item, store and variant, with an empty text for no variant. The values are changes,
   * negative for goods that left.
   */
  stock: Map<string, number>
  /** Portions sold of each item, alone or in a set menu, without voided sales. */
  portions: Map<string, number>
  /**
   * Net change by customer: points earned less points redeemed, with refunds reversing both.
   */
  points: Map<string, number>
  spent: Map<string, number>
  /** Cash by receipt, since a correction replaces that of its sale. */
  cash: Map<string, { shiftId: string | null; amount: number }>
}

function moveGoods(books: Books, receipt: ReceiptRow): void {
  const sign = receipt.type === 'SALE' ? -1 : 1
  for (const line of receipt.lines) {
    // The test is for the presence of the field, not its value: a line that has `restocked` moves
    // no goods here.
    if ('restocked' in line) continue
    const move = (itemId: string, variantId: string | null, quantity: number) =>
      add(books.stock, [itemId, receipt.storeId, variantId ?? ''].join(), sign * quantity)
    for (const part of line.optionComponents ?? []) move(part.itemId, part.variantId, part.totalQuantity)
    for (const part of line.stockComponents ?? []) move(part.itemId, part.variantId, part.totalQuantity)
    // A line with stock components uses those instead of the item itself. Otherwise `baseQuantity`
    // takes precedence, so 2 packs with a base quantity of 24 move 24. Option components move in
    // both cases.
    if (!line.stockComponents) move(line.itemId, line.variantId, line.baseQuantity ?? line.quantity)
  }
}

function movePortions(books: Books, receipt: ReceiptRow, { sales }: State): void {
  const voided = receipt.type === 'REFUND' && receipt.void
  // An ordinary refund gives no portions back. A void gives back all portions of the original
  // sale, so its lines are read from that sale.
  if (receipt.type === 'REFUND' && !voided) return
  const { lines } = voided ? findById(sales as SaleRow[], receipt.originalSaleId)! : (receipt as SaleRow)
  for (const { itemId, quantity, unitFactor = 1, menu } of lines) {
    const move = (id: string, count: number) =>
      add(books.portions, [id, receipt.storeId].join(), voided ? -count : count)
    // Portions count in base units: 2 sold with a factor of 6 use 12. The quantities of menu parts
    // are taken as they stand, without multiplying them by that of the line.
    move(itemId, quantity * unitFactor)
    for (const part of menu?.parts ?? []) move(part.itemId, part.quantity)
  }
}

function moveCustomer(books: Books, receipt: ReceiptRow): void {
  const { customerId, total } = receipt
  if (!customerId) return
  const sold = receipt.type === 'SALE'
  // A sale that earned 25 points and redeemed 10 adds 15. Refunding it completely takes the same
  // 15 away.
  const points = sold
    ? receipt.loyaltyEarned - receipt.redeemedPoints
    : receipt.redeemedPointsRestored - receipt.loyaltyReversed
  add(books.points, customerId, points)
  add(books.spent, customerId, sold ? total : -total)
}

const isCash = ({ type }: { type: string }) => type === 'cash'
const cashTotal = (rows: readonly PaymentRow[]) => handedOver(rows.filter(isCash))

/** The cash that changed hands: cash received less change, or refunded. */
function moveCash(books: Books, { type, data, id }: Command, after: State): void {
  // Read from the payload and not from the stored payments, so that the books don't depend on how
  // the engine split the amounts.
  const tendered = () => sum(data.payments as PaymentInput[], (row) => (row.methodId === 'cash' ? row.amount : 0))
  // For a correction or a later tip this is simply the latest receipt, perhaps of another sale.
  // Only the branches for sales and refunds may use it.
  const receipt = after.sales.at(-1) as ReceiptRow
  const { shiftId } = receipt
  // Cash of 50,000 with change of 25,000 adds 25,000. Cash rounding needs no step of its own,
  // because the change already reflects it. The command's id is the key, which is also the id of
  // the sale when the payload names none.
  if (type === 'sale.complete') books.cash.set(id, { shiftId, amount: tendered() - (receipt as SaleRow).change })
  if (type === 'sale.refund') books.cash.set(id, { shiftId, amount: -cashTotal(receipt.payments) })
  const correction = after.paymentCorrections?.at(-1)
  if (type === 'sale.repay' && correction) {
    // Stored under the id of the sale, so it replaces the cash entered there. A correction from
    // cash to card sets it to 0.
    books.cash.set(correction.saleId, { shiftId: correction.shiftId, amount: tendered() - correction.change })
  }
  const tip = after.tips?.at(-1)
  // Only tips in cash reach the drawer. They have their own entry under the id of the command,
  // beside that of the sale.
  if (type === 'sale.tip' && tip?.type === 'cash') books.cash.set(id, { shiftId: tip.shiftId, amount: tip.amount })
}

function checkBooks(books: Books, start: State, state: State): void {
  for (const [slot, moved] of books.stock) {
    const [itemId, storeId, variantId] = slot.split(',')
    const quantity = ({ items }: State) => stockOf(items.find((row) => row.id === itemId)!, storeId, variantId)
    // The slot is compared along with the quantity, so that a failure names the item, store and
    // variant. The checks below do the same with their ids.
    expect([slot, quantity(state)]).toEqual([slot, roundQuantity(quantity(start) + moved)])
  }
  for (const { storeId, itemId } of state.availability ?? []) {
    // Noon stands for the whole day here, since the commands run on the same day.
    const left = portionsLeft(state, storeId, itemId, null, NOON)?.left
    expect([itemId, left]).toEqual([itemId, PORTIONS_PER_DAY - (books.portions.get([itemId, storeId].join()) ?? 0)])
  }
  // Nothing is bought during the day, so that returned goods leave each cost unchanged.
  for (const { id, cost = 0, variants = [] } of state.items) {
    for (const [storeId, slots] of Object.entries(state.stockCosts?.[id] ?? {})) {
      for (const [slot, known] of Object.entries(slots)) {
        // Looks for the morning's cost first, then that of the variant, then that of the item. A
        // slot may appear only during the day, and must then start from the listed cost.
        const before = start.stockCosts?.[id]?.[storeId]?.[slot] ?? findById(variants, slot)?.cost ?? cost
        expect([id, known]).toEqual([id, before])
      }
    }
  }
  for (const { id, points = 0, totalSpent = 0 } of state.customers) {
    // The customers start with 50,000 points and nothing spent, so the books only add to that.
    expect([id, points, totalSpent]).toEqual([id, 50_000 + (books.points.get(id) ?? 0), books.spent.get(id) ?? 0])
  }
  for (const shift of state.shifts) {
    // Each entry counts for the shift that it was booked in. Cash without a shift belongs to no
    // drawer and is left out.
    const cash = sum([...books.cash.values()], (row) => (row.shiftId === shift.id ? row.amount : 0))
    expect([shift.id, shiftExpected(state, shift)]).toEqual([shift.id, shift.startingCash + cash])
  }
}

/**
 * Cash refunds are rounded to the shop's coins, and never exceed what was paid. If everything was paid in cash, they
 * equal it. A method that returned its whole amount also returned its surcharge.
 */
function checkRefunds(state: State, sale: SaleRow, refunds: readonly RefundRow[]): void {
  // Refunds follow the corrected payments, so those are compared and not the ones on the sale row.
  const paid = effectiveSale(state, sale).payments
  const returned = refunds.flatMap((refund) => refund.payments)
  const tips = (state.tips ?? []).filter((row) => row.saleId === sale.id)
  // A store without cash rounding has a step of 1, which any whole amount meets.
  const step = findById(state.stores, sale.storeId)?.cashRounding ?? 1
  for (const { payments } of refunds) expect(cashTotal(payments) % step).toBe(0)
  const keptTips = saleTipTotal(state, sale)
  // What came in, including tips added later, less what went back and the tips that the staff
  // keep.
  const difference = handedOver(paid) + sum(tips, (row) => row.amount) - handedOver(returned) - keptTips
  expect(difference).toBeGreaterThanOrEqual(0)
  // If only cash was involved the difference must be 0. Otherwise rounding may leave something
  // with the shop, but less than one step: at most 499 with coins of 500.
  expect(difference).toBeLessThan([...paid, ...returned, ...tips].every(isCash) ? 1 : step)
  for (const methodId of new Set(paid.map((row) => row.methodId))) {
    const [ofSale, ofRefunds] = [paid, returned].map((rows) => rows.filter((row) => row.methodId === methodId))
    const total = (rows: PaymentRow[] = [], key: 'amount' | 'surcharge') => sum(rows, (row) => row[key])
    // A method that returned only a part is skipped, since its surcharge may then be returned in
    // part.
    if (total(ofSale, 'amount') !== total(ofRefunds, 'amount')) continue
    expect(total(ofRefunds, 'surcharge')).toBe(total(ofSale, 'surcharge'))
  }
}

/**
 * Both the morning's limit and the check in `checkBooks` use this number, so they can't drift
 * apart.
 */
const PORTIONS_PER_DAY = 50_000
const ROUNDINGS = [
  { cashRounding: 100, cashRoundingMode: 'nearest' },
  { cashRounding: 500, cashRoundingMode: 'up' },
  { cashRounding: 1_000, cashRoundingMode: 'down' },
] as const

/** The shop in the morning. Its goods were bought at many prices, and the day's portions are limited. */
function morning(seed: number): State {
  // Seeds 1 and 3 ask for average costs and seed 2 for standard ones, so both kinds of costing are
  // run.
  const shop = busyShop(seed % 2 ? 'average' : 'standard')
  // Neighbouring stores get different roundings, and each seed shifts them: with seed 1 the first
  // store rounds up to 500 and the second down to 1,000.
  const stores = shop.stores.map((store, index) => ({ ...store, ...ROUNDINGS[(seed + index) % ROUNDINGS.length] }))
  // Costs with fractions make rounding errors show up, which whole prices would hide.
  const costs = { beans: 199_999.1234, cake: 5_432.1, water: 1_999.9999 }
  return run(
    { ...shop, stores },
    ...Object.entries(costs).map(([itemId, unitCost]) =>
      command('stock.cost.correct', { itemId, unitCost, reason: 'Invoices' }),
    ),
    ...['cake', 'water'].map((itemId) =>
      command('availability.portions', { storeId: 'main', itemId, count: PORTIONS_PER_DAY }),
    ),
  )
}

it.each([1, 2, 3])('receipts, stock, points and cash add up after a day of random trade (seed %i)', (seed) => {
  const start = morning(seed)
  // The draws depend on the seed, so a failing day can be repeated.
  const draw = dice(seed)
  const books: Books = {
    stock: new Map(),
    portions: new Map(),
    points: new Map(),
    spent: new Map(),
    cash: new Map(),
  }
  const commandTypes = new Set<string>()
  let state = start

  const apply = (record: Command) => {
    const after = run(state, record)
    // New receipts are appended, so those beyond the old length belong to this command. `state`
    // must therefore stay the old one until the end of `apply`.
    for (const receipt of after.sales.slice(state.sales.length)) {
      checkReceipt(after, receipt)
      if (receipt.type === 'SALE' && averageCosting(after)) checkCost(after, receipt)
      moveGoods(books, receipt)
      movePortions(books, receipt, after)
      moveCustomer(books, receipt)
    }
    // The cash must be entered before the books are compared, or the shift totals would lag one
    // command behind.
    moveCash(books, record, after)
    checkBooks(books, start, after)
    // A void is sent as a refund with a flag, so it is counted under a name of its own.
    commandTypes.add(record.data.void ? 'void' : record.type)
    state = after
  }

  for (let step = 0; step < STEPS; step++) apply(nextCommand(state, draw, timeOfStep(step)))
  // Proves that the day was varied enough: without a single void or correction, the checks above
  // would pass without testing them.
  expect([...commandTypes].sort()).toEqual(['sale.complete', 'sale.refund', 'sale.repay', 'sale.tip', 'void'])

  // Taken before the refunds below, which add receipts to the state while the loop runs.
  const sales = state.sales.filter((row) => row.type === 'SALE') as SaleRow[]
  for (const sale of sales) {
    const rest = refundRest(state, sale, timeOfStep(STEPS))
    // There is no command when the day already refunded the whole sale. The checks below still
    // apply to it.
    if (rest) apply(rest)
    const refunds = refundedSoFar(state, sale.id)
    expect(figures(refunds)).toEqual(figures([sale]))
    expect(refundStatus(state, sale.id)?.remainingTotal).toBe(0)
    checkRefunds(state, sale, refunds)
  }
  // Refunding everything must also undo the points and spending, back to the morning's 50,000 and
  // 0.
  for (const { points, totalSpent = 0 } of state.customers) expect([points, totalSpent]).toEqual([50_000, 0])
})
