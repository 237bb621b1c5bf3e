/** A customer given to a sale afterwards, or taken from it; the last row counts. */
export interface SaleCustomerRow {
  id: string
  saleId: string
  storeId?: string
  from: string | null
  to: string | null
  /** Their name at the time, where there is a customer. */
  toName?: string | null
  /** Points that came to one, left the other, and were spent already. */
  points: { earned: number; removed: number; short: number }
  at: string
  by: string
}
