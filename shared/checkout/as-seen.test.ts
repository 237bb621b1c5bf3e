/*
 * Replays what happens when two tills change the same sale without having heard of each other. A
 * refund carries in `seen` the ids of the changes that its till knew, and the tests check that the
 * money handed out is kept while the amounts of the sale still add up. Differences of a rupiah
 * that arise this way must end up as rounding on cash.
 */
import { expect, test } from 'vitest'
import { shiftExpected } from '../cash/expected.ts'
import type { State } from '../state/model.ts'
import { command, item, openShift, refusal, run, shop } from '../testing/shop.ts'
import { knownChangeIds } from './as-seen.ts'

const cash = (amount: number) => [{ methodId: 'cash', amount }]
const lines = [1, 2].map((lineId) => ({ lineId, quantity: 1 }))
/**
 * Two dishes of 12,300 make 24,600, which cash rounding to 500 turns into the 24,500 paid.
 */
const sold = run(
  shop({
    items: [item('soto', 12_300), item('pecel', 12_300)],
    shifts: [openShift('s')],
    stores: [{ id: 'main', name: 'Main', tipsEnabled: true, cashRounding: 500 }],
  }),
  command('sale.complete', {
    id: 's1',
    shiftId: 's',
    payments: cash(24_500),
    lines: ['soto', 'pecel'].map((itemId) => ({ itemId, quantity: 1 })),
  }),
)
const drawer = (state: State) => shiftExpected(state, openShift('s'))
const refundCommand = (data: object) => command('sale.refund', { saleId: 's1', shiftId: 's', reason: 'Cold', ...data })
const dish = (place: 0 | 1) => refundCommand({ lines: [lines[place]], payments: cash(12_300) })
const voided = refundCommand({ lines, void: true, payments: cash(24_600) })

test.each([
  ['another till added a tip', command('sale.tip', { saleId: 's1', methodId: 'cash', amount: 2_000 }), voided],
  ['another till refunded the other dish', dish(0), dish(1)],
])('a refund is booked as its till paid it out, even if %s', (_what, meanwhile, { data, ...record }) => {
  // `seen` is taken from the state before the other till's change. An empty list is not the same
  // as a missing one: without `seen`, the refund would be worked out from the complete state.
  const given = { ...record, data: { ...data, seen: knownChangeIds(sold, 's1') } }
  const others = run(sold, meanwhile)
  // Compares by how much the refund alone moves the expected cash, with and without the other
  // change. Both must be equal, because the same notes left the drawer.
  expect(drawer(run(others, given)) - drawer(others)).toBe(drawer(run(sold, given)) - drawer(sold))
})

const TAB: Partial<State> = {
  customers: [{ id: 'citra', name: 'Citra' }],
  paymentMethods: ['cash', 'tab'].map((id) => ({ id, name: id, type: id === 'tab' ? 'account' : 'cash' })),
}

test.each([
  ['cash', { amount: 12_925, rounding: 1 }],
  ['tab', { amount: 12_925 }],
])('two tills can refund equal dishes paid by %s without knowing of each other', (methodId, booked) => {
  // Three teas cost 36,930, and 5% service adds 1,847, which makes 38,777. As this doesn't divide
  // by three, the refunds of one tea each are due 12,926, 12,925 and 12,926.
  const sale = run(
    shop({
      items: [item('tea', 12_310)],
      ...TAB,
      stores: [{ id: 'main', name: 'Main', serviceChargeRate: 5 }],
    }),
    command('sale.complete', {
      id: 's1',
      customerId: 'citra',
      payments: [{ methodId, amount: 38_777 }],
      lines: [{ itemId: 'tea', quantity: 3 }],
    }),
  )
  const refund = (id: string, amount: number, seen: string[] = []) =>
    command('sale.refund', {
      id,
      saleId: 's1',
      reason: 'Cold',
      lines: [{ lineId: 1, quantity: 1 }],
      payments: [{ methodId, amount }],
      seen,
    })
  // Both tills believe that theirs is the first refund and hand out 12,926. The second is due
  // 12,925, so cash books the extra 1 as rounding.
  const two = run(sale, refund('elsewhere', 12_926), refund('here', 12_926))
  const refunds = run(two, refund('next', 12_925, ['here'])).sales.slice(1)
  expect(refunds.map(({ total }) => total)).toEqual([12_926, 12_925, 12_926])
  expect(refunds[1]?.payments).toMatchObject([booked])
  // 13,000 is too far from the 12,926 due to be explained by rounding.
  expect(refusal(() => run(two, refund('more', 13_000, ['here'])))).toContain('must total exactly 12926')
})

test('an account gets the odd rupiah of a bill only once if two tills refund half each', () => {
  // Half of 10,001 is rounded to 5,001 for the account, which leaves 9,999 of the 15,000 for cash.
  const halved = ['tab', 'cash'].map((methodId, at) => ({ methodId, amount: [5_001, 9_999][at] }))
  const sale = command('sale.complete', {
    id: 's1',
    customerId: 'citra',
    lines: [{ itemId: 'tea', quantity: 2 }],
    payments: [
      { methodId: 'tab', amount: 10_001 },
      { methodId: 'cash', amount: 19_999 },
    ],
  })
  const half = { saleId: 's1', reason: 'Cold', lines: [{ lineId: 1, quantity: 1 }], payments: halved, seen: [] }
  // The first refund used up the odd rupiah, so the second one returns 5,000 to the account. Cash
  // is then due 10,000, and the 9,999 handed out gives a rounding of -1.
  const refunds = [1, 2].map(() => command('sale.refund', half))
  expect(run(shop(TAB), sale, ...refunds).sales.at(-1)).toMatchObject({
    total: 15_000,
    payments: [{ amount: 5_000 }, { amount: 10_000, rounding: -1 }],
  })
})
