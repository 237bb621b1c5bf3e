/*
 * Runs sales and refunds as commands against an in-memory state, then compares the payments of the
 * resulting refund with worked amounts. A test builds a state with one sale, s1, applies refund
 * commands to it and reads the last entry of its sales. The first group covers how a refund is
 * split, its surcharge and rounding, and the refusals raised while it is applied. The second group
 * sets the admission check and the preview against plain application, which accepts refunds that
 * those two turn down.
 */
import { describe, expect, it } from 'vitest'
import { sum } from '../core/money.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { assertRefundAdmissible } from './refund-admission.ts'
import { refundPreview } from './refund-preview.ts'

/**
 * The differences matter to the cases: only card has a surcharge, tab is an account, and online
 * has a provider, so its refunds need an attempt.
 */
const METHODS: PaymentMethod[] = [
  { id: 'cash', name: 'Cash', type: 'cash', active: true },
  { id: 'card', name: 'Card', type: 'card', active: true, surchargePercent: 2 },
  { id: 'qris', name: 'QRIS', type: 'qris', active: true },
  { id: 'tab', name: 'Tab', type: 'account', active: true },
  { id: 'online', name: 'Online', type: 'card', active: true, provider: 'fake' },
]

type Paid = [methodId: string, amount: number]
const named = (...payments: Paid[]) => payments.map(([methodId, amount]) => ({ methodId, amount }))

/** A hundred pieces at 1,000 on one line, so that a refund can be any round amount. */
function sold(payments: Paid[], { quantity = 100, price = 1_000, cashRounding = 0, customerId = 'budi' } = {}): State {
  const start = shop({
    paymentMethods: METHODS,
    items: [item('piece', price)],
    stores: [{ id: 'main', name: 'Main', cashRounding }],
    customers: [{ id: 'budi', name: 'Budi' }],
  })
  const lines = [{ itemId: 'piece', quantity }]
  return run(start, command('sale.complete', { id: 's1', lines, customerId, payments: named(...payments) }))
}

/**
 * At the default price, a quantity of 10 is due 10,000. Without payments in data, the refund takes
 * the split implied by the sale.
 */
const give = (quantity: number, data = {}) =>
  command('sale.refund', { saleId: 's1', lines: [{ lineId: 1, quantity }], reason: 'Unwanted', ...data })
/**
 * A refund is appended to the sales like a sale, so the last entry is the newest refund once one
 * has run.
 */
const refundRows = (state: State): PaymentRow[] => state.sales.at(-1)?.payments ?? []
const amounts = (rows: readonly PaymentRow[] | null) => rows?.map((row) => [row.methodId, row.amount])

