/** A change of a sale's customer after the sale. The last row counts. */
export interface SaleCustomerRow {
  id: string
  saleId: string
  storeId?: string
  from: string | null
  to: string | null
  /** The new customer's name at that time. */
  toName?: string | null
  /**
   * The new customer gets `earned`. The previous one loses `removed`, and `short` is the part that they had already
   * spent.
   */
  points: { earned: number; removed: number; short: number }
  at: string
  by: string
}
