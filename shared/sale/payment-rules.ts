import { percentOf, roundCash, sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { OrderType } from '../schemas/order-types.ts'
import { type PaymentMethod, REGULATED_SURCHARGE_TYPES } from '../schemas/payment-methods.ts'
import type { TicketPaying } from '../tickets/payments.ts'
import { isStoredValue } from '../value/payments.ts'
import { type CashRounding, cashRoundingFor } from './cash-rounding.ts'
import { NO_TIP_TYPES } from './payment-tips.ts'
import type { PaymentInput } from './rows.ts'
import { surchargeRate } from './settlement.ts'

/** What the till works out about a payment before the engine settles it, with the same arithmetic. */

export const QUICK_STEPS: readonly number[] = [5_000, 10_000, 20_000, 50_000, 100_000]
/** People hand over a 20,000 note less often than the next larger one, and a row holds three buttons. */
export const CASH_NOTE_STEPS: readonly number[] = [5_000, 10_000, 50_000, 100_000]
export const SPLIT_MIN = 2
export const SPLIT_MAX = 8
/** What brings no money in hand carries no tip, and has no proof either. */
export const TIPLESS_TYPES = NO_TIP_TYPES
export const PROOF_ROW_PHOTOS = 3
const MAX_PAYER = 40

/** One payment as the rules read it. */
export interface PaidShare {
  type: string
  amount: number
}

const amountOf = (row: { amount: unknown }) => (Number.isFinite(row.amount) ? (row.amount as number) : 0)
const paidBy = (rows: readonly PaidShare[]) => sum(rows, amountOf)

/** Round amounts above what is due, the smallest first. */
export function quickAmounts(due: number, steps: readonly number[] = QUICK_STEPS): number[] {
  if (!(due > 0)) return []
  const amounts = steps.map((step) => Math.ceil(due / step) * step).filter((amount) => amount > due)
  return [...new Set(amounts)].sort((a, b) => a - b)
}

/** The notes a customer is likely to hand over. */
export function cashNotes(due: number): number[] {
  const amounts = quickAmounts(due, CASH_NOTE_STEPS)
  return amounts.length > 3 ? [...amounts.slice(0, 1), ...amounts.slice(-2)] : amounts
}

type Charged = Parameters<typeof surchargeRate>[0]

/** What a method adds to the share of the total that it settles. */
export function surchargeFor(method: Charged | null | undefined, amount: number): number {
  const rate = method ? surchargeRate(method) : 0
  return rate > 0 && amount > 0 ? percentOf(amount, rate) : 0
}

/** What of the total a method settled, where so much came with what it adds. With that, it is never more than came. */
export function withoutSurcharge(method: Charged | null | undefined, paid: number): number {
  const amount = Math.round((paid * 100) / (100 + (method ? surchargeRate(method) : 0)))
  return amount + surchargeFor(method, amount) > paid ? amount - 1 : amount
}

export type PayTrigger = 'amount' | 'exact' | 'method'

/** Whether a single tap takes the money, for tills that ask for speed. */
export function completesOnTap(tap: {
  enabled: boolean
  rows: number
  trigger: PayTrigger
  type: string | undefined
  hasCustomer: boolean
}): boolean {
  if (!tap.enabled || tap.rows !== 1 || tap.type === 'qris') return false
  if (tap.type === 'account' && !tap.hasCustomer) return false
  return tap.trigger === 'method' ? tap.type !== 'cash' : ['amount', 'exact'].includes(tap.trigger)
}

interface Payable {
  total: number
  rows: readonly PaidShare[]
  rounding: CashRounding | null
}

/** @public */
export function paymentTotals({ total, rows = [], rounding }: Payable) {
  const rounded = cashRoundingFor(total, rows, rounding)
  // What is collected for the total, once the cash share is rounded.
  const target = total + rounded
  const paid = paidBy(rows)
  return { rounding: rounded, target, remaining: Math.max(0, target - paid), change: Math.max(0, paid - target) }
}

/** The exact amount of one row, given what the others hold. */
export function rowDueAmount({ total, rows = [], index, rounding }: Payable & { index: number }): number {
  const others = rows.filter((_row, at) => at !== index)
  if (rows[index]?.type !== 'cash' || !rounding) return Math.max(0, total - paidBy(others))
  const share = total - paidBy(others.filter((row) => row.type !== 'cash'))
  if (share <= 0) return 0
  const rounded = roundCash(share, rounding.step, rounding.mode) || share
  return Math.max(0, rounded - paidBy(others.filter((row) => row.type === 'cash')))
}

/** Equal whole parts; the last takes what does not divide. */
export function splitEqual(total: number, n: number): number[] {
  if (!Number.isSafeInteger(total) || total < 0) throw new RangeError('splitEqual: total must be a whole amount')
  if (!Number.isInteger(n) || n < SPLIT_MIN || n > SPLIT_MAX) {
    throw new RangeError(`splitEqual: the count must be from ${SPLIT_MIN} to ${SPLIT_MAX}`)
  }
  const part = Math.floor(total / n)
  return Array.from({ length: n }, (_part, at) => (at < n - 1 ? part : total - (n - 1) * part))
}

type LineId = string | number

/** What is left of each line once some payers have taken their share. */
export function lineLeft<Id extends LineId>(
  lines: readonly { id: Id; quantity: number }[] = [],
  taken: readonly { lineId: Id; quantity: unknown }[] = [],
): Map<Id, number> {
  const left = (id: Id, quantity: number) => {
    const gone = sum(
      taken.filter((share) => share.lineId === id),
      (share) => Number(share.quantity),
    )
    return Math.max(0, roundQuantity(quantity - gone))
  }
  return new Map(lines.map(({ id, quantity }) => [id, left(id, quantity)]))
}

/** Methods that still pass a surcharge on where the regulation now bars it. */
export function regulatedSurcharges(methods: readonly PaymentMethod[] = []): PaymentMethod[] {
  return methods.filter((row) => REGULATED_SURCHARGE_TYPES.includes(row.type) && (row.surchargePercent ?? 0) > 0)
}

export function dueLine({ remaining, change }: { remaining: number; change: number }) {
  const owed = remaining > 0
  return { key: owed ? 'checkout.remaining' : 'checkout.change', amount: owed ? remaining : change, owed } as const
}

type TypeRules = Pick<OrderType, 'kind'> & Partial<Pick<OrderType, 'paymentMethodIds' | 'requires'>>

/** A delivery platform pays the shop later, so its sales go on its account. */
export function typeAllowsMethod(
  type: TypeRules | null | undefined,
  method: Pick<PaymentMethod, 'id'> & { type: string },
): boolean {
  if (!type) return true
  if (type.kind === 'platform' && method.type !== 'account') return false
  if (isStoredValue(method)) return true
  return !type.paymentMethodIds?.length || type.paymentMethodIds.includes(method.id)
}

export function typeNeedsRef(type: TypeRules | null | undefined): boolean {
  return type?.kind === 'platform' || Boolean(type?.requires?.includes('externalRef'))
}

const carriesMoney = (method: { type: string } | null | undefined): boolean =>
  Boolean(method) && !TIPLESS_TYPES.includes(method?.type ?? '')

/** A provider gives money back on its own word alone, and the shop's QRIS code only takes it. */
export const paysOut = (method: Pick<PaymentMethod, 'type' | 'provider'>): boolean =>
  method.type !== 'qris' && method.type !== 'account' && paymentProvider(method) === 'manual'

/** Money that somebody takes or gives by hand: no account, and no provider who has to confirm it. */
export const isByHand = (method: Pick<PaymentMethod, 'type' | 'active' | 'provider'>): boolean =>
  method.active !== false && method.type !== 'account' && paymentProvider(method) === 'manual'

/** A provider is asked for the payment alone. */
export const tipEligible = (method: Charged | null | undefined): boolean =>
  carriesMoney(method) && paymentProvider(method ?? {}) === 'manual'
export const proofEligible = carriesMoney

/** A payment of the till's sheet that becomes a share of an open ticket. */
export interface ShareRow extends PaidShare, Pick<PaymentInput, 'methodId' | 'reference' | 'verified' | 'attemptId'> {
  payer?: string | undefined
  /** What its guest owes; whatever is handed over above it comes back as change. */
  due?: number | undefined
}

/** One share of an open ticket for each row, as far as something is due; only cash is handed over above it. */
export function partCommands(
  rows: readonly ShareRow[],
  due: number,
  place: Pick<TicketPaying, 'ticketId' | 'storeId' | 'shiftId'>,
): TicketPaying[] {
  let left = Math.max(0, Number(due) || 0)
  const parts: TicketPaying[] = []
  for (const { methodId, type, amount, reference, verified, attemptId, payer, due = amount } of rows) {
    const applied = Math.min(amount, due, left)
    if (!(applied > 0) || (type !== 'cash' && amount > applied)) continue
    left -= applied
    parts.push({
      ...place,
      methodId,
      amount: applied,
      ...(amount > applied && { tendered: amount }),
      ...(reference && { reference }),
      ...(verified && { verified: true }),
      ...(attemptId && { attemptId }),
      ...(payer && { payer: payer.slice(0, MAX_PAYER) }),
    })
  }
  return parts
}
