/*
 * Runs `sale.repay` against a shop that has just sold one coffee, and checks both what is stored
 * and what is refused. `sold` builds the starting state through a real `sale.complete`, and
 * `repay` builds the correcting command for that same sale `s1`. Corrections are chained by
 * passing the state that one run returns to the next, so the second one must build on the first.
 */
import { describe, expect, it } from 'vitest'
import { effectivePayments, effectiveSale } from '../receipts/records.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { command, NOON, refusal, run, shop } from '../testing/shop.ts'

const pay = (methodId: string, amount: number) => ({ methodId, amount })
/**
 * The blanks around the reason are deliberate: the stored row must hold it trimmed. `more` is
 * spread last, so a test can replace the reason or add an id.
 */
const repay = (payments: object[], more = {}, at = NOON) =>
  command('sale.repay', { saleId: 's1', payments, reason: ' wrong button ', ...more }, { at })

/** A coffee of 25,000 paid in cash with 50,000. */
function sold(more: Partial<State> = {}, at = NOON): State {
  const data = { id: 's1', lines: [{ itemId: 'coffee', quantity: 1 }], payments: [pay('cash', 50_000)] }
  return run(shop(more), command('sale.complete', data, { at }))
}

describe('correcting how a receipt was paid', () => {
  it('stores the new payments, and leaves the sale unchanged', () => {
    const start = sold()
    const once = run(start, repay([pay('edc-bca', 25_000)], { id: 'fix' }))
    expect(once.sales).toEqual(start.sales)
    // Comparing the text also pins the order of the keys and shows that empty fields such as a
    // note are left out. The old cash row keeps its 50,000 tendered, while the card row has none.
    expect(JSON.stringify(once.paymentCorrections)).toBe(
      '[{"id":"fix","saleId":"s1","storeId":"main","total":25000,' +
        '"from":[{"methodId":"cash","name":"Cash","type":"cash","amount":25000,"tendered":50000}],' +
        '"to":[{"methodId":"edc-bca","name":"EDC BCA","type":"card","amount":25000}],' +
        '"tendered":25000,"change":0,"reason":"wrong button","shiftId":null,' +
        '"actor":"owner","deviceId":"till-1","at":"2026-03-02T04:00:00.000Z"}]',
    )
    const twice = run(once, repay([pay('qris', 5_000), pay('cash', 20_000)], { reason: 'split' }))
    const sale = twice.sales[0] as SaleRow
    expect(twice.paymentCorrections?.[1]?.from).toEqual(once.paymentCorrections?.[0]?.to)
    expect(effectiveSale(twice, sale).corrected).toMatchObject({ count: 2, reason: 'split' })
    expect(effectivePayments(twice, sale).map((row) => row.amount)).toEqual([5_000, 20_000])
    // These are the current payments in another order, which doesn't count as a change.
    expect(refusal(() => run(twice, repay([pay('cash', 20_000), pay('qris', 5_000)])))).toContain('REPAY_UNCHANGED')
  })

  // The first two cases sit on both sides of the total of 25,000. Cash of 25,000 counts as
  // unchanged although 50,000 was tendered, since only method and amount are compared.
  it.each([
    [
      'payments above the total',
      [pay('qris', 25_001)],
      'REPAY_TOTAL_MISMATCH: the payments exceed the 25000 of the receipt',
    ],
    [
      'payments below the total',
      [pay('qris', 20_000)],
      'REPAY_TOTAL_MISMATCH: the payments cover 20000 of the 25000 of the receipt',
    ],
    ['unchanged payments', [pay('cash', 25_000)], 'REPAY_UNCHANGED'],
    ['a tip', [{ ...pay('qris', 25_000), tip: 1 }], 'TIP_INVALID'],
    ['a proof of payment', [{ ...pay('qris', 25_000), proof: { label: 'x' } }], 'PROOF_INVALID'],
  ])('refuses %s', (_name, payments, message) => {
    expect(refusal(() => run(sold(), repay(payments)))).toContain(message)
  })

  // The day ends between 15:59 and 16:10 UTC, so a check by UTC date would wrongly accept the
  // second time.
  it('is possible until midnight in the shop’s time zone', () => {
    const at = (time: string) => `2026-03-02T${time}:00.000Z`
    const start = sold({}, at('15:50'))
    const correct = (state: State, time: string) =>
      refusal(() => run(state, repay([pay('qris', 25_000)], {}, at(time))))
    expect(correct(start, '15:59')).toContain('passed')
    expect(correct(start, '16:10')).toContain('REPAY_SHIFT_CLOSED')
    // An unknown time zone must refuse the correction, not fall back to another zone.
    const lost = { ...start, settings: { ...start.settings, timeZone: 'Bali' } }
    expect(correct(lost, '15:59')).toContain('INVALID_TIMEZONE')
  })
})
