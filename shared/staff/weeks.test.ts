/*
 * Plays random steps on a `World` that holds both the true shelf quantities and the state that
 * `run` builds from commands. `moveRandomGoods` changes the shelf at once but only queues its
 * reports, which `syncDevice` runs later and `approveRandom` books where a review is needed.
 * Orders and transfers skip the queue and run immediately. At the end all queues are emptied and
 * all documents approved, then stock, the chain of movements and the value of the goods are
 * compared.
 */
import { expect, it } from 'vitest'
import { sum } from '../core/money.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { costOf } from '../stock/average-cost.ts'
import type { PurchaseOrder } from '../stock/document-rows.ts'
import { stockOf } from '../stock/ledger.ts'
import { nextDeliveryFields } from '../stock/purchase-orders.ts'
import { type Dice, dice } from '../testing/random-day.ts'
import { run } from '../testing/shop.ts'
import { minute, photo, staffCommand, stockRoom } from '../testing/stock-room.ts'
import { expectedDeliveries } from './open-work.ts'

/**
 * Simulates weeks in two shops with four devices that are often offline. The test knows what is on the shelf, while the
 * shop server gets the reports late and in any order. Once all of them are sent and approved, the stock must equal the
 * shelf.
 */

const STEPS = 500
const ORDERED = 10
const SHOPS = ['main', 'ubud']
type Goods = readonly [itemId: string, variantId?: string]
const BEER: Goods = ['beer']
const GOODS: readonly Goods[] = [BEER, ['rice'], ['shirt', 's'], ['shirt', 'm']]

type QueueCommand = (actor: string, type: string, data: object) => void

/**
 * Goods without a variant keep an empty last part, as in `main,beer,`. The final check splits the
 * key at its commas, so no id may contain one.
 */
const slotKey = (storeId: string, [itemId, variantId = '']: Goods) => [storeId, itemId, variantId].join()
const lineOf = ([itemId, variantId]: Goods, quantity: number) => ({ itemId, quantity, ...(variantId && { variantId }) })

interface World {
  shelf: Map<string, number>
  /** Commands that each device hasn't sent yet, in order. */
  unsent: Record<string, Command[]>
  state: State
  /** Announced deliveries that somebody has counted already. */
  answered: Set<string>
  /** Notes of receipts that the office has booked. */
  booked: Set<unknown>
  /** Sometimes goods vanish without a word. */
  thieves: boolean
}

/** The owner buys at another price each time, and the staff are told that something will come. */
function placeOrder(world: World, draw: Dice, at: number): void {
  // Ids are built from `at`, which is different for each order.
  const [storeId, id] = [draw.pick(SHOPS), `po${at}`]
  const lines = [{ itemId: 'beer', quantity: ORDERED, cost: 15_000 + draw.below(20_000) }]
  const order = { id, type: 'purchase_order', status: 'ordered', supplierId: 'agung', storeId, lines }
  const announcement = staffCommand('mia', 'staff.delivery.expect', { id: `in${at}`, storeId, purchaseId: id }, at)
  world.state = run(world.state, staffCommand('owner', 'document.save', order, at), announcement)
}

/** Delivers a random part of an expected order, at most half as much again as ordered. */
function receiveExpected({ state, answered }: World, draw: Dice, storeId: string, at: number) {
  // While the report waits on a device, the state still lists the delivery as expected. `answered`
  // keeps it from being counted a second time.
  const expected = expectedDeliveries(state, storeId, minute(at)).find(({ id }) => !answered.has(id))
  const order = state.documents.find(({ id }) => id === expected?.purchaseId) as PurchaseOrder | undefined
  if (!expected || !order) return null
  answered.add(expected.id)
  const { received = 0 } = order.progress['beer:'] ?? {}
  // The cap is 15 less what the order has already received: after 12, at most 3 more.
  return { expectedId: expected.id, quantity: Math.min(ORDERED * 1.5 - received, 1 + draw.below(9)) }
}

