/*
 * Tests the floor from a tap to the resulting state. Each test builds a shop by running commands,
 * hands it to `floor`, and then drives the screen through its action names, as a tap would. Sheets
 * aren't drawn: the fake client records their titles and keeps the latest submit and sync
 * handlers, so `confirm` submits the last sheet opened and `applyNews` plays a change from another
 * till. Because commands run on the real engine, refusals such as a revision conflict come from
 * there and not from a stub.
 */
import { expect, test } from 'vitest'
import { applyCommand } from '../../../shared/engine/apply.ts'
import type { PermissionId } from '../../../shared/schemas/permissions.ts'
import { roleCan } from '../../../shared/schemas/role-rights.ts'
import type { Command } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, run, shop } from '../../../shared/testing/shop.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Client, SheetOptions } from '../../client/client.ts'
import { screenActions } from '../../client/fake-actions.ts'
import { fakeTill } from '../../till/fake-till.ts'
import { fakeForm } from '../../ui/fake-form.ts'
import { plainText } from '../../ui/html.ts'
import { createFloorUI } from './floor.ts'

/**
 * Holds just the switch that the floor needs, hence the cast.
 */
const settings = { plugins: { restaurant: { enabled: true, config: {} } } } as unknown as State['settings']
/**
 * The ticket is named after its table, and each dish is a line of its own, so the number of dishes
 * sets the total. The actor matters: a waiter is refused the tickets of another.
 */
const saveTicket = (id: string, tableId: string, covers: number, dishes = 1, actor = 'ana') =>
  command(
    'ticket.save',
    {
      id,
      name: tableId,
      lines: Array.from({ length: dishes }, (_, at) => ({ id: `${id}${at}`, itemId: 'coffee', quantity: 1 })),
      ext: { restaurant: { tableId, covers } },
    },
    { actor },
  )
/**
 * T1 and T2 seat two. T3 has a capacity of 0, to cover the texts for tables whose seats aren't
 * known.
 */
const shopWithTables = () =>
  run(
    shop({ settings }),
    command('restaurant.zone.save', { id: 'room', name: 'Room' }),
    ...['T1', 'T2', 'T3'].map((name) =>
      command('restaurant.table.save', { id: name, name, zoneId: 'room', capacity: name === 'T3' ? 0 : 2 }),
    ),
  )

/** The floor of a shop whose commands run on the engine. */
function floor(state: State = shopWithTables(), { actor = 'owner', role = 'owner' } = {}) {
  const fake = fakeTill()
  const { client, page, notices } = fake
  // A copy, since several tests build more than one floor from the same state.
  client.state = structuredClone(state)
  // Replaced by each sheet that opens. Before the first one, `confirm` does nothing.
  let submit = (_form: HTMLFormElement): unknown => undefined
  const sent: Command[] = []
  const loaded: string[] = []
  const started: unknown[] = []
  const sheets: string[] = []
  // Stands for the open sheet's wish to hear of news. A sheet without such a handler leaves the
  // previous one in place.
  let onSync = () => {}
  Object.assign(client, {
    actor: () => actor,
    roleId: () => role,
    can: (right: PermissionId) => roleCan(client.state, role, right),
    networkDown: () => false,
    sync: async () => undefined,
    showModal: (title: string, _body: unknown, run: typeof submit, options: SheetOptions) => {
      sheets.push(title)
      onSync = options.onSync ?? onSync
      submit = run
    },
    command: async (type: string, data: Command['data']) => {
      // Runs at the fake clock's time and as the floor's actor. If the engine refuses the command,
      // the state stays as it was and the command isn't listed as sent.
      const record = command(type, data, { actor, at: client.now() })
      client.state = applyCommand(client.state, record)
      sent.push(record)
    },
  })
  // The kitchen has no news here, so tiles show no kitchen marks. A ticket costs 25,000 for each
  // line, whatever the item, which gives the amounts expected below.
  const ui = createFloorUI(client as Client, {
    cancelledMark: () => undefined,
    cancelledNotice: () => null,
    unsent: () => undefined,
    ticketTotal: (ticket: Ticket) => ticket.lines.length * 25_000,
    assertFree: () => {
      if (page.basket.length || page.currentTicket) throw new Error('Save or clear')
    },
    billedGuard: () => false,
    loadTicket: (id) => loaded.push(id),
    startTable: (table, covers = 0) => started.push([table.name, covers]),
  })
  const act = async (action: string, id = '') => {
    // An unknown action name does nothing instead of failing, so a misspelt one shows up only in
    // what the test expects afterwards.
    await screenActions(ui)[action]?.({ dataset: { id } } as never)
  }
  const confirm = async (values: Record<string, string | boolean> = {}) => submit(fakeForm(values))
  // Turns each tile into its state and its plain text, with runs of white space made one, so that
  // the tests don't depend on the markup.
  const tiles = () =>
    [...ui.pages.floor().text.matchAll(/data-state="(\w+)".*?<\/button>/gs)].map(([text, state]) =>
      `${state}: ${plainText({ text } as never).replace(/^.*?>/s, '')}`.replace(/\s+/g, ' ').trim(),
    )
  /** Others did something, and the till heard of it. */
  const applyNews = (...commands: Command[]) => {
    // The state changes first and the sheet hears of it after, as it reads the new state when
    // called.
    client.state = run(client.state as State, ...commands)
    onSync()
  }
  return { ...fake, act, confirm, applyNews, tiles, sent, loaded, started, sheets, notices }
}

