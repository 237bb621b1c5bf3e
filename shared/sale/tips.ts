import { DEPLOYMENT_OWNER } from '../access/owner-key.ts'
import { fail, nullIfRefused } from '../core/errors.ts'
import { allocate, spreadByAmount, sum, sumsBy } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertEach, assertId, findById, isPlainObject, optionalText } from '../core/validate.ts'
import { heldPart } from '../receipts/held-parts.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, SaleRow, TipRow } from '../receipts/rows.ts'
import { isDrawerOpen, resolveShift } from '../receipts/shift.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import { roleBase, runsShop, staffRole } from '../schemas/role-rights.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireReceipt, requireRow } from '../state/require-row.ts'
import { assertTip, assertTipMethod, NO_TIP_TYPES, tipsEnabled } from './payment-tips.ts'
import type { PaymentRow, PricedBasket, SalePayload, TipShare } from './rows.ts'

/**
 * Tips are money on top of a receipt: they are in no total and no tax, and earn no points. A later tip never changes
 * the row of its sale.
 */

/** Above this percentage of the amount due, the till asks whether the tip is right. */
export const TIP_WARN_PERCENT = 30

const TIP_KEYS = ['id', 'saleId', 'methodId', 'amount', 'staff', 'note', 'shiftId'] as const
const STAFF_KEYS = ['staffId', 'amount'] as const
const MAX_RECIPIENTS = 20
const SUGGESTION_STEPS = [10_000, 50_000, 100_000]

export type TipFields = { tip?: number; tipStaff?: TipShare[] }

/** Returns who gets a tip: the given members, in equal shares if they have no amounts, else `recipient`. */
export function parseTipStaff(
  state: State,
  value: unknown,
  tip: number,
  path: string,
  recipient: string | null,
): TipShare[] {
  if (value === undefined || value === null) return recipient ? [{ staffId: recipient, amount: tip }] : []
  const staffIds = new Set<string>()
  const shares = assertEach(value, path, { min: 1, max: MAX_RECIPIENTS }, (entry, at) => {
    if (!isPlainObject(entry)) fail('TIP_STAFF_UNKNOWN', `${at} must be { staffId, amount? }`)
    const data = allowKeys(entry, STAFF_KEYS, at)
    const staffId = assertId(data.staffId, `${at}.staffId`)
    const member = findById(state.staff, staffId)
    if (!member || member.active === false) {
      fail('TIP_STAFF_UNKNOWN', `${at}.staffId references unknown or inactive staff "${staffId}"`)
    }
    if (staffIds.has(staffId)) fail('TIP_SPLIT_MISMATCH', `${at}.staffId: "${staffId}" is named twice`)
    staffIds.add(staffId)
    return { staffId, amount: data.amount === undefined ? null : assertTip(data.amount, `${at}.amount`) }
  })
  const withAmount = shares.filter((share) => share.amount !== null)
  if (withAmount.length > 0 && withAmount.length < shares.length) {
    fail('TIP_SPLIT_MISMATCH', `${path}: give every amount or none`)
  }
  const total = sum(withAmount, (share) => share.amount)
  if (withAmount.length > 0 && total !== tip) {
    fail('TIP_SPLIT_MISMATCH', `${path}: the shares make ${total}, not the ${tip} tip`)
  }
  const equal = allocate(
    tip,
    shares.map(() => 1),
  )
  return shares
    .map(({ staffId, amount }, index) => ({ staffId, amount: amount ?? equal[index] ?? 0 }))
    .filter((share) => share.amount > 0)
}

/** The member who opened the ticket, else the one responsible for the sale. */
export function defaultTipStaff(
  state: State,
  { ticketId }: Pick<SalePayload, 'ticketId'>,
  { staffId }: Pick<SaleRow, 'staffId'>,
): string | null {
  const waiter = findById(state.tickets, ticketId)?.createdBy
  return findById(state.staff, waiter)?.id ?? (staffId || null)
}

