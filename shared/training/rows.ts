/** Stored rows of training: the options of each store, its sessions, and the marker of a sandbox. */

export interface TrainingOptions {
  enabled: boolean
  /** Orders made in training are printed in the kitchen. */
  printKitchen: boolean
}

export interface TrainingStore extends TrainingOptions {
  by: string
  at: string
}

export interface TrainingCounts {
  tickets: number
  sales: number
  refunds: number
  total: number
}

export interface TrainingSession {
  id: string
  storeId: string
  deviceId: string
  startedBy: string
  startedAt: string
  stoppedAt?: string
  stoppedBy?: string
  counts?: TrainingCounts
  /** Closed by a later start on the same till. */
  interrupted?: true
}

export interface TrainingMarker {
  sessionId: string
  storeId: string
  startedAt: string
  startedBy: string
  /** The store's options when training started. */
  options: TrainingOptions
}
