/*
 * Checks that a till limited to one shop computes the same balances as the full state. The rows
 * are split over two shops, `withLedgerOfShops` reduces them to one, and `prepaidWindow` then
 * replaces the value receipts and adds its own carried figures to the history.
 */
import { expect, test } from 'vitest'
import { prepaidWindow } from '../prepaid/window.ts'
import type { State } from '../state/model.ts'
import { CARDS, CUSTOMERS, prepaidMonths } from '../testing/prepaid-months.ts'
import { cardAccount } from '../value/cards.ts'
import { receivableBalance } from '../value/ledger.ts'
import { prepaidBalance, unitsBalance } from '../value/lots.ts'
import { withLedgerOfShops } from './own-shops.ts'

const LATER = '2027-01-01T00:00:00.000Z'

type Row = Record<'id' | 'saleId' | 'originalSaleId' | 'storeId', string | undefined>

/** Moves half of the rows to another shop. A refund stays with its sale. */
function inTwoShops(rows: readonly object[] = []): object[] {
  return (rows as readonly Row[]).map((row) => {
    const id = row.originalSaleId ?? row.saleId ?? row.id ?? ''
    // The sum of the character codes makes the split repeatable: "a1" gives 97 + 49 = 146, which
    // is even and goes to `annex`; "a2" gives 147 and goes to `main`.
    const isOdd = [...id].reduce((sum, sign) => sum + sign.charCodeAt(0), 0) % 2
    return 'storeId' in row ? { ...row, storeId: isOdd ? 'main' : 'annex' } : row
  })
}

test.each([1, 2])('a till of one store has the customer balances of all stores (seed %i)', (seed) => {
  const { server } = prepaidMonths(seed)
  const { sales, valueReceipts } = server
  const whole = { ...server, sales: inTwoShops(sales), valueReceipts: inTwoShops(valueReceipts) } as State
  const own = withLedgerOfShops(whole, whole, ['annex'], ({ storeId }) => storeId === 'annex')
  const value = prepaidWindow(whole, own, { from: '' })
  const history = {
    ...own.history,
    cards: value?.cards,
    prepaidCarry: { ...own.history?.prepaidCarry, ...value?.carry },
  }
  const onDevice = { ...own, valueReceipts: value?.valueReceipts, history } as State
  // If no sale had been left out, equal balances would prove nothing.
  expect(onDevice.sales.length).toBeLessThan(whole.sales.length)
  for (const account of [...CUSTOMERS.map((id) => `cust:${id}`), ...CARDS.map(cardAccount)]) {
    const figures = (state: State) => [
      receivableBalance(state, account),
      prepaidBalance(state, account, LATER),
      unitsBalance(state, account, LATER),
    ]
    // The account is part of both values so that a failure names it.
    expect([account, figures(onDevice)]).toEqual([account, figures(whole)])
  }
})
