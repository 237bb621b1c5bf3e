/*
 * Runs two tills against one in-memory shop server and checks that a bill split and paid offline
 * still gets through after the other till changed the same ticket. Each till queues commands
 * through its own engine, and the two learn of each other's work only through the server when they
 * sync. Both tests therefore sync the shared ticket first, take budi offline, let ayu's change
 * reach the server, and only then let budi split, pay and reconnect.
 */
import { expect, test } from 'vitest'
import { memoryJournal } from '../../../server/journal.ts'
import { createShopServer } from '../../../server/server.ts'
import { serverFetch } from '../../../server/test-fetch.ts'
import type { Command } from '../../../shared/state/command.ts'
import { command, NOON, shop } from '../../../shared/testing/shop.ts'
import { expectedMarks } from '../../../shared/tickets/ticket-record.ts'
import { openSyncingTill } from '../sync/fake-window.ts'

async function twoTills() {
  const firstState = () => shop({ staff: [{ id: 'owner', name: 'Owner', role: 'owner', active: true }] })
  const now = () => Date.parse(NOON)
  const server = createShopServer({ journal: memoryJournal(), firstState, now, mail: () => undefined })
  const key = server.newOwnerKey()
  const connection = () => serverFetch(() => server)
  const open = async (deviceId: string) => {
    const { till, engine } = await openSyncingTill(deviceId, connection(), key, () => NOON)
    const ticket = (id: string) => till.envelope?.state.tickets.find((row) => row.id === id)
    const does = (type: string, data: Command['data']) => engine.enqueue(command(type, data, { deviceId }))
    return {
      till,
      does,
      sync: () => engine.sync(false),
      order: (id: string, line: string, itemId: string, quantity = 1) =>
        does('ticket.lines.add', { id, lines: [{ id: line, itemId, quantity }] }),
      // The marks come from this till's own copy of the ticket, so an offline till sends the ones
      // it last knew, not those the server holds by then.
      splitOff: (id: string, newId: string, lineId: string, quantity: number) =>
        does('ticket.split', { id, newId, lines: [{ lineId, quantity }], ...expectedMarks(ticket(id) ?? {}) }),
      // Lines and version are read from the till's state at the moment of the call, so a split,
      // merge or further order must be awaited before its ticket is paid.
      pay: (ticketId: string, amount: number, expectedPaid = 0) => {
        const { lines, version: expectedVersion } = ticket(ticketId) ?? {}
        const payments = [{ methodId: 'cash', amount }]
        const id = `${deviceId}-${ticketId}`
        return does('sale.complete', { id, ticketId, lines, expectedVersion, expectedPaid, payments })
      },
    }
  }
  return { server, ayu: await open('ayu'), budi: await open('budi') }
}
type Till = Awaited<ReturnType<typeof twoTills>>['budi']

// Each row holds what budi does with bill b5 and the lines that must stay open at the shop, each
// with quantity 1.
test.each<[string, (budi: Till) => Promise<unknown>, string[]]>([
  ['paid at once', (budi) => budi.pay('b5', 50_000), ['k', 'b6:c']],
  [
    'with another order',
    async (budi) => {
      await budi.order('b5', 'more', 'tea')
      await budi.pay('b5', 65_000)
    },
    ['k', 'b6:c'],
  ],
  [
    'merged with another table',
    async (budi) => {
      await budi.does('ticket.merge', { ids: ['b5', 't6'], targetId: 't6' })
      await budi.pay('t6', 65_000)
    },
    ['b6:c'],
  ],
  [
    'split again',
    async (budi) => {
      // The split made line b5:c with 2 coffees; taking 1 off leaves one on each bill, at 25,000
      // apiece.
      await budi.splitOff('b5', 'b7', 'b5:c', 1)
      for (const bill of ['b5', 'b7']) await budi.pay(bill, 25_000)
    },
    ['k', 'b6:c'],
  ],
  [
    'paid in shares',
    async (budi) => {
      for (const id of ['p1', 'p2'])
        await budi.does('ticket.pay', { id, ticketId: 'b5', methodId: 'cash', amount: 9_000 })
      // The two shares make 18,000, so 32,000 settles the 50,000 of two coffees.
      await budi.pay('b5', 32_000, 18_000)
    },
    ['k', 'b6:c'],
  ],
])(
  'a bill split and paid offline is accepted after another till split and paid the ticket: %s',
  async (_how, story, open) => {
    const { server, ayu, budi } = await twoTills()
    await ayu.order('t5', 'c', 'coffee', 4)
    await ayu.order('t6', 'k', 'tea')
    for (const till of [ayu, budi]) await till.sync()
    budi.till.offline = true
    await ayu.splitOff('t5', 'b6', 'c', 3)
    // One of four coffees is left on t5 after the split, so 25,000 closes it while b6 keeps three.
    await ayu.pay('t5', 25_000)
    await ayu.sync()
    await budi.splitOff('t5', 'b5', 'c', 2)
    await story(budi)
    budi.till.offline = false
    await budi.sync()
    // Polled because refused commands may be adapted and sent again after the first sync has
    // returned.
    await expect.poll(() => budi.till.envelope).toMatchObject({ outbox: [], rejected: [] })
    // Budi's two coffees must come off the three on b6, which leaves one. The order counts too: t6
    // was opened before b6.
    const left = server.shop.state.tickets.flatMap(({ lines }) => lines.map(({ id, quantity }) => [id, quantity]))
    expect(left).toEqual(open.map((id) => [id, 1]))
  },
)

test('a bill split and paid offline is accepted after another till gave out the ticket’s bill', async () => {
  const { server, ayu, budi } = await twoTills()
  await ayu.order('t5', 'c', 'coffee', 4)
  for (const till of [ayu, budi]) await till.sync()
  budi.till.offline = true
  const { revision } = server.shop.state.tickets[0] ?? {}
  await ayu.does('ticket.bill', { ticketId: 't5', revision, total: 100_000 })
  await ayu.sync()
  await budi.splitOff('t5', 'b5', 'c', 1)
  await budi.pay('b5', 25_000)
  budi.till.offline = false
  await budi.sync()
  await expect.poll(() => budi.till.envelope).toMatchObject({ outbox: [], rejected: [] })
  // Only the coffee that was split off and paid leaves t5: 4 - 1 = 3.
  expect(server.shop.state.tickets).toMatchObject([{ id: 't5', lines: [{ quantity: 3 }] }])
})
