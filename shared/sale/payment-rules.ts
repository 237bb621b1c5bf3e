import { percentOf, roundCash, sum } from '../core/money.ts'
import { finiteOr0, roundQuantity } from '../core/validate.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { OrderType } from '../schemas/order-types.ts'
import { type PaymentMethod, REGULATED_SURCHARGE_TYPES } from '../schemas/payment-methods.ts'
import type { TicketPaying } from '../tickets/payments.ts'
import { isStoredValue } from '../value/payments.ts'
import { type CashRounding, cashRoundingFor } from './cash-rounding.ts'
import { NO_TIP_TYPES } from './payment-tips.ts'
import type { PaymentInput } from './rows.ts'
import { surchargeRate } from './settlement.ts'

/** Payment rules that the till needs before the engine settles a sale. Both use the same arithmetic. */

export const QUICK_STEPS: readonly number[] = [5_000, 10_000, 20_000, 50_000, 100_000]
/** Without 20,000: a row has room for three buttons, and people rather hand over the next larger note. */
export const CASH_NOTE_STEPS: readonly number[] = [5_000, 10_000, 50_000, 100_000]
export const SPLIT_MIN = 2
export const SPLIT_MAX = 8
/** Payments without money carry no tip and no proof. */
export const TIPLESS_TYPES = NO_TIP_TYPES
export const PROOF_ROW_PHOTOS = 3
const MAX_PAYER_LENGTH = 40

export interface PaidShare {
  type: string
  amount: number
}

const paidTotal = (rows: readonly PaidShare[]) => sum(rows, ({ amount }) => finiteOr0(amount))

/** Round amounts above `due`, in ascending order. */
export function quickAmounts(due: number, steps: readonly number[] = QUICK_STEPS): number[] {
  if (!(due > 0)) return []
  const amounts = steps.map((step) => Math.ceil(due / step) * step).filter((amount) => amount > due)
  return [...new Set(amounts)].sort((a, b) => a - b)
}

/** Up to three amounts that a customer is likely to hand over in notes. */
export function cashNotes(due: number): number[] {
  const amounts = quickAmounts(due, CASH_NOTE_STEPS)
  return amounts.length > 3 ? [...amounts.slice(0, 1), ...amounts.slice(-2)] : amounts
}

type SurchargedMethod = Parameters<typeof surchargeRate>[0]

/** The surcharge of a method on the amount that it settles. */
export function surchargeFor(method: SurchargedMethod | null | undefined, amount: number): number {
  const rate = method ? surchargeRate(method) : 0
  return rate > 0 && amount > 0 ? percentOf(amount, rate) : 0
}

/** Reverses `surchargeFor`: returns the amount whose sum with its surcharge is `paid`, or just below it. */
export function withoutSurcharge(method: SurchargedMethod | null | undefined, paid: number): number {
  const amount = Math.round((paid * 100) / (100 + (method ? surchargeRate(method) : 0)))
  return amount + surchargeFor(method, amount) > paid ? amount - 1 : amount
}

export type PayTrigger = 'amount' | 'exact' | 'method'

/** True if one tap completes the sale, in shops that have chosen so. */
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
  const roundingAmount = cashRoundingFor(total, rows, rounding)
  // The total, with the cash share rounded.
  const target = total + roundingAmount
  const paid = paidTotal(rows)
  return { rounding: roundingAmount, target, remaining: Math.max(0, target - paid), change: Math.max(0, paid - target) }
}

/** The amount that is left for one row after all others. */
export function rowDueAmount({ total, rows = [], index, rounding }: Payable & { index: number }): number {
  const others = rows.filter((_row, at) => at !== index)
  if (rows[index]?.type !== 'cash' || !rounding) return Math.max(0, total - paidTotal(others))
  const share = total - paidTotal(others.filter((row) => row.type !== 'cash'))
  if (share <= 0) return 0
  const rounded = roundCash(share, rounding.step, rounding.mode) || share
  return Math.max(0, rounded - paidTotal(others.filter((row) => row.type === 'cash')))
}

/** Splits a total into `n` equal whole amounts. The last one includes the remainder. */
export function splitEqual(total: number, n: number): number[] {
  if (!Number.isSafeInteger(total) || total < 0) throw new RangeError('splitEqual: total must be a whole amount')
  if (!Number.isInteger(n) || n < SPLIT_MIN || n > SPLIT_MAX) {
    throw new RangeError(`splitEqual: the count must be from ${SPLIT_MIN} to ${SPLIT_MAX}`)
  }
  const part = Math.floor(total / n)
  return Array.from({ length: n }, (_part, at) => (at < n - 1 ? part : total - (n - 1) * part))
}

