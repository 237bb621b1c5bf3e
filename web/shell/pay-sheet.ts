import { isAllocated } from '../../shared/payments/attempts.ts'
import type { AnyAttempt, AttemptStart, PaymentIntent } from '../../shared/payments/rows.ts'
import type { PayAnswer } from '../device/attempt-requests.ts'
import { createLocalAttempt, newAttemptId } from '../device/store/attempt-store.ts'
import { t } from '../i18n.ts'
import { type OpenScreen, openPayScreen, type PayMark, type PayScreen } from './pay-screen.ts'

/** Follows a payment until its provider has decided. Answers for earlier attempts are ignored. */

/** After this time without an answer, the cashier decides. */
const SERVER_SILENCE_MS = 30_000

export interface FollowedPayment {
  body: AttemptStart
  /** Null before the first request. */
  attempt: AnyAttempt | null
  intent: PaymentIntent
  /** The customer has seen its code, and may still pay. */
  shown: boolean
  /** The money has arrived, and the sale is being saved. */
  paid: boolean
}

export type RequestedPayment = Omit<AttemptStart, 'id'> & { id?: string }

export interface PaymentCallbacks {
  /** Completes the sale. The screen stays open until then. */
  onSucceeded(payment: FollowedPayment): Promise<unknown>
  onError(error: unknown): void
}

/** A provider's way to confirm payments, such as a terminal or a code. */
export interface PayWay {
  mark: PayMark
  interval: number
  online(): boolean
  /** Throws only if the server refuses. */
  start(body: AttemptStart, saved: unknown): Promise<PayAnswer>
  consult(id: string): Promise<PayAnswer | null>
  cancel(id: string): Promise<PayAnswer>
  forget(id: string): void
  view(payment: FollowedPayment): PayScreen
  polls(payment: FollowedPayment): boolean
  /** True while the customer may still be paying, which blocks other methods. */
  holds(payment: FollowedPayment): boolean
  /** True if the customer never saw the payment, so that it can be cancelled. */
  drops(payment: FollowedPayment): boolean
  /** Called when the money arrives. */
  celebrate?(payment: FollowedPayment): void
  changed?(): void
  /** Handles the buttons that only this provider has. */
  acts?(action: string, payment: FollowedPayment, close: () => void): unknown
}

interface OpenPayment extends FollowedPayment {
  /** The last request got no answer. */
  silent: boolean
  /** The time of the last answer. */
  heardAt: number
  screen: OpenScreen
  callbacks: PaymentCallbacks
  /** Stored with the attempt, to resume it after a crash. */
  saved: unknown
  /** Resumed from an earlier request, and possibly paid since. */
  isResumed: boolean
}

const pendingError = () => Object.assign(new Error(t('payStatus.stillOpen')), { code: 'PAYMENT_ATTEMPT_PENDING' })

/** After a crash or during an outage, the state of the payment is unknown. */
const mayCashierDecide = ({ silent, isResumed, heardAt }: OpenPayment) =>
  silent && (isResumed || Date.now() - heardAt >= SERVER_SILENCE_MS)

