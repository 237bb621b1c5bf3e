import { type Names, rowsNaming, rowsWith } from '../core/row-index.ts'
import { wentTo } from './dish-destinations.ts'
import type { OpaqueRow, State } from './model.ts'

type Member<Row> = keyof Row & string
/** Members of a row that refer to another row, or functions that read such ids. */
type RowReferences<Row> = ReadonlyArray<Member<Row> | Names<Row>>

/**
 * Rules for the rows of a list that a till holds, so that its download doesn't grow with the years. It asks the shop
 * server for older rows, or reads their sums in `history`.
 */
export interface HistoryCut<Row> {
  /** The time of a row, as a member or a function. Rows from before the till's first day are left out. */
  readonly time: Member<Row> | ((row: Row) => string)
  /** The days that a till holds of this list. Default: as many as of receipts. */
  readonly days?: number
  /** Rows that no till needs, however new. */
  readonly isLeftOut?: (row: Row) => boolean
  /** Rows that a till holds as long as receipts, although `days` is less. */
  readonly isHeldLonger?: (row: Row) => boolean
  /** Rows that arrived with newer ones stay with them, whatever time their device gave them. */
  readonly isHeldByArrival?: true
  /** Open rows stay, whatever their age. Only for short lists, since each row is checked. */
  readonly isOpen?: (row: Row) => boolean
  /** References to tickets and shifts: a row stays as long as its open ticket or shift. */
  readonly tickets?: RowReferences<Row>
  readonly shifts?: RowReferences<Row>
  /** References to receipts: if a till asks for an older receipt, its rows are sent too. */
  readonly receipts?: RowReferences<Row>
}