/** A delivery that two people in the office book, neither knowing of the other. */
function officeReceives({ state, shelf }: World, storeId: string, at: number, queue: QueueCommand): void {
  const order = findById(state.documents, `all-${storeId}`) as PurchaseOrder
  const beerKey = slotKey(storeId, BEER)
  // The shelf gains 3 only once, although two commands are queued. Both carry the same note, by
  // which `syncDevice` recognises one van.
  shelf.set(beerKey, (shelf.get(beerKey) ?? 0) + 3)
  const van = { type: 'purchase_receipt', status: 'received', purchaseId: order.id, note: `van ${at}` }
  for (const actor of ['mia', 'owner']) {
    queue(actor, 'document.save', { ...van, ...nextDeliveryFields(order), lines: [lineOf(BEER, 3)] })
  }
}

/** Moves random goods on the shelf, and queues the report on somebody's device. */
function moveRandomGoods(world: World, draw: Dice, at: number): void {
  const { shelf, unsent } = world
  const storeId = draw.pick(SHOPS)
  const goods = draw.pick(GOODS)
  const goodsKey = slotKey(storeId, goods)
  const onShelf = shelf.get(goodsKey) ?? 0
  const id = `p${at}`
  const queue: QueueCommand = (actor, type, data) => {
    const device = `${actor}-${storeId}`
    // Appends, so that a device sends its commands in the order in which they happened.
    unsent[device] = [
      ...(unsent[device] ?? []),
      { ...staffCommand(actor, type, { storeId, ...data }, at), deviceId: device },
    ]
  }
  // Starts from the quantity read above, so a second call within one step would undo the first.
  const move = (quantity: number) => shelf.set(goodsKey, roundQuantity(onShelf + quantity))
  // This is 0 when the shelf is empty, and the steps that take goods away then do nothing.
  const quantity = Math.min(onShelf, 1 + draw.below(3))
  const steps = [
    () => {
      if (quantity < 1) return
      move(-quantity)
      queue('ana', 'sale.complete', {
        lines: [lineOf(goods, quantity)],
        payments: [{ methodId: 'cash', amount: 9_000_000 }],
      })
    },
    () => {
      const received = 5 + draw.below(30)
      move(received)
      const fields = { origin: 'supplier', photos: [photo()] }
      queue('budi', 'staff.delivery.submit', { id, lines: [lineOf(goods, received)], ...fields })
    },
    () => {
      if (quantity < 1) return
      move(-quantity)
      queue('budi', 'staff.stockop.submit', { id, opType: 'loss', lines: [lineOf(goods, quantity)] })
    },
    () => {
      const received = receiveExpected(world, draw, storeId, at)
      if (!received) return
      const { quantity: delivered, expectedId } = received
      // Expected orders contain only beer, whatever goods were drawn, so this step changes the
      // beer slot itself instead of calling `move`.
      const beerKey = slotKey(storeId, BEER)
      shelf.set(beerKey, (shelf.get(beerKey) ?? 0) + delivered)
      const fields = { source: 'expected', expectedId, photos: [photo()] }
      queue('budi', 'staff.delivery.submit', { id, lines: [lineOf(BEER, delivered)], ...fields })
    },
    () => world.thieves && quantity >= 1 && move(-1),
    () => officeReceives(world, storeId, at, queue),
    // Two count one shelf, which each calls as they like.
    () => {
      // Both report the whole quantity and nothing moves. If their counts were added up, 8 on the
      // shelf would become 16 in stock.
      for (const actor of ['budi', 'ana']) {
        const session = { sessionId: `count-${storeId}`, area: draw.pick(['Rak 1', 'rak1', '']) }
        queue(actor, 'staff.count.submit', { id: `${id}${actor}`, lines: [lineOf(goods, onShelf)], ...session })
      }
    },
  ]
  // A sale stands in the list three times, so it is 3 of 9 choices.
  draw.pick([...steps, steps[0]!, steps[0]!])()
}

