import type { AttemptStart, KnownAttempt, PaymentAttempt, PaymentIntent } from '../../shared/payments/rows.ts'
import { type AttemptStore, placeholder } from './store/attempt-store.ts'
import type { ServerError, ServerRequest } from './transport.ts'

/** Asks the shop server for a payment. A lost answer is asked for again under the same id, so that nobody pays twice. */

export interface PayAnswer {
  attempt: KnownAttempt
  intent?: PaymentIntent
  /** Nobody answered: this is what was known before. */
  silent?: true
}

export interface RequestDeps {
  request: ServerRequest
  store: AttemptStore
  /** Proves who asks. */
  auth(): object
}

/** The server said no, so that nothing was asked of the provider. */
function isRefusal(error: unknown): boolean {
  const { status } = error as ServerError
  return status !== undefined && status < 500
}

export function createAttemptRequests(
  { request, store, auth }: RequestDeps,
  { path, cancelBy }: { path: string; cancelBy: 'POST' | 'DELETE' },
) {
  const pathOf = (id: string) => `${path}/${encodeURIComponent(id)}`

  /** A late answer brings nothing back that was forgotten meanwhile. */
  function note(attempt: KnownAttempt): void {
    if (store.get(attempt.id)) store.put(attempt.id, { attempt })
  }

  async function ask(method: string, address: string, body?: object): Promise<PayAnswer & { attempt: PaymentAttempt }> {
    const answer = (await request(method, address, body && { ...body, ...auth() })) as { attempt: PaymentAttempt }
    note(answer.attempt)
    return answer
  }

  /** Nobody knows whether it arrived. */
  function unanswered(body: AttemptStart, error: unknown): PayAnswer {
    const { code = 'NETWORK' } = error as ServerError
    const attempt: KnownAttempt = {
      ...(store.get(body.id)?.attempt ?? placeholder(body)),
      state: 'outcome_unknown',
      code,
    }
    note(attempt)
    return { attempt, silent: true }
  }

  async function post(body: AttemptStart): Promise<PayAnswer> {
    try {
      return await ask('POST', path, body)
    } catch (error) {
      if (!isRefusal(error)) return unanswered(body, error)
      store.forget(body.id)
      throw error
    }
  }

  return {
    /** What is kept with it stands there before the request leaves. */
    start(body: AttemptStart, sheet?: unknown): Promise<PayAnswer> {
      store.put(body.id, { body, attempt: placeholder(body), ...(sheet !== undefined && { sheet }) })
      return post(body)
    },
    /** Null where nobody answers and nothing is known. A start that never arrived is sent again, or with `forgets` forgotten. */
    async consult(id: string, forgets = false): Promise<PayAnswer | null> {
      const known = store.get(id)
      try {
        return await ask('GET', pathOf(id))
      } catch (error) {
        if ((error as ServerError).status === 404 && forgets) {
          store.forget(id)
          return null
        }
        // The start never arrived: it is the same payment still.
        if ((error as ServerError).status === 404 && known?.body) return post(known.body)
        if (isRefusal(error) && (error as ServerError).status !== 404) throw error
        return known ? { attempt: known.attempt, silent: true } : null
      }
    },
    cancel: (id: string) => ask(cancelBy, cancelBy === 'POST' ? `${pathOf(id)}/cancel` : pathOf(id), {}),
  }
}
