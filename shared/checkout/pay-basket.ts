import type { Shift } from '../cash/rows.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { assertMoney, isPlainObject, type PlainObject } from '../core/validate.ts'
import { assertSaleProofs, parseOfflineAt } from '../payments/proofs.ts'
import { billOf, heldSettlement, partsOfSale } from '../receipts/held-parts.ts'
import { ofDrawer } from '../receipts/shift.ts'
import { computeBasket } from '../sale/basket.ts'
import { storeCashRounding } from '../sale/cash-rounding.ts'
import type { PaymentRow, PricedBasket, SalePayload, SaleSettlement } from '../sale/rows.ts'
import { settlePayments } from '../sale/settlement.ts'
import { moneyThere, type SharesBack, sharesBack, sharesOver } from '../sale/shares-back.ts'
import { freezeValueShares, imputeValueRows, valueDue } from '../sale/value-rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { TicketPart } from '../tickets/rows.ts'
import { shareToSaleLines } from '../tickets/ticket-shares.ts'
import { imputeAccountRows } from '../value/charges.ts'
import { redeemRows } from '../value/punch-cards.ts'
import { routeAccountRows } from '../value/routes.ts'
import { assertOrderTypeRules } from './order-type-rules.ts'

const amountOf = (rows: ReadonlyArray<{ amount: number }>) => sum(rows, (row) => row.amount)

/** Refuses a sale whose ticket's shares don't fit it any more. */
function assertPartsFit(state: State, data: SalePayload, basket: PricedBasket, held: number, owed: number): void {
  const ticketType = billOf(state, data.ticketId)?.orderTypeId ?? null
  if (ticketType !== (basket.orderTypeId ?? null)) {
    fail('ORDER_TYPE_PAID', `data.orderTypeId: ticket "${data.ticketId}" was partly paid as another order type`)
  }
  if (held > owed) {
    fail('TICKET_TOTAL_BELOW_PAID', `the ${owed} of this receipt is below the ${held} already paid on its ticket`)
  }
}

/** Leaves out payments that became shares of the table meanwhile, at this till or another: money counts once. */
function lessShares(data: SalePayload, shares: readonly TicketPart[]): SalePayload {
  const { payments, expectedPaid } = data
  const isShare = (row: unknown) => isPlainObject(row) && shares.some(({ id }) => id === row.attemptId)
  if (!Array.isArray(payments) || !payments.some(isShare)) return data
  const counted = shares.filter(({ id }) => payments.some((row) => isPlainObject(row) && row.attemptId === id))
  return {
    ...data,
    payments: payments.filter((row) => !isShare(row)),
    ...(expectedPaid != null && { expectedPaid: expectedPaid + amountOf(counted) }),
  }
}

/** Settles what is still due; a sale is never stored with money missing. */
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

/** Charges accounts, deposits and prepaid lots for the rows that name them. */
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
 * How much of the shares that a till knew goes back to guests, where their table became cheaper or other money paid it too:
 * nobody hands that out alone. Shares that the till didn't know aren't counted, since their guests may have gone.
 */
export function paidTooMuch(state: State, data: PlainObject, at: string): number | null {
  const parts = partsOfSale(state, data as unknown as SalePayload)
  const sale = lessShares(data as unknown as SalePayload, parts)
  if (!parts.length || sale.expectedPaid == null) return null
  const held = Math.min(amountOf(parts), sale.expectedPaid)
  const basket = computeBasket(state, sale, { value: true, at })
  return sharesOver(held, valueDue(basket, redeemRows(basket)), moneyThere(sale.payments)) || null
}

/**
 * Pays a priced basket: punch cards pay their lines, what was already paid on the ticket counts, and the payments of the
 * command settle the rest. The rows come back in the order in which the sale stores them.
 */
export function payBasket(
  state: State,
  command: Command,
  basket: PricedBasket,
  { batch, saleId, shift }: { batch: boolean; saleId: string; shift: Shift | null },
): SaleSettlement & { back: SharesBack } {
  const sent = command.data as unknown as SalePayload
  if (sent.expectedPaid != null) assertMoney(sent.expectedPaid, 'data.expectedPaid')
  const redeemed = redeemRows(basket)
  const trail = { ...ofDrawer(shift, command), ...traceOf(command) }
  const paid = partsOfSale(state, sent)
  const data = lessShares(sent, paid)
  const { expectedPaid: expected } = data
  const back = sharesBack(state, data, paid, valueDue(basket, redeemed), saleId, trail)
  const parts = back.kept
  const held = amountOf(parts)
  // A share that its till had counted on may be refused: what the till gave back of that was no other guest's.
  const isBack = (back.amount > 0 || back.owed.length > 0) && Number(expected) <= amountOf(paid)
  if (expected != null && expected !== held && !isBack) {
    fail('TICKET_REVISION_CONFLICT', `Ticket "${data.ticketId}" holds ${held} already paid, not ${expected}`)
  }
  const goodsOwed = basket.total - amountOf(redeemed)
  if (parts.length) assertPartsFit(state, data, basket, held, goodsOwed)

  const rest = settleDue(state, data, basket, valueDue(basket, redeemed) - held)
  assertSaleProofs(rest.payments, parseOfflineAt(data.offlineAt, command.at))
  const dishesOf = shareToSaleLines(billOf(state, data.ticketId), data.lines, basket.lines)
  const settlement = parts.length ? heldSettlement(parts, rest, dishesOf) : rest
  freezeValueShares(basket, settlement.payments, goodsOwed - held, batch)
  const rows = imputeRows(state, command, basket, settlement.payments)
  return { ...settlement, payments: [...redeemed, ...rows], paid: settlement.paid + amountOf(redeemed), back }
}
