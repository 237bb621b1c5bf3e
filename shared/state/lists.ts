import { type Names, rowsNaming, rowsWith } from '../core/row-index.ts'
import type { OpaqueRow, State } from './model.ts'
import { wentTo } from './where-dishes-went.ts'

type Member<Row> = keyof Row & string
/** By which member a row names another one, or how to read it. */
type Naming<Row> = ReadonlyArray<Member<Row> | Names<Row>>

/**
 * Where a list is cut for a till, so that what it downloads doesn't grow with the years. It asks the shop server for
 * older ones, or reads the figures in `history`.
 */
export interface Cut<Row> {
  /** The time of a row. Rows from before the first day that a till knows are left out. */
  readonly since: Member<Row> | ((row: Row) => string)
  /** The days that a till knows of this list; without them, as many as of the receipts. */
  readonly days?: number
  /** Rows that no till works with, however new. */
  readonly never?: (row: Row) => boolean
  /** Rows that a till knows as long as receipts, where the others leave earlier. */
  readonly longer?: (row: Row) => boolean
  /** Rows that are still open stay, whatever their age. For short lists only: each row is looked at. */
  readonly open?: (row: Row) => boolean
  /** A row stays as long as the open ticket that it belongs to, or the shift at work. */
  readonly tickets?: Naming<Row>
  readonly shifts?: Naming<Row>
  /** A row comes along with the older receipt that it names, when a till asks for that. */
  readonly receipts?: Naming<Row>
}

/** What becomes of each list of the state on a till, on a device that is none, and where somebody practises. */
interface ListRow<Row> {
  /** Tills hold every row of a list that grows with the menu and not with the days, and others for a time. */
  readonly tills: 'always' | Cut<Row>
  /** Phones for orders and kitchen screens get this list, or an empty one: the shop's past and its customers aren't for them. */
  readonly phones: 'kept' | 'emptied'
  /** Practice starts with the shop's rows, or without any where these would count as practised. */
  readonly training: 'kept' | 'emptied' | 'leftOut'
  /** Its rows tell what one shop took: an account gets those of the shops whose reports it reads. */
  readonly books?: 'ofShop'
}

export type ListName = {
  [Name in keyof State]-?: NonNullable<State[Name]> extends readonly unknown[] ? Name : never
}[keyof State]
type RowOf<Name extends ListName> = NonNullable<State[Name]>[number]

/** The days of receipts that a till holds. */
export const HISTORY_DAYS = 30
/** The days of kitchen slips that a till holds. */
export const SLIP_DAYS = 3
const A_YEAR = 400
/** The 42 business days that tell how fast goods sell, wherever they begin, and today. */
const DEMAND_DAYS = 45
/** The month whose wages are paid, until the next one is half over. */
export const TIMESHEET_DAYS = 45

/** What later commands need of the log: what opened and closed tickets, what a manager allowed, what ran out. The rest passes. */
const tellsLater = ({ type, approval, data }: RowOf<'audit'>): boolean =>
  approval !== undefined || (data !== undefined && !/^(entity|sale)\./.test(type)) || /^(ticket|settings)\./.test(type)
/** A shop that moves here brings years of receipts in an hour. */
const bringsThePast = ({ type }: RowOf<'audit'>): boolean => type === 'sale.archive'
const lastChanged = ({ updatedAt, createdAt }: RowOf<'tasks'>): string => updatedAt ?? createdAt ?? ''
const lastSeen = ({ events }: RowOf<'serials'>): string => events.at(-1)?.at ?? ''

const closedAt = ({ log, createdAt }: RowOf<'engagementArchive'>): string => log.at(-1)?.at ?? createdAt

/** How the shop is set up. */
const setup = { tills: 'always', phones: 'kept', training: 'kept' } as const
/** What is under way, and what is known of it. */
const work = { phones: 'kept', training: 'emptied', books: 'ofShop' } as const
const facts = { phones: 'kept', training: 'kept', books: 'ofShop' } as const
/** The shop's past, and what its customers owe and own. */
const past = { phones: 'emptied', training: 'emptied' } as const
const ledger = { phones: 'emptied', training: 'kept' } as const

