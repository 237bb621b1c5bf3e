import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Envelope, RejectedRow } from '../device/envelope.ts'
import { createSaleNews } from './sale-news.ts'

test('a till says what is left of a table that it closed, and what it took for nothing or too much', () => {
  const lines = [{ itemId: 'tea', quantity: 2 }]
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  let state = shop()
  const rejected: RejectedRow[] = []
  const told: string[] = []
  /** What the open receipts say, by the place where they say it. */
  const receipts: Record<string, { innerHTML: string }> = {}
  const part = (selector: string) => (receipts[selector] ??= { innerHTML: '' })
  const news = createSaleNews(
    {
      get state() {
        return state
      },
      envelope: { rejected } as unknown as Envelope,
      money: String,
      toast: (text) => told.push(text),
    },
    {
      document: { querySelector: () => ({ querySelector: part }) } as unknown as Document,
      ticketTotal: () => 30_000,
      paidThoughRemoved: () => '',
      refusedText: () => 'Table 3 was already paid.',
      showRefused: () => ({}),
    },
  )
  news.follow({ id: 's3', number: 'A1-3', change: 0 }, { id: 't3', name: 'Table 4' })
  news.follow({ id: 's1', number: 'A1-1', change: 0 }, { id: 't1', name: 'Table 2' })
  news.follow({ id: 's2', number: 'A1-2', change: 0 }, { id: 't2', name: 'Table 3' })
  expect(told).toEqual([])

  state = run(state, command('sale.complete', { id: 's1', lines: [{ itemId: 'coffee', quantity: 1 }], payments }))
  // Its guests had paid a share elsewhere: the server counts that much as change.
  const notes = [{ methodId: 'cash', amount: 30_000 }]
  state = run(
    state,
    command('sale.complete', { id: 's3', lines: [{ itemId: 'coffee', quantity: 1 }], payments: notes }),
  )
  // A colleague had added a dish.
  state = run(state, command('ticket.save', { id: 't1', name: 'Table 2', lines }))
  rejected.push({ command: command('sale.complete', { id: 's2' }) } as unknown as RejectedRow)
  news.check()
  news.check()
  expect(told).toEqual([
    'Table 4: its guests have paid 5000 too much. Give 5000 back in cash.',
    'Table 2: 30000 still to pay',
    'Table 3 was already paid.',
  ])
  // Where it said that the payment was complete.
  expect(receipts['.receipt-done']?.innerHTML).toContain('Table 3 was already paid.')
  expect(receipts['[data-receipt-news]']?.innerHTML).toContain('Table 2')
})
