/*
 * Builds the sale that books the kept part of an order's deposits. The shares add up to one
 * amount, which serves as the single line, the total and the sum of the payments, so the sale
 * balances without new money. The id and the shift are settled before the row is built, and the
 * row is then added to the state's sales and returned.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { assertId } from '../core/validate.ts'
import type { SaleRow } from '../receipts/rows.ts'
import { drawerFields, resolveShift } from '../receipts/shift.ts'
import type { Store } from '../schemas/stores.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { isReceiptId } from '../value/new-piece.ts'
import { DEPOSIT_METHOD_ID } from '../value/payments.ts'
import type { DepositRefund } from '../value/rows.ts'
import type { Engagement } from './rows.ts'

/** The only line of a receipt for a kept deposit. The catalogue has no such item. */
const KEPT_ITEM_ID = 'value:deposit_kept'
export const KEPT_SYSTEM = 'deposit_kept'

/**
 * Tests the item id of a line, not the system mark that the line and its sale also carry.
 */
export const isKeptDeposit = ({ itemId }: { itemId: string }) => itemId === KEPT_ITEM_ID

/** Amounts that a cancellation takes from each deposit. */
export type DepositShares = NonNullable<DepositRefund['deposits']>

export interface KeptDeposit {
  engagement: Engagement
  store: Store
  shares: DepositShares
  reason: string
}

/** Records a kept deposit as revenue of the day. It is an indemnity, so there are no taxes, stock or loyalty points. */
export function keptDepositSale(
  state: State,
  command: Command,
  data: { saleId?: unknown; shiftId?: unknown },
  { engagement, store, shares, reason }: KeptDeposit,
): SaleRow {
  // Without a saleId the sale takes the id of the command.
  const id = assertId(data.saleId ?? command.id, 'data.saleId')
  if (isReceiptId(state, id)) fail('SALE_EXISTS', `data.saleId: a sale or piece with id "${id}" already exists`)
  const shift = resolveShift(state, data.shiftId, store.id, command.deviceId)
  // Shares of 20,000 and 15,000 give 35,000. The payments below list the same shares, so paid
  // equals total and change is 0.
  const amount = sum(shares, (share) => share.amount)
  // Spread into both the line and the sale, so that their tax figures agree.
  const untaxed = { taxable: amount, tax: 0, taxExclusive: 0, taxInclusive: 0 }
  const line = {
    id: 1,
    itemId: KEPT_ITEM_ID,
    name: 'Deposit kept',
    sku: '',
    barcode: '',
    categoryId: null,
    quantity: 1,
    unit: '',
    soldByWeight: false,
    variantId: null,
    variantName: null,
    modifierIds: [],
    modifiers: [],
    basePrice: amount,
    unitPrice: amount,
    subtotal: amount,
    discount: 0,
    discountDetail: null,
    costTotal: 0,
    note: reason,
    ticketDiscount: 0,
    ...untaxed,
    taxDetails: [],
    total: amount,
    system: KEPT_SYSTEM,
  }
  const sale = {
    id,
    type: 'SALE',
    storeId: store.id,
    storeName: store.name,
    customerId: engagement.customerId,
    customerName: engagement.customerName,
    lines: [line],
    itemCount: 1,
    subtotal: amount,
    lineDiscount: 0,
    ticketDiscount: 0,
    ticketDiscountDetail: null,
    discount: 0,
    ...untaxed,
    taxSummary: [],
    total: amount,
    costTotal: 0,
    redeemedPoints: 0,
    loyaltyEarned: 0,
    note: reason,
    diningOption: null,
    engagementId: engagement.id,
    system: KEPT_SYSTEM,
    payments: shares.map((share) => ({
      methodId: DEPOSIT_METHOD_ID,
      name: 'Deposit',
      type: 'deposit',
      amount: share.amount,
      depositId: share.depositId,
    })),
    paid: amount,
    tendered: amount,
    change: 0,
    ...drawerFields(shift, command),
    ...traceOf(command),
  } as unknown as SaleRow
  // Changes the given state in place. It comes last, so a refusal above adds no sale.
  state.sales.push(sale)
  return sale
}
