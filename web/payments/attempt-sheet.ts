/*
 * Turns the state of a followed payment into the texts, icon and buttons of a pay sheet.
 * attemptView derives the facts from the state, and view lays them out together with the steps
 * that are possible. createPaySheet gets this as a PayWay, along with the requests of the payment
 * status and the rules for when to poll, so nothing is stored here.
 */
import { isTerminal, nextActions } from '../../shared/payments/attempts.ts'
import type { AttemptState } from '../../shared/payments/rows.ts'
import { type TextKey, t } from '../i18n.ts'
import type { PayScreen, PayStep } from '../shell/pay-screen.ts'
import { createPaySheet, type FollowedPayment, type PayWay } from '../shell/pay-sheet.ts'
import type { Tone } from '../ui/kit.ts'
import type { PaymentStatus } from './attempt-service.ts'
import { codeText } from './left-over.ts'

/** Shows a payment at a card terminal, or at another provider without a code, until it is decided. */

const INTERVAL = 1_500

interface AttemptSheetDeps {
  status: PaymentStatus
  document: Document
  money(amount: number): string
  methodName(id: string): string
  storeName(): string
}

/**
 * Success is tested first, so the terminal states left over count as errors. A state that is still
 * undecided, such as outcome_unknown, gives a warning.
 */
export function stateKind(state: AttemptState): Tone {
  if (state === 'succeeded') return 'ok'
  return isTerminal(state) ? 'error' : 'warn'
}

export function attemptView({ attempt }: Pick<FollowedPayment, 'attempt'>) {
  // Before the first answer there is no attempt, and the sheet shows it as created. The state also
  // forms the text keys, and the casts hide a missing one from the compiler: a new state needs a
  // text under both payStatus.state and payStatus.help.
  const state = attempt?.state ?? 'created'
  const exception = attempt && 'exception' in attempt ? attempt.exception : undefined
  return {
    state,
    title: `payStatus.state.${state}` as TextKey,
    tone: stateKind(state),
    actions: nextActions(attempt ?? { state }),
    polling: !isTerminal(state) && state !== 'outcome_unknown',
    exception,
  }
}

/**
 * stateKind doesn't return off. For outcome_unknown, view replaces the card with an alert.
 */
const ICONS = { ok: 'check', error: 'close', warn: 'card', off: 'card' } as const

export function createAttemptSheet({ status, document, money, methodName, storeName }: AttemptSheetDeps) {
  function steps({ state, actions }: ReturnType<typeof attemptView>, paid: boolean): PayStep[] {
    if (paid) return []
    // A requested cancellation isn't decided yet, so asking for the state is offered even where
    // nextActions leaves it out.
    const consults = actions.consult || state === 'cancel_requested'
    // Consulting is the main button only when it stands alone. Beside a retry, the retry is the
    // main one; beside a cancel without a retry, neither is.
    const isOnlyStep = consults && !actions.cancel && !actions.retry
    return [
      ...(actions.cancel ? [{ label: t('payStatus.cancel'), does: 'cancel' }] : []),
      ...(consults ? [{ label: t('payStatus.consult'), does: 'consult', main: isOnlyStep }] : []),
      ...(actions.retry ? [{ label: t('payStatus.retry'), does: 'retry', main: true }] : []),
    ]
  }

  function view(payment: FollowedPayment): PayScreen {
    const { body, attempt, paid } = payment
    const shown = attemptView(payment)
    const { state, tone, polling, exception } = shown
    const providerRef = attempt && 'providerRef' in attempt ? attempt.providerRef : undefined
    // Once the payment counts as paid, its exception is left out and the help text of the state
    // shows instead.
    const reason = exception && !paid ? t('payStatus.exception', { code: codeText(exception) }) : ''
    return {
      id: 'pay-attempt-sheet',
      title: methodName(body.methodId),
      subtitle: storeName(),
      back: t('payStatus.back'),
      amount: money(body.amount),
      state: t(shown.title),
      tone: tone,
      moving: polling,
      help: reason || t(`payStatus.help.${state}` as TextKey),
      icon: state === 'outcome_unknown' ? 'alert' : ICONS[tone],
      facts: [
        [t('payStatus.reference'), body.id],
        ...(providerRef ? [[t('payStatus.providerRef'), providerRef] as const] : []),
      ],
      steps: steps(shown, paid),
    }
  }

  // polls adds these states to the ones that attemptView polls, so requests go on after the sheet
  // has stopped moving.
  const isEnded = ({ attempt }: FollowedPayment) => isTerminal(attempt?.state)
  const payWay: PayWay = {
    mark: 'data-pay-attempt',
    interval: INTERVAL,
    // The terminal may have a network of its own, so the browser's state says nothing.
    online: () => true,
    start: status.start,
    consult: status.consult,
    cancel: status.cancel,
    forget: status.forget,
    view,
    // A refused or cancelled payment may still succeed.
    polls: (payment) => attemptView(payment).polling || isEnded(payment),
    holds: (payment) => !isEnded(payment),
    drops: () => false,
  }
  return createPaySheet(document, payWay)
}
