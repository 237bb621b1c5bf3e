/** A refused command in the owner's list, from the server's log or from this till. */
export interface RefusalRow {
  commandId: string
  type: string
  code: string
  message: string
  status: number | null
  deviceId: string
  deviceName?: string
  number: string
  amount: number | null
  cash: number | null
  at: string
  rejectedAt: string
  accepted: boolean
  /** The member who sent it. */
  actor?: string
  /** How the till settled the money. */
  settled?: 'returned' | 'repaid'
  settledAt?: string
}

/** The id of the part that stays refused, if the other part of a command is sent again for the `count`th time. */
export const remainderId = (commandId: string, count = 1): string => `${commandId}-rest${count > 1 ? count : ''}`
