/*
 * Runs chains of commands on a small made-up shop and checks how units with serial numbers are
 * received, sold, returned and transferred, and with which codes wrong numbers are refused. The
 * tests build on the shared `start` state, and some branch twice from one result, so they count on
 * `run` leaving the state it is given unchanged.
 */
import { expect, test } from 'vitest'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { findSerial, serialSummary } from './serials.ts'

/**
 * Must be later than the time that commands get by default, or the cases that need an older
 * arrival or an older unit would no longer test that.
 */
const LATER = '2026-03-02T05:00:00.000Z'
const variants = ['black', 'white'].map((id) => ({ id, name: id, price: 1000 }))

interface Sold {
  variantId?: string
  quantity?: number
  baseQuantity?: number
  restocked?: false
}

/**
 * Naming an original sale makes it a refund. Fields of a given line win over the defaults, since
 * they are spread last; the cast allows a receipt with only these fields.
 */
const receipt = (id: string, storeId: string, lines: Sold[], originalSaleId?: string) =>
  ({
    id,
    storeId,
    type: originalSaleId ? 'REFUND' : 'SALE',
    originalSaleId,
    lines: lines.map((line, index) => ({ id: index + 1, itemId: 'phone', variantId: null, quantity: 1, ...line })),
  }) as unknown as ReceiptRow

/**
 * Both refunds are of `s2`: `back` restocks the unit at `annex`, `lost` doesn't restock it.
 */
const start: State = shop({
  stores: ['main', 'annex'].map((id) => ({ id, name: id })),
  items: [item('phone', 1000, { trackStock: true, variants, stockByStore: { main: 0, annex: 0 } })],
  sales: [
    receipt('s1', 'main', [{ variantId: 'black' }]),
    receipt('s2', 'main', [{}]),
    receipt('far', 'annex', [{}]),
    receipt('pack', 'main', [{ quantity: 1, baseQuantity: 2 }]),
    receipt('back', 'annex', [{}], 's2'),
    receipt('lost', 'main', [{ restocked: false }], 's2'),
  ],
})

const receive = (quantity: number, serials?: string[]) =>
  command('document.save', {
    type: 'purchase_receipt',
    status: 'received',
    lines: [{ itemId: 'phone', quantity, ...(serials && { serials }) }],
  })
const link = (saleId: string, serials: string[], variantId: string | null = null) =>
  command('document.save', { type: 'serial_link', saleId, lines: [{ itemId: 'phone', variantId, serials }] })
const shipment = (status: string) =>
  command('document.save', {
    type: 'transfer_shipment',
    status,
    storeId: 'main',
    toStoreId: 'annex',
    lines: [{ itemId: 'phone', quantity: 1 }],
  })
const findUnit = (state: State, serial: string) => findSerial(state, 'phone', serial)

test('a serial number records each sale and return of its unit', () => {
  const stocked = run(start, receive(3, [' a1 ', 'a2', 'a3']))
  const sold = run(stocked, link('s2', ['a1']))
  expect(findUnit(sold, 'a1')).toMatchObject({ status: 'sold', saleId: 's2', lineId: 1 })
  const back = run(sold, link('back', ['a1']))
  expect(findUnit(back, 'a1')).toMatchObject({ status: 'in_stock', storeId: 'annex', refundId: 'back' })
  const again = run(back, link('far', ['a1']))
  expect(findUnit(again, 'a1')?.events.map((event) => event.kind)).toEqual([
    'received',
    'sold',
    'returned_to_stock',
    'sold',
  ])
  // Groups come in the order of their first unit: `a1` was recorded first and is now at `annex`,
  // so that shop leads.
  expect(serialSummary(again).map((row) => [row.storeId, row.in_stock, row.sold, row.serials])).toEqual([
    ['annex', 0, 1, []],
    ['main', 2, 0, ['a2', 'a3']],
  ])
  // The unit was sold again since, but still counts for the first receipt.
  expect(refusal(() => run(again, link('s2', ['a2'])))).toMatch(/^SERIAL_EXCEEDS_LINE/)
  expect(findUnit(run(sold, link('lost', ['a1'])), 'a1')?.status).toBe('returned')
})