describe('refund payments', () => {
  it.each<[string, Paid[], number[], Paid[]]>([
    [
      'in proportion',
      [
        ['cash', 30_000],
        ['card', 70_000],
      ],
      [10],
      [
        ['cash', 3_000],
        ['card', 7_000],
      ],
    ],
    [
      'with one payment for each method',
      [
        ['cash', 30_000],
        ['cash', 30_000],
        ['card', 40_000],
      ],
      [50, 50],
      [
        ['cash', 30_000],
        ['card', 20_000],
      ],
    ],
  ])('use the methods of the sale %s', (_name, paid, quantities, expected) => {
    // Only the last refund is compared. For [50, 50] that is the second one: 50,000 split 60 to
    // 40, as the sale was paid.
    expect(amounts(refundRows(run(sold(paid), ...quantities.map((quantity) => give(quantity)))))).toEqual(expected)
  })

  it('give the rupiah left over by rounding to the largest remainder', () => {
    const state = sold(
      [
        ['cash', 1],
        ['card', 2],
      ],
      { quantity: 3, price: 1 },
    )
    // Of 2 due, cash has 2 × 1 / 3, a share of 0 with remainder 2, and card has 2 × 2 / 3, a share
    // of 1 with remainder 1. The missing rupiah goes to cash.
    expect(amounts(refundRows(run(state, give(2))))).toEqual([
      ['cash', 1],
      ['card', 1],
    ])
  })

  it('return a surcharge only by the method that charged it', () => {
    const state = sold([['card', 100_000]])
    const byCard = run(state, give(50), give(50))
    // The sale collected 2% of 100,000, which is 2,000. Each refund gets the cumulative share less
    // what earlier refunds returned: 1,000, then 2,000 - 1,000. The slice skips the sale itself.
    expect(byCard.sales.slice(1).map((row) => row.surcharge)).toEqual([1_000, 1_000])
    expect(refundRows(byCard)[0]).toMatchObject({ surcharge: 1_000, surchargeRate: 2 })
    // Cash collected no surcharge in this sale, so none is due, and the field is absent instead of
    // 0.
    expect(run(state, give(50, { payments: named(['cash', 50_000]) })).sales.at(-1)).not.toHaveProperty('surcharge')
  })

  it('return the amount that cash rounding added', () => {
    // The price of 12,350 rounds to 12,400 in steps of 100, so the customer handed over 50 more
    // than the goods cost.
    const state = sold([['cash', 12_400]], { quantity: 1, price: 12_350, cashRounding: 100 })
    expect(refundRows(run(state, give(1)))).toMatchObject([{ amount: 12_350, rounding: 50 }])
  })

  it('never return more than was paid, nor a negative amount', () => {
    const moved = (taken: number, quantity: number, refunds: Array<Record<string, number>>) => {
      // State carries over between the refunds, since each one depends on the rounding of those
      // before it.
      let state = sold([['cash', taken]], { quantity, price: 50, cashRounding: 1_000 })
      return refunds.map((by) => {
        const payments = named(...Object.entries(by))
        // A piece costs 50, so the quantity follows from the amounts: 600 is 12 pieces. The
        // payments then match the total exactly.
        state = run(state, give(sum(payments, (row) => row.amount) / 50, { payments }))
        // Amount plus rounding is the money that really moves.
        return refundRows(state).map((row) => row.amount + (row.rounding ?? 0))
      })
    }
    // Other methods than cash are exact until the last refund.
    expect(moved(46_000, 919, [{ cash: 600 }, { card: 300 }, { card: 45_050 }])).toEqual([[1_000], [300], [44_700]])
    // Goods for 1,100 were paid with 1,000. The first refund of 600 rounds up to 1,000, so nothing
    // is left: the last one gets a rounding of -100 on cash and -400 on card, and both rows end at
    // 0.
    expect(moved(1_000, 22, [{ cash: 600 }, { card: 400, cash: 100 }])).toEqual([[1_000], [0, 0]])
  })

  it.each<[string, Paid[], object, string]>([
    [
      'below the total',
      [['cash', 100_000]],
      { payments: named(['cash', 9_999]) },
      'refund payments must total exactly 10000',
    ],
    [
      'by QRIS',
      [['cash', 100_000]],
      { payments: named(['qris', 10_000]) },
      'data.payments[0].methodId "qris" is a QRIS',
    ],
    [
      'to an account that was not charged',
      [['cash', 100_000]],
      { payments: named(['tab', 10_000]) },
      'refund to account 10000 exceeds the 0 charged to the customer account',
    ],
    [
      'to an account above its charge',
      [
        ['cash', 95_000],
        ['tab', 5_000],
      ],
      { payments: named(['tab', 10_000]) },
      'exceeds the 5000 charged',
    ],
    [
      'by an unknown method',
      [['cash', 100_000]],
      { payments: named(['shells', 10_000]) },
      'UNKNOWN_PAYMENT_METHOD: data.payments[0]',
    ],
    [
      'to a new prepaid card without its code',
      [['cash', 100_000]],
      { payments: [{ methodId: 'value:prepaid', amount: 10_000, issue: true }] },
      'data.payments[0].issue: a new card is a prepaid refund with its code',
    ],
  ])('are refused %s', (_name, paid, data, detail) => {
    // The sale also runs inside the callback, so matching the text shows that the refusal is the
    // expected one. Each refund is due 10,000.
    expect(refusal(() => refundRows(run(sold(paid), give(10, data))))).toContain(detail)
  })

  it('need an attempt id if a payment provider took the money', () => {
    const start = sold([['cash', 100_000]])
    const payments = [{ methodId: 'online', name: 'Online', type: 'card', amount: 100_000 }]
    // The sale is completed in cash, then its payments are replaced, so that it looks paid through
    // the provider without running a payment attempt.
    const state = { ...start, sales: start.sales.map((row) => ({ ...row, payments })) }
    expect(refusal(() => run(state, give(10)))).toContain('PAYMENT_ATTEMPT_REQUIRED')
    const attempt = [{ methodId: 'online', amount: 10_000, attemptId: 'attempt-1' }]
    // The input names no provider; the row takes it from the payment method.
    expect(refundRows(run(state, give(10, { payments: attempt })))).toMatchObject([
      { attemptId: 'attempt-1', provider: 'fake' },
    ])
  })
})

describe('the check of a new refund', () => {
  it('refuses money back by QRIS, which stored commands may still contain', () => {
    const state = sold([
      ['cash', 40_000],
      ['qris', 60_000],
    ])
    // The implied split would include a QRIS row, so the preview offers no payments and the refund
    // has to name them.
    expect(refundPreview(state, give(10).data).asPaid).toBeNull()
    expect(refusal(() => assertRefundAdmissible(state, give(10)))).toBe(
      'REFUND_METHOD_NOT_REFUNDABLE: data.payments[1].methodId "qris" is a QRIS method, which cannot return money',
    )
    // Applying the command without the check still works and splits 10,000 as 40 to 60. Refusing
    // it here would break the replay of stored commands.
    expect(amounts(refundRows(run(state, give(10))))).toEqual([
      ['cash', 4_000],
      ['qris', 6_000],
    ])
    // Naming cash for the whole amount passes, although cash paid only 40,000 of the sale.
    assertRefundAdmissible(state, give(10, { payments: named(['cash', 10_000]) }))
    // Only 100 pieces were sold, yet this check doesn't throw. Passing it says nothing about
    // whether the quantity can be refunded.
    assertRefundAdmissible(state, give(101))
  })
})
