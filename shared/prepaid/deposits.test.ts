/*
 * Runs deposit commands against a small test shop and checks what each deposit still holds, what
 * the customer owes and which refusals come back. The helpers build commands with fixed ids,
 * deposit `d` and sale `s`, so that later steps can refer to them. `run` applies commands in order
 * and returns the resulting state. Several tests branch more than once from one such state, which
 * relies on `run` leaving its input unchanged.
 */
import { describe, expect, it, test } from 'vitest'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { command, openShift, refusal, run, shop } from '../testing/shop.ts'
import { findDeposit, heldDeposits } from '../value/deposits.ts'
import { accountBalance } from '../value/ledger.ts'
import type { DepositRefund } from '../value/rows.ts'

const state = shop({
  customers: [
    { id: 'sari', name: 'Sari' },
    { id: 'budi', name: 'Budi' },
  ],
} as Partial<State>)

const cash = (amount: number) => [{ methodId: 'cash', amount }]
/**
 * `more` is spread last, so a test can replace the exact cash payment, for example to get change.
 */
const take = (id: string, amount: number, more: Command['data'] = {}) =>
  command('deposit.take', { id, customerId: 'sari', amount, payments: cash(amount), ...more })
const giveBack = (data: Command['data']) =>
  command('deposit.refund', { depositId: 'd', reason: 'Changed plans', ...data })
/** Coffee at 25,000 a cup, paid from deposits. */
const sale = (quantity: number, payments: Array<[depositId: string, amount: number]>, customerId = 'sari') =>
  command('sale.complete', {
    id: 's',
    customerId,
    lines: [{ itemId: 'coffee', quantity }],
    payments: payments.map(([depositId, amount]) => ({ methodId: 'value:deposit', amount, depositId })),
  })
const refund = (quantity: number, more: Command['data'] = {}) =>
  command('sale.refund', { saleId: 's', lines: [{ lineId: 1, quantity }], reason: 'Cold', ...more })
const lastPayments = ({ sales }: State) => sales.at(-1)?.payments
/**
 * An unknown deposit also reads as 0, so a 0 here doesn't prove that the deposit exists.
 */
const holds = (shopState: State, ...ids: string[]) => ids.map((id) => findDeposit(shopState, id)?.remaining ?? 0)

test('a deposit can be taken and returned only once', () => {
  // Paying 100,000 for a deposit of 75,000 gives 25,000 change, and only the 75,000 is held.
  const held = run(state, take('d', 75_000, { payments: cash(100_000) }))
  expect(held.valueReceipts).toEqual([
    expect.objectContaining({ amount: 75_000, change: 25_000, reference: '', note: '' }),
  ])
  expect(heldDeposits(held, 'sari')).toBe(75_000)
  // The id alone decides: a different amount doesn't make it a new deposit.
  expect(refusal(() => run(held, take('d', 5_000)))).toContain('VALUE_RECEIPT_EXISTS')
  // The customer can't be deleted while the shop still holds their money.
  const deletion = command('entity.delete', { id: 'sari' }, { entity: 'customers' })
  expect(refusal(() => run(held, deletion))).toContain('DELETE_BLOCKED')

  const returned = run(held, giveBack({ payments: cash(75_000) }))
  expect(holds(returned, 'd')).toEqual([0])
  expect(refusal(() => run(returned, giveBack({ payments: cash(1) })))).toContain('exceeds the 0 left')
})

test('returning a deposit as store credit takes no money from the drawer', () => {
  const open = run({ ...state, shifts: [openShift('ana')] }, take('d', 50_000))
  // Each call starts again from `open`, where the full 50,000 is still held.
  const back = (payments: object[]) => run(open, giveBack({ payments })).valueReceipts?.at(-1) as DepositRefund
  const credit = (amount: number) => ({ methodId: 'value:prepaid', amount })
  // All of it becomes credit, so no shift is named, and the new lot takes the id of the refund. In
  // the mixed case below, 30,000 leaves the drawer in cash, so the refund belongs to the shift
  // `ana`.
  const whole = back([credit(50_000)])
  expect(whole).toMatchObject({ shiftId: null, credit: 50_000, lotId: whole.id })
  expect(back([credit(20_000), ...cash(30_000)])).toMatchObject({ shiftId: 'ana', credit: 20_000 })
})

