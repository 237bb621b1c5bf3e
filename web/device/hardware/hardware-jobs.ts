import { isPlainObject } from '../../../shared/core/validate.ts'
import type { HardwareIntent } from '../envelope.ts'

export type JobState =
  | 'queued'
  | 'sending'
  | 'waiting_permission'
  | 'failed_before_send'
  | 'outcome_unknown'
  | 'sent_unconfirmed'
  | 'confirmed_by_device'
  | 'cancelled'

/** What the app's own queue says of a job. */
export interface HardwareJob {
  requestId: string
  state: JobState
  error?: { code?: string; message?: string } | null
  attempts?: number
  profileId?: string
  operation?: string
  /** Set on a copy that the operator asked for. */
  copyOf?: string
  copyIndex?: number
  /** What the operator decided. */
  decision?: string
  deviceResult?: { systemDialog?: boolean }
  source?: Partial<HardwareIntent['source']>
  destination?: string | null
  createdAt?: number
}

const DOUBTFUL = ['waiting_permission', 'failed_before_send', 'outcome_unknown']
/** Somebody has to look at the paper or at the printer. */
export const ATTENTION_STATES: readonly string[] = ['not_registered', ...DOUBTFUL]
/** The bridge may still change them. */
export const PENDING_STATES: readonly string[] = ['queued', 'sending', ...DOUBTFUL]
export const SENT_STATES: readonly string[] = ['sent_unconfirmed', 'cancelled']

export const isJob = (value: unknown): value is HardwareJob =>
  isPlainObject(value) && typeof value.requestId === 'string' && typeof value.state === 'string'

/** Tried again is not over: without paper it fails a second time, and somebody has to see that too. */
export const isJobOver = (job?: { decision?: string | undefined }): boolean =>
  Boolean(job?.decision) && job?.decision !== 'retry'
