/** A room or terrace, and the tables in it. */

export interface Zone {
  id: string
  storeId: string
  name: string
  sortOrder: number
  active: boolean
}

export interface Table extends Zone {
  zoneId: string
  /** Seats; 0 where none were counted. */
  capacity: number
}
