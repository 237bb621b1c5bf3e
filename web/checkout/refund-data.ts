import { duesOf } from '../../shared/accounts/dues.ts'
import { receivableMoves, rowAccount } from '../../shared/accounts/ledger.ts'
import { findById } from '../../shared/core/validate.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import { rowDueAmount } from '../../shared/sale/payment-rules.ts'
import type { EffectiveSale } from '../../shared/sale/receipt-rows.ts'
import { isQris } from '../../shared/sale/refund-payments.ts'
import { type RefundPreview, refundMoney, refundPreview } from '../../shared/sale/refunds.ts'
import type { PaymentRow, SaleLine } from '../../shared/sale/rows.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { paymentProvider } from '../../shared/state/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import { accountCode } from '../../shared/value/cards.ts'
import { findDeposit } from '../../shared/value/deposits.ts'
import { findEngagement, isClosed } from '../../shared/value/orders.ts'
import { PREPAID_METHOD_ID } from '../../shared/value/payments.ts'
import type { Client } from '../app/client.ts'

/** What the refund and void sheets work out of a sale, and of the values in their fields. */

export const AS_PAID = 'as-paid'
/** The shop keeps the money, and the customer may spend it later. */
export const STORE_CREDIT = 'value:credit'

export interface RefundMethods {
  /** The shop's code only takes money, so this sale asks where its money goes. */
  /** Some of it can't go back the way it came. */
  qris: boolean
  selected: string
  options: { id: string; name: string }[]
}

/** A deposit pays its own order and no other: what came back to it once that is closed, no sale could use. */
function heldForClosed(state: State, { depositId }: PaymentRow): boolean {
  const order = findEngagement(state, findDeposit(state, depositId)?.engagementId)
  return order !== null && isClosed(order)
}

/**
 * What of this payment goes back in money: what was received since for a charge, and a deposit that nothing is left to pay.
 * What another account took over is no money.
 */
function inMoney(state: State, sale: EffectiveSale, row: PaymentRow): number {
  if (row.type === 'deposit') return heldForClosed(state, row) ? row.amount : 0
  const account = row.type === 'account' ? rowAccount(sale, row) : null
  if (account === null) return 0
  const moves = receivableMoves(state, account)
  if (moves.some(({ kind, amount }) => amount < 0 && ['transfer', 'carry', 'writeoff'].includes(kind))) return 0
  const due = duesOf(moves).rows.find((one) => one.saleId === sale.id)
  return due ? Math.min(due.settled, due.charged - due.refunded) : 0
}

/** The ways in which the money of a sale may go back, the likeliest one chosen. */
export function refundMethods(state: State, sale: EffectiveSale, t: Client['t']): RefundMethods {
  const { prepaid } = state.settings
  const used = [...new Set(sale.payments.map((row) => row.methodId))]
  // A provider gives money back on its own word alone, which nobody asks for here.
  const isProvided = (method: PaymentMethod | undefined) => paymentProvider(method ?? {}) !== 'manual'
  const qris = sale.payments.some((row) => isQris(state, row) || row.attemptId !== undefined)
  const toAccount = sale.payments.some((row) => row.type === 'account' && rowAccount(sale, row) !== null)
  const offered = state.paymentMethods.filter(
    (method) =>
      method.type !== 'qris' &&
      !isProvided(method) &&
      (method.type !== 'account' || toAccount) &&
      (method.active !== false || used.includes(method.id)),
  )
  const nameOf = (id: string) =>
    findById(state.paymentMethods, id)?.name ?? sale.payments.find((row) => row.methodId === id)?.name ?? id
  const cash = offered.find((method) => method.type === 'cash')
  const ways = new Set<string>()
  for (const row of sale.payments) {
    const money = cash ? inMoney(state, sale, row) : 0
    if (row.amount > money || row.type !== 'deposit') ways.add(row.methodId)
    if (cash && money > 0) ways.add(cash.id)
  }
  // What a customer had with the shop is no method of its own: it goes back to where it was.
  const isOwn = [...ways].some((id) => !findById(state.paymentMethods, id))
  const asPaid = !qris && (ways.size > 1 || isOwn)
  const same = qris ? undefined : findById(offered, [...ways][0])
  const usual = same ?? cash ?? offered[0]
  return {
    qris,
    selected: asPaid ? AS_PAID : (usual?.id ?? ''),
    options: [
      ...(asPaid ? [{ id: AS_PAID, name: t('refund.asPaid', { methods: [...ways].map(nameOf).join(' + ') }) }] : []),
      ...offered.map(({ id, name }) => ({ id, name })),
      ...(prepaid?.enabled && prepaid.storeCredit !== false
        ? [{ id: STORE_CREDIT, name: t('prepaid.refund.credit') }]
        : []),
    ],
  }
}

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

