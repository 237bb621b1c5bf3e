import { compareStrings, groupBy } from '../core/groups.ts'
import { storedAmount } from '../receipts/amounts.ts'
import { isCancelled, isReceiptComp, isVoid, lineComp } from '../receipts/figures.ts'
import { dishNamesAtSale } from '../receipts/names.ts'
import type { ReceiptRow, RefundRow, SaleRow } from '../receipts/rows.ts'
import { writtenAt } from '../receipts/written.ts'
import type { State } from '../state/model.ts'
import type { VoidRow } from '../tickets/rows.ts'
import { amountsOf, eventsOf, itemKey, newestFirst, quantityOf, reasonKey, type Selection } from './groups.ts'
import { doerOf, promisedBy, staffNameOf } from './who.ts'

/** What left the till without being sold: voided sales, dishes taken off after the kitchen had them, and comps. */

type ControlKind = 'sale' | 'comp' | 'line' | 'ticket'
export type ControlType = 'void' | 'comp'

/** One line voided or given away. */
export interface ControlRow {
  /** The receipt or the kitchen void that it stands on. */
  ref: string
  at: string
  storeId: string | null
  shiftId: string | null
  staffId: string
  /** When it was given away with an order, which is handed over later. */
  promisedAt?: string
  kind: ControlKind
  type: ControlType
  saleId?: string
  ticketName?: string
  reasonId: string | null
  reason: string
  note: string
  itemId: string
  name: string
  variantName: string | null
  quantity: number
  amount: number
}

type Source = Pick<ReceiptRow, 'id' | 'at' | 'storeId' | 'shiftId' | 'actor'> & { staffId?: string; archived?: true }

export const origin = (row: Source) => ({
  ref: row.id,
  at: writtenAt(row),
  storeId: row.storeId ?? null,
  shiftId: row.shiftId ?? null,
  staffId: doerOf(row),
})

const reasonOf = (row: { reasonId?: string | null; reason?: string; note?: string } | null | undefined) => ({
  reasonId: row?.reasonId ?? null,
  reason: row?.reason ?? '',
  note: row?.note ?? '',
})

const dish = (line: Parameters<typeof dishNamesAtSale>[0] & { quantity: number }) => ({
  itemId: line.itemId,
  ...dishNamesAtSale(line),
  quantity: line.quantity,
})

function voidedLines(row: RefundRow): ControlRow[] {
  return row.lines.map((line) => ({
    ...origin(row),
    kind: 'sale',
    type: 'void',
    saleId: row.originalSaleId,
    ...reasonOf(row),
    ...dish(line),
    amount: storedAmount(line.total, 'line.total'),
  }))
}

function compedLines(state: State, sale: SaleRow): ControlRow[] {
  const wholeReceipt = isReceiptComp(sale)
  return sale.lines.flatMap((line) => {
    const amount = lineComp(line, wholeReceipt)
    if (!amount) return []
    const { reasonId, name, note } = (line.discountDetail?.comp ? line.discountDetail : sale.ticketDiscountDetail) ?? {}
    const reason = reasonOf({ reasonId: reasonId ?? null, reason: name ?? '', note: note ?? '' })
    const promised = line.discountDetail?.comp ? promisedBy(state, sale, line) : undefined
    return {
      ...origin(sale),
      ...(promised && { staffId: promised.actor, promisedAt: promised.at }),
      kind: 'comp',
      type: 'comp',
      saleId: sale.id,
      ...reason,
      ...dish(line),
      amount,
    }
  })
}

function kitchenLines(row: VoidRow): ControlRow[] {
  return row.lines.map((line) => ({
    ...origin(row),
    kind: row.kind,
    type: 'void',
    ticketName: row.ticketName,
    ...reasonOf(row),
    ...dish(line),
    amount: storedAmount(line.amount, 'void.amount'),
  }))
}

const controlled = (row: ReceiptRow) =>
  isVoid(row) || isReceiptComp(row) || (row.type === 'SALE' && row.lines.some((line) => line.discountDetail?.comp))

/** Every line voided or given away among the rows that count, newest first. */
export function controlRows(state: State, { receipts, keep }: Selection, voided: ReadonlySet<string>): ControlRow[] {
  return newestFirst([
    ...receipts.flatMap((row) => {
      if (!controlled(row) || !keep(row)) return []
      if (row.type === 'REFUND') return voidedLines(row)
      return voided.has(row.id) || isCancelled(row) ? [] : compedLines(state, row)
    }),
    ...(state.voids ?? []).filter(keep).flatMap(kitchenLines),
  ])
}

const figures = (rows: readonly ControlRow[]) => ({
  count: eventsOf(rows),
  quantity: quantityOf(rows),
  amount: amountsOf(rows, (row) => row.amount),
})

type Grouped = ReturnType<typeof figures>

const largest = (a: Grouped & { type: string }, b: Grouped & { type: string }) =>
  b.amount - a.amount || compareStrings(a.type, b.type)

export function controlSummary(
  state: State,
  rows: readonly ControlRow[],
  dayOf: (at: string, storeId: string | null) => string,
) {
  const of = (...kinds: ControlKind[]) => figures(rows.filter((row) => kinds.includes(row.kind)))
  const [all, sales, lines, tickets, comps] = [
    of('sale', 'line', 'ticket'),
    of('sale'),
    of('line'),
    of('ticket'),
    of('comp'),
  ]
  const groups = <Fields extends object>(key: (row: ControlRow) => string, fields: (row: ControlRow) => Fields) =>
    [...groupBy(rows, (row) => `${row.type} ${key(row)}`).values()].map((group) => ({
      ...fields(group[0]),
      ...figures(group),
    }))
  const day = (row: ControlRow) => dayOf(row.at, row.storeId)
  return {
    totals: {
      voids: all.count,
      voidAmount: all.amount,
      saleVoids: sales.count,
      saleVoidAmount: sales.amount,
      lineVoids: lines.count,
      lineVoidAmount: lines.amount,
      ticketVoids: tickets.count,
      ticketVoidAmount: tickets.amount,
      comps: comps.count,
      compAmount: comps.amount,
    },
    byReason: groups(reasonKey, ({ type, reasonId, reason }) => ({ type, reasonId, reason })).sort(largest),
    byStaff: groups(
      (row) => row.staffId,
      ({ staffId, type }) => ({ staffId, staffName: staffNameOf(state, staffId), type }),
    ).sort(largest),
    byItem: groups(itemKey, ({ itemId, name, variantName, type }) => ({ itemId, name, variantName, type })).sort(
      largest,
    ),
    byDay: groups(day, (row) => ({ date: day(row), type: row.type })).sort(
      (a, b) => compareStrings(a.date, b.date) || compareStrings(a.type, b.type),
    ),
    rows: rows.map((row) => ({ ...row, staffName: staffNameOf(state, row.staffId) })),
  }
}

export type ControlSummary = ReturnType<typeof controlSummary>
