import { type CatalogSnapshot, stateWithCatalog } from '../../../shared/catalogue/snapshot.ts'
import { sum } from '../../../shared/core/money.ts'
import { findById, isPlainObject } from '../../../shared/core/validate.ts'
import { asSeen } from '../../../shared/sale/as-seen.ts'
import { calculateSale } from '../../../shared/sale/basket.ts'
import { heldPart } from '../../../shared/sale/held-parts.ts'
import { surchargeFor } from '../../../shared/sale/payment-rules.ts'
import { effectivePayments } from '../../../shared/sale/records.ts'
import { refundableSale, refundMoney, refundPreview } from '../../../shared/sale/refunds.ts'
import type { PaymentInput, PaymentRow } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import type { State } from '../../../shared/state/model.ts'
import type { MoneyFacts, MoneyResolution, PartFacts, RejectedRow, SaleFacts } from '../envelope.ts'

/** Money of refused commands: it is in the drawer although no receipt counts it. */

export const MONEY_RESOLUTIONS = ['returned', 'repaid'] as const

const number = (value: unknown) => Number(value) || 0
const text = (...values: unknown[]) => values.find((value): value is string => typeof value === 'string') ?? null

type Paid = { payments?: readonly PaymentRow[] }
type TakenOutside = { amount: number; payments: unknown }

/** The cash of a sale as the drawer counts it: a part paid earlier on its ticket was counted then. */
export function cashShare(sale: Paid): number {
  const cash = (sale.payments ?? []).filter((row) => row.type === 'cash' && !heldPart(row))
  return sum(cash, (row) => row.amount + (row.rounding ?? 0) + (row.tip ?? 0))
}

/** A debt, a deposit and a card's value are nothing that anybody could hand back. */
const NO_MONEY: readonly unknown[] = ['account', 'deposit', 'prepaid']

/** What came in at the counter, with its fees; a part paid earlier on the ticket is with its own receipt. */
function takenNow({ payments = [] }: Paid): number {
  const money = payments.filter((row) => !heldPart(row) && !NO_MONEY.includes(row.type))
  return sum(money, (row) => row.amount + (row.surcharge ?? 0) + (row.rounding ?? 0) + (row.tip ?? 0))
}

/** A share of an open ticket, or one that was given back: that is below zero. */
export function partFacts(state: State, command: ClientCommand): PartFacts | null {
  const { type: kind, data } = command
  const isBack = kind === 'ticket.refundPayment'
  if (kind !== 'ticket.pay' && !isBack) return null
  const sign = isBack ? -1 : 1
  const made = findById(state.ticketPayments, data.id ?? command.id)
  const row = made ?? findById(state.ticketPayments, data.paymentId)
  const methodId = text(made?.methodId, data.methodId, row?.methodId)
  const type = text(made?.type, findById(state.paymentMethods, methodId)?.type)
  const amount = sign * number(row?.amount ?? data.amount)
  const given = row?.kind === 'payment' ? row : null
  return {
    ticketId: text(data.ticketId, row?.ticketId),
    amount,
    cash: type === 'cash' ? amount + sign * (row?.rounding ?? 0) : 0,
    methodId,
    type,
    reference: text(given?.reference, data.reference),
    shiftId: text(made?.shiftId, data.shiftId),
    storeId: text(row?.storeId, data.storeId, findById(state.tickets, data.ticketId)?.storeId),
    payer: text(given?.payer, data.payer),
  }
}

/** What a refused refund gave back, below zero: worked out without what another till gave back of the same since. */
export function refundFacts(state: State, { id, type, data, at }: ClientCommand): SaleFacts | null {
  if (type !== 'sale.refund') return null
  const made = findById(state.sales, data.id ?? id)
  const alone = asSeen(state, String(data.saleId), data.seen ?? [])
  const sale = refundableSale(alone, data.saleId)
  const payments =
    made?.payments ?? refundMoney(alone, sale, data.payments, refundPreview(alone, { ...data, at }), data.void === true)
  return {
    total: -takenNow({ payments }),
    cash: -cashShare({ payments }),
    storeId: sale.storeId,
    shiftId: text(made?.shiftId, data.shiftId),
  }
}

/** Cash moved, and sales put down to another method: no guest waits for it, but the drawer holds more or less. */
const DRAWER_ONLY: readonly string[] = ['cash.move', 'sale.repay']

export const isDrawerOnly = ({ command }: Pick<RejectedRow, 'command'>): boolean => DRAWER_ONLY.includes(command.type)

