import { expect, test } from 'vitest'
import { accountStatement } from '../accounts/statement.ts'
import { lineDetail, lineTitle } from '../documents/statement.ts'
import type { State } from '../state/model.ts'
import { command, item, run, shop } from '../testing/shop.ts'
import { customerNameIn } from './describe-move.ts'

const day = (number: number) => ({ at: `2026-03-${String(number).padStart(2, '0')}T04:00:00.000Z` })
/**
 * Keeps the last part of a key and appends the parameter values, so a key ending in `.partOf` with
 * `Rp 50` reads `partOf Rp 50`.
 */
const words = (key: string, params: object = {}) => [key.split('.').at(-1), ...Object.values(params)].join(' ')
const money = (amount: number) => `Rp ${amount}`

const start = shop({
  customers: [{ id: 'weber', name: 'Anna Weber' }],
  categories: [{ id: 'rooms', name: 'Rooms' }],
  items: [
    item('night', 100, { name: 'Night', categoryId: 'rooms' }),
    item('tea', 20, { name: 'Tea', soldByWeight: true }),
    item('wine', 2, { name: 'Wine', variants: [{ id: 'bottle', name: 'Bottle', price: 10 }] }),
  ],
  paymentMethods: [
    { id: 'cash', name: 'Cash', type: 'cash', active: true },
    { id: 'room', name: 'Room', type: 'account', active: true },
  ],
} as unknown as Partial<State>)

const sale = (id: string, lines: object[], amount: number, accountId: string) =>
  ({ id, number: `A-${id}`, lines, payments: [{ methodId: 'room', amount, accountId }] }) as object

test('a statement shows the total of a receipt that was charged only in part', () => {
  // Five bottles at the variant's price of 10 make 50. The account pays 35 and cash 15, and
  // because 35 is less than all payments the line also names the total.
  const split = sale('9', [{ itemId: 'wine', variantId: 'bottle', quantity: 5 }], 35, 'villa')
  const payments = [{ methodId: 'cash', amount: 15 }, ...(split as { payments: object[] }).payments]
  const state = run(
    start,
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa 3' }),
    command('sale.complete', { ...split, payments } as never),
  )
  const [line] = accountStatement(state, 'villa').lines
  expect([line && lineDetail(line, words, money), line?.amount]).toEqual(['5× Wine · Bottle · partOf Rp 50', 35])
})

test('the statement of an agency names the guest and the items of each charge', () => {
  // The villa is charged 210 in one payment, but its route sends the category `rooms` to the
  // agency. That splits it into 200 for two nights and 10 for half a unit of tea, and closing the
  // villa carries the 10 over as well.
  const state = run(
    start,
    command('account.open', { id: 'agency', kind: 'agent', label: 'Bali Tours' }, day(1)),
    command('account.open', {
      id: 'villa',
      kind: 'folio',
      label: 'Villa 3',
      customerId: 'weber',
      routes: [{ categoryId: 'rooms', accountId: 'agency' }],
    }),
    command(
      'sale.complete',
      sale(
        '1',
        [
          { itemId: 'night', quantity: 2 },
          { itemId: 'tea', quantity: 0.5 },
        ],
        210,
        'villa',
      ) as never,
      day(2),
    ),
    command(
      'sale.refund',
      {
        saleId: '1',
        lines: [{ lineId: 1, quantity: 1 }],
        payments: [{ methodId: 'room', amount: 100, accountId: 'agency' }],
        reason: 'Left early',
      },
      day(3),
    ),
    command('account.post', { accountId: 'agency', amount: 50, reference: 'TRIP-7', label: 'Snorkelling' }, day(4)),
    command('account.close', { id: 'villa', reason: 'Voucher 118', carryTo: { accountId: 'agency' } }, day(5)),
    command(
      'account.settle',
      { accountId: 'agency', amount: 60, payments: [{ methodId: 'cash', amount: 60 }] },
      day(6),
    ),
  )
  const read = (id: string) =>
    accountStatement(state, id).lines.map((line) => [
      lineTitle(line, words),
      lineDetail(line, words, money),
      line.amount,
    ])
  // A quantity of 1 is left out, hence plain `Night` for the refund. The guest's name follows
  // `Villa 3` because the label doesn't contain it.
  expect(read('agency')).toEqual([
    ['charge A-1', 'from Villa 3 (Anna Weber) · 2× Night', 200],
    ['refund A-1', 'from Villa 3 (Anna Weber) · Night', -100],
    ['charge', 'Snorkelling', 50],
    ['carry', 'from Villa 3 (Anna Weber) · Voucher 118', 10],
    ['settlement', 'Cash', -60],
  ])
  // Nights paid by the agency aren't on the guest's bill.
  expect(read('villa')).toEqual([
    ['charge A-1', '0,5× Tea', 10],
    ['carry', 'to Bali Tours · Voucher 118', -10],
  ])
})

test('customerNameIn finds the customer of an order by ticketId', () => {
  // With no account, customer or deposit in the data, the lookup falls through to the order.
  const state = shop({ engagements: [{ id: 'o1', customerName: 'Made' }] } as never)
  expect(customerNameIn(state, { ticketId: 'o1' })).toBe('Made')
})
