/*
 * Builds the full report of one shift from the stored state. `shiftReport` creates one `totals`
 * object and one `money` collector. First `addReceipts` and then `addParts` write into both, so
 * the figures can be read only after the two have run. Receipts are counted without the shares
 * held on tickets, which are counted as ticket payments instead, so no money is added twice. The
 * other sections come from their own summaries, and the finished object passes through the
 * `report.section` hooks.
 */
import { drawerSummary } from '../cash/drawer.ts'
import { refusedSalesCash, shiftExpected } from '../cash/expected.ts'
import type { Shift } from '../cash/rows.ts'
import { businessDay, clockMinutes } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { engagementShiftSummary } from '../orders/reports.ts'
import { prepaidShiftSummary } from '../prepaid/summaries.ts'
import { addSums, safeAdd, storedAmount, storedSignedAmount, zeroSums } from '../receipts/amounts.ts'
import { compTotal, isCancelled, isVoid, receiptFigures, roundingTotal, voidedSaleIds } from '../receipts/figures.ts'
import { findOpenTicket, heldPart, ticketParts } from '../receipts/held-parts.ts'
import { currentName } from '../receipts/names.ts'
import { effectiveSale } from '../receipts/records.ts'
import { writtenAt } from '../receipts/written.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { shiftTips } from '../sale/tip-movements.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { outsideMethods, outsideRevenue } from '../value/pieces.ts'
import { approvalSummary } from './approvals.ts'
import { cashOutSummary } from './cash-outs.ts'
import { controlRows, controlSummary } from './control.ts'
import type { Selection } from './groups.ts'
import { addOrderType, type OrderTypeRow, orderTypeRows } from './order-types.ts'
import { billSummary } from './shift-bills.ts'
import {
  createImputations,
  createShiftMoney,
  netVoidPayments,
  SHIFT_SUMS,
  type ShiftTotals,
  shiftSettlements,
} from './shift-money.ts'
import { addTaxClasses, classRows, type TaxClassRow, type TaxRow } from './tax-classes.ts'

/** Shares paid on tickets. `open` is held on tickets that aren't fully paid yet. */
const PART_SUMS = ['count', 'amount', 'refundCount', 'refunds', 'openCount', 'open'] as const

type ShiftMoney = ReturnType<typeof createShiftMoney>

/** Adds the receipts of the shift to `money` and `totals`. Returns the other sections that they fill. */
function addReceipts(state: State, shift: Shift, money: ShiftMoney, totals: ShiftTotals) {
  const voidedIds = voidedSaleIds(state)
  const imputations = createImputations(state)
  const classes = new Map<string, TaxClassRow>()
  const taxes = new Map<string, TaxRow>()
  const types = new Map<string, OrderTypeRow>()
  // Payments of voided sales and of voids wait here, because they can be netted by method only
  // when all of them are known.
  const voidPayments: Array<readonly [PaymentRow, 1 | -1]> = []

  for (const storedSale of rowsWith(state.sales, 'shiftId', shift.id)) {
    if (isCancelled(storedSale)) continue
    const sale = effectiveSale(state, storedSale)
    const figures = receiptFigures(sale)
    const { sign, total } = figures
    // Held shares are left to `addParts`. Of a 50,000 bill with a 20,000 share paid earlier, only
    // the other 30,000 counts here.
    const rows = (sale.payments ?? []).filter((row) => !heldPart(row))
    const surcharges = sum(rows, (row) => storedAmount(row.surcharge, 'payment.surcharge'))
    // This comes before the check for voids on purpose: a sale adds its surcharges and rounding
    // and its void takes them off again, so both must pass here.
    addSums(totals, { surcharges, rounding: roundingTotal(rows.filter((row) => row.type === 'cash')) }, sign)
    // A voided sale leaves only its payments for netting. The void does the same, and also counts
    // in `voids`. Neither reaches the sales, taxes, order types or account charges below.
    if (isVoid(storedSale) || voidedIds.has(sale.id)) {
      voidPayments.push(...rows.map((row) => [row, sign] as const))
      if (!isVoid(storedSale)) continue
      addSums(totals, { voidCount: 1, voids: total })
      continue
    }
    if (sale.type === 'REFUND') addSums(totals, { refundCount: 1, refunds: total })
    else {
      // With a discount of 10,000 that includes 4,000 of comps, 6,000 is counted.
      const discounts = storedAmount(sale.discount, 'sale.discount') - compTotal(sale)
      addSums(totals, { receipts: 1, salesTotal: total, discounts })
    }
    // The sign takes a refund's taxes and service off again, whereas `refunds` above grows as a
    // positive sum.
    addSums(totals, { tax: figures.tax, serviceCharge: figures.serviceCharge, pb1: figures.orderTax }, sign)
    addTaxClasses(state, sale, figures, classes, taxes)
    addOrderType(types, sale, figures)
    for (const row of rows) {
      money.add(row, 'payment', sign)
      if (row.type === 'account') imputations.add(sale, row)
    }
  }
  // Sales and voids within the shift cancel out. A void of 50,000 against 30,000 taken here leaves
  // 20,000 going out.
  for (const [row, sign] of netVoidPayments(voidPayments)) money.add(row, 'payment', sign)

  // Each section below becomes an empty object if it has no rows, so spreading it into the report
  // adds no key.
  const orderTypes = orderTypeRows(state, types)
  const imputationRows = imputations.result()
  return {
    imputations: imputationRows.length ? { imputations: imputationRows } : {},
    classes: classes.size ? { taxClasses: classRows(classes), taxes: [...taxes.values()] } : {},
    orderTypes: orderTypes ? { orderTypes } : {},
  }
}

