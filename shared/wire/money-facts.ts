import { stateAsSeen } from '../checkout/as-seen.ts'
import { refundableSale, refundMoney, refundPreview } from '../checkout/refund-preview.ts'
import { sum, sumsBy } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById, isPlainObject } from '../core/validate.ts'
import type { MethodAmount } from '../payments/rows.ts'
import { heldPart } from '../receipts/held-parts.ts'
import { amountWithExtras, effectivePayments, isCredit } from '../receipts/records.ts'
import { calculateSale } from '../sale/basket.ts'
import { cashRoundingFor, storeCashRounding } from '../sale/cash-rounding.ts'
import { surchargeFor } from '../sale/payment-rules.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import { partRefund } from '../sale/shares-back.ts'
import type { ClientCommand } from '../state/command.ts'
import { accessSpec } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { type CatalogSnapshot, stateWithCatalog } from '../state/snapshot.ts'

/** Computes the money that a refused command moved. Tills and the server share it, so that their lists agree. */

/** Money of a refused sale. Negative for a refund. */
interface SaleFacts {
  total: number
  cash: number
  storeId: string | null
  shiftId: string | null
  /** Without shares that were paid on the ticket before. */
  taken?: number
}

/** Money of a refused payment on an open ticket. */
interface PartFacts {
  ticketId: string | null
  amount: number
  cash: number
  methodId: string | null
  type: string | null
  reference: string | null
  shiftId: string | null
  storeId: string | null
  payer: string | null
}

/** Money that a refused command had already taken. */
export interface MoneyFacts {
  sale?: SaleFacts
  part?: PartFacts
}

const toNumber = (value: unknown) => Number(value) || 0
export const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === 'string') ?? null

type PaidSale = { payments?: readonly PaymentRow[]; sharesBack?: number }
type OtherPayment = { amount: number; payments: unknown }

/**
 * The cash that a sale added to the drawer, with tips. Shares paid earlier were already in it, and returned ones are
 * subtracted.
 */
export function cashShare({ payments = [], sharesBack = 0 }: PaidSale): number {
  const cash = payments.filter((row) => row.type === 'cash' && !heldPart(row))
  return sum(cash, (row) => row.amount + (row.rounding ?? 0) + (row.tip ?? 0)) - sharesBack
}

/** Payments by a provider. They are listed apart, so refusals don't count them. */
export function providerPayments({ data }: Pick<ClientCommand, 'data'>): PaymentInput[] {
  const rows = [data, ...(Array.isArray(data.payments) ? data.payments : [])] as PaymentInput[]
  return rows.filter(({ attemptId }) => attemptId)
}

/**
 * Amounts other than cash by payment method, with fees and tips. Any drawer may return them to the guest. Excludes
 * payments by a provider or on account. Empty for refunds.
 */
export function cashlessAmounts({ paymentMethods }: State, { type, data }: ClientCommand): MethodAmount[] {
  if (accessSpec(type)?.needs === 'sale.refund') return []
  const { payments = [data] } = (isPlainObject(data.deposit) ? data.deposit : data) as { payments?: unknown }
  const rows = (Array.isArray(payments) ? payments : []) as Array<PaymentInput & { heldTip?: number }>
  const amounts = rows.flatMap(({ methodId, amount, attemptId, tip, heldTip = tip }) => {
    const method = findById(paymentMethods, methodId)
    const isMoney = method && !attemptId && method.type !== 'cash' && !isCredit(method)
    return isMoney
      ? [[methodId, toNumber(amount) + surchargeFor(method, toNumber(amount)) + toNumber(heldTip)] as const]
      : []
  })
  return [...sumsBy(amounts, (row) => row)].map(([methodId, amount]) => ({ methodId, amount }))
}

/** Adds `cash` as an amount of its own. It is negative if the guest already has it. */
export function withCashAmount(
  { paymentMethods }: State,
  amounts: readonly MethodAmount[],
  cash: number,
): MethodAmount[] {
  const cashMethod = paymentMethods.find((method) => method.type === 'cash')
  return cash && cashMethod ? [...amounts, { methodId: cashMethod.id, amount: cash }] : [...amounts]
}

/**
 * Money taken at the counter, with fees and tips. Excludes shares paid earlier, and payments by a provider or on
 * account.
 */
function takenAtCounter({ payments = [], sharesBack = 0 }: PaidSale): number {
  const rows = payments.filter((row) => !heldPart(row) && !isCredit(row) && !row.attemptId)
  return sum(rows, amountWithExtras) - sharesBack
}

/**
 * The money of a share that was paid, or returned: then it is negative. Null for other commands. A provider's payment
 * counts as 0, since it is listed apart.
 */
