/*
 * Tests what the payment page says about dishes that weren't sent to the kitchen, and which sends
 * follow from a tap and from the payment. Real commands run against a small restaurant to produce
 * the state, and `till` wraps that state in a minimal client with a basket. The ids of requested
 * slips are collected in one list, so the tests can check both what was sent and in which order.
 */
import { expect, test } from 'vitest'
import type { SaleRow } from '../../../shared/receipts/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, item, NOON, run, shop } from '../../../shared/testing/shop.ts'
import { createPageMemory } from '../../client/page-memory.ts'
import { plainText } from '../../ui/html.ts'
import { createUnsent } from './unsent.ts'

const line = (itemId: string) => ({ id: itemId, itemId, quantity: 1, modifierIds: [] })
/**
 * Soup and rice name no station of their own, while the empty list of water means that no station
 * prepares it.
 */
const restaurant = shop({
  settings: {
    plugins: { production: { enabled: true, config: { sendOnPayment: true } } },
  } as unknown as State['settings'],
  stations: [{ id: 'kitchen', name: 'Kitchen' }],
  items: [
    item('soup', 30_000),
    item('rice', 20_000),
    item('water', 5_000, { ext: { production: { stationIds: [] } } }),
  ],
})
/**
 * Saves the whole table each time, so adding rice to soup and water means passing all three.
 */
const table = (...ids: string[]) => command('ticket.save', { id: 't1', name: 'Table 1', lines: ids.map(line) })
const send = (data = {}) => command('production.send', { ticketId: 't1', ...data })

/** A till that pays for a table, and what it asks of the kitchen. */
function till(state: State) {
  // The basket is a new array, so `order` adds a dish to it without changing the lines of the
  // saved ticket.
  const page = Object.assign(createPageMemory(), { activeStore: 'main', currentTicket: 't1' })
  page.basket = [...(state.tickets[0]?.lines ?? [])]
  // Holds ticket ids and sale ids alike: `t1` comes from `sendTicket`, `s1` from `sendSale`.
  const sent: string[] = []
  const client = { state, page, now: () => NOON, networkDown: () => false }
  const unsent = createUnsent(client as never, {
    sendTicket: (id) => sent.push(id),
    sendSale: (id) => sent.push(id),
    payment: { redraw() {} },
  })
  return {
    sent,
    // Pushes in place on purpose: the sent basket is recognized by identity, so a new array would
    // no longer count as the one that was sent.
    order: (id: string) => page.basket.push(line(id)),
    reads() {
      const markup = unsent.payment.headline?.(undefined as never)
      return markup ? plainText(markup) : ''
    },
    send: () => unsent.actions['unsent-send']({ dataset: { id: 't1' } } as unknown as HTMLElement),
    pay: () =>
      unsent.watcher.paid({ sale: { id: 's1' } as SaleRow, paid: 0, change: 0, table: { id: 't1', name: 'Table 1' } }),
  }
}

// Two tills share each state: one pays without a tap, the other taps the button and no longer
// shows the notice.
test.each([
  ['a dish that was never sent', run(restaurant, table('soup', 'water'), send(), table('soup', 'water', 'rice'))],
  ['a dish on hold', run(restaurant, table('soup', 'rice'), send({ hold: ['rice'] }))],
])('the payment page lists %s as not sent to the kitchen, and sends nothing by itself', (_name, state) => {
  const [silent, sends] = [till(state), till(state)]
  expect(silent.reads()).toMatch(/Not sent to the kitchen1 × rice/)
  silent.pay()
  expect(silent.sent).toEqual([])
  sends.send()
  expect([sends.reads(), sends.sent]).toEqual(['', ['t1']])
})

// Rice is only in the basket, not in the saved ticket. The tap sends `t1` and remembers the
// basket, and therefore the payment sends `s1` too.
test('a dish added during the payment is sent to the kitchen with the sale', () => {
  const paying = till(run(restaurant, table('soup'), send()))
  expect(paying.reads()).toBe('')
  paying.order('rice')
  expect(paying.reads()).toContain('1 × rice')
  paying.send()
  paying.pay()
  expect(paying.sent).toEqual(['t1', 's1'])
})

test('the payment page doesn’t list dishes without a station as not sent', () => {
  expect(till(run(restaurant, table('water'))).reads()).toBe('')
})

// Soup was never sent, yet it's unsent in both the saved lines and the basket, so the difference
// is empty. Ordering rice leaves a difference of 1.
test('the payment page lists only newly added dishes as not sent if the server is a third-party one', () => {
  const paying = till({ ...run(restaurant, table('soup')), thirdParty: true })
  expect(paying.reads()).toBe('')
  paying.order('rice')
  expect(paying.reads()).toMatch(/Not sent to the kitchen1 × riceSave the ticket with “Save & send” first.$/)
})