/**
 * Adds shares paid on tickets to `money` and `totals`, and returns their own sums. They count in the shift that took
 * them, whichever shift closes the ticket.
 */
function addParts(state: State, shift: Shift, money: ShiftMoney, totals: ShiftTotals) {
  const parts = zeroSums(PART_SUMS)
  for (const part of rowsWith(state.ticketPayments, 'shiftId', shift.id)) {
    const amount = storedAmount(part.amount, 'part.amount')
    // The sign applies to the drawer's money. `parts` keeps what was taken and what was given back
    // as two positive sums instead.
    const sign = part.kind === 'refund' ? -1 : 1
    const surcharges = storedAmount(part.surcharge, 'part.surcharge')
    addSums(totals, { surcharges, rounding: storedSignedAmount(part.rounding, 'part.rounding') }, sign)
    money.add(part, 'part', sign)
    if (part.kind === 'refund') {
      addSums(parts, { refundCount: 1, refunds: amount })
      // Money given back can't be open, so a refund skips the check below.
      continue
    }
    addSums(parts, { count: 1, amount })
    const openTicket = findOpenTicket(state, part.ticketId)
    // The share must be the very same row that the open ticket still holds. A share that was
    // refunded, or whose ticket is closed, stays in `amount` but not in `open`.
    if (openTicket && ticketParts(state, openTicket.id).includes(part)) addSums(parts, { openCount: 1, open: amount })
  }
  return parts
}

/**
 * Fills in missing optional fields, with null for ids and the time and an empty string for texts.
 * `photos` is just their number.
 */
function cashMovementRows(state: State, shift: Shift) {
  return state.cashMovements
    .filter((row) => row.shiftId === shift.id)
    .map((row) => ({
      id: row.id,
      type: row.type,
      amount: storedAmount(row.amount, 'cash.amount'),
      note: row.note ?? '',
      at: writtenAt(row) || null,
      reasonId: row.reasonId ?? null,
      reason: row.reason ?? '',
      supplierId: row.supplierId ?? null,
      supplierName: row.supplierName ?? '',
      photos: row.photos?.length ?? 0,
    }))
}

type ShiftCashMovement = ReturnType<typeof cashMovementRows>[number]

/**
 * Picks corrections by the shift stored on the correction itself, which may differ from the shift
 * of the sale.
 */
function paymentCorrectionRows(state: State, shift: Shift) {
  const methodAmounts = (rows: readonly PaymentRow[]) =>
    rows.map(({ methodId, name, amount }) => ({
      methodId,
      name: currentName(state.paymentMethods, methodId, name),
      amount,
    }))
  return (state.paymentCorrections ?? [])
    .filter((row) => row.shiftId === shift.id)
    .map(({ id, saleId, number = null, total, from, to, reason, at }) => ({
      id,
      saleId,
      number,
      total,
      from: methodAmounts(from),
      to: methodAmounts(to),
      reason: reason ?? '',
      at,
    }))
}

/** Counted cash and its difference, as stored at closing. Both are null while the shift is open. */
function countedCash(shift: Shift, isClosed: boolean, expectedCash: number) {
  // For an open shift this expression gives false rather than null, hence the test for a number
  // below. A count of 0 is a valid count and is kept. If no difference was stored, 90,000 counted
  // with 100,000 expected gives -10,000.
  const actualCash = (isClosed && shift.actualCash) ?? null
  const isCounted = typeof actualCash === 'number'
  return {
    actualCash: isCounted ? actualCash : null,
    difference: isCounted ? (shift.difference ?? actualCash - expectedCash) : null,
  }
}

/**
 * Every type other than `in` counts as money going out, so no movement is left out of both sums.
 */
const sumMovements = (rows: readonly ShiftCashMovement[], type: 'in' | 'out') =>
  rows.reduce((total, row) => ((row.type === 'in') === (type === 'in') ? safeAdd(total, row.amount) : total), 0)

