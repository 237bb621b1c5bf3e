import type { Allergy } from '../catalogue/allergens.ts'
import type { BasketLine, DiscountSpec, PaymentRow, TipShare } from '../sale/rows.ts'
import type { Allergen } from '../schemas/allergens.ts'
import type { Ext } from '../schemas/ext.ts'
import type { DrawerTrace, FrozenApproval, Trace } from '../state/command.ts'

/** Reserves a ticket for one person for some minutes. The command sets the end, so that all tills agree. */
export interface TicketClaim {
  by: string
  deviceId: string
  at: string
  until: string
}

/** An order that is still to be paid, and that every till can open. */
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
  /** Counts the changes. Missing on tickets from before revisions, which count as 0. */
  revision?: number
  /** A hash of all commands that changed the ticket: two tills may each have made a revision 3. */
  version?: string
  updatedBy?: string
  updatedDeviceId?: string
  createdBy?: string
  lineAuthors?: Record<string, string | null>
  claim?: TicketClaim
  /** The last share that a receipt counts: it and earlier ones pay nothing of what is still open. */
  settledPart?: string
  /** The same for each ticket that joined this one. */
  settledJoined?: string[]
  /** Tickets from which a split or a merge brought dishes. Sales from older copies still name them. */
  cameFrom?: string[]
  /** Tickets that were merged into this one. Shares that name them count here. */
  joined?: string[]
  /** Line ids from before a merge, which tills that missed it still use. */
  firstIds?: Record<string, string>
  /** Removed quantities by first line id: another till may have charged them all the same. */
  takenOff?: Record<string, number>
  /** The ticket of the same order that has the order's fee. */
  feeWith?: string
  /** Quantities added after the slip `slipId`, which no station has received. */
  unsent?: { slipId: string; lines: Array<{ id: string; quantity: number }> }
}

type Money = 'methodId' | 'name' | 'type' | 'amount' | 'surchargeRate' | 'surcharge' | 'rounding' | 'tip'
type Proof = 'tendered' | 'reference' | 'verified' | 'attemptId' | 'provider' | 'proof' | 'proofRequired'

/** Money received or returned. Its tip counts with the sale that closes the ticket. */
interface PartBase extends DrawerTrace, Pick<PaymentRow, Money> {
  id: string
  ticketId: string
  storeId: string
}

/** A payment for a ticket that stays open. It counts in the shift at once. */
export interface TicketPart extends PartBase, Pick<PaymentRow, Proof> {
  kind: 'payment'
  change?: number
  payer?: string
  lineShares?: Array<{ lineId: string; quantity: number }>
  tipStaff?: TipShare[]
}

/** A share is returned once: whole while its ticket is open, or its surplus when the ticket is paid. */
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
  /** A bucket of five is not the same dish as a bottle. */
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

/** Lines that were removed after they were sent, or a deleted ticket. */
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
/** Dishes of a slip that went `to` another ticket, or were paid with a sale. */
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
  /** Equal for ticket lines with the same item, variant, options and note. */
  key: string
  itemId: string
  name: string
  variantId: string | null
  /** Includes the unit unless sold by the piece. */
  variantName: string | null
  unitId?: string
  modifierIds: string[]
  modifiers: Array<{ id: string; name: string; groupName?: string }>
  quantity: number
  note: string
  /** Stations that prepare it together, if several. */
  stationIds?: string[]
  /** On a slip of the pass: the station that makes the dish. */
  stationId?: string
  stationName?: string
  /** Contained allergens that concern its guests. */
  allergens?: Allergen[]
  /** For options that another station prepares: the line of their dish. */
  optionOf?: string
  /** The part of the line that is now for guests at another table. */
  elsewhere?: { quantity: number; ticketName: string }
}

/** Missing unless the shop has set up stations. */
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

/** A slip for one station: `lines` are the changes since its last slip, `snapshot` is all that it has. */
export interface KitchenOrder {
  id: string
  /** Null for counter sales and messages. */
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
  /** Somebody dealt with the cancellation: a new slip asks `again`, or the guests were told. */
  answered?: { at: string; actor: string; again?: true }
  /** Written offline and received late: the dishes may have been served already. */
  unheard?: true
  kind?: SlipKind
  /** The station's name at the time. */
  stationName?: string
  /** The table before the guests moved. */
  previousTicketName?: string
  reason?: string
  /** Null corrects an allergy on an earlier slip. */
  allergy?: Allergy | null
  /** A message from the floor. */
  text?: string
  /** Shared by all slips of one send. */
  sendId?: string
  /** The ticket that the dishes were sent for, before a split or a merge. */
  movedFrom?: string
  /** Dishes of the snapshot that moved or were paid. `told`: a slip of the new ticket lists them. */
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
