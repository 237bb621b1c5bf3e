import type { AnyAttempt, AttemptStart, PaymentAttempt, PaymentIntent } from '../../shared/payments/rows.ts'
import { type AttemptStore, createLocalAttempt } from './store/attempt-store.ts'
import type { ServerError, ServerRequest } from './transport.ts'

/**
 * Requests payments from the shop server. A request without an answer is repeated with the same id, so that nobody pays
 * twice.
 */

export interface PayAnswer {
  attempt: AnyAttempt
  intent?: PaymentIntent
  /** The server didn't answer, so this is the last known state. */
  silent?: true
}

export interface RequestDeps {
  request: ServerRequest
  store: AttemptStore
  /** Identifies the sender. */
  auth(): object
  /** Converts a request to one that the shop's server knows. */
  toServer(body: AttemptStart): AttemptStart
}

/** The server refused the request, so it didn't reach the provider. */
function isRefusal(error: unknown): boolean {
  const { status } = error as ServerError
  return status !== undefined && status < 500
}

export function createAttemptRequests(
  { request, store, auth, toServer }: RequestDeps,
  { path, cancelBy }: { path: string; cancelBy: 'POST' | 'DELETE' },
) {
  const pathOf = (id: string) => `${path}/${encodeURIComponent(id)}`

  /** Ignores late answers about payments that were forgotten meanwhile. */
  function updateStored(attempt: AnyAttempt): void {
    if (store.get(attempt.id)) store.put(attempt.id, { attempt })
  }

  async function ask(method: string, address: string, body?: object): Promise<PayAnswer & { attempt: PaymentAttempt }> {
    const answer = (await request(method, address, body && { ...body, ...auth() })) as { attempt: PaymentAttempt }
    updateStored(answer.attempt)
    return answer
  }

  /** Stores that the outcome is unknown: the request may or may not have arrived. */
  function storeUnknownOutcome(body: AttemptStart, error: unknown): PayAnswer {
    const { code = 'NETWORK' } = error as ServerError
    const attempt: AnyAttempt = {
      ...(store.get(body.id)?.attempt ?? createLocalAttempt(body)),
      state: 'outcome_unknown',
      code,
    }
    updateStored(attempt)
    return { attempt, silent: true }
  }

  /** Requests a payment. Throws only if the server refused it, and then forgets it. */
  async function post(body: AttemptStart): Promise<PayAnswer> {
    try {
      return await ask('POST', path, toServer(body))
    } catch (error) {
      if (!isRefusal(error)) return storeUnknownOutcome(body, error)
      store.forget(body.id)
      throw error
    }
  }

  return {
    /** Stores the payment and its sheet before sending the request. */
    start(body: AttemptStart, sheet?: unknown): Promise<PayAnswer> {
      store.put(body.id, { body, attempt: createLocalAttempt(body), ...(sheet !== undefined && { sheet }) })
      return post(body)
    },
    /**
     * Asks the server about a payment. If it doesn't answer, returns the last known state, or null if there is none. A
     * start that never arrived is sent again. With `forgetsMissing` it is forgotten instead, which also returns null.
     */
    async consult(id: string, forgetsMissing = false): Promise<PayAnswer | null> {
      const stored = store.get(id)
      try {
        return await ask('GET', pathOf(id))
      } catch (error) {
        if ((error as ServerError).status === 404 && forgetsMissing) {
          store.forget(id)
          return null
        }
        // The start never arrived, so the same payment is requested again.
        if ((error as ServerError).status === 404 && stored?.body) return post(stored.body)
        if (isRefusal(error) && (error as ServerError).status !== 404) throw error
        return stored ? { attempt: stored.attempt, silent: true } : null
      }
    },
    cancel: (id: string) => ask(cancelBy, cancelBy === 'POST' ? `${pathOf(id)}/cancel` : pathOf(id), {}),
  }
}
