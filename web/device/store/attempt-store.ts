import type { AnyAttempt, AttemptStart } from '../../../shared/payments/rows.ts'
import { createNotes, type NoteStore } from '../notes.ts'

/** Payments whose sale isn't booked yet. They are stored before the request to a provider, whose answer may be lost. */

export const STORAGE_KEY = 'tobrena-payment-attempts'

export interface StoredAttempt {
  body: AttemptStart
  attempt: AnyAttempt
  /** The payment sheet, to continue with after a crash. */
  sheet?: unknown
  /** The window in which a cashier confirmed the payment. */
  window?: string
}

const RADIX = 36
const RANDOM_LENGTH = 8

/** The provider gets this as its reference. */
export function newAttemptId(): string {
  const random = Math.floor(Math.random() * RADIX ** RANDOM_LENGTH).toString(RADIX)
  return `pay-${Date.now().toString(RADIX)}-${random.padStart(RANDOM_LENGTH, '0')}`
}

/** Stands for the payment until the server has answered. */
export const createLocalAttempt = ({ id, amount, methodId }: AttemptStart): AnyAttempt => ({
  id,
  state: 'created',
  amount,
  methodId,
  local: true,
})

export function createAttemptStore(storage: NoteStore | undefined) {
  const notes = createNotes(storage)
  const all = () => notes.readRecord<StoredAttempt>(STORAGE_KEY)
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
