import type { AttemptStart, PaymentAttempt, PaymentException } from '../shared/payments/rows.ts'
import type { PaidOrder } from '../shared/tickets/paid-order.ts'
import type { JournalRow } from './records.ts'

/**
 * Lists beside the shop's state that grow with every payment. Their old rows leave memory, as those of the state do: find
 * them with `shared/core/row-index.ts`, by what `file/looked-for.ts` lists.
 */
export interface LongLists {
  readonly paymentAttempts: readonly StoredAttempt[]
  readonly paymentExceptions: readonly StoredException[]
}

export const emptyLongLists = (): LongLists => ({ paymentAttempts: [], paymentExceptions: [] })

export type StoredAttempt = PaymentAttempt &
  Omit<AttemptStart, 'kind'> &
  PaidOrder & {
    startedAt: number
    endedAt?: number
    /** When a till last asked about this attempt, saved at most every half a minute. */
    heardAt?: number
  }

interface Resolution {
  resolution: string
  note: string
  by: string
  at: string
}

export type StoredException = PaymentException & { at: string; resolved?: Resolution }

/** Marks money that still has to be settled. An index finds it among that of years. */
export const isUnsettled = ({ resolved }: StoredException): true | null => (resolved ? null : true)

const NAMES_IN_JOURNAL: Readonly<Record<string, keyof LongLists>> = {
  'payment-attempts': 'paymentAttempts',
  'payment-exceptions': 'paymentExceptions',
}

/** The long list that a row of the journal changes. */
export const longListOf = (row: JournalRow): keyof LongLists | undefined =>
  row.kind === 'row' ? NAMES_IN_JOURNAL[row.list] : undefined
