/** What is kept of training: the choice of each store, its sessions, and the mark of a state that is only practised on. */

export interface TrainingOptions {
  enabled: boolean
  /** Practice orders come out at the kitchen's printers. */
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
  /** A later start of the same till closed it. */
  interrupted?: true
}

export interface TrainingMarker {
  sessionId: string
  storeId: string
  startedAt: string
  startedBy: string
  /** As they were at the start. */
  options: TrainingOptions
}
