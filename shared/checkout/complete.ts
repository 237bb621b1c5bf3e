import { recordSaleAvailability } from '../catalogue/availability.ts'
import { assertMenuRules } from '../catalogue/menus.ts'
import { assertModifierRules } from '../catalogue/modifiers.ts'
import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { allowKeys, assertId, assertMoney, assertString, findById } from '../core/validate.ts'
import { countSale } from '../customers/sale-customer.ts'
import { heldPart } from '../receipts/held-parts.ts'
import { assertSaleIdFree, RECEIPT_NUMBER } from '../receipts/records.ts'
import type { SaleRow } from '../receipts/rows.ts'
import { drawerFields, resolveShift } from '../receipts/shift.ts'
import { computeBasket, SALE_KEYS } from '../sale/basket.ts'
import { discountNeeds } from '../sale/discount-approval.ts'
import { assertSaleReasons, lineTaxClass } from '../sale/discounts.ts'
import type { BasketLine, PricedBasket, SalePayload } from '../sale/rows.ts'
import { assertPricedAt } from '../sale/sale-terms.ts'
import { moveSoldStock } from '../sale/sold-stock.ts'
import { defaultTipStaff, saleTip } from '../sale/tips.ts'
import { pluginActive, runHooks } from '../schemas/hooks.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import { isReplayed } from '../state/copies.ts'
import type { State } from '../state/model.ts'
import { wasSent } from '../tickets/station-picture.ts'
import { payOpenTicket } from '../tickets/ticket-paid.ts'
import { voidNeeds } from '../tickets/void-approval.ts'
import { pickupComplete } from '../value/engagements.ts'
import { valueSalePiece } from '../value/value-lines.ts'
import { payBasket } from './pay-basket.ts'

/** With this plugin, sales store the fiscal class of each line. */
export const FISCAL_CLASS_PLUGIN = 'l10n_id'

export function freezesTaxClass(state: State, storeId: string): boolean {
  return pluginActive(state, FISCAL_CLASS_PLUGIN, storeId)
}

/**
 * Receipts keep the number that their till printed, so that a duplicate refuses the sale. Numbers of archived receipts
 * may occur again.
 */
export function assertReceiptNumber(state: State, value: unknown): string {
  const number = assertString(value, 'data.number', { min: 3, max: 18 })
  if (!RECEIPT_NUMBER.test(number)) fail('INVALID_RECEIPT_NUMBER', 'data.number must look like <PREFIX>-<n>')
  if (rowsWith(state.sales, 'number', number).some((receipt) => !receipt.archived)) {
    fail('RECEIPT_NUMBER_TAKEN', `receipt number ${number} is already used`)
  }
  return number
}

function priceSale(state: State, data: SalePayload, at: string): PricedBasket {
  const basket = computeBasket(state, data, { at, value: true })
  // Reports can't read larger amounts, even of what is given away. Earlier versions accepted them.
  if (!isReplayed(state)) assertMoney(basket.subtotal, 'data.subtotal')
  if (!freezesTaxClass(state, basket.storeId)) return basket
  return { ...basket, lines: basket.lines.map((line) => ({ ...line, taxClass: lineTaxClass(state, line) })) }
}

/** Counts the visit, what was spent, and the points that were earned and used. */
function addSaleToCustomer(state: State, basket: PricedBasket, at: string): void {
  const customer = findById(state.customers, basket.customerId)
  const points = basket.loyaltyEarned - basket.redeemedPoints
  if (customer) countSale(state, customer, 1, points, basket.total).lastVisitAt = at
}

/** Opens a lot for each balance, punch card and gift card that was sold. */
function storeValueLines(state: State, sale: SaleRow): void {
  for (const line of sale.valueLines ?? []) {
    line.lotId = `${sale.id}:${line.id}`
    state.valueReceipts ??= []
    state.valueReceipts.push(valueSalePiece(sale, line, sale.customerId))
  }
}

/**
 * Stores a paid basket as a sale. All checks come before the first change. `batch` sells many cards to an account at
 * once, if need be without a shift.
 */
export function completeSale(
  state: State,
  command: Command<SalePayload>,
  { batch = false }: { batch?: boolean } = {},
): SaleRow {
  // Pricing validates the whole payload before anything else reads it.
  const data = allowKeys(command.data, SALE_KEYS, 'data') as unknown as SalePayload
  const { at } = command
  const basket = priceSale(state, data, at)
  const id = assertSaleIdFree(state, data.id == null ? command.id : assertId(data.id, 'data.id'), 'data.id')
  assertSaleReasons(data)
  const { ticketId } = data
  const isNew = (line: BasketLine) => line.engagementLineId == null && (!ticketId || !wasSent(state, ticketId, line))
  // Third-party servers check all lines.
  const shouldCheck = state.thirdParty ? undefined : isNew
  assertModifierRules(state, data.lines, 'data.lines', shouldCheck)
  assertMenuRules(state, data.lines, 'data.lines', shouldCheck)
  const number = data.number == null ? null : assertReceiptNumber(state, data.number)
  const shift = batch && !data.shiftId ? null : resolveShift(state, data.shiftId, basket.storeId, command.deviceId)

  const settlement = payBasket(state, command, basket, { batch, saleId: id, shift })
  const { payments } = settlement
  assertPricedAt(data.pricedAt, at, payments.every(heldPart) ? payments.at(-1)?.at : at)
  runHooks('sale.validate', state, basket, { storeId: basket.storeId, command, settlement })

  moveSoldStock(state, id, basket, command)
  addSaleToCustomer(state, basket, at)
  const sale: SaleRow = {
    id,
    type: 'SALE',
    ...(number && { number }),
    ...basket,
    payments,
    paid: settlement.paid,
    tendered: settlement.tendered,
    change: settlement.change,
    ...(settlement.surcharge && { surcharge: settlement.surcharge }),
    ...(settlement.rounding && { rounding: settlement.rounding }),
    ...(settlement.sharesBack.amount && { sharesBack: settlement.sharesBack.amount }),
    ...(settlement.sharesBack.owed.length > 0 && { sharesOwed: settlement.sharesBack.owed }),
    ...drawerFields(shift, command),
    ...traceOf(command),
    ...(data.offlineAt && { offlineAt: data.offlineAt }),
  }
  const servedBy = defaultTipStaff(state, data, sale)
  if (servedBy && servedBy !== sale.staffId) sale.servedBy = servedBy
  Object.assign(sale, saleTip(state, basket, payments, data, sale))
  storeValueLines(state, sale)
  recordSaleAvailability(state, sale, command)
  state.ticketPayments?.push(...settlement.sharesBack.rows)
  state.sales.push(sale)
  pickupComplete(state, sale, command)
  return sale
}

/** `sale.complete`: stores the sale and closes the ticket that it pays. */
export function saleComplete(state: State, command: Command<SalePayload>): void {
  const sale = completeSale(state, command)
  runHooks('sale.afterComplete', state, sale, { storeId: sale.storeId, command })
  payOpenTicket(state, sale, command)
}

/** Managers approve discounts above the role's limit, comps, and removed dishes that the kitchen already had. */
export const saleApproval: ApprovalRule = (state, sending) => [
  ...discountNeeds(state, sending),
  ...voidNeeds(state, sending.data.ticketId, sending.data),
]
