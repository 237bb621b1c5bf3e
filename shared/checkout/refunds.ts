/*
 * Books a refund or a void by changing the state and adding one row to `state.sales`. `refundSale`
 * parses the request, works out its lines against earlier refunds, and checks voids and the shift
 * before money moves. Money goes back first, then stock, then loyalty points, and the row is built
 * from what these steps return. Amounts that belong to the whole sale are split by running share,
 * so partial refunds add up to them. New cards, availability and moved debts follow once the row
 * exists, and the last hook runs when it is already stored.
 */
import { creditVoidAvailability } from '../catalogue/availability.ts'
import { fail } from '../core/errors.ts'
import { prorate, sum } from '../core/money.ts'
import { editRow } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertBoolean,
  assertId,
  assertString,
  findById,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import { assertSaleIdFree } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundLine, RefundRow, RefundValueLine } from '../receipts/rows.ts'
import { drawerFields, isDrawerOpen, resolveRefundShift } from '../receipts/shift.ts'
import { lineTotals } from '../sale/line-totals.ts'
import type { RefundPaymentInput, SaleLine } from '../sale/rows.ts'
import type { TipFields } from '../sale/tips.ts'
import { runHooks } from '../schemas/hooks.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { parseReasonId } from '../state/reasons.ts'
import { returnDeposits } from '../value/deposits.ts'
import { reduceMovedDebts } from '../value/moved-debts.ts'
import { returnPrepaid } from '../value/prepaid-payments.ts'
import { bookDifferenceAsRounding, roundingSlack, stateAsSeen } from './as-seen.ts'
import { type RefundedLines, refundedLines } from './refund-lines.ts'
import { assignReturnedValue, refundPayments } from './refund-payments.ts'
import { addExtras, refundableSale } from './refund-preview.ts'
import { restock } from './refund-stock.ts'

/**
 * These are the same keys as the fields of `Refunding`, so a new field has to be added in both
 * places.
 */
export const REFUND_KEYS = [
  'id',
  'saleId',
  'lines',
  'payments',
  'reason',
  'reasonId',
  'void',
  'shiftId',
  'note',
  'refundTip',
  'seen',
] as const

/** A void undoes the sale completely, so nothing may have been refunded yet. Archived receipts can't be voided. */
function assertUntouched(sale: EffectiveSale, refunds: readonly RefundRow[]): void {
  if (sale.archived) fail('VOID_NOT_ALLOWED', 'an archived receipt cannot be voided')
  // The number of refunds counts, not their amount, so even a refund of 0 rules out a void.
  if (refunds.length) fail('VOID_NOT_ALLOWED', 'this sale was already refunded in part; refund the rest instead')
}

/**
 * Only a whole sale can be voided, with none of its prepaid value spent, and only while the drawer that took its money
 * is open.
 */
function assertVoidable(state: State, sale: EffectiveSale, { lines, valueLines }: RefundedLines, at: string): void {
  // The quantity must match exactly. `assertUntouched` has already ruled out earlier refunds, so
  // this request alone has to cover the line.
  const isRefundedInFull = ({ id, quantity }: SaleLine) =>
    lines.some((line) => line.lineId === id && line.quantity === quantity)
  // A sale without goods lines passes here, and the count of its value lines decides.
  const coversSale = sale.lines.every(isRefundedInFull)
  if (!coversSale || valueLines.length !== (sale.valueLines?.length ?? 0)) {
    fail('VOID_NOT_FULL', 'a void cancels every line of the sale in full')
  }
  // A card sold with a face value of 100,000 whose refund line has a lot amount of 70,000 fails,
  // as does one with fewer units than were sold.
  const isUnspent = ({ lineId, lotAmount, units }: RefundValueLine) => {
    const sold = sale.valueLines?.find((line) => line.id === lineId)
    return lotAmount === sold?.facial && units === sold.units
  }
  if (!valueLines.every(isUnspent))
    fail('VOID_NOT_ALLOWED', 'value of this sale was already spent; refund the rest instead')
  if (isDrawerOpen(state, sale, at)) return
  // This only picks the wording; `isDrawerOpen` has already decided.
  const reason = sale.shiftId ? 'the shift of this sale is closed' : 'only a sale of today can be voided'
  fail('VOID_SHIFT_CLOSED', `${reason}; refund it instead`)
}

type RefundedSums = Pick<RefundRow, 'total' | 'subtotal'>
type ShareOfSale = (
  amount: number,
  totalKey: keyof RefundedSums,
  refundedKey: 'channelCommission' | 'loyaltyReversed' | 'redeemedPointsRestored',
) => number

/**
 * Returns a function that prorates an amount of the whole sale by what is refunded so far, less what earlier refunds
 * took.
 */
