import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { assertId, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { AnyAttempt, AttemptStart, AttemptState, PaymentAttempt } from './rows.ts'

/**
 * An attempt is a request to a provider to take or return money. Only the provider's answer ends it: asking to cancel
 * it doesn't cancel it, no answer doesn't mean that it failed, and evidence that money was taken is never dropped.
 */

export const ATTEMPT_KINDS = ['payment', 'refund'] as const
export const TERMINAL_STATES = ['succeeded', 'failed', 'cancelled', 'expired'] as const
export const OPEN_STATES = [
  'created',
  'awaiting_customer',
  'processing',
  'cancel_requested',
  'outcome_unknown',
] as const
export const PROVIDER_STATUSES = [
  'awaiting_customer',
  'processing',
  'succeeded',
  'failed',
  'cancelled',
  'expired',
  'not_found',
] as const
export const PROVIDER_NO_TRANSACTION = 'PROVIDER_NO_TRANSACTION'

export type ProviderStatus = (typeof PROVIDER_STATUSES)[number]

export interface Evidence {
  /** `provider`, or anything else if the status comes from this side. */
  source: string
  status: ProviderStatus | 'cancel_requested' | 'outcome_unknown'
}

interface Transition {
  state: AttemptState
  outcome: 'applied' | 'ignored' | 'exception'
  exception?: string
  code?: string
}

export const isTerminal = (state: unknown): boolean => TERMINAL_STATES.some((terminal) => terminal === state)
export const isOpen = (state: unknown): boolean => OPEN_STATES.some((open) => open === state)

/** True if the money was used for a payment, or returned. */
export const isAllocated = (attempt: AnyAttempt): boolean => 'allocatedTo' in attempt && Boolean(attempt.allocatedTo)

/** Late answers never move an attempt back. */
const STATE_ORDER: Readonly<Record<string, number>> = {
  created: 0,
  awaiting_customer: 1,
  processing: 2,
  cancel_requested: 3,
}
const isForward = (from: string, to: string): boolean =>
  (STATE_ORDER[to] ?? -1) > (STATE_ORDER[from] ?? Number.POSITIVE_INFINITY)

function applyLocalStatus(state: AttemptState, status: Evidence['status']): AttemptState {
  if (isTerminal(state) || state === 'outcome_unknown') return state
  if (status === 'cancel_requested' || status === 'outcome_unknown') return status
  return state !== 'cancel_requested' && isForward(state, status) ? (status as AttemptState) : state
}

function applyProviderStatus(state: AttemptState, status: Evidence['status']): Transition {
  const ignored: Transition = { state, outcome: 'ignored' }
  if (status === 'not_found') {
    const neverArrived = state === 'created' || state === 'outcome_unknown'
    return neverArrived ? { state: 'failed', outcome: 'applied', code: PROVIDER_NO_TRANSACTION } : ignored
  }
  if (status === state) return ignored
  if (isTerminal(status)) {
    const exception =
      (state === 'succeeded' && 'CONFLICTING_EVIDENCE') ||
      (status === 'succeeded' && isTerminal(state) && 'LATE_SUCCESS') ||
      (status === 'succeeded' && state === 'cancel_requested' && 'SUCCEEDED_AFTER_CANCEL_REQUEST')
    if (exception) return { state: 'succeeded', outcome: 'exception', exception }
    return isTerminal(state) ? ignored : { state: status, outcome: 'applied' }
  }
  return isForward(state, status) ? { state: status, outcome: 'applied' } : ignored
}

/**
 * Returns the state of an attempt after a status that the provider or this side reports, and whether that changed it or
 * needs somebody to look at it.
 */
export function nextState(state: AttemptState, { source, status }: Evidence): Transition {
  if (source === 'provider') return applyProviderStatus(state, status)
  const next = applyLocalStatus(state, status)
  return { state: next, outcome: next === state ? 'ignored' : 'applied' }
}

interface ProviderProof {
  reference?: unknown
  provider?: string | null
  amount?: number | null
  currency?: string | null
  merchantId?: string | null
  kind?: string | null
}

/** Lists the fields in which a provider's proof differs from the attempt. Empty if the proof belongs to it. */
export function correlate(attempt: PaymentAttempt, proof: ProviderProof): string[] {
  const differs = (key: 'provider' | 'amount' | 'currency' | 'kind') =>
    proof[key] != null && proof[key] !== attempt[key]
  const merchant = attempt.merchantId || undefined
  return [
    ...(proof.reference === attempt.id ? [] : ['reference']),
    ...(['provider', 'amount', 'currency'] as const).filter(differs),
    ...((proof.merchantId ?? merchant) === merchant ? [] : ['merchant']),
    ...(['kind'] as const).filter(differs),
  ]
}

// ---------- redacting a provider's events ----------

const MAX_DEPTH = 8
const MAX_ITEMS = 50
const MAX_ENTRIES = 80
const MAX_TEXT_LENGTH = 500
const CARD_NUMBER = /\b\d{8,15}(\d{4})\b/g
const SECRET_KEY =
  /(^|[_-])(pin|pan|cvv2?|cvc|track\d?|cardnumber|card_number|expiry|expdate|exp_date|secret|signature|token|password|emv|icc)$/

/** Finds `clientSecret` as well as `client_secret`. */
const isSecret = (key: string): boolean => SECRET_KEY.test(key.replace(/([a-z])([A-Z])/g, '$1_$2').toLowerCase())

/** A copy without card data and secrets, of a bounded size. */
export function redact(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[depth]'
  if (Array.isArray(value)) return value.slice(0, MAX_ITEMS).map((item) => redact(item, depth + 1))
  if (isPlainObject(value)) {
    const entries = Object.entries(value).slice(0, MAX_ENTRIES)
    return Object.fromEntries(
      entries.map(([key, item]) => [key, isSecret(key) ? '[redacted]' : redact(item, depth + 1)]),
    )
  }
  return typeof value === 'string' ? value.replace(CARD_NUMBER, '••••$1').slice(0, MAX_TEXT_LENGTH) : value
}

// ---------- starting an attempt ----------

export const ATTEMPT_ID = /^[A-Za-z0-9._:~-]{8,160}$/
export const ATTEMPT_ID_TEXT = 'must be 8 to 160 characters [A-Za-z0-9._:~-]'

const START_IDS = ['storeId', 'shiftId', 'ticketId', 'saleId', 'terminalId'] as const
export const START_KEYS: readonly string[] = [
  ...['id', 'kind', 'methodId', 'amount', 'storeId', 'shiftId', 'ticketId', 'ticketRevision', 'saleId'],
  ...['refundOf', 'terminalId', 'staffId', 'grant', 'deviceId', 'knows'],
]

const isAttemptId = (value: unknown): boolean => typeof value === 'string' && ATTEMPT_ID.test(value)
const isWholeNumber = (value: unknown, min: number): boolean => Number.isSafeInteger(value) && (value as number) >= min

function assertSubject(body: PlainObject, kind: string): void {
  const { refundOf, ticketId, saleId } = body
  if (kind === 'refund') {
    if (isAttemptId(refundOf)) return
    fail('INVALID_ID', 'a refund attempt names the payment attempt it returns (refundOf)')
  }
  if (refundOf != null) fail('UNKNOWN_FIELD', 'refundOf belongs to a refund attempt')
  if (ticketId == null && saleId == null) {
    fail(
      'PAYMENT_SUBJECT_REQUIRED',
      'a payment attempt names its ticket (ticketId + ticketRevision) or the sale it completes (saleId)',
    )
  }
}

export function assertStartBody(body: unknown): AttemptStart & { kind: PaymentAttempt['kind'] } {
  if (!isPlainObject(body)) return fail('INVALID_BODY', 'expected an object')
  const unknownKey = Object.keys(body).find((key) => !START_KEYS.includes(key))
  if (unknownKey !== undefined) fail('UNKNOWN_FIELD', `${unknownKey} is not a field of a payment attempt`)
  if (!isAttemptId(body.id)) fail('INVALID_ID', `id ${ATTEMPT_ID_TEXT}`)
  const kind = ATTEMPT_KINDS.find((allowed) => allowed === (body.kind ?? 'payment'))
  if (!kind) return fail('INVALID_ENUM', 'kind must be payment or refund')
  if (!isWholeNumber(body.amount, 1)) fail('INVALID_MONEY', 'amount must be a positive whole amount')
  assertId(body.methodId, 'methodId')
  for (const key of START_IDS) if (body[key] != null) assertId(body[key], key)
  if (body.deviceId != null) assertId(body.deviceId, 'deviceId', { command: true })
  if (body.ticketRevision != null && !isWholeNumber(body.ticketRevision, 0)) {
    fail('INVALID_INTEGER', 'ticketRevision must be a whole number')
  }
  if (body.knows != null && !(Array.isArray(body.knows) && body.knows.every(isAttemptId))) {
    fail('INVALID_ID', `each of knows ${ATTEMPT_ID_TEXT}`)
  }
  assertSubject(body, kind)
  return { ...(body as unknown as AttemptStart), kind }
}

// ---------- next actions and confirmation ----------

/** Lists the amounts of a provider's settlement that are invalid or don't add up. @public */
export function settlementCheck(
  { amount }: Pick<PaymentAttempt, 'amount'>,
  settled: { gross?: unknown; fee?: unknown; net?: unknown },
): string[] {
  const invalid = (['gross', 'fee', 'net'] as const).filter((key) => !isWholeNumber(settled[key], 0))
  if (invalid.length) return invalid
  const { gross, fee, net } = settled as Record<'gross' | 'fee' | 'net', number>
  return [...(gross === amount ? [] : ['gross']), ...(net === gross - fee ? [] : ['net'])]
}

/** Tells what can be done with an attempt now. */
export function nextActions({ state, exception, allocatedTo }: Partial<PaymentAttempt>) {
  return {
    consult: !isTerminal(state) || Boolean(exception),
    cancel: state === 'created' || state === 'awaiting_customer' || state === 'processing',
    /** Starts a new attempt: only possible if this one certainly took no money. */
    retry: isTerminal(state) && state !== 'succeeded',
    use: state === 'succeeded' && !allocatedTo,
  }
}

type Confirmation = 'provider' | 'manual' | 'declared'
type ConfirmedPayment = Partial<Pick<PaymentRow, 'attemptId' | 'verified' | 'amount'>>

/** By whom the payment was confirmed: the provider, a cashier (`manual`), or nobody (`declared`). */
export const confirmationOf = ({ attemptId, verified }: ConfirmedPayment): Confirmation =>
  attemptId ? 'provider' : verified ? 'manual' : 'declared'

/** @public */
export function confirmationTotals(rows: readonly ConfirmedPayment[] = []): Record<Confirmation, number> {
  const total = (kind: Confirmation) =>
    sum(rows, (row) => (confirmationOf(row) === kind && Number.isFinite(row.amount) ? row.amount : 0))
  return { provider: total('provider'), manual: total('manual'), declared: total('declared') }
}
