/*
 * Pins down the rules for payment attempts: which reports change their state, which evidence
 * matches them, what is kept of a provider's event, how one is started and what may be done next.
 * The transitions are compared as whole tables over all states, so a new state or provider status
 * makes them fail until its row or column is decided. No shop state is needed, since the tested
 * functions work on their arguments alone.
 */
import { expect, test } from 'vitest'
import { refusal } from '../testing/shop.ts'
import {
  assertStartBody,
  confirmationTotals,
  correlate,
  type Evidence,
  nextActions,
  nextState,
  PROVIDER_STATUSES,
  redact,
  settlementCheck,
} from './attempts.ts'
import { ATTEMPT_STATES, type AttemptState, type PaymentAttempt } from './rows.ts'

/**
 * Shortens a transition to one table cell: '-' if it was ignored, otherwise the resulting state,
 * followed by the exception or code if there is one.
 */
const describeTransition = (source: string, state: AttemptState, status: Evidence['status']) => {
  const next = nextState(state, { source, status })
  return next.outcome === 'ignored' ? '-' : [next.state, next.exception ?? next.code].filter(Boolean).join(' ')
}

test('a payment attempt ends with the provider’s result, and a late success is still accepted', () => {
  const rows = ATTEMPT_STATES.map((state) => [
    state,
    ...PROVIDER_STATUSES.map((news) => describeTransition('provider', state, news)),
  ])
  const final = ['succeeded', 'failed', 'cancelled', 'expired']
  // The columns follow `PROVIDER_STATUSES`, with 'succeeded' third. After a failed, cancelled or
  // expired attempt, only that answer still counts.
  const late = ['-', '-', 'succeeded LATE_SUCCESS', '-', '-', '-', '-']
  // The state stays 'succeeded' when a contrary result arrives, and the exception flags it for
  // somebody to look at.
  const conflict = 'succeeded CONFLICTING_EVIDENCE'
  const nothing = 'failed PROVIDER_NO_TRANSACTION'
  expect(rows).toEqual([
    ['created', 'awaiting_customer', 'processing', ...final, nothing],
    ['awaiting_customer', '-', 'processing', ...final, '-'],
    ['processing', '-', '-', ...final, '-'],
    ['succeeded', '-', '-', '-', conflict, conflict, conflict, '-'],
    ['failed', ...late],
    ['cancel_requested', '-', '-', 'succeeded SUCCEEDED_AFTER_CANCEL_REQUEST', ...final.slice(1), '-'],
    ['cancelled', ...late],
    ['expired', ...late],
    ['outcome_unknown', '-', '-', ...final, nothing],
  ])
})

test('a till can only report that a payment attempt waits, is being cancelled or got no answer', () => {
  const news = ['awaiting_customer', 'processing', 'cancel_requested', 'outcome_unknown'] as const
  // The source 'till' stands for anything but 'provider', which takes the local branch. There
  // 'outcome_unknown' has no way out, so only the provider can resolve it.
  const rows = ATTEMPT_STATES.map((state) => news.map((status) => describeTransition('till', state, status)).join(' '))
  expect(rows).toEqual([
    'awaiting_customer processing cancel_requested outcome_unknown',
    '- processing cancel_requested outcome_unknown',
    '- - cancel_requested outcome_unknown',
    '- - - -',
    '- - - -',
    '- - - outcome_unknown',
    '- - - -',
    '- - - -',
    '- - - -',
  ])
})

const attempt: PaymentAttempt = {
  id: 'pay-1234',
  kind: 'payment',
  state: 'succeeded',
  amount: 100,
  currency: 'IDR',
  methodId: 'qris',
  provider: 'fake',
}

test('correlate lists each field in which evidence differs from the payment attempt', () => {
  expect(correlate(attempt, { reference: 'pay-1234', amount: 100 })).toEqual([])
  const other = { provider: 'psp.doku', amount: 90, currency: 'USD', merchantId: 'm', kind: 'refund' }
  // A missing reference counts as a difference, while the other fields are compared only if the
  // proof has them.
  expect(correlate(attempt, other)).toEqual(['reference', 'provider', 'amount', 'currency', 'merchant', 'kind'])
  // 100 - 3 is 97, not 96.
  expect(settlementCheck(attempt, { gross: 100, fee: 3, net: 96 })).toEqual(['net'])
  // An invalid amount ends the check before the sum, so 'net' isn't listed although it doesn't add
  // up either.
  expect(settlementCheck(attempt, { gross: 100, fee: -3, net: 96 })).toEqual(['fee'])
})

test('stored provider events contain no card numbers, PINs or tokens', () => {
  // Key words must end the key, so `pinned` stays. The 11 digits of `order` are one short of the
  // 12 at which a number is masked.
  const event = {
    customerPin: '1234',
    accessToken: 'x',
    card_number: '4',
    pinned: true,
    text: 'card 4111111111115566 paid',
    order: '12345678901',
  }
  expect(redact(event)).toEqual({
    customerPin: '[redacted]',
    accessToken: '[redacted]',
    card_number: '[redacted]',
    pinned: true,
    text: 'card ••••5566 paid',
    order: '12345678901',
  })
  // Ten nested arrays: the innermost is at depth 9, past the limit of 8, and is replaced before
  // the text in it is reached.
  const deep = Array.from({ length: 10 }).reduce<unknown>((inner) => [inner], 'secret')
  expect(JSON.stringify(redact(deep))).toContain('[depth]')
})

test.each([
  [{}, 'passed'],
  [{ kind: 'refund', refundOf: 'pay-0000' }, 'passed'],
  [{ saleId: null, ticketId: 't1', ticketRevision: 0 }, 'passed'],
  [{ saleId: null }, 'PAYMENT_SUBJECT_REQUIRED'],
  [{ amount: 0 }, 'INVALID_MONEY'],
  [{ id: 'short' }, 'INVALID_ID'],
  [{ deviceId: 'a text without end' }, 'INVALID_ID'],
  [{ kind: 'refund' }, 'INVALID_ID'],
  [{ refundOf: 'pay-0000' }, 'UNKNOWN_FIELD'],
  [{ tip: 1 }, 'UNKNOWN_FIELD: tip'],
  [{ ticketRevision: 1.5 }, 'INVALID_INTEGER'],
])('starting a payment attempt with %j: %s', (more, outcome) => {
  // Each case overrides one valid body, so `saleId: null` takes away the subject of the payment.
  const body = { id: 'pay-1234', methodId: 'qris', amount: 100, saleId: 's1', ...more }
  expect(refusal(() => assertStartBody(body))).toContain(outcome)
})

test('a payment attempt offers only actions that its state allows', () => {
  const offered = (more: Partial<PaymentAttempt>) =>
    Object.entries(nextActions({ ...attempt, ...more })).flatMap(([name, on]) => (on ? name : []))
  expect(offered({})).toEqual(['use'])
  // The exception keeps 'consult' on a finished attempt, and the allocation removes 'use'.
  expect(offered({ allocatedTo: 's1', exception: 'LATE_SUCCESS' })).toEqual(['consult'])
  // No retry here: the money may have been taken.
  expect(offered({ state: 'outcome_unknown' })).toEqual(['consult'])
  expect(offered({ state: 'processing' })).toEqual(['consult', 'cancel'])
  expect(offered({ state: 'expired' })).toEqual(['retry'])
  // The first row has both marks and counts once, as the provider's.
  const rows = [
    { amount: 5, attemptId: 'a', verified: true as const },
    { amount: 3, verified: true as const },
    { amount: 2 },
  ]
  expect(confirmationTotals(rows)).toEqual({ provider: 5, manual: 3, declared: 2 })
})
