import { rowById } from '../../shared/core/row-index.ts'
import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { PaymentInput } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { namedShop, ticketStore } from '../../shared/state/shops.ts'
import { refuse } from '../call.ts'
import type { Shop } from '../shop.ts'
import { createAttempts, isPaidBy, type KeptAttempt } from './attempts.ts'
import { createLeftMoney } from './left-money.ts'
import { isOwnShare, tableNow } from './table-charges.ts'

/** Receipts that name a provider's payment: each pays one of them, and nobody's word but the provider's makes it. */

/** An order takes its deposit along, which is a receipt of its own. */
const receiptsIn = ({ data }: Pick<ClientCommand, 'data'>): PlainObject[] =>
  isPlainObject(data.deposit) ? [data, data.deposit] : [data]

function paidWith(command: ClientCommand): PaymentInput[] {
  const rows = receiptsIn(command).flatMap((made) => [made, ...(Array.isArray(made.payments) ? made.payments : [])])
  return rows.filter((row) => isPlainObject(row) && row.attemptId != null)
}

export function createPaidByProvider(shop: Shop) {
  const journal = createAttempts(shop)

  /** A table pays with what came for it, in whichever sale or share; an order had no table before it was put aside. */
  function isForIt({ saleId, ticketId }: KeptAttempt, { data, type }: ClientCommand): boolean {
    if (receiptsIn({ data }).some((made) => made.id === saleId)) return true
    if (!ticketId) return !saleId || type === 'ticket.pay'
    return tableNow(shop.state, ticketId) === tableNow(shop.state, String(data.ticketId))
  }

  const paysFor = (attempt: KeptAttempt, command: ClientCommand): boolean =>
    attempt.kind === 'payment' &&
    !journal.returned(attempt.id) &&
    ticketStore(attempt) === namedShop(command.data) &&
    isForIt(attempt, command)

  /** Only the money of a sale goes back with its refund. */
  function isBackOf({ kind, refundOf = '', saleId }: KeptAttempt, { id, saleId: soldAs }: PlainObject): boolean {
    return (
      kind === 'refund' &&
      (!saleId || saleId === id || saleId === soldAs) &&
      isPaidBy(rowById(shop.state.sales, soldAs), refundOf)
    )
  }

  function assertPays(command: ClientCommand, row: PaymentInput): void {
    const mismatch = () => refuse(409, 'PAYMENT_ATTEMPT_MISMATCH', 'This payment does not match the sale')
    const known = journal.get(String(row.attemptId)) ?? mismatch()
    const attempt = journal.ask(known)
    if (attempt.state !== 'succeeded') refuse(409, 'PAYMENT_NOT_CONFIRMED', 'The provider has not confirmed it yet')
    const used = journal.allocatedTo(attempt)
    if (used && !isOwnShare(shop.state, used, command)) {
      refuse(409, 'PAYMENT_ALREADY_ALLOCATED', `This payment is already used by ${used}`)
    }
    const isIts =
      attempt.amount === row.amount &&
      attempt.methodId === row.methodId &&
      (command.type === 'sale.refund' ? isBackOf(attempt, command.data) : paysFor(attempt, command))
    if (!isIts || journal.notedIn(attempt)) mismatch()
  }

  function assertConfirmed(command: ClientCommand): void {
    const rows = paidWith(command)
    const ids = rows.map(({ attemptId }) => attemptId)
    if (new Set(ids).size < ids.length) refuse(409, 'PAYMENT_ALREADY_ALLOCATED', 'A payment is named twice')
    for (const row of rows) assertPays(command, row)
  }

  /** The money was taken, and its sale isn't there: somebody has to know. */
  function refused(command: ClientCommand): void {
    for (const { attemptId } of paidWith(command)) {
      const attempt = journal.get(String(attemptId))
      if (!attempt || !journal.isUnclaimed(attempt)) continue
      const code = attempt.kind === 'refund' ? 'REFUND_WITHOUT_RECEIPT' : 'COMMAND_REFUSED_AFTER_PAYMENT'
      createLeftMoney(shop).raise(code, attempt)
    }
  }

  return { assertConfirmed, refused }
}
