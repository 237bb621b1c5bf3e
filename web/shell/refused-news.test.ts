/*
 * Follows one refused sale and one refused share through the banner and the toasts. Real commands
 * build the shop's state, while the refusals and the client are plain objects that the test
 * changes between calls. The steps depend on each other, since the news object remembers which
 * refusals it has shown or announced.
 */
import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import type { RejectedRow } from '../device/envelope.ts'
import { resolveMoney } from '../device/refused/refused-money.ts'
import { createRefusedNews } from './refused-news.ts'

test('a refused payment for a merged and paid table says how much to give back, until it is settled', () => {
  const order = (id: string, itemId: string) =>
    command('ticket.save', { id, name: `Table ${id}`, lines: [{ id: itemId, itemId, quantity: 1 }] })
  const open = run(shop(), order('1', 'coffee'), order('2', 'tea'))
  const joined = run(open, command('ticket.merge', { ids: ['1', '2'], targetId: '1' }))
  const [bill] = joined.tickets
  const paying = { id: 's1', ticketId: bill?.id, lines: bill?.lines, payments: [{ methodId: 'cash', amount: 40_000 }] }
  const state = run(joined, command('sale.complete', paying))
  // Takes its lines from the state before the merge, like a till that still has table 2 open.
  const late = command('sale.complete', { id: 's2', ticketId: '2', lines: open.tickets[1]?.lines, payments: [] })
  const sale = { total: 15_000, cash: 15_000, storeId: null, shiftId: null }
  const refused = { id: 'r1', code: 'UNKNOWN_TICKET', command: late, sale, table: 'Table 2' } as unknown as RejectedRow
  // A share isn't a completed sale, so it is announced by a toast, while the refused sale above
  // appears only in the banner.
  const share = {
    ...refused,
    id: 'r2',
    command: command('ticket.pay', { ticketId: '2' }),
    part: { amount: 5_000 },
  }
  const page = { basket: [] as unknown[] }
  const told: unknown[][] = []
  let locked = true
  const client = {
    state,
    page,
    money: String,
    toast: (...said: unknown[]) => told.push(said),
    envelope: { rejected: [refused] },
  }
  const news = createRefusedNews(client as unknown as Client, { locked: () => locked, open() {} })

  const giveBack = 'Table 2 was already paid or closed at another till. Give 15000 back'
  // A filled basket holds back a new banner. Once the basket was empty and the banner has
  // appeared, filling it again doesn't hide it.
  page.basket.push({ itemId: 'tea' })
  expect(news.banner()).toBe(false)
  page.basket.pop()
  expect(String(news.banner())).toContain(giveBack)
  page.basket.push({ itemId: 'tea' })
  expect(String(news.banner())).toContain(giveBack)
  client.envelope.rejected = resolveMoney([refused], 'r1', 'returned', 'ana', '')
  expect(news.banner()).toBe(false)

  client.envelope.rejected = [share as unknown as RejectedRow]
  // The second call adds no toast, because the id r2 is already remembered.
  news.announceNew()
  news.announceNew()
  const text = expect.stringContaining('Table 2 was already paid or closed at another till. Give 5000 back')
  // Settling money needs a signed-in member.
  expect(told).toEqual([[text, { error: true }]])
  // With a negative amount, even a completed sale gets a toast, which names 5000 without the sign.
  const gaveBack = { ...refused, id: 'r3', sale: { ...sale, cash: -5_000, taken: -5_000 } }
  client.envelope.rejected = [gaveBack as unknown as RejectedRow]
  news.announceNew()
  expect(told[1]?.[0]).toContain('5000 is still to be settled')
  locked = false
  expect(news.noticeOptions()).toHaveProperty('action')
})