function sharesOfSale(sale: EffectiveSale, refunds: readonly RefundRow[], current: RefundedSums): ShareOfSale {
  // With 100 points on a sale refunded in three equal parts, the running shares are 33, 67 and
  // 100, so the refunds take 33, 34 and 33. `refunds` must not contain the current refund, or it
  // would count twice.
  return (amount, totalKey, refundedKey) => {
    // Also keeps a sale with a total of 0 from being divided by.
    if (!amount || sale[totalKey] <= 0) return 0
    const refunded = sum(refunds, (refund) => refund[totalKey]) + current[totalKey]
    return prorate(amount, refunded, sale[totalKey]) - sum(refunds, (refund) => refund[refundedKey])
  }
}

/** Takes back earned points and spending, and returns the points that paid for the sale. */
function reverseLoyalty(
  state: State,
  sale: EffectiveSale,
  total: number,
  share: ShareOfSale,
): Pick<RefundRow, 'loyaltyReversed' | 'redeemedPointsRestored'> {
  if (!sale.customerId) return { loyaltyReversed: 0, redeemedPointsRestored: 0 }
  const loyaltyReversed = share(sale.loyaltyEarned, 'total', 'loyaltyReversed')
  // Measured by the subtotal, because `share` gives 0 for a sale whose total is 0, and its points
  // would then not come back.
  const redeemedPointsRestored = share(sale.redeemedPoints, 'subtotal', 'redeemedPointsRestored')
  const stored = findById(state.customers, sale.customerId)
  // If the customer was deleted, the row still records both amounts.
  if (stored) {
    const customer = editRow(state.customers, stored)
    // The limit of 0 applies before the restored points are added: with 50 points, 80 reversed and
    // 20 restored, the customer ends with 20, not 0.
    customer.points = Math.max(0, (customer.points ?? 0) - loyaltyReversed) + redeemedPointsRestored
    // Deposits that the shop kept didn't count as spending.
    if (!sale.system) customer.totalSpent = Math.max(0, (customer.totalSpent ?? 0) - total)
  }
  // Returns the full share, even if the customer had fewer points. Later refunds subtract it, so
  // they don't try to collect the shortfall.
  return { loyaltyReversed, redeemedPointsRestored }
}

/** Totals of the refunded lines, with their part of the sale's charges. */
function refundFigures(sale: EffectiveSale, lines: readonly RefundLine[]) {
  // `lines` has to be left out here: `refundSale` spreads these figures after its own `lines` and
  // would overwrite them.
  const { lines: _lines, promotion: _promotion, ticketDiscountDetail: _detail, ...sums } = lineTotals([...lines], null)
  // Optional fields are spread in only if the sale has them, so the stored row has no keys with
  // undefined values from here.
  return {
    ...sums,
    serviceCharge: sum(lines, (line) => line.serviceCharge),
    serviceChargeRate: sale.serviceChargeRate ?? 0,
    serviceChargeName: sale.serviceChargeName ?? '',
    ...(sale.pricesInclude && { pricesInclude: sale.pricesInclude }),
    ...(sale.orderTypeId !== undefined && { orderTypeId: sale.orderTypeId }),
    ...(sale.orderFee !== undefined && {
      orderFee: sum(lines, (line) => line.orderFee),
      orderFeeName: sale.orderFeeName ?? '',
    }),
  }
}

/** New cards with store credit get a row in `valueReceipts`, like every card. */
function issueCards(state: State, refund: RefundRow): void {
  for (const { issue, newLot, account } of refund.payments) {
    // Only a payment that issues a card has all three; other payments need no row.
    if (!issue || !newLot || !account) continue
    state.valueReceipts ??= []
    state.valueReceipts.push({
      id: newLot.lotId,
      type: 'CARD_CREDIT',
      refundId: refund.id,
      saleId: refund.originalSaleId,
      account,
      amount: newLot.amount,
      storeId: refund.storeId,
      at: refund.at,
    })
  }
}

function parseRequest(state: State, data: PlainObject, commandId: string) {
  // Has to be known first, since voids and refunds accept different reasons.
  const voided = data.void !== undefined && assertBoolean(data.void, 'data.void')
  const reason = assertString(data.reason, 'data.reason', { min: 1, max: 300 })
  const reasonId = parseReasonId(state, data.reasonId, reason, voided ? 'void' : 'refund')
  const note = optionalText(data.note, 'data.note', { max: 1000 })
  const entries = assertArray(data.lines, 'data.lines', { min: 1 })
  // Without an id the refund takes that of the command, and either one must still be free among
  // sales and refunds.
  const id = assertSaleIdFree(state, data.id == null ? commandId : assertId(data.id, 'data.id'), 'data.id')
  return { id, voided, reason, reasonId, note, entries }
}

