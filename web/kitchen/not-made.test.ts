import { expect, test } from 'vitest'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { Action } from '../app/client.ts'
import { createPageMemory } from '../app/page-memory.ts'
import { createKitchenVoids } from '../tickets/kitchen-voids.ts'
import { createNotMade } from './not-made.ts'

const lines = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 2, modifierIds: [] }))
const ordered = run(
  shop(),
  command('ticket.save', { id: 't1', name: 'Table 1', lines }),
  command('kitchen.send', { ticketId: 't1' }),
)
const [slip] = ordered.kitchenOrders
const [coffee] = slip?.lines ?? []
const cancelled = run(ordered, command('kitchen.cancel', { id: slip?.id, keys: [coffee?.key] }))

/** A till, and what it shows and does. */
function till(deviceId = 'till-1', isPaying = false) {
  const page = Object.assign(createPageMemory(), { activeStore: 'main' })
  const log: string[] = []
  const world = { state: cancelled as State, news: null as State | null }
  const client = {
    get state() {
      return world.state
    },
    envelope: { deviceId },
    page,
    now: () => NOON,
    networkDown: () => false,
    sync: async () => {
      world.state = world.news ?? world.state
    },
    can: () => true,
    async command(type: string, data: Command['data']) {
      const record = command(type, data)
      world.state = run(world.state, record)
      return record
    },
    showModal: (title: string) => log.push(`asks about ${title}`),
    closeModal() {},
    render() {},
    toast: (text: string) => log.push(text),
  }
  const says = (what: string) => () => log.push(what)
  const voids = createKitchenVoids(client as never, says('asks why') as never)
  const news = createNotMade(client as never, {
    locked: () => false,
    covered: () => false,
    loadTicket(id) {
      Object.assign(page, { currentTicket: id, basket: [...(world.state.tickets[0]?.lines ?? [])] })
    },
    deleteTicket: says('deletes the order'),
    explainVoids: voids.explainVoids,
    showReceipt: says('receipt'),
    sendSheet: says('send'),
    sent: says('sent'),
    payment: { isOpen: () => isPaying, redraw: says('payment again'), checkout: says('pays') },
  })
  const act = (name: keyof typeof news.actions) =>
    (news.actions[name] as Action)({ dataset: { id: 't1' } } as unknown as HTMLElement)
  return {
    news,
    page,
    log,
    world,
    act,
    asksWhy: () => voids.needVoidReason(() => undefined),
    slips: () => world.state.kitchenOrders,
  }
}

test('the till that sent a dish hears that its kitchen cancelled it, and others see it on the order', () => {
  const [own, other] = [till(), till('till-2')]
  for (const { news } of [own, other]) news.session.shown()
  expect([own.log, other.log]).toEqual([['Table 1 · Kitchen cancelled 2 × coffee'], []])
  expect([own, other].map(({ news }) => news.banner() !== false)).toEqual([true, false])
  expect(String(other.news.about('t1') && other.news.mark('t1'))).toBe('Cancelled')
})

test('it is taken off, asked for again or left on the bill, and the payment goes on from there', async () => {
  const [off, again, leave] = [till(), till(), till('till-1', true)]
  for (const { act } of [off, again, leave]) act('not-made')
  await off.act('not-made-off')
  expect(off.page.basket.map(({ id }) => id)).toEqual(['tea'])
  expect(off.page.basketVoidReason).toMatchObject({ reason: 'Cancelled by the kitchen' })
  expect([off.asksWhy(), off.news.mark('t1')]).toEqual([false, undefined])
  await again.act('not-made-again')
  expect([again.slips().at(-1)?.status, again.log.at(-1), again.news.mark('t1')]).toEqual(['new', 'sent', undefined])
  await leave.act('not-made-leave')
  expect([leave.slips().length, leave.log.at(-1), leave.news.mark('t1')]).toEqual([2, 'pays', undefined])
})

test('two waiters who both ask for it again get it once', async () => {
  const { act, world, slips, log } = till()
  act('not-made')
  const id = slips().find(({ status }) => status === 'cancelled')?.id
  world.news = run(cancelled, command('kitchen.answer', { id, again: true }))
  await act('not-made-again')
  expect([slips().length, log.includes('sent')]).toEqual([3, false])
})
