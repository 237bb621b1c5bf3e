/*
 * Checks on one shift with mixed rows that drawer cash, method totals and the outside revenue
 * report each count the right ones.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { NOON, openShift, shop } from '../testing/shop.ts'
import { outsideRevenue, pieceCash, pieceMethodAmount } from './pieces.ts'

const cash = (amount: number) => ({ methodId: 'cash', name: 'Cash', type: 'cash', amount })
const card = (amount: number, surcharge = 0) => ({ methodId: 'card', name: 'Card', type: 'card', amount, surcharge })
const piece = (id: string, type: string, amount: number, payments: object[], shiftId: string | null = 'one') => ({
  id,
  type,
  amount,
  payments,
  shiftId,
  at: NOON,
  accountId: 'room',
})

test('deposits and settlements count in the drawer of their shift, and a copied settlement once', () => {
  // The same settlement is in both lists under one id, so counting both would add 150 twice.
  const settlement = { ...piece('s', 'SETTLEMENT', 150, [{ ...cash(150), tendered: 200 }]), customerId: 'budi' }
  const state = {
    ...shop({ shifts: [openShift('one'), openShift('two')] }),
    accountPayments: [settlement],
    valueReceipts: [
      { ...settlement, migrated: true },
      piece('d', 'DEPOSIT', 100, [cash(60), card(40, 2)]),
      piece('r', 'DEPOSIT_REFUND', 30, [cash(30)]),
      piece('p', 'ACCOUNT_POST', 500, []),
      piece('o', 'DEPOSIT', 9, [cash(9)], null),
    ],
  } as unknown as State
  // The settlement adds its amount of 150, not the 200 tendered. Only the cash part of the deposit
  // counts, and the row without a shift is left out.
  expect(pieceCash(state, 'one')).toBe(150 + 60 - 30)
  // The surcharge is included: 40 + 2.
  expect(pieceMethodAmount(state, 'one', 'card')).toBe(42)
  expect([pieceCash(state, 'two'), outsideRevenue(state, { id: 'two' })]).toEqual([0, null])
  // Settlements are left out here, so cash is 60 - 30. Amounts by type are unsigned and cover all
  // methods: the refund shows 30, the deposit its full 100.
  expect(outsideRevenue(state, { id: 'one' })).toEqual({
    cash: 30,
    types: {
      DEPOSIT: { count: 1, amount: 100 },
      DEPOSIT_REFUND: { count: 1, amount: 30 },
      ACCOUNT_POST: { count: 1, amount: 500 },
    },
  })
})
