/** One refusal as the owner's list shows it, from the server's log or from this till's own quarantine. */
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
  /** Who sent it. */
  actor?: string
  /** Its till has said what became of the money. */
  settled?: 'returned' | 'repaid'
  settledAt?: string
}

/** The id of what stays refused of a command whose other part is sent again under its own. */
export const restId = (commandId: string): string => `${commandId}-rest`
