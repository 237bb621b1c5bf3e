/*
 * Turns the payload of a sale command into a row of `state.sales`. `completeSale` prices the
 * basket, checks times, ids, reasons, modifiers, menus and the receipt number, settles the
 * payments and runs the validation hooks. Only then does it move stock and count the customer's
 * visit; the new row passes through the tip, value and availability steps before it is pushed.
 * `saleComplete` adds the hook after the sale and the payment of the ticket, so a direct caller of
 * `completeSale` gets neither.
 */
import { recordSaleAvailability } from '../catalogue/availability.ts'
import { assertMenuRules } from '../catalogue/menus.ts'
import { assertModifierRules } from '../catalogue/modifiers.ts'
import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { allowKeys, assertId, assertString, findById, isPlainObject } from '../core/validate.ts'
import { countSale } from '../payments/sale-customer.ts'
import { type Command, traceOf } from '../state/command.ts'
import { pluginActive, runHooks } from '../state/hooks.ts'
import type { State } from '../state/model.ts'
import { assertDiscountReason } from '../state/reasons.ts'
import { wasSent } from '../tickets/station-picture.ts'
import { payOpenTicket } from '../tickets/ticket-paid.ts'
import { pickupComplete } from '../value/engagements.ts'
import { valueSalePiece } from '../value/value-lines.ts'
import { computeBasket, SALE_KEYS } from './basket.ts'
import { lineTaxClass } from './discounts.ts'
import { payBasket } from './pay-basket.ts'
import type { SaleRow } from './receipt-rows.ts'
import { assertSaleIdFree, RECEIPT_NUMBER } from './records.ts'
import type { BasketLine, PricedBasket, SalePayload } from './rows.ts'
import { ofDrawer, resolveShift } from './shift.ts'
import { moveSoldStock } from './sold-stock.ts'
import { defaultTipStaff, saleTip } from './tips.ts'

/** The plugin whose fiscal classes a sale freezes on its lines. */
export const FISCAL_CLASS_PLUGIN = 'l10n_id'

/** A payment screen keeps its prices this long; a till's clock may run a little ahead. */
export const PRICED_WINDOW = 30 * 60_000
const CLOCK_TOLERANCE = 60_000

export function freezesTaxClass(state: State, storeId: string): boolean {
  return pluginActive(state, FISCAL_CLASS_PLUGIN, storeId)
}

/**
 * A receipt keeps the number its till printed: a taken one refuses the sale, and is never changed to fit. The numbers of
 * the system that the shop had before are no till's of today.
 */
export function assertReceiptNumber(state: State, value: unknown): string {
  const number = assertString(value, 'data.number', { min: 3, max: 18 })
  if (!RECEIPT_NUMBER.test(number)) fail('INVALID_RECEIPT_NUMBER', 'data.number must look like <PREFIX>-<n>')
  // Archived receipts don't block a number: if the only A1-12 is archived, a till may still use
  // A1-12.
  if (rowsWith(state.sales, 'number', number).some((receipt) => !receipt.archived)) {
    fail('RECEIPT_NUMBER_TAKEN', `receipt number ${number} is already used`)
  }
  return number
}

/** Every manual discount of a sale or ticket says why; loyalty points excuse the ticket discount they pay through. */
export function assertSaleReasons(data: unknown): void {
  if (!isPlainObject(data)) return
  const lines = Array.isArray(data.lines) ? data.lines : []
  for (const [index, line] of lines.entries()) assertDiscountReason(line?.discount, `data.lines[${index}].discount`)
  // A missing or unreadable `redeemedPoints` becomes NaN, which is not above 0, so the discount
  // then needs its reason like any other.
  assertDiscountReason(data.discount, 'data.discount', { points: Number(data.redeemedPoints) > 0 })
}

function assertPricedAt(pricedAt: string | undefined, at: string): void {
  if (!pricedAt) return
  // Positive if the prices are older than the sale. Priced at 11:45 for a sale at 12:00 gives
  // 900,000 ms and passes; 11:29 gives 1,860,000 and is refused; 12:00:45 gives -45,000 and
  // passes, as it is within the tolerance.
  const lag = Date.parse(at) - Date.parse(pricedAt)
  // Written as a negated range so that an unreadable time is refused too: it makes `lag` NaN, and
  // both comparisons are then false.
  if (!(lag >= -CLOCK_TOLERANCE && lag <= PRICED_WINDOW)) {
    fail('PRICED_AT_OUT_OF_RANGE', 'data.pricedAt must be within the 30 minutes before the sale')
  }
}

