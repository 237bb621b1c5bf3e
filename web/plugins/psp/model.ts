import type { PaymentIntent } from '../../../shared/payments/rows.ts'
import { paymentProvider } from '../../../shared/schemas/hooks.ts'
import type { PaymentMethod } from '../../../shared/schemas/payment-methods.ts'
import type { Tone } from '../../ui/kit.ts'

/** The state of a payment by a live QRIS code, for the till and the customer display. */

export type PspPhase = 'offline' | 'waiting' | 'paid' | 'cancelling' | 'cancelled' | 'expired' | 'failed' | 'unknown'

const PHASES: Readonly<Record<string, PspPhase>> = {
  created: 'waiting',
  awaiting_customer: 'waiting',
  processing: 'waiting',
  succeeded: 'paid',
  cancel_requested: 'cancelling',
  cancelled: 'cancelled',
  expired: 'expired',
  failed: 'failed',
}

/** In these phases the provider has taken no money, so that another code can't charge anybody twice. */
export const NO_MONEY: readonly PspPhase[] = ['cancelled', 'expired', 'failed']

export const pspPhase = (state: string | undefined): PspPhase => PHASES[state ?? ''] ?? 'unknown'

export function phaseKind(phase: PspPhase): Tone {
  if (phase === 'paid') return 'ok'
  return phase === 'offline' || NO_MONEY.includes(phase) ? 'error' : 'warn'
}

export function secondsLeft(expiresAt: string | undefined, now: number): number | null {
  const expiry = Date.parse(expiresAt ?? '')
  return Number.isNaN(expiry) ? null : Math.max(0, Math.ceil((expiry - now) / 1_000))
}

export const countdownText = (seconds: number | null): string =>
  seconds === null ? '' : `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`

interface IntentState {
  /** Null if the network was down before the first request. */
  attempt: { state: string } | null
  intent: PaymentIntent
  /** The customer has seen its code. */
  shown: boolean
  /** The shop's printed code. */
  fallback: PaymentMethod | null
}

/**
 * True if the shop's printed code may be offered instead. While a live code that was shown can still be paid, a second
 * one could take the money twice.
 */
export const fallbackAllowed = ({ shown, intent }: Pick<IntentState, 'shown' | 'intent'>, phase: PspPhase): boolean =>
  (!shown && !intent.qrContent) || NO_MONEY.includes(phase)

export function intentScreen(state: IntentState, now: number) {
  const { attempt, intent, fallback } = state
  const phase = attempt ? pspPhase(attempt.state) : 'offline'
  const isWaiting = phase === 'waiting'
  const seconds = isWaiting ? secondsLeft(intent.expiresAt, now) : null
  const isPolling = phase !== 'paid' && phase !== 'offline' && !NO_MONEY.includes(phase)
  return {
    phase,
    countdown: countdownText(seconds),
    qrContent: isWaiting ? intent.qrContent : undefined,
    polling: isPolling,
    actions: {
      consult: isPolling,
      cancel: isWaiting,
      renew: NO_MONEY.includes(phase),
      static: fallback !== null && phase !== 'paid' && (phase === 'offline' || fallbackAllowed(state, phase)),
    },
  }
}

/** The shop's printed code, for when the live one isn't available. */
export function staticFallback(methods: readonly PaymentMethod[], pspMethodId: string): PaymentMethod | null {
  const isUsable = (method: PaymentMethod) =>
    method.id !== pspMethodId &&
    method.type === 'qris' &&
    method.active !== false &&
    paymentProvider(method) === 'manual'
  return methods.find(isUsable) ?? null
}

const MAX_REFERENCE = 120
export const pspReference = ({ providerRef }: PaymentIntent): string => (providerRef ?? '').slice(0, MAX_REFERENCE)

const SPEECH_LOCALES: Readonly<Record<string, string>> = { id: 'id-ID', en: 'en-US', fr: 'fr-FR' }
export const speechLang = (language = ''): string => SPEECH_LOCALES[language] ?? (language || 'id-ID')

export interface ShownPayment {
  phase: string
  payment?: object | undefined
}

/** Replaces the printed code on the customer display by the live one, while that can be paid. */
export function pspDisplay<Snapshot extends ShownPayment>(
  snapshot: Snapshot,
  current: { phase: PspPhase; intent: PaymentIntent } | null,
): Snapshot {
  const liveCode = current?.phase === 'waiting' && current.intent.qrContent
  if (snapshot.phase !== 'payment' || !liveCode) return snapshot
  const { qrisImage: _printed, ...payment } = (snapshot.payment ?? {}) as { qrisImage?: string }
  return { ...snapshot, payment: { ...payment, qrContent: liveCode } }
}
