import { omitEmpty } from '../../shared/core/json.ts'
import { sum } from '../../shared/core/money.ts'
import { rowById, rowsWith } from '../../shared/core/row-index.ts'
import { isOpen } from '../../shared/payments/attempts.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { owedTickets } from '../../shared/tickets/paid-order.ts'
import { owedShareId } from '../../shared/tickets/payments.ts'
import type { TicketPart } from '../../shared/tickets/rows.ts'
import type { TableMoney } from '../../shared/wire/table-money.ts'
import { refuse } from '../call.ts'
import type { Shop } from '../shop.ts'
import { createAttempts, type KeptAttempt } from './attempts.ts'
import { createLeftMoney, isOfPayment, takenBy } from './left-money.ts'
import { tableNow } from './table-charges.ts'

/** Money that guests pay or have paid, and that no receipt counts yet: whose table it is for, and what is left to settle. */

/** A till that still is to send its sale does so within minutes. */
const UNUSED_MS = 10 * 60_000
/** Commands that close a table or an order, beside a sale. */
const CLOSING: readonly string[] = ['ticket.delete', 'engagement.cancel']

export function createReconciling(shop: Shop) {
  const journal = createAttempts(shop)
  const left = createLeftMoney(shop)

  /** Lists money that the slips of a closed shift hold beyond its sales: whoever counts them is told why. */
  function shiftClosed(shiftId: unknown): void {
    const isOfShift = (row: { shiftId?: string | null }) => row.shiftId === shiftId
    const asked = journal.all().filter((row) => row.kind === 'payment' && isOfShift(row))
    for (const row of asked.filter((each) => journal.isUnclaimed(journal.ask(each)))) left.raise('WITHOUT_SALE', row)
  }

  /** Calls off payments for an order that was closed, and lists those that had come while their guests are still here. */
  function orderClosed(): void {
    for (const attempt of journal.all()) {
      if (attempt.kind !== 'payment' || !journal.isRecent(attempt) || !journal.isTableClosed(attempt)) continue
      if (isOpen(attempt.state)) journal.calledOff(attempt.id)
      if (journal.isUnclaimed(attempt)) left.raise('SETTLED_OTHERWISE', attempt)
    }
  }

  /** Lists what guests have paid too much between them: each share is its guest's until somebody hands it out. */
  function sharesOwed({ id, data }: ClientCommand): void {
    const sale = rowById(shop.state.sales, data.id ?? id)
    if (sale?.type !== 'SALE') return
    const { storeId, shiftId, number, payments, sharesOwed = [] } = sale
    for (const { shareId, ...owed } of sharesOwed) {
      const share = rowById(shop.state.ticketPayments, shareId) as TicketPart
      // The till that closed the table hadn't heard of this share: the guest may have shown the same slip there.
      const again = payments.find(
        (row) => !row.ticketPaymentId && row.type !== 'cash' && row.methodId === owed.methodId,
      )
      const like = again && omitEmpty({ here: share.reference, there: again.reference, number })
      left.raise('SETTLED_OTHERWISE', { id: owedShareId(shareId), storeId, shiftId, ...owed, like })
    }
  }

  /** What guests are still owed of a share: some may have gone back out of a drawer. */
  const leftOf = ({ attemptId = '', attempt }: PaymentException): number =>
    (attempt?.amount ?? 0) - sum(rowsWith(shop.state.cashMovements, 'moneyId', attemptId), ({ amount }) => amount)

  /** Refuses money that another till has handed out already. */
  function assertOwed({ type, data }: ClientCommand): void {
    const [entry] = type === 'cash.move' ? left.about(String(data.moneyId)) : []
    if (entry && (entry.resolved || leftOf(entry) < Number(data.amount))) {
      refuse(409, 'PAYMENT_ALREADY_REFUNDED', 'This money went back already')
    }
  }

  function accepted(command: ClientCommand): void {
    const { type, data } = command
    if (type === 'sale.complete') sharesOwed(command)
    if (type === 'shift.close') shiftClosed(data.id)
    const isPaid = type === 'sale.complete' && Boolean(data.ticketId || data.engagementId)
    if (isPaid || CLOSING.includes(type)) orderClosed()
  }

  // ---------- tables that are being paid ----------

  /** The tables where a ticket's guests owe by now: they may have joined another one, or pay apart. */
  const tablesOf = (ticketId: string, apart?: readonly string[]) => [
    ...new Set([tableNow(shop.state, ticketId), ...owedTickets(shop.state, ticketId, apart).map(({ id }) => id)]),
  ]

  function atProvider(): KeptAttempt[] {
    const isAsked = (attempt: KeptAttempt) =>
      attempt.kind === 'payment' && journal.isRecent(attempt) && !journal.isTableClosed(attempt)
    return journal.all().filter((attempt) => {
      if (!attempt.ticketId || !isAsked(attempt)) return false
      return isOpen(journal.ask(attempt).state) || journal.isUnclaimed(attempt)
    })
  }

  function atTables(): TableMoney[] {
    return atProvider().map((attempt) => {
      const { id, methodId, amount, storeId, ticketId = '', apart, providerRef: reference } = attempt
      return {
        id,
        methodId,
        amount,
        hasCome: journal.isUnclaimed(attempt),
        tables: tablesOf(ticketId, apart),
        ...omitEmpty({ reference, storeId, by: takenBy(shop, attempt) }),
      }
    })
  }

  // ---------- what is left ----------

  function raiseUnused(attempt: KeptAttempt): void {
    const { state, kind, endedAt = 0 } = journal.ask(attempt)
    const isUnused = state === 'succeeded' && !journal.allocatedTo(attempt) && !journal.isUndone(attempt)
    if (!isUnused || shop.now() - endedAt <= UNUSED_MS) return
    // The guests may still sit there, and their till goes on with this money.
    const isAtTable = attempt.ticketId !== undefined && !journal.isTableClosed(attempt)
    const reason = isAtTable ? 'WITHOUT_SALE' : 'SETTLED_OTHERWISE'
    left.raise(kind === 'refund' ? 'REFUND_WITHOUT_RECEIPT' : reason, attempt)
  }

  /** An entry as it stands now: with what is left of it, or what became of all. */
  function nowOf(row: PaymentException): PaymentException | 'allocated' | 'refunded' {
    const attempt = journal.get(row.attemptId ?? '')
    if (!isOfPayment(row.code)) return row
    if (attempt) return journal.allocatedTo(attempt) ? 'allocated' : journal.isUndone(attempt) ? 'refunded' : row
    const amount = leftOf(row)
    const { methodId = '' } = row.attempt ?? {}
    // No provider can return what guests had paid at the counter.
    return amount > 0 ? { ...row, attempt: { methodId, amount }, atCounter: true } : 'refunded'
  }

  function waiting(): PaymentException[] {
    for (const attempt of journal.all()) if (journal.isRecent(attempt)) raiseUnused(attempt)
    return left.open().flatMap((row) => {
      const now = nowOf(row)
      if (typeof now !== 'string') return now
      left.settle(row.id, now)
      return []
    })
  }

  function resolve(id: string, resolution: string, by: string, note: string): void {
    if (!left.open().some((row) => row.id === id)) {
      refuse(404, 'NOT_FOUND', 'This payment is no longer to be reconciled')
    }
    left.settle(id, resolution, by, note)
  }

  return { assertOwed, accepted, atTables, waiting, resolve }
}