test('the tile of a table shows its state, but no amount to a waiter who may not see the ticket', () => {
  // Ana's claim covers one of the two tickets at T1, yet the whole tile is shown as claimed.
  const claim = command('ticket.claim', { id: 'a', minutes: 15 }, { actor: 'ana' })
  const taken = run(
    shopWithTables(),
    saveTicket('a', 'T1', 2),
    saveTicket('b', 'T1', 1, 2, 'owner'),
    claim,
    saveTicket('c', 'T3', 4),
  )
  const owner = floor(taken)
  // The 59 seconds are dropped: the tiles read 12 min.
  owner.clock.now = '2026-03-02T04:12:59.000Z'
  // T1 adds up its tickets: 2 and 1 guests make 3, and 1 and 2 dishes make 75,000.
  expect(owner.tiles()).toEqual([
    'claimed: T1 3/2 covers · Rp 75.000 12 min 2 ticketsTaken by Ana until 12.15',
    'free: T2 Free · 2 seats',
    'occupied: T3 Covers: 4 · Rp 25.000 12 min',
  ])
  // The bill is put straight into the state, with no more than its link to ticket c. This floor
  // has a clock of its own, which wasn't moved, so the tile reads 0 min.
  const billed = { ...taken, bills: [{ id: 'bill', ticketId: 'c' }] } as State
  expect(floor(billed).tiles()[2]).toContain('billed: T3 Covers: 4 · Rp 25.000 0 min Bill given')
  const waiter = floor(taken, { actor: 'wayan', role: 'waiter' })
  // The same ticket as above, opened by Ana: another waiter sees the guests and her name, but
  // neither amount nor time.
  expect(waiter.tiles()[2]).toBe('locked: T3 Covers: 4 Opened by Ana')
})

test('a tap on a table opens its ticket, a choice of several tickets, or a new one', async () => {
  const state = run(shopWithTables(), saveTicket('a', 'T1', 2), saveTicket('b', 'T1', 1), saveTicket('c', 'T3', 4, 2))
  const { act, confirm, sheets, started, loaded, page, client, notices } = floor(state)
  for (const id of ['T1', 'T3', 'T2']) await act('floor-table', id)
  // T1 has two tickets, so its sheet offers a choice and bears no amount. T3 has one, with two
  // dishes at 25,000. T2 is free and asks for the number of guests.
  expect(sheets).toEqual(['T1', 'T3 · Rp 50.000', 'Covers · T2'])
  // The sheet of T2 opened last, so this is the one submitted.
  await expect(confirm({ covers: '2.5' })).rejects.toThrow('Covers must be 0 to 99')
  // A field left empty counts as 0 guests and doesn't stop the order.
  await confirm({ covers: '' })
  expect(started).toEqual([['T2', 0]])

  await act('floor-open', 'c')
  // Opening a ticket claims it as well, so that colleagues see it is in use.
  expect([loaded, client.state.tickets[2]?.claim?.until]).toEqual([['c'], '2026-03-02T04:10:00.000Z'])
  // From here the till holds a ticket, which must block both opening another one and changing the
  // guests of this one.
  page.currentTicket = 'c'
  await expect(act('floor-open', 'a')).rejects.toThrow('Save or clear')
  await expect(act('floor-covers', 'c')).rejects.toThrow('Save or clear')

  // Switched off while its guests sat down, it still leads to their order.
  const off = floor({
    ...state,
    restaurantTables: (state.restaurantTables ?? []).map((row) => ({ ...row, active: false })),
  })
  await off.act('floor-table', 'T3')
  expect(off.sheets).toEqual(['T3 · Rp 50.000'])
  // T2 is switched off too but has no ticket, so nothing new may be started there.
  await expect(off.act('floor-table', 'T2')).rejects.toThrow('inactive table')

  const waiter = floor(state, { actor: 'wayan', role: 'waiter' })
  await waiter.act('floor-table', 'T3')
  // The waiter gets a notice in place of a sheet. The last, empty list belongs to the first floor
  // and shows that the owner got none.
  expect([waiter.sheets, waiter.notices, notices]).toEqual([[], ['This table is served by Ana.'], []])
})

