import { expect, test } from 'vitest'
import type { SaleRow } from '../../../shared/sale/receipt-rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, item, NOON, run, shop } from '../../../shared/testing/shop.ts'
import type { Action } from '../../app/client.ts'
import { createPageMemory } from '../../app/page-memory.ts'
import { plainText } from '../../ui/html.ts'
import { createUnsent } from './unsent.ts'

const line = (itemId: string) => ({ id: itemId, itemId, quantity: 1, modifierIds: [] })
const restaurant = (config = {}) =>
  shop({
    settings: { plugins: { production: { enabled: true, config } } } as unknown as State['settings'],
    stations: [{ id: 'kitchen', name: 'Kitchen' }],
    items: [
      item('soup', 30_000),
      item('rice', 20_000),
      item('water', 5_000, { ext: { production: { stationIds: [] } } }),
    ],
  })
const table = (...ids: string[]) => command('ticket.save', { id: 't1', name: 'Table 1', lines: ids.map(line) })

/** A till that pays for a table. */
function till(state: State) {
  const page = Object.assign(createPageMemory(), { activeStore: 'main', currentTicket: 't1' })
  page.basket = [...(state.tickets[0]?.lines ?? [])]
  const sent: string[] = []
  const client = { state, page, now: () => NOON, render() {}, networkDown: () => false, sync: async () => {} }
  const unsent = createUnsent(client as never, {
    sendTicket: (id) => sent.push(id),
    sendSale: (id) => sent.push(id),
    payment: { redraw() {} },
  })
  const read = (markup: ReturnType<typeof unsent.banner>) => (markup ? plainText(markup) : '')
  return {
    sent,
    order: (id: string) => page.basket.push(line(id)),
    /** Somebody takes a dish off the menu. */
    remove(id: string) {
      client.state = run(client.state, command('entity.delete', { id }, { entity: 'items' }))
    },
    refund(lineId: number) {
      const data = { saleId: 's1', lines: [{ lineId, quantity: 1 }], reason: 'Wrong table' }
      client.state = run(client.state, command('sale.refund', data))
    },
    /** Another till marks a dish, which is known here from the next sync on. */
    soldOutElsewhere(itemId: string) {
      const pause = command('availability.pause', { storeId: 'main', itemId, until: 'endOfDay' })
      client.sync = async () => {
        client.state = run(client.state, pause)
        client.sync = async () => {}
      }
    },
    asks: () => read(unsent.payment.headline?.(undefined as never) ?? false),
    banner: () => read(unsent.banner()),
    say: (answer: 'unsent-send' | 'unsent-served', id: string) =>
      (unsent.actions[answer] as Action)({ dataset: { id } } as unknown as HTMLElement),
    pay() {
      const payments = [{ methodId: 'cash', amount: 100_000 }]
      client.state = run(
        client.state,
        command('sale.complete', { id: 's1', ticketId: 't1', lines: page.basket, payments }),
      )
      const sale = client.state.sales.at(-1) as SaleRow
      unsent.watcher.paid({ sale, paid: 0, change: 0, table: { id: 't1', name: 'Table 1' } })
    },
  }
}

test('a table says at its payment what becomes of dishes that no cook heard of, or is asked once more', async () => {
  const partly = run(restaurant(), table('soup', 'water'), command('production.send', { ticketId: 't1' }))
  const [silent, served, sends] = [0, 1, 2].map(() => till(run(partly, table('soup', 'water', 'rice')))) as [
    ReturnType<typeof till>,
    ReturnType<typeof till>,
    ReturnType<typeof till>,
  ]
  expect(silent.asks()).toMatch(/Not sent to the kitchen1 × rice/)
  await served.say('unsent-served', 't1')
  await sends.say('unsent-send', 't1')
  expect([served.asks(), sends.sent]).toEqual(['', ['t1']])
  for (const one of [silent, served, sends]) one.pay()
  expect([served.banner(), served.sent]).toEqual(['', []])
  silent.remove('rice')
  expect(silent.banner()).toContain('Table 1 has paid. Not sent to the kitchen: 1 × rice')
  await silent.say('unsent-send', 's1')
  expect([silent.banner(), silent.sent]).toEqual(['', ['s1']])
})

test('a dish that is given back is not asked for', () => {
  const paying = till(run(restaurant(), table('rice', 'soup')))
  paying.pay()
  paying.refund(1)
  expect(paying.banner()).toContain('Not sent to the kitchen: 1 × soup')
  paying.refund(2)
  expect(paying.banner()).toBe('')
})

test('what ran out since a table paid is named before it is sent', async () => {
  const paying = till(run(restaurant(), table('soup')))
  paying.pay()
  paying.soldOutElsewhere('soup')
  await paying.say('unsent-send', 's1')
  expect([paying.banner(), paying.sent]).toEqual([expect.stringContaining('Sold out meanwhile: 1 × soup'), []])
  await paying.say('unsent-send', 's1')
  expect([paying.banner(), paying.sent]).toEqual(['', ['s1']])
})

test('guests who had their dishes, and order more before they pay, are asked about that too', () => {
  const paying = till(run(restaurant(), table('rice')))
  paying.say('unsent-served', 't1')
  paying.order('soup')
  expect(paying.asks()).toContain('1 × soup')
  paying.pay()
  expect(paying.banner()).toContain('1 × soup')
})

test('nobody is asked where no station makes it, or where all that is paid goes to the kitchen', () => {
  const [water, counter] = [
    till(run(restaurant(), table('water'))),
    till(run(restaurant({ sendOnPayment: true }), table('soup'))),
  ]
  for (const one of [water, counter]) {
    expect(one.asks()).toBe('')
    one.pay()
    expect(one.banner()).toBe('')
  }
  expect([water.sent, counter.sent]).toEqual([[], ['s1']])
})