/** The tip of a sale and who gets it, including the tips of shares that were paid before. */
export function saleTip(
  state: State,
  basket: PricedBasket,
  rows: readonly PaymentRow[],
  payload: SalePayload,
  sale: SaleRow,
): TipFields {
  const tip = sum(rows, (row) => row.tip)
  const newTip = sum(rows, (row) => (heldPart(row) ? 0 : row.tip))
  if (newTip === 0 && payload.tipStaff) {
    fail('TIP_SPLIT_MISMATCH', 'data.tipStaff names who gets a tip, but no payment carries one')
  }
  if (tip === 0) return {}
  // Tips that came with a share stay valid if dishes were removed later.
  if (newTip > 0 && tip > basket.total)
    fail('TIP_TOO_HIGH', `the ${tip} tip is above the ${basket.total} of the receipt`)
  const recipient = defaultTipStaff(state, payload, sale)
  const heldTipShares = rows.flatMap(({ ticketPaymentId = '' }) => {
    const part = rowById(state.ticketPayments, ticketPaymentId)
    return part?.kind === 'payment' ? (part.tipStaff ?? []) : []
  })
  return {
    tip,
    tipStaff: mergeTipShares([
      ...heldTipShares,
      ...parseTipStaff(state, payload.tipStaff, newTip, 'data.tipStaff', recipient),
    ]),
  }
}

/** Adds up the shares of each member. Leaves out members who get nothing. */
function mergeTipShares(shares: readonly TipShare[]): TipShare[] {
  const sums = sumsBy(shares, ({ staffId, amount }) => [staffId, amount])
  return [...sums].map(([staffId, amount]) => ({ staffId, amount })).filter((share) => share.amount > 0)
}

function laterTips(state: State, saleId: string): TipRow[] {
  return rowsWith(state.tips, 'saleId', saleId)
}

/** Tips taken with the sale or later, less refunded ones. */
export function saleTipTotal(state: State, sale: SaleRow): number {
  const received = (sale.tip ?? 0) + sum(laterTips(state, sale.id), (row) => row.amount)
  return received === 0 ? 0 : received - sum(refundedSoFar(state, sale.id), (refund) => refund.tip)
}

export function saleTipStaff(state: State, sale: SaleRow): TipShare[] {
  const refunded = refundedSoFar(state, sale.id).flatMap(({ tipStaff = [] }) => tipStaff)
  return mergeTipShares([
    ...(sale.tipStaff ?? []),
    ...laterTips(state, sale.id).flatMap(({ staff }) => staff),
    ...refunded.map(({ staffId, amount }) => ({ staffId, amount: -amount })),
  ])
}

/** The remaining tips of a sale by payment method, in order of first appearance. */
function tipsByMethod(state: State, sale: SaleRow): Map<string, number> {
  const tips = new Map<string, number>()
  const add = (methodId: string, amount: number) => tips.set(methodId, (tips.get(methodId) ?? 0) + amount)
  for (const row of sale.payments) add(row.methodId, row.tip ?? 0)
  for (const row of laterTips(state, sale.id)) add(row.methodId, row.amount)
  for (const refund of refundedSoFar(state, sale.id)) {
    for (const row of refund.payments) add(row.methodId, -(row.tip ?? 0))
  }
  return tips
}

/**
 * Refunds the tips on top of the refund's amount. A void always does; another refund does if it returns the last of the
 * sale and `refundTip` is set. Tips return by their own method if the refund uses it.
 */
export function refundTip(
  state: State,
  sale: EffectiveSale,
  rows: readonly PaymentRow[],
  data: unknown,
  { voided, full }: { voided: boolean; full: boolean },
): TipFields {
  const request = isPlainObject(data) ? data.refundTip : undefined
  if (request !== undefined && typeof request !== 'boolean') fail('TIP_INVALID', 'data.refundTip must be true or false')
  if (request && !voided && !full) {
    fail('TIP_INVALID', 'data.refundTip: a partial refund keeps the tip; give it back with the full refund')
  }
  const tip = voided || request ? saleTipTotal(state, sale) : 0
  if (tip <= 0) return {}
  const money = rows.filter((row) => !NO_TIP_TYPES.includes(row.type))
  if (!money.length) fail('TIP_ON_ACCOUNT', 'a tip goes back in money, not to an account, a deposit or prepaid value')
  let remaining = tip
  for (const [methodId, amount] of tipsByMethod(state, sale)) {
    const sameMethod = money.filter((row) => row.methodId === methodId)
    const part = sameMethod.length ? Math.min(Math.max(amount, 0), remaining) : 0
    spreadByAmount(part, sameMethod, (row, share) => {
      row.tip = (row.tip ?? 0) + share
    })
    remaining -= part
  }
  // The rest goes on one row, preferably not cash: spread over several, rounding would lose some of it.
  const fallbackRow = money.find((row) => row.type !== 'cash') ?? money[0]
  if (fallbackRow && remaining > 0) fallbackRow.tip = (fallbackRow.tip ?? 0) + remaining
  return { tip, tipStaff: saleTipStaff(state, sale) }
}

