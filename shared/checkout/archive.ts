/*
 * Checks one receipt field by field, derives its totals and appends it to `state.sales`. The
 * references and the sold receipt of a refund are resolved first, then the lines are built, and
 * their sum decides which payments are acceptable. Amounts of taxes are taken as given, while the
 * taxable amount, the tax and the total follow from them. Appending is the last step, so a receipt
 * that fails a check here is not added. A separate guard for closed months works on the raw data,
 * and its caller supplies the lookup.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertBoolean,
  assertEach,
  assertEnum,
  assertFiniteNumber,
  assertId,
  assertISODate,
  assertMoney,
  assertQuantity,
  assertString,
  findById,
  idText,
  isGiven,
  isPlainObject,
  MAX_LINES,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'
import { isOrderTax } from '../receipts/charges.ts'
import { fiscalMonth, fiscalTimeZone } from '../receipts/fiscal-month.ts'
import { assertSaleIdFree } from '../receipts/records.ts'
import { refundedQuantity, refundedSoFar, refundsOfLine } from '../receipts/refund-status.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import { lineTotals } from '../sale/line-totals.ts'
import type { PaymentRow, SaleLine, TaxDetail } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'

/**
 * Imports receipts of the system that a shop used before. They become ordinary rows with consistent amounts, and don't
 * change stock, points, accounts or shifts.
 */

const RECEIPT_KEYS = [
  'id',
  'type',
  'originalSaleId',
  'storeId',
  'customerId',
  'staffId',
  'staffName',
  'at',
  'lines',
  'payments',
  'note',
  'diningOption',
  'reason',
  'loyaltyEarned',
  'redeemedPoints',
  'source',
] as const
/**
 * Derived figures such as `total`, `taxable` and `tax` are not accepted, so that a command can't
 * contradict its own amounts. `lineId` has an effect on lines of a refund alone, where it names
 * the sold line.
 */
const LINE_KEYS = [
  'itemId',
  'variantId',
  'lineId',
  'name',
  'variantName',
  'sku',
  'quantity',
  'unitPrice',
  'subtotal',
  'discount',
  'taxes',
  'costTotal',
  'note',
] as const
/**
 * This limit applies to one line, the next one to a whole receipt.
 */
const MAX_TAXES = 10
const MAX_PAYMENTS = 20

/**
 * A value that isn't given counts as 0, but one that is given must still be a valid amount:
 * malformed input is refused and not replaced by 0.
 */
const moneyOr0 = (value: unknown, path: string) => (isGiven(value) ? assertMoney(value, path) : 0)
const idOrNull = (value: unknown, path: string) => (isGiven(value) ? assertId(value, path) : null)
/**
 * The type parameter lets a field fall back to either an empty text or null, as its row needs.
 */
const textOr = <T>(fallback: T, value: unknown, path: string, max: number) =>
  isGiven(value) ? assertString(value, path, { max }) : fallback

/**
 * The rate is stored for information, while the amount is what enters the totals. The two are not
 * compared, since the previous system may have rounded differently.
 */
function archivedTax(state: State, value: unknown, path: string): TaxDetail {
  const data = allowKeys(value, ['taxId', 'name', 'rate', 'included', 'amount'], path)
  const taxId = idOrNull(data.taxId, `${path}.taxId`)
  const name = assertString(data.name, `${path}.name`, { min: 1, max: 80 })
  // An id that the shop doesn't have is no error here: the tax keeps it, but gets no `kind`.
  const tax = findById(state.taxes, taxId)
  // A tax without an id gets one made from its name, such as `archived:PB1`, so that equal names
  // add up to one entry in the summary of the receipt.
  return {
    taxId: taxId ?? `archived:${name}`,
    name,
    rate: assertFiniteNumber(data.rate, `${path}.rate`, { min: 0, max: 100 }),
    included: assertBoolean(data.included, `${path}.included`),
    // The tax declaration of the month of the change includes the regional tax of both systems.
    ...(tax && isOrderTax(tax) && { kind: tax.kind === 'pb1' ? ('pb1' as const) : ('order' as const) }),
    amount: assertMoney(data.amount, `${path}.amount`),
  }
}

/** Finds the sold line. A refund takes its item from there, so that reports count both under the same item. */
function findRefundedLine(sale: SaleRow, lineId: unknown, path: string): SaleLine {
  // Ids are compared as text, so that 1 and "1" name the same line.
  const line = isGiven(lineId) ? sale.lines.find((row) => String(row.id) === idText(lineId)) : undefined
  return line ?? fail('UNKNOWN_LINE', `${path}.lineId "${idText(lineId)}" is not on sale "${sale.id}"`)
}