function drawerFacts(state: State, { id, type, data }: ClientCommand): SaleFacts | null {
  if (type === 'cash.move') {
    const cash = (data.type === 'out' ? -1 : 1) * number(data.amount)
    return {
      total: cash,
      cash,
      storeId: text(findById(state.shifts, data.shiftId)?.storeId),
      shiftId: text(data.shiftId),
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
  const money = (payments as readonly PaymentInput[]).flatMap((row) => {
    const method = findById(paymentMethods, row.methodId)
    return method
      ? { type: method.type, amount: number(row.amount), fee: surchargeFor(method, number(row.amount)) }
      : []
  })
  // Only cash is handed over beyond the amount, and that went back at once.
  const change = amount === undefined ? 0 : sum(payments, (row) => number(row.amount)) - number(amount)
  const cash = sum(money, (row) => (row.type === 'cash' ? row.amount : 0)) - change
  const total = sum(money, (row) => row.amount + row.fee) - change
  const sign = accessSpec(type)?.needs === 'sale.refund' ? -1 : 1
  const [storeId, shiftId] = [text(data.storeId), text(given.shiftId)]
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
  const [storeId, shiftId] = [text(sale.storeId), text(made?.shiftId, data.shiftId)]
  return { sale: { total: number(sale.total), cash: cashShare(sale), storeId, shiftId, taken: takenNow(sale) } }
}

export interface TakenMoney {
  amount: number
  cash: number
  methodId: string | null
  type: string | null
  reference: string | null
  ticketId: string | null
  payer: string | null
  resolved: boolean
}

export function moneyTaken({ sale, part, command, resolution }: RejectedRow): TakenMoney | null {
  const facts = part ?? (sale && { amount: sale.taken ?? sale.total, cash: sale.cash })
  if (!facts?.amount) return null
  const { methodId = null, type = null, reference = null, ticketId = null, payer = null } = part ?? {}
  return {
    amount: facts.amount,
    cash: facts.cash,
    methodId,
    type,
    reference,
    ticketId: ticketId ?? text(command.data.ticketId),
    payer,
    resolved: resolution !== undefined,
  }
}

/** Records what became of the money; the row stays as the proof of it. */
export function resolveMoney(
  rows: readonly RejectedRow[],
  id: string,
  how: MoneyResolution['how'],
  actor: string | null,
  at: string,
): RejectedRow[] {
  if (!MONEY_RESOLUTIONS.includes(how)) throw new RangeError('resolveMoney: unknown resolution')
  return rows.map((row) => (row.id === id ? { ...row, resolution: { how, actor: actor ?? null, at } } : row))
}

interface Price {
  total: number
  cash: number
}

function moneyOf({ sale, part, command }: RejectedRow, price?: (command: ClientCommand) => Price | null): Price {
  if (part) return { total: part.amount, cash: part.cash }
  if (sale) return sale
  try {
    return (command.type === 'sale.complete' && price?.(command)) || { total: 0, cash: 0 }
  } catch {
    return { total: 0, cash: 0 }
  }
}

interface Where {
  shiftId?: string | null
  storeId?: string | null
}

/** It gave money back: a refund, a share of a table, or a deposit that went home with its guest. */
const isRefund = (row: RejectedRow): boolean =>
  !isDrawerOnly(row) && (row.command.type === 'sale.refund' || (row.part?.amount ?? row.sale?.total ?? 0) < 0)
const isTaking = (row: RejectedRow): boolean =>
  !isDrawerOnly(row) && !isRefund(row) && (row.command.type === 'sale.complete' || Boolean(row.part ?? row.sale))

function pending(
  isMeant: (row: RejectedRow) => boolean,
  rows: readonly RejectedRow[] = [],
  { shiftId, storeId }: Where = {},
  price?: (command: ClientCommand) => Price | null,
) {
  const wanted = (row: RejectedRow): boolean => {
    const { data } = row.command
    const facts = row.part ?? row.sale
    if (shiftId) return text(facts?.shiftId, data.shiftId) === shiftId
    return !storeId || (text(facts?.storeId, data.storeId) ?? 'main') === storeId
  }
  const open = rows.filter((row) => !row.resolution && isMeant(row) && wanted(row))
  const money = open.map((row) => moneyOf(row, price))
  return { count: open.length, amount: sum(money, (row) => row.total), cash: sum(money, (row) => row.cash) }
}

/** Refused money that nobody has settled yet, of one shift, one shop or all. */
export const pendingRefusals = (
  rows?: readonly RejectedRow[],
  where?: Where,
  price?: (command: ClientCommand) => Price | null,
) => pending(isTaking, rows, where, price)

/** The same of money that left the drawer, below zero: no receipt counts that it was given back. */
export const pendingRefunds = (rows?: readonly RejectedRow[], where?: Where) => pending(isRefund, rows, where)

/** Cash that was moved, and what corrections of a payment make of the drawer: below zero where it holds less. */
export const pendingMoves = (rows?: readonly RejectedRow[], where?: Where) => pending(isDrawerOnly, rows, where)
