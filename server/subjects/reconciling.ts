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
import type { StoredAttempt } from '../long-lists.ts'
import type { Shop } from '../shop.ts'
import { createAttempts } from './attempts.ts'
import { cashierName, createPaymentExceptions, isAboutPayment } from './payment-exceptions.ts'
import { currentTableId } from './table-charges.ts'

/** Finds money that no receipt counts yet: payments in progress at tables, and money to settle. */

/** Tills send the sale for a payment within minutes. */
const MAX_UNUSED_MS = 10 * 60_000
/** Close a table or an order without a sale. */
const CLOSING_COMMANDS: readonly string[] = ['ticket.delete', 'engagement.cancel']

export function createReconciliation(shop: Shop) {
  const attempts = createAttempts(shop)
  const exceptions = createPaymentExceptions(shop)

  /**
   * Adds payments of a closed shift that no sale uses to the money to settle: they explain why the terminal's slips
   * exceed its sales.
   */
  function reportUnclaimedOfShift(shiftId: unknown): void {
    for (const row of rowsWith(shop.longLists.paymentAttempts, 'shiftId', String(shiftId))) {
      if (row.kind === 'payment' && attempts.isUnclaimed(attempts.askProvider(row))) exceptions.add('WITHOUT_SALE', row)
    }
  }

  /**
   * Cancels payments for orders that were closed without them. Money that has come already is added to the money to
   * settle at once, while the guests are still here.
   */
  function cancelPaymentsOfClosedOrders(): void {
    for (const attempt of attempts.recentAttempts()) {
      if (attempt.kind !== 'payment' || !attempts.isTableClosed(attempt)) continue
      if (isOpen(attempt.state)) attempts.tryCancel(attempt.id)
      if (attempts.isUnclaimed(attempt)) exceptions.add('SETTLED_OTHERWISE', attempt)
    }
  }

  /** Adds shares that exceed the bill to the money to settle, so that their guests get them back. */
  function reportOwedShares({ id, data }: ClientCommand): void {
    const sale = rowById(shop.state.sales, data.id ?? id)
    if (sale?.type !== 'SALE') return
    const { storeId, shiftId, number, payments, sharesOwed = [] } = sale
    for (const { shareId, ...owed } of sharesOwed) {
      const share = rowById(shop.state.ticketPayments, shareId) as TicketPart
      // The till that closed the table didn't know this share, so the guest may have shown the same slip there.
      const samePayment = payments.find(
        (row) => !row.ticketPaymentId && row.type !== 'cash' && row.methodId === owed.methodId,
      )
      const like = samePayment && omitEmpty({ here: share.reference, there: samePayment.reference, number })
      exceptions.add('SETTLED_OTHERWISE', { id: owedShareId(shareId), storeId, shiftId, ...owed, like })
    }
  }

  /** A share minus what was paid out of a drawer. */
  const remainingAmount = ({ attemptId = '', attempt }: PaymentException): number =>
    (attempt?.amount ?? 0) - sum(rowsWith(shop.state.cashMovements, 'moneyId', attemptId), ({ amount }) => amount)

  /** Refuses to pay out money that another till has returned. */
  function assertOwed({ type, data }: ClientCommand): void {
    const [entry] = type === 'cash.move' ? exceptions.findByPayment(String(data.moneyId)) : []
    if (entry && (entry.resolved || remainingAmount(entry) < Number(data.amount))) {
      refuse(409, 'PAYMENT_ALREADY_REFUNDED', 'This money went back already')
    }
  }

  function reconcileAfter(command: ClientCommand): void {
    const { type, data } = command
    if (type === 'sale.complete') reportOwedShares(command)
    if (type === 'shift.close') reportUnclaimedOfShift(data.id)
    const isPaid = type === 'sale.complete' && Boolean(data.ticketId || data.engagementId)
    if (isPaid || CLOSING_COMMANDS.includes(type)) cancelPaymentsOfClosedOrders()
  }

  // ---------- payments in progress ----------

  /** The tables that now have a ticket's dishes, after merges and splits. */
  const currentTables = (ticketId: string, apart?: readonly string[]) => [
    ...new Set([currentTableId(shop.state, ticketId), ...owedTickets(shop.state, ticketId, apart).map(({ id }) => id)]),
  ]

  function attemptsAtTables(): StoredAttempt[] {
    return attempts.recentAttempts().filter((attempt) => {
      if (!attempt.ticketId || attempt.kind !== 'payment' || attempts.isTableClosed(attempt)) return false
      return isOpen(attempts.askProvider(attempt).state) || attempts.isUnclaimed(attempt)
    })
  }

  function tablePayments(): TableMoney[] {
    return attemptsAtTables().map((attempt) => {
      const { id, methodId, amount, storeId, ticketId = '', apart, providerRef: reference } = attempt
      return {
        id,
        methodId,
        amount,
        hasCome: attempts.isUnclaimed(attempt),
        tables: currentTables(ticketId, apart),
        ...omitEmpty({ reference, storeId, by: cashierName(shop, attempt) }),
      }
    })
  }

  // ---------- money to settle ----------

  /** Lists a payment as money to settle if no receipt has used it after `MAX_UNUSED_MS`. */
  function reportUnused(attempt: StoredAttempt): void {
    const { state, kind, endedAt = 0 } = attempts.askProvider(attempt)
    const isUnused = state === 'succeeded' && !attempts.findAllocation(attempt) && !attempts.isFullyRefunded(attempt)
    if (!isUnused || shop.now() - endedAt <= MAX_UNUSED_MS) return
    // The till may still complete the sale with this money.
    const isAtTable = attempt.ticketId !== undefined && !attempts.isTableClosed(attempt)
    const reason = isAtTable ? 'WITHOUT_SALE' : 'SETTLED_OTHERWISE'
    exceptions.add(kind === 'refund' ? 'REFUND_WITHOUT_RECEIPT' : reason, attempt)
  }

  /** The entry with its remaining amount, or how it was settled. */
  function currentEntry(row: PaymentException): PaymentException | 'allocated' | 'refunded' {
    const attempt = attempts.findAttempt(row.attemptId ?? '')
    if (!isAboutPayment(row.code)) return row
    if (attempt)
      return attempts.findAllocation(attempt) ? 'allocated' : attempts.isFullyRefunded(attempt) ? 'refunded' : row
    const amount = remainingAmount(row)
    const { methodId = '' } = row.attempt ?? {}
    // Paid at the counter, so no provider can return it.
    return amount > 0 ? { ...row, attempt: { methodId, amount }, atCounter: true } : 'refunded'
  }

  /** The money to settle. Asks the provider first, adds what is new, and settles what receipts use by now. */
  function openEntries(): PaymentException[] {
    for (const attempt of attempts.recentAttempts()) reportUnused(attempt)
    return exceptions.openEntries().flatMap((row) => {
      const current = currentEntry(row)
      if (typeof current !== 'string') return current
      exceptions.settle(row.id, current)
      return []
    })
  }

  function resolve(id: string, resolution: string, by: string, note: string): void {
    if (!exceptions.openEntries().some((row) => row.id === id)) {
      refuse(404, 'NOT_FOUND', 'This payment is no longer to be reconciled')
    }
    exceptions.settle(id, resolution, by, note)
  }

  return { assertOwed, reconcileAfter, tablePayments, openEntries, resolve }
}
