/*
 * Takes a payment by live QRIS code in a sheet, from the request for the code to the callback
 * after success. The sheet keeps the payment being followed, while `way` tells it what to draw,
 * when to poll and what the extra button does. No phase is stored here: `currentScreen` derives it
 * from the payment, the shop's state and the clock whenever it's needed, so the sheet, the
 * countdown and the customer display follow the same rules. `pay` sets the fallback callback
 * before it starts the sheet, and starts the countdown if none is running for an open payment.
 */
import { isTerminal } from '../../../shared/payments/attempts.ts'
import type { PaymentMethod } from '../../../shared/schemas/payment-methods.ts'
import type { Client } from '../../client/client.ts'
import { createAttemptRequests, type RequestDeps } from '../../device/attempt-requests.ts'
import { getLanguage, type TextKey, t } from '../../i18n.ts'
import type { PayScreen, PayStep } from '../../shell/pay-screen.ts'
import {
  createPaySheet,
  type FollowedPayment,
  type PaymentCallbacks,
  type PayWay,
  type RequestedPayment,
} from '../../shell/pay-sheet.ts'
import { methodName } from '../../ui/method-name.ts'
import { qrSvg } from '../../ui/qr.ts'
import {
  intentScreen,
  type PspPhase,
  phaseKind,
  pspDisplay,
  pspReference,
  type ShownPayment,
  staticFallback,
} from './model.ts'

/** A live QRIS code: the customer pays it with their phone, and the sale completes by itself. */

export interface PspDeps extends Omit<RequestDeps, 'request'> {
  document: Document
  online(): boolean
  storeName(): string
  /** Played when a payment succeeds. */
  chime(): unknown
  speak(text: string, language: string): unknown
  /** Updates the customer display. */
  onChange(): void
  /**
   * In milliseconds since the epoch, because the expiry date is parsed to that unit and compared
   * with it.
   */
  now(): number
}

/**
 * The reference is the provider's own, cut to 120 characters, or an empty string if the intent has
 * none.
 */
export interface PspCallbacks extends Omit<PaymentCallbacks, 'onSucceeded'> {
  onSucceeded(payment: FollowedPayment, reference: string): Promise<unknown>
  /** Continues the payment with the shop's printed code. */
  onFallback(method: PaymentMethod): void
}

export const PSP_SHEET = 'psp-qris-sheet'
const POLL_INTERVAL_MS = 2_000
const SECOND_MS = 1_000

/**
 * The cast hides missing texts from the type checker. A new phase needs a `phase.…` text, and
 * usually a `.help` one, since `view` builds these keys from the phase.
 */
const pspText = (key: string, params?: Record<string, string | number>) => t(`plugin.psp.${key}` as TextKey, params)

/**
 * Phases without an entry get the clock in `view`.
 */
const ICONS: Partial<Record<PspPhase, PayScreen['icon']>> = {
  waiting: 'qr',
  offline: 'cloud-off',
  paid: 'check',
  unknown: 'alert',
}

