import type { DiscountType } from '../schemas/discount-kinds.ts'
import type { Ext } from '../schemas/ext.ts'
import type { ValueItemType, ValueTargets } from '../schemas/items.ts'
import type { MenuAllocation } from '../schemas/menus.ts'
import type { Commission, OrderFee, OrderTypeKind } from '../schemas/order-types.ts'
import type { PromotionType } from '../schemas/promotions.ts'
import type { TaxClass } from '../schemas/validators.ts'
import type { DrawerTrace } from '../state/command.ts'

/** What a sale is made of: what a command gives, and the lines, payments and sums that its receipt stores. */

/** A discount as a payload gives it: an amount, a manual discount, a preset or a comp. */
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

/** One line of a sale payload, of the till's basket or of an open ticket. */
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

/** The data of `sale.complete`, of its preview and, less a few keys, of an open ticket. */
export interface SalePayload {
  id?: string
  lines: BasketLine[]
  customerId?: string | null
  discount?: DiscountSpec | null
  payments?: PaymentInput[]
  storeId?: string
  shiftId?: string | null
  ticketId?: string | null
  /** The ticket as this till knew it, and the money held on it: what came since is neither sold nor lost. */
  expectedVersion?: string
  expectedPaid?: number
  /** Why guests get money back, where their shares are more than the bill by now. */
  givesBack?: string | ReasonSpec
  /** What stood on the ticket as this till knew it: all other lines were added while the guests paid. */
  changedFrom?: {
    lines: Array<Pick<BasketLine, 'id' | 'quantity'> & { worth?: number }>
    firstIds?: Record<string, string>
    joined?: string[]
    /** Where the order has a fee: the bill that carried it, or null where this one did. */
    feeWith?: string | null
    /** Orders of these dishes that were still on their way to the shop: they may arrive after this sale. */
    orders?: Array<{ id: string; lines: Array<Pick<BasketLine, 'id' | 'quantity'>> }>
    /** Dishes of guests who pay apart: their split may arrive after this sale too. */
    apart?: Array<Pick<BasketLine, 'id' | 'quantity'>>
    /** The id of the ticket, where somebody deleted it meanwhile with all that these guests have paid. */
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

/** Who paid for what in a split bill; it never changes an amount. */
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

/** One payment as a command gives it. */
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
  /** The cash that was handed over, where this guest gets their own change; otherwise all change is that of the last cash. */
  tendered?: number
}

/** One payment of money that goes back. */
export type RefundPaymentInput = Pick<
  PaymentInput,
  'methodId' | 'amount' | 'reference' | 'verified' | 'depositId' | 'code' | 'attemptId' | 'accountId'
> & {
  /** The money goes onto a new card, which `code` names. */
  issue?: boolean
}

export interface LotShare {
  lotId: string
  amount: number
  units?: number
}

/** One payment of a sale or refund, as it was given and with what the shop made of it. */
export interface PaymentRow extends PaymentInput {
  name: string
  type: string
  /** The row's share of what the receipt owes; surcharge, rounding and tip lie outside it. */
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
  /** A share that was held on the ticket: it counts in the shift that took it. */
  ticketPaymentId?: string
  shiftId?: string | null
  deviceId?: string
  at?: string
  /** The sale line that a punch card pays. */
  redeem?: number
  issue?: true
  deposits?: Array<{ depositId: string; amount: number }>
  newLot?: { lotId: string; amount: number }
}

/** What was handed over outside a sale: for a deposit, for prepaid value, or for what somebody owes. */
export interface TakenMoney {
  payments: PaymentRow[]
  tendered: number
  change: number
  surcharge?: number
}

/** The stored row of money that was handed over outside a sale. */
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

/** An ingredient as it stood at the sale: later catalogue changes never touch what it cost or moved. */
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

/** A dish of a set menu: it is told as a line of its own would be. */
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

/** What a line comes to, and what all of them do. */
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

/** A balance, punch card or gift card sold in the basket: money taken, never revenue. */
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

/** What a receipt adds once for the whole order. */
export interface OrderCharges {
  serviceCharge: number
  serviceChargeRate: number
  serviceChargeName: string
  pricesInclude?: 'all'
  orderFee?: number
  orderFeeName?: string
  serviceInTaxBase?: false
}

/** What a sale freezes of its order type. */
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
