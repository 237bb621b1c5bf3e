import type { ChargeSnapshot } from '../accounts/rows.ts'
import type { PaymentRow, PricedBasket, SaleLine, TipShare, ValueLine } from '../sale/rows.ts'
import type { DrawerTrace, FrozenApproval, Trace } from '../state/command.ts'

/**
 * Stored receipts, and the rows that are added about them later. Rows are never edited. A key that doesn't apply is
 * absent, never null or 0, so that old receipts keep exactly their keys when a feature is added. The order of keys is
 * part of the format.
 */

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

/** Money that a guest paid too much at another till. It is owed to them until somebody hands it out. */
export interface ShareOwed {
  shareId: string
  amount: number
  methodId: string
  /** Name of the ticket. */
  table?: string
}

export interface SaleRow extends PricedBasket, ReceiptTrail {
  id: string
  type: 'SALE'
  number?: string
  paid: number
  tendered: number
  change: number
  /** Shares of the ticket that were refunded in cash, since another payment had come for them. */
  sharesBack?: number
  sharesOwed?: ShareOwed[]
  offlineAt?: string
  /** The member who took the order, if somebody else was at the till. */
  servedBy?: string
  batch?: { itemId: string; accountId: string; count: number }
  system?: string
  /** By account id. Only on devices that fetched them: the shop server stores none. */
  toldCharges?: Record<string, ChargeSnapshot>
}

/** Price details and the seller stand on the line of the sale. */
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

/** Corrects the payments of a sale, whose row never changes. */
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

/** A sale with its latest payment correction and change of customer. */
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
