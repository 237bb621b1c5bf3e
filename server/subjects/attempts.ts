import { randomUUID } from 'node:crypto'
import { ticketsWith } from '../../shared/catalogue/as-ordered.ts'
import { sum } from '../../shared/core/money.ts'
import { rowById, rowsWith } from '../../shared/core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import {
  assertStartBody,
  correlate,
  type Evidence,
  isOpen,
  isTerminal,
  nextActions,
  nextState,
} from '../../shared/payments/attempts.ts'
import type { AttemptStart, PaymentAttempt, PaymentException, TableMoney } from '../../shared/payments/rows.ts'
import { isPspMethod } from '../../shared/plugins/psp/engine.ts'
import { refundedSoFar } from '../../shared/sale/refund-status.ts'
import type { PaymentInput } from '../../shared/sale/rows.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { paymentProvider } from '../../shared/state/hooks.ts'
import { namedShop, ticketStore } from '../../shared/state/shops.ts'
import { refuse } from '../call.ts'
import { keptList } from '../lists.ts'
import type { Notice, Provider } from '../provider.ts'
import type { Shop } from '../shop.ts'
import { assertTableFree, isClosed, tableOf } from './table-charges.ts'

/** The journal of what was asked of the provider: money is booked on its word alone, once, and none of it is lost. */

export type KeptAttempt = PaymentAttempt &
  Omit<AttemptStart, 'kind'> & {
    startedAt: number
    /** What its guests' table was called. */
    table?: string
    endedAt?: number
    /** When its till asked for it last, give or take `HEARD_MS`. */
    heardAt?: number
  }

export interface Resolution {
  resolution: string
  note: string
  by: string
  at: string
}

type KeptException = PaymentException & { at: string; resolved?: Resolution }

const MINUTE_MS = 60_000
/** A till that still is to send its sale does so within minutes. */
const UNUSED_MS = 10 * MINUTE_MS
/** How long a customer may still pay a code that is over. */
const LATE_MS = 3 * 24 * 60 * MINUTE_MS
/** Tills ask every other second, those behind another window once a minute. Not each time is written down. */
const HEARD_MS = MINUTE_MS / 2
const LEFT_MS = 2 * MINUTE_MS

/** About money beside that of the attempt, which its sale doesn't answer. */
const OTHER_MONEY: readonly string[] = ['ORPHAN_EVENT', 'CONFLICTING_EVIDENCE', 'PROOF_MISMATCH']

const isPaidBy = (receipt: { payments?: readonly object[] } | undefined, attemptId: string): boolean =>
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
const exceptionsOf = keptList<KeptException>('payment-exceptions')