export function createPaySheet(page: Document, way: PayWay) {
  let open: OpenPayment | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  const isCurrent = (payment: OpenPayment, id: string) => open === payment && payment.body.id === id && !payment.paid

  function paint(payment: OpenPayment): void {
    const view = way.view(payment)
    if (view.code) payment.shown = true
    // A payment that was settled elsewhere, or refunded, doesn't pay for this sale.
    const cashierDecides = way.holds(payment) && mayCashierDecide(payment)
    const help =
      (cashierDecides && t('payStatus.alone')) ||
      (payment.silent && payment.attempt?.state !== 'outcome_unknown' && t('payStatus.silent')) ||
      (payment.attempt && isAllocated(payment.attempt) && t('payStatus.used'))
    const steps = cashierDecides ? [...view.steps, { label: t('payStatus.goOn'), does: 'close' }] : view.steps
    payment.screen.paint({ ...view, steps, ...(help && { help }) })
    way.changed?.()
  }

  function close(): void {
    const { screen } = open ?? {}
    clearTimeout(timer)
    open = null
    screen?.close()
    if (screen) way.changed?.()
  }

  async function applyAnswer(payment: OpenPayment, id: string, answer: PayAnswer | null): Promise<void> {
    if (!answer || !isCurrent(payment, id)) return
    const { attempt, intent, silent = false } = answer
    Object.assign(payment, { attempt, intent: { ...payment.intent, ...intent }, silent })
    if (!silent) payment.heardAt = Date.now()
    payment.paid = attempt.state === 'succeeded' && !isAllocated(attempt)
    paint(payment)
    if (!payment.paid) return
    clearTimeout(timer)
    way.celebrate?.(payment)
    try {
      await payment.callbacks.onSucceeded(payment)
    } finally {
      if (open === payment) close()
    }
  }

  function schedulePoll(payment: OpenPayment): void {
    clearTimeout(timer)
    if (open !== payment || payment.paid || !(payment.silent || way.polls(payment))) return
    const { id } = payment.body
    timer = setTimeout(async () => {
      try {
        await applyAnswer(payment, id, await way.consult(id))
      } catch (error) {
        if (isCurrent(payment, id)) payment.callbacks.onError(error)
      }
      if (isCurrent(payment, id)) schedulePoll(payment)
    }, way.interval)
  }

  async function startAttempt(payment: OpenPayment): Promise<void> {
    const { id } = payment.body
    payment.attempt = createLocalAttempt(payment.body)
    paint(payment)
    try {
      await applyAnswer(
        payment,
        id,
        await (payment.isResumed ? way.consult(id) : way.start(payment.body, payment.saved)),
      )
    } catch (error) {
      if (!isCurrent(payment, id)) return
      close()
      payment.callbacks.onError(error)
    }
    schedulePoll(payment)
  }

  /** Throws while the customer may still be paying, unless the cashier decides. */
  function leavePayment(payment: OpenPayment): void {
    if (payment.paid) return
    if (way.holds(payment) && !mayCashierDecide(payment)) throw pendingError()
    if (way.drops(payment)) {
      const { id } = payment.body
      way.forget(id)
      // The answer no longer matters.
      void way.cancel(id).catch(() => undefined)
    }
    close()
  }

  async function act(action: string): Promise<void> {
    const payment = open
    if (!payment || payment.paid) return
    const { id } = payment.body
    try {
      if (action === 'close') leavePayment(payment)
      else if (action === 'consult') await applyAnswer(payment, id, await way.consult(id))
      else if (action === 'cancel') await applyAnswer(payment, id, await way.cancel(id))
      else if (action === 'retry') {
        // The provider confirmed that no money was taken.
        way.forget(id)
        Object.assign(payment, {
          body: { ...payment.body, id: newAttemptId() },
          intent: {},
          shown: false,
          isResumed: false,
        })
        await startAttempt(payment)
      } else await way.acts?.(action, payment, () => leavePayment(payment))
    } catch (error) {
      payment.callbacks.onError(error)
    }
    schedulePoll(payment)
  }

  /** Requests the money and then completes the sale. With an id, resumes an earlier request. */
  async function pay(request: RequestedPayment, callbacks: PaymentCallbacks, saved?: unknown): Promise<void> {
    close()
    const body: AttemptStart = { id: newAttemptId(), ...request }
    const isResumed = request.id !== undefined
    // Keep the attempt: the customer may have seen its code.
    const resumed = { isResumed, shown: isResumed, attempt: isResumed ? createLocalAttempt(body) : null }
    const heardAt = Date.now()
    const payment = {
      body,
      intent: {},
      paid: false,
      heardAt,
      callbacks,
      saved,
      ...resumed,
    } as unknown as OpenPayment
    payment.screen = openPayScreen(page, way.view(payment), {
      mark: way.mark,
      act,
      onClosed: () => {
        if (open === payment) close()
      },
    })
    open = payment
    way.changed?.()
    if (way.online() || isResumed) await startAttempt(payment)
  }

  return {
    pay,
    close,
    current: (): FollowedPayment | null => open,
    setCountdown: (text: string) => open?.screen.setCountdown(text),
  }
}

export type PaySheet = ReturnType<typeof createPaySheet>
