import type { ToldOrder } from '../../shared/orders/changes-since.ts'
import type { BasketLine, DiscountSpec } from '../../shared/sale/rows.ts'
import type { Ext } from '../../shared/schemas/ext.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { AuditRow, State } from '../../shared/state/model.ts'
import type { CatalogSnapshot } from '../../shared/state/snapshot.ts'
import type { TrainingCounts } from '../../shared/training/rows.ts'
import type { MoneyFacts } from '../../shared/wire/money-facts.ts'
import type { Principal } from '../../shared/wire/principal.ts'

export interface MoneyResolution {
  /** Given back to the customer, or taken again on another receipt. */
  how: 'returned' | 'repaid'
  actor: string | null
  at: string
  /** The office knows of this. */
  told?: true
}

/** A command the server refused. It leaves the list only when it is sent again. */
export interface RejectedRow extends MoneyFacts {
  id: string
  code: string
  message: string
  status: number | null
  at: string
  command: ClientCommand
  /** Left to the manager: it stays listed and no longer counts as open. */
  kept?: true
  /** A backup holds this refusal. */
  exported?: true
  resolution?: MoneyResolution
  /** The sale of this order's guests. Once that counts, the order would open a table that has paid. */
  paidBy?: string
  /** What the command's table was called then: it may be closed by now. */
  table?: string
  /** How often the command went again by itself, in vain. */
  followed?: number
  /** The slips that told stations of this order: the shop may have taken them without it. */
  told?: ClientCommand[]
  /** The drawer's opening for this money: it is on record once the command counts. */
  opened?: ClientCommand
}

/** Somebody has seen to it: its money went back or was taken in another sale, or a manager has it. */
export const isDecided = ({ kept, resolution }: RejectedRow): boolean => kept === true || resolution !== undefined

/** What a refused command had taken, kept while it is sent again: a second refusal must not lose sight of the money. */
export type SentAgain = Pick<RejectedRow, 'id' | 'sale' | 'part' | 'table' | 'resolution' | 'followed'>

export interface Conflict {
  id: string
  error: string
  code?: string
  detail?: string
}

/** A basket that is ordered for another day. */
export interface Ordering {
  /** The order that is changed, and what the till knew of it. */
  id?: string
  changedFrom?: ToldOrder
}

/** The saved copy of the basket, so that a reload loses nothing. */
export interface CartSnapshot {
  basket: BasketLine[]
  customerId: string
  basketDiscount: DiscountSpec
  diningOption: string
  /** The order type that somebody chose. */
  orderTypePick?: string
  basketNote: string
  currentTicket: string | null
  activeStore: string
  redeemedPoints: number
  basketCatalogVersion: string | null
  basketCatalog: CatalogSnapshot | null
  /** The revision and lines of the ticket the basket came from: without them a reload would overwrite another till's. */
  ticketRevision?: number | null
  ticketVersion?: string | null
  ticketLines?: BasketLine[] | null
  /** The table that a new order was started at: a phone that lost its page still knows whose dishes these are. */
  pendingTicketName?: string
  basketExt?: Ext | null
  ordering?: Ordering | null
}

/** What the server has taken once and lacks now, as this device knows of it. */
export interface GoneRow extends AuditRow {
  number?: string
  total?: number
  customer?: string
}

/** The server was put back from a copy. */
interface PutBack {
  /** When this device saw that. */
  at: string
  /** What this device can't send again. Other tills may. */
  gone: GoneRow[]
  /** For each command that waits, what of `gone` has to come before it. */
  behind: Record<string, string[]>
  /** Commands of this device that the server had, and lost. */
  again?: string[]
}

/** A paper or a drawer opening that this device owes: written down before its printer hears of it. */
export interface HardwareIntent {
  /** The bridge knows the job by this id: asked twice, it prints once. */
  requestId: string
  operation: HardwareOperation
  profileId: string
  source: { kind: string; id: string; revision: number }
  destination: string | null
  document: { kind: string; copyIndex: number }
  copies: number
  label: string
  /** As JSON; gone once the bridge holds the job. */
  payload: string | null
  payloadHash: string
  /** Epoch milliseconds. */
  createdAt: number
  registered: boolean
  registeredAt?: number
  refused?: { code: string; message: string } | null
}

