import { nullIfRefused } from '../../shared/core/errors.ts'
import { sum } from '../../shared/core/money.ts'
import type { PaymentInput, PaymentRow, SaleSettlement } from '../../shared/sale/rows.ts'
import { settlePayments } from '../../shared/sale/settlement.ts'
import { addRest, onTopOf, payDue, settlingRows } from './pay-amounts.ts'
import { isManualQris, isThere, type PayRow, type PaySession, providerOf, rowMethod } from './pay-session.ts'
import { paymentInput } from './sale-data.ts'

/** The sale before it is made: the engine books the payments as they stand, and the sheet is drawn from what it says. */

/** The sheet as it will be sent once every guest has paid: nobody is asked for money that the shop would then refuse. */
function asIfPaid(session: PaySession): PaySession {
  const paid = (row: PayRow): PayRow => {
    const method = rowMethod(session, row)
    if (!method || !(row.amount > 0) || isThere(row)) return row
    const came = { id: `${session.saleId}-${row.id}`, amount: row.amount }
    if (isManualQris(method)) return { ...row, came: { ...came, seen: true } }
    return providerOf(session.extras, method) ? { ...row, came } : row
  }
  return { ...session, rows: session.rows.map(paid) }
}

/** The sheet as if the rest were paid too, without payments that still lack something: their row says what. */
export function asIfCovered(session: PaySession): PaySession {
  const isUpToDate = (row: PayRow) => !session.extras.some(({ missing }) => missing?.(row, session))
  const covered = { ...session, rows: session.rows.filter(isUpToDate) }
  const method = session.methods.find(({ type }) => type === 'cash') ?? session.methods[0]
  if (method) addRest(covered, method.id)
  return asIfPaid(covered)
}

interface Booked extends SaleSettlement {
  /** What was booked of each payment of the sheet. */
  of: ReadonlyMap<number, PaymentRow>
  /** Paid beyond the bill by other means than cash: no sale takes it, and it is no change. */
  over: number
}

function book(session: PaySession): Booked {
  const { state, sale } = session.priced
  const settle = (payments: readonly PaymentInput[]) =>
    settlePayments(state, payDue(session), payments, 'payments', session.rounding, sale.lines, sale.storeId, {
      value: true,
      tips: true,
    })
  const sent = settlingRows(asIfPaid(session)).map((row) => {
    // A photo weighs as much as a hundred sales, and settles nothing.
    const { proof: _, ...payment } = paymentInput(session, row)
    return { id: row.id, payment, isCash: rowMethod(session, row)?.type === 'cash' }
  })
  const booked = (settled: SaleSettlement, rows: readonly { id: number }[], over = 0): Booked => {
    const of = settled.payments.flatMap((payment, at) => (rows[at] ? [[rows[at].id, payment] as const] : []))
    return { ...settled, of: new Map(of), over }
  }
  const whole = nullIfRefused(() => settle(sent.map(({ payment }) => payment)))
  if (whole) return booked(whole, sent)

  // A payment that can't be taken as it stands hides nothing of the others.
  let over = 0
  let settled = settle([])
  const taken: typeof sent = []
  for (const { id, payment, isCash } of sent) {
    const { tip: _, ...plain } = payment
    // A tip in cash comes out of what is handed over; only cash is more than what is due.
    const amount = isCash ? payment.amount - (payment.tip ?? 0) : Math.min(payment.amount, settled.due)
    const less = { ...plain, amount }
    const besides = (one: PaymentInput) => nullIfRefused(() => settle([...taken.map((row) => row.payment), one]))
    const asked = besides(payment)
    const next = asked ?? besides(less)
    if (!asked && !isCash) over += payment.amount - less.amount
    if (!next) continue
    settled = next
    taken.push({ id, payment: asked ? payment : less, isCash })
  }
  return booked(settled, taken, over)
}

/** Every running figure of the sheet. */
export function payFigures(session: PaySession) {
  const { of, due, change, rounding, surcharge: fees, over } = book(session)
  const bill = payDue(session)
  const onTop = sum(session.rows, (row) => onTopOf(session, row))
  return {
    /** What is left of the ticket. */
    bill,
    remaining: due,
    change,
    rounding,
    over,
    fees,
    /** Tips. */
    onTop,
    /** What is collected in all, where that is not simply the total. */
    collect: fees || rounding || onTop ? bill + fees + rounding + onTop : null,
    rows: session.rows.map(({ id }) => {
      const { amount = 0, surchargeRate: rate = 0, surcharge: fee = 0 } = of.get(id) ?? {}
      /** What the customer pays by this row, the fee included. */
      const charge = amount + fee
      return { rate, fee, charge }
    }),
  }
}

export type PayFigures = ReturnType<typeof payFigures>
export type RowFee = PayFigures['rows'][number]
