/*
 * Follows five sales on one till and checks which messages appear after the shop has answered. The
 * sales are announced first, then `state` and `rejected` are changed as a sync would do, and
 * `showAnswers` compares the two. The stubs collect toasts in `messages` and receipt texts in
 * `receipts`.
 */
import { expect, test } from 'vitest'
import { command, openShift, run, shop } from '../../shared/testing/shop.ts'
import type { Envelope, RejectedRow } from '../device/envelope.ts'
import { createSaleNews } from './sale-news.ts'

test('a till reports overpaid sales, refused sales and new amounts to pay after a sync', () => {
  const lines = [{ itemId: 'tea', quantity: 2 }]
  const coffee = (id: string, amount: number) =>
    command('sale.complete', {
      id,
      lines: [{ itemId: 'coffee', quantity: 1 }],
      payments: [{ methodId: 'cash', amount }],
      shiftId: 'shift-1',
    })
  const open = shop({ shifts: [openShift('shift-1')] })
  let state = open
  const rejected: RejectedRow[] = []
  const messages: string[] = []
  /** The texts on open receipts, by selector. */
  const receipts: Record<string, { innerHTML: string }> = {}
  // Returns the same object for a selector each time, so a text written to it can be read at the
  // end.
  const part = (selector: string) => (receipts[selector] ??= { innerHTML: '' })
  const news = createSaleNews(
    {
      // A getter, because `state` is reassigned below and the news must see the latest one.
      get state() {
        return state
      },
      get envelope() {
        return { state, rejected } as unknown as Envelope
      },
      // Without a shift of its own, the till takes the sales to be in a colleague's drawer, so the
      // messages name Ana.
      currentShift: () => undefined,
      money: String,
      toast: (text) => messages.push(text),
    },
    {
      document: { querySelector: () => ({ querySelector: part }) } as unknown as Document,
      ticketTotal: () => 30_000,
      paidThoughRemoved: () => '',
      refusedText: () => 'Table 3 was already paid.',
      showRefused: () => ({}),
    },
  )
  news.followSale({ id: 's3', number: 'A1-3', change: 0 }, { id: null, name: '' })
  news.followSale({ id: 's4', number: 'A1-4', change: 5_000 }, { id: null, name: 'Table 4' })
  news.followSale({ id: 's1', number: 'A1-1', change: 0 }, { id: 't1', name: 'Table 2' })
  news.followSale({ id: 's2', number: 'A1-2', change: 0 }, { id: 't2', name: 'Table 3' })
  news.followSale({ id: 'voided', number: 'A1-5', change: 0 }, { id: null, name: '' })
  // `followSale` only schedules the check with a timer, so nothing has been shown yet.
  expect(messages).toEqual([])

  // Sale s4 pays 40 000 for a coffee of 25 000. Of the 15 000 change, 5 000 was given at once,
  // which leaves 10 000 to return.
  state = run(open, coffee('s3', 25_000), coffee('s4', 40_000), coffee('s1', 25_000))
  // A share was paid at another till.
  state = { ...state, sales: state.sales.map((sale) => (sale.id === 's3' ? { ...sale, sharesBack: 5_000 } : sale)) }
  // A colleague has added a dish.
  state = run(state, command('ticket.save', { id: 't1', name: 'Table 2', lines }))
  // #A1-3 was refused first, and accepted later.
  for (const id of ['s2', 's3']) rejected.push({ command: command('sale.complete', { id }) } as unknown as RejectedRow)
  // The guests of this sale already have their money back, so no message is expected for it.
  const resolution = { how: 'returned' }
  rejected.push({ command: command('sale.complete', { id: 'voided' }), resolution } as unknown as RejectedRow)
  news.showAnswers()
  // A sale is dropped once it has been reported, so the second call adds no messages.
  news.showAnswers()
  expect(messages).toEqual([
    '#A1-3: its guests have paid 5000 too much. Give 5000 back in cash. The cash comes out of the drawer of Ana.',
    'Table 4: its guests have paid 10000 too much. Give 10000 back in cash. The cash comes out of the drawer of Ana.',
    'Table 2: 30000 still to pay',
    'Table 3 was already paid.',
  ])
  // Replaces the message that the payment is complete.
  expect(receipts['.receipt-done']?.innerHTML).toContain('Table 3 was already paid.')
  // All sales share one stubbed receipt here, so this place holds the last warning, the one for
  // Table 2.
  expect(receipts['[data-receipt-news]']?.innerHTML).toContain('Table 2')
})