test('a receipt line takes one serial number for each unit sold, also if variants share one stock', () => {
  const stocked = run(start, receive(3, ['a1', 'a2', 'a3']))
  const sold = run(stocked, link('s1', ['a1'], 'black'))
  expect(refusal(() => run(sold, link('s1', ['a2'], 'black')))).toMatch(/^SERIAL_EXCEEDS_LINE/)
  // The line sells 1 pack, but its `baseQuantity` of 2 sets the limit.
  expect(run(stocked, link('pack', ['a1', 'a2'])).serials?.filter((row) => row.status === 'sold')).toHaveLength(2)
})

test.each([
  command('stock.transfer', { fromStoreId: 'main', toStoreId: 'annex', lines: [{ itemId: 'phone', quantity: 1 }] }),
  shipment('received'),
])('a transferred unit can be sold under its serial number in its new store ($type)', (transfer) => {
  // The transfer names no numbers, so `a1` is still recorded at `main`. Its sale at `annex` passes
  // because of the arrival there, and moves the unit.
  const sold = run(start, receive(2, ['a1', 'a2']), transfer, link('far', ['a1']))
  expect(findUnit(sold, 'a1')).toMatchObject({ status: 'sold', storeId: 'annex', saleId: 'far' })
  expect(serialSummary(sold).map((row) => [row.storeId, row.sold, row.serials])).toEqual([
    ['annex', 1, []],
    ['main', 0, ['a2']],
  ])
})

test('a unit with a serial number can be sold in another store if the till no longer has its transfer', () => {
  // No arrival is on record, but the history begins after `a1` was received, so one may have been
  // dropped.
  const far = { ...run(start, receive(1, ['a1'])), history: { from: LATER } } as State
  expect(findUnit(run(far, link('far', ['a1'])), 'a1')).toMatchObject({ status: 'sold', storeId: 'annex' })
})

test('an item can get its first serial numbers at a sale, and needs them from then on', () => {
  // Both numbers are new. The item counts as untracked for the whole link, and as tracked for the
  // receipt of goods that follows.
  const sold = run(start, link('pack', ['n1', 'n2']))
  expect(findUnit(sold, 'n2')).toMatchObject({ status: 'sold', receivedBy: null })
  expect(refusal(() => run(sold, receive(1)))).toMatch(/^SERIALS_REQUIRED/)
})

// A number stays taken after its sale, goods that were sent but not received haven't arrived, and
// an arrival before `b` was received can't have brought it.
test.each<[string, object[]]>([
  ['SERIAL_COUNT_MISMATCH', [receive(3, ['a', 'b'])]],
  ['SERIAL_DUPLICATE', [receive(2, ['a', ' a'])]],
  ['SERIAL_DUPLICATE', [receive(1, ['a']), link('s2', ['a']), receive(1, ['a'])]],
  ['SERIAL_NOT_AVAILABLE', [receive(1, ['a']), link('far', ['a'])]],
  ['SERIAL_NOT_AVAILABLE', [receive(1, ['a']), link('s2', ['b'])]],
  ['SERIAL_NOT_AVAILABLE', [receive(1, ['a']), shipment('sent'), link('far', ['a'])]],
  [
    'SERIAL_NOT_AVAILABLE',
    [receive(1, ['a']), shipment('received'), { ...receive(1, ['b']), at: LATER }, link('far', ['b'])],
  ],
  ['SERIAL_NOT_ON_RECEIPT', [link('s2', ['a'], 'white')]],
  ['SERIAL_NOT_SOLD_HERE', [receive(1, ['a']), link('back', ['a'])]],
  ['UNKNOWN_SALE', [link('nowhere', ['a'])]],
])('wrong serial numbers are refused with %s (case %$)', (code, records) => {
  expect(refusal(() => run(start, ...records)).split(':')[0]).toBe(code)
})
