/*
 * Draws commands that move, count, make or revalue stock, using the dice from random-day.ts. Every
 * step reads the given state and returns one command that the caller applies before asking for the
 * next. Steps that need an open order or a phone in stock create one when there is none, so a
 * command always comes back. The commands name a `phone` item and an `agung` supplier that
 * `busyShop` doesn't set up, so the state has to bring them. Phones are sold without serial
 * numbers, and `linkPhones` attaches those in a separate command.
 */
import { findById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { PurchaseOrder, Shipment, StockDocument } from '../stock/document-rows.ts'
import { stockOf } from '../stock/ledger.ts'
import { orderRemaining } from '../stock/purchase-orders.ts'
import { serialsInStock } from '../stock/serials.ts'
import type { Dice } from './random-day.ts'
import { command } from './shop.ts'

/** Random stock commands: deliveries, transfers, counts, production, and phones with serial numbers. */

const SHOPS = ['main', 'annex']
/**
 * All of these must exist in the state. Cake is missing because it comes from production in
 * `bake`.
 */
const BOUGHT = ['beans', 'milk', 'rice', 'water', 'shirt']

/**
 * `variantId` is set exactly when the item has variants.
 */
interface Goods {
  item: Item
  variantId?: string
}

/**
 * The cast takes for granted that the id is found. Items with variants use a second draw.
 */
function drawGoods(state: State, draw: Dice, ids = BOUGHT): Goods {
  const item = findById(state.items, draw.pick(ids)) as Item
  return item.variants?.length ? { item, variantId: draw.pick(item.variants).id } : { item }
}

/**
 * Leaves the key out when there is no variant, so the result can serve both as line fields and as
 * a key for equal goods.
 */
const lineFields = ({ item, variantId }: Goods) => ({ itemId: item.id, ...(variantId && { variantId }) })
const saveDocument = (data: object, at: string) => command('document.save', { ...data }, { at })

/** Draws lines for different goods. */
function drawLines<Line extends object>(state: State, draw: Dice, drawFields: (goods: Goods) => Line) {
  // Keyed by item and variant, so drawing the same goods again replaces their line. Water, rice
  // and water give two lines: water first, with the fields drawn last, then rice. There are one to
  // three lines, never none.
  const lines = new Map<string, Line & { itemId: string }>()
  for (let count = 1 + draw.below(3); count > 0; count--) {
    const goods = drawGoods(state, draw)
    lines.set(JSON.stringify(lineFields(goods)), { ...lineFields(goods), ...drawFields(goods) })
  }
  return [...lines.values()]
}

/**
 * `Row` is a cast and isn't checked, so `test` must let through just the rows of that type.
 */
const findDocuments = <Row extends StockDocument>(state: State, test: (row: StockDocument) => boolean) =>
  state.documents.filter(test) as Row[]

/**
 * Four in ten deliveries have no charges. A duty of 7 doesn't divide evenly over two or three
 * lines, so sharing it out leaves a remainder.
 */
const drawCharges = (draw: Dice) =>
  draw.chance(0.6)
    ? [
        { label: 'Freight', amount: 1 + draw.below(90_000) },
        { label: 'Duty', amount: 7 },
      ]
    : []

/**
 * Water is ordered by the crate, with the same factor of 24 as the crate in `busyShop`. The order
 * is saved as `ordered` at once, so `receiveDelivery` can pick it next.
 */
function order(state: State, draw: Dice, at: string): Command {
  const lines = drawLines(state, draw, ({ item }) => ({
    quantity: 2 + draw.below(30),
    cost: 900 + draw.below(40_000),
    ...(item.id === 'water' && { unitFactor: 24, unitName: 'Crate' }),
  }))
  const storeId = draw.pick(SHOPS)
  return saveDocument({ type: 'purchase_order', status: 'ordered', supplierId: 'agung', storeId, lines }, at)
}

/** Receives part of an open order, with some damaged goods. */
function receiveDelivery(state: State, draw: Dice, at: string): Command {
  const open = findDocuments<PurchaseOrder>(state, ({ type, status }) => {
    return type === 'purchase_order' && (status === 'ordered' || status === 'partial')
  })
  if (!open.length) return order(state, draw, at)
  // The id and store go into the receipt, and the rest is enough to work out what remains of each
  // line.
  const { id, storeId, ...rest } = draw.pick(open)
  const lines = rest.lines
    .filter((line) => orderRemaining(rest, line) > 0)
    .map(({ itemId, variantId }, index) => {
      const damaged = draw.below(3)
      // The index counts the lines left after the filter above. The first one gets at least one
      // piece, damaged or not, so the receipt is never empty. Later lines may come to nothing and
      // are dropped below. The quantity isn't tied to what remains of the order.
      return { itemId, ...(variantId && { variantId }), damaged, quantity: draw.below(20) + (index || damaged ? 0 : 1) }
    })
    .filter((line) => line.quantity + line.damaged > 0)
  const allocation = draw.pick(['value', 'quantity'])
  const receipt = { type: 'purchase_receipt', status: 'received', purchaseId: id, storeId, lines }
  return saveDocument({ ...receipt, charges: drawCharges(draw), allocation }, at)
}

function receivePhones(state: State, draw: Dice, at: string): Command {
  const existingCount = state.serials?.length ?? 0
  // Numbers continue from the count of serials in the state: with three there, two new phones
  // become IMEI-3 and IMEI-4. They stay unique as long as serials aren't removed from the state.
  const serials = Array.from({ length: 1 + draw.below(4) }, (_, index) => `IMEI-${existingCount + index}`)
  const line = { itemId: 'phone', quantity: serials.length, cost: 1_999_999, serials }
  return saveDocument({ type: 'purchase_receipt', status: 'received', storeId: draw.pick(SHOPS), lines: [line] }, at)
}

function sellPhone(state: State, draw: Dice, at: string): Command {
  const storeId = draw.pick(SHOPS)
  // Sells one or two phones, and no more than the store has. With none there, phones are received
  // instead, perhaps at the other store, since `receivePhones` draws its own.
  const quantity = Math.min(2, serialsInStock(state, 'phone', storeId).length)
  if (!quantity) return receivePhones(state, draw, at)
  const lines = [{ itemId: 'phone', quantity }]
  // A fixed sum that isn't worked out from the price, so two phones must not cost more than this.
  const payments = [{ methodId: 'cash', amount: 90_000_000 }]
  return command('sale.complete', { storeId, lines, payments }, { at, deviceId: `till-${storeId}` })
}

function transfer(state: State, draw: Dice, at: string): Command {
  // Reverses a copy, because `reverse` works in place and would swap the shops for every later
  // draw.
  const [fromStoreId, toStoreId] = draw.chance(0.5) ? SHOPS : [...SHOPS].reverse()
  const lines = drawLines(state, draw, () => ({ quantity: 1 + draw.below(9) }))
  return command('stock.transfer', { fromStoreId, toStoreId, lines }, { at })
}

/** Sends a shipment, or receives or cancels one that was sent. */
function shipment(state: State, draw: Dice, at: string): Command {
  const travelling = findDocuments<Shipment>(state, (row) => row.type === 'transfer_shipment' && row.status === 'sent')
  if (travelling.length && draw.chance(0.6)) {
    // Sends just the id and the new status. While a shipment is under way, 48 in 100 calls receive
    // one, 12 cancel one and 40 send another.
    return saveDocument({ id: draw.pick(travelling).id, status: draw.chance(0.8) ? 'received' : 'cancelled' }, at)
  }
  const [storeId, toStoreId] = draw.chance(0.5) ? SHOPS : [...SHOPS].reverse()
  const lines = drawLines(state, draw, () => ({ quantity: 1 + draw.below(9) }))
  return saveDocument({ type: 'transfer_shipment', status: 'sent', storeId, toStoreId, lines }, at)
}

/**
 * Takes the state only to have the same form as the other steps. Rice is weighed from 0.001 to 3,
 * and the cakes aren't tied to the amount of the inputs.
 */
function bake(_state: State, draw: Dice, at: string): Command {
  const inputs = [
    { itemId: 'rice', quantity: (1 + draw.below(3_000)) / 1_000 },
    { itemId: 'milk', quantity: 1 + draw.below(3) },
  ]
  const lines = [{ itemId: 'cake', quantity: 1 + draw.below(12) }]
  return saveDocument({ type: 'production_order', status: 'applied', storeId: draw.pick(SHOPS), inputs, lines }, at)
}

function count(state: State, draw: Dice, at: string): Command {
  const storeId = draw.pick(SHOPS)
  // Counts up to three fewer than the rounded stock, and never below zero. A stock of 12.6 becomes
  // 13 and gives a count from 10 to 13, so a weighed item can also be counted slightly high.
  const lines = drawLines(state, draw, ({ item, variantId }) => ({
    quantity: Math.max(0, Math.round(stockOf(item, storeId, variantId)) - draw.below(4)),
  }))
  return saveDocument({ type: 'inventory_count', status: 'applied', storeId, lines }, at)
}

function adjust(state: State, draw: Dice, at: string): Command {
  // Zero isn't in the list, so an adjustment always changes something.
  const quantity = draw.pick([-3, -1, 2, 5])
  const data = { ...lineFields(drawGoods(state, draw)), storeId: draw.pick(SHOPS), quantity, reason: 'Found or lost' }
  return command('stock.adjust', data, { at })
}

function correctCost(state: State, draw: Dice, at: string): Command {
  // Gives a cost with cents, from 1,000 to just under 91,000.
  const unitCost = (100_000 + draw.below(9_000_000)) / 100
  const data = { ...lineFields(drawGoods(state, draw)), storeId: draw.pick(SHOPS), unitCost, reason: 'Typed wrong' }
  return command('stock.cost.correct', data, { at })
}

/**
 * Twelve entries, of which deliveries, phone sales and shipments stand twice and so come up twice
 * as often.
 */
const STEPS = [
  ...[order, receiveDelivery, receiveDelivery, sellPhone, sellPhone, transfer, shipment, shipment],
  ...[bake, count, adjust, correctCost],
]

export function nextStockCommand(state: State, draw: Dice, at: string): Command {
  return draw.pick(STEPS)(state, draw, at)
}

/** Links serial numbers to the first receipt with phones that has none. */
export function linkPhones(state: State, at: string): Command | null {
  // Other documents add `false`, which matches no receipt id.
  const linked = new Set(state.documents.map((row) => row.type === 'serial_link' && row.saleId))
  for (const receipt of state.sales) {
    const line = (receipt.lines as Array<{ itemId: string; quantity: number }>).find((row) => row.itemId === 'phone')
    if (!line || linked.has(receipt.id)) continue
    // A sale takes serials that are still in stock at its store. A refund takes those marked as
    // sold on the original sale, so that sale has to be linked first.
    const units =
      receipt.type === 'SALE'
        ? serialsInStock(state, 'phone', receipt.storeId)
        : (state.serials ?? []).filter((row) => row.status === 'sold' && row.saleId === receipt.originalSaleId)
    const serials = units.slice(0, line.quantity).map((row) => row.serial)
    // Links one receipt for each call. The caller applies the command and calls again until null
    // comes back.
    return saveDocument({ type: 'serial_link', saleId: receipt.id, lines: [{ itemId: 'phone', serials }] }, at)
  }
  return null
}