function priceSale(state: State, data: SalePayload, at: string): PricedBasket {
  const basket = computeBasket(state, data, { at, value: true })
  if (!freezesTaxClass(state, basket.storeId)) return basket
  // The class is copied onto each line at the time of sale, so later changes to taxes, items or
  // categories don't alter what the stored line says.
  return { ...basket, lines: basket.lines.map((line) => ({ ...line, taxClass: lineTaxClass(state, line) })) }
}

function rewardCustomer(state: State, basket: PricedBasket, at: string): void {
  const known = findById(state.customers, basket.customerId)
  // May be negative: a sale that earns 5 points and redeems 20 counts as -15.
  const points = basket.loyaltyEarned - basket.redeemedPoints
  // A customer id that matches nobody is passed over here, and the sale goes on.
  if (known) countSale(state, known, 1, points, basket.total).lastVisitAt = at
}

function storeValueLines(state: State, sale: SaleRow): void {
  for (const line of sale.valueLines ?? []) {
    // Joins both ids, so line `l1` of sale `s1` gets `s1:l1`. It is set before the line is handed
    // on, and since the line belongs to the sale, the stored sale carries it too.
    line.lotId = `${sale.id}:${line.id}`
    state.valueReceipts ??= []
    state.valueReceipts.push(valueSalePiece(sale, line, sale.customerId))
  }
}

/** Turns a paid basket into a stored sale: everything is judged before anything is written. */
export function completeSale(
  state: State,
  command: Command<SalePayload>,
  { batch = false }: { batch?: boolean } = {},
): SaleRow {
  // Pricing judges the whole payload before anything else reads it.
  const data = allowKeys(command.data, SALE_KEYS, 'data') as unknown as SalePayload
  const { at } = command
  const basket = priceSale(state, data, at)
  assertPricedAt(data.pricedAt, at)
  // Without an id of its own the sale takes that of the command. Either one must be free.
  const id = assertSaleIdFree(state, data.id == null ? command.id : assertId(data.id, 'data.id'), 'data.id')
  assertSaleReasons(data)
  const { ticketId } = data
  // Tells the modifier check which lines are new: those that come from no engagement and, if the
  // sale pays a ticket, were not sent from it before.
  const isNew = (line: BasketLine) => line.engagementLineId == null && (!ticketId || !wasSent(state, ticketId, line))
  assertModifierRules(state, data.lines, 'data.lines', isNew)
  assertMenuRules(state, data.lines)
  const number = data.number == null ? null : assertReceiptNumber(state, data.number)
  // Only a batch may go without a shift, and only if it names none. A shift that it does name is
  // resolved as for a till.
  const shift = batch && !data.shiftId ? null : resolveShift(state, data.shiftId, basket.storeId, command.deviceId)

  const settlement = payBasket(state, command, basket, { batch, saleId: id, shift })
  // The last step that can refuse the sale before stock and customer are touched, so a hook that
  // throws here leaves both as they were. It comes after the settlement because hooks receive that
  // as well.
  runHooks('sale.validate', state, basket, { storeId: basket.storeId, command, settlement })

  moveSoldStock(state, id, basket, command)
  rewardCustomer(state, basket, at)
  const sale: SaleRow = {
    id,
    type: 'SALE',
    ...(number && { number }),
    ...basket,
    payments: settlement.payments,
    paid: settlement.paid,
    tendered: settlement.tendered,
    change: settlement.change,
    ...(settlement.surcharge && { surcharge: settlement.surcharge }),
    ...(settlement.rounding && { rounding: settlement.rounding }),
    ...(settlement.back.amount && { sharesBack: settlement.back.amount }),
    ...(settlement.back.owed.length > 0 && { sharesOwed: settlement.back.owed }),
    ...ofDrawer(shift, command),
    ...traceOf(command),
    ...(data.offlineAt && { offlineAt: data.offlineAt }),
  }
  const servedBy = defaultTipStaff(state, data, sale)
  // Stored only if it differs from the sale's own `staffId`, so a missing `servedBy` means that no
  // other person was found. It must be set before `saleTip`, which reads the sale.
  if (servedBy && servedBy !== sale.staffId) sale.servedBy = servedBy
  Object.assign(sale, saleTip(state, basket, settlement.payments, data, sale))
  storeValueLines(state, sale)
  recordSaleAvailability(state, sale, command)
  state.ticketPayments?.push(...settlement.back.rows)
  state.sales.push(sale)
  // Runs once the sale is in `state.sales`, so code that looks it up there finds it.
  pickupComplete(state, sale, command)
  return sale
}

/** The command a till sends: the sale, then what closes the ticket it was paid from. */
export function saleComplete(state: State, command: Command<SalePayload>): void {
  const sale = completeSale(state, command)
  runHooks('sale.afterComplete', state, sale, { storeId: sale.storeId, command })
  payOpenTicket(state, sale, command)
}
