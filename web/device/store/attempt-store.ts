import type { AttemptStart, KnownAttempt } from '../../../shared/payments/rows.ts'
import { type NoteStore, notesOf } from '../notes.ts'

/** Payments whose sale isn't booked yet. One that a provider is asked for is kept from before the request leaves: an answer may never come. */

export const STORAGE_KEY = 'tobrena-payment-attempts'

export interface StoredAttempt {
  body: AttemptStart
  attempt: KnownAttempt
  /** The payment sheet that it belongs to, to go on with after a till that died. */
  sheet?: unknown
  /** The window in which somebody saw the money. */
  window?: string
}

const RADIX = 36
const RANDOM_LENGTH = 8

/** The reference that reaches the provider. */
export function newAttemptId(): string {
  const drawn = Math.floor(Math.random() * RADIX ** RANDOM_LENGTH).toString(RADIX)
  return `pay-${Date.now().toString(RADIX)}-${drawn.padStart(RANDOM_LENGTH, '0')}`
}

export const placeholder = ({ id, amount, methodId }: AttemptStart): KnownAttempt => ({
  id,
  state: 'created',
  amount,
  methodId,
  local: true,
})

export function createAttemptStore(storage: NoteStore | undefined) {
  const notes = notesOf(storage)
  const all = () => notes.record<StoredAttempt>(STORAGE_KEY)
  const write = (entries: Record<string, StoredAttempt>) => notes.write(STORAGE_KEY, JSON.stringify(entries))

  return {
    get: (id: string): StoredAttempt | undefined => all()[id],
    all: (): StoredAttempt[] => Object.values(all()),
    put(id: string, change: Partial<StoredAttempt>): void {
      const entries = all()
      write({ ...entries, [id]: { ...(entries[id] as StoredAttempt), ...change } })
    },
    forget(id: string): void {
      const { [id]: _gone, ...entries } = all()
      write(entries)
    },
  }
}

export type AttemptStore = ReturnType<typeof createAttemptStore>
