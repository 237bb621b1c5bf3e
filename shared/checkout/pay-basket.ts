import type { Shift } from '../cash/rows.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { assertMoney, isPlainObject, type PlainObject } from '../core/validate.ts'
import { assertSaleProofs, parseOfflineAt } from '../payments/proofs.ts'
import { findOpenTicket, heldSettlement, partsOfSale } from '../receipts/held-parts.ts'
import { drawerFields } from '../receipts/shift.ts'
import { computeBasket } from '../sale/basket.ts'
import { storeCashRounding } from '../sale/cash-rounding.ts'
import type { PaymentRow, PricedBasket, SalePayload, SaleSettlement } from '../sale/rows.ts'
import { settlePayments } from '../sale/settlement.ts'
import { planSharesBack, receivedTotal, type SharesBack, surplusOfShares } from '../sale/shares-back.ts'
import { freezeValueShares, imputeValueRows, valueDue } from '../sale/value-rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { TicketPart } from '../tickets/rows.ts'
import { shareToSaleLines } from '../tickets/ticket-shares.ts'
import { imputeAccountRows } from '../value/charges.ts'
import { redeemRows } from '../value/punch-cards.ts'
import { routeAccountRows } from '../value/routes.ts'
import { assertOrderTypeRules } from './order-type-rules.ts'

const totalAmount = (rows: ReadonlyArray<{ amount: number }>) => sum(rows, (row) => row.amount)

/** Refuses a sale that no longer fits the shares paid on its ticket. */
function assertPartsFit(state: State, data: SalePayload, basket: PricedBasket, heldAmount: number, owed: number): void {
  const ticketType = findOpenTicket(state, data.ticketId)?.orderTypeId ?? null
  if (ticketType !== (basket.orderTypeId ?? null)) {
    fail('ORDER_TYPE_PAID', `data.orderTypeId: ticket "${data.ticketId}" was partly paid as another order type`)
  }
  if (heldAmount > owed) {
    fail('TICKET_TOTAL_BELOW_PAID', `the ${owed} of this receipt is below the ${heldAmount} already paid on its ticket`)
  }
}

/**
 * Removes payments that were booked as shares of the ticket in the meantime, so that their money counts once. The sale
 * then expects these shares.
 */
function withoutShares(data: SalePayload, shares: readonly TicketPart[]): SalePayload {
  const { payments, expectedPaid } = data
  // A share that was booked from a received payment has the id of its attempt.
  const isShare = (row: unknown) => isPlainObject(row) && shares.some(({ id }) => id === row.attemptId)
  if (!Array.isArray(payments) || !payments.some(isShare)) return data
  const bookedShares = shares.filter(({ id }) => payments.some((row) => isPlainObject(row) && row.attemptId === id))
  return {
    ...data,
    payments: payments.filter((row) => !isShare(row)),
    ...(expectedPaid != null && { expectedPaid: expectedPaid + totalAmount(bookedShares) }),
  }
}

/** Settles the remaining amount. Refuses the sale if money is missing. */
function settleDue(state: State, data: SalePayload, basket: PricedBasket, due: number): SaleSettlement {
  const rounding = storeCashRounding(state, basket.storeId)
  const options = { value: true, tips: true, proofs: true }
  const payments = data.payments ?? []
  const rest = settlePayments(state, due, payments, 'data.payments', rounding, basket.lines, basket.storeId, options)
  if (rest.due > 0) {
    const owed = basket.total + (basket.valueTotal ?? 0)
    fail('INSUFFICIENT_PAYMENT', `payments cover ${owed - due + rest.paid} of ${owed}`)
  }
  return rest
}

/**
 * Checks the payments by the rules of the order type, splits them by the routes of their accounts, and charges the
 * accounts, deposits and prepaid value that they name.
 */
function imputeRows(state: State, command: Command, basket: PricedBasket, settled: PaymentRow[]): PaymentRow[] {
  if (settled.some((row) => row.type === 'account' && !row.accountId) && !basket.customerId) {
    fail('ACCOUNT_CUSTOMER_REQUIRED', 'An account payment needs a customer attached to the sale')
  }
  if (basket.orderTypeId) {
    assertOrderTypeRules(state, basket, settled, command.data as unknown as SalePayload, command.at)
  }
  const charged = settled.some((row) => row.type === 'account')
  const rows = charged ? routeAccountRows(state, settled, basket) : settled
  if (charged) imputeAccountRows(state, rows, basket, command)
  imputeValueRows(state, rows, basket, command.at)
  return rows
}

/**
 * Returns the surplus that guests get back if their table became cheaper, or was paid by others too: this needs a
 * manager. Shares that the till didn't know don't count, since their guests may have left.
 */
export function surplusToReturn(state: State, data: PlainObject, at: string): number | null {
  const parts = partsOfSale(state, data as unknown as SalePayload)
  const sale = withoutShares(data as unknown as SalePayload, parts)
  if (!parts.length || sale.expectedPaid == null) return null
  const heldAmount = Math.min(totalAmount(parts), sale.expectedPaid)
  const basket = computeBasket(state, sale, { value: true, at })
  return surplusOfShares(heldAmount, valueDue(basket, redeemRows(basket)), receivedTotal(sale.payments)) || null
}

/**
 * Pays a priced basket: with punch cards, then with shares paid on its ticket, then with the command's payments.
 * Returns the payments in the order in which the sale stores them.
 */
export function payBasket(
  state: State,
  command: Command,
  basket: PricedBasket,
  { batch, saleId, shift }: { batch: boolean; saleId: string; shift: Shift | null },
): SaleSettlement & { sharesBack: SharesBack } {
  const payload = command.data as unknown as SalePayload
  if (payload.expectedPaid != null) assertMoney(payload.expectedPaid, 'data.expectedPaid')
  const redeemed = redeemRows(basket)
  const trail = { ...drawerFields(shift, command), ...traceOf(command) }
  const heldParts = partsOfSale(state, payload)
  const data = withoutShares(payload, heldParts)
  const { expectedPaid: expected } = data
  const sharesBack = planSharesBack(state, data, heldParts, valueDue(basket, redeemed), saleId, trail)
  const keptParts = sharesBack.kept
  const heldAmount = totalAmount(keptParts)
  // A share that the till expected may have been refused. What the till refunded of it isn't another guest's money.
  const isReturned = (sharesBack.amount > 0 || sharesBack.owed.length > 0) && Number(expected) <= totalAmount(heldParts)
  if (expected != null && expected !== heldAmount && !isReturned) {
    fail('TICKET_REVISION_CONFLICT', `Ticket "${data.ticketId}" holds ${heldAmount} already paid, not ${expected}`)
  }
  const goodsOwed = basket.total - totalAmount(redeemed)
  if (keptParts.length) assertPartsFit(state, data, basket, heldAmount, goodsOwed)

  const restSettlement = settleDue(state, data, basket, valueDue(basket, redeemed) - heldAmount)
  assertSaleProofs(restSettlement.payments, parseOfflineAt(data.offlineAt, command.at))
  const dishesOf = shareToSaleLines(findOpenTicket(state, data.ticketId), data.lines, basket.lines)
  const settlement = keptParts.length ? heldSettlement(keptParts, restSettlement, dishesOf) : restSettlement
  freezeValueShares(basket, settlement.payments, goodsOwed - heldAmount, batch)
  const rows = imputeRows(state, command, basket, settlement.payments)
  return { ...settlement, payments: [...redeemed, ...rows], paid: settlement.paid + totalAmount(redeemed), sharesBack }
}
