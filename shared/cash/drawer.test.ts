/*
 * Checks which drawer openings are recorded and which are refused. The shared base has an open
 * shift with one cash sale and one sale paid by another method, so that both outcomes can be tried
 * on real operations.
 */
import { expect, test } from 'vitest'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { drawerSummary } from './drawer.ts'

const sale = (id: string, methodId: string) =>
  command('sale.complete', {
    id,
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId, amount: 25_000 }],
  })
const drawer = (data: object) => command('drawer.open', { ...data })
const base = () => run(shop(), command('shift.open', { id: 's1' }), sale('paid', 'cash'), sale('carded', 'edc-bca'))

test('opening the drawer for a sale is recorded once, in the shift of that sale', () => {
  const state = run(
    base(),
    drawer({ origin: 'sale', refId: 'paid' }),
    drawer({ origin: 'no_sale', reason: ' change ' }),
  )
  // Neither opening names a shift, yet both count in `s1`, and the spaces around the reason are
  // gone.
  expect(drawerSummary(state, 's1')).toMatchObject({
    count: 2,
    byOrigin: { sale: 1, refund: 0, cash_move: 0, no_sale: 1 },
    noSale: [{ actor: 'owner', reason: 'change' }],
  })
  // The same sale can't open the drawer a second time.
  expect(refusal(() => run(state, drawer({ origin: 'sale', refId: 'paid' })))).toContain('DRAWER_ALREADY_OPENED')
})

// Each row breaks one rule. `paid` does exist, but as a sale, so it isn't found as a refund.
test.each<[object, string]>([
  [{ origin: 'sale', refId: 'carded' }, 'DRAWER_NO_CASH'],
  [{ origin: 'refund', refId: 'paid' }, 'UNKNOWN_DRAWER_SOURCE: Unknown refund'],
  [
    { origin: 'sale', refId: 'paid', storeId: 'main' },
    'INVALID_DRAWER_OPENING: The shop and shift come from the operation',
  ],
  [{ origin: 'no_sale', refId: 'paid' }, 'INVALID_DRAWER_OPENING: A no-sale opening has no operation'],
  [{ origin: 'no_sale', shiftId: 'gone' }, 'UNKNOWN_SHIFT'],
])('opening the drawer with %o is refused with %s', (data, expected) => {
  expect(refusal(() => run(base(), drawer(data)))).toContain(expected)
})
