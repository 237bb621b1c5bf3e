/*
 * Records which units with serial numbers a receipt sold or took back, as a final document of type
 * `serial_link`. The command looks up the receipt, parses all lines against it, then checks for
 * each line that its numbers fit the quantity on the receipt before it marks the units one by one.
 * A receipt that refunds another one returns units; otherwise they are sold. The units change in
 * `state.serials`, the link is appended to `state.documents` last, and no stock movement is
 * written here.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { editRow, rowById, rowsWith } from '../core/row-index.ts'
import { parseInstant } from '../core/time.ts'
import { allowKeys, assertArray, assertId, findById, optionalText, type PlainObject } from '../core/validate.ts'
import type { ReceiptRow, RefundLine } from '../receipts/rows.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { SerialEvent, SerialLink, SerialLinkLine, SerialUnit, StockDocument } from './document-rows.ts'
import { sameGoods } from './goods.ts'
import { ARRIVAL_TYPES } from './replenish.ts'
import { findSerial, parseSerials, serialTracked } from './serials.ts'

/** Links units with serial numbers to the receipt that sold or refunded them. The receipt itself never changes. */

const LINK_KEYS = ['id', 'type', 'status', 'saleId', 'lines', 'storeId', 'note', 'createdAt', 'updatedAt'] as const
const MAX_LINES = 100

/**
 * `id` is that of the link, so the events of a unit refer to the link, while its `saleId` and
 * `refundId` refer to the receipt.
 */
interface LinkContext {
  id: string
  at: string
  receipt: ReceiptRow
}

interface LinkedLine extends SerialLinkLine {
  item: Item
  path: string
  /** The lines of the receipt that hold these units. */
  receiptLines: ReadonlyArray<SaleLine | RefundLine>
}

/**
 * Counts the units that earlier links assigned to this receipt. It reads the links, since the units may have moved on.
 */
function countLinked(state: State, saleId: string, line: SerialLinkLine): number {
  // With `a1` linked to a sale of one unit, then returned and sold on another receipt, this still
  // gives 1 for the first.
  const links = state.documents.filter((row): row is SerialLink => row.type === 'serial_link' && row.saleId === saleId)
  const lines = links.flatMap((link) => link.lines).filter((linkLine) => sameGoods(linkLine, line))
  return sum(lines, (linkLine) => linkLine.serials.length)
}

function parseLinkedLine(state: State, entry: unknown, path: string, receipt: ReceiptRow): LinkedLine {
  const data = allowKeys(entry, ['itemId', 'variantId', 'serials'], path)
  const item = findById(state.items, assertId(data.itemId, `${path}.itemId`))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown item')
  const variantId = data.variantId ? assertId(data.variantId, `${path}.variantId`) : null
  const lines: ReadonlyArray<SaleLine | RefundLine> = receipt.lines
  // The variant must match exactly, with a missing one counted as null: numbers for `white` are
  // refused if the receipt only has the phone without a variant.
  const receiptLines = lines.filter((line) => line.itemId === item.id && (line.variantId ?? null) === variantId)
  if (!receiptLines.length) fail('SERIAL_NOT_ON_RECEIPT', `${path}: the receipt has no line of ${item.name}`)
  const serials = parseSerials(data.serials, `${path}.serials`, 1)
  return { itemId: item.id, variantId, serials, item, path, receiptLines }
}

/** Changes a unit, and adds an event to its history. */
function updateUnit(
  state: State,
  unit: SerialUnit,
  change: Partial<SerialUnit> & Pick<SerialUnit, 'status' | 'storeId'>,
  { id, at }: LinkContext,
): void {
  // The status decides the kind of event: back to `in_stock` is recorded as `returned_to_stock`.
  // `change` overwrites just the fields it names, so a returned unit keeps the `saleId` and
  // `lineId` of its sale.
  const kinds = { sold: 'sold', returned: 'returned', in_stock: 'returned_to_stock' } as const
  const row = editRow(state.serials ?? [], unit)
  row.events.push({ kind: kinds[change.status], ref: id, storeId: change.storeId, at })
  Object.assign(row, change)
}

/**
 * Transfers don't list serial numbers: a unit that was last in another shop may have come with any later arrival. Older
 * arrivals aren't on this device, so they count as possible.
 */
function mayHaveArrived(state: State, unit: SerialUnit, storeId: string): boolean {
  // Only arrivals since the unit's last event can have moved it. If it was received at 10:00, an
  // arrival at 9:00 doesn't count, but one at 10:00 does.
  const lastEventAt = Math.max(...unit.events.map(({ at }) => parseInstant(at)))
  const from = state.history?.from
  if (typeof from === 'string' && lastEventAt < parseInstant(from)) return true
  return rowsWith(state.stockMovements, 'itemId', unit.itemId).some(
    (movement) =>
      movement.storeId === storeId && ARRIVAL_TYPES.includes(movement.type) && parseInstant(movement.at) >= lastEventAt,
  )
}

