import { isAllocated } from '../../shared/payments/attempts.ts'
import type { AttemptStart, KnownAttempt, PaymentIntent } from '../../shared/payments/rows.ts'
import type { PayAnswer } from '../device/attempt-requests.ts'
import { newAttemptId, placeholder } from '../device/store/attempt-store.ts'
import { t } from '../i18n.ts'
import { type OpenScreen, openPayScreen, type PayMark, type PayScreen } from './pay-screen.ts'

/** Follows one payment until its provider has decided. An answer counts only for the attempt that asked for it. */

/** So long without a word of the server, nobody waits for it any more. */
const SILENCE_MS = 30_000

export interface Followed {
  body: AttemptStart
  /** None before it was asked for. */
  attempt: KnownAttempt | null
  intent: PaymentIntent
  /** The customer has seen a code of it, and may still pay. */
  shown: boolean
  /** The money came; its sale is being written. */
  paid: boolean
}

export type AskedPayment = Omit<AttemptStart, 'id'> & { id?: string }

export interface PaymentNews {
  /** Goes on with the sale; the screen stays until it is done. */
  onSucceeded(payment: Followed): Promise<unknown>
  onError(error: unknown): void
}

/** One way to have money confirmed: a terminal, a code. */
export interface PayWay {
  mark: PayMark
  interval: number
  online(): boolean
  /** Throws only what the server refused. */
  start(body: AttemptStart, saved: unknown): Promise<PayAnswer>
  consult(id: string): Promise<PayAnswer | null>
  cancel(id: string): Promise<PayAnswer>
  forget(id: string): void
  view(payment: Followed): PayScreen
  polls(payment: Followed): boolean
  /** Somebody may still be paying: nobody turns to another way yet. */
  holds(payment: Followed): boolean
  /** Leaves a payment that nobody has seen. */
  drops(payment: Followed): boolean
  /** The money has just come. */
  celebrate?(payment: Followed): void
  changed?(): void
  /** What else its buttons do. */
  acts?(action: string, payment: Followed, close: () => void): unknown
}

interface Open extends Followed {
  /** The last question got no answer. */
  silent: boolean
  /** When somebody last said how it stands. */
  heardAt: number
  screen: OpenScreen
  told: PaymentNews
  /** What is kept with it, to go on after a till that died. */
  saved: unknown
  /** It was asked for before, and may be paid by now. */
  again: boolean
}

const stillOpen = () => Object.assign(new Error(t('payStatus.stillOpen')), { code: 'PAYMENT_ATTEMPT_PENDING' })

/** After a till that died, and in an outage, nobody can tell whether it was paid: whoever stands there decides. */
const isAlone = ({ silent, again, heardAt }: Open) => silent && (again || Date.now() - heardAt >= SILENCE_MS)

export function createPaySheet(page: Document, way: PayWay) {
  let open: Open | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  const isIts = (payment: Open, id: string) => open === payment && payment.body.id === id && !payment.paid

  function paint(payment: Open): void {
    const view = way.view(payment)
    if (view.code) payment.shown = true
    // What somebody settled elsewhere, or sent back, pays for nothing here.
    const goesOn = way.holds(payment) && isAlone(payment)
    const help =
      (goesOn && t('payStatus.alone')) ||
      (payment.silent && payment.attempt?.state !== 'outcome_unknown' && t('payStatus.silent')) ||
      (payment.attempt && isAllocated(payment.attempt) && t('payStatus.used'))
    const steps = goesOn ? [...view.steps, { label: t('payStatus.goOn'), does: 'close' }] : view.steps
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

  async function take(payment: Open, id: string, answer: PayAnswer | null): Promise<void> {
    if (!answer || !isIts(payment, id)) return
    const { attempt, intent, silent = false } = answer
    Object.assign(payment, { attempt, intent: { ...payment.intent, ...intent }, silent })
    if (!silent) payment.heardAt = Date.now()
    payment.paid = attempt.state === 'succeeded' && !isAllocated(attempt)
    paint(payment)
    if (!payment.paid) return
    clearTimeout(timer)
    way.celebrate?.(payment)
    try {
      await payment.told.onSucceeded(payment)
    } finally {
      if (open === payment) close()
    }
  }

  function follow(payment: Open): void {
    clearTimeout(timer)
    if (open !== payment || payment.paid || !(payment.silent || way.polls(payment))) return
    const { id } = payment.body
    timer = setTimeout(async () => {
      try {
        await take(payment, id, await way.consult(id))
      } catch (error) {
        if (isIts(payment, id)) payment.told.onError(error)
      }
      if (isIts(payment, id)) follow(payment)
    }, way.interval)
  }

  async function begin(payment: Open): Promise<void> {
    const { id } = payment.body
    payment.attempt = placeholder(payment.body)
    paint(payment)
    try {
      await take(payment, id, await (payment.again ? way.consult(id) : way.start(payment.body, payment.saved)))
    } catch (error) {
      if (!isIts(payment, id)) return
      close()
      payment.told.onError(error)
    }
    follow(payment)
  }

  function leave(payment: Open): void {
    if (payment.paid) return
    if (way.holds(payment) && !isAlone(payment)) throw stillOpen()
    if (way.drops(payment)) {
      const { id } = payment.body
      way.forget(id)
      // Its answer changes nothing here any more.
      void way.cancel(id).catch(() => undefined)
    }
    close()
  }

  async function act(action: string): Promise<void> {
    const payment = open
    if (!payment || payment.paid) return
    const { id } = payment.body
    try {
      if (action === 'close') leave(payment)
      else if (action === 'consult') await take(payment, id, await way.consult(id))
      else if (action === 'cancel') await take(payment, id, await way.cancel(id))
      else if (action === 'retry') {
        // The provider said that this one took no money.
        way.forget(id)
        Object.assign(payment, {
          body: { ...payment.body, id: newAttemptId() },
          intent: {},
          shown: false,
          again: false,
        })
        await begin(payment)
      } else await way.acts?.(action, payment, () => leave(payment))
    } catch (error) {
      payment.told.onError(error)
    }
    follow(payment)
  }

  /** Asks for the money, and goes on with the sale once it came. With an id it is a payment that was asked for before. */
  async function pay(asked: AskedPayment, told: PaymentNews, saved?: unknown): Promise<void> {
    close()
    const body: AttemptStart = { id: newAttemptId(), ...asked }
    const again = asked.id !== undefined
    // The customer may have seen its code: no other takes its place.
    const before = { again, shown: again, attempt: again ? placeholder(body) : null }
    const heardAt = Date.now()
    const payment = { body, intent: {}, paid: false, heardAt, told, saved, ...before } as unknown as Open
    payment.screen = openPayScreen(page, way.view(payment), {
      mark: way.mark,
      act,
      gone: () => {
        if (open === payment) close()
      },
    })
    open = payment
    way.changed?.()
    if (way.online() || again) await begin(payment)
  }

  return {
    pay,
    close,
    current: (): Followed | null => open,
    countdown: (text: string) => open?.screen.countdown(text),
  }
}

export type PaySheet = ReturnType<typeof createPaySheet>