const LISTS: { readonly [Name in ListName]: ListRow<RowOf<Name>> } = {
  sales: { tills: { since: 'at' }, ...past },
  customers: { tills: 'always', ...ledger },
  documents: {
    tills: { since: 'updatedAt', days: A_YEAR, open: (row) => !row.stockApplied && row.status !== 'rejected' },
    ...past,
  },
  audit: {
    tills: { since: 'at', days: 3, never: bringsThePast, longer: tellsLater, tickets: ['id', 'refId'] },
    ...past,
  },
  cashMovements: { tills: { since: 'at', shifts: ['shiftId'] }, ...past, books: 'ofShop' },
  voids: { tills: { since: 'at', tickets: ['ticketId'], shifts: ['shiftId'] }, ...past, books: 'ofShop' },
  accounts: { tills: 'always', ...ledger },
  accountPayments: { tills: 'always', ...ledger },
  valueEntries: { tills: 'always', ...ledger },
  valueReceipts: { tills: 'always', ...ledger },
  paymentCorrections: { tills: { since: 'at', receipts: ['saleId'] }, ...ledger, books: 'ofShop' },
  engagements: { tills: 'always', ...ledger, books: 'ofShop' },
  engagementArchive: { tills: { since: closedAt, receipts: ['saleId'] }, ...ledger, books: 'ofShop' },
  stockMovements: { tills: { since: 'at', days: DEMAND_DAYS, receipts: ['refId'] }, ...past },
  staffDocuments: {
    tills: { since: 'submittedAt', days: DEMAND_DAYS, open: (row) => row.status === 'submitted' },
    ...past,
  },
  staffTransfers: {
    tills: { since: 'createdAt', days: A_YEAR, open: (row) => row.status !== 'received' && row.status !== 'cancelled' },
    ...past,
  },
  staffExpectedDeliveries: {
    tills: { since: 'createdAt', days: A_YEAR, open: (row) => row.status === 'expected' },
    ...past,
    books: 'ofShop',
  },
  receiptRequests: { tills: { since: 'at', receipts: ['saleId'] }, ...past },
  tasks: {
    tills: { since: lastChanged, days: A_YEAR, open: (row) => row.status !== 'completed' },
    ...past,
  },
  stores: setup,
  categories: setup,
  items: setup,
  staff: setup,
  suppliers: setup,
  taxes: setup,
  discounts: setup,
  promotions: setup,
  modifierGroups: setup,
  paymentMethods: setup,
  reasons: setup,
  tickets: { tills: 'always', ...work },
  shifts: {
    tills: { since: 'openedAt', days: A_YEAR, open: (row) => row.status === 'open' },
    ...work,
  },
  kitchenOrders: { tills: { since: 'createdAt', days: SLIP_DAYS, tickets: ['ticketId', wentTo] }, ...work },
  staffSessions: { tills: { since: 'createdAt', days: A_YEAR }, ...work },
  stations: setup,
  restaurantZones: setup,
  restaurantTables: setup,
  roles: setup,
  priceLists: setup,
  customerGroups: setup,
  orderTypes: setup,
  ticketPayments: { tills: { since: 'at', tickets: ['ticketId'], shifts: ['shiftId'] }, ...facts },
  availability: setup,
  tips: { tills: { since: 'at', shifts: ['shiftId'], receipts: ['saleId'] }, ...facts },
  paymentProofs: { tills: 'always', ...facts },
  saleCustomers: { tills: 'always', ...facts },
  drawerOpenings: { tills: { since: 'at', shifts: ['shiftId'] }, ...work },
  serials: {
    tills: { since: lastSeen, open: (row) => row.status === 'in_stock', receipts: ['saleId', 'refundId'] },
    phones: 'kept',
    training: 'kept',
  },
  bills: { tills: { since: 'at', tickets: ['ticketId'] }, ...facts },
  billReleases: { tills: { since: 'at', tickets: ['ticketId'] }, ...facts },
  receiptDocuments: { tills: { since: 'at', receipts: ['saleId'] }, ...work },
  receiptShares: { tills: { since: 'at', receipts: ['saleId'] }, ...facts },
  trainingSessions: {
    tills: { since: 'startedAt', open: (row) => !row.stoppedAt },
    phones: 'kept',
    training: 'leftOut',
  },
  timeEntries: {
    // As long as receipts at least: reports set one beside the other.
    tills: {
      since: 'clockIn',
      days: TIMESHEET_DAYS,
      longer: () => true,
      open: (row) => !row.clockOut && !row.voided,
    },
    ...work,
  },
  // These tell what colleagues earn: no device receives them.
  commissionStatements: { tills: 'always', ...work },
  commissionRules: { tills: 'always', phones: 'kept', training: 'leftOut' },
  servicePools: { tills: 'always', ...facts },
}

/** The lists of which a till has some rows only. */
export const CUT_LISTS: ReadonlyArray<readonly [name: ListName, cut: Cut<OpaqueRow>]> = Object.entries(LISTS).flatMap(
  ([name, { tills }]) => (tills === 'always' ? [] : [[name as ListName, tills as unknown as Cut<OpaqueRow>]]),
)

/** How many days of a list a device knows; null where it has all there ever was. */
export function knownDays({ history }: Pick<State, 'history'>, list: ListName): number | null {
  if (!history?.cut?.includes(list)) return null
  const days = Number(history.days)
  const usual = CUT_LISTS.find(([name]) => name === list)?.[1].days ?? days
  return history.begins ? Math.min(usual, days) : usual
}

export const WHOLE_LISTS = Object.entries(LISTS).flatMap(([name, { tills }]) =>
  tills === 'always' ? [name as ListName] : [],
)

/** The rows that name a receipt, a shift or a ticket. */
export function rowsAbout(rows: readonly OpaqueRow[], naming: Naming<OpaqueRow> = [], id: string): OpaqueRow[] {
  return naming.flatMap((name) => (typeof name === 'string' ? rowsWith(rows, name, id) : rowsNaming(rows, name, id)))
}

type Fates = Omit<ListRow<never>, 'tills'>

export function listsWhere(place: keyof Fates, fate: NonNullable<Fates[keyof Fates]>): readonly string[] {
  return Object.entries(LISTS).flatMap(([name, row]) => (row[place] === fate ? name : []))
}
