import type { ChargeSnapshot } from '../accounts/rows.ts'
import type { PaymentRow, PricedBasket, SaleLine, TipShare, ValueLine } from '../sale/rows.ts'
import type { DrawerTrace, FrozenApproval, Trace } from '../state/command.ts'

/**
 * Receipts as they are stored, and what is written down about them later. Rows are never edited; a key that does not
 * apply is absent, never null or 0, so that a receipt keeps exactly the keys it had before a feature existed. The order
 * in which keys are written is part of the format.
 */

/** What every receipt says beside its goods: how its money moved, and by whom. */
interface ReceiptTrail extends DrawerTrace {
  payments: PaymentRow[]
  surcharge?: number
  rounding?: number
  tip?: number
  tipStaff?: TipShare[]
  approval?: FrozenApproval
  archived?: true
  source?: { system: string; ref: string; device?: string }
  staffName?: string
}

/** What a guest of a table had paid too much at another till: their own until somebody hands it out. */
export interface ShareOwed {
  shareId: string
  amount: number
  methodId: string
  /** What the table was called. */
  table?: string
}

export interface SaleRow extends PricedBasket, ReceiptTrail {
  id: string
  type: 'SALE'
  number?: string
  paid: number
  tendered: number
  change: number
  /** Shares of its table that went back in cash: another payment had come for them. */
  sharesBack?: number
  sharesOwed?: ShareOwed[]
  offlineAt?: string
  /** Who took the order, where somebody else was at the till. */
  servedBy?: string
  batch?: { itemId: string; accountId: string; count: number }
  system?: string
  /** By account, on a device that fetched it: the shop server stores none. */
  toldCharges?: Record<string, ChargeSnapshot>
}

/** What a refund says of a line. How its price came about, and who sold what in it, stands on the sale. */
export interface RefundLine
  extends Omit<
    SaleLine,
    | ('barcode' | 'unit' | 'modifiers' | 'note' | 'system' | 'menu' | 'redeem' | 'engagementLineId')
    | ('basePrice' | 'priceList' | 'negotiated' | 'discountDetail' | 'promotions')
  > {
  lineId: number
  restocked?: false
}

export interface RefundValueLine
  extends Pick<ValueLine, 'itemId' | 'name' | 'valueType' | 'account' | 'amount' | 'units'> {
  lineId: number
  lotId: string
  lotAmount: number
}

export interface RefundRow
  extends Omit<
      PricedBasket,
      | ('lines' | 'valueLines' | 'promotion' | 'ticketDiscountDetail' | 'redeemedPoints' | 'loyaltyEarned')
      | ('diningOption' | 'orderType' | 'externalRef' | 'customerGroupId' | 'engagementId')
      | ('serviceInTaxBase' | 'pricedAt' | 'ext')
    >,
    ReceiptTrail {
  id: string
  type: 'REFUND'
  originalSaleId: string
  lines: RefundLine[]
  valueLines?: RefundValueLine[]
  loyaltyReversed: number
  redeemedPointsRestored: number
  reason: string
  reasonId?: string
  void?: true
}

export type ReceiptRow = SaleRow | RefundRow

/** How a stored sale was paid, as put right later; the sale itself never changes. */
export interface PaymentCorrection
  extends Trace,
    Pick<SaleRow, 'storeId' | 'number' | 'total' | 'tendered' | 'change' | 'surcharge' | 'rounding' | 'shiftId'> {
  id: string
  saleId: string
  from: PaymentRow[]
  to: PaymentRow[]
  reason: string
  reasonId?: string
  note?: string
}

/** A sale with its latest payment correction and customer change read into it. */
export interface EffectiveSale extends SaleRow {
  corrected?: { id: string; actor: string; at: string; reason: string; count: number }
}

/** A tip added to a sale after it was paid: cash left on the table, or a tip written on a card slip. */
export interface TipRow extends Trace, Pick<PaymentRow, 'methodId' | 'name' | 'type' | 'amount'> {
  id: string
  saleId: string
  storeId: string
  number?: string
  shiftId: string | null
  staff: TipShare[]
  note?: string
}
