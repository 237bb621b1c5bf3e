import { isPlainObject } from '../../../shared/core/validate.ts'
import type { AttemptStart, KnownAttempt } from '../../../shared/payments/rows.ts'

/** Payments whose sale isn't booked yet. One that a provider is asked for is kept from before the request leaves: an answer may never come. */

export const STORAGE_KEY = 'tobrena-payment-attempts'

export interface StoredAttempt {
  body: AttemptStart
  attempt: KnownAttempt
  /** The payment sheet that it belongs to, to go on with after a till that died. */
  sheet?: unknown
  /** The shop refused its sale. */
  refused?: true
}

const RADIX = 36
const RANDOM_LENGTH = 8

/** The reference that reaches the provider. */
export function newAttemptId(now = Date.now(), random = Math.random()): string {
  const drawn = Math.floor(random * RADIX ** RANDOM_LENGTH).toString(RADIX)
  return `pay-${now.toString(RADIX)}-${drawn.padStart(RANDOM_LENGTH, '0')}`
}

export const placeholder = ({ id, amount, methodId }: AttemptStart): KnownAttempt => ({
  id,
  state: 'created',
  amount,
  methodId,
  local: true,
})

/** What a storage that is full didn't take, by that storage: as long as its page is open, no money is forgotten for it. */
const unwritten = new WeakMap<object, Record<string, StoredAttempt>>()

export function createAttemptStore(storage: Pick<Storage, 'getItem' | 'setItem'> | undefined) {
  function all(): Record<string, StoredAttempt> {
    const kept = storage && unwritten.get(storage)
    if (kept) return kept
    try {
      const stored: unknown = JSON.parse(storage?.getItem(STORAGE_KEY) ?? '{}')
      return isPlainObject(stored) ? (stored as unknown as Record<string, StoredAttempt>) : {}
    } catch {
      return {}
    }
  }

  function write(entries: Record<string, StoredAttempt>): void {
    if (!storage) return
    try {
      storage.setItem(STORAGE_KEY, JSON.stringify(entries))
      unwritten.delete(storage)
    } catch {
      unwritten.set(storage, entries)
    }
  }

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
