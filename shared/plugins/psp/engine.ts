import { shiftMethodExpected } from '../../cash/expected.ts'
import type { Shift } from '../../cash/rows.ts'
import { fail } from '../../core/errors.ts'
import { sum } from '../../core/money.ts'
import { rowsWith } from '../../core/row-index.ts'
import { isPlainObject } from '../../core/validate.ts'
import { effectivePayments } from '../../receipts/records.ts'
import { FIELD } from '../../schemas/fields.ts'
import type { HookContext } from '../../schemas/hooks.ts'
import type { PaymentMethod } from '../../schemas/payment-methods.ts'
import type { State } from '../../state/model.ts'
import type { PluginEngine } from '../bundle.ts'

export const PSP_PROVIDERS: readonly string[] = Object.freeze(['psp.doku'])
/** Bank Indonesia's ceiling on a single QRIS payment. */
export const QRIS_MAX = 10_000_000

export function isPspProvider(provider: unknown): boolean {
  return typeof provider === 'string' && PSP_PROVIDERS.includes(provider)
}

/** True if a provider confirms the payments, so that cashiers don't. */
export function isPspMethod(method: Pick<PaymentMethod, 'provider'>): boolean {
  return isPspProvider(method.provider)
}

/** The connected account that receives the method's money. Only the server has its secrets. */
export function pspAccountOf(method: Pick<PaymentMethod, 'provider' | 'ext'>): string | null {
  const account = isPspMethod(method) && isPlainObject(method.ext?.psp) ? method.ext.psp.account : null
  return typeof account === 'string' && account ? account : null
}

function assertPspMethod(method: PaymentMethod, { collection }: HookContext): void {
  if (collection !== 'paymentMethods' || !isPspMethod(method)) return
  const { type, provider } = method
  if (type !== 'qris') fail('PSP_TYPE_MISMATCH', `data.type: ${provider} settles QRIS payments only`)
  if (!pspAccountOf(method)) {
    fail('PSP_ACCOUNT_REQUIRED', `data.ext.psp.account: ${provider} needs its connected account`)
  }
}

function assertQrisLimit({ amount }: { amount: number }, { method, path }: HookContext): void {
  if (isPspMethod(method as PaymentMethod) && amount > QRIS_MAX) {
    fail('PSP_AMOUNT_LIMIT', `${path}.amount: one QRIS payment is at most ${QRIS_MAX}`)
  }
}

/**
 * For each method that a provider confirms: the amount that a shift expects, and how much of it was confirmed. @public
 */
export function pspCloseExpectation(state: State, shift: Shift) {
  const receipts = rowsWith(state.sales, 'shiftId', shift.id)
  return state.paymentMethods.filter(isPspMethod).map((method) => ({
    methodId: method.id,
    name: method.name,
    provider: method.provider ?? '',
    expected: shiftMethodExpected(state, shift, method.id),
    confirmed: sum(receipts, (sale) => {
      const rows = effectivePayments(state, sale).filter((row) => row.methodId === method.id && row.attemptId)
      const amount = sum(rows, (row) => row.amount)
      return sale.type === 'REFUND' ? -amount : amount
    }),
    /** Nobody counts it, since the provider knows the amount. */
    count: false,
  }))
}

export const engine = {
  ext: { paymentMethods: { account: FIELD.str(40, { min: 1, required: true }) } },
  paymentProviders: PSP_PROVIDERS,
  hooks: { 'entity.validate': assertPspMethod, 'payment.validate': assertQrisLimit },
} satisfies PluginEngine