export function createAttempts(shop: Shop) {
  const provider = shop.outside?.provider(shop) ?? NOBODY
  const attempts = attemptsOf(shop)
  const exceptions = exceptionsOf(shop)

  /** Read off the receipts themselves: a server that stops in between can't book the same money twice. */
  function allocatedTo({ id, saleId = '', ticketId }: Pick<KeptAttempt, 'id' | 'saleId' | 'ticketId'>) {
    const { sales, valueReceipts, accountPayments, ticketPayments } = shop.state
    const receipts: ReadonlyArray<{ id: string; payments?: readonly object[] } | undefined> = [
      ...[sales, valueReceipts, accountPayments].map((rows) => rowById<{ id: string }>(rows, saleId)),
      // Money given back may name the sale that it belongs to.
      ...refundedSoFar(shop.state, saleId),
    ]
    const receipt = receipts.find((row) => isPaidBy(row, id))
    if (receipt) return receipt.id
    // Its guests may have joined another table since.
    const tables = new Set(ticketId ? [ticketId, tableOf(shop.state, ticketId)] : [])
    const shares = [...tables].flatMap((table) => rowsWith(ticketPayments, 'ticketId', table))
    return shares.find((row) => 'attemptId' in row && row.attemptId === id)?.id
  }

  const aboutOf = (id: string) => exceptions.all().filter(({ attemptId }) => attemptId === id)

  /** Where somebody noted that the money went back, or is written down elsewhere. */
  const notedIn = ({ id }: KeptAttempt) =>
    aboutOf(id).find(({ code, resolved }) => resolved && !OTHER_MONEY.includes(code))?.id

  /** The attempt as tills see it: whose money was dealt with pays nothing more. */
  function seen(attempt: KeptAttempt): KeptAttempt {
    const used = allocatedTo(attempt) ?? notedIn(attempt)
    const waiting = aboutOf(attempt.id).findLast(({ resolved }) => !resolved)
    return { ...attempt, ...(used && { allocatedTo: used }), ...(waiting && { exception: waiting.code }) }
  }

  function raise(code: string, attempt: KeptAttempt, more?: PaymentException['detail']): void {
    const { table } = attempt
    const detail = table || more ? { ...(table && { code: table }), ...more } : undefined
    const { id, methodId, amount, storeId } = attempt
    const isIt = (row: KeptException) => row.code === code && row.detail?.reference === detail?.reference
    if (aboutOf(id).some(isIt)) return
    const at = new Date(shop.now()).toISOString()
    const about = {
      attemptId: id,
      attempt: { methodId, amount },
      ...(storeId && { storeId }),
      ...(detail && { detail }),
    }
    const row: KeptException = { id: randomUUID(), code, ...about, at }
    exceptions.put(row.id, row)
  }

  function take(attempt: KeptAttempt, evidence: Evidence): KeptAttempt {
    const { state, outcome, exception, code } = nextState(attempt.state, evidence)
    const [providerRef, ...others] = provider.find(attempt.id)?.taken ?? []
    for (const reference of others) raise('ORPHAN_EVENT', attempt, { reference, amount: attempt.amount })
    if (outcome === 'ignored') return attempt
    const next: KeptAttempt = {
      ...attempt,
      state,
      ...(code && { code }),
      ...(providerRef && { providerRef }),
      ...(isTerminal(state) && { endedAt: shop.now() }),
    }
    attempts.put(next.id, next)
    const reason = exception ?? (state === 'succeeded' && isTableClosed(next) && 'SETTLED_OTHERWISE')
    if (reason) raise(reason, next)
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

  /** The provider's word ends it, also where nobody follows it any more: its till is off, and others have to go on. */
  function isOver(attempt: KeptAttempt): boolean {
    const { id, state, startedAt, heardAt = startedAt } = ask(attempt)
    return !isOpen(state) || (shop.now() - heardAt > LEFT_MS && !isOpen(calledOff(id).state))
  }

  /** Asked of the provider, or there without a receipt. */
  const isCharged = (attempt: KeptAttempt): boolean => {
    if (!isOver(attempt)) return true
    const isPaid = attempts.get(attempt.id)?.state === 'succeeded'
    return isPaid && !allocatedTo(attempt) && !notedIn(attempt) && !returned(attempt.id)
  }

  /** Its table was paid, or closed, without this money. */
  const isTableClosed = (attempt: KeptAttempt) => isClosed(shop.state, attempt) && !allocatedTo(attempt)

  const subjectOf = ({ saleId, ticketId }: AttemptStart) => saleId ?? ticketId

  function assertNonePending(body: AttemptStart): void {
    const isIts = (row: KeptAttempt) => isOpen(row.state) && row.saleId !== undefined && row.saleId === body.saleId
    if (attempts.all().some((row) => isIts(row) && isOpen(ask(row).state))) {
      refuse(409, 'PAYMENT_ATTEMPT_PENDING', 'A previous payment is still waiting for the provider')
    }
    assertTableFree(shop, body, attempts.all().filter(isRecent), isCharged)
  }

  /** What the provider gave back of a payment already. */
  const returned = (id: string): number =>
    sum(
      attempts.all().filter((row) => row.refundOf === id && row.state === 'succeeded'),
      ({ amount }) => amount,
    )

  const paidAs = (id: string): KeptAttempt => {
    const paid = attempts.get(id)
    const isPaid = paid?.kind === 'payment' && paid.state === 'succeeded'
    return isPaid ? paid : refuse(409, 'PAYMENT_NOT_CONFIRMED', 'That payment is not confirmed')
  }

  /** A refund gives back no more than is left of its payment, to the card that it came from and by the shop that took it. */
  function assertReturns({ refundOf = '', amount, methodId, storeId }: AttemptStart): void {
    const paid = paidAs(refundOf)
    if (paid.methodId !== methodId || ticketStore(paid) !== ticketStore({ storeId })) {
      refuse(409, 'PAYMENT_ATTEMPT_MISMATCH', 'That payment was taken by another shop, or another way')
    }
    if (amount > paid.amount - returned(refundOf)) {
      refuse(409, 'REFUND_EXCEEDS_PAYMENT', 'The refund exceeds what is left of the payment')
    }
  }

  /** The same id is the same attempt, and never a second debit. */
  function start(asked: unknown, validMinutes = 0): KeptAttempt {
    const {
      staffId: _staff,
      grant: _grant,
      ...body
    } = assertStartBody(asked) as ReturnType<typeof assertStartBody> & {
      staffId?: string
      grant?: string
    }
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
    const table = findById(shop.state.tickets, body.ticketId)?.name
    const attempt: KeptAttempt = {
      ...body,
      state: 'created',
      currency,
      provider: paymentProvider(method),
      startedAt: shop.now(),
      ...(table && { table }),
    }
    // Written down first: what the provider was asked for is never forgotten.
    attempts.put(attempt.id, attempt)
    const kind = body.kind === 'refund' ? 'refund' : isPspMethod(method) ? 'qris' : 'terminal'
    const until = validMinutes && { expiresAt: shop.now() + validMinutes * MINUTE_MS }
    provider.start({ id: body.id, kind, amount: body.amount, ...until })
    return seen(ask(attempt))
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

  /** The same, with what the provider says to it. */
  function calledOff(id: string): KeptAttempt {
    const attempt = found(id)
    return ask(nextActions(attempt).cancel ? askedOff(attempt) : attempt)
  }

  /** A table was closed: nobody pays it once more at another till. */
  function accepted({ type, data }: ClientCommand): void {
    const closes = type === 'ticket.delete' || (type === 'sale.complete' && data.ticketId)
    if (!closes || provider === NOBODY) return
    for (const attempt of attempts.all()) {
      if (!isRecent(attempt) || attempt.kind !== 'payment' || !isTableClosed(attempt)) continue
      const { state } = isOpen(attempt.state) ? calledOff(attempt.id) : attempt
      // Its guests have paid twice, and somebody hears it while they are still here.
      if (state === 'succeeded' && !aboutOf(attempt.id).length && !returned(attempt.id))
        raise('SETTLED_OTHERWISE', attempt)
    }
  }

  /** What guests are paying now, or have paid, for a table whose till has yet to book it. */
  function atTables(): TableMoney[] {
    return attempts.all().flatMap((attempt) => {
      const { id, kind, storeId, ticketId, shiftId, methodId, amount } = attempt
      if (kind !== 'payment' || !ticketId || !isRecent(attempt) || isClosed(shop.state, attempt)) return []
      if (isTerminal(attempt.state) && attempt.state !== 'succeeded') return []
      if (!isCharged(attempt)) return []
      const by = findById(shop.state.staff, findById(shop.state.shifts, shiftId)?.staffId)?.name
      const hasCome = attempts.get(id)?.state === 'succeeded'
      // Its guests may have joined another table, or pay apart.
      const tables = [tableOf(shop.state, ticketId), ...ticketsWith(shop.state, ticketId).map((ticket) => ticket.id)]
      return {
        tables: [...new Set(tables)],
        attemptId: id,
        methodId,
        amount,
        hasCome,
        ...(storeId && { storeId }),
        ...(by && { by }),
      }
    })
  }

  /** The provider tells of its own accord: late, twice, or never. */
  function hear({ status, ...proof }: Notice): void {
    const attempt = attempts.get(proof.reference)
    if (!attempt) return
    const reference = proof.providerRef
    if (correlate(attempt, proof).length) {
      raise('PROOF_MISMATCH', attempt, { amount: proof.amount, ...(reference && { reference }) })
    } else take(attempt, { source: 'provider', status })
  }

  // ---------- sales that were paid so ----------

  /** An order takes its deposit along, which is a receipt of its own. */
  const receiptsIn = ({ data }: Pick<ClientCommand, 'data'>): PlainObject[] =>
    isPlainObject(data.deposit) ? [data, data.deposit] : [data]

  const paidWith = (command: ClientCommand): PaymentInput[] => {
    const rows = receiptsIn(command).flatMap((made) => [made, ...(Array.isArray(made.payments) ? made.payments : [])])
    return rows.filter((row) => isPlainObject(row) && row.attemptId != null) as unknown as PaymentInput[]
  }

  function paysFor({ id, kind, storeId, saleId, ticketId }: KeptAttempt, { data, type }: ClientCommand): boolean {
    return (
      kind === 'payment' &&
      !returned(id) &&
      ticketStore({ storeId }) === namedShop(data) &&
      // A sale is known by its id, whatever became of its table; a share of that table is paid with the same money.
      // An order that was put aside had no table when its guest was asked.
      ((!ticketId && (!saleId || type === 'ticket.pay')) ||
        receiptsIn({ data }).some((made) => made.id === saleId) ||
        (ticketId !== undefined && tableOf(shop.state, ticketId) === tableOf(shop.state, String(data.ticketId))))
    )
  }

  /** Only the money of a sale goes back with its refund. */
  function isBackOf({ kind, refundOf = '', saleId }: KeptAttempt, { id, saleId: soldAs }: PlainObject): boolean {
    return (
      kind === 'refund' &&
      (!saleId || saleId === id || saleId === soldAs) &&
      isPaidBy(rowById(shop.state.sales, soldAs), refundOf)
    )
  }

  function assertPays({ data, type }: ClientCommand, row: PaymentInput): void {
    const mismatch = () => refuse(409, 'PAYMENT_ATTEMPT_MISMATCH', 'This payment does not match the sale')
    const known = attempts.get(String(row.attemptId)) ?? mismatch()
    const attempt = ask(known)
    if (attempt.state !== 'succeeded') refuse(409, 'PAYMENT_NOT_CONFIRMED', 'The provider has not confirmed it yet')
    const used = allocatedTo(attempt)
    if (used) refuse(409, 'PAYMENT_ALREADY_ALLOCATED', `This payment is already used by ${used}`)
    const isIts =
      attempt.amount === row.amount &&
      attempt.methodId === row.methodId &&
      (type === 'sale.refund' ? isBackOf(attempt, data) : paysFor(attempt, { data, type } as ClientCommand))
    if (!isIts || notedIn(attempt)) mismatch()
  }

  /** Nobody's word but the provider's makes such a payment. */
  function assertConfirmed(command: ClientCommand): void {
    const rows = paidWith(command)
    const ids = rows.map(({ attemptId }) => attemptId)
    if (new Set(ids).size < ids.length) refuse(409, 'PAYMENT_ALREADY_ALLOCATED', 'A payment is named twice')
    for (const row of rows) assertPays(command, row)
  }

  /** The money was taken, and its sale isn't there: somebody has to know. */
  function refused(command: ClientCommand): void {
    for (const { attemptId } of paidWith(command)) {
      const attempt = attempts.get(String(attemptId))
      if (attempt?.state === 'succeeded' && !allocatedTo(attempt)) raise('COMMAND_REFUSED_AFTER_PAYMENT', attempt)
    }
  }

  // ---------- what is left ----------

  function resolve(id: string, { resolution, note, by }: Omit<Resolution, 'at'>): void {
    const row = exceptions.get(id)
    if (!row || row.resolved) refuse(404, 'NOT_FOUND', 'This payment is no longer to be reconciled')
    const at = new Date(shop.now()).toISOString()
    exceptions.put(id, { ...(row as KeptException), resolved: { resolution, note, by, at } })
  }

  /** A payment that no receipt used, and that went back whole: neither of the two is anybody's question. */
  function isUndone({ id, refundOf = id }: KeptAttempt): boolean {
    const paid = attempts.get(refundOf)
    return paid !== undefined && !allocatedTo(paid) && returned(paid.id) === paid.amount
  }

  function waiting(): KeptException[] {
    for (const attempt of attempts.all()) {
      if (!isRecent(attempt)) continue
      const { state, kind, endedAt = 0, id } = ask(attempt)
      const isUnused = state === 'succeeded' && !allocatedTo(attempt) && !isUndone(attempt)
      if (!isUnused || aboutOf(id).length || shop.now() - endedAt <= UNUSED_MS) continue
      raise(kind === 'refund' ? 'REFUND_WITHOUT_RECEIPT' : 'SETTLED_OTHERWISE', attempt)
    }
    const open = exceptions.all().filter(({ resolved }) => !resolved)
    return open.filter(({ id, code, attemptId = '' }) => {
      const attempt = OTHER_MONEY.includes(code) ? undefined : attempts.get(attemptId)
      // It found its receipt after all, or went back.
      const resolution = attempt && ((allocatedTo(attempt) && 'allocated') || (isUndone(attempt) && 'refunded'))
      if (resolution) resolve(id, { resolution, note: '', by: 'server' })
      return !resolution
    })
  }

  return {
    find: found,
    start,
    consult,
    cancel,
    hear,
    assertConfirmed,
    refused,
    accepted,
    atTables,
    resolve,
    waiting,
    integrated,
    provider,
  }
}
