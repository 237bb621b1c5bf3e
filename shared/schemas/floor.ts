/** Rooms or terraces, and the tables in them. */

export interface Zone {
  id: string
  storeId: string
  name: string
  sortOrder: number
  active: boolean
}

export interface Table extends Zone {
  zoneId: string
  /** Seats, or 0 if unknown. */
  capacity: number
}
