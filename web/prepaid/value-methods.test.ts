/*
 * Checks how prepaid value pays at the checkout, by deposit and by gift card. The first test takes
 * real deposits into the shop state, splits two payment rows over them and runs the result as a
 * sale. The second switches the method of one row back and forth, with a fake card sheet that
 * answers at once.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run } from '../../shared/testing/shop.ts'
import { sell, studio } from '../../shared/testing/studio.ts'
import { changeMethod } from '../checkout/pay-amounts.ts'
import { addRow, type PayMethod, type PayRow, type PaySession } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { createValueMethods } from './value-methods.ts'

const take = (id: string, amount: number, more: object = {}) =>
  command('deposit.take', { id, customerId: 'sari', amount, payments: [{ methodId: 'cash', amount }], ...more })
const order = {
  id: 'o',
  kind: 'order',
  customerId: 'sari',
  dueAt: '2026-03-07T09:30:00.000Z',
  lines: [{ itemId: 'class', quantity: 1 }],
  deposit: { id: 'of-order', amount: 50_000, payments: [{ methodId: 'cash', amount: 50_000 }] },
}
const settings = { ...studio().settings, orders: { enabled: true } } as State['settings']
/**
 * The customer has 200,000 in deposits, but 50,000 of it belongs to the order, so 150,000 is free
 * for other sales.
 */
const state = run(studio({ settings }), command('engagement.save', order), take('a', 100_000), take('b', 50_000))

test('payments by deposit use the oldest one first, and none that belongs to an order', () => {
  const client = {
    state,
    page: { basket: [], customerId: 'sari' },
    t,
    money: String,
    now: () => NOON,
    networkDown: () => false,
  }
  const methods = createValueMethods(client as unknown as Client, {
    sheet: {} as never,
    cards: { open() {} },
    sale: () => ({ lines: [], valueTotal: 0 }),
  })
  expect(methods.methods?.({ lines: [] }).map(({ name }) => name)).toEqual(['Deposit\u00a0· 150000', 'Card'])
  const row = (id: number) => ({ id, methodId: 'value:deposit', amount: 60_000, notes: {} }) as unknown as PayRow
  const rows = [row(1), row(2)]
  const session = { priced: { state }, rows, methods: [], total: 120_000, held: 0 } as unknown as PaySession
  // Each row asks for 60,000. The first leaves 100,000 - 60,000 = 40,000 on deposit a, so the
  // second takes that and the other 20,000 from b. A split that ignored the earlier row would
  // spend the same part of a twice.
  const payments = rows.flatMap(
    (row) => methods.splitPayment?.({ methodId: row.methodId, amount: row.amount }, session, row) ?? [],
  )
  expect(payments.map(({ depositId, amount }) => [depositId, amount])).toEqual([
    ['a', 60_000],
    ['a', 40_000],
    ['b', 20_000],
  ])
  // 200,000 is more than the free 150,000, even before the other rows are counted.
  expect(methods.missing?.({ ...row(3), amount: 200_000 }, session)).toBe(t('error.DEPOSIT_INSUFFICIENT'))
  // The shop has to accept the split too: the three parts add up to the 120,000 of this sale.
  expect(() => run(state, sell([{ itemId: 'tea', quantity: 8 }], payments))).not.toThrow()
})

test('a payment changed from a gift card to cash and back asks for the card again', () => {
  let asked = 0
  const session = {
    priced: { state },
    rows: [],
    basket: [],
    total: 50_000,
    held: 0,
    extras: [],
    methods: [],
    rounding: null,
  } as unknown as PaySession
  const client = { state, page: { basket: [] }, t, networkDown: () => false }
  const methods = createValueMethods(client as unknown as Client, {
    sheet: { session: () => session, paint() {} } as never,
    cards: {
      open({ onPick }) {
        asked += 1
        // The number in `ref` shows which request the card came from.
        onPick?.({ ref: `card-${asked}`, last4: '1234', balance: 80_000, units: 0 })
      },
    },
    sale: () => ({ lines: [], valueTotal: 0 }),
  })
  const [card, cash] = [
    { id: 'value:card', type: 'prepaid' },
    { id: 'cash', type: 'cash' },
  ] as PayMethod[]
  const row = addRow(session, 'cash', 50_000)
  // The row starts as cash, so the first step asks and gets `card-1`. Choosing the same method
  // again doesn't ask, and cash drops the card, so the last step asks a second time.
  for (const method of [card, card, cash, card]) {
    changeMethod(session, row, method as PayMethod)
    methods.onMethodChosen?.(row, session)
  }
  expect([asked, methods.paymentData?.(row, session).code]).toEqual([2, 'card-2'])
})
