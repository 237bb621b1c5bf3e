/*
 * Checks how tills tell of dishes that the kitchen cancelled: by a message, a banner and marks on
 * the order. The tests start from one order of 2 coffees and 2 teas that was sent to the kitchen.
 * `till` wraps it in a minimal client whose log records messages and opened orders or receipts in
 * sequence.
 */
import { expect, test } from 'vitest'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { createNotMade } from './not-made.ts'

const lines = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 2, modifierIds: [] }))
const ordered = run(
  shop(),
  command('ticket.save', { id: 't1', name: 'Table 1', lines }),
  command('kitchen.send', { ticketId: 't1' }),
)
const [slip] = ordered.kitchenOrders
/**
 * Cancels the coffee only, the first line of the slip. The tea stays, so tests can tell a marked
 * line from an unmarked one.
 */
const cancel = command('kitchen.cancel', { id: slip?.id, keys: [slip?.lines[0]?.key] })
const payments = [{ methodId: 'cash', amount: 200_000 }]

/** A till with a log of its messages, and of what it opens. */
function till(deviceId = 'till-1', state = run(ordered, cancel)) {
  const page = Object.assign(createPageMemory(), { activeStore: 'main' })
  const log: string[] = []
  const client = { state, envelope: { deviceId }, page, now: () => NOON, toast: (text: string) => log.push(text) }
  const news = createNotMade({ ...client, render() {}, navigate() {} } as never, {
    loadTicket: (id) => log.push(`opens ${id}`),
    showReceipt: (id) => log.push(`receipt ${id}`),
    payment: { isOpen: () => true, redraw: () => log.push('payment again') },
  })
  const open = (id: string) => news.actions['not-made']({ dataset: { id } } as unknown as HTMLElement)
  return { news, page, log, open, warns: () => news.banner() !== false }
}

test('a dish that the kitchen cancelled is announced on the till that sent it, and marked on others', () => {
  const [own, other] = [till(), till('till-2')]
  for (const { news } of [own, other]) news.session.afterRender()
  expect([own.log, other.log]).toEqual([['Table 1 · Kitchen cancelled 2 × coffee'], []])
  expect([own.warns(), other.warns()]).toEqual([true, false])
  expect(String(other.news.cancelledNotice('t1') && other.news.cancelledMark('t1'))).toBe('Cancelled')
})

test('a cancelled dish is announced until somebody opens its order, and marked there until it is taken off', () => {
  const { news, page, log, open, warns } = till()
  expect(warns()).toBe(true)
  open('t1')
  // The log holds no message here, since `afterRender` wasn't called. Opening the order ends the
  // banner but not the mark.
  expect([log, warns(), news.cancelledMark('t1')]).toEqual([['opens t1'], false, 'Cancelled'])
  const [coffee, tea] = lines
  Object.assign(page, { currentTicket: 't1', ticketLines: lines, basket: [coffee, tea, { ...coffee, id: 'more' }] })
  // The mark belongs to the cancelled line, not to the dish: `more` is coffee too, but was added
  // later.
  expect([0, 1, 2].map((at) => news.lineMark(at) !== false)).toEqual([true, false, false])
  page.basket = lines.slice(1)
  expect(news.cancelledMark('t1')).toBeUndefined()
})

test('the notice of a cancelled dish opens the receipt if the dish was paid', () => {
  const paid = run(ordered, command('sale.complete', { id: 's1', ticketId: 't1', lines, payments }), cancel)
  const { log, open, warns } = till('till-1', paid)
  expect(warns()).toBe(true)
  // The notice now carries the id of the sale, `s1`, instead of the order's.
  open('s1')
  expect([log, warns()]).toEqual([['receipt s1'], false])
})