/**
 * Works out the amounts of a line from its subtotal, discount and taxes. A subtotal of 50,000 with
 * a discount of 5,000 is taxable at 45,000. A tax of 4,500 on top makes the total 49,500, whereas
 * an included one leaves it at 45,000. `unitPrice` and `quantity` are stored as given and don't
 * enter these amounts.
 */
function archivedLine(state: State, refunded: SaleRow | null, value: unknown, index: number) {
  const path = `data.lines[${index}]`
  const data = allowKeys(value, LINE_KEYS, path)
  const itemId = idOrNull(data.itemId, `${path}.itemId`)
  // The item may have been deleted since. The line then keeps the given id, but has no category
  // and no variant.
  const item = rowById(state.items, itemId)
  const variantId = idOrNull(data.variantId, `${path}.variantId`)
  const quantity = assertQuantity(data.quantity, `${path}.quantity`)
  const subtotal = assertMoney(data.subtotal, `${path}.subtotal`)
  const discount = moneyOr0(data.discount, `${path}.discount`)
  // Keeps `taxable` from becoming negative.
  if (discount > subtotal) fail('INVALID_ARCHIVE', `${path}.discount exceeds the line subtotal`)
  const taxes = isGiven(data.taxes) ? assertArray(data.taxes, `${path}.taxes`, { max: MAX_TAXES }) : []
  const taxDetails = taxes.map((tax, place) => archivedTax(state, tax, `${path}.taxes[${place}]`))
  const taxable = subtotal - discount
  const taxInclusive = sum(taxDetails, (tax) => (tax.included ? tax.amount : 0))
  const taxExclusive = sum(taxDetails, (tax) => (tax.included ? 0 : tax.amount))
  // Included taxes are a part of the taxable amount, so more than that would leave negative
  // revenue.
  if (taxInclusive > taxable) fail('INVALID_ARCHIVE', `${path}: included taxes exceed the line amount`)
  // Null for a sale. For a refund it is the sold line, and an unknown `lineId` ends the command
  // here.
  const sold = refunded && findRefundedLine(refunded, data.lineId, path)
  // Ids count from 1 in the order of the input, and a later refund refers to them. For a refund,
  // the item, variant and category of the sold line win over those in the data.
  return {
    id: index + 1,
    ...(sold && { lineId: data.lineId as number }),
    itemId: sold ? sold.itemId : itemId,
    name: assertString(data.name, `${path}.name`, { min: 1, max: 200 }),
    sku: textOr('', data.sku, `${path}.sku`, 64),
    categoryId: (sold ?? item)?.categoryId ?? null,
    variantId: sold ? sold.variantId : (findById(item?.variants, variantId)?.id ?? null),
    variantName: textOr(null, data.variantName, `${path}.variantName`, 120),
    modifierIds: [],
    soldByWeight: item?.soldByWeight === true,
    quantity,
    unitPrice: assertMoney(data.unitPrice, `${path}.unitPrice`),
    subtotal,
    discount,
    ticketDiscount: 0,
    taxable,
    tax: taxInclusive + taxExclusive,
    taxExclusive,
    taxInclusive,
    taxDetails,
    serviceCharge: 0,
    total: taxable + taxExclusive,
    costTotal: moneyOr0(data.costTotal, `${path}.costTotal`),
    note: textOr('', data.note, `${path}.note`, 300),
  }
}

/**
 * `lineId` is optional in this type, because just the lines of a refund have it.
 */
type ArchivedLine = ReturnType<typeof archivedLine>