describe('a sale paid from deposits', () => {
  it('charges the customer for an overdrawn deposit, and a refund reduces this debt last', () => {
    // Two cups cost 50,000 but the deposit holds 30,000, so the missing 20,000 becomes a debt on
    // the customer's account.
    const sold = run(state, take('d', 30_000), sale(2, [['d', 50_000]]))
    expect(lastPayments(sold)).toMatchObject([{ depositId: 'd', amount: 50_000, overdraft: 20_000 }])
    expect([holds(sold, 'd'), accountBalance(sold, 'sari')]).toEqual([[0], 20_000])

    // The first cup's 25,000 fits within the 30,000 that the deposit really paid, so the debt
    // stays untouched.
    const half = run(sold, refund(1))
    expect(lastPayments(half)).toMatchObject([{ deposits: [{ depositId: 'd', amount: 25_000 }] }])
    // Only 5,000 of the deposit's share is left to return. The other 20,000 of this cup cancels
    // the debt.
    const whole = run(half, refund(1))
    expect(lastPayments(whole)).toMatchObject([{ deposits: [{ depositId: 'd', amount: 5_000 }], overdraft: 20_000 }])
    expect([holds(whole, 'd'), accountBalance(whole, 'sari')]).toEqual([[30_000], 0])
  })

  it('returns the used amount to each deposit, also by partial refunds', () => {
    const held = run(state, take('a', 30_000), take('b', 45_000), take('c', 25_000))
    const sold = run(
      held,
      sale(4, [
        ['a', 30_000],
        ['b', 45_000],
        ['c', 25_000],
      ]),
    )
    expect(holds(sold, 'a', 'b', 'c')).toEqual([0, 0, 0])
    // Each refund is worth 50,000, which no combination of whole deposits adds up to, so at least
    // one deposit has to be returned in parts.
    expect(holds(run(sold, refund(2), refund(2)), 'a', 'b', 'c')).toEqual([30_000, 45_000, 25_000])
  })

  it('can refund each of two overdrawn deposits only once', () => {
    // Each deposit holds 10,000 and is charged 25,000, which leaves a debt of 15,000 for each,
    // 30,000 together.
    const both = [take('a', 10_000), take('b', 10_000)]
    const sold = run(
      state,
      ...both,
      sale(2, [
        ['a', 25_000],
        ['b', 25_000],
      ]),
    )
    const back = (...ids: string[]) => {
      const payments = ids.map((depositId) => ({ methodId: 'value:deposit', amount: 25_000, depositId }))
      return run(sold, refund(2, { payments }))
    }
    const returned = back('a', 'b')
    // Each refund of 25,000 restores 10,000 to its deposit and cancels 15,000 of debt.
    expect([holds(returned, 'a', 'b'), accountBalance(returned, 'sari')]).toEqual([[10_000, 10_000], 0])
    // Naming `a` twice asks for 50,000 from a deposit that was charged 25,000, although the total
    // matches the sale.
    expect(refusal(() => back('a', 'a'))).toContain('DEPOSIT_REFUND_EXCEEDS_USE')
  })

  it('uses a deposit that is named twice only up to its amount', () => {
    const sold = run(
      state,
      take('d', 40_000),
      sale(2, [
        ['d', 30_000],
        ['d', 20_000],
      ]),
    )
    // The first row leaves 10,000 of the 40,000, so the second is short by 10,000. If each row
    // were checked against the full deposit, neither would show an overdraft.
    expect(lastPayments(sold)?.map((row) => row.overdraft)).toEqual([undefined, 10_000])
  })

  it('returns money to the deposit if the payment is corrected', () => {
    const sold = run(state, take('d', 30_000), sale(1, [['d', 25_000]]))
    const repaid = run(sold, command('sale.repay', { saleId: 's', payments: cash(25_000), reason: 'Paid in cash' }))
    expect(holds(repaid, 'd')).toEqual([30_000])
    // The sale now counts as paid in cash, so it has no deposit use left that a refund could
    // return.
    const returned = () => run(repaid, refund(1, { payments: [{ methodId: 'value:deposit', amount: 25_000 }] }))
    expect(refusal(returned)).toContain('DEPOSIT_REFUND_EXCEEDS_USE')
  })

  it('can’t use the deposit of an order unless it hands over the order', () => {
    // Orders must be enabled in the settings before the shop can save one with a deposit.
    const orders = { enabled: true, layaway: false, policies: [] }
    const save = { id: 'o', kind: 'order', customerId: 'sari', dueAt: '2026-03-07T09:30:00.000Z' }
    const line = { itemId: 'coffee', quantity: 1 }
    const deposit = { id: 'd', amount: 25_000, payments: cash(25_000) }
    const ordered = run(
      { ...state, settings: { ...state.settings, orders } } as State,
      command('engagement.save', { ...save, lines: [line], deposit }),
    )
    const bought = sale(1, [['d', 25_000]])
    expect(refusal(() => run(ordered, bought))).toContain('DEPOSIT_ENGAGEMENT_MISMATCH')
    const lines = [{ ...line, engagementLineId: 1 }]
    expect(holds(run(ordered, { ...bought, data: { ...bought.data, engagementId: 'o', lines } }), 'd')).toEqual([0])
  })

  // Each sale breaks one rule against a deposit of 30,000 held for `sari`: another customer, an
  // unknown id, and 30,000 paid for a cup of 25,000. The last shows that a large enough deposit
  // doesn't allow paying more than the price.
  test.each<[string, Command]>([
    ['DEPOSIT_CUSTOMER_MISMATCH', sale(1, [['d', 25_000]], 'budi')],
    ['UNKNOWN_DEPOSIT', sale(1, [['x', 25_000]])],
    ['OVERPAYMENT', sale(1, [['d', 30_000]])],
  ])('is refused with %s', (code, record) => {
    expect(refusal(() => run(state, take('d', 30_000), record))).toContain(code)
  })
})
