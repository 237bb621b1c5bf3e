import { sum } from '../core/money.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

/** A record of money by what people paid and got back, independent of the reports, to compare with them. */

type PaymentLike = Pick<PaymentRow, 'methodId'> & Partial<PaymentRow>
const CASH = 'cash'
const signedAmounts = (rows: readonly PaymentLike[], sign: 1 | -1) =>
  rows.map(({ methodId, amount = 0, surcharge = 0, rounding = 0, tip = 0 }) => ({
    methodId,
    amount: sign * (amount + surcharge + rounding + tip),
  }))

interface Move {
  shiftId: string | null
  methodId: string
  amount: number
}

/** Cash as it was handed over, less the change. Other money as recorded on the row. */
function takenAmounts(inputs: readonly PaymentInput[], row: { payments: readonly PaymentLike[]; change: number }) {
  const cash = sum(inputs, ({ methodId, amount }) => (methodId === CASH ? amount : 0)) - row.change
  const otherPayments = row.payments.filter(({ methodId, ticketPaymentId }) => methodId !== CASH && !ticketPaymentId)
  return [{ methodId: CASH, amount: cash }, ...signedAmounts(otherPayments, 1)]
}

const paymentInputs = ({ data }: Command): PaymentInput[] => {
  const { payments, deposit } = data as { payments?: PaymentInput[]; deposit?: { payments: PaymentInput[] } }
  return payments ?? deposit?.payments ?? []
}

export function createMoneyBooks() {
  /** Moves by receipt, since a correction replaces those of its sale. */
  const moves = new Map<string, Move[]>()
  /** New rows of a list that aren't booked yet: rows of other tills may have been booked when they were made. */
  const newRows = <Row extends { id: string }>(after: readonly Row[] = [], before: readonly Row[] = []) =>
    after.slice(before.length).filter(({ id }) => !moves.has(id))
  const bookMoves = (id: string, shiftId: string | null, rows: ReadonlyArray<Omit<Move, 'shiftId'>>) =>
    moves.set(
      id,
      rows.map((row) => ({ ...row, shiftId })),
    )

  function recordCommand(record: Command, before: State, after: State): void {
    const inputs = paymentInputs(record)
    for (const row of newRows<ReceiptRow>(after.sales, before.sales)) {
      bookMoves(row.id, row.shiftId, row.type === 'SALE' ? takenAmounts(inputs, row) : signedAmounts(row.payments, -1))
    }
    for (const { saleId, shiftId, to, change } of newRows(after.paymentCorrections, before.paymentCorrections)) {
      bookMoves(saleId, shiftId, takenAmounts(inputs, { payments: to, change }))
    }
    for (const row of newRows(after.ticketPayments, before.ticketPayments)) {
      bookMoves(row.id, row.shiftId, signedAmounts([row], row.kind === 'refund' ? -1 : 1))
    }
    for (const row of newRows(after.tips, before.tips)) bookMoves(row.id, row.shiftId, signedAmounts([row], 1))
    for (const row of newRows(after.accountPayments, before.accountPayments))
      bookMoves(row.id, row.shiftId, takenAmounts(inputs, row))
    for (const row of newRows(after.valueReceipts, before.valueReceipts)) {
      if (row.type === 'DEPOSIT') bookMoves(row.id, row.shiftId, takenAmounts(inputs, row))
      if (row.type === 'DEPOSIT_REFUND' || row.type === 'SETTLEMENT_REFUND')
        bookMoves(row.id, row.shiftId, signedAmounts(row.payments, -1))
    }
    for (const { id, shiftId, type, amount } of newRows(after.cashMovements, before.cashMovements)) {
      bookMoves(id, shiftId, [{ methodId: CASH, amount: type === 'in' ? amount : -amount }])
    }
  }

  /** The amount that a shift should have of a payment method. */
  const expectedAmount = (shiftId: string, methodId: string): number =>
    sum([...moves.values()].flat(), (move) =>
      move.shiftId === shiftId && move.methodId === methodId ? move.amount : 0,
    )
  return { recordCommand, expectedAmount }
}
