import { stateAsSeen } from '../checkout/as-seen.ts'
import { refundableSale, refundMoney, refundPreview } from '../checkout/refund-preview.ts'
import { sum, sumsBy } from '../core/money.ts'
import { findById, isPlainObject } from '../core/validate.ts'
import type { Came } from '../payments/rows.ts'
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

/** What a refused command had moved of the shop's money. Till and server list refusals with it, so both work it out alike. */

/** What a refused sale had taken, or a refund given back: that is below zero. */
interface SaleFacts {
  total: number
  cash: number
  storeId: string | null
  shiftId: string | null
  /** Without what had been paid on its ticket before. */
  taken?: number
}

/** What a refused payment on an open ticket had taken. */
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

/** Money that a refused command had already taken, so that nobody loses track of it. */
export interface MoneyFacts {
  sale?: SaleFacts
  part?: PartFacts
}

const number = (value: unknown) => Number(value) || 0
export const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === 'string') ?? null

type Paid = { payments?: readonly PaymentRow[]; sharesBack?: number }
type TakenOutside = { amount: number; payments: unknown }

/** The cash of a sale as the drawer counts it: a share that was paid before was counted then, and one that went back left it. */
export function cashShare({ payments = [], sharesBack = 0 }: Paid): number {
  const cash = payments.filter((row) => row.type === 'cash' && !heldPart(row))
  return sum(cash, (row) => row.amount + (row.rounding ?? 0) + (row.tip ?? 0)) - sharesBack
}

/** What a provider took has a list of its own, whatever becomes of its receipt: no refusal counts it again. */
export function listedElsewhere({ data }: Pick<ClientCommand, 'data'>): PaymentInput[] {
  const rows = [data, ...(Array.isArray(data.payments) ? data.payments : [])] as PaymentInput[]
  return rows.filter(({ attemptId }) => attemptId)
}

/** What a refused command had taken beside cash, way by way, with fees and tips: a guest gets it back out of any drawer. */
export function cameBy({ paymentMethods }: State, { type, data }: ClientCommand): Came[] {
  if (accessSpec(type)?.needs === 'sale.refund') return []
  const { payments = [data] } = (isPlainObject(data.deposit) ? data.deposit : data) as { payments?: unknown }
  const rows = (Array.isArray(payments) ? payments : []) as Array<PaymentInput & { heldTip?: number }>
  const money = rows.flatMap(({ methodId, amount, attemptId, tip, heldTip = tip }) => {
    const method = findById(paymentMethods, methodId)
    const isMoney = method && !attemptId && method.type !== 'cash' && !isCredit(method)
    return isMoney ? [[methodId, number(amount) + surchargeFor(method, number(amount)) + number(heldTip)] as const] : []
  })
  return [...sumsBy(money, (row) => row)].map(([methodId, amount]) => ({ methodId, amount }))
}

/** With what of it lies in the drawer, or left it already, below zero: the guest gets all of it back at once. */
export function withCash({ paymentMethods }: State, came: readonly Came[], cash: number): Came[] {
  const notes = paymentMethods.find((method) => method.type === 'cash')
  return cash && notes ? [...came, { methodId: notes.id, amount: cash }] : [...came]
}

/** What came in at the counter, with its fees; shares that were paid before aren't among it. */
function takenNow({ payments = [], sharesBack = 0 }: Paid): number {
  const money = payments.filter((row) => !heldPart(row) && !isCredit(row) && !row.attemptId)
  return sum(money, amountWithExtras) - sharesBack
}

/** A share of an open ticket, or one that was given back: that is below zero. */
export function partFacts(state: State, command: ClientCommand): PartFacts | null {
  const { type: kind, data } = command
  const isBack = kind === 'ticket.refundPayment'
  if (kind !== 'ticket.pay' && !isBack) return null
  const sign = isBack ? -1 : 1
  const made = findById(state.ticketPayments, data.id ?? command.id)
  const row = made ?? findById(state.ticketPayments, data.paymentId)
  const given = row?.kind === 'payment' ? row : null
  const methodId = firstText(made?.methodId, data.methodId, row?.methodId)
  const method = findById(state.paymentMethods, methodId)
  const type = firstText(made?.type, method?.type)
  const asked = number(data.amount)
  const handed = made ?? (given && partRefund(given, { id: methodId ?? '', name: '', type: type ?? '' }))
  const storeId = firstText(row?.storeId, data.storeId, findById(state.tickets, data.ticketId)?.storeId)
  const rounding = data.clears === true ? storeCashRounding(state, storeId ?? MAIN_STORE) : null
  const coins = cashRoundingFor(asked, [method ?? {}], rounding)
  // With its fee, and in the coins that there were: that is what its guest handed over.
  const worth = handed ? amountWithExtras(handed) : asked + surchargeFor(method, asked) + coins + number(data.heldTip)
  const amount = data.attemptId ? 0 : sign * worth
  return {
    ticketId: firstText(data.ticketId, row?.ticketId),
    amount,
    cash: type === 'cash' ? amount : 0,
    methodId,
    type,
    reference: firstText(given?.reference, data.reference),
    shiftId: firstText(made?.shiftId, data.shiftId),
    storeId,
    payer: firstText(given?.payer, data.payer),
  }
}