/** Figures of one shift. Money belongs to the shift that took it, a receipt to the shift that wrote it. */
export function shiftReport(state: State, shiftId: string) {
  const shift = findById(state.shifts, shiftId)
  if (!shift) return fail('UNKNOWN_SHIFT', `Unknown shift "${shiftId}"`)
  const { id, storeId, staffId } = shift
  // Either sign of closing is enough, since a row may have the time without the status.
  const isClosed = shift.status === 'closed' || Boolean(shift.closedAt)
  // `money` keeps a reference to this object and adds cash and account payments to it, so it must
  // not be replaced by a copy before both steps below are done.
  const totals = zeroSums(SHIFT_SUMS)
  const money = createShiftMoney(state, totals)
  const receiptSections = addReceipts(state, shift, money, totals)
  const parts = addParts(state, shift, money, totals)
  const movements = cashMovementRows(state, shift)
  const refusedCash = refusedSalesCash(state, shift)
  // A closed shift keeps the expected cash stored with it, even 0, so later changes to the state
  // don't move it. Without a valid whole number there, it is worked out anew.
  const frozenExpectedCash =
    isClosed && Number.isSafeInteger(shift.expectedCash) ? (shift.expectedCash as number) : null
  const expectedCash = frozenExpectedCash ?? shiftExpected(state, shift)

  const dayStartsAt = findById(state.stores, storeId)?.dayStartsAt ?? '00:00'
  const dayOf = (at: string) => businessDay(Date.parse(at), dayStartsAt, shopTimeZone(state))
  // A shift can run over more than one day, so the day rules nothing out and only the shift's id
  // decides.
  const selection: Selection = {
    receipts: rowsWith(state.sales, 'shiftId', id),
    isNearbyDay: () => true,
    isSelected: ({ shiftId: rowShiftId }) => rowShiftId === id,
  }
  const tips = shiftTips(state, id)
  const bills = billSummary(state, shift)
  const outside = outsideRevenue(state, shift)
  const engagements = engagementShiftSummary(state, shift)
  const control = controlSummary(state, controlRows(state, selection, voidedSaleIds(state)), dayOf)
  const prepaid = prepaidShiftSummary(state, { id, voided: voidedSaleIds(state) })

  // The order of the keys matters. `totals` brings a `netSales` that nothing has added to, and the
  // line after it puts in the real figure. Refused cash goes to one side by its sign: 5,000 raises
  // `cashIn`, and -5,000 raises `cashOut` by 5,000. Sections spread with `&&` have no key at all
  // when their value is null, 0 or otherwise falsy. Counts and the reason for a difference stay
  // empty until the shift is closed.
  const shiftFigures = {
    id,
    storeId,
    staffId,
    deviceId: shift.deviceId ?? null,
    closed: isClosed,
    openedAt: shift.openedAt ?? null,
    closedAt: shift.closedAt ?? null,
    note: shift.closeNote || shift.note || '',
    startingCash: storedAmount(shift.startingCash, 'shift.startingCash'),
    cashIn: sumMovements(movements, 'in') + Math.max(0, refusedCash),
    cashOut: sumMovements(movements, 'out') + Math.max(0, -refusedCash),
    ...totals,
    netSales: totals.salesTotal - totals.refunds,
    ...shiftSettlements(state, id),
    payments: money.rows(),
    cashMovements: movements,
    ...(refusedCash && { cameBack: refusedCash }),
    expectedCash,
    ...countedCash(shift, isClosed, expectedCash),
    ticketParts: parts,
    corrections: paymentCorrectionRows(state, shift),
    cashOuts: cashOutSummary(state, selection),
    ...(outside && { outsideRevenue: outside, outsideMethods: outsideMethods(state, shift) }),
    ...(engagements && { engagements }),
    ...(prepaid && { prepaid }),
    ...receiptSections.imputations,
    ...(clockMinutes(dayStartsAt) > 0 && { dayStartsAt, businessDay: dayOf(shift.openedAt) }),
    control,
    ...receiptSections.classes,
    ...receiptSections.orderTypes,
    denominations: isClosed
      ? (shift.denominations ?? []).map(({ value, count }) => ({ value, count, amount: value * count }))
      : [],
    methodCounts: isClosed ? (shift.methodCounts ?? []) : [],
    differenceReason: isClosed ? (shift.differenceReason ?? '') : '',
    approvals: approvalSummary(state, selection),
    drawer: drawerSummary(state, id),
    ...(tips && { tips }),
    ...(bills && { bills }),
  }
  // Callers get what the hooks return, so the hooks run last, when every figure is in place.
  return runHooks('report.section', state, shiftFigures, { storeId, kind: 'shift', shift })
}

export type ShiftReport = ReturnType<typeof shiftReport>
