import { drawerSummary } from '../cash/drawer.ts'
import { refusedSalesCash, shiftExpected } from '../cash/expected.ts'
import type { Shift } from '../cash/rows.ts'
import { businessDay, clockMinutes } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { engagementShiftSummary } from '../orders/reports.ts'
import { prepaidShiftSummary } from '../prepaid/day.ts'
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
  OF_SHIFT,
  type ShiftTotals,
  shiftSettlements,
  voidMoney,
} from './shift-money.ts'
import { addTaxClasses, classRows, type TaxClassRow, type TaxRow } from './tax-classes.ts'

/** Shares paid on tickets; the open ones are held there until somebody collects the rest. */
const OF_PARTS = ['count', 'amount', 'refundCount', 'refunds', 'openCount', 'open'] as const

type ShiftMoney = ReturnType<typeof createShiftMoney>

/** Sales, refunds and voids of the shift, with the money that they moved. */
function readReceipts(state: State, shift: Shift, money: ShiftMoney, totals: ShiftTotals) {
  const voided = voidedSaleIds(state)
  const imputations = createImputations(state)
  const classes = new Map<string, TaxClassRow>()
  const taxes = new Map<string, TaxRow>()
  const types = new Map<string, OrderTypeRow>()
  const backAndForth: Array<readonly [PaymentRow, 1 | -1]> = []

  for (const stored of rowsWith(state.sales, 'shiftId', shift.id)) {
    if (isCancelled(stored)) continue
    const sale = effectiveSale(state, stored)
    const figures = receiptFigures(sale)
    const { sign, total } = figures
    const rows = (sale.payments ?? []).filter((row) => !heldPart(row))
    const surcharges = sum(rows, (row) => storedAmount(row.surcharge, 'payment.surcharge'))
    addSums(totals, { surcharges, rounding: roundingTotal(rows.filter((row) => row.type === 'cash')) }, sign)
    if (isVoid(stored) || voided.has(sale.id)) {
      backAndForth.push(...rows.map((row) => [row, sign] as const))
      if (!isVoid(stored)) continue
      addSums(totals, { voidCount: 1, voids: total })
      continue
    }
    if (sale.type === 'REFUND') addSums(totals, { refundCount: 1, refunds: total })
    else {
      const discounts = storedAmount(sale.discount, 'sale.discount') - compTotal(sale)
      addSums(totals, { receipts: 1, salesTotal: total, discounts })
    }
    addSums(totals, { tax: figures.tax, serviceCharge: figures.serviceCharge, pb1: figures.orderTax }, sign)
    addTaxClasses(state, sale, figures, classes, taxes)
    addOrderType(types, sale, figures)
    for (const row of rows) {
      money.add(row, 'payment', sign)
      if (row.type === 'account') imputations.add(sale, row)
    }
  }
  for (const [row, sign] of voidMoney(backAndForth)) money.add(row, 'payment', sign)

  const orderTypes = orderTypeRows(state, types)
  const charged = imputations.result()
  return {
    imputations: charged.length ? { imputations: charged } : {},
    classes: classes.size ? { taxClasses: classRows(classes), taxes: [...taxes.values()] } : {},
    orderTypes: orderTypes ? { orderTypes } : {},
  }
}

/** Shares paid on tickets: they count in the shift that took them, wherever the ticket is collected. */
function readParts(state: State, shift: Shift, money: ShiftMoney, totals: ShiftTotals) {
  const parts = zeroSums(OF_PARTS)
  for (const part of rowsWith(state.ticketPayments, 'shiftId', shift.id)) {
    const amount = storedAmount(part.amount, 'part.amount')
    const sign = part.kind === 'refund' ? -1 : 1
    const surcharges = storedAmount(part.surcharge, 'part.surcharge')
    addSums(totals, { surcharges, rounding: storedSignedAmount(part.rounding, 'part.rounding') }, sign)
    money.add(part, 'part', sign)
    if (part.kind === 'refund') {
      addSums(parts, { refundCount: 1, refunds: amount })
      continue
    }
    addSums(parts, { count: 1, amount })
    const open = findOpenTicket(state, part.ticketId)
    if (open && ticketParts(state, open.id).includes(part)) addSums(parts, { openCount: 1, open: amount })
  }
  return parts
}

