import { isAllocated, nextActions } from '../../shared/payments/attempts.ts'
import type { AttemptStart, PaymentException } from '../../shared/payments/rows.ts'
import { createAttemptRequests, type PayAnswer, type RequestDeps } from '../device/attempt-requests.ts'
import type { MoneyResolution } from '../device/envelope.ts'
import { APPROVAL_CODES, RESIGN_CODES } from '../device/refused/sign-again.ts'
import type { StoredAttempt } from '../device/store/attempt-store.ts'
import type { ServerError } from '../device/transport.ts'
import { t } from '../i18n.ts'

/** The payments that this till asked a provider for, and money that waits for somebody to say where it belongs. */

interface PaymentStatusDeps extends RequestDeps {
  /** Where the shop tells this till of money without a sale. */
  leftPath(): string
  /** Somebody may have to look at a payment, or no longer. */
  onChange(): void
  /** Money was left while this till was at work. */
  onNews(left: readonly PaymentException[]): void
  /** Others know more of money that the shop had refused here. */
  onRefusals(news: RefusalNews): void
}

/** What the shop knows of refused money of this till. */
interface RefusalNews {
  settled?: ReadonlyArray<{ id: string; how: MoneyResolution['how'] }>
}

/** Whether only the till that had a refusal can mend it: by a PIN, or out of its drawer. */
const isOfItsTill = ({ atCounter, attempt, detail }: PaymentException): boolean =>
  atCounter === true && (!attempt || [...RESIGN_CODES, ...APPROVAL_CODES].includes(detail?.code ?? ''))

type Returned = Pick<AttemptStart, 'id' | 'methodId' | 'amount' | 'storeId'>

const PATH = '/api/payments/attempts'
/** The provider took nothing. */
const ENDED: readonly string[] = ['failed', 'cancelled', 'expired']

export function createPaymentStatus(deps: PaymentStatusDeps) {
  const { request, leftPath, store, auth, onChange, onNews, onRefusals } = deps
  const requests = createAttemptRequests(deps, { path: PATH, cancelBy: 'POST' })
  let told: readonly PaymentException[] = []
  let exceptions: readonly PaymentException[] = []
  /** Ids that this till has heard of. Nothing in the first answer is news: it had waited before. */
  let known: ReadonlySet<string> | undefined

  const unclear = () => store.all().flatMap(({ attempt }) => (attempt.state === 'outcome_unknown' ? attempt : []))
  const attentionCount = () => exceptions.length + unclear().length

  async function refreshExceptions(): Promise<readonly PaymentException[]> {
    const before = attentionCount()
    try {
      const answer = await request('GET', leftPath())
      const { exceptions: rows = [], ...news } = answer as { exceptions?: PaymentException[] } & RefusalNews
      told = rows
      exceptions = told.filter((row) => !isOfItsTill(row))
      onRefusals(news)
      const added = exceptions.filter(({ id }) => known && !known.has(id))
      known = new Set([...(known ?? []), ...exceptions.map(({ id }) => id)])
      if (added.length) onNews(added)
    } catch {
      // What was known before still has to be looked at.
    }
    if (attentionCount() !== before) onChange()
    return exceptions
  }

  /** Asks what became of each payment, and forgets those that pay for something, or took nothing. */
  async function recover(isSold: (entry: StoredAttempt) => boolean): Promise<void> {
    for (const entry of store.all()) {
      const { attempt } = entry
      // A cashier's word is known here alone.
      if ('seen' in attempt) continue
      try {
        const sold = isSold(entry)
        const now = (await requests.consult(attempt.id, true))?.attempt
        // The guest has paid another way, and the next one holds their card to the same terminal.
        if (now && sold && nextActions(now).cancel) await requests.cancel(now.id)
        if (now && (isAllocated(now) || ENDED.includes(now.state))) store.forget(now.id)
      } catch {
        // The next call asks for this payment again.
      }
    }
    await refreshExceptions()
  }

  async function resolve(id: string, resolution: string, note: string): Promise<void> {
    const path = `/api/payments/exceptions/${encodeURIComponent(id)}/resolve`
    await request('POST', path, { resolution, note: note.trim(), ...auth() })
    await refreshExceptions()
  }

  /** The id of the refund that is under way, also from another till; a new one after each that the provider refused. */
  async function backId(refundOf: string): Promise<string> {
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

  /** Has the provider return a payment. Asking twice makes one refund. */
  async function sendBack({ id: refundOf, methodId, amount, storeId }: Returned): Promise<void> {
    const id = await backId(refundOf)
    const about = { refundOf, methodId, amount, ...(storeId && { storeId }) }
    const { attempt } = await requests.start({ id, kind: 'refund', ...about })
    if (attempt.state !== 'succeeded') throw new Error(t('payBack.unsure'))
    for (const each of [refundOf, id]) store.forget(each)
    await refreshExceptions()
  }

  return {
    ...requests,
    sendBack,
    recover,
    resolve,
    refreshExceptions,
    unclear,
    forget: store.forget,
    exceptions: () => exceptions,
    /** All money without a sale, as the count of its shift has to know it. */
    left: () => told,
    attentionCount,
  }
}

export type PaymentStatus = ReturnType<typeof createPaymentStatus>
