/**
 * What tills tell the shop of money that is being paid, or has come, for orders that others can open too, and hear back. An order
 * is a ticket, with a table or only a name, or what a customer ordered ahead.
 */

/** Money that only its till knows of: on its way while a guest scans or pays, or there by a cashier's word. */
export interface CounterMoney {
  id: string
  /** Nobody else can open an order that was never put aside. */
  ticketId?: string
  saleId: string
  methodId: string
  amount: number
  /** What came with it for the staff. */
  tip?: number
  /** By which the bank finds it again. */
  reference?: string
  hasCome: boolean
  storeId?: string
  shiftId?: string
}

/** A provider was asked for it before its order had a name: since then others can open that. */
export interface PutAside {
  id: string
  ticketId: string
}

/** All of it each time, until the shop has its receipt or share. */
export interface TillMoney {
  money: readonly CounterMoney[]
  /** What its cashier took back: it was another guest's, or hadn't come. Tills that tell none of it forget what they no longer name. */
  gone?: readonly string[]
  aside: readonly PutAside[]
}

/** What one till takes for an order, and has yet to book, as all others hear of it. */
export interface TableMoney
  extends Pick<CounterMoney, 'id' | 'methodId' | 'amount' | 'tip' | 'reference' | 'hasCome' | 'storeId'> {
  /** The orders on which its guests' dishes stand by now. */
  tables: string[]
  by?: string
}

export interface TableNews {
  tables: readonly TableMoney[]
  /** Money of this till that is in a receipt or share by now, or went back. */
  settled: readonly string[]
}