function requireTippableSale(state: State, value: unknown): SaleRow {
  const sale = requireReceipt(state, value)
  if (sale.type !== 'SALE' || sale.archived) return fail('TIP_INVALID', 'a tip is added to a sale receipt of this POS')
  if (refundedSoFar(state, sale.id).some((refund) => refund.void || refund.tip)) {
    fail('TIP_SALE_VOIDED', 'this sale was voided or its tip given back')
  }
  if (!tipsEnabled(state, sale.storeId)) fail('TIP_INVALID', 'tips are off in this store')
  return sale
}

function requireTippableMethod(state: State, value: unknown): PaymentMethod {
  const method = requireRow('payment method', state.paymentMethods, value, 'data.methodId')
  if (method.active === false) fail('PAYMENT_METHOD_INACTIVE', `payment method "${method.name}" is inactive`)
  assertTipMethod(method)
  return method
}

/** Managers may add tips after the shift or the day of the sale is over. */
function canManageTips(state: State, actor: string, storeId: string): boolean {
  const member = findById(state.staff, actor)
  if (!member) return actor === DEPLOYMENT_OWNER
  return runsShop(roleBase(state, staffRole(state, member, storeId)))
}

/** Finds the id of the shift that a later tip counts in. A tip on a card slip may have none. */
function findTipShiftId(state: State, sale: SaleRow, isCash: boolean, command: Command): string | null {
  const { shiftId } = command.data
  const isNamed = shiftId !== undefined && shiftId !== null
  const findShift = () => resolveShift(state, shiftId, sale.storeId, command.deviceId)?.id ?? null
  if (isDrawerOpen(state, sale, command.at)) {
    if (!sale.shiftId) return findShift()
    if (isNamed && shiftId !== sale.shiftId) {
      fail('SHIFT_STORE_MISMATCH', 'data.shiftId: a tip of an open session goes into that session')
    }
    return sale.shiftId
  }
  if (!canManageTips(state, command.actor, sale.storeId)) {
    fail('TIP_WINDOW_CLOSED', 'the session of this sale is closed: a manager adds the tip')
  }
  if (isCash || isNamed) return findShift()
  // A tip on a card slip needs no open shift.
  return nullIfRefused(findShift)
}

interface TipTaking
  extends Pick<TipRow, 'saleId' | 'methodId' | 'amount'>,
    Partial<Pick<TipRow, 'id' | 'note' | 'shiftId'>> {
  /** Without amounts, the tip is shared equally. */
  staff?: SalePayload['tipStaff']
}

/** `sale.tip`: adds a tip that was written on a card slip, or left on the table in cash. */
export function tipCommand(state: State, command: Command<TipTaking>): TipRow {
  const data = allowKeys(command.data, TIP_KEYS, 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  if (rowById(state.tips, id)) fail('TIP_EXISTS', `data.id: tip "${id}" already exists`)
  const sale = requireTippableSale(state, data.saleId)
  const method = requireTippableMethod(state, data.methodId)
  const amount = assertTip(data.amount, 'data.amount')
  if (amount === 0) fail('TIP_INVALID', 'data.amount must be above 0')
  if (saleTipTotal(state, sale) + amount > sale.total) {
    fail('TIP_TOO_HIGH', `the tips of this sale would pass its ${sale.total} total`)
  }
  const note = optionalText(data.note, 'data.note', { max: 300 }).trim()
  const isCash = method.type === 'cash'
  const shiftId = findTipShiftId(state, sale, isCash, command)
  if (isCash && !shiftId) fail('SHIFT_REQUIRED', 'a cash tip goes into an open session')
  const recipient = sale.tipStaff?.length === 1 ? sale.tipStaff[0]?.staffId : (sale.servedBy ?? sale.staffId)
  const staff = parseTipStaff(state, data.staff, amount, 'data.staff', recipient || null)

  const row: TipRow = {
    id,
    saleId: sale.id,
    storeId: sale.storeId,
    ...(sale.number !== undefined && { number: sale.number }),
    shiftId,
    methodId: method.id,
    name: method.name,
    type: method.type,
    amount,
    staff,
    ...(note && { note }),
    ...traceOf(command),
  }
  state.tips ??= []
  state.tips.push(row)
  return row
}

/** Returns the shop's own amounts, else those that bring the total to a round figure. */
export function tipSuggestions(total: number, list: readonly number[] = []): number[] {
  if (list.length) return list.filter((amount) => Number.isSafeInteger(amount) && amount > 0).slice(0, 4)
  const amounts = SUGGESTION_STEPS.map((step) => step * Math.ceil((total + 1) / step) - total)
  return [...new Set(amounts)]
}
