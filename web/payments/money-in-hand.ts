import { rowById } from '../../shared/core/row-index.ts'
import type { BasketLine, PaymentInput } from '../../shared/sale/rows.ts'
import { providerPayments } from '../../shared/wire/money-facts.ts'
import { payoutsFor } from '../../shared/wire/own-words.ts'
import { tipDetails } from '../checkout/pay-amounts.ts'
import { isSameOrder, type PayRow, type PaySession, type SavedSheet, savedSheet } from '../checkout/pay-session.ts'
import { currentOrderId } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { isSettled, type RejectedRow } from '../device/envelope.ts'
import { moneyTaken, resolveMoney } from '../device/refused/refused-money.ts'
import type { AttemptStore, StoredAttempt } from '../device/store/attempt-store.ts'
import { createTableBooking, type LeavingDeps } from './leave-order.ts'
import { createMoneyPlaces, hasCome, type InHand, isPaymentOf, isSeenAttempt, withPayment } from './money-place.ts'

/**
 * Payments at this till that no receipt counts yet, received or pending. Those that a cashier confirmed are known only
 * here until they are booked; the server also knows those of providers.
 */

type MoneyClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'uid' | 'command' | 'currentShift' | 'persist' | 'actor' | 'now' | 'money' | 'toast'
>

export function createMoneyInHand(client: MoneyClient, savedStore: AttemptStore, deps: LeavingDeps) {
  const places = createMoneyPlaces(client, savedStore)
  const { store, allPayments, refusedCommands, refundOf, placeOf, openPayments } = places
  const { takeOverPayments, bookPayments, similarSlipOf } = createTableBooking(client, places, deps)

  /** The sale exists, whether this payment is part of it or not. */
  const isSold = ({ body }: StoredAttempt): boolean => rowById(client.state.sales, body.saleId) !== undefined

  /** Finds payments by their sale or by the dishes, which may have changed since. */
  const paymentsForOrder = (basket: readonly BasketLine[]) =>
    openPayments().filter(({ sheet }) => sheet.saleId === client.page.saleId || isSameOrder(sheet.basket, basket))

  /** Stores a payment that a cashier confirmed. A repeated call updates it. */
  function recordSeen(row: PayRow, session: PaySession): void {
    row.came ??= { id: client.uid(), amount: row.amount, seen: true }
    const { methodId, came } = row
    const { id, amount } = came
    const { activeStore: storeId, pendingTicketName: table } = client.page
    const ticketId = currentOrderId(client.page)
    const shift = client.currentShift()
    const about = { ...(ticketId && { ticketId }), ...(shift && { shiftId: shift.id }) }
    store().put(id, {
      body: { id, methodId, amount, storeId, saleId: session.saleId, ...about },
      attempt: { id, methodId, amount, state: 'succeeded', local: true, seen: true },
      window: deps.windows.own,
      sheet: { ...savedSheet(session, row), table, ...tipDetails(session, row) },
    })
  }

  /** Stores what was added to a payment after its money came, such as a photo. */
  function updateNotes({ id, came, notes }: PayRow): void {
    const entry = came && (store().get(came.id) as InHand | undefined)
    if (!entry?.sheet) return
    const rows = entry.sheet.rows.map((row) => (row.id === id ? { ...row, notes } : row))
    store().put(entry.attempt.id, { sheet: { ...entry.sheet, rows } })
  }

  /** Clears a payment that was returned, or confirmed by mistake. */
  function clearPayment(row: PayRow): void {
    const stored = row.came && store().get(row.came.id)
    if (stored && isSeenAttempt(stored)) store().forget(stored.attempt.id)
    else if (stored) store().put(stored.attempt.id, { attempt: { ...stored.attempt, state: 'cancelled' } })
    row.came = null
  }

  /** Updates the rows of a payment page: drops payments that are booked elsewhere, and adds new ones. */
  function currentRows({ saleId, rows }: Pick<SavedSheet, 'saleId' | 'rows'>): PayRow[] {
    const payments = openPayments().filter((entry) => entry.sheet.saleId === saleId)
    const paymentOf = (row: PayRow) => payments.find((entry) => isPaymentOf(entry, row))
    const kept = rows.filter((row) => !row.came || paymentOf(row))
    const missing = payments.flatMap((entry) => {
      const isThere = kept.some((row) => paymentOf(row) === entry)
      return isThere ? [] : entry.sheet.rows.filter((row) => paymentOf(row) === entry)
    })
    // While a provider's answer was missing, the row may have got another method. The provider's payment replaces it.
    const staysInRow = (row: PayRow) => row.came !== null || !missing.some(({ id }) => id === row.id)
    return [...kept.filter(staysInRow), ...missing].map((row) => {
      const entry = paymentOf(row)
      return entry && hasCome(entry) ? withPayment(row, entry) : row
    })
  }

  /** Settles refusals whose payments were returned or are used by another sale. */
  function settleRefusals(): void {
    const entries = allPayments()
    const isReturned = ({ id, command: { data } }: RejectedRow) => {
      // Payments that a cashier confirmed may have been returned on their payment page.
      const returned = entries.filter(
        (entry) => isSeenAttempt(entry) && entry.body.saleId === data.id && placeOf(entry) === 'back',
      )
      const isAllReturned = returned.length > 0 && returned.length === (data.payments as unknown[] | undefined)?.length
      return isAllReturned || payoutsFor(client.state, id).length > 0
    }
    const isListed = ({ attemptId }: PaymentInput) =>
      entries.some(({ attempt }) => attempt.id === attemptId && attempt.state !== 'cancelled')
    const isSpentElsewhere = (row: RejectedRow) => {
      const elsewhere = providerPayments(row.command)
      return !moneyTaken(row) && elsewhere.length > 0 && !elsewhere.some(isListed)
    }
    const settled = refusedCommands().filter((row) => !isSettled(row) && (isReturned(row) || isSpentElsewhere(row)))
    if (!settled.length) return
    const [actor, at] = [client.actor(), client.now()]
    const settle = (rows: readonly RejectedRow[], row: RejectedRow) =>
      resolveMoney(rows, row.id, isReturned(row) ? 'returned' : 'repaid', actor, at)
    void client.persist((latest) => ({ ...latest, rejected: settled.reduce(settle, latest.rejected ?? []) }))
  }

  /** Forgets payments that a cashier confirmed, once they are booked, refused or returned. */
  function afterSync(): void {
    settleRefusals()
    for (const entry of allPayments()) {
      if (isSeenAttempt(entry) && placeOf(entry) !== 'page') store().forget(entry.attempt.id)
    }
    // Another till may have closed the table.
    void bookPayments()
  }

  return {
    openPayments,
    paymentsForOrder,
    isSold,
    refundOf,
    similarSlipOf,
    recordSeen,
    updateNotes,
    clearPayment,
    currentRows,
    takeOverPayments,
    bookPayments,
    afterSync,
  }
}

export type MoneyInHand = ReturnType<typeof createMoneyInHand>
