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
  /** A fingerprint of all commands that changed the ticket: it tells two histories apart. */
  version?: string
  updatedBy?: string
  updatedDeviceId?: string
  createdBy?: string
  lineAuthors?: Record<string, string | null>
  claim?: TicketClaim
  /** The last share that is on a receipt already: those up to it pay nothing of what is still open. */
  settledPart?: string
  /** The last share on a receipt of each table that joined this one. */
  settledJoined?: string[]
  /** The tickets whose dishes came here by a split or a merge: a late till still pays them. */
  cameFrom?: string[]
  /** Tables that joined this one whole. A share for one of them counts here, where its till hadn't heard of the merge. */
  joined?: string[]
  /** What each line was called before a merge renamed it: a till that missed the merge still calls it so. */
  firstIds?: Record<string, string>
  /** How much of each line was taken off, by its first name: guests at another till may have paid it all the same. */
  takenOff?: Record<string, number>
  /** Another bill of the same order, which has the order's fee. */
  feeWith?: string
  /** How much of which lines came after the slip `slipId`: no station has got that. */
  unsent?: { slipId: string; lines: Array<{ id: string; quantity: number }> }
}

type Money = 'methodId' | 'name' | 'type' | 'amount' | 'surchargeRate' | 'surcharge' | 'rounding' | 'tip'
type Proof = 'tendered' | 'reference' | 'verified' | 'attemptId' | 'provider' | 'proof' | 'proofRequired'

/** Money that came, or went back. Its tip counts with the sale that closes the ticket. */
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

/** A share that went back, which happens once: all of it while its table is open, or what was above the bill as that was paid. */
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
/** Where a dish of a slip is served by now: it went `to` another ticket, or was paid with a sale. */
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
  /** On the slip of a pass: the station that makes the dish. */
  stationId?: string
  stationName?: string
  /** What the dish contains that its guests can't eat. */
  allergens?: Allergen[]
  /** On a line of options that another station prepares: the dish that they belong to. */
  optionOf?: string
  /** How much of the line is for guests who sit elsewhere by now. */
  elsewhere?: { quantity: number; ticketName: string }
}

/** What a slip is about, where the shop has set up stations. */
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

/** A slip for the kitchen: what changed for one station since its last one (`lines`), and all that it has now (`snapshot`). */
export interface KitchenOrder {
  id: string
  /** Null for a sale at the counter, and for a message. */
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
  /** Its station cancelled it, and somebody dealt with that: a new slip asks for it `again`, or its guests were told. */
  answered?: { at: string; actor: string; again?: true }
  /** The slip came late, since its till had no network: somebody may have told the cooks, who have served it already. */
  unheard?: true
  kind?: SlipKind
  /** The station's name when it was written. */
  stationName?: string
  /** Where the guests sat before. */
  previousTicketName?: string
  reason?: string
  /** Null where the allergy of an earlier slip was a mistake. */
  allergy?: Allergy | null
  /** What the floor tells the kitchen. */
  text?: string
  /** The same on all slips that were sent at once. */
  sendId?: string
  /** The ticket under which its dishes were sent before a split or a merge. */
  movedFrom?: string
  /** What of the snapshot went to another ticket, or was paid. `told`: a slip of that other ticket lists it by now. */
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