test('the open sheet of a table shows what colleagues change on its ticket', async () => {
  const { act, applyNews, sheets, notices } = floor(run(shopWithTables(), saveTicket('a', 'T1', 2)))
  await act('floor-table', 'T1')
  // A sync without changes mustn't open the sheet again, which would disturb whoever is reading
  // it.
  applyNews()
  expect(sheets).toEqual(['T1 · Rp 25.000'])
  applyNews(command('ticket.claim', { id: 'a', minutes: 15 }, { actor: 'ana' }))
  applyNews(command('ticket.lines.add', { id: 'a', lines: [{ itemId: 'tea', quantity: 1 }] }, { actor: 'ana' }))
  // The claim leaves the title as it was but still redraws the sheet. The tea then adds a second
  // line, and 25,000.
  expect(sheets).toEqual(['T1 · Rp 25.000', 'T1 · Rp 25.000', 'T1 · Rp 50.000'])
  applyNews(command('ticket.delete', { id: 'a', voidReason: { reason: 'Left' } }, { actor: 'ana' }))
  // With its ticket gone, the sheet can't be redrawn, so a notice explains why.
  expect(notices).toEqual(['T1 was paid or closed on another till.'])
})

test('changing the covers of a ticket keeps what others changed meanwhile', async () => {
  const { act, confirm, client } = floor(run(shopWithTables(), saveTicket('a', 'T1', 2)))
  await act('floor-covers', 'a')
  // Read after the sheet has opened, as the state from which the colleague's changes start.
  const [ticket] = client.state.tickets as [Ticket]
  const ext = { ...ticket.ext, production: { allergyNote: 'Peanuts' } } as unknown as NonNullable<Ticket['ext']>
  const more = command('ticket.lines.add', { id: 'a', lines: [{ itemId: 'tea', quantity: 1 }] })
  // Plays the sync that happens during saving: it brings an allergy note and a tea that the open
  // sheet didn't know of.
  const sync = async () => {
    client.state = run({ ...client.state, tickets: [{ ...ticket, ext }] }, more)
  }
  Object.assign(client, { sync })
  await confirm({ covers: '3' })
  const [saved] = client.state.tickets as [Ticket]
  // Revision 3 follows from the first save, the added tea and the new number of guests. Had the
  // sheet saved its old copy, the tea would be lost.
  expect(saved).toMatchObject({ name: 'T1', lines: [...ticket.lines, { itemId: 'tea' }], revision: 3 })
  expect(saved.ext).toEqual({ restaurant: { tableId: 'T1', covers: 3 }, production: { allergyNote: 'Peanuts' } })
  // The same number is no change, which would make the bill outdated.
  Object.assign(client, { sync: async () => undefined })
  await act('floor-covers', 'a')
  await confirm({ covers: '3' })
  // An unchanged revision proves that no command was run.
  expect(client.state.tickets[0]?.revision).toBe(saved.revision)
})

