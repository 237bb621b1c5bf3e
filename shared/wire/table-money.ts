/**
 * What a provider is asked for, or has just taken, for an order that others can open too: a ticket, with a table or only a name,
 * or what a customer ordered ahead.
 */
export interface TableMoney {
  id: string
  methodId: string
  amount: number
  /** By which the provider finds it again. */
  reference?: string
  hasCome: boolean
  storeId?: string
  /** The orders on which its guests' dishes stand by now. */
  tables: string[]
  by?: string
}

export interface TableNews {
  tables: readonly TableMoney[]
}