export type HardwareOperation = 'print.submit' | 'drawer.open'

/** One command in the order that the hub gave it. */
export interface RelayEntry {
  lseq: number
  id: string
  from: string
  at: string
  cmd: ClientCommand
  sig: string
}

export interface TakenEntry extends RelayEntry {
  /** The entry isn't signed by the till that it names, and is passed over. */
  unproven?: true
  /** The tables of its guests when the entry came: whoever sat down there later needed them to have left. */
  tables?: string[]
}

/** What a till keeps of the others' work until the shop server has it. */
export interface RelayLayer {
  /** The hub's count that this device follows, and how far. */
  epoch?: string | null
  lastLseq?: number
  /** What the others did, in the hub's order. */
  peers?: TakenEntry[]
  /** Own commands that the hub has yet to judge: they were made without it. */
  drafts?: string[]
  /** Own commands that the hub refused. */
  tried?: string[]
  /** Entries of others that did not apply here. */
  missed?: number
  /** Orders that the server refused to other tills, which may sign them again. */
  awaited?: readonly AwaitedOrder[]
}

/** An order of another till that the server has yet to hear of. */
export interface AwaitedOrder {
  id: string
  table: string
  dishes: string[]
}

/** The device's whole workspace, changed only through the sync engine's `persist`. */
export interface Envelope {
  version: number
  state: State
  outbox: ClientCommand[]
  /** What the server took lately: once it is put back from a copy, it lacks that. */
  sent?: ClientCommand[]
  putBack?: PutBack
  rejected?: RejectedRow[]
  sentAgain?: SentAgain[]
  conflicts?: Conflict[]
  principal?: Principal
  deviceId: string
  /** The server's name for the shop that all this belongs to. */
  shop?: string
  /** The server that this device reaches now belongs to another shop. */
  elsewhere?: true
  demo?: boolean
  catalogVersion?: string
  catalogSnapshots?: Record<string, CatalogSnapshot>
  /** The shop's catalogue before the changes that wait on this device. */
  shopCatalogue?: string
  pullTag?: string | null
  lastSync?: string
  receiptPrefix?: string
  /** The last receipt number at the last pull, and those that the server took since: the state may lack their sales. */
  sentNumbers?: string[]
  /** Offline PIN grants, sealed, by member. */
  grants?: Record<string, unknown>
  currentStaff?: string
  /** The owner's own device, on which others work too: it asks for a PIN at each start, so that nobody else becomes the owner. */
  shared?: true
  sessionLanguageStaff?: string | null
  cart?: CartSnapshot | null
  /** Ids of the lines that were sold or saved: another window may still show them, and must not sell them again. */
  endedLines?: readonly string[]
  staffDrafts?: Record<string, unknown>
  /** Queued commands that only the server applies. */
  serverApplied?: string[]
  /** What the other tills of the room did, until the server has it. */
  relay?: RelayLayer
  /** Papers and drawer openings that this device asked for. */
  hwIntents?: HardwareIntent[]
  /** The session that somebody practises in, and the real workspace, laid aside whole until it ends. */
  training?: { sessionId: string; storeId: string }
  trainingOf?: Envelope
  /** The end of a training session, still to be reported. */
  trainingStop?: { id: string; storeId: string } & TrainingCounts
  /** The id of the write that stored this copy: another window's write shows by it. */
  writeId?: string
}

/** What was stored: `null` after a sign-out, `undefined` when nothing is there or the caller's copy is the latest. */
export type StoredEnvelope = Envelope | null | undefined

/** Whether its shop server is the one that comes with this program, or nobody judges its commands but this device. */
export const isOwnServer = (envelope: Pick<Envelope, 'shop' | 'demo'> | null): boolean =>
  !envelope || envelope.shop !== undefined || envelope.demo === true
