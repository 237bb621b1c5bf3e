/*
 * Plays 270 steps of random trade and then audits the final state. Each step draws one command,
 * and a refused one leaves the state as it was. The audit recomputes quantities, values, document
 * totals and serial counts from the movements and receipts, so two records of the same event have
 * to agree. Valuations taken along the way are kept and compared with ones worked out backwards
 * from the final state.
 */
import { expect, it } from 'vitest'
import { sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { busyShop, dice, nextCommand } from '../testing/random-day.ts'
import { linkPhones, nextStockCommand } from '../testing/random-stock.ts'
import { item, NOON, run } from '../testing/shop.ts'
import { costOf } from './average-cost.ts'
import type { ProductionOrder, PurchaseReceipt } from './document-rows.ts'
import type { StockMovement } from './rows.ts'
import { trackedSlots } from './slots.ts'
import { stockCard } from './stock-card.ts'
import { valuationAt } from './valuation.ts'

/**
 * Weeks in two shops, drawn from seeds: sales, refunds, deliveries in parts with freight, transfers, baking and counts.
 * Whatever happens, each slot holds what moved in and out of it, is worth what that cost, and no phone is in two hands.
 */

const WEEKS = 3
/**
 * A step lasts an hour, so a "week" here is 90 hours.
 */
const STEPS_A_WEEK = 90
const HOUR = 3_600_000

function start(costing: 'standard' | 'average'): State {
  const busy = busyShop(costing)
  return {
    ...busy,
    suppliers: [{ id: 'agung', name: 'Agung' }],
    items: [...busy.items, item('phone', 2_500_000, { trackStock: true, cost: 1_999_999 })],
  }
}

const slotKey = ({ itemId, storeId, variantId }: Pick<StockMovement, 'itemId' | 'storeId' | 'variantId'>) =>
  [itemId, storeId, variantId ?? ''].join()

/**
 * Empty slots are dropped, so that a slot that was emptied equals one that never existed.
 */
function quantities(state: State): Record<string, number> {
  const slots = trackedSlots(state).map((slot) => [slotKey({ ...slot, itemId: slot.item.id }), slot.quantity] as const)
  return Object.fromEntries(slots.filter(([, quantity]) => quantity !== 0))
}

/** The stock is the opening stock plus all movements since. */
function checkQuantities(opening: State, state: State): void {
  const expected = new Map(Object.entries(quantities(opening)))
  // Replays the movements in their stored order: each must start from the quantity at which the
  // slot's previous one ended.
  for (const row of state.stockMovements) {
    const before = expected.get(slotKey(row)) ?? 0
    expect(row.before).toBe(before)
    expect(row.after).toBe(roundQuantity(before + row.quantity))
    expect(row.after).toBeGreaterThanOrEqual(0)
    expected.set(slotKey(row), row.after)
  }
  expect(quantities(state)).toEqual(Object.fromEntries([...expected].filter(([, quantity]) => quantity !== 0)))
}

/** From a slot's first cost on, its value is the sum of its movements' values, apart from rounding. */
function checkValues(state: State): void {
  for (const { item: goods, storeId, variantId, quantity } of trackedSlots(state)) {
    const slot = slotKey({ itemId: goods.id, storeId, variantId })
    const rows = state.stockMovements.filter((row) => slotKey(row) === slot)
    // Null marks the first cost of a slot. A movement with no cost fields has undefined here and
    // doesn't match.
    const first = rows.findIndex((row) => row.costBefore === null)
    if (first < 0) continue
    const [entry, ...later] = rows.slice(first) as [StockMovement, ...StockMovement[]]
    // The first cost applies to the whole slot, including goods that were there before. If 4 were
    // there and 6 arrive at 100, the start is 10 × 100 = 1000, to which later values are added.
    const worth = entry.after * (entry.costAfter ?? 0) + sum(later, (row) => row.value)
    // Each movement may add an error of 0.5, plus 0.0001 for each unit held after it: 0.52 for 200
    // units.
    const rounding = sum(rows, (row) => 0.5 + row.after * 0.0001)
    const now = quantity * costOf(state, goods, storeId, variantId).unitCost
    expect(Math.abs(now - worth), slot).toBeLessThanOrEqual(rounding)
  }
}

/**
 * The sign picks the direction: 1 adds up what came in under a document, -1 what went out.
 */
const movedValue = (state: State, refId: string, sign: number) =>
  sum(state.stockMovements, (row) => (row.refId === refId && row.quantity * sign > 0 ? (row.value ?? 0) : 0))

/** All charges are spread over the lines, and bought or produced goods enter the stock at their full cost. */
function checkDocuments(state: State): void {
  for (const row of state.documents) {
    if (row.type === 'purchase_receipt') {
      const { lines, chargesTotal = 0, payable = 0 } = row as PurchaseReceipt
      expect(sum(lines, (line) => line.landedCost)).toBe(chargesTotal)
      expect(sum(lines, (line) => line.value) + chargesTotal).toBe(payable)
      // A receipt with no positive line brings no goods in, so no value may enter the stock.
      const entered = lines.some((line) => line.baseQuantity > 0) ? payable : 0
      // The spread of charges must be exact, but the value in stock may be off by one per line.
      expect(Math.abs(movedValue(state, row.id, 1) - entered)).toBeLessThanOrEqual(lines.length)
    }
    if (row.type === 'transfer_shipment') {
      // Goods of a sent transfer have left one shop and not reached the other, so its movements
      // add up to minus that quantity. In any other status they must cancel out.
      const travelling = row.status === 'sent' ? sum(row.lines, (line) => line.quantity) : 0
      const moved = sum(state.stockMovements, ({ refId, quantity }) => (refId === row.id ? quantity : 0))
      // Negating 0 gives -0, which toBe tells apart from 0; `|| 0` turns it back.
      expect(moved).toBe(-travelling || 0)
    }
    if (row.type === 'production_order') {
      const { inputs, lines, consumedValue = 0 } = row as ProductionOrder
      expect(consumedValue).toBe(sum(inputs, (input) => input.value))
      expect(Math.abs(movedValue(state, row.id, 1) - consumedValue)).toBeLessThanOrEqual(lines.length)
    }
  }
}

/** The serial numbers agree with the stock and with the receipts. */
function checkSerials(state: State): void {
  const { serials = [] } = state
  expect(new Set(serials.map((row) => row.serial)).size).toBe(serials.length)
  for (const { item: goods, storeId, quantity } of trackedSlots(state, { itemId: 'phone' })) {
    // Each shop must have as many serials in stock as it has phones.
    expect(serials.filter((row) => row.status === 'in_stock' && row.storeId === storeId)).toHaveLength(quantity)
    expect(goods.id).toBe('phone')
  }
  // Refunded phones are taken off, so this is the number that guests still have.
  const kept = state.sales.flatMap((receipt) =>
    (receipt.lines as Array<{ itemId: string; quantity: number }>)
      .filter((line) => line.itemId === 'phone')
      .map((line) => (receipt.type === 'SALE' ? line.quantity : -line.quantity)),
  )
  expect(serials.filter((row) => row.status === 'sold')).toHaveLength(sum(kept))
}

/** Expected refusals, such as too little stock or an unchanged cost. */
const EXPECTED = /^(INSUFFICIENT_STOCK|COST_UNCHANGED|RECEIPT_EXCEEDS_ORDER|LANDED_COST_NO_BASIS|INVALID_ARRAY)/

function attempt(state: State, record: Command): State {
  try {
    return run(state, record)
  } catch (error) {
    // Any other error fails the test, so a broken command can't pass as a refusal.
    expect((error as Error).message).toMatch(EXPECTED)
    return state
  }
}

it.each([
  [1, 'average'],
  [2, 'average'],
  [3, 'standard'],
] as const)(
  'stock quantities, values and serial numbers add up after weeks of random trade (seed %i, %s costing)',
  (seed, costing) => {
    // The draws come from the seed, so a failing run can be repeated.
    const draw = dice(seed)
    // Kept for the replay at the end, which relies on commands returning a new state and leaving
    // this one unchanged.
    const opening = start(costing)
    let state = opening
    const weeks: Array<{ asOf: string; known: ReturnType<typeof valuationAt> }> = []
    for (let step = 0; step < WEEKS * STEPS_A_WEEK; step++) {
      const at = new Date(Date.parse(NOON) + step * HOUR).toISOString()
      state = attempt(state, (draw.chance(0.4) ? nextCommand : nextStockCommand)(state, draw, at))
      // Runs outside `attempt`, so a refusal here fails the test.
      const link = linkPhones(state, at)
      if (link) state = run(state, link)
      // Taken after steps 89, 179 and 269. The time is that of the step just run, so a past
      // valuation must include movements at that very instant.
      if (step % STEPS_A_WEEK === STEPS_A_WEEK - 1) weeks.push({ asOf: at, known: valuationAt(state) })
    }
    checkQuantities(opening, state)
    checkValues(state)
    checkDocuments(state)
    checkSerials(state)
    for (const [index, { asOf, known }] of weeks.entries()) {
      // A past valuation equals the one that was made at that time.
      expect(valuationAt(state, { asOf }).rows).toEqual(known.rows)
      // Each card starts where the previous week ended, the first at the beginning. The sum below
      // needs the week's rows in full, hence the high limit.
      const card = stockCard(state, { from: weeks[index - 1]?.asOf ?? null, to: asOf, itemId: 'beans', limit: 500 })
      expect(card.closing).toBe(roundQuantity(card.opening + sum(card.rows, (row) => row.quantity)))
    }
    // Guards against a run that proves little because too few kinds of movement came up.
    expect(new Set(state.stockMovements.map((row) => row.type)).size).toBeGreaterThan(12)
  },
  60_000,
)
