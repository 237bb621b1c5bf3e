import type { DiscountType } from '../schemas/discount-kinds.ts'
import type { Ext } from '../schemas/ext.ts'
import type { ValueItemType, ValueTargets } from '../schemas/items.ts'
import type { MenuAllocation } from '../schemas/menus.ts'
import type { Commission, OrderFee, OrderTypeKind } from '../schemas/order-types.ts'
import type { PromotionType } from '../schemas/promotions.ts'
import type { TaxClass } from '../schemas/validators.ts'
import type { DrawerTrace } from '../state/command.ts'

/** Types of a sale: the data of its command, and the lines, payments and sums of its stored receipt. */

/** A discount in a command: an amount, a manual discount, a preset or a comp. */
export type DiscountSpec =
  | number
  | {
      id?: string
      type?: DiscountType
      value?: number
      name?: string
      reasonId?: string | null
      comp?: boolean
      note?: string
    }

export interface MenuPick {
  stepId: string
  itemId: string
  variantId?: string | null
  modifierIds?: string[]
  quantity?: number
}

/** One line of a sale command, of the till's basket or of an open ticket. */
export interface BasketLine {
  id?: string
  itemId: string
  quantity: number
  variantId?: string | null
  modifierIds?: string[]
  discount?: DiscountSpec | null
  price?: number
  note?: string
  ext?: Ext
  negotiatedPrice?: number
  choices?: MenuPick[]
  engagementLineId?: number
  code?: string
  redeem?: unknown
  unitId?: string
}

/** The data of `sale.complete` and of its preview. Open tickets have most of these keys, too. */
export interface SalePayload {
  id?: string
  lines: BasketLine[]
  customerId?: string | null
  discount?: DiscountSpec | null
  payments?: PaymentInput[]
  storeId?: string
  shiftId?: string | null
  ticketId?: string | null
  /**
   * The ticket revision and the sum of shares that this till knew: later dishes aren't sold, and later money isn't
   * lost.
   */
  expectedVersion?: string
  expectedPaid?: number
  /** The reason of a refund, if the shares exceed the bill. */
  givesBack?: string | ReasonSpec
  /** The ticket lines that this till knew. All others were added while the guests paid. */
  changedFrom?: {
    lines: Array<Pick<BasketLine, 'id' | 'quantity'> & { worth?: number }>
    firstIds?: Record<string, string>
    joined?: string[]
    /** If the order has a fee: the bill that carried it, or null if it was this one. */
    feeWith?: string | null
    /** Orders of these dishes that the shop server hadn't received yet: they may arrive after this sale. */
    orders?: Array<{ id: string; lines: Array<Pick<BasketLine, 'id' | 'quantity'>> }>
    /** Dishes that were split off for guests who pay separately. That split may arrive after this sale, too. */
    apart?: Array<Pick<BasketLine, 'id' | 'quantity'>>
    /** The id of the ticket, if somebody deleted it in the meantime with all dishes that these guests paid for. */
    deleted?: string
  }
  number?: string
  voidReason?: ReasonSpec
  limitOverride?: unknown
  /** Without amounts, the tip is shared equally. */
  tipStaff?: Array<Pick<TipShare, 'staffId'> & Partial<TipShare>>
  offlineAt?: string
  note?: string
  diningOption?: string
  redeemedPoints?: number
  pricedAt?: string
  ext?: Ext
  customerGroupId?: string | null
  orderTypeId?: string | null
  externalRef?: string
  engagementId?: string
}

export interface ReasonSpec {
  reasonId?: string | null
  reason?: string
  note?: string
}

export interface LineShare {
  lineId: number
  quantity: number
}

/** The guest and the dishes of a payment. Never affects its amount. */
export interface SplitPart {
  label?: string
  lineShares?: LineShare[]
}

export interface AccountRoute {
  categoryId: string
  accountId: string
}

export interface PaymentProof {
  photos?: string[]
  label?: string | null
  tags?: string[]
}

export interface PaymentInput {
  methodId: string
  amount: number
  reference?: string
  verified?: boolean
  depositId?: string
  code?: string
  attemptId?: string
  part?: SplitPart
  dueAt?: string
  accountId?: string
  balanceSeen?: number
  routes?: AccountRoute[]
  tip?: number
  proof?: PaymentProof
  /** Cash received, if this guest gets their own change. Otherwise all change belongs to the last cash payment. */
  tendered?: number
}

/** One payment of a refund. */
export type RefundPaymentInput = Pick<
  PaymentInput,
  'methodId' | 'amount' | 'reference' | 'verified' | 'depositId' | 'code' | 'attemptId' | 'accountId'
> & {
  /** Puts the money on a new card with the number `code`. */
  issue?: boolean
}

export interface LotShare {
  lotId: string
  amount: number
  units?: number
}

/** A stored payment of a sale or refund. */
export interface PaymentRow extends PaymentInput {
  name: string
  type: string
  /** Excludes surcharge, rounding and tip. */
  amount: number
  surchargeRate?: number
  surcharge?: number
  verified?: true
  provider?: string
  proofRequired?: true
  rounding?: number
  value?: number
  routedFrom?: string
  routeCategoryIds?: string[]
  accountName?: string
  overLimit?: { limit: number; balance: number; policy: string; override?: string; replay?: true }
  overdraft?: number
  account?: string
  lots?: LotShare[]
  /** The share of the ticket that this payment was before. It counts in the shift that took it. */
  ticketPaymentId?: string
  shiftId?: string | null
  deviceId?: string
  at?: string
  /** The id of the sale line that a punch card pays. */
  redeem?: number
  issue?: true
  deposits?: Array<{ depositId: string; amount: number }>
  newLot?: { lotId: string; amount: number }
}