/** Refunds the money with its surcharge, tips and rounding. */
function returnMoney(
  state: State,
  command: Command,
  sale: EffectiveSale,
  { lines, total, valueTotal }: RefundedLines,
  { id, voided, full }: { id: string; voided: boolean; full: boolean },
): Pick<RefundRow, 'payments' | 'surcharge' | 'rounding'> & TipFields {
  const { payments: namedPayments, seen } = command.data
  // Goods and prepaid value are paid back together.
  const due = total + valueTotal
  const slack = seen === undefined ? undefined : roundingSlack(sale, lines)
  const payments = refundPayments(state, sale, namedPayments, due, lines, valueTotal, slack)
  assignReturnedValue(sale, payments, valueTotal)
  returnDeposits(state, sale, payments)
  returnPrepaid(state, sale, payments, id, command.at, lines)
  const refund = { original: sale, lines, total, payments }
  // The payments are settled by now, but stock, points and the refund row are still untouched if a
  // hook throws.
  runHooks('refund.validate', state, refund, { storeId: sale.storeId, command, voided })
  // Tips, surcharge and rounding are worked out from the sale as the till knew it, while the
  // amount due above comes from the current state.
  const knownState = stateAsSeen(state, sale.id, seen)
  const knownSale = refundableSale(knownState, sale.id)
  const { rounding = 0, ...extras } = addExtras(knownState, knownSale, payments, command.data, { voided, full })
  // Both parts can cancel out, such as 50 and -50, and then the row gets no `rounding`.
  const totalRounding = rounding + bookDifferenceAsRounding(payments, due)
  return { payments, ...(totalRounding && { rounding: totalRounding }), ...extras }
}

export interface Refunding {
  id?: string
  saleId: string
  /**
   * An `itemId` is enough only if the sale has the item on a single line.
   */
  lines: Array<{ lineId?: string | number; itemId?: string; quantity: number; restock?: boolean }>
  /** Defaults to the payments of the sale. */
  payments?: RefundPaymentInput[] | null
  reason?: string | null
  reasonId?: string | null
  void?: boolean
  shiftId?: string | null
  note?: string | null
  refundTip?: boolean
  /** Ids of the refunds, tips and corrections of the sale that the till knew. */
  seen?: string[]
}

/** `sale.refund`: refunds some or all lines of a sale. A void is a full refund from the shift that took the money. */
export function refundSale(state: State, command: Command<Refunding>): RefundRow {
  const data = allowKeys(command.data, REFUND_KEYS, 'data')
  const { at, deviceId } = command
  const sale = refundableSale(state, data.saleId)
  const { storeId, storeName } = sale
  const { id, voided, reason, reasonId, note, entries } = parseRequest(state, data, command.id)

  // Read before the new row is stored, so this list holds earlier refunds only.
  const refunds = refundedSoFar(state, sale.id)
  // Comes before the lines are worked out, so that a void after a partial refund is refused for
  // that reason and not for its quantities.
  if (voided) assertUntouched(sale, refunds)
  const goods = refundedLines(state, sale, refunds, entries, at)
  const { lines, total, valueLines, valueTotal } = goods
  if (voided) assertVoidable(state, sale, goods, at)
  const shift = resolveRefundShift(state, sale, voided, data.shiftId, deviceId)

  // Earlier refunds of 20,000 and this one of 10,000 complete a sale of 30,000. A sale with a
  // total of 0 is complete at once.
  const full = sum(refunds, (refund) => refund.total) + total >= sale.total
  const money = returnMoney(state, command, sale, goods, { id, voided, full })

  restock(state, { id, originalSaleId: sale.id, storeId, lines }, command)
  const figures = refundFigures(sale, lines)
  // Needs the subtotal of the refunded lines, so the figures come first.
  const share = sharesOfSale(sale, refunds, { total, subtotal: figures.subtotal })
  const points = reverseLoyalty(state, sale, total, share)
  // The order of these fields is the order in the stored row, which a test compares.
  const refund: RefundRow = {
    id,
    type: 'REFUND',
    originalSaleId: sale.id,
    storeId,
    storeName,
    customerId: sale.customerId ?? null,
    customerName: sale.customerName ?? null,
    lines,
    ...figures,
    ...(sale.channelCommission !== undefined && {
      channelCommission: share(sale.channelCommission, 'total', 'channelCommission'),
    }),
    total,
    costTotal: sum(lines, (line) => line.costTotal),
    ...(valueLines.length && { valueLines, valueTotal }),
    ...money,
    ...points,
    reason,
    ...(reasonId !== null && { reasonId }),
    ...(voided && { void: true }),
    note,
    ...drawerFields(shift, command),
    ...traceOf(command),
  }
  issueCards(state, refund)
  // Only a void gives availability back; a refund leaves it as it is.
  if (voided) creditVoidAvailability(state, sale, command)
  reduceMovedDebts(state, refund)
  // Stored after the shares are worked out, since from here on the row counts as an earlier
  // refund.
  state.sales.push(refund)
  runHooks('refund.afterApply', state, refund, { storeId, command })
  return refund
}