function archivedPayment(state: State, value: unknown, path: string): PaymentRow {
  const data = allowKeys(value, ['methodId', 'amount', 'surcharge'], path)
  // Unlike an item, the method must exist, because its name and type are copied to the payment.
  const method =
    findById(state.paymentMethods, data.methodId) ??
    fail('UNKNOWN_PAYMENT_METHOD', `${path}.methodId references unknown payment method "${idText(data.methodId)}"`)
  // The minimum of 1 also keeps the division for the surcharge rate away from 0. A receipt with a
  // total of 0 therefore has an empty list of payments.
  const amount = assertMoney(data.amount, `${path}.amount`, { min: 1 })
  const surcharge = moneyOr0(data.surcharge, `${path}.surcharge`)
  if (surcharge && (method.type === 'cash' || method.type === 'account')) {
    fail('INVALID_SURCHARGE', `${path}: ${method.type} payments cannot carry a surcharge`)
  }
  // The rate is a percentage with two decimals: 1,000 on 40,000 gives 250 / 100 = 2.5. The
  // surcharge is kept beside `amount` and is not part of it.
  return {
    methodId: method.id,
    name: method.name,
    type: method.type,
    amount,
    ...(surcharge && { surcharge, surchargeRate: Math.round((surcharge / amount) * 10_000) / 100 }),
  }
}

/** Archived receipts are fully paid, and never a debt on a customer's account here. */
function archivedPayments(state: State, value: unknown, total: number): PaymentRow[] {
  const payments = assertEach(value, 'data.payments', { max: MAX_PAYMENTS }, (payment, at) =>
    archivedPayment(state, payment, at),
  )
  // Comes before the check of the sum, so that an account payment is named as the reason even if
  // the amounts match.
  if (payments.some((payment) => payment.type === 'account')) {
    fail('INVALID_ARCHIVE', 'An archived receipt cannot open a customer account balance')
  }
  // Neither change nor rounding is accepted: 50,000 for a total of 49,500 is refused. That is why
  // the receipt can state its total as both paid and tendered, with change of 0.
  if (sum(payments, (payment) => payment.amount) !== total) {
    fail('ARCHIVE_PAYMENT_MISMATCH', `payments must total exactly ${total}`)
  }
  return payments
}

/**
 * `ref` also becomes the number of the receipt. Without a source, the row has no number.
 */
function archivedSource(value: unknown) {
  const data = allowKeys(value, ['system', 'ref', 'device'], 'data.source')
  return {
    system: assertString(data.system, 'data.source.system', { min: 1, max: 40 }),
    ref: assertString(data.ref, 'data.source.ref', { min: 1, max: 120 }),
    ...(isGiven(data.device) && { device: assertString(data.device, 'data.source.device', { max: 160 }) }),
  }
}

/**
 * Gives the same error for a sale that doesn't exist, one of another store and a receipt that is
 * itself a refund. A sale must therefore be imported before its refunds.
 */
function findRefundedSale(state: State, value: unknown, storeId: string): SaleRow {
  const sale = rowById(state.sales, assertId(value, 'data.originalSaleId'))
  if (sale?.type !== 'SALE' || sale.storeId !== storeId) {
    return fail('UNKNOWN_SALE', 'An archived refund needs its archived sale in the same store')
  }
  return sale
}

/** Counts earlier refunds, and the previous lines of this one. */
function assertWithinSold(state: State, sale: SaleRow, lines: readonly ArchivedLine[]): void {
  const refunds = refundedSoFar(state, sale.id)
  // Each step adds up the earlier refunds and this refund's lines up to the current one. With 3
  // sold and 1 refunded before, two lines of 1 give 2 and then 3, which passes, and a third would
  // give 4 and fail.
  for (const [index, { lineId }] of lines.entries()) {
    const sold = sale.lines.find((line) => String(line.id) === String(lineId))?.quantity ?? 0
    const sameLines = lines.slice(0, index + 1).filter((line) => String(line.lineId) === String(lineId))
    const refunded =
      refundedQuantity(refundsOfLine(refunds, lineId as number)) + sum(sameLines, (line) => line.quantity)
    // Sums of fractions can be slightly too high, as 0.1 + 0.2 is in floating point. Without the
    // rounding, a refund of exactly what was sold could be refused.
    if (roundQuantity(refunded) > sold) {
      fail('REFUND_EXCEEDS_SOLD', `archived refund line ${lineId} exceeds the ${sold} sold`)
    }
  }
}

/**
 * A reference that isn't given becomes null, whereas one that is given must exist.
 */
function findReference<T extends { id: string }>(
  rows: readonly T[],
  value: unknown,
  key: string,
  what: string,
): T | null {
  const id = idOrNull(value, `data.${key}`)
  if (id === null) return null
  return findById(rows, id) ?? fail('UNKNOWN_REFERENCE', `data.${key} references unknown ${what} "${id}"`)
}

