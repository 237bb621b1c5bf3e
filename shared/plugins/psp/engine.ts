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

/** Whether a provider confirms the method's payments, so that nobody does so by hand. */
export function isPspMethod(method: Pick<PaymentMethod, 'provider'>): boolean {
  return isPspProvider(method.provider)
}

/** The connected account that the method's money goes to. Its secrets are the server's alone. */
export function pspAccountOf(method: Pick<PaymentMethod, 'provider' | 'ext'>): string | null {
  const account = isPspMethod(method) && isPlainObject(method.ext?.psp) ? method.ext.psp.account : null
  return typeof account === 'string' && account ? account : null
}

function validateMethod(method: PaymentMethod, { collection }: HookContext): void {
  if (collection !== 'paymentMethods' || !isPspMethod(method)) return
  const { type, provider } = method
  if (type !== 'qris') fail('PSP_TYPE_MISMATCH', `data.type: ${provider} settles QRIS payments only`)
  if (!pspAccountOf(method)) {
    fail('PSP_ACCOUNT_REQUIRED', `data.ext.psp.account: ${provider} needs its connected account`)
  }
}

function validatePayment({ amount }: { amount: number }, { method, path }: HookContext): void {
  if (isPspMethod(method as PaymentMethod) && amount > QRIS_MAX) {
    fail('PSP_AMOUNT_LIMIT', `${path}.amount: one QRIS payment is at most ${QRIS_MAX}`)
  }
}

/**
 * What a shift's close expects of each of these methods, and what the provider confirmed of it.
 * @public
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
    /** There is nothing to count: the provider knows. */
    count: false,
  }))
}

export const engine = {
  ext: { paymentMethods: { account: FIELD.str(40, { min: 1, required: true }) } },
  paymentProviders: PSP_PROVIDERS,
  hooks: { 'entity.validate': validateMethod, 'payment.validate': validatePayment },
} satisfies PluginEngine