function cashMovementsOf(state: State, shift: Shift) {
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

type ShiftCashMovement = ReturnType<typeof cashMovementsOf>[number]

function correctionsOf(state: State, shift: Shift) {
  const methods = (rows: readonly PaymentRow[]) =>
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
      from: methods(from),
      to: methods(to),
      reason: reason ?? '',
      at,
    }))
}

/** The count as the close froze it; nothing while the shift is open. */
function countOf(shift: Shift, closed: boolean, expectedCash: number) {
  const actualCash = (closed && shift.actualCash) ?? null
  const counted = typeof actualCash === 'number'
  return {
    actualCash: counted ? actualCash : null,
    difference: counted ? (shift.difference ?? actualCash - expectedCash) : null,
  }
}

const sumOf = (rows: readonly ShiftCashMovement[], type: 'in' | 'out') =>
  rows.reduce((total, row) => ((row.type === 'in') === (type === 'in') ? safeAdd(total, row.amount) : total), 0)

/** The figures of one shift. Money belongs to the shift that took it, a receipt to the shift that wrote it. */
export function shiftReport(state: State, shiftId: string) {
  const shift = findById(state.shifts, shiftId)
  if (!shift) return fail('UNKNOWN_SHIFT', `Unknown shift "${shiftId}"`)
  const { id, storeId, staffId } = shift
  const closed = shift.status === 'closed' || Boolean(shift.closedAt)
  const totals = zeroSums(OF_SHIFT)
  const money = createShiftMoney(state, totals)
  const read = readReceipts(state, shift, money, totals)
  const parts = readParts(state, shift, money, totals)
  const movements = cashMovementsOf(state, shift)
  const cameBack = refusedSalesCash(state, shift)
  const frozen = closed && Number.isSafeInteger(shift.expectedCash) ? (shift.expectedCash as number) : null
  const expectedCash = frozen ?? shiftExpected(state, shift)

  const dayStartsAt = findById(state.stores, storeId)?.dayStartsAt ?? '00:00'
  const dayOf = (at: string) => businessDay(Date.parse(at), dayStartsAt, shopTimeZone(state))
  const selection: Selection = {
    receipts: rowsWith(state.sales, 'shiftId', id),
    nearDay: () => true,
    keep: ({ shiftId: ofShift }) => ofShift === id,
  }
  const tips = shiftTips(state, id)
  const bills = billSummary(state, shift)
  const outside = outsideRevenue(state, shift)
  const engagements = engagementShiftSummary(state, shift)
  const control = controlSummary(state, controlRows(state, selection, voidedSaleIds(state)), dayOf)
  const prepaid = prepaidShiftSummary(state, { id, voided: voidedSaleIds(state) })

  const built = {
    id,
    storeId,
    staffId,
    deviceId: shift.deviceId ?? null,
    closed,
    openedAt: shift.openedAt ?? null,
    closedAt: shift.closedAt ?? null,
    note: shift.closeNote || shift.note || '',
    startingCash: storedAmount(shift.startingCash, 'shift.startingCash'),
    cashIn: sumOf(movements, 'in') + Math.max(0, cameBack),
    cashOut: sumOf(movements, 'out') + Math.max(0, -cameBack),
    ...totals,
    netSales: totals.salesTotal - totals.refunds,
    ...shiftSettlements(state, id),
    payments: money.rows(),
    cashMovements: movements,
    ...(cameBack && { cameBack }),
    expectedCash,
    ...countOf(shift, closed, expectedCash),
    ticketParts: parts,
    corrections: correctionsOf(state, shift),
    cashOuts: cashOutSummary(state, selection),
    ...(outside && { outsideRevenue: outside, outsideMethods: outsideMethods(state, shift) }),
    ...(engagements && { engagements }),
    ...(prepaid && { prepaid }),
    ...read.imputations,
    ...(clockMinutes(dayStartsAt) > 0 && { dayStartsAt, businessDay: dayOf(shift.openedAt) }),
    control,
    ...read.classes,
    ...read.orderTypes,
    denominations: closed
      ? (shift.denominations ?? []).map(({ value, count }) => ({ value, count, amount: value * count }))
      : [],
    methodCounts: closed ? (shift.methodCounts ?? []) : [],
    differenceReason: closed ? (shift.differenceReason ?? '') : '',
    approvals: approvalSummary(state, selection),
    drawer: drawerSummary(state, id),
    ...(tips && { tips }),
    ...(bills && { bills }),
  }
  return runHooks('report.section', state, built, { storeId, kind: 'shift', shift })
}

export type ShiftReport = ReturnType<typeof shiftReport>
