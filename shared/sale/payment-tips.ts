import { fail } from '../core/errors.ts'
import { assertMoney, findById } from '../core/validate.ts'
import { CREDIT_TYPES } from '../receipts/records.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { PaymentInput, PaymentRow } from './rows.ts'

/** Tips are paid in money, never as a debt or with prepaid value. */
export const NO_TIP_TYPES = CREDIT_TYPES

interface TipOptions {
  storeId: string | null
  /** True for sales and their previews only. */
  tips?: boolean
}

export function tipsEnabled(state: State, storeId?: string | null): boolean {
  return findById(state.stores, storeId ?? MAIN_STORE)?.tipsEnabled === true
}

/** True if the store pools its tips: then no member owns a share. */
export const hasPooledTips = ({ stores }: Pick<State, 'stores'>, storeId: string): boolean =>
  findById(stores, storeId)?.tipsMode === 'pool'

export function assertTip(value: unknown, path: string): number {
  if (!Number.isSafeInteger(value) || (value as number) < 0) {
    fail('TIP_INVALID', `${path} must be a whole amount ≥ 0`)
  }
  return assertMoney(value, path)
}

export function assertTipMethod(
  { type, provider }: { type: string; provider?: string | undefined },
  prefix = '',
): void {
  if (paymentProvider({ provider }) !== 'manual') fail('PSP_TIP_UNSUPPORTED', `${prefix}a provider takes no tip`)
  if (type === 'account') fail('TIP_ON_ACCOUNT', `${prefix}a tip is never charged to an account`)
  if (NO_TIP_TYPES.includes(type)) {
    fail('TIP_INVALID', `${prefix}a tip is paid in money, not with a deposit or prepaid value`)
  }
}

/** Sets `row.tip` and returns it, or 0. A cash tip is taken out of the change. */
export function settleTip(
  state: State,
  row: PaymentRow,
  payment: PaymentInput,
  method: { type: string; name: string; provider?: string | undefined },
  path: string,
  { storeId, tips = false }: TipOptions,
): number {
  const at = `${path}.tip`
  if (payment.tip === undefined) return 0
  const tip = assertTip(payment.tip, at)
  if (tip === 0) return 0
  if (!tips) fail('TIP_INVALID', `${at}: a tip is taken with a sale or afterwards (sale.tip)`)
  if (!tipsEnabled(state, storeId)) fail('TIP_INVALID', `${at}: tips are off in this store`)
  assertTipMethod(method, `${at}: `)
  const tendered = row.tendered ?? row.amount
  if (method.type === 'cash' && tip > tendered - row.amount) {
    fail('TIP_INVALID', `${at}: a cash tip is part of the cash handed over (${tendered} for ${row.amount} due)`)
  }
  row.tip = tip
  return tip
}
