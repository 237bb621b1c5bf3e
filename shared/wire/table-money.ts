/** A payment for an order that other tills can open too: it is in progress at the provider, or has just come. */
export interface TableMoney {
  id: string
  methodId: string
  amount: number
  /** The provider's reference. */
  reference?: string
  hasCome: boolean
  storeId?: string
  /** The orders that now have its guests' dishes. */
  tables: string[]
  by?: string
}

export interface TableNews {
  tables: readonly TableMoney[]
}
