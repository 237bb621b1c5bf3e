/*
 * Guards commands whose rows name a provider's payment attempt, and lists the money when such a
 * command is refused. Both returned functions gather the rows in the same way, from the command's
 * data, its deposit and their payments. The check then compares each row with the attempt, its
 * allocation and the sale or table, and refuses with 409 at the first failure. The report adds
 * exceptions for attempts that are still unclaimed.
 */
import { rowById } from '../../shared/core/row-index.ts'
import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { PaymentInput } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { storeIdOf } from '../../shared/state/shops.ts'
import { refuse } from '../call.ts'
import type { StoredAttempt } from '../long-lists.ts'
import type { Shop } from '../shop.ts'
import { createAttempts, hasAttempt } from './attempts.ts'
import { createPaymentExceptions } from './payment-exceptions.ts'
import { currentTableId, isSettledShare } from './table-charges.ts'

/** Checks payments by a provider on receipts: the provider must have confirmed each one, and it counts once. */

/** The deposit of an order is a receipt of its own. */
const receiptsOf = ({ data }: Pick<ClientCommand, 'data'>): PlainObject[] =>
  isPlainObject(data.deposit) ? [data, data.deposit] : [data]

/**
 * The receipt itself is included, because a share from `ticket.pay` carries `attemptId` directly
 * in its data, not in a list of payments.
 */
function paymentsWithAttempt(command: ClientCommand): PaymentInput[] {
  const rows = receiptsOf(command).flatMap((receipt) => [
    receipt,
    ...(Array.isArray(receipt.payments) ? receipt.payments : []),
  ])
  return rows.filter((row) => isPlainObject(row) && row.attemptId != null)
}

export function createProviderPayments(shop: Shop) {
  const attempts = createAttempts(shop)

  /** Money for a table may pay any sale or share of it. Money that came before its order was saved names no table. */
  function isForCommand({ saleId, ticketId }: StoredAttempt, { data, type }: ClientCommand): boolean {
    if (receiptsOf({ data }).some((receipt) => receipt.id === saleId)) return true
    // An attempt that names sale s1 but no table can still pay a share, but not a sale with
    // another id.
    if (!ticketId) return !saleId || type === 'ticket.pay'
    return currentTableId(shop.state, ticketId) === currentTableId(shop.state, String(data.ticketId))
  }

  // Any refunded amount, even a part, bars the attempt from paying for something.
  const canPayFor = (attempt: StoredAttempt, command: ClientCommand): boolean =>
    attempt.kind === 'payment' &&
    !attempts.refundedAmount(attempt.id) &&
    storeIdOf(attempt) === storeIdOf(command.data) &&
    isForCommand(attempt, command)

  /** A refund may only return money of its own sale. */
  function isRefundOf(
    { kind, refundOf = '', saleId }: StoredAttempt,
    { id, saleId: originalId }: PlainObject,
  ): boolean {
    return (
      kind === 'refund' &&
      (!saleId || saleId === id || saleId === originalId) &&
      hasAttempt(rowById(shop.state.sales, originalId), refundOf)
    )
  }

  // The order of the checks decides which code the till gets: an unconfirmed attempt is reported
  // as such even if its amount is wrong too. Later lines rely on `refuse` not returning.
  function assertPayment(command: ClientCommand, row: PaymentInput): void {
    const refuseMismatch = () => refuse(409, 'PAYMENT_ATTEMPT_MISMATCH', 'This payment does not match the sale')
    const known = attempts.findAttempt(String(row.attemptId)) ?? refuseMismatch()
    const attempt = attempts.askProvider(known)
    if (attempt.state !== 'succeeded') refuse(409, 'PAYMENT_NOT_CONFIRMED', 'The provider has not confirmed it yet')
    const allocation = attempts.findAllocation(attempt)
    if (allocation && !isSettledShare(shop.state, allocation, command)) {
      refuse(409, 'PAYMENT_ALREADY_ALLOCATED', `This payment is already used by ${allocation}`)
    }
    // Amounts must be equal: an attempt of 25,000 can't cover a row of 24,000, nor the reverse.
    const isMatch =
      attempt.amount === row.amount &&
      attempt.methodId === row.methodId &&
      (command.type === 'sale.refund' ? isRefundOf(attempt, command.data) : canPayFor(attempt, command))
    if (!isMatch || attempts.findResolution(attempt)) refuseMismatch()
  }

  function assertConfirmed(command: ClientCommand): void {
    const rows = paymentsWithAttempt(command)
    const ids = rows.map(({ attemptId }) => attemptId)
    // Checked across rows first, since two rows with one attempt could each pass `assertPayment`
    // while nothing is allocated yet.
    if (new Set(ids).size < ids.length) refuse(409, 'PAYMENT_ALREADY_ALLOCATED', 'A payment is named twice')
    for (const row of rows) assertPayment(command, row)
  }

  /** Lists money that was taken for a refused command. */
  function reportUnclaimed(command: ClientCommand): void {
    for (const { attemptId } of paymentsWithAttempt(command)) {
      const attempt = attempts.findAttempt(String(attemptId))
      // Unknown attempts have no money to list, and claimed ones are accounted for elsewhere.
      if (!attempt || !attempts.isUnclaimed(attempt)) continue
      const code = attempt.kind === 'refund' ? 'REFUND_WITHOUT_RECEIPT' : 'COMMAND_REFUSED_AFTER_PAYMENT'
      createPaymentExceptions(shop).add(code, attempt)
    }
  }

  return { assertConfirmed, reportUnclaimed }
}
