import type { KnownAttempt, PaymentException, TableMoney } from '../../shared/payments/rows.ts'
import { createAttemptRequests, type RequestDeps } from '../device/attempt-requests.ts'

/** The payments that this till asked a provider for, and money that waits for somebody to say where it belongs. */

export interface PaymentStatusDeps extends RequestDeps {
  /** Somebody may have to look at a payment, or no longer. */
  onChange(): void
}

/** The provider took nothing. */
const ENDED: readonly string[] = ['failed', 'cancelled', 'expired']

export const isAllocated = (attempt: KnownAttempt): boolean => 'allocatedTo' in attempt && Boolean(attempt.allocatedTo)

export function createPaymentStatus(deps: PaymentStatusDeps) {
  const { request, store, auth, onChange } = deps
  const requests = createAttemptRequests(deps, { path: '/api/payments/attempts', cancelBy: 'POST' })
  let exceptions: readonly PaymentException[] = []
  let tables: readonly TableMoney[] = []

  const unclear = () => store.all().flatMap(({ attempt }) => (attempt.state === 'outcome_unknown' ? attempt : []))
  const attentionCount = () => exceptions.length + unclear().length

  async function refreshExceptions(): Promise<readonly PaymentException[]> {
    const before = attentionCount()
    try {
      const answer = (await request('GET', '/api/payments/exceptions')) as {
        exceptions?: PaymentException[]
        tables?: TableMoney[]
      }
      exceptions = answer.exceptions ?? []
      tables = answer.tables ?? []
    } catch {
      // What was known last is still to be looked at.
    }
    if (attentionCount() !== before) onChange()
    return exceptions
  }

  /** Money with a sale, and payments without any, are nobody's question any more. */
  async function recover(): Promise<void> {
    for (const { attempt } of store.all()) {
      // A cashier's word is known here alone.
      if ('seen' in attempt) continue
      try {
        const now = (await requests.consult(attempt.id))?.attempt
        if (now && (isAllocated(now) || ENDED.includes(now.state))) store.forget(now.id)
      } catch {
        // It is asked for again the next time.
      }
    }
    await refreshExceptions()
  }

  async function resolve(id: string, resolution: string, note: string): Promise<void> {
    const path = `/api/payments/exceptions/${encodeURIComponent(id)}/resolve`
    await request('POST', path, { resolution, note: note.trim(), ...auth() })
    await refreshExceptions()
  }

  return {
    ...requests,
    recover,
    resolve,
    refreshExceptions,
    unclear,
    pending: () => store.all().map(({ attempt }) => attempt),
    forget: store.forget,
    exceptions: () => exceptions,
    /** What other tills are taking, or have taken, for a table. */
    elsewhere: (ticketId: string) =>
      tables.filter(
        (row) => row.tables.includes(ticketId) && !store.all().some(({ attempt }) => attempt.id === row.attemptId),
      ),
    attentionCount,
  }
}

export type PaymentStatus = ReturnType<typeof createPaymentStatus>