type LineId = string | number

/** The quantity of each line that no payer has taken yet. */
export function lineLeft<Id extends LineId>(
  lines: readonly { id: Id; quantity: number }[] = [],
  taken: readonly { lineId: Id; quantity: unknown }[] = [],
): Map<Id, number> {
  const remaining = (id: Id, quantity: number) => {
    const takenQuantity = sum(
      taken.filter((share) => share.lineId === id),
      (share) => Number(share.quantity),
    )
    return Math.max(0, roundQuantity(quantity - takenQuantity))
  }
  return new Map(lines.map(({ id, quantity }) => [id, remaining(id, quantity)]))
}

/** Methods with a surcharge that regulation no longer allows. */
export function regulatedSurcharges(methods: readonly PaymentMethod[] = []): PaymentMethod[] {
  return methods.filter((row) => REGULATED_SURCHARGE_TYPES.includes(row.type) && (row.surchargePercent ?? 0) > 0)
}

/** What is still due or, if nothing is, the change: its amount and the key of its text. */
export function dueLine({ remaining, change }: { remaining: number; change: number }) {
  const owed = remaining > 0
  return { key: owed ? 'checkout.remaining' : 'checkout.change', amount: owed ? remaining : change, owed } as const
}

type TypeRules = Pick<OrderType, 'kind'> & Partial<Pick<OrderType, 'paymentMethodIds' | 'requires'>>

/** Sales of a delivery platform go on its account, since it pays later. */
export function typeAllowsMethod(
  type: TypeRules | null | undefined,
  method: Pick<PaymentMethod, 'id'> & { type: string },
): boolean {
  if (!type) return true
  if (type.kind === 'platform' && method.type !== 'account') return false
  if (isStoredValue(method)) return true
  return !type.paymentMethodIds?.length || type.paymentMethodIds.includes(method.id)
}

/** True if sales of this type need the order number of the delivery platform. */
export function typeNeedsRef(type: TypeRules | null | undefined): boolean {
  return type?.kind === 'platform' || Boolean(type?.requires?.includes('externalRef'))
}

const carriesMoney = (method: { type: string } | null | undefined): boolean =>
  Boolean(method) && !TIPLESS_TYPES.includes(method?.type ?? '')

/** Providers refund only their own payments, and the shop's QRIS code can only receive money. */
export const canPayOut = (method: Pick<PaymentMethod, 'type' | 'provider'>): boolean =>
  method.type !== 'qris' && method.type !== 'account' && paymentProvider(method) === 'manual'

/** True for active methods without an account, and without a provider who must confirm the payment. */
export const isByHand = (method: Pick<PaymentMethod, 'type' | 'active' | 'provider'>): boolean =>
  method.active !== false && method.type !== 'account' && paymentProvider(method) === 'manual'

/** Providers can't take a tip with a payment. */
export const tipEligible = (method: SurchargedMethod | null | undefined): boolean =>
  carriesMoney(method) && paymentProvider(method ?? {}) === 'manual'
export const proofEligible = carriesMoney

/** A row of the payment sheet that becomes a share of an open ticket. */
export interface ShareRow extends PaidShare, Pick<PaymentInput, 'methodId' | 'reference' | 'verified' | 'attemptId'> {
  payer?: string | undefined
  /** The amount that the guest owes. Cash above it is returned as change. */
  due?: number | undefined
}

/**
 * The data of the commands that take these rows as shares of an open ticket, until nothing is due. Only cash may exceed
 * its share: other rows that do are left out.
 */
export function partCommands(
  rows: readonly ShareRow[],
  due: number,
  place: Pick<TicketPaying, 'ticketId' | 'storeId' | 'shiftId'>,
): TicketPaying[] {
  let remaining = Math.max(0, Number(due) || 0)
  const parts: TicketPaying[] = []
  for (const { methodId, type, amount, reference, verified, attemptId, payer, due = amount } of rows) {
    const applied = Math.min(amount, due, remaining)
    if (!(applied > 0) || (type !== 'cash' && amount > applied)) continue
    remaining -= applied
    parts.push({
      ...place,
      methodId,
      amount: applied,
      ...(amount > applied && { tendered: amount }),
      ...(reference && { reference }),
      ...(verified && { verified: true }),
      ...(attemptId && { attemptId }),
      ...(payer && { payer: payer.slice(0, MAX_PAYER_LENGTH) }),
    })
  }
  return parts
}
