/*
 * Turns voids and comps from receipts and from kitchen voids into rows of one shape, one per line,
 * and sums them up by reason, staff, item and day. controlRows collects and sorts the rows, and
 * controlSummary works from those rows alone, so both kinds go through the same grouping.
 * hasVoidOrComp decides which receipts matter and is also used while the breakdown walks through
 * its receipts, before any rows are made.
 */
import { compareStrings, groupBy } from '../core/groups.ts'
import { storedAmount } from '../receipts/amounts.ts'
import { isCancelled, isReceiptComp, isVoid, lineComp } from '../receipts/figures.ts'
import { dishNamesAtSale } from '../receipts/names.ts'
import type { ReceiptRow, RefundRow, SaleRow } from '../receipts/rows.ts'
import { writtenAt } from '../receipts/written.ts'
import type { State } from '../state/model.ts'
import type { VoidRow } from '../tickets/rows.ts'
import { countEvents, itemKey, newestFirst, reasonKey, type Selection, sumAmounts, totalQuantity } from './groups.ts'
import { doerOf, findCompAuthor, staffNameOf } from './people.ts'

/** Voided sales, dishes that were voided after the kitchen had them, and comps. */

type ControlKind = 'sale' | 'comp' | 'line' | 'ticket'
export type ControlType = 'void' | 'comp'

