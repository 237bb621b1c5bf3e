import { omitEmpty } from '../../shared/core/json.ts'
import { recentRows } from '../../shared/core/long-list.ts'
import { sum } from '../../shared/core/money.ts'
import { firstNaming, rowById, rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import {
  assertStartBody,
  correlate,
  type Evidence,
  isOpen,
  isTerminal,
  nextActions,
  nextState,
} from '../../shared/payments/attempts.ts'
import { moneyIn } from '../../shared/payments/received-money.ts'
import type { AttemptStart } from '../../shared/payments/rows.ts'
import { isPspMethod } from '../../shared/plugins/psp/engine.ts'
import { paymentProvider } from '../../shared/schemas/hooks.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { storeIdOf } from '../../shared/state/shops.ts'
import { paidOrder } from '../../shared/tickets/paid-order.ts'
import { refuse } from '../call.ts'
import type { StoredAttempt } from '../long-lists.ts'
import type { Notice, Provider } from '../provider.ts'
import type { Shop } from '../shop.ts'
import { createPaymentExceptions, isAboutPayment } from './payment-exceptions.ts'
import { assertTableFree, currentTableId, isBillClosed } from './table-charges.ts'

/** Payment attempts at the provider. Only the provider's word counts as payment, and each payment counts once. */

/** A till's request, with its proof of who sent it. */
type SignedStart = ReturnType<typeof assertStartBody> & { staffId?: string; grant?: string }

const MINUTE_MS = 60_000
/** How long a customer may still pay by an old code. */
const MAX_PAYMENT_MS = 3 * 24 * 60 * MINUTE_MS
/** Tills ask every two seconds, or every minute in the background. Saving each time would be too often. */
const HEARD_INTERVAL_MS = MINUTE_MS / 2
const ABANDONED_MS = 2 * MINUTE_MS

export const hasAttempt = (receipt: { payments?: readonly object[] } | undefined, attemptId: string): boolean =>
  receipt?.payments?.some((payment) => 'attemptId' in payment && payment.attemptId === attemptId) ?? false

const refuseUnconnected = (): never =>
  refuse(503, 'PAYMENT_PROVIDER_UNAVAILABLE', 'The payment provider is not connected on this server')
const NO_PROVIDER: Provider = {
  find: () => undefined,
  start: refuseUnconnected,
  cancel: refuseUnconnected,
  codeOf: refuseUnconnected,
}

export function createAttempts(shop: Shop) {
  const provider = shop.services?.provider(shop) ?? NO_PROVIDER
  const findAttempt = (id: string) => rowById(shop.longLists.paymentAttempts, id)
  const saveAttempt = (row: StoredAttempt) => shop.record({ kind: 'row', list: 'payment-attempts', id: row.id, row })
  const exceptions = createPaymentExceptions(shop)

  /**
   * Returns the id of the receipt or share that counts this money. Reads the rows themselves, so that a crash can't
   * make it count twice.
   */
  function findAllocation({ id, saleId = '', ticketId }: Pick<StoredAttempt, 'id' | 'saleId' | 'ticketId'>) {
    const { sales, valueReceipts, accountPayments, ticketPayments } = shop.state
    const otherReceipts = [valueReceipts, accountPayments].map((rows) =>
      rowById<{ id: string; payments?: readonly object[] }>(rows, saleId),
    )
    // Most were used in the last days, and each search among older receipts is a query.
    const sale = firstNaming(recentRows(sales), moneyIn, id) ?? firstNaming(sales, moneyIn, id)
    const receipt = sale ?? otherReceipts.find((row) => hasAttempt(row, id))
    if (receipt) return receipt.id
    // A share has the id of its attempt, even if the money came before its order had an id.
    const share = rowById(ticketPayments, id)
    if (share) return share.id
    // The table may have been merged into another since.
    const tables = new Set(ticketId ? [ticketId, currentTableId(shop.state, ticketId)] : [])
    const shares = [...tables].flatMap((table) => rowsWith(ticketPayments, 'ticketId', table))
    return shares.find((row) => 'attemptId' in row && row.attemptId === id)?.id
  }

  /**
   * The exception that closed this payment without a receipt. One resolved as "Recorded on a sale" doesn't count, since
   * that may still happen.
   */
  const findResolution = ({ id }: StoredAttempt) =>
    exceptions
      .findByPayment(id)
      .find(({ code, resolved }) => isAboutPayment(code) && resolved && resolved.resolution !== 'allocated')?.id

  /** The id of the last refund, if the whole payment was refunded. */
  const findFullRefund = ({ id, amount }: StoredAttempt) =>
    refundedAmount(id) === amount ? refundsOf(id).at(-1)?.id : undefined

  /** Adds what the money was used for, so that tills don't use it again. */
  function withOutcome(attempt: StoredAttempt): StoredAttempt {
    const outcomeId = findAllocation(attempt) ?? findResolution(attempt) ?? findFullRefund(attempt)
    const openException = exceptions.findByPayment(attempt.id).findLast(({ resolved }) => !resolved)
    return {
      ...attempt,
      ...(outcomeId && { allocatedTo: outcomeId }),
      ...(openException && { exception: openException.code }),
    }
  }

  /** The reason if no sale is expected for this money, else false. */
  function unclaimedReason(attempt: StoredAttempt): string | false {
    if (attempt.kind !== 'payment' || findAllocation(attempt)) return false
    if (isBillClosed(shop.state, attempt)) return 'SETTLED_OTHERWISE'
    // After the shift, the cashier no longer completes the sale.
    return findById(shop.state.shifts, attempt.shiftId)?.status === 'closed' && 'WITHOUT_SALE'
  }

  /**
   * Saves what a provider or a till reports of an attempt. Lists its money to be settled if no sale is expected for it.
   */
  function applyEvidence(attempt: StoredAttempt, evidence: Evidence): StoredAttempt {
    const { state, outcome, exception, code } = nextState(attempt.state, evidence)
    const [providerRef, ...otherReferences] = provider.find(attempt.id)?.taken ?? []
    for (const reference of otherReferences)
      exceptions.add('ORPHAN_EVENT', attempt, { reference, amount: attempt.amount })
    if (outcome === 'ignored') return attempt
    const next: StoredAttempt = {
      ...attempt,
      state,
      ...omitEmpty({ code, providerRef, endedAt: isTerminal(state) && shop.now() }),
    }
    saveAttempt(next)
    const reason = exception ?? (state === 'succeeded' && unclaimedReason(next))
    if (reason) exceptions.add(reason, next)
    return next
  }

  const askProvider = (attempt: StoredAttempt): StoredAttempt =>
    applyEvidence(attempt, { source: 'provider', status: provider.find(attempt.id)?.state ?? 'not_found' })

  // ---------- requests of tills ----------

  function requireIntegratedMethod(methodId: unknown): PaymentMethod {
    if (provider === NO_PROVIDER) refuseUnconnected()
    const method = findById(shop.state.paymentMethods, methodId)
    if (!method || paymentProvider(method) === 'manual') {
      return refuse(409, 'PAYMENT_ATTEMPT_UNEXPECTED', 'This method is not integrated with a provider')
    }
    return method
  }

  /** Attempts that may still be paid, or whose money was received in the last days. */
  const recentAttempts = (): StoredAttempt[] =>
    recentRows(shop.longLists.paymentAttempts).filter(({ startedAt }) => shop.now() - startedAt <= MAX_PAYMENT_MS)

  /**
   * Asks the provider, and cancels an attempt that no till has asked about lately, so that others can go on. Returns
   * true if the attempt has ended.
   */
  function endIfAbandoned(attempt: StoredAttempt): boolean {
    const { id, state, startedAt, heardAt = startedAt } = askProvider(attempt)
    return !isOpen(state) || (shop.now() - heardAt > ABANDONED_MS && !isOpen(tryCancel(id).state))
  }

  /** The money has come, and nothing uses it yet. */
  function isUnclaimed({ id }: Pick<StoredAttempt, 'id'>): boolean {
    const attempt = findAttempt(id)
    return attempt?.state === 'succeeded' && !findAllocation(attempt) && !findResolution(attempt) && !refundedAmount(id)
  }

  /** Asks the provider. Returns true if the attempt is still open, or if its money has come and is unused. */
  const checkCharged = (attempt: StoredAttempt): boolean => !endIfAbandoned(attempt) || isUnclaimed(attempt)

  /** The table was paid or closed without this money. */
  const isTableClosed = (attempt: StoredAttempt) => isBillClosed(shop.state, attempt) && !findAllocation(attempt)

  const subjectId = ({ saleId, ticketId }: Pick<AttemptStart, 'saleId' | 'ticketId'>) => saleId ?? ticketId

  /**
   * Refuses if another payment for this sale or table is open, or has come and is unused. Cancels those that the
   * cashier knows.
   */
  function assertNonePending({ knows, ...body }: AttemptStart): void {
    const ofSameSale = body.saleId ? rowsWith(shop.longLists.paymentAttempts, 'saleId', body.saleId) : []
    if (ofSameSale.some((row) => isOpen(row.state) && isOpen(askProvider(row).state))) {
      refuse(409, 'PAYMENT_ATTEMPT_PENDING', 'A previous payment is still waiting for the provider')
    }
    /**
     * Cancels an open attempt that the cashier knows, since they start another. Returns false if it may still charge
     * the table: the till doesn't know the attempt, or its money has just come and the till must learn that first.
     */
    const cancelKnownAttempt = (row: StoredAttempt) => {
      if (!knows?.includes(row.id)) return false
      return isOpen(row.state) ? !checkCharged(tryCancel(row.id)) : true
    }
    const otherAttempts = recentAttempts().filter((row) => !cancelKnownAttempt(row))
    assertTableFree(shop, body, otherAttempts, checkCharged)
  }

  const refundsOf = (id: string) => rowsWith(shop.longLists.paymentAttempts, 'refundOf', id)

  /** The sum that the provider has already refunded of a payment. */
  const refundedAmount = (id: string): number =>
    sum(refundsOf(id), ({ state, amount }) => (state === 'succeeded' ? amount : 0))

  const requireConfirmedPayment = (id: string): StoredAttempt => {
    const paid = findAttempt(id)
    const isPaid = paid?.kind === 'payment' && paid.state === 'succeeded'
    return isPaid ? paid : refuse(409, 'PAYMENT_NOT_CONFIRMED', 'That payment is not confirmed')
  }

  /** A refund is limited to the rest of its payment, and needs the same method and shop. */
  function assertRefundable({ refundOf = '', amount, methodId, storeId, ...subject }: AttemptStart): void {
    const paid = requireConfirmedPayment(refundOf)
    if (paid.methodId !== methodId || storeIdOf(paid) !== storeIdOf({ storeId })) {
      refuse(409, 'PAYMENT_ATTEMPT_MISMATCH', 'That payment was taken by another shop, or another way')
    }
    // Used money is refunded by its receipt only. The till may not know yet that it is used.
    const used = subjectId(subject) ? undefined : findAllocation(paid)
    if (used) refuse(409, 'PAYMENT_ALREADY_ALLOCATED', `This payment is already used by ${used}`)
    if (amount > paid.amount - refundedAmount(refundOf)) {
      refuse(409, 'REFUND_EXCEEDS_PAYMENT', 'The refund exceeds what is left of the payment')
    }
  }

  /** Idempotent: the same id never charges twice. */
  function start(request: unknown, validMinutes = 0): StoredAttempt {
    const { staffId: _staff, grant: _grant, ...body } = assertStartBody(request) as SignedStart
    const existing = findAttempt(body.id)
    if (existing) {
      const isSame = existing.amount === body.amount && existing.methodId === body.methodId
      if (!isSame || subjectId(existing) !== subjectId(body)) {
        refuse(409, 'PAYMENT_ATTEMPT_CONFLICT', 'This payment reference was already used for another amount')
      }
      return withOutcome(existing)
    }
    const method = requireIntegratedMethod(body.methodId)
    if (body.kind === 'refund') assertRefundable(body)
    else assertNonePending(body)
    const { currency = 'IDR' } = shop.state.settings
    const { knows: _read, ...subject } = body
    const attempt: StoredAttempt = {
      ...subject,
      state: 'created',
      currency,
      provider: paymentProvider(method),
      startedAt: shop.now(),
      ...paidOrder(shop.state, body.ticketId, new Date(shop.now()).toISOString()),
    }
    // Saved before the provider is called, so that no request is forgotten.
    saveAttempt(attempt)
    const kind = body.kind === 'refund' ? 'refund' : isPspMethod(method) ? 'qris' : 'terminal'
    const expiry = validMinutes && { expiresAt: shop.now() + validMinutes * MINUTE_MS }
    provider.start({ id: body.id, kind, amount: body.amount, ...expiry })
    return withOutcome(askProvider(attempt))
  }

  /** True for an unused payment that was refunded completely, and for its refund. */
  function isFullyRefunded({ id, refundOf = id }: StoredAttempt): boolean {
    const paid = findAttempt(refundOf)
    return paid !== undefined && !findAllocation(paid) && refundedAmount(paid.id) === paid.amount
  }

  const requireAttempt = (id: string): StoredAttempt =>
    findAttempt(id) ?? refuse(404, 'NOT_FOUND', 'The server has no such payment')

  /** Within `minAgeMs` the provider's notice may still come, so it isn't asked. */
  function poll(id: string, minAgeMs = 0): StoredAttempt {
    const saved = requireAttempt(id)
    const isNoted = isTerminal(saved.state) || shop.now() - (saved.heardAt ?? saved.startedAt) < HEARD_INTERVAL_MS
    const attempt = isNoted ? saved : { ...saved, heardAt: shop.now() }
    if (!isNoted) saveAttempt(attempt)
    return withOutcome(shop.now() - attempt.startedAt >= minAgeMs ? askProvider(attempt) : attempt)
  }

  /** Cancels the attempt, or refuses if the provider has decided it already. */
  function cancel(id: string): StoredAttempt {
    const attempt = askProvider(requireAttempt(id))
    if (isTerminal(attempt.state)) {
      refuse(409, 'PAYMENT_NOT_CANCELLABLE', 'The provider already decided this payment; it cannot be cancelled')
    }
    return withOutcome(nextActions(attempt).cancel ? requestCancel(attempt) : attempt)
  }

  function requestCancel(attempt: StoredAttempt): StoredAttempt {
    const cancelling = applyEvidence(attempt, { source: 'till', status: 'cancel_requested' })
    provider.cancel(attempt.id)
    return cancelling
  }

  /** Cancels the attempt if that is still possible. Returns it with the provider's answer either way. */
  function tryCancel(id: string): StoredAttempt {
    const attempt = requireAttempt(id)
    return askProvider(nextActions(attempt).cancel ? requestCancel(attempt) : attempt)
  }

  /** Applies the provider's notice, which may come late, twice or never. */
  function receiveNotice({ status, ...proof }: Notice): void {
    const attempt = findAttempt(proof.reference)
    if (!attempt) return
    const reference = proof.providerRef
    if (correlate(attempt, proof).length) {
      exceptions.add('PROOF_MISMATCH', attempt, { amount: proof.amount, ...(reference && { reference }) })
    } else applyEvidence(attempt, { source: 'provider', status })
  }

  return {
    provider,
    findAttempt,
    recentAttempts,
    requireAttempt,
    start,
    poll,
    cancel,
    receiveNotice,
    askProvider,
    tryCancel,
    findAllocation,
    isUnclaimed,
    isTableClosed,
    isFullyRefunded,
    findResolution,
    refundedAmount,
  }
}
