import { AS_PAID, cannotReturn, openRefundWays, STORE_CREDIT } from '../../shared/checkout/way-back.ts'
import { findById } from '../../shared/core/validate.ts'
import { isCredit } from '../../shared/receipts/records.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import { canPayOut, rowDueAmount } from '../../shared/sale/payment-rules.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import type { FormValues } from '../ui/forms.ts'
import { methodName } from '../ui/method-name.ts'

/** What the refund and void sheets offer for a sale, and read out of their fields. */

/** The ways in which the money of a sale may go back, the likeliest one chosen. The sheets offer those that `isOpen`. */
export function refundMethods(
  state: State,
  sale: EffectiveSale,
  t: Client['t'],
  at: string,
  isOpen: (by: string) => boolean = () => true,
) {
  const { prepaid } = state.settings
  const used = new Set(sale.payments.map((row) => row.methodId))
  // Some of the money can't go back the way it came.
  const qris = sale.payments.some((row) => cannotReturn(state, row))
  const { rows, accounts } = openRefundWays(state, sale, at)
  const offered = state.paymentMethods.filter(
    (method) =>
      (canPayOut(method) || (method.type === 'account' && accounts)) &&
      (method.active !== false || used.has(method.id)),
  )
  const ways = new Map(rows.map((row) => [row.methodId, methodName(state, row)]))
  // Money that a customer had with the shop is no method of its own: it goes back to where it was.
  const isOwn = [...ways.keys()].some((id) => !findById(state.paymentMethods, id))
  // Where some of the money has to take another way, all of it takes one. Credit still goes back to where it was.
  const asPaid = qris ? sale.payments.some(isCredit) : ways.size > 1 || isOwn
  const same = qris ? undefined : findById(offered, [...ways.keys()][0])
  const usual = same ?? offered.find((method) => method.type === 'cash') ?? offered[0]
  const options = [
    ...(asPaid ? [{ id: AS_PAID, name: t('refund.asPaid', { methods: [...ways.values()].join(' + ') }) }] : []),
    ...offered.map(({ id, name }) => ({ id, name })),
    ...(prepaid?.enabled && prepaid.storeCredit !== false
      ? [{ id: STORE_CREDIT, name: t('prepaid.refund.credit') }]
      : []),
  ].filter(({ id }) => isOpen(id))
  const likeliest = asPaid ? AS_PAID : (usual?.id ?? '')
  const selected = options.some(({ id }) => id === likeliest) ? likeliest : (options[0]?.id ?? '')
  return { qris, selected, options }
}

export type RefundMethods = ReturnType<typeof refundMethods>

/** A service has nothing to put back; what the catalogue no longer knows counts as goods. */
export function touchesStock(state: State, line: SaleLine): boolean {
  if (line.system) return false
  if (line.stockComponents?.length || line.optionComponents?.length) return true
  return findById(state.items, line.itemId)?.trackStock !== false
}

export interface RefundEntry {
  lineId: number
  itemId?: string
  quantity: number
  restock?: false
}

/** The lines whose field holds a quantity, and the value that is taken back. */
export function refundEntries(sale: EffectiveSale, values: FormValues): RefundEntry[] {
  const goods = sale.lines.flatMap(({ id, itemId }, index) => {
    const quantity = Number(values[`refund-${index}`])
    if (!(quantity > 0)) return []
    return [{ lineId: id, itemId, quantity, ...(values[`restock-${index}`] === false && { restock: false as const }) }]
  })
  const value = (sale.valueLines ?? []).filter(({ id }) => values[`refund-value-${id}`] === true)
  return [...goods, ...value.map(({ id }) => ({ lineId: id, quantity: 1 }))]
}

export function wholeSale(sale: EffectiveSale): RefundEntry[] {
  const goods = sale.lines.map(({ id, quantity }) => ({ lineId: id, quantity }))
  return [...goods, ...(sale.valueLines ?? []).map(({ id }) => ({ lineId: id, quantity: 1 }))]
}

/** The whole sale put down to another method; cash in coins that there are. */
export function repayment(state: State, sale: EffectiveSale, { id, type }: Pick<PaymentMethod, 'id' | 'type'>) {
  const rounding = storeCashRounding(state, sale.storeId)
  const amount = rowDueAmount({ total: sale.total, rows: [{ type, amount: 0 }], index: 0, rounding })
  return { methodId: id, amount, ...(type === 'qris' && { verified: true }) }
}
