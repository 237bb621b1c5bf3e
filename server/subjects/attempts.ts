import { omitEmpty } from '../../shared/core/json.ts'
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
import { moneyIn } from '../../shared/payments/came.ts'
import type { AttemptStart, PaymentAttempt } from '../../shared/payments/rows.ts'
import { isPspMethod } from '../../shared/plugins/psp/engine.ts'
import { paymentProvider } from '../../shared/schemas/hooks.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { ticketStore } from '../../shared/state/shops.ts'
import { type PaidOrder, paidOrder } from '../../shared/tickets/paid-order.ts'
import { refuse } from '../call.ts'
import { keptList } from '../lists.ts'
import type { Notice, Provider } from '../provider.ts'
import type { Shop } from '../shop.ts'
import { createLeftMoney, isOfPayment } from './left-money.ts'
import { assertTableFree, isBillClosed, tableNow } from './table-charges.ts'

/** The journal of what was asked of the provider: money is booked on its word alone, once, and none of it is lost. */

export type KeptAttempt = PaymentAttempt &
  Omit<AttemptStart, 'kind'> &
  PaidOrder & {
    startedAt: number
    endedAt?: number
    /** When a till last asked about this attempt, give or take `HEARD_MS`. */
    heardAt?: number
  }

/** The request of a till, with what proves who made it. */
type Signed = ReturnType<typeof assertStartBody> & { staffId?: string; grant?: string }

const MINUTE_MS = 60_000
/** How long a customer may still pay a code that is over. */
const LATE_MS = 3 * 24 * 60 * MINUTE_MS
/** Tills ask every other second, those behind another window once a minute. Not each time is written down. */
const HEARD_MS = MINUTE_MS / 2
const LEFT_MS = 2 * MINUTE_MS

export const isPaidBy = (receipt: { payments?: readonly object[] } | undefined, attemptId: string): boolean =>
  receipt?.payments?.some((payment) => 'attemptId' in payment && payment.attemptId === attemptId) ?? false

const notConnected = (): never =>
  refuse(503, 'PAYMENT_PROVIDER_UNAVAILABLE', 'The payment provider is not connected on this server')
const NOBODY: Provider = {
  find: () => undefined,
  start: notConnected,
  cancel: notConnected,
  codeOf: notConnected,
}

const attemptsOf = keptList<KeptAttempt>('payment-attempts')

