/*
 * Checks the amounts in a receipt's chat message, row by row and in order. The tax tests complete
 * a real sale by command, so the tax calculation is covered along with the wording, and the
 * settlement test puts its row into the state directly. Both then go through amounts, which
 * renders the message and cuts out the part with the totals.
 */
import { expect, test } from 'vitest'
import { receiptRecord } from '../../shared/documents/record.ts'
import type { Tax } from '../../shared/schemas/catalogue.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import { withPresentation } from './paper.ts'
import { whatsappText } from './whatsapp-text.ts'

/** The amounts of a message, between its two rules and the thanks. */
function amounts(state: State, id: string): string[] {
  const text = withPresentation(state, null, (paper) => {
    const sale = receiptRecord(state, id, paper.words)
    return sale ? whatsappText(paper, sale) : ''
  })
  // The parts are the header, the items and the totals. This needs both rules, and the message
  // prints the second only if there are lines. The first blank line ends the totals, because the
  // message puts one before its footer.
  const [, , totals = ''] = text.replaceAll('\u00a0', ' ').split(/^-+$/m)
  return totals.split('\n\n')[0]?.trim().split('\n') ?? []
}

const tax = (id: string, rate: number, overrides: Partial<Tax> = {}): Tax => ({
  id,
  name: id,
  rate,
  included: false,
  ...overrides,
})

test('a receipt message lists each tax, and marks those that the prices include', () => {
  // PPN is inside the price: 111.000 × 11 / 111 = 11.000. Luxury comes on top: 2,5% of 111.000 =
  // 2.775, so the total is 113.775. Its label already contains the rate, which must not be printed
  // twice.
  const taxes = [tax('PPN', 11, { included: true }), tax('Luxury', 2.5, { receiptLabel: 'PPnBM 2,5%' })]
  const items = [item('ring', 111_000, { taxIds: ['PPN', 'Luxury'] })]
  const payments = [{ methodId: 'cash', amount: 113_775 }]
  const sold = run(
    shop({ taxes, items }),
    command('sale.complete', { id: 's1', lines: [{ itemId: 'ring', quantity: 1 }], payments }),
  )
  expect(amounts({ ...sold, settings: { ...sold.settings, receiptLanguage: 'id' } }, 's1')).toEqual([
    'Subtotal: Rp 111.000',
    'PPN 11% (termasuk): Rp 11.000',
    'PPnBM 2,5%: Rp 2.775',
    '*TOTAL: Rp 113.775*',
    'Cash: Rp 113.775',
  ])
})

test('a receipt message never marks a tax as included that is added to the prices', () => {
  // Neither tax is marked as included, but the store's prices include PB1: 11.000 holds 1.000 of
  // it. Luxury is still added, 20% of 100.000, so the total is 111.000 + 20.000.
  const taxes = [tax('Luxury', 20), tax('PB1', 10, { kind: 'pb1' })]
  const items = [item('ring', 100_000, { taxIds: ['Luxury'] }), item('coffee', 11_000, { taxIds: ['PB1'] })]
  const stores = [{ id: 'main', name: 'Main', pricesInclude: 'all' as const }]
  const lines = ['ring', 'coffee'].map((itemId) => ({ itemId, quantity: 1 }))
  const payments = [{ methodId: 'cash', amount: 131_000 }]
  const sold = run(shop({ taxes, items, stores }), command('sale.complete', { id: 's1', lines, payments }))
  expect(amounts({ ...sold, settings: { ...sold.settings, receiptLanguage: 'id' } }, 's1')).toEqual([
    'Subtotal: Rp 111.000',
    'Luxury 20%: Rp 20.000',
    'Termasuk PB1 10%: Rp 1.000',
    '*TOTAL: Rp 131.000*',
    'Cash: Rp 131.000',
  ])
})

test('the message for an account’s payment shows only the total and the payment', () => {
  const payments = [{ methodId: 'cash', name: 'Cash', type: 'cash', amount: 100_000 }]
  const row = { id: 'p1', type: 'SETTLEMENT', amount: 100_000, balanceAfter: 0, payments }
  const state = { ...shop(), accountPayments: [row] } as unknown as State
  // A subtotal or tax row would stand before the total and shift these two. Rows after them are
  // not compared.
  expect(amounts(state, 'p1').slice(0, 2)).toEqual(['*TOTAL: Rp 100.000*', 'Cash: Rp 100.000'])
})
