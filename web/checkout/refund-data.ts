import { isVariantUnknown } from '../../shared/checkout/refund-stock.ts'
import {
  AS_PAID,
  needsOtherRefundMethod,
  remainingRefundPayments,
  STORE_CREDIT,
} from '../../shared/checkout/way-back.ts'
import { findById } from '../../shared/core/validate.ts'
import { isCredit } from '../../shared/receipts/records.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import { canPayOut, rowDueAmount } from '../../shared/sale/payment-rules.ts'
import type { PaymentInput, SaleLine } from '../../shared/sale/rows.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import type { FormValues } from '../ui/forms.ts'
import { methodName } from '../ui/method-name.ts'

/** Data of the refund and void sheets. */

/**
 * The ways by which a sale can be refunded, and the one to preselect. A way is a method's id, `AS_PAID` or
 * `STORE_CREDIT`.
 */
export function refundMethods(
  state: State,
  sale: EffectiveSale,
  t: Client['t'],
  at: string,
  isAllowed: (way: string) => boolean = () => true,
) {
  const { prepaid } = state.settings
  const usedIds = new Set(sale.payments.map((row) => row.methodId))
  // Some payments can't be refunded by their own method.
  const needsOtherMethod = sale.payments.some((row) => needsOtherRefundMethod(state, row))
  const { rows, accounts } = remainingRefundPayments(state, sale, at)
  const offered = state.paymentMethods.filter(
    (method) =>
      (canPayOut(method) || (method.type === 'account' && accounts)) &&
      (method.active !== false || usedIds.has(method.id)),
  )
  const ways = new Map(rows.map((row) => [row.methodId, methodName(state, row)]))
  // Deposits, balances and deleted methods can't be chosen: they are refunded to where they came from.
  const hasCredit = [...ways.keys()].some((id) => !findById(offered, id))
  // If one payment needs another method, all are refunded by one. Only credit still goes back to where it was.
  const asPaid = needsOtherMethod ? sale.payments.some(isCredit) : ways.size > 1 || hasCredit
  const sameMethod = needsOtherMethod ? undefined : findById(offered, [...ways.keys()][0])
  const defaultMethod = sameMethod ?? offered.find((method) => method.type === 'cash') ?? offered[0]
  const options = [
    ...(asPaid ? [{ id: AS_PAID, name: t('refund.asPaid', { methods: [...ways.values()].join(' + ') }) }] : []),
    ...offered.map(({ id, name }) => ({ id, name })),
    ...(prepaid?.enabled && prepaid.storeCredit !== false
      ? [{ id: STORE_CREDIT, name: t('prepaid.refund.credit') }]
      : []),
  ].filter(({ id }) => isAllowed(id))
  const likeliest = asPaid ? AS_PAID : (defaultMethod?.id ?? '')
  const selected = options.some(({ id }) => id === likeliest) ? likeliest : (options[0]?.id ?? '')
  return { needsOtherMethod, selected, options }
}

export type RefundMethods = ReturnType<typeof refundMethods>

const hasComponents = (line: SaleLine) => Boolean(line.stockComponents?.length || line.optionComponents?.length)

/** False for services. Items that were deleted count as goods. */
export function touchesStock(state: State, line: SaleLine): boolean {
  if (line.system) return false
  return hasComponents(line) || findById(state.items, line.itemId)?.trackStock !== false
}

/** True if the goods of a line stay out of stock, since their variant is unknown. */
export function isLeftOutOfStock(state: State, line: SaleLine, storeId: string): boolean {
  const item = findById(state.items, line.itemId)
  return item !== undefined && !hasComponents(line) && isVariantUnknown(item, line, storeId)
}

export interface RefundEntry {
  lineId: number
  itemId?: string
  quantity: number
  restock?: false
}

/** The lines with a quantity, and the selected prepaid value. */
export function refundEntries(sale: EffectiveSale, values: FormValues): RefundEntry[] {
  const goods = sale.lines.flatMap(({ id, itemId }, index) => {
    const quantity = Number(values[`refund-${index}`])
    if (!(quantity > 0)) return []
    return [{ lineId: id, itemId, quantity, ...(values[`restock-${index}`] === false && { restock: false as const }) }]
  })
  const value = (sale.valueLines ?? []).filter(({ id }) => values[`refund-value-${id}`] === true)
  return [...goods, ...value.map(({ id }) => ({ lineId: id, quantity: 1 }))]
}

export function allRefundEntries(sale: EffectiveSale): RefundEntry[] {
  const goods = sale.lines.map(({ id, quantity }) => ({ lineId: id, quantity }))
  return [...goods, ...(sale.valueLines ?? []).map(({ id }) => ({ lineId: id, quantity: 1 }))]
}

/**
 * The payments of a sale, one of them by another method. The last one in cash is rounded. Each keeps its guest and the
 * dishes that it paid, which a later refund goes by.
 */
export function repayments(
  state: State,
  sale: EffectiveSale,
  { id, type }: Pick<PaymentMethod, 'id' | 'type'>,
  index = 0,
): PaymentInput[] {
  const rounding = storeCashRounding(state, sale.storeId)
  const rows = sale.payments.map((row, at) => (at === index ? { ...row, methodId: id, type, reference: '' } : row))
  const lastCash = rows.findLastIndex((row) => row.type === 'cash')
  return rows.map(({ methodId, type, amount, reference, part }, at) => ({
    methodId,
    amount: at === lastCash ? rowDueAmount({ total: sale.total, rows, index: at, rounding }) : amount,
    ...(reference && { reference }),
    ...(part && { part }),
    ...(type === 'qris' && { verified: true }),
  }))
}