export function createAttempts(shop: Shop) {
  const provider = shop.outside?.provider(shop) ?? NOBODY
  const attempts = attemptsOf(shop)
  const left = createLeftMoney(shop)

  /** What the money pays, read off the receipts themselves: a server that stops in between can't book it twice. */
  function allocatedTo({ id, saleId = '', ticketId }: Pick<KeptAttempt, 'id' | 'saleId' | 'ticketId'>) {
    const { sales, valueReceipts, accountPayments, ticketPayments } = shop.state
    const others = [valueReceipts, accountPayments].map((rows) =>
      rowById<{ id: string; payments?: readonly object[] }>(rows, saleId),
    )
    const receipt = firstNaming(sales, moneyIn, id) ?? others.find((row) => isPaidBy(row, id))
    if (receipt) return receipt.id
    // A share has the id of its money, also where that came before its order had a name.
    const share = rowById(ticketPayments, id)
    if (share) return share.id
    // The guests may have joined another table since.
    const tables = new Set(ticketId ? [ticketId, tableNow(shop.state, ticketId)] : [])
    const shares = [...tables].flatMap((table) => rowsWith(ticketPayments, 'ticketId', table))
    return shares.find((row) => 'attemptId' in row && row.attemptId === id)?.id
  }

  /** The entry in which somebody said that this money pays for nothing any more. "Recorded on a sale" may still be true. */
  const notedIn = ({ id }: KeptAttempt) =>
    left.about(id).find(({ code, resolved }) => isOfPayment(code) && resolved && resolved.resolution !== 'allocated')
      ?.id

  /** The refund that returned the whole payment. */
  const wentBackIn = ({ id, amount }: KeptAttempt) =>
    returned(id) === amount ? attempts.all().findLast(({ refundOf }) => refundOf === id)?.id : undefined

  /** The attempt as tills see it: whose money was dealt with pays nothing more. */
  function seen(attempt: KeptAttempt): KeptAttempt {
    const used = allocatedTo(attempt) ?? notedIn(attempt) ?? wentBackIn(attempt)
    const waiting = left.about(attempt.id).findLast(({ resolved }) => !resolved)
    return { ...attempt, ...(used && { allocatedTo: used }), ...(waiting && { exception: waiting.code }) }
  }

  /** Why nobody will make a sale of money that comes now. */
  function leftAlone(attempt: KeptAttempt): string | false {
    if (attempt.kind !== 'payment' || allocatedTo(attempt)) return false
    if (isBillClosed(shop.state, attempt)) return 'SETTLED_OTHERWISE'
    // The cashier may have gone home.
    return findById(shop.state.shifts, attempt.shiftId)?.status === 'closed' && 'WITHOUT_SALE'
  }

  function take(attempt: KeptAttempt, evidence: Evidence): KeptAttempt {
    const { state, outcome, exception, code } = nextState(attempt.state, evidence)
    const [providerRef, ...others] = provider.find(attempt.id)?.taken ?? []
    for (const reference of others) left.raise('ORPHAN_EVENT', attempt, { reference, amount: attempt.amount })
    if (outcome === 'ignored') return attempt
    const next: KeptAttempt = {
      ...attempt,
      state,
      ...omitEmpty({ code, providerRef, endedAt: isTerminal(state) && shop.now() }),
    }
    attempts.put(next.id, next)
    const reason = exception ?? (state === 'succeeded' && leftAlone(next))
    if (reason) left.raise(reason, next)
    return next
  }

  const ask = (attempt: KeptAttempt): KeptAttempt =>
    take(attempt, { source: 'provider', status: provider.find(attempt.id)?.state ?? 'not_found' })

  // ---------- what tills ask for ----------

  function integrated(methodId: unknown): PaymentMethod {
    if (provider === NOBODY) notConnected()
    const method = findById(shop.state.paymentMethods, methodId)
    if (!method || paymentProvider(method) === 'manual') {
      return refuse(409, 'PAYMENT_ATTEMPT_UNEXPECTED', 'This method is not integrated with a provider')
    }
    return method
  }

  const isRecent = ({ startedAt }: KeptAttempt) => shop.now() - startedAt <= LATE_MS

  /** Whether an attempt has ended. One that no till follows any more is called off, since others have to go on. */
  function isOver(attempt: KeptAttempt): boolean {
    const { id, state, startedAt, heardAt = startedAt } = ask(attempt)
    return !isOpen(state) || (shop.now() - heardAt > LEFT_MS && !isOpen(calledOff(id).state))
  }

  /** Whether an attempt's money is there, and nobody has said yet what it is for. */
  function isUnclaimed({ id }: Pick<KeptAttempt, 'id'>): boolean {
    const attempt = attempts.get(id)
    return attempt?.state === 'succeeded' && !allocatedTo(attempt) && !notedIn(attempt) && !returned(id)
  }

  /** Whether money is being asked for, or is there without a receipt. */
  const isCharged = (attempt: KeptAttempt): boolean => !isOver(attempt) || isUnclaimed(attempt)

  /** Whether the table was paid or closed without this money. */
  const isTableClosed = (attempt: KeptAttempt) => isBillClosed(shop.state, attempt) && !allocatedTo(attempt)

  const subjectOf = ({ saleId, ticketId }: Pick<AttemptStart, 'saleId' | 'ticketId'>) => saleId ?? ticketId

  function assertNonePending({ knows, ...body }: AttemptStart): void {
    const isIts = (row: KeptAttempt) => isOpen(row.state) && row.saleId !== undefined && row.saleId === body.saleId
    if (attempts.all().some((row) => isIts(row) && isOpen(ask(row).state))) {
      refuse(409, 'PAYMENT_ATTEMPT_PENDING', 'A previous payment is still waiting for the provider')
    }
    const isRead = (row: KeptAttempt) => {
      if (!knows?.includes(row.id)) return false
      // The cashier goes on beside this attempt, so it is called off. Money that came with it just now is news.
      return isOpen(row.state) ? !isCharged(calledOff(row.id)) : true
    }
    const others = attempts.all().filter((row) => isRecent(row) && !isRead(row))
    assertTableFree(shop, body, others, isCharged)
  }

  /** What the provider gave back of a payment already. */
  const returned = (id: string): number => {
    const back = attempts.all().filter((row) => row.refundOf === id && row.state === 'succeeded')
    return sum(back, ({ amount }) => amount)
  }

  const paidAs = (id: string): KeptAttempt => {
    const paid = attempts.get(id)
    const isPaid = paid?.kind === 'payment' && paid.state === 'succeeded'
    return isPaid ? paid : refuse(409, 'PAYMENT_NOT_CONFIRMED', 'That payment is not confirmed')
  }

  /** A refund gives back no more than is left of its payment, to the card that it came from and by the shop that took it. */
  function assertReturns({ refundOf = '', amount, methodId, storeId, ...subject }: AttemptStart): void {
    const paid = paidAs(refundOf)
    if (paid.methodId !== methodId || ticketStore(paid) !== ticketStore({ storeId })) {
      refuse(409, 'PAYMENT_ATTEMPT_MISMATCH', 'That payment was taken by another shop, or another way')
    }
    // The till may not have heard yet that this money pays for something: only a refund of that receipt names it.
    const used = subjectOf(subject) ? undefined : allocatedTo(paid)
    if (used) refuse(409, 'PAYMENT_ALREADY_ALLOCATED', `This payment is already used by ${used}`)
    if (amount > paid.amount - returned(refundOf)) {
      refuse(409, 'REFUND_EXCEEDS_PAYMENT', 'The refund exceeds what is left of the payment')
    }
  }

  /** The same id is the same attempt, and never a second debit. */
  function start(asked: unknown, validMinutes = 0): KeptAttempt {
    const { staffId: _staff, grant: _grant, ...body } = assertStartBody(asked) as Signed
    const known = attempts.get(body.id)
    if (known) {
      const isSame = known.amount === body.amount && known.methodId === body.methodId
      if (!isSame || subjectOf(known) !== subjectOf(body)) {
        refuse(409, 'PAYMENT_ATTEMPT_CONFLICT', 'This payment reference was already used for another amount')
      }
      return seen(known)
    }
    const method = integrated(body.methodId)
    if (body.kind === 'refund') assertReturns(body)
    else assertNonePending(body)
    const { currency = 'IDR' } = shop.state.settings
    const { knows: _read, ...subject } = body
    const attempt: KeptAttempt = {
      ...subject,
      state: 'created',
      currency,
      provider: paymentProvider(method),
      startedAt: shop.now(),
      ...paidOrder(shop.state, body.ticketId),
    }
    // Written down first: what the provider was asked for is never forgotten.
    attempts.put(attempt.id, attempt)
    const kind = body.kind === 'refund' ? 'refund' : isPspMethod(method) ? 'qris' : 'terminal'
    const until = validMinutes && { expiresAt: shop.now() + validMinutes * MINUTE_MS }
    provider.start({ id: body.id, kind, amount: body.amount, ...until })
    return seen(ask(attempt))
  }

  /** A payment that no receipt used, and that went back whole: neither of the two is anybody's question. */
  function isUndone({ id, refundOf = id }: KeptAttempt): boolean {
    const paid = attempts.get(refundOf)
    return paid !== undefined && !allocatedTo(paid) && returned(paid.id) === paid.amount
  }

  const found = (id: string): KeptAttempt =>
    attempts.get(id) ?? refuse(404, 'NOT_FOUND', 'The server has no such payment')

  /** While its notice may still come, the provider is left in peace. */
  function consult(id: string, patience = 0): KeptAttempt {
    const known = found(id)
    const isHeard = isTerminal(known.state) || shop.now() - (known.heardAt ?? known.startedAt) < HEARD_MS
    const attempt = isHeard ? known : { ...known, heardAt: shop.now() }
    if (!isHeard) attempts.put(id, attempt)
    return seen(shop.now() - attempt.startedAt >= patience ? ask(attempt) : attempt)
  }

  function cancel(id: string): KeptAttempt {
    const attempt = ask(found(id))
    if (isTerminal(attempt.state)) {
      refuse(409, 'PAYMENT_NOT_CANCELLABLE', 'The provider already decided this payment; it cannot be cancelled')
    }
    return seen(nextActions(attempt).cancel ? askedOff(attempt) : attempt)
  }

  function askedOff(attempt: KeptAttempt): KeptAttempt {
    const asked = take(attempt, { source: 'till', status: 'cancel_requested' })
    provider.cancel(attempt.id)
    return asked
  }

  /** Calls an attempt off, and gives what the provider says to that. */
  function calledOff(id: string): KeptAttempt {
    const attempt = found(id)
    return ask(nextActions(attempt).cancel ? askedOff(attempt) : attempt)
  }

  /** The provider tells of its own accord: late, twice, or never. */
  function hear({ status, ...proof }: Notice): void {
    const attempt = attempts.get(proof.reference)
    if (!attempt) return
    const reference = proof.providerRef
    if (correlate(attempt, proof).length) {
      left.raise('PROOF_MISMATCH', attempt, { amount: proof.amount, ...(reference && { reference }) })
    } else take(attempt, { source: 'provider', status })
  }

  return {
    provider,
    all: attempts.all,
    get: attempts.get,
    find: found,
    start,
    consult,
    cancel,
    hear,
    ask,
    calledOff,
    allocatedTo,
    isRecent,
    isUnclaimed,
    isTableClosed,
    isUndone,
    notedIn,
    returned,
  }
}
