import { nullIfRefused } from '../../shared/core/errors.ts'
import { sum } from '../../shared/core/money.ts'
import type { PaymentInput, PaymentRow, SaleSettlement } from '../../shared/sale/rows.ts'
import { settlePayments } from '../../shared/sale/settlement.ts'
import { addRest, payDue, settlingRows, tipAmount } from './pay-amounts.ts'
import { findProvider, isManualQris, isReceived, type PayRow, type PaySession, rowMethod } from './pay-session.ts'
import { paymentInput } from './sale-data.ts'

/** Lets the engine book the payments before the sale is made, for the figures of the sheet. */

/** The session as if all entered payments were received, to find refusals before anybody pays. */
function asIfPaid(session: PaySession): PaySession {
  const asReceived = (row: PayRow): PayRow => {
    const method = rowMethod(session, row)
    if (!method || !(row.amount > 0) || isReceived(row)) return row
    const came = { id: `${session.saleId}-${row.id}`, amount: row.amount }
    if (isManualQris(method)) return { ...row, came: { ...came, seen: true } }
    return findProvider(session.extras, method) ? { ...row, came } : row
  }
  return { ...session, rows: session.rows.map(asReceived) }
}

/**
 * The session as if the rest were paid too. Leaves out payments that lack something, since their row already says so.
 */
export function asIfCovered(session: PaySession): PaySession {
  const isComplete = (row: PayRow) => !session.extras.some(({ missing }) => missing?.(row, session))
  const covered = { ...session, rows: session.rows.filter(isComplete) }
  const method = session.methods.find(({ type }) => type === 'cash') ?? session.methods[0]
  if (method) addRest(covered, method.id)
  return asIfPaid(covered)
}

interface SettlementPreview extends SaleSettlement {
  /** The booked payments by the ids of their rows. */
  byRow: ReadonlyMap<number, PaymentRow>
  /** Money above the bill that isn't cash, and so can't be returned as change. */
  excess: number
}

function previewSettlement(session: PaySession): SettlementPreview {
  const { state, sale } = session.priced
  const settle = (payments: readonly PaymentInput[]) =>
    settlePayments(state, payDue(session), payments, 'payments', session.rounding, sale.lines, sale.storeId, {
      value: true,
      tips: true,
    })
  const inputs = settlingRows(asIfPaid(session)).map((row) => {
    // Photos are large, and don't matter here.
    const { proof: _, ...payment } = paymentInput(session, row)
    return { id: row.id, payment, isCash: rowMethod(session, row)?.type === 'cash' }
  })
  const booked = (settled: SaleSettlement, rows: readonly { id: number }[], excess = 0): SettlementPreview => {
    const rowPayments = settled.payments.flatMap((payment, index) =>
      rows[index] ? [[rows[index].id, payment] as const] : [],
    )
    return { ...settled, byRow: new Map(rowPayments), excess }
  }
  const all = nullIfRefused(() => settle(inputs.map(({ payment }) => payment)))
  if (all) return booked(all, inputs)

  // If a payment is invalid, the others are still booked.
  let excess = 0
  let settled = settle([])
  const accepted: typeof inputs = []
  for (const { id, payment, isCash } of inputs) {
    const { tip: _, ...plain } = payment
    // A cash tip is part of the amount, and only cash may exceed what is due.
    const amount = isCash ? payment.amount - (payment.tip ?? 0) : Math.min(payment.amount, settled.due)
    const reduced = { ...plain, amount }
    const settleWith = (added: PaymentInput) =>
      nullIfRefused(() => settle([...accepted.map((row) => row.payment), added]))
    const unreduced = settleWith(payment)
    const next = unreduced ?? settleWith(reduced)
    if (!unreduced && !isCash) excess += payment.amount - reduced.amount
    if (!next) continue
    settled = next
    accepted.push({ id, payment: unreduced ? payment : reduced, isCash })
  }
  return booked(settled, accepted, excess)
}

/** The figures of the payment sheet. */
export function payFigures(session: PaySession) {
  const { byRow, due, change, rounding, surcharge: fees, excess } = previewSettlement(session)
  const bill = payDue(session)
  const tips = sum(session.rows, (row) => tipAmount(session, row))
  return {
    /** The amount due, without shares that were already paid. */
    bill,
    remaining: due,
    change,
    rounding,
    excess,
    fees,
    tips,
    /** The amount to collect, or null if it equals the bill. */
    collect: fees || rounding || tips ? bill + fees + rounding + tips : null,
    rows: session.rows.map(({ id }) => {
      const { amount = 0, surchargeRate: rate = 0, surcharge: fee = 0 } = byRow.get(id) ?? {}
      /** Includes the fee. */
      const charge = amount + fee
      return { rate, fee, charge }
    }),
  }
}

export type PayFigures = ReturnType<typeof payFigures>
export type RowFee = PayFigures['rows'][number]