/** Sends all commands that a device has queued. */
function syncDevice(world: World, device: string): void {
  for (const record of world.unsent[device] ?? []) {
    const { note, purchaseId } = record.data
    // Only the office's receipts name a `purchaseId`. For all other commands `order` stays
    // undefined.
    const order = findById(world.state.documents, purchaseId) as PurchaseOrder | undefined
    try {
      world.state = run(world.state, record)
    } catch (error) {
      // Any other refusal fails the test.
      expect((error as { code?: string }).code).toBe('DELIVERY_RECEIVED')
      // Somebody says whether it was another van.
      if (!order || world.booked.has(note)) continue
      // The refused run left the state unchanged, so `order` is still current and gives the fields
      // of its next delivery. A second report of one van never gets here, as its note is already
      // booked. The report of a different van does, when it was written before the earlier van was
      // booked.
      world.state = run(world.state, { ...record, data: { ...record.data, ...nextDeliveryFields(order) } })
    }
    if (order) world.booked.add(note)
  }
  // Emptied only after the loop, which reads the same list.
  world.unsent[device] = []
}

function approveRandom(world: World, draw: Dice, at: number): void {
  const submitted = world.state.staffDocuments.filter(({ status }) => status === 'submitted')
  if (!submitted.length) return
  const { id } = draw.pick(submitted)
  world.state = run(world.state, staffCommand('mia', 'staff.document.review', { id, decision: 'apply' }, at))
}

/** Goods travel, and arrive complete or not. */
function advanceTransfer(world: World, draw: Dice, at: number): void {
  const { shelf } = world
  // At most one transfer is open at a time, and each call takes it one step further: request,
  // approve, ship, receive.
  const open = world.state.staffTransfers.find(({ status }) => status !== 'received' && status !== 'cancelled')
  const act = (actor: string, type: string, data: object) => {
    world.state = run(world.state, staffCommand(actor, type, data, at))
  }
  const id = open?.id ?? `t${at}`
  const [storeId, sourceStoreId] = open
    ? [open.storeId, open.sourceStoreId]
    : draw.chance(0.5)
      ? SHOPS
      : [...SHOPS].reverse()
  const goods = BEER
  const from = slotKey(sourceStoreId as string, goods)
  if (!open) act('ana', 'staff.transfer.request', { id, storeId, sourceStoreId, lines: [lineOf(goods, 4)] })
  else if (open.status === 'requested') act('mia', 'staff.transfer.approve', { id })
  else if (open.status === 'approved') {
    const onShelf = shelf.get(from) ?? 0
    const recordedStock = stockOf(findById(world.state.items, 'beer') as Item, sourceStoreId)
    // The recorded stock can lag behind the shelf while reports are unsent. With 30 on the shelf
    // but 2 recorded, the transfer stays approved until a later call.
    if (Math.min(onShelf, recordedStock) < 4) return
    shelf.set(from, onShelf - 4)
    act('budi', 'staff.transfer.ship', { id, storeId: sourceStoreId, lines: [lineOf(goods, 4)] })
  } else {
    const arrived = 4 - draw.below(2)
    const to = slotKey(storeId as string, goods)
    // Only what arrived is added. Pieces lost on the way are on neither shelf, so the stock of
    // neither shop may keep them.
    shelf.set(to, (shelf.get(to) ?? 0) + arrived)
    const lines = [lineOf(goods, arrived)]
    act('ana', 'staff.transfer.receive', { id, storeId, lines, photos: [photo()] })
  }
}