export type Values = Readonly<Record<string, string | boolean>>

/** The lines whose field holds a quantity, and the value that is taken back. */
export function refundEntries(sale: EffectiveSale, values: Values): RefundEntry[] {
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

export function previewOf(state: State, sale: EffectiveSale, lines: readonly RefundEntry[], at: string): RefundPreview {
  return refundPreview(state, { saleId: sale.id, lines, at })
}

/**
 * The same, with what was charged to an account and paid since given back in money: there it would only be a credit, which
 * nobody pays out.
 */
export function settledPreview(
  state: State,
  sale: EffectiveSale,
  lines: readonly RefundEntry[],
  at: string,
): RefundPreview {
  const preview = previewOf(state, sale, lines, at)
  const cash = state.paymentMethods.find(({ type, active }) => type === 'cash' && active !== false)
  if (!preview.asPaid || !cash) return preview
  let money = 0
  const rows = preview.asPaid.flatMap((row): PaymentRow[] => {
    const part = Math.min(row.amount, inMoney(state, sale, row))
    money += part
    return row.amount > part ? [{ ...row, amount: row.amount - part }] : []
  })
  const known = rows.find((row) => row.methodId === cash.id)
  if (known) known.amount += money
  else if (money > 0) rows.push({ methodId: cash.id, name: cash.name, type: cash.type, amount: money })
  return { ...preview, asPaid: rows }
}

export interface RefundPaymentRow {
  methodId: string
  amount: number
  accountId?: string
  depositId?: string
  code?: string
  /** The code is that of a new card. */
  issue?: true
}

export const refundedTotal = (preview: RefundPreview): number => preview.total + (preview.valueTotal ?? 0)

/** The payments that give the money back; none where nothing is owed, or where the engine finds them itself. */
export function refundRows(preview: RefundPreview, methodId: string): RefundPaymentRow[] | undefined {
  // Charges of one method may have gone to several accounts.
  if (methodId === AS_PAID || preview.asPaid?.every((row) => row.methodId === methodId)) {
    return preview.asPaid?.map(({ methodId: paidBy, amount, accountId, depositId, account }) => {
      const code = accountCode(account)
      const charged = accountId && paidBy !== PREPAID_METHOD_ID && { accountId }
      return { methodId: paidBy, amount, ...charged, ...(depositId && { depositId }), ...(code && { code }) }
    })
  }
  const amount = refundedTotal(preview)
  return amount > 0 ? [{ methodId: methodId === STORE_CREDIT ? PREPAID_METHOD_ID : methodId, amount }] : undefined
}

/** The whole sale put down to another method; cash in coins that there are. */
export function repayment(state: State, sale: EffectiveSale, { id, type }: Pick<PaymentMethod, 'id' | 'type'>) {
  const rounding = storeCashRounding(state, sale.storeId)
  const amount = rowDueAmount({ total: sale.total, rows: [{ type, amount: 0 }], index: 0, rounding })
  return { methodId: id, amount, ...(type === 'qris' && { verified: true }) }
}

/** What to hand back by each method. Fees, cash rounding and, with a void, tips go back beside the total. */
export function moneyBack(
  state: State,
  sale: EffectiveSale,
  preview: RefundPreview,
  methodId: string,
  voided = false,
): Map<string, number> {
  const back = new Map<string, number>()
  const rows = refundMoney(state, sale, refundRows(preview, methodId), preview, voided)
  for (const { name, amount, surcharge = 0, rounding = 0, tip = 0 } of rows) {
    back.set(name, (back.get(name) ?? 0) + amount + surcharge + rounding + tip)
  }
  return back
}