test('a ticket can be moved to a free table, or merged with an occupied one after a preview', async () => {
  const { act, confirm, sheets, client, notices, page } = floor(
    run(shopWithTables(), saveTicket('a', 'T1', 2), saveTicket('b', 'T2', 1)),
  )
  // The id joins the ticket and the table it goes to. For a merge, it joins two tickets.
  await act('floor-move-to', 'a|T3')
  await confirm()
  // The ticket was named after T1, so its name moves along with it.
  expect(client.state.tickets[0]).toMatchObject({ name: 'T3', ext: { restaurant: { tableId: 'T3', covers: 2 } } })
  // T2 has a ticket, so instead of a preview a sheet says that it is occupied, from which the
  // merge starts.
  await act('floor-move-to', 'a|T2')
  await act('floor-merge-into', 'a|b')
  Object.assign(client, { networkDown: () => true })
  // The sheet stays usable after this refusal: the same submit goes through once the connection is
  // back.
  await expect(confirm()).rejects.toThrow('Merging tables needs the connection')
  Object.assign(client, { networkDown: () => false })
  await confirm()
  // Ticket a is absorbed by b, which stays at T2 with the guests of both: 2 and 1 make 3.
  expect(client.state.tickets).toMatchObject([{ id: 'b', ext: { restaurant: { tableId: 'T2', covers: 3 } } }])
  expect(sheets).toEqual(['Table move preview', 'T2 is occupied', 'Table merge preview'])
  expect(notices).toEqual(['Moved to T3.', 'Tables merged.'])
  page.currentTicket = 'b'
  await expect(act('floor-move', 'b')).rejects.toThrow('Save or clear')
})

test('moving a ticket that a colleague changed meanwhile is refused', async () => {
  const { act, confirm, client } = floor(run(shopWithTables(), saveTicket('a', 'T1', 2)))
  await act('floor-move-to', 'a|T3')
  const more = command('ticket.lines.add', { id: 'a', lines: [{ itemId: 'tea', quantity: 1 }] })
  // The tea arrives between the preview and the move, so the revision that the preview was based
  // on is outdated.
  const sync = async () => {
    client.state = run(client.state, more)
  }
  Object.assign(client, { sync })
  await expect(confirm()).rejects.toThrow('TICKET_REVISION_CONFLICT')
})

test('adding a series of tables skips the names that are taken', async () => {
  const { act, confirm, client, notices, sheets } = floor()
  await act('floor-tables-add', 'room')
  // The values of the form, which hide the imported `run` within this test. The empty capacity is
  // saved as 0.
  const run = { prefix: ' t', from: '3', to: '5', capacity: '' }
  await expect(confirm({ ...run, to: '2' })).rejects.toThrow('1 to 200')
  await confirm({ ...run, prefix: 'Table' })
  // After adding, the list of tables has taken the place of the form, so it must be opened again.
  await act('floor-tables-add', 'room')
  // Names 3 to 5 exist in other letter case and are skipped, which leaves 1 and 2.
  await confirm({ ...run, prefix: 'TABLE', from: '1' })
  // Leaves out T1 to T3 of the shop. As the room already had three tables, the new ones are
  // ordered from 3, and the second series goes on from 6.
  const added = client.state.restaurantTables?.slice(3).map(({ name, sortOrder }) => [name, sortOrder])
  expect(added).toEqual([
    ['Table 3', 3],
    ['Table 4', 4],
    ['Table 5', 5],
    ['TABLE 1', 6],
    ['TABLE 2', 7],
  ])
  expect(notices).toEqual(['3 table(s) added.', '2 table(s) added.'])
  expect(sheets.at(-1)).toBe('Tables')
  await expect(floor(shopWithTables(), { role: 'waiter' }).act('floor-settings')).rejects.toThrow('role')
})

test('a table whose ticket was paid in full by shares is shown as paid', () => {
  const pay = (amount: number) => command('ticket.pay', { ticketId: 'a', methodId: 'cash', amount })
  // The single dish costs 25,000, so 10,000 leaves the table occupied and another 15,000 settles
  // it.
  const part = run(shopWithTables(), saveTicket('a', 'T1', 2), pay(10_000))
  expect(floor(part).tiles()[0]).toBe('occupied: T1 2/2 covers · Rp 25.000 0 min')
  expect(floor(run(part, pay(15_000))).tiles()[0]).toBe('paid: T1 2/2 covers · Rp 25.000 0 min All paid')
})

test('saving a table keeps the name that a colleague gave it while its form was open', async () => {
  const { act, confirm, applyNews, client } = floor()
  await act('floor-table-edit', 'T1')
  applyNews(command('restaurant.table.save', { id: 'T1', name: 'Terrace' }))
  // The form still holds the old name T1, and its capacity is the one value that was edited.
  await confirm({ name: 'T1', capacity: '6', zoneId: 'room', active: true })
  expect(client.state.restaurantTables?.[0]).toMatchObject({ name: 'Terrace', capacity: 6 })
})
