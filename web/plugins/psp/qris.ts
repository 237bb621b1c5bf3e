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
  /** Lets everybody hear that money came. */
  chime(): unknown
  speak(text: string, language: string): unknown
  /** The customer display follows. */
  onChange(): void
  now(): number
}

export interface PspTold extends Omit<PaymentCallbacks, 'onSucceeded'> {
  onSucceeded(payment: FollowedPayment, reference: string): Promise<unknown>
  /** The printed code takes its place. */
  onFallback(method: PaymentMethod): void
}

export const PSP_SHEET = 'psp-qris-sheet'
const INTERVAL = 2_000
const SECOND = 1_000

const q = (key: string, params?: Record<string, string | number>) => t(`plugin.psp.${key}` as TextKey, params)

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
  let fallBack: (method: PaymentMethod) => void = () => undefined

  const fallbackOf = ({ body }: FollowedPayment) => staticFallback(client.state.paymentMethods, body.methodId)
  const screenOf = (payment: FollowedPayment) => intentScreen({ ...payment, fallback: fallbackOf(payment) }, deps.now())

  function steps({ phase, actions }: ReturnType<typeof screenOf>): PayStep[] {
    const isAlone = phase === 'unknown' || phase === 'cancelling'
    return [
      ...(actions.cancel ? [{ label: t('payStatus.cancel'), does: 'cancel' }] : []),
      ...(actions.consult ? [{ label: q('check'), does: 'consult', main: isAlone }] : []),
      ...(actions.static ? [{ label: q('static'), does: 'static', main: phase === 'offline' }] : []),
      ...(actions.renew ? [{ label: q('renew'), does: 'retry', main: true }] : []),
    ]
  }

  function view(payment: FollowedPayment): PayScreen {
    const { body, intent, paid } = payment
    const shown = screenOf(payment)
    const { phase, qrContent, countdown } = shown
    const isPreparing = phase === 'waiting' && !qrContent
    const title = methodName(client.state, body)
    const facts = [
      [q('issuer'), intent.issuer],
      [t('payStatus.providerRef'), intent.providerRef],
    ] as const
    return {
      id: PSP_SHEET,
      title,
      subtitle: deps.storeName(),
      back: t('qris.back'),
      amount: client.money(body.amount),
      state: q(`phase.${phase}`),
      help: qrContent ? q('scanHint') : paid ? '' : q(`phase.${phase}.help`),
      tone: isPreparing || phase === 'offline' ? 'off' : phaseKind(phase),
      icon: ICONS[phase] ?? 'clock',
      moving: isPreparing,
      code: qrContent ? qrSvg(qrContent, { label: q('qrLabel') }) : undefined,
      countdown: countdown && q('expiresIn', { time: countdown }),
      facts: facts.flatMap(([label, value]) => (value ? [[label, value] as const] : [])),
      steps: paid ? [] : steps(shown),
    }
  }

  const way: PayWay = {
    ...requests,
    mark: 'data-psp',
    interval: INTERVAL,
    online: deps.online,
    forget: deps.store.forget,
    view,
    // A code that is over may still be paid.
    polls: (payment) => screenOf(payment).polling || isTerminal(payment.attempt?.state),
    holds: (payment) => payment.shown && screenOf(payment).polling,
    // Nobody has seen its code, so nobody can pay it.
    drops: (payment) => !payment.shown && screenOf(payment).polling,
    celebrate({ body }) {
      deps.chime()
      deps.speak(q('announce', { amount: client.money(body.amount) }), getLanguage())
    },
    changed: deps.onChange,
    acts(action, payment, leave) {
      const method = fallbackOf(payment)
      if (action !== 'static' || !method) return
      leave()
      fallBack(method)
    },
  }
  const sheet = createPaySheet(deps.document, way)

  /** Only the line of the time is written anew: the code must stand still to be scanned. */
  function tick(): void {
    const payment = sheet.current()
    if (!payment) return
    const { countdown } = screenOf(payment)
    sheet.countdown(countdown && q('expiresIn', { time: countdown }))
    setTimeout(tick, SECOND)
  }

  function pay(body: RequestedPayment, told: PspTold, saved?: unknown): Promise<void> {
    fallBack = told.onFallback
    const onSucceeded = (payment: FollowedPayment) => told.onSucceeded(payment, pspReference(payment.intent))
    const isTicking = sheet.current() !== null
    const started = sheet.pay(body, { ...told, onSucceeded }, saved)
    if (!isTicking) setTimeout(tick, SECOND)
    return started
  }

  function current() {
    const payment = sheet.current()
    return payment && { ...payment, phase: screenOf(payment).phase }
  }

  return {
    pay,
    close: sheet.close,
    current,
    display: <Snapshot extends ShownPayment>(snapshot: Snapshot) => pspDisplay(snapshot, current()),
  }
}
