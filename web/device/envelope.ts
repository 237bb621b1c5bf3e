import type { OrderCopy } from '../../shared/orders/changes-since.ts'
import type { BasketLine, DiscountSpec } from '../../shared/sale/rows.ts'
import type { Ext } from '../../shared/schemas/ext.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { AuditRow, State } from '../../shared/state/model.ts'
import type { CatalogSnapshot } from '../../shared/state/snapshot.ts'
import type { TrainingCounts } from '../../shared/training/rows.ts'
import type { MoneyFacts } from '../../shared/wire/money-facts.ts'
import type { Principal } from '../../shared/wire/principal.ts'

export interface MoneyResolution {
  /** Returned to the customer, or taken again on another receipt. */
  how: 'returned' | 'repaid'
  actor: string | null
  at: string
  /** Reported to the office. */
  told?: true
}

/** A command that the server refused. */
export interface RejectedRow extends MoneyFacts {
  id: string
  code: string
  message: string
  status: number | null
  at: string
  command: ClientCommand
  /** Left to the manager: it stays in the list but isn't open any more. */
  kept?: true
  /** Included in a backup. */
  exported?: true
  resolution?: MoneyResolution
  /** The sale that pays this order. After it, the order would open a table whose guests have left. */
  paidBy?: string
  /** The table's name, which may be closed by now. */
  table?: string
  /** How often the command was sent again automatically. */
  followed?: number
  /** The kitchen slips of this order, which the shop may have accepted without it. */
  told?: ClientCommand[]
  /** The drawer's opening for this money, which is recorded once the command is accepted. */
  opened?: ClientCommand
}

/** The money was returned or taken again, or a manager has taken over. */
export const isSettled = ({ kept, resolution }: RejectedRow): boolean => kept === true || resolution !== undefined

/** The money of a refused command that is sent again, in case it is refused once more. */
export type SentAgain = Pick<RejectedRow, 'id' | 'sale' | 'part' | 'table' | 'resolution' | 'followed'>

export interface Conflict {
  id: string
  error: string
  code?: string
  detail?: string
}

/** A customer's order for another day. */
export interface Ordering {
  /** The existing order, and the till's copy of it. */
  id?: string
  changedFrom?: OrderCopy
}

/** The basket, as restored after a reload. */
export interface CartSnapshot {
  basket: BasketLine[]
  customerId: string
  basketDiscount: DiscountSpec
  diningOption: string
  /** Chosen by a person, and not by default. */
  orderTypePick?: string
  basketNote: string
  currentTicket: string | null
  activeStore: string
  redeemedPoints: number
  basketCatalogVersion: string | null
  basketCatalog: CatalogSnapshot | null
  /**
   * The revision and lines of the basket's ticket. Without them, a save after a reload would overwrite another till's
   * changes.
   */
  ticketRevision?: number | null
  ticketVersion?: string | null
  ticketLines?: BasketLine[] | null
  /** The table of a new order, so that a reloaded phone still knows it. */
  pendingTicketName?: string
  basketExt?: Ext | null
  ordering?: Ordering | null
}

/** A log row that the server lost when it was restored from a copy. */
export interface GoneRow extends AuditRow {
  number?: string
  total?: number
  customer?: string
}

/** Known since the server was restored from a copy. */
interface PutBack {
  /** When this device noticed it. */
  at: string
  /** Rows that only other tills can send again. */
  gone: GoneRow[]
  /** By waiting command, the rows of `gone` that have to arrive first. */
  behind: Record<string, string[]>
  /** Commands of this device that the server lost. */
  again?: string[]
}

/** A print job or drawer opening, stored before the printer gets it. */
export interface HardwareIntent {
  /** Makes a repeated request print only once. */
  requestId: string
  operation: HardwareOperation
  profileId: string
  source: { kind: string; id: string; revision: number }
  destination: string | null
  document: { kind: string; copyIndex: number }
  copies: number
  label: string
  /** As JSON. Null once the bridge has the job. */
  payload: string | null
  payloadHash: string
  /** Epoch milliseconds. */
  createdAt: number
  registered: boolean
  registeredAt?: number
  refused?: { code: string; message: string } | null
}

export type HardwareOperation = 'print.submit' | 'drawer.open'

/** A command with its place in the hub's order. */
export interface RelayEntry {
  lseq: number
  id: string
  from: string
  at: string
  cmd: ClientCommand
  sig: string
}

export interface TakenEntry extends RelayEntry {
  /** Not signed by the till that it names, so it isn't applied. */
  unproven?: true
  /**
   * The tables of its guests when the entry came. What later guests did there needs this entry first, since it may have
   * freed the table.
   */
  tables?: string[]
}

/** Commands of other tills that the shop server may not have yet. */
export interface RelayLayer {
  /** The hub's current log, and this device's position in it. */
  epoch?: string | null
  lastLseq?: number
  /** Entries in the hub's order. */
  peers?: TakenEntry[]
  /** Own commands that were made without the hub, and that it still has to judge. */
  drafts?: string[]
  /** Own commands that the hub refused. */
  tried?: string[]
  /** The number of entries that couldn't be applied here. */
  missed?: number
  /** Orders of other tills that the server refused, and that may still be signed again. */
  awaited?: readonly AwaitedOrder[]
}

/** An order of another till that the server doesn't have. */
export interface AwaitedOrder {
  id: string
  table: string
  dishes: string[]
}

/** The device's whole workspace. Only the sync engine's `persist` changes it. */
export interface Envelope {
  version: number
  state: State
  outbox: ClientCommand[]
  /** Recently accepted commands, to send again if the server is restored from a copy. */
  sent?: ClientCommand[]
  putBack?: PutBack
  rejected?: RejectedRow[]
  sentAgain?: SentAgain[]
  conflicts?: Conflict[]
  principal?: Principal
  deviceId: string
  /** The server's id of the shop. */
  shop?: string
  /** The server at this address belongs to another shop. */
  elsewhere?: true
  demo?: boolean
  catalogVersion?: string
  catalogSnapshots?: Record<string, CatalogSnapshot>
  /** The version of the shop's catalogue without the changes that wait on this device. */
  shopCatalogue?: string
  pullTag?: string | null
  lastSync?: string
  receiptPrefix?: string
  /** The last receipt number at the last pull, and numbers accepted since, whose sales the state may lack. */
  sentNumbers?: string[]
  /** Sealed grants for offline PINs, by staff member. */
  grants?: Record<string, unknown>
  currentStaff?: string
  /** An owner's device that others use too. It asks for a PIN at each start, so that nobody else works as the owner. */
  shared?: true
  sessionLanguageStaff?: string | null
  cart?: CartSnapshot | null
  /** Ids of sold or saved lines, which another window may still show and must not sell again. */
  endedLines?: readonly string[]
  staffDrafts?: Record<string, unknown>
  /** Ids of queued commands that only the server applies. */
  serverApplied?: string[]
  relay?: RelayLayer
  hwIntents?: HardwareIntent[]
  /** The current training session, and the real workspace, which is restored after it. */
  training?: { sessionId: string; storeId: string }
  trainingOf?: Envelope
  /** A finished training session that wasn't reported yet. */
  trainingStop?: { id: string; storeId: string } & TrainingCounts
  /** The id of the last write, by which windows notice each other's writes. */
  writeId?: string
}

/** Null after a sign-out. Undefined if nothing is stored or the caller's copy is the latest. */
export type StoredEnvelope = Envelope | null | undefined
