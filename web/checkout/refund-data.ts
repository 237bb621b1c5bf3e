import { findById } from '../../shared/core/validate.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import { rowDueAmount } from '../../shared/sale/payment-rules.ts'
import type { EffectiveSale } from '../../shared/sale/receipt-rows.ts'
import { isQris, refundPayments, refundRoundings, refundSurcharges } from '../../shared/sale/refund-payments.ts'
import { type RefundPreview, refundPreview } from '../../shared/sale/refunds.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../app/client.ts'

/** What the refund and void sheets work out of a sale, and of the values in their fields. */

export const AS_PAID = 'as-paid'

export interface RefundMethods {
  /** The shop's code only takes money, so this sale asks where its money goes. */
  qris: boolean
  selected: string
  options: { id: string; name: string }[]
}

/** The ways in which the money of a sale may go back, the likeliest one chosen. */
export function refundMethods(state: State, sale: EffectiveSale, t: Client['t']): RefundMethods {
  const used = [...new Set(sale.payments.map((row) => row.methodId))]
  const qris = sale.payments.some((row) => isQris(state, row))
  const toAccount = Boolean(sale.customerId) && sale.payments.some((row) => row.type === 'account')
  const offered = state.paymentMethods.filter(
    ({ id, type, active }) =>
      type !== 'qris' && (type !== 'account' || toAccount) && (active !== false || used.includes(id)),
  )
  const nameOf = (id: string) =>
    findById(state.paymentMethods, id)?.name ?? sale.payments.find((row) => row.methodId === id)?.name ?? id
  const asPaid = used.length > 1 && !qris
  const same = qris ? undefined : findById(offered, used[0])
  const usual = same ?? offered.find((method) => method.type === 'cash') ?? offered[0]
  return {
    qris,
    selected: asPaid ? AS_PAID : (usual?.id ?? ''),
    options: [
      ...(asPaid ? [{ id: AS_PAID, name: t('refund.asPaid', { methods: used.map(nameOf).join(' + ') }) }] : []),
      ...offered.map(({ id, name }) => ({ id, name })),
    ],
  }
}

/** A service has nothing to put back; what the catalogue no longer knows counts as goods. */
export function touchesStock(state: State, line: SaleLine): boolean {
  if (line.stockComponents?.length || line.optionComponents?.length) return true
  return findById(state.items, line.itemId)?.trackStock !== false
}

export interface RefundEntry {
  lineId: number
  itemId?: string
  quantity: number
  restock?: false
}

export type Values = Readonly<Record<string, string | boolean>>

/** The lines whose field holds a quantity. */
export function refundEntries(sale: EffectiveSale, values: Values): RefundEntry[] {
  return sale.lines.flatMap(({ id, itemId }, index) => {
    const quantity = Number(values[`refund-${index}`])
    if (!(quantity > 0)) return []
    return [{ lineId: id, itemId, quantity, ...(values[`restock-${index}`] === false && { restock: false as const }) }]
  })
}

export function wholeSale(sale: EffectiveSale): RefundEntry[] {
  const goods = sale.lines.map(({ id, quantity }) => ({ lineId: id, quantity }))
  return [...goods, ...(sale.valueLines ?? []).map(({ id }) => ({ lineId: id, quantity: 1 }))]
}

export function previewOf(state: State, sale: EffectiveSale, lines: readonly RefundEntry[], at: string): RefundPreview {
  return refundPreview(state, { saleId: sale.id, lines, at })
}

export const refundedTotal = (preview: RefundPreview): number => preview.total + (preview.valueTotal ?? 0)

/** The payments that give the money back; none where nothing is owed, or where the engine finds them itself. */
export function refundRows(preview: RefundPreview, methodId: string) {
  if (methodId === AS_PAID) {
    return preview.asPaid?.map(({ methodId: paidBy, amount, accountId, depositId }) => {
      return { methodId: paidBy, amount, ...(accountId && { accountId }), ...(depositId && { depositId }) }
    })
  }
  const amount = refundedTotal(preview)
  return amount > 0 ? [{ methodId, amount }] : undefined
}

/** The whole sale put down to another method; cash in coins that there are. */
export function repayment(state: State, sale: EffectiveSale, { id, type }: Pick<PaymentMethod, 'id' | 'type'>) {
  const rounding = storeCashRounding(state, sale.storeId)
  const amount = rowDueAmount({ total: sale.total, rows: [{ type, amount: 0 }], index: 0, rounding })
  return { methodId: id, amount, ...(type === 'qris' && { verified: true }) }
}

/** What to hand back by each method. The fees and the cash rounding of the sale go back beside its total. */
export function moneyBack(
  state: State,
  sale: EffectiveSale,
  preview: RefundPreview,
  methodId: string,
): Map<string, number> {
  const rows = refundPayments(state, sale, refundRows(preview, methodId), refundedTotal(preview), preview.lines)
  refundSurcharges(state, sale, rows)
  refundRoundings(state, sale, rows)
  const back = new Map<string, number>()
  for (const { name, amount, surcharge = 0, rounding = 0 } of rows) {
    back.set(name, (back.get(name) ?? 0) + amount + surcharge + rounding)
  }
  return back
}
