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
import { findSerial, serialTexts, serialTracked } from './serials.ts'

/** Says which numbered units a receipt took out, or which a refund brought back; the receipt itself never changes. */

const LINK_KEYS = ['id', 'type', 'status', 'saleId', 'lines', 'storeId', 'note', 'createdAt', 'updatedAt'] as const
const MAX_LINES = 100

interface Link {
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

/** Units of this item that the receipt was linked to before, told from the links: a unit may have moved on since. */
function linkedBefore(state: State, saleId: string, line: SerialLinkLine): number {
  const links = state.documents.filter((row): row is SerialLink => row.type === 'serial_link' && row.saleId === saleId)
  const lines = links.flatMap((link) => link.lines).filter((other) => sameGoods(other, line))
  return sum(lines, (other) => other.serials.length)
}

function linkedLine(state: State, entry: unknown, path: string, receipt: ReceiptRow): LinkedLine {
  const data = allowKeys(entry, ['itemId', 'variantId', 'serials'], path)
  const item = findById(state.items, assertId(data.itemId, `${path}.itemId`))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown item')
  const variantId = data.variantId ? assertId(data.variantId, `${path}.variantId`) : null
  const lines: ReadonlyArray<SaleLine | RefundLine> = receipt.lines
  const receiptLines = lines.filter((line) => line.itemId === item.id && (line.variantId ?? null) === variantId)
  if (!receiptLines.length) fail('SERIAL_NOT_ON_RECEIPT', `${path}: the receipt has no line of ${item.name}`)
  const serials = serialTexts(data.serials, `${path}.serials`, 1)
  return { itemId: item.id, variantId, serials, item, path, receiptLines }
}

/** Puts the next fact of a unit's life on its row. */
function moveUnit(
  state: State,
  unit: SerialUnit,
  change: Partial<SerialUnit> & Pick<SerialUnit, 'status' | 'storeId'>,
  { id, at }: Link,
): void {
  const kinds = { sold: 'sold', returned: 'returned', in_stock: 'returned_to_stock' } as const
  const row = editRow(state.serials ?? [], unit)
  row.events.push({ kind: kinds[change.status], ref: id, storeId: change.storeId, at })
  Object.assign(row, change)
}

/**
 * Transfers name no numbers: a unit last seen in another shop may have come along with what arrived here since. A till
 * knows only the latest arrivals.
 */
function mayHaveArrived(state: State, unit: SerialUnit, storeId: string): boolean {
  const seen = Math.max(...unit.events.map(({ at }) => parseInstant(at)))
  const from = state.history?.from
  if (typeof from === 'string' && seen < parseInstant(from)) return true
  return rowsWith(state.stockMovements, 'itemId', unit.itemId).some(
    (move) => move.storeId === storeId && ARRIVAL_TYPES.includes(move.type) && parseInstant(move.at) >= seen,
  )
}

function sellUnit(state: State, serial: string, line: LinkedLine, link: Link, tracked: boolean): void {
  const { id: saleId, storeId } = link.receipt
  const lineId = line.receiptLines[0]?.id ?? null
  const unit = findSerial(state, line.itemId, serial)
  const isHere = unit
    ? unit.status === 'in_stock' && (unit.storeId === storeId || mayHaveArrived(state, unit, storeId))
    : !tracked
  if (!isHere) {
    fail('SERIAL_NOT_AVAILABLE', `"${serial}" is not in stock at this store`)
  }
  if (unit) {
    moveUnit(state, unit, { status: 'sold', storeId, saleId, lineId }, link)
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

function returnUnit(state: State, serial: string, line: LinkedLine, link: Link, soldOn: string): void {
  const { id: refundId, storeId } = link.receipt
  const unit = findSerial(state, line.itemId, serial)
  if (unit?.status !== 'sold' || unit.saleId !== soldOn) {
    fail('SERIAL_NOT_SOLD_HERE', `"${serial}" was not sold on the refunded receipt`)
  }
  const restocked = line.receiptLines.some((row) => !('restocked' in row) || row.restocked !== false)
  moveUnit(state, unit, { status: restocked ? 'in_stock' : 'returned', storeId, refundId }, link)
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
  const soldOn = receipt.type === 'REFUND' ? receipt.originalSaleId : null
  if (soldOn && !rowById(state.sales, soldOn)) fail('UNKNOWN_SALE', 'The refunded receipt is not available')
  const link: Link = { id, at: command.at, receipt }
  const entries = assertArray(data.lines, 'data.lines', { min: 1, max: MAX_LINES })
  const lines = entries.map((entry, index) => linkedLine(state, entry, `data.lines[${index}]`, receipt))
  const tracked = new Set(lines.filter((line) => serialTracked(state, line.itemId)).map((line) => line.itemId))

  for (const [index, line] of lines.entries()) {
    const units = sum(line.receiptLines, (row) => row.baseQuantity ?? row.quantity)
    const inThisLink = sum(
      lines.slice(0, index + 1).filter((other) => sameGoods(other, line)),
      (other) => other.serials.length,
    )
    const linked = linkedBefore(state, receipt.id, line) + inThisLink
    if (linked > units) {
      fail('SERIAL_EXCEEDS_LINE', `${line.path}: ${linked} serial numbers for ${units} units on the receipt`)
    }
    for (const serial of line.serials) {
      if (soldOn) returnUnit(state, serial, line, link, soldOn)
      else sellUnit(state, serial, line, link, tracked.has(line.itemId))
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