/** A line that was voided or given away. */
export interface ControlRow {
  /** Id of the receipt or the kitchen void. */
  ref: string
  at: string
  storeId: string | null
  shiftId: string | null
  /**
   * Whoever voided the line or gave it away. For a comp that an order promised earlier, this is
   * the person who promised it.
   */
  staffId: string
  /** Time at which an order promised the comp, if it was handed over later. */
  promisedAt?: string
  kind: ControlKind
  type: ControlType
  /**
   * Names the original sale for a voided sale, not the receipt that voids it. Kitchen voids have
   * no sale and carry a ticket name instead.
   */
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

/**
 * All lines of a receipt get the same values, including `ref`, which shows that they belong to a
 * single event.
 */
export const originFields = (row: Source) => ({
  ref: row.id,
  at: writtenAt(row),
  storeId: row.storeId ?? null,
  shiftId: row.shiftId ?? null,
  staffId: doerOf(row),
})

const reasonFields = (row: { reasonId?: string | null; reason?: string; note?: string } | null | undefined) => ({
  reasonId: row?.reasonId ?? null,
  reason: row?.reason ?? '',
  note: row?.note ?? '',
})

const dishFields = (line: Parameters<typeof dishNamesAtSale>[0] & { quantity: number }) => ({
  itemId: line.itemId,
  ...dishNamesAtSale(line),
  quantity: line.quantity,
})

/**
 * A voided sale is stored as a refund row that points to the sale. Its lines hold what was voided.
 */
function voidedLines(row: RefundRow): ControlRow[] {
  return row.lines.map((line) => ({
    ...originFields(row),
    kind: 'sale',
    type: 'void',
    saleId: row.originalSaleId,
    ...reasonFields(row),
    ...dishFields(line),
    amount: storedAmount(line.total, 'line.total'),
  }))
}

function compedLines(state: State, sale: SaleRow): ControlRow[] {
  const isWholeReceipt = isReceiptComp(sale)
  return sale.lines.flatMap((line) => {
    // Lines without a comp amount give no row, so a receipt with one free tea and one paid tea
    // gives a single row.
    const amount = lineComp(line, isWholeReceipt)
    if (!amount) return []
    // The reason comes from the line if the line itself was given away, and otherwise from the
    // discount on the whole receipt. With a free receipt of coffee and tea, both rows carry the
    // receipt's reason.
    const { reasonId, name, note } = (line.discountDetail?.comp ? line.discountDetail : sale.ticketDiscountDetail) ?? {}
    const reason = reasonFields({ reasonId: reasonId ?? null, reason: name ?? '', note: note ?? '' })
    // Looked up for comps on a line, not for those on a whole receipt. If an author is found, the
    // row names that person and the time of the promise, while `at` remains the time of the sale.
    const compAuthor = line.discountDetail?.comp ? findCompAuthor(state, sale, line) : undefined
    return {
      ...originFields(sale),
      ...(compAuthor && { staffId: compAuthor.actor, promisedAt: compAuthor.at }),
      kind: 'comp',
      type: 'comp',
      saleId: sale.id,
      ...reason,
      ...dishFields(line),
      amount,
    }
  })
}

/**
 * The kind comes from the stored row, which tells a single voided line from a whole deleted
 * ticket.
 */
function kitchenVoidLines(row: VoidRow): ControlRow[] {
  return row.lines.map((line) => ({
    ...originFields(row),
    kind: row.kind,
    type: 'void',
    ticketName: row.ticketName,
    ...reasonFields(row),
    ...dishFields(line),
    amount: storedAmount(line.amount, 'void.amount'),
  }))
}

/**
 * Must cover every receipt that controlRows can use: the breakdown sets receipts aside by this
 * test, and one that fails it never gets there. Comps on single lines count for sales, not for
 * refunds.
 */
export const hasVoidOrComp = (row: ReceiptRow) =>
  isVoid(row) || isReceiptComp(row) || (row.type === 'SALE' && row.lines.some((line) => line.discountDetail?.comp))

/** Voided and comped lines of the selected rows, newest first. Voided sales have no comps. */
export function controlRows(
  state: State,
  { receipts, isSelected }: Selection,
  voidedSaleIds: ReadonlySet<string>,
): ControlRow[] {
  return newestFirst([
    ...receipts.flatMap((row) => {
      if (!hasVoidOrComp(row) || !isSelected(row)) return []
      if (row.type === 'REFUND') return voidedLines(row)
      // The lines of a voided sale can already be listed as voids, so listing its comps as well
      // would count the same dishes twice.
      return voidedSaleIds.has(row.id) || isCancelled(row) ? [] : compedLines(state, row)
    }),
    ...(state.voids ?? []).filter(isSelected).flatMap(kitchenVoidLines),
  ])
}

const controlFigures = (rows: readonly ControlRow[]) => ({
  count: countEvents(rows),
  quantity: totalQuantity(rows),
  amount: sumAmounts(rows, (row) => row.amount),
})

type ControlFigures = ReturnType<typeof controlFigures>

/**
 * Largest amount first. Equal amounts are ordered by type, which puts comps before voids.
 */
const byAmount = (a: ControlFigures & { type: string }, b: ControlFigures & { type: string }) =>
  b.amount - a.amount || compareStrings(a.type, b.type)

export function controlSummary(
  state: State,
  rows: readonly ControlRow[],
  dayOf: (at: string, storeId: string | null) => string,
) {
  // Filters the rows before counting, so a receipt with several lines of these kinds stays one
  // event in the count.
  const figuresOfKinds = (...kinds: ControlKind[]) => controlFigures(rows.filter((row) => kinds.includes(row.kind)))
  const voids = figuresOfKinds('sale', 'line', 'ticket')
  const sales = figuresOfKinds('sale')
  const lines = figuresOfKinds('line')
  const tickets = figuresOfKinds('ticket')
  const comps = figuresOfKinds('comp')
  // The type is part of the key, so voids and comps with the same reason, person, dish or day stay
  // in separate groups. The descriptive fields come from the first row of a group. As the rows
  // arrive newest first, that is the latest spelling of a reason.
  const summarizeBy = <Fields extends object>(key: (row: ControlRow) => string, fields: (row: ControlRow) => Fields) =>
    [...groupBy(rows, (row) => `${row.type} ${key(row)}`).values()].map((group) => ({
      ...fields(group[0]),
      ...controlFigures(group),
    }))
  // The business day depends on the store, as a day may start later than midnight. A comp at 01:30
  // in a store whose day starts at 04:00 belongs to the date before.
  const businessDayOf = (row: ControlRow) => dayOf(row.at, row.storeId)
  return {
    totals: {
      voids: voids.count,
      voidAmount: voids.amount,
      saleVoids: sales.count,
      saleVoidAmount: sales.amount,
      lineVoids: lines.count,
      lineVoidAmount: lines.amount,
      ticketVoids: tickets.count,
      ticketVoidAmount: tickets.amount,
      comps: comps.count,
      compAmount: comps.amount,
    },
    byReason: summarizeBy(reasonKey, ({ type, reasonId, reason }) => ({ type, reasonId, reason })).sort(byAmount),
    byStaff: summarizeBy(
      (row) => row.staffId,
      ({ staffId, type }) => ({ staffId, staffName: staffNameOf(state, staffId), type }),
    ).sort(byAmount),
    byItem: summarizeBy(itemKey, ({ itemId, name, variantName, type }) => ({ itemId, name, variantName, type })).sort(
      byAmount,
    ),
    byDay: summarizeBy(businessDayOf, (row) => ({ date: businessDayOf(row), type: row.type })).sort(
      (a, b) => compareStrings(a.date, b.date) || compareStrings(a.type, b.type),
    ),
    rows: rows.map((row) => ({ ...row, staffName: staffNameOf(state, row.staffId) })),
  }
}

export type ControlSummary = ReturnType<typeof controlSummary>
