import type { Allergy } from '../catalogue/allergens.ts'
import type { BasketLine, DiscountSpec, PaymentRow, TipShare } from '../sale/rows.ts'
import type { Allergen } from '../schemas/allergens.ts'
import type { Ext } from '../schemas/ext.ts'
import type { DrawerTrace, FrozenApproval, Trace } from '../state/command.ts'

/** One operator holds a ticket for a few minutes; the expiry is frozen by the command that made it. */
export interface TicketClaim {
  by: string
  deviceId: string
  at: string
  until: string
}

/** A basket held in the shared state until somebody collects it. */
export interface Ticket {
  id: string
  name?: string
  lines: BasketLine[]
  customerId?: string | null
  discount?: DiscountSpec | null
  storeId?: string
  note?: string
  diningOption?: string
  createdAt?: string
  updatedAt?: string
  shiftId?: string | null
  ticketId?: string | null
  redeemedPoints?: number
  ext?: Ext | null
  customerGroupId?: string | null
  orderTypeId?: string | null
  externalRef?: string
  /** Raised by every accepted change; absent on tickets stored before revisions, which count as 0. */
  revision?: number
  /** Tells one history of the ticket from another: it follows from every command that changed it. */
  version?: string
  updatedBy?: string
  updatedDeviceId?: string
  createdBy?: string
  lineAuthors?: Record<string, string | null>
  claim?: TicketClaim
  /** The last share that is on a receipt already: a sale paid for what the ticket held then. */
  settledPart?: string
  /** The same of each table that joined it. */
  settledJoined?: string[]
  /** The tickets whose dishes it took in, by a split or a merge: a late till still pays them. */
  cameFrom?: string[]
  /** The tables that joined it whole: a share that their guests paid at a till that missed it counts here. */
  joined?: string[]
  /** What a merge renamed, by the name of now: tills that missed the merge know each line by its first one. */
  firstIds?: Record<string, string>
  /** How much of each line was taken off, by its first name: guests may have paid it at a till that had not heard of that. */
  takenOff?: Record<string, number>
  /** The bill of the same order that carries its fee. */
  feeWith?: string
  /** How much of its lines came since this slip. */
  unsent?: { slipId: string; lines: Array<{ id: string; quantity: number }> }
}

type Money = 'methodId' | 'name' | 'type' | 'amount' | 'surchargeRate' | 'surcharge' | 'rounding' | 'tip'
type Proof = 'tendered' | 'reference' | 'verified' | 'attemptId' | 'provider' | 'proofRequired'

/** What came or went back. A tip with it is one of the sale that closes the ticket. */
interface PartBase extends DrawerTrace, Pick<PaymentRow, Money> {
  id: string
  ticketId: string
  storeId: string
}

/** A share of a ticket paid while it stays open: real money from the moment it is taken. */
export interface TicketPart extends PartBase, Pick<PaymentRow, Proof> {
  kind: 'payment'
  change?: number
  payer?: string
  lineShares?: Array<{ lineId: string; quantity: number }>
  tipStaff?: TipShare[]
}

/** A part given back, at most once: whole while its table is open, with the bill as much of it as was too much. */
export interface TicketPartRefund extends PartBase {
  kind: 'refund'
  refundOf: string
  reason: string
  reasonId?: string
}

export type TicketPayment = TicketPart | TicketPartRefund

export interface VoidDish {
  itemId: string
  variantId: string | null
  /** A bucket of five is another dish than a bottle. */
  unitId?: string
  quantity: number
}

export interface VoidLine extends VoidDish {
  name: string
  variantName: string | null
  amount: number
  /** The dishes of a set menu, as the stations know them. */
  components?: VoidDish[]
}

/** Lines that left a ticket after the stations had received them, or a whole ticket deleted. */
export interface VoidRow extends Trace {
  id: string
  kind: 'line' | 'ticket'
  ticketId: string
  ticketName: string
  storeId: string
  shiftId: string | null
  lines: VoidLine[]
  amount: number
  sent: boolean
  reasonId: string | null
  reason: string
  note?: string
  approval?: FrozenApproval
}

export const SLIP_STATUSES = ['new', 'preparing', 'ready', 'served', 'cancelled'] as const
/** A dish that went on; who paid before they ate is still served where they sat then, if that isn't where the slip says. */
export interface LeftDish {
  key: string
  quantity: number
  to?: string
  told?: true
  saleId?: string
  ticketName?: string
  allergy?: Allergy
}

export type SlipStatus = (typeof SLIP_STATUSES)[number]

export interface SlipLine {
  /** Two ticket lines with the same item, variant, options and note are one slip line. */
  key: string
  itemId: string
  name: string
  variantId: string | null
  /** With the name of the unit where it isn't sold by the piece. */
  variantName: string | null
  unitId?: string
  modifierIds: string[]
  modifiers: Array<{ id: string; name: string; groupName?: string }>
  quantity: number
  note: string
  /** The stations that prepare it together, where it goes to several. */
  stationIds?: string[]
  /** Whose dish it is, in what a pass receives. */
  stationId?: string
  stationName?: string
  /** What of the guests' allergy is in it. */
  allergens?: Allergen[]
  /** Options that another station prepares: the dish they belong to. */
  optionOf?: string
  /** How much of it is for guests who sit elsewhere by now. */
  elsewhere?: { quantity: number; ticketName: string }
}

/** What a slip is about where stations are set up; a plain one lists dishes. */
export type SlipKind = 'items' | 'update' | 'cancel' | 'move' | 'message' | 'expo'

export const PRINT_TRANSPORTS = ['tcp', 'bluetooth', 'usb', 'system', 'relay', 'screen'] as const

export interface PrintAttempt {
  at: string
  deviceId: string
  actor: string
  transport: (typeof PRINT_TRANSPORTS)[number]
  ok: boolean
  error?: string
}

/** What changed for one preparation station since its previous slip, and all that it now holds. */
export interface KitchenOrder {
  id: string
  /** None on a sale at the counter and on a message. */
  ticketId: string | null
  ticketName: string
  stationId: string
  storeId: string
  status: SlipStatus
  lines: SlipLine[]
  snapshot: SlipLine[]
  note: string
  diningOption: string
  actor: string
  deviceId: string
  createdAt: string
  updatedAt: string
  revision: number
  previousOrderId: string | null
  metadataOnly: boolean
  statusHistory: Array<{ status: SlipStatus; at: string; actor: string }>
  closedAt?: string
  /** Somebody dealt with what its station doesn't make: it is made after all, by a slip of its own, or its guests know. */
  answered?: { at: string; actor: string; again?: true }
  /** Its cooks were told by mouth, if at all, and may have served it by the time they read it. */
  unheard?: true
  kind?: SlipKind
  /** The station's name when it was written. */
  stationName?: string
  /** Where the guests sat before. */
  previousTicketName?: string
  reason?: string
  /** Null where somebody took back what an earlier slip says. */
  allergy?: Allergy | null
  /** What the floor tells the kitchen. */
  text?: string
  /** Every slip of one send. */
  sendId?: string
  /** The ticket under which its dishes were sent before a split or a merge. */
  movedFrom?: string
  /** What of the snapshot went on: to another ticket, which a slip of that one may have `told` since, or with a sale. */
  left?: LeftDish[]
  reasonId?: string | null
  copies?: number
  printMode?: 'item'
  saleId?: string
  source?: 'sale'
  refTicketId?: string
  prints?: PrintAttempt[]
  printStatus?: 'printed' | 'failed'
  printedAt?: string
  reprintCount?: number
  reprints?: Array<{ copy: number; at: string; actor: string; deviceId: string }>
}