export function partFacts(state: State, command: ClientCommand): PartFacts | null {
  const { type: kind, data } = command
  const isRefund = kind === 'ticket.refundPayment'
  if (kind !== 'ticket.pay' && !isRefund) return null
  const sign = isRefund ? -1 : 1
  const booked = findById(state.ticketPayments, data.id ?? command.id)
  const row = booked ?? findById(state.ticketPayments, data.paymentId)
  const original = row?.kind === 'payment' ? row : null
  const methodId = firstText(booked?.methodId, data.methodId, row?.methodId)
  const method = findById(state.paymentMethods, methodId)
  const type = firstText(booked?.type, method?.type)
  const requested = toNumber(data.amount)
  const counted = booked ?? (original && partRefund(original, { id: methodId ?? '', name: '', type: type ?? '' }))
  const storeId = firstText(row?.storeId, data.storeId, findById(state.tickets, data.ticketId)?.storeId)
  const rounding = data.clears === true ? storeCashRounding(state, storeId ?? MAIN_STORE) : null
  const roundingAmount = cashRoundingFor(requested, [method ?? {}], rounding)
  // Money that the guest handed over, including the fee and cash rounding.
  const handedOver = counted
    ? amountWithExtras(counted)
    : requested + surchargeFor(method, requested) + roundingAmount + toNumber(data.heldTip)
  const amount = data.attemptId ? 0 : sign * handedOver
  return {
    ticketId: firstText(data.ticketId, row?.ticketId),
    amount,
    cash: type === 'cash' ? amount : 0,
    methodId,
    type,
    reference: firstText(original?.reference, data.reference),
    shiftId: firstText(booked?.shiftId, data.shiftId),
    storeId,
    payer: firstText(original?.payer, data.payer),
  }
}

/**
 * The money of a refund, as negative amounts. Null for other commands. Ignores refunds of the same receipt that other
 * tills have made since.
 */
export function refundFacts(state: State, { id, type, data, at }: ClientCommand): SaleFacts | null {
  if (type !== 'sale.refund') return null
  const booked = rowById(state.sales, data.id ?? id)
  const refundState = stateAsSeen(state, String(data.saleId), data.seen ?? [])
  const sale = refundableSale(refundState, data.saleId)
  const withTip = data.void === true || data.refundTip === true
  const payments =
    booked?.payments ??
    refundMoney(refundState, sale, data.payments, refundPreview(refundState, { ...data, at }), withTip)
  return {
    total: -takenAtCounter({ payments }),
    cash: -cashShare({ payments }),
    storeId: sale.storeId,
    shiftId: firstText(booked?.shiftId, data.shiftId),
  }
}

/** These change only the drawer's expected cash. No guest waits for the money. */
export const DRAWER_COMMANDS: readonly string[] = ['cash.move', 'sale.repay']

function drawerFacts(state: State, { id, type, data }: ClientCommand): SaleFacts | null {
  if (type === 'cash.move') {
    const cash = (data.type === 'out' ? -1 : 1) * toNumber(data.amount)
    return {
      total: cash,
      cash,
      storeId: firstText(findById(state.shifts, data.shiftId)?.storeId),
      shiftId: firstText(data.shiftId),
    }
  }
  const correction = findById(state.paymentCorrections, data.id ?? id)
  if (!correction) return null
  const { total, from, to, storeId, shiftId } = correction
  return { total, cash: cashShare({ payments: to }) - cashShare({ payments: from }), storeId, shiftId }
}

/** Money beside sales, such as settlements and deposits. Negative if it was returned, and null if there was none. */
export function otherMoneyFacts({ paymentMethods }: State, { type, data }: ClientCommand): SaleFacts | null {
  // Orders include their deposit.
  const source = isPlainObject(data.deposit) ? data.deposit : data
  const { amount, payments } = source as Partial<OtherPayment>
  if (type.startsWith('sale.') || !Array.isArray(payments)) return null
  const isRefund = accessSpec(type)?.needs === 'sale.refund'
  const rows = (payments as readonly PaymentInput[]).flatMap((row) => {
    const method = findById(paymentMethods, row.methodId)
    const amount = toNumber(row.amount)
    // Refunds have no fee.
    return method ? { type: method.type, amount, fee: isRefund ? 0 : surchargeFor(method, amount) } : []
  })
  // Only cash can exceed the amount, and the change was returned at once.
  const change = amount === undefined ? 0 : sum(payments, (row) => toNumber(row.amount)) - toNumber(amount)
  const cash = sum(rows, (row) => (row.type === 'cash' ? row.amount : 0)) - change
  const total = sum(rows, (row) => row.amount + row.fee) - change
  const sign = isRefund ? -1 : 1
  const [storeId, shiftId] = [firstText(data.storeId), firstText(source.shiftId)]
  return total ? { total: sign * total, cash: sign * cash, storeId, shiftId } : null
}

/**
 * The money that a refused command took or gave back, with a sale or otherwise. Null if there was none. If the till no
 * longer has the sale, it is priced again with the catalogue of its basket.
 */
export function saleFacts(state: State, command: ClientCommand, snapshot?: CatalogSnapshot): MoneyFacts | null {
  const ticketPayment = partFacts(state, command)
  if (ticketPayment) return { part: ticketPayment }
  const otherFacts = DRAWER_COMMANDS.includes(command.type) ? drawerFacts(state, command) : refundFacts(state, command)
  if (otherFacts) return { sale: otherFacts }
  const { type, data, at } = command
  const tip = type === 'sale.tip' && findById(state.tips, data.id ?? command.id)
  if (tip) {
    const { amount, storeId, shiftId } = tip
    return { sale: { total: amount, cash: tip.type === 'cash' ? amount : 0, storeId, shiftId } }
  }
  if (type !== 'sale.complete') {
    const otherMoney = otherMoneyFacts(state, command)
    return otherMoney && { sale: otherMoney }
  }
  const booked = rowById(state.sales, data.id ?? command.id)
  const sale =
    booked?.type === 'SALE'
      ? { ...booked, payments: effectivePayments(state, booked) }
      : calculateSale(stateWithCatalog(state, snapshot), data, { at })
  const [storeId, shiftId] = [firstText(sale.storeId), firstText(booked?.shiftId, data.shiftId)]
  return { sale: { total: toNumber(sale.total), cash: cashShare(sale), storeId, shiftId, taken: takenAtCounter(sale) } }
}
