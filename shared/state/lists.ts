import type { State } from './model.ts'

/** What becomes of each list of the state on a device that is no till, and where somebody practises. */
interface ListRow {
  /** Phones for orders and kitchen screens work with it, or get it empty: the shop's past and its customers. */
  readonly phones: 'kept' | 'emptied'
  /** Practice starts from the shop's rows, or without any: they would count as practised. */
  readonly training: 'kept' | 'emptied' | 'leftOut'
  /** Its rows tell what one shop took: an account gets those of the shops whose reports it reads. */
  readonly books?: 'ofShop'
}

type ListName = {
  [Name in keyof State]-?: NonNullable<State[Name]> extends readonly unknown[] ? Name : never
}[keyof State]

const LISTS: Readonly<Record<ListName, ListRow>> = {
  sales: { phones: 'emptied', training: 'emptied' },
  customers: { phones: 'emptied', training: 'kept' },
  documents: { phones: 'emptied', training: 'emptied' },
  audit: { phones: 'emptied', training: 'emptied' },
  cashMovements: { phones: 'emptied', training: 'emptied', books: 'ofShop' },
  voids: { phones: 'emptied', training: 'emptied', books: 'ofShop' },
  accounts: { phones: 'emptied', training: 'kept' },
  accountPayments: { phones: 'emptied', training: 'kept' },
  valueEntries: { phones: 'emptied', training: 'kept' },
  valueReceipts: { phones: 'emptied', training: 'kept' },
  paymentCorrections: { phones: 'emptied', training: 'kept', books: 'ofShop' },
  engagements: { phones: 'emptied', training: 'kept' },
  engagementArchive: { phones: 'emptied', training: 'kept' },
  stockMovements: { phones: 'emptied', training: 'emptied' },
  staffDocuments: { phones: 'emptied', training: 'emptied' },
  staffTransfers: { phones: 'emptied', training: 'emptied' },
  staffExpectedDeliveries: { phones: 'emptied', training: 'emptied' },
  receiptRequests: { phones: 'emptied', training: 'emptied' },
  tasks: { phones: 'emptied', training: 'emptied' },
  stores: { phones: 'kept', training: 'kept' },
  categories: { phones: 'kept', training: 'kept' },
  items: { phones: 'kept', training: 'kept' },
  staff: { phones: 'kept', training: 'kept' },
  suppliers: { phones: 'kept', training: 'kept' },
  taxes: { phones: 'kept', training: 'kept' },
  discounts: { phones: 'kept', training: 'kept' },
  promotions: { phones: 'kept', training: 'kept' },
  modifierGroups: { phones: 'kept', training: 'kept' },
  paymentMethods: { phones: 'kept', training: 'kept' },
  reasons: { phones: 'kept', training: 'kept' },
  tickets: { phones: 'kept', training: 'emptied' },
  shifts: { phones: 'kept', training: 'emptied', books: 'ofShop' },
  kitchenOrders: { phones: 'kept', training: 'emptied' },
  staffSessions: { phones: 'kept', training: 'emptied' },
  stations: { phones: 'kept', training: 'kept' },
  restaurantZones: { phones: 'kept', training: 'kept' },
  restaurantTables: { phones: 'kept', training: 'kept' },
  roles: { phones: 'kept', training: 'kept' },
  priceLists: { phones: 'kept', training: 'kept' },
  customerGroups: { phones: 'kept', training: 'kept' },
  orderTypes: { phones: 'kept', training: 'kept' },
  ticketPayments: { phones: 'kept', training: 'kept', books: 'ofShop' },
  availability: { phones: 'kept', training: 'kept' },
  tips: { phones: 'kept', training: 'kept', books: 'ofShop' },
  paymentProofs: { phones: 'kept', training: 'kept', books: 'ofShop' },
  saleCustomers: { phones: 'kept', training: 'kept', books: 'ofShop' },
  drawerOpenings: { phones: 'kept', training: 'emptied', books: 'ofShop' },
  serials: { phones: 'kept', training: 'kept' },
  bills: { phones: 'kept', training: 'kept', books: 'ofShop' },
  billReleases: { phones: 'kept', training: 'kept', books: 'ofShop' },
  receiptDocuments: { phones: 'kept', training: 'emptied', books: 'ofShop' },
  receiptShares: { phones: 'kept', training: 'kept', books: 'ofShop' },
  trainingSessions: { phones: 'kept', training: 'leftOut' },
  timeEntries: { phones: 'kept', training: 'emptied', books: 'ofShop' },
  // These tell what colleagues earn: the team plugin takes them out of what devices receive.
  commissionStatements: { phones: 'kept', training: 'emptied', books: 'ofShop' },
  commissionRules: { phones: 'kept', training: 'leftOut' },
  servicePools: { phones: 'kept', training: 'kept', books: 'ofShop' },
}

export function listsWhere(place: keyof ListRow, fate: NonNullable<ListRow[keyof ListRow]>): readonly string[] {
  return Object.entries(LISTS).flatMap(([name, row]) => (row[place] === fate ? name : []))
}