it.each([
  [1, false],
  [2, false],
  [3, true],
  [4, true],
])('the stock equals the goods on the shelf after all reports are approved (seed %i, thieves: %s)', (seed, thieves) => {
  const draw = dice(seed)
  const start = stockRoom()
  // A sale may reach the server before the delivery that it was sold from, so stock has to be
  // allowed below zero.
  const settings = { ...start.settings, costing: 'average' as const, allowNegativeStock: true }
  const state = stockRoom({ settings })
  // The shelf starts with what the state records, so any later difference comes from the simulated
  // weeks.
  const shelf = new Map(
    SHOPS.flatMap((storeId) =>
      GOODS.map(
        (goods) =>
          [slotKey(storeId, goods), stockOf(findById(state.items, goods[0]) as Item, storeId, goods[1])] as const,
      ),
    ),
  )
  const world: World = { shelf, unsent: {}, state, thieves, answered: new Set(), booked: new Set() }
  for (const storeId of SHOPS) {
    const session = { id: `count-${storeId}`, storeId, title: 'Shelves' }
    // Large enough for the many vans of `officeReceives`, which bring 3 each.
    const lines = [{ itemId: 'beer', quantity: 1000, cost: 20_000 }]
    const order = {
      id: `all-${storeId}`,
      type: 'purchase_order',
      status: 'ordered',
      supplierId: 'agung',
      storeId,
      lines,
    }
    world.state = run(
      world.state,
      staffCommand('mia', 'staff.count.session', session),
      staffCommand('owner', 'document.save', order),
    )
  }
  // Steps of 7 leave room for the commands at `at + 1` to `at + 3` before the next round. The
  // round at 14 ends by 17, and the next starts at 21.
  for (let at = 0; at < STEPS * 7; at += 7) {
    moveRandomGoods(world, draw, at)
    // One device in about every tenth round, so reports pile up and arrive late.
    if (draw.chance(0.1)) syncDevice(world, draw.pick(Object.keys(world.unsent)))
    if (draw.chance(0.2)) approveRandom(world, draw, at + 1)
    if (draw.chance(0.2)) advanceTransfer(world, draw, at + 2)
    if (draw.chance(0.05)) placeOrder(world, draw, at + 3)
  }
  // Only a count finds what vanished. All that still waits is told and approved after it, in any order.
  const at = STEPS * 7
  for (const [index, storeId] of thieves ? SHOPS.entries() : []) {
    const lines = GOODS.map((goods) => lineOf(goods, shelf.get(slotKey(storeId, goods)) ?? 0))
    // Run directly, and dated after all queued commands. The older reports that follow must not
    // change its result.
    const count = staffCommand('budi', 'staff.count.submit', { id: `last${index}`, storeId, lines }, at)
    world.state = run(world.state, count)
  }
  for (const device of Object.keys(world.unsent).reverse()) syncDevice(world, device)
  // Must come after the last sync, which can still add submitted documents.
  while (world.state.staffDocuments.some(({ status }) => status === 'submitted')) approveRandom(world, draw, at + 1)

  for (const [place, quantity] of shelf) {
    const [storeId = '', itemId, variantId] = place.split(',')
    const item = findById(world.state.items, itemId) as Item
    expect(stockOf(item, storeId, variantId), place).toBe(quantity)
    // `filter` returns a new array, so the `splice` below doesn't touch the state.
    const rows = world.state.stockMovements.filter(
      (row) => row.storeId === storeId && row.itemId === itemId && (row.variantId ?? '') === variantId,
    )
    // Each movement must begin with the quantity at which the one before it ended.
    for (const [index, row] of rows.entries()) if (index) expect(row.before).toBe(rows[index - 1]?.after)
    // Goods that were sold before the till heard of them have no cost that they could keep.
    const restart = rows.findLastIndex((row) => row.after < 0 || row.before < 0)
    // Drops everything up to the last row that touches a negative quantity. For quantities 2, -1,
    // 4, 6 the check starts with the row from 4 to 6.
    if (restart >= 0) rows.splice(0, restart + 1)
    const [first] = rows
    if (!first) continue
    // The value before the first remaining row. 10 pieces at 20,000 open with 200,000; 5 more at
    // 26,000 add 130,000, and the 330,000 must equal 15 pieces at an average of 22,000.
    const opening = first.before * (first.costBefore ?? first.unitCost ?? item.cost ?? 0)
    const worth = opening + sum(rows, (row) => row.value)
    const now = quantity * costOf(world.state, item, storeId, variantId || null).unitCost
    // Unit costs are rounded, so each row may add a difference of up to 2.
    expect(Math.abs(now - worth), place).toBeLessThanOrEqual(rows.length * 2)
  }
})