/** What a refused refund gave back, below zero: worked out without what another till gave back of the same since. */
export function refundFacts(state: State, { id, type, data, at }: ClientCommand): SaleFacts | null {
  if (type !== 'sale.refund') return null
  const made = findById(state.sales, data.id ?? id)
  const alone = stateAsSeen(state, String(data.saleId), data.seen ?? [])
  const sale = refundableSale(alone, data.saleId)
  const payments =
    made?.payments ?? refundMoney(alone, sale, data.payments, refundPreview(alone, { ...data, at }), data.void === true)
  return {
    total: -takenNow({ payments }),
    cash: -cashShare({ payments }),
    storeId: sale.storeId,
    shiftId: firstText(made?.shiftId, data.shiftId),
  }
}

/** Cash moved, and sales put down to another method: no guest waits for it, but the drawer holds more or less. */
export const DRAWER_ONLY: readonly string[] = ['cash.move', 'sale.repay']

function drawerFacts(state: State, { id, type, data }: ClientCommand): SaleFacts | null {
  if (type === 'cash.move') {
    const cash = (data.type === 'out' ? -1 : 1) * number(data.amount)
    return {
      total: cash,
      cash,
      storeId: firstText(findById(state.shifts, data.shiftId)?.storeId),
      shiftId: firstText(data.shiftId),
    }
  }
  const made = findById(state.paymentCorrections, data.id ?? id)
  if (!made) return null
  const { total, from, to, storeId, shiftId } = made
  return { total, cash: cashShare({ payments: to }) - cashShare({ payments: from }), storeId, shiftId }
}

/** Money that came or went beside the sales, as for a settlement or a deposit; below zero where it was given back. */
export function outsideFacts({ paymentMethods }: State, { type, data }: ClientCommand): SaleFacts | null {
  // An order takes its deposit along.
  const given = isPlainObject(data.deposit) ? data.deposit : data
  const { amount, payments } = given as Partial<TakenOutside>
  if (type.startsWith('sale.') || !Array.isArray(payments)) return null
  const isBack = accessSpec(type)?.needs === 'sale.refund'
  const money = (payments as readonly PaymentInput[]).flatMap((row) => {
    const method = findById(paymentMethods, row.methodId)
    const amount = number(row.amount)
    // Money leaves without a fee.
    return method ? { type: method.type, amount, fee: isBack ? 0 : surchargeFor(method, amount) } : []
  })
  // Only cash is handed over beyond the amount, and that went back at once.
  const change = amount === undefined ? 0 : sum(payments, (row) => number(row.amount)) - number(amount)
  const cash = sum(money, (row) => (row.type === 'cash' ? row.amount : 0)) - change
  const total = sum(money, (row) => row.amount + row.fee) - change
  const sign = isBack ? -1 : 1
  const [storeId, shiftId] = [firstText(data.storeId), firstText(given.shiftId)]
  return total ? { total: sign * total, cash: sign * cash, storeId, shiftId } : null
}

/**
 * What a refused command had taken. Its sale may have left the till already, with the state that the server gave: it is
 * then priced again, on the catalogue it was rung up with.
 */
export function saleFacts(state: State, command: ClientCommand, snapshot?: CatalogSnapshot): MoneyFacts | null {
  const part = partFacts(state, command)
  if (part) return { part }
  const moved = DRAWER_ONLY.includes(command.type) ? drawerFacts(state, command) : refundFacts(state, command)
  if (moved) return { sale: moved }
  const { type, data, at } = command
  const tip = type === 'sale.tip' && findById(state.tips, data.id ?? command.id)
  if (tip) {
    const { amount, storeId, shiftId } = tip
    return { sale: { total: amount, cash: tip.type === 'cash' ? amount : 0, storeId, shiftId } }
  }
  if (type !== 'sale.complete') {
    const outside = outsideFacts(state, command)
    return outside && { sale: outside }
  }
  const made = findById(state.sales, data.id ?? command.id)
  const sale =
    made?.type === 'SALE'
      ? { ...made, payments: effectivePayments(state, made) }
      : calculateSale(stateWithCatalog(state, snapshot), data, { at })
  const [storeId, shiftId] = [firstText(sale.storeId), firstText(made?.shiftId, data.shiftId)]
  return { sale: { total: number(sale.total), cash: cashShare(sale), storeId, shiftId, taken: takenNow(sale) } }
}