/** Money received outside a sale: for a deposit, for prepaid value or for a debt. */
export interface TakenMoney {
  payments: PaymentRow[]
  tendered: number
  change: number
  surcharge?: number
}

/** A stored row of money received outside a sale. */
export interface MoneyPiece extends TakenMoney, DrawerTrace {
  id: string
  storeId: string
  storeName: string
  amount: number
  note: string
}

export interface DiscountDetail {
  id?: string
  type: DiscountType
  value: number
  name?: string
  reasonId?: string | null
  note?: string
  comp?: true
  redeem?: true
  amount: number
}

export interface FrozenModifier {
  id: string
  name: string
  price: number
  groupId?: string
  groupName?: string
}

export interface TaxDetail {
  taxId: string
  name: string
  rate: number
  included: boolean
  kind?: 'order' | 'pb1'
  amount: number
}

export interface FrozenPromotion {
  id: string
  name: string
  type: PromotionType
  value: number
  amount: number
}

/** An ingredient as it was when it was sold: later catalogue changes don't affect its cost or quantity. */
export interface FrozenComponent {
  itemId: string
  itemName: string
  variantId: string | null
  variantName: string | null
  quantity: number
  totalQuantity: number
  unitCost: number
  tracked: boolean
}

/** A dish of a set menu, described like a line of its own. */
export interface MenuPart
  extends Pick<SaleLine, 'itemId' | 'name' | 'variantId' | 'variantName' | 'categoryId' | 'quantity'>,
    Pick<SaleLine, 'modifierIds' | 'modifiers'> {
  stepId: string
  stepName: string
  supplement: number
  weight: number
  net: number
}

export interface ListProvenance {
  id: string
  name: string
  version?: string
  catalogPrice: number
  minQuantity?: number
}

export interface RedeemedUnits {
  account: string
  target: number
  lots: LotShare[]
  overdraft?: number
}

/** Sums of a line, and of all lines together. */
interface Sums {
  subtotal: number
  discount: number
  promotion?: number
  ticketDiscount: number
  taxable: number
  tax: number
  taxExclusive: number
  taxInclusive: number
  total: number
  costTotal: number
}

export interface SaleLine extends Sums {
  id: number
  itemId: string
  name: string
  sku: string
  barcode: string
  categoryId: string | null
  quantity: number
  unit: string
  unitId?: string
  unitName?: string
  unitFactor?: number
  baseQuantity?: number
  soldByWeight: boolean
  variantId: string | null
  variantName: string | null
  modifierIds: string[]
  modifiers: FrozenModifier[]
  basePrice: number
  unitPrice: number
  discountDetail: DiscountDetail | null
  promotions?: FrozenPromotion[]
  priceList?: ListProvenance
  negotiated?: { listPrice: number; price: number; floor: number }
  menu?: { allocation: MenuAllocation; parts: MenuPart[] }
  stockComponents?: FrozenComponent[]
  optionComponents?: FrozenComponent[]
  note: string
  engagementLineId?: number
  ext?: Ext
  redeem?: RedeemedUnits
  taxDetails: TaxDetail[]
  serviceCharge: number
  orderFee?: number
  pricesInclude?: 'all'
  taxClass?: TaxClass | 'unclassified'
  system?: string
}

/** Prepaid balance, punch card or gift card that was sold in the basket. It is no revenue. */
export interface ValueLine {
  itemId: string
  name: string
  quantity: 1
  valueType: ValueItemType
  amount: number
  facial: number
  account: string
  units?: number
  unitValue?: number
  expiresAt: string | null
  eligible?: ValueTargets
  note: string
  id: number
  lotId?: string
}

/** Charges on the whole order. */
export interface OrderCharges {
  serviceCharge: number
  serviceChargeRate: number
  serviceChargeName: string
  pricesInclude?: 'all'
  orderFee?: number
  orderFeeName?: string
  serviceInTaxBase?: false
}

/** The order type as it was when the sale was made. */
export interface FrozenOrderType {
  id: string
  name?: string
  key?: string
  kind: OrderTypeKind
  serviceCharge: boolean
  serviceChargeRate?: number
  priceListId?: string
  fee?: OrderFee
  commission?: Commission
  slipBanner?: string
}

export interface PricedBasket extends OrderCharges, Sums {
  storeId: string
  storeName: string
  customerId: string | null
  customerName: string | null
  lines: SaleLine[]
  itemCount: number
  lineDiscount: number
  ticketDiscountDetail: DiscountDetail | null
  taxSummary: TaxDetail[]
  redeemedPoints: number
  loyaltyEarned: number
  note: string
  diningOption: string | null
  orderTypeId?: string
  orderType?: FrozenOrderType
  channelCommission?: number
  externalRef?: string
  pricedAt?: string
  ext?: Ext
  customerGroupId?: string
  engagementId?: string
  valueLines?: ValueLine[]
  valueTotal?: number
}

export interface SaleSettlement {
  payments: PaymentRow[]
  paid: number
  tendered: number
  change: number
  due: number
  surcharge: number
  rounding: number
  tip?: number
}

export interface SalePreview extends PricedBasket, SaleSettlement {
  id: string | null
  sharesBack?: number
}

export interface TipShare {
  staffId: string
  amount: number
}