/** Marks a unit as sold. An unknown one is added, unless the item is tracked by serial numbers. */
function sellUnit(state: State, serial: string, line: LinkedLine, link: LinkContext, isTracked: boolean): void {
  const { id: saleId, storeId } = link.receipt
  const lineId = line.receiptLines[0]?.id ?? null
  const unit = findSerial(state, line.itemId, serial)
  // Checking the recorded shop alone would refuse transferred units, whose `storeId` is still the
  // old one. An unknown number passes only if the item wasn't tracked before this link.
  const isAvailable = unit
    ? unit.status === 'in_stock' && (unit.storeId === storeId || mayHaveArrived(state, unit, storeId))
    : !isTracked
  if (!isAvailable) {
    fail('SERIAL_NOT_AVAILABLE', `"${serial}" is not in stock at this store`)
  }
  if (unit) {
    updateUnit(state, unit, { status: 'sold', storeId, saleId, lineId }, link)
    return
  }
  const event: SerialEvent = { kind: 'sold', ref: link.id, storeId, at: link.at }
  state.serials ??= []
  state.serials.push({
    id: `${line.itemId}:${serial}`,
    itemId: line.itemId,
    variantId: line.variantId,
    serial,
    storeId,
    status: 'sold',
    receivedBy: null,
    saleId,
    lineId,
    refundId: null,
    events: [event],
  })
}

function returnUnit(state: State, serial: string, line: LinkedLine, link: LinkContext, originalSaleId: string): void {
  const { id: refundId, storeId } = link.receipt
  const unit = findSerial(state, line.itemId, serial)
  // The unit must still be as this sale left it. A second return fails, since the status is no
  // longer `sold`, and so does one after a later sale elsewhere, as `saleId` has changed.
  if (unit?.status !== 'sold' || unit.saleId !== originalSaleId) {
    fail('SERIAL_NOT_SOLD_HERE', `"${serial}" was not sold on the refunded receipt`)
  }
  // Lines without a `restocked` field count as restocked; the unit becomes `returned` only if each
  // matching line has `restocked: false`.
  const isRestocked = line.receiptLines.some((row) => !('restocked' in row) || row.restocked !== false)
  updateUnit(state, unit, { status: isRestocked ? 'in_stock' : 'returned', storeId, refundId }, link)
}

export function serialLinkCommand(
  state: State,
  command: Command,
  stored: StockDocument | undefined,
  data: PlainObject,
  id: string,
): void {
  if (stored) fail('DOCUMENT_FINAL', 'A serial link is final once recorded')
  allowKeys(data, LINK_KEYS, 'data')
  const receipt = rowById(state.sales, data.saleId)
  if (!receipt) fail('UNKNOWN_SALE', 'Receipt not found')
  const originalSaleId = receipt.type === 'REFUND' ? receipt.originalSaleId : null
  if (originalSaleId && !rowById(state.sales, originalSaleId))
    fail('UNKNOWN_SALE', 'The refunded receipt is not available')
  const link: LinkContext = { id, at: command.at, receipt }
  const entries = assertArray(data.lines, 'data.lines', { min: 1, max: MAX_LINES })
  const lines = entries.map((entry, index) => parseLinkedLine(state, entry, `data.lines[${index}]`, receipt))
  // Taken before any unit is added. With `n1` and `n2` for an untracked item, adding `n1` makes it
  // tracked, and a check inside the loop would then refuse `n2`.
  const trackedItemIds = new Set(lines.filter((line) => serialTracked(state, line.itemId)).map((line) => line.itemId))

  for (const [index, line] of lines.entries()) {
    const units = sum(line.receiptLines, (row) => row.baseQuantity ?? row.quantity)
    // Adds up the same goods over the lines so far, as this link isn't in `state.documents` yet.
    // Two lines with 1 and 2 numbers count 1, then 3, so splitting them can't exceed the receipt.
    const inThisLink = sum(
      lines.slice(0, index + 1).filter((linkLine) => sameGoods(linkLine, line)),
      (linkLine) => linkLine.serials.length,
    )
    const linked = countLinked(state, receipt.id, line) + inThisLink
    if (linked > units) {
      fail('SERIAL_EXCEEDS_LINE', `${line.path}: ${linked} serial numbers for ${units} units on the receipt`)
    }
    for (const serial of line.serials) {
      if (originalSaleId) returnUnit(state, serial, line, link, originalSaleId)
      else sellUnit(state, serial, line, link, trackedItemIds.has(line.itemId))
    }
  }
  const note = optionalText(data.note, 'data.note', { max: 1000 })
  state.documents.push({
    id,
    type: 'serial_link',
    status: 'applied',
    saleId: receipt.id,
    saleType: receipt.type,
    storeId: receipt.storeId,
    lines: lines.map(({ itemId, variantId, serials }) => ({ itemId, variantId, serials })),
    note,
    final: true,
    stockApplied: true,
    createdAt: command.at,
    updatedAt: command.at,
    appliedAt: command.at,
    actor: command.actor,
    deviceId: command.deviceId,
  })
}