export function createPspCheckout(client: Pick<Client, 'state' | 'request' | 'money'>, deps: PspDeps) {
  const requests = createAttemptRequests(
    { ...deps, request: client.request },
    { path: '/api/p/psp/intents', cancelBy: 'DELETE' },
  )
  // Replaced by each call of `pay`, since `way` is built once but the callbacks belong to a single
  // payment.
  let useFallback: (method: PaymentMethod) => void = () => undefined

  // Looks in the current state each time, so a printed code that is switched off during the
  // payment is no longer offered.
  const findFallback = ({ body }: FollowedPayment) => staticFallback(client.state.paymentMethods, body.methodId)
  const currentScreen = (payment: FollowedPayment) =>
    intentScreen({ ...payment, fallback: findFallback(payment) }, deps.now())

  // Checking becomes the main button in the phases that offer neither cancelling nor renewing.
  // While waiting, it stands beside the cancel button without being the main one. Offline, the
  // printed code is the only possible step, and without one the list is empty.
  function steps({ phase, actions }: ReturnType<typeof currentScreen>): PayStep[] {
    const isAlone = phase === 'unknown' || phase === 'cancelling'
    return [
      ...(actions.cancel ? [{ label: t('payStatus.cancel'), does: 'cancel' }] : []),
      ...(actions.consult ? [{ label: pspText('check'), does: 'consult', main: isAlone }] : []),
      ...(actions.static ? [{ label: pspText('static'), does: 'static', main: phase === 'offline' }] : []),
      ...(actions.renew ? [{ label: pspText('renew'), does: 'retry', main: true }] : []),
    ]
  }

  function view(payment: FollowedPayment): PayScreen {
    const { body, intent, paid } = payment
    const screen = currentScreen(payment)
    const { phase, qrContent, countdown } = screen
    // The request is under way but no code has arrived yet: the sheet shows movement and a muted
    // tone instead of a warning.
    const isPreparing = phase === 'waiting' && !qrContent
    const title = methodName(client.state, body)
    // Rows without a value are left out below, as the issuer and the reference may be unknown.
    const facts = [
      [pspText('issuer'), intent.issuer],
      [t('payStatus.providerRef'), intent.providerRef],
    ] as const
    return {
      id: PSP_SHEET,
      title,
      subtitle: deps.storeName(),
      back: t('qris.back'),
      amount: client.money(body.amount),
      state: pspText(`phase.${phase}`),
      help: qrContent ? pspText('scanHint') : paid ? '' : pspText(`phase.${phase}.help`),
      tone: isPreparing || phase === 'offline' ? 'off' : phaseKind(phase),
      icon: ICONS[phase] ?? 'clock',
      moving: isPreparing,
      code: qrContent ? qrSvg(qrContent, { label: pspText('qrLabel') }) : undefined,
      countdown: countdown && pspText('expiresIn', { time: countdown }),
      facts: facts.flatMap(([label, value]) => (value ? [[label, value] as const] : [])),
      steps: paid ? [] : steps(screen),
    }
  }

  const way: PayWay = {
    ...requests,
    mark: 'data-psp',
    interval: POLL_INTERVAL_MS,
    online: deps.online,
    forget: deps.store.forget,
    view,
    // An expired or cancelled code may still be paid.
    polls: (payment) => currentScreen(payment).polling || isTerminal(payment.attempt?.state),
    // Together with `drops`, this splits the phases that are still polled by whether the code was
    // shown: exactly one of the two is true then, and neither is in any other phase.
    holds: (payment) => payment.shown && currentScreen(payment).polling,
    // Nobody has seen its code, so nobody can pay it.
    drops: (payment) => !payment.shown && currentScreen(payment).polling,
    celebrate({ body }) {
      deps.chime()
      deps.speak(pspText('announce', { amount: client.money(body.amount) }), getLanguage())
    },
    changed: deps.onChange,
    // Handles only the printed code. The method is looked up again, so nothing happens if it
    // disappeared after the button was drawn. The sheet is left first, then the caller continues
    // with that method.
    acts(action, payment, leave) {
      const method = findFallback(payment)
      if (action !== 'static' || !method) return
      leave()
      useFallback(method)
    },
  }
  const sheet = createPaySheet(deps.document, way)

  /**
   * Runs each second while the sheet is open. Redraws only the countdown, since the code must stand still to be
   * scanned.
   */
  function redrawCountdown(): void {
    // The loop ends by itself once no payment is open. With 95 seconds left the text gets 1:35;
    // without a countdown, an empty string clears it.
    const payment = sheet.current()
    if (!payment) return
    const { countdown } = currentScreen(payment)
    sheet.setCountdown(countdown && pspText('expiresIn', { time: countdown }))
    setTimeout(redrawCountdown, SECOND_MS)
  }

  // The open payment has to be checked before `sheet.pay`, which may change it: while one is open
  // its countdown already runs, and a second loop would redraw twice a second. `onSucceeded` must
  // come after the spread to replace the caller's version, which expects a reference as well.
  function pay(body: RequestedPayment, callbacks: PspCallbacks, savedPayment?: unknown): Promise<void> {
    useFallback = callbacks.onFallback
    const onSucceeded = (payment: FollowedPayment) => callbacks.onSucceeded(payment, pspReference(payment.intent))
    const isTicking = sheet.current() !== null
    const started = sheet.pay(body, { ...callbacks, onSucceeded }, savedPayment)
    if (!isTicking) setTimeout(redrawCountdown, SECOND_MS)
    return started
  }

  // Adds the phase as of now, so a caller that keeps the result has to ask again later.
  function current() {
    const payment = sheet.current()
    return payment && { ...payment, phase: currentScreen(payment).phase }
  }

  return {
    pay,
    close: sheet.close,
    current,
    // Returns the snapshot unchanged unless it's in its payment phase and a live code is waiting
    // to be paid.
    display: <Snapshot extends ShownPayment>(snapshot: Snapshot) => pspDisplay(snapshot, current()),
  }
}
