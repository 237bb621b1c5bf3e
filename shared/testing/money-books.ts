import { sum } from '../core/money.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

/** What went over the counter, told by what people handed over and got back, without a look at any report. */

type Handed = Pick<PaymentRow, 'methodId'> & Partial<PaymentRow>
const CASH = 'cash'
const inMethods = (rows: readonly Handed[], sign: 1 | -1) =>
  rows.map(({ methodId, amount = 0, surcharge = 0, rounding = 0, tip = 0 }) => ({
    methodId,
    amount: sign * (amount + surcharge + rounding + tip),
  }))

interface Move {
  shiftId: string | null
  methodId: string
  amount: number
}

/** Cash as it was put on the counter, less the change; other money as its slip says. */
function taken(given: readonly PaymentInput[], row: { payments: readonly Handed[]; change: number }) {
  const cash = sum(given, ({ methodId, amount }) => (methodId === CASH ? amount : 0)) - row.change
  const own = row.payments.filter(({ methodId, ticketPaymentId }) => methodId !== CASH && !ticketPaymentId)
  return [{ methodId: CASH, amount: cash }, ...inMethods(own, 1)]
}

const givenBy = ({ data }: Command): PaymentInput[] => {
  const { payments, deposit } = data as { payments?: PaymentInput[]; deposit?: { payments: PaymentInput[] } }
  return payments ?? deposit?.payments ?? []
}

export function moneyBooks() {
  /** By receipt, as a correction replaces the money of its sale. */
  const moves = new Map<string, Move[]>()
  /** New rows of a list. Those of other tills may come along, and were booked when they were made. */
  const added = <Row extends { id: string }>(after: readonly Row[] = [], before: readonly Row[] = []) =>
    after.slice(before.length).filter(({ id }) => !moves.has(id))
  const book = (id: string, shiftId: string | null, rows: ReadonlyArray<Omit<Move, 'shiftId'>>) =>
    moves.set(
      id,
      rows.map((row) => ({ ...row, shiftId })),
    )

  function watch(record: Command, before: State, after: State): void {
    const given = givenBy(record)
    for (const row of added<ReceiptRow>(after.sales, before.sales)) {
      book(row.id, row.shiftId, row.type === 'SALE' ? taken(given, row) : inMethods(row.payments, -1))
    }
    for (const { saleId, shiftId, to, change } of added(after.paymentCorrections, before.paymentCorrections)) {
      book(saleId, shiftId, taken(given, { payments: to, change }))
    }
    for (const row of added(after.ticketPayments, before.ticketPayments)) {
      book(row.id, row.shiftId, inMethods([row], row.kind === 'refund' ? -1 : 1))
    }
    for (const row of added(after.tips, before.tips)) book(row.id, row.shiftId, inMethods([row], 1))
    for (const row of added(after.accountPayments, before.accountPayments)) book(row.id, row.shiftId, taken(given, row))
    for (const row of added(after.valueReceipts, before.valueReceipts)) {
      if (row.type === 'DEPOSIT') book(row.id, row.shiftId, taken(given, row))
      if (row.type === 'DEPOSIT_REFUND' || row.type === 'SETTLEMENT_REFUND')
        book(row.id, row.shiftId, inMethods(row.payments, -1))
    }
    for (const { id, shiftId, type, amount } of added(after.cashMovements, before.cashMovements)) {
      book(id, shiftId, [{ methodId: CASH, amount: type === 'in' ? amount : -amount }])
    }
  }

  /** What a shift should hold of a method. */
  const of = (shiftId: string, methodId: string): number =>
    sum([...moves.values()].flat(), (move) =>
      move.shiftId === shiftId && move.methodId === methodId ? move.amount : 0,
    )
  return { watch, of }
}
