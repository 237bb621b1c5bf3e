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

/** A job in the app's print queue. */
export interface HardwareJob {
  requestId: string
  state: JobState
  error?: { code?: string; message?: string } | null
  attempts?: number
  profileId?: string
  operation?: string
  /** The original job of a requested copy. */
  copyOf?: string
  copyIndex?: number
  /** The operator's decision. */
  decision?: string
  deviceResult?: { systemDialog?: boolean }
  source?: Partial<HardwareIntent['source']>
  destination?: string | null
  createdAt?: number
}

/** Nothing was sent, so that a retry can't print twice. */
export const UNSENT_STATES: readonly string[] = ['waiting_permission', 'failed_before_send']
const DOUBTFUL_STATES = [...UNSENT_STATES, 'outcome_unknown']
/** Somebody has to check the paper or the printer. */
export const ATTENTION_STATES: readonly string[] = ['not_registered', ...DOUBTFUL_STATES]
/** Jobs that may still change. */
export const PENDING_STATES: readonly string[] = ['queued', 'sending', ...DOUBTFUL_STATES]
export const SENT_STATES: readonly string[] = ['sent_unconfirmed', 'cancelled']

export const isJob = (value: unknown): value is HardwareJob =>
  isPlainObject(value) && typeof value.requestId === 'string' && typeof value.state === 'string'

/** The id of what the job prints. Reprinted slips have a number behind theirs. */
export const documentId = (job?: HardwareJob): string | undefined => job?.source?.id?.replace(/:copy-\d+$/, '')

/** True if the operator has settled the job. A retried one isn't over, since it may fail again. */
export const isJobOver = (job?: { decision?: string | undefined }): boolean =>
  Boolean(job?.decision) && job?.decision !== 'retry'
