import { isAllocated, nextActions } from '../../shared/payments/attempts.ts'
import type { AttemptStart, PaymentException } from '../../shared/payments/rows.ts'
import { createAttemptRequests, type PayAnswer, type RequestDeps } from '../device/attempt-requests.ts'
import type { MoneyResolution } from '../device/envelope.ts'
import { APPROVAL_CODES, RESIGN_CODES } from '../device/refused/sign-again.ts'
import type { StoredAttempt } from '../device/store/attempt-store.ts'
import type { ServerError } from '../device/transport.ts'
import { t } from '../i18n.ts'

/** Tracks payments that this till asked a provider for, and payments without a sale that somebody has to settle. */

interface PaymentStatusDeps extends RequestDeps {
  /** Address of the list of payments without a sale. */
  exceptionsPath(): string
  /** The number of payments to look at has changed. */
  onChange(): void
  /** Payments without a sale were added since the last check. */
  onNews(left: readonly PaymentException[]): void
  /** The shop settled refusals of this till. */
  onRefusals(news: RefusalNews): void
}

/** Refusals of this till that the shop has settled. */
interface RefusalNews {
  settled?: ReadonlyArray<{ id: string; how: MoneyResolution['how'] }>
}

/** Only the till with the refusal can settle these: by a PIN, or from its drawer. */
const isForOwnTill = ({ atCounter, attempt, detail }: PaymentException): boolean =>
  atCounter === true && (!attempt || [...RESIGN_CODES, ...APPROVAL_CODES].includes(detail?.code ?? ''))

type RefundedPayment = Pick<AttemptStart, 'id' | 'methodId' | 'amount' | 'storeId'>

const PATH = '/api/payments/attempts'
/** States in which no money was taken. */
const ENDED: readonly string[] = ['failed', 'cancelled', 'expired']

export function createPaymentStatus(deps: PaymentStatusDeps) {
  const { request, exceptionsPath, store, auth, onChange, onNews, onRefusals } = deps
  const requests = createAttemptRequests(deps, { path: PATH, cancelBy: 'POST' })
  let allExceptions: readonly PaymentException[] = []
  let exceptions: readonly PaymentException[] = []
  /** Undefined until the first answer, whose payments don't count as new. */
  let knownIds: ReadonlySet<string> | undefined

  const unclearAttempts = () =>
    store.all().flatMap(({ attempt }) => (attempt.state === 'outcome_unknown' ? attempt : []))
  const attentionCount = () => exceptions.length + unclearAttempts().length

  async function refreshExceptions(): Promise<readonly PaymentException[]> {
    const before = attentionCount()
    try {
      const answer = await request('GET', exceptionsPath())
      const { exceptions: rows = [], ...refusalNews } = answer as { exceptions?: PaymentException[] } & RefusalNews
      allExceptions = rows
      exceptions = allExceptions.filter((row) => !isForOwnTill(row))
      onRefusals(refusalNews)
      const added = exceptions.filter(({ id }) => knownIds && !knownIds.has(id))
      knownIds = new Set([...(knownIds ?? []), ...exceptions.map(({ id }) => id)])
      if (added.length) onNews(added)
    } catch {
      // The earlier list stays valid.
    }
    if (attentionCount() !== before) onChange()
    return exceptions
  }

  /**
   * Asks the shop about each stored payment. Cancels pending ones whose sale was paid another way, and forgets those
   * that are booked or failed.
   */
  async function recover(isSold: (entry: StoredAttempt) => boolean): Promise<void> {
    for (const entry of store.all()) {
      const { attempt } = entry
      // The server doesn't know payments that a cashier confirmed.
      if ('seen' in attempt) continue
      try {
        const hasSale = isSold(entry)
        const latest = (await requests.consult(attempt.id, true))?.attempt
        // The guest has paid another way, and the terminal must not charge the next one for this.
        if (latest && hasSale && nextActions(latest).cancel) await requests.cancel(latest.id)
        if (latest && (isAllocated(latest) || ENDED.includes(latest.state))) store.forget(latest.id)
      } catch {
        // Tried again on the next call.
      }
    }
    await refreshExceptions()
  }

  async function resolveException(id: string, resolution: string, note: string): Promise<void> {
    const path = `/api/payments/exceptions/${encodeURIComponent(id)}/resolve`
    await request('POST', path, { resolution, note: note.trim(), ...auth() })
    await refreshExceptions()
  }

  /** Reuses the id of a pending refund, even if another till started it. After a failed one, returns the next id. */
  async function refundId(refundOf: string): Promise<string> {
    for (let turn = 1; ; turn++) {
      const id = turn > 1 ? `${refundOf}-back${turn}` : `${refundOf}-back`
      try {
        const { attempt } = (await request('GET', `${PATH}/${encodeURIComponent(id)}`)) as PayAnswer
        if (!ENDED.includes(attempt.state)) return id
      } catch (error) {
        if ((error as ServerError).status === 404) return id
        throw error
      }
    }
  }

  /** Asks the provider to refund a payment. Repeating it makes no second refund. */
  async function sendBack({ id: refundOf, methodId, amount, storeId }: RefundedPayment): Promise<void> {
    const id = await refundId(refundOf)
    const asked = { refundOf, methodId, amount, ...(storeId && { storeId }) }
    const { attempt } = await requests.start({ id, kind: 'refund', ...asked })
    if (attempt.state !== 'succeeded') throw new Error(t('payBack.unsure'))
    for (const each of [refundOf, id]) store.forget(each)
    await refreshExceptions()
  }

  return {
    ...requests,
    sendBack,
    recover,
    resolveException,
    refreshExceptions,
    unclearAttempts,
    forget: store.forget,
    exceptions: () => exceptions,
    /** Includes payments that only their own till can settle: the shift's count needs them all. */
    allExceptions: () => allExceptions,
    attentionCount,
  }
}

export type PaymentStatus = ReturnType<typeof createPaymentStatus>