/** `sale.archive`: imports one receipt of the previous system. No screen sends it. */
export function archiveCommand(state: State, command: Command): ReceiptRow {
  const data = allowKeys(command.data, RECEIPT_KEYS, 'data')
  // A taken id is refused, so sending the same receipt again can't count it twice.
  const id = assertSaleIdFree(state, assertId(data.id, 'data.id'), 'data.id')
  const type = isGiven(data.type) ? assertEnum(data.type, ['SALE', 'REFUND'], 'data.type') : 'SALE'
  const { id: storeId, name: storeName } = requireRow('store', state.stores, data.storeId, 'data.storeId')
  // Also tells the code below whether this is a refund: null means a sale.
  const original = type === 'REFUND' ? findRefundedSale(state, data.originalSaleId, storeId) : null
  const customer = findReference(state.customers, data.customerId, 'customerId', 'customer')
  const staff = findReference(state.staff, data.staffId, 'staffId', 'staff')
  const at = assertISODate(data.at, 'data.at')
  const entries = assertArray(data.lines, 'data.lines', { min: 1, max: MAX_LINES })
  const lines = entries.map((line, index) => archivedLine(state, original, line, index))
  const total = sum(lines, (line) => line.total)
  // Needs the total of the lines, so it can't run before they are built.
  const payments = archivedPayments(state, data.payments, total)
  const surcharge = sum(payments, (payment) => payment.surcharge)
  const source = isGiven(data.source) ? archivedSource(data.source) : null
  // Members after `lineTotals` replace those of the same name that it returns. The customer's name
  // is the present one in this shop, while the staff name comes from the data, since that person
  // may have no row here. A `shiftId` of null ties the receipt to no shift.
  const row = {
    id,
    type,
    ...(original && { originalSaleId: original.id }),
    storeId,
    storeName,
    customerId: customer?.id ?? null,
    customerName: customer?.name ?? null,
    ...lineTotals(lines, null),
    serviceCharge: 0,
    serviceChargeRate: 0,
    serviceChargeName: '',
    total,
    costTotal: sum(lines, (line) => line.costTotal),
    payments,
    paid: total,
    tendered: total,
    change: 0,
    ...(surcharge && { surcharge }),
    redeemedPoints: moneyOr0(data.redeemedPoints, 'data.redeemedPoints'),
    loyaltyEarned: original ? 0 : moneyOr0(data.loyaltyEarned, 'data.loyaltyEarned'),
    ...(original && { loyaltyReversed: 0, redeemedPointsRestored: 0, reason: refundReason(data) }),
    note: textOr('', data.note, 'data.note', 1000),
    diningOption: textOr(null, data.diningOption, 'data.diningOption', 60),
    shiftId: null,
    staffId: staff?.id ?? null,
    ...(isGiven(data.staffName) && { staffName: assertString(data.staffName, 'data.staffName', { max: 120 }) }),
    actor: command.actor,
    deviceId: command.deviceId,
    at,
    archived: true,
    ...(source && { source, number: source.ref }),
  }
  // Must come before the receipt is added: its own lines would otherwise count as earlier refunds
  // too.
  if (original) assertWithinSold(state, original, lines)
  // The lines lack members that only this system has. All readers of receipts treat them as absent.
  const receipt = row as unknown as ReceiptRow
  state.sales.push(receipt)
  return receipt
}

/**
 * Gives a refund without a reason a fixed text, so that its row has one in either case.
 */
const refundReason = (data: PlainObject) =>
  isGiven(data.reason) ? assertString(data.reason, 'data.reason', { min: 1, max: 300 }) : 'archived refund'

/**
 * Refuses receipts of a month that was declared to the tax office. Only the shop server calls this, since tills don't
 * know which months are closed.
 */
export function assertArchiveOpen(
  state: State,
  data: unknown,
  isClosed: (storeId: string, month: string) => boolean,
): void {
  // Returning means that nothing is refused here. Data without a usable store or date passes,
  // because `archiveCommand` does its own checks on both.
  if (!isPlainObject(data) || typeof data.storeId !== 'string') return
  if (typeof data.at !== 'string' || Number.isNaN(Date.parse(data.at))) return
  // The month depends on the shop's time zone: the last hours of a month in UTC can already belong
  // to the next one there.
  const month = fiscalMonth(data.at, fiscalTimeZone(state, data.storeId))
  if (!isClosed(data.storeId, month)) return
  fail(
    'FISCAL_PERIOD_CLOSED',
    `${month} is closed for store ${data.storeId}: an archived receipt cannot be added to a declared month`,
  )
}