/** Treatment of a list on tills, on other devices and in training. */
interface ListRow<Row> {
  /** Tills hold all rows of lists that don't grow with each day, and the recent rows of others. */
  readonly tills: 'always' | HistoryCut<Row>
  /**
   * Order phones and kitchen screens get the list, or an empty one: they must not see the shop's past and its
   * customers.
   */
  readonly phones: 'kept' | 'emptied'
  /** Training starts with the shop's rows, or without any if they would count as made in training. */
  readonly training: 'kept' | 'emptied' | 'leftOut'
  /** Rows belong to the books of one shop: accounts get only those of the shops whose reports they may read. */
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
const YEAR_DAYS = 400
/** Covers today and the 42 business days from which demand is computed, at any start of the business day. */
const DEMAND_DAYS = 45
/** Last month's entries are needed for wages until the middle of this month. */
export const TIMESHEET_DAYS = 45

/** Later commands need these entries: tickets opened and closed, approvals by managers, items that ran out. */
const isNeededLater = ({ type, approval, data }: RowOf<'audit'>): boolean =>
  approval !== undefined || (data !== undefined && !/^(entity|sale)\./.test(type)) || /^(ticket|settings)\./.test(type)
/** A shop that moves here imports years of receipts within an hour. */
const isArchiveImport = ({ type }: RowOf<'audit'>): boolean => type === 'sale.archive'
const lastChangedAt = ({ updatedAt, createdAt }: RowOf<'tasks'>): string => updatedAt ?? createdAt ?? ''
const lastEventAt = ({ events }: RowOf<'serials'>): string => events.at(-1)?.at ?? ''

const closedAt = ({ log, createdAt }: RowOf<'engagementArchive'>): string => log.at(-1)?.at ?? createdAt

const SETUP_LIST = { tills: 'always', phones: 'kept', training: 'kept' } as const
/** Current work, and facts about it. */
const WORK_LIST = { phones: 'kept', training: 'emptied', books: 'ofShop' } as const
const FACTS_LIST = { phones: 'kept', training: 'kept', books: 'ofShop' } as const
/** The shop's past, and what customers owe and own. */
const PAST_LIST = { phones: 'emptied', training: 'emptied' } as const
const LEDGER_LIST = { phones: 'emptied', training: 'kept' } as const

const LISTS: { readonly [Name in ListName]: ListRow<RowOf<Name>> } = {
  sales: { tills: { time: 'at' }, ...PAST_LIST },
  customers: { tills: 'always', ...LEDGER_LIST },
  documents: {
    tills: { time: 'updatedAt', days: YEAR_DAYS, isOpen: (row) => !row.stockApplied && row.status !== 'rejected' },
    ...PAST_LIST,
  },
  audit: {
    tills: {
      time: 'at',
      days: 3,
      isLeftOut: isArchiveImport,
      isHeldLonger: isNeededLater,
      isHeldByArrival: true,
      tickets: ['id', 'refId'],
    },
    ...PAST_LIST,
  },
  cashMovements: { tills: { time: 'at', shifts: ['shiftId'] }, ...PAST_LIST, books: 'ofShop' },
  voids: { tills: { time: 'at', tickets: ['ticketId'], shifts: ['shiftId'] }, ...PAST_LIST, books: 'ofShop' },
  accounts: { tills: 'always', ...LEDGER_LIST },
  accountPayments: { tills: 'always', ...LEDGER_LIST },
  valueEntries: { tills: 'always', ...LEDGER_LIST },
  valueReceipts: { tills: 'always', ...LEDGER_LIST },
  paymentCorrections: { tills: { time: 'at', receipts: ['saleId'] }, ...LEDGER_LIST, books: 'ofShop' },
  engagements: { tills: 'always', ...LEDGER_LIST, books: 'ofShop' },
  engagementArchive: { tills: { time: closedAt, receipts: ['saleId'] }, ...LEDGER_LIST, books: 'ofShop' },
  stockMovements: { tills: { time: 'at', days: DEMAND_DAYS, receipts: ['refId'] }, ...PAST_LIST },
  staffDocuments: {
    tills: { time: 'submittedAt', days: DEMAND_DAYS, isOpen: (row) => row.status === 'submitted' },
    ...PAST_LIST,
  },
  staffTransfers: {
    tills: {
      time: 'createdAt',
      days: YEAR_DAYS,
      isOpen: (row) => row.status !== 'received' && row.status !== 'cancelled',
    },
    ...PAST_LIST,
  },
  // Expected ones leave tills too, as does the order or the task that shows which of them are over.
  staffExpectedDeliveries: { tills: { time: 'createdAt', days: YEAR_DAYS }, ...PAST_LIST, books: 'ofShop' },
  receiptRequests: { tills: { time: 'at', receipts: ['saleId'] }, ...PAST_LIST },
  tasks: {
    tills: { time: lastChangedAt, days: YEAR_DAYS, isOpen: (row) => row.status !== 'completed' },
    ...PAST_LIST,
  },
  stores: SETUP_LIST,
  categories: SETUP_LIST,
  items: SETUP_LIST,
  staff: SETUP_LIST,
  suppliers: SETUP_LIST,
  taxes: SETUP_LIST,
  discounts: SETUP_LIST,
  promotions: SETUP_LIST,
  modifierGroups: SETUP_LIST,
  paymentMethods: SETUP_LIST,
  reasons: SETUP_LIST,
  tickets: { tills: 'always', ...WORK_LIST },
  shifts: {
    tills: { time: 'openedAt', days: YEAR_DAYS, isOpen: (row) => row.status === 'open' },
    ...WORK_LIST,
  },
  kitchenOrders: { tills: { time: 'createdAt', days: SLIP_DAYS, tickets: ['ticketId', wentTo] }, ...WORK_LIST },
  staffSessions: { tills: { time: 'createdAt', days: YEAR_DAYS }, ...WORK_LIST },
  stations: SETUP_LIST,
  restaurantZones: SETUP_LIST,
  restaurantTables: SETUP_LIST,
  roles: SETUP_LIST,
  priceLists: SETUP_LIST,
  customerGroups: SETUP_LIST,
  orderTypes: SETUP_LIST,
  ticketPayments: { tills: { time: 'at', tickets: ['ticketId'], shifts: ['shiftId'] }, ...FACTS_LIST },
  availability: SETUP_LIST,
  tips: { tills: { time: 'at', shifts: ['shiftId'], receipts: ['saleId'] }, ...FACTS_LIST },
  paymentProofs: { tills: 'always', ...FACTS_LIST },
  saleCustomers: { tills: 'always', ...FACTS_LIST },
  drawerOpenings: { tills: { time: 'at', shifts: ['shiftId'] }, ...WORK_LIST },
  serials: {
    tills: { time: lastEventAt, isOpen: (row) => row.status === 'in_stock', receipts: ['saleId', 'refundId'] },
    phones: 'kept',
    training: 'kept',
  },
  bills: { tills: { time: 'at', tickets: ['ticketId'] }, ...FACTS_LIST },
  billReleases: { tills: { time: 'at', tickets: ['ticketId'] }, ...FACTS_LIST },
  receiptDocuments: { tills: { time: 'at', receipts: ['saleId'] }, ...WORK_LIST },
  receiptShares: { tills: { time: 'at', receipts: ['saleId'] }, ...FACTS_LIST },
  trainingSessions: {
    tills: { time: 'startedAt', isOpen: (row) => !row.stoppedAt },
    phones: 'kept',
    training: 'leftOut',
  },
  timeEntries: {
    // Held at least as long as receipts, since reports compare the two.
    tills: {
      time: 'clockIn',
      days: TIMESHEET_DAYS,
      isHeldLonger: () => true,
      isOpen: (row) => !row.clockOut && !row.voided,
    },
    ...WORK_LIST,
  },
  // No device receives these, since they show what colleagues earn.
  commissionStatements: { tills: 'always', ...WORK_LIST },
  commissionRules: { tills: 'always', phones: 'kept', training: 'leftOut' },
  servicePools: { tills: 'always', ...FACTS_LIST },
}

/** Lists of which tills hold only some rows. */
export const CUT_LISTS: ReadonlyArray<readonly [name: ListName, cut: HistoryCut<OpaqueRow>]> = Object.entries(
  LISTS,
).flatMap(([name, { tills }]) =>
  tills === 'always' ? [] : [[name as ListName, tills as unknown as HistoryCut<OpaqueRow>]],
)

/** The days of a list that this device holds, or null if it has all rows. */
export function heldDays({ history }: Pick<State, 'history'>, list: ListName): number | null {
  if (!history?.cut?.includes(list)) return null
  const days = Number(history.days)
  const listDays = CUT_LISTS.find(([name]) => name === list)?.[1].days ?? days
  return history.begins ? Math.min(listDays, days) : listDays
}

export const WHOLE_LISTS = Object.entries(LISTS).flatMap(([name, { tills }]) =>
  tills === 'always' ? [name as ListName] : [],
)

/** Rows that refer to the receipt, shift or ticket with this id. */
export function rowsReferringTo(
  rows: readonly OpaqueRow[],
  references: RowReferences<OpaqueRow> = [],
  id: string,
): OpaqueRow[] {
  return references.flatMap((reference) =>
    typeof reference === 'string' ? rowsWith(rows, reference, id) : rowsNaming(rows, reference, id),
  )
}

type ListTreatments = Omit<ListRow<never>, 'tills'>

/** Names of the lists with a treatment, such as those that are `emptied` in `training`. */
export function listsWhere(
  context: keyof ListTreatments,
  treatment: NonNullable<ListTreatments[keyof ListTreatments]>,
): readonly string[] {
  return Object.entries(LISTS).flatMap(([name, row]) => (row[context] === treatment ? name : []))
}
