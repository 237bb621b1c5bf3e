/** A change of a sale's customer after the sale. The last row counts. */
export interface SaleCustomerRow {
  id: string
  saleId: string
  storeId?: string
  from: string | null
  to: string | null
  /** The new customer's name at that time. */
  toName?: string | null
  /** `earned` by the new customer and `removed` from the previous one, who is `short` of those already spent. */
  points: { earned: number; removed: number; short: number }
  at: string
  by: string
}
