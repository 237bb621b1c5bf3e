/*
 * Tests the ticket screens on top of the engine: each test makes a till whose commands change its
 * own state, and drives it through the functions and actions of `createTickets`. A save usually
 * takes three steps: load a ticket or tap dishes, call `saveTicket`, and `confirm` the sheet that
 * opened last. `elsewhere` changes the same state without a note in `sent`, and so plays a second
 * till. Where it stands between those steps decides what this till already knows, so the order of
 * calls is part of each case.
 */
import { expect, test, vi } from 'vitest'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { Command } from '../../shared/state/command.ts'
import { command } from '../../shared/testing/shop.ts'
import { billStatus } from '../../shared/tickets/bills.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { seatOf } from '../../shared/tickets/seats.ts'
import { startPickup } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { screenActions } from '../client/fake-actions.ts'
import { fakeTill } from '../till/fake-till.ts'
import type { AskReason } from '../till/reasons.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createTickets } from './tickets.ts'

const line = (id: string, itemId: string, quantity = 1) => ({ id, itemId, quantity, modifierIds: [] })
/**
 * Two coffees at revision 1. Tests rely on both, for example where a save elsewhere expects
 * revision 1.
 */
const table: Ticket = {
  id: 't4',
  name: 'Table 4',
  storeId: 'main',
  diningOption: 'dine_in',
  lines: [line('a', 'coffee', 2)],
  revision: 1,
}

/** A till that runs its commands on the engine. `elsewhere` runs them on another till. */
function till(tickets: readonly Ticket[] = [table], restaurant = false) {
  // Cloned, because the default ticket is shared by many tests and a change to its lines would
  // reach the next one.
  const fake = fakeTill({ tickets: structuredClone([...tickets]) })
  const { client, page } = fake
  if (restaurant) client.state.settings.plugins = { restaurant: { enabled: true, config: {} } }
  const sent: string[] = []
  const asked: string[] = []
  // Holds the submit function of the sheet that opened last. Before a sheet opens, confirming does
  // nothing.
  let submit = (_form: HTMLFormElement): unknown => undefined
  const elsewhere = (type: string, data: Command['data']) => {
    client.state = applyCommand(client.state, command(type, data, { at: client.now(), actor: client.actor() }))
  }
  const real = client as unknown as Record<string, unknown>
  real.command = async (type: string, data: Command['data']) => {
    // Runs before the note is made, so a command that throws doesn't appear in `sent`.
    elsewhere(type, data)
    sent.push(type)
  }
  real.actor = () => 'owner'
  real.sync = async () => undefined
  real.networkDown = () => false
  real.navigate = (view: string) => {
    page.view = view
  }
  real.showModal = (title: string, _body: unknown, run: typeof submit) => {
    fake.opened.push(title)
    submit = run
  }
  // Answers at once with a reason, so a test only has to count the questions in `asked`.
  const askReason: AskReason = (_type, options, run) => {
    asked.push(options.title)
    void run({ reason: 'mistake' })
  }
  const ui = createTickets(client as Client, {
    // Never asks to release a bill, so the guarded steps go on directly.
    billedGuard: () => false,
    billChip: () => '',
    offerSend: () => null,
    sendUnchanged: () => undefined,
    askReason,
    salePayload: fake.basket.salePayload,
    freezeCatalog: fake.basket.freezeCatalog,
    resetBasket: fake.reset,
  })
  const confirm = async (values: Record<string, string> = {}) => submit(fakeForm(values))
  const stored = (id: string) => client.state.tickets.find((ticket) => ticket.id === id)
  const quantities = (id: string) => stored(id)?.lines.map((row) => [row.itemId, row.quantity])
  return { ...fake, page, ui, sent, asked, elsewhere, confirm, stored, quantities }
}

test('a saved ticket keeps its note and its discount, and can be opened and changed', async () => {
  const { ui, tap, page, confirm, client, stored, quantities } = till([])
  tap('coffee', 'coffee')
  Object.assign(page, { basketNote: 'By the window', basketDiscount: { type: 'percent', value: 10, name: 'Regular' } })
  ui.saveTicket()
  await confirm({ name: ' Wayan ' })
  const [{ id }] = client.state.tickets as [Ticket]
  // The spaces around the name are gone, and saving has emptied the basket.
  expect([stored(id)?.name, page.basket]).toEqual(['Wayan', []])

  ui.loadTicket(id)
  expect(page).toMatchObject({
    basketNote: 'By the window',
    basketDiscount: { type: 'percent', value: 10, name: 'Regular' },
  })
  expect(() => ui.loadTicket('t4')).toThrow('Save or clear')
  // The refused load above has left the ticket open, so the tea joins the two coffees, and the
  // next save changes the same ticket.
  tap('tea')
  ui.saveTicket()
  await confirm({ name: 'Wayan' })
  expect(quantities(id)).toEqual([
    ['coffee', 2],
    ['tea', 1],
  ])
})

test('a table that is opened and saved without changes keeps its bill and its prices', async () => {
  const { ui, confirm, client, elsewhere, sent, page } = till()
  elsewhere('ticket.bill', { ticketId: 't4', revision: 1, total: 40_000 })
  ui.loadTicket('t4')
  ui.saveTicket()
  await confirm({ name: 'Table 4' })
  // No command was sent although the sheet was confirmed, so the bill for revision 1 still fits
  // the ticket.
  expect([sent, page.basket, billStatus(client.state, 't4')?.stale]).toEqual([[], [], false])
})

test('a ticket still belongs to the member who created it after a colleague saved it', async () => {
  const { ui, tap, confirm, client, sent } = till([])
  // Saves a tea as the given member on the same till. `seesAll` is the answer to every permission
  // question.
  const saves = async (actor: string, seesAll: boolean) => {
    Object.assign(client, { actor: () => actor, can: () => seesAll })
    tap('tea')
    ui.saveTicket()
    await confirm({ name: 'Wayan' })
  }
  await saves('ani', false)
  const [{ id }] = client.state.tickets as [Ticket]
  ui.loadTicket(id)
  await saves('budi', true)
  // The first member's save adds lines, and the colleague's saves the whole ticket. The second one
  // changes `updatedBy` but has to leave `createdBy` as it is.
  expect(sent).toEqual(['ticket.lines.add', 'ticket.save'])
  expect(client.state.tickets).toMatchObject([{ createdBy: 'ani', updatedBy: 'budi' }])
})

test('two tills that add dishes to the same ticket keep each other’s dishes', async () => {
  const { ui, tap, confirm, elsewhere, quantities, sent, asked } = till([table], true)
  ui.loadTicket('t4')
  elsewhere('ticket.lines.add', { id: 't4', lines: [line('b', 'tea')] })
  // The kitchen now has the tea, which this till hasn't loaded. Replacing all lines would remove
  // it, and removing a dish that the kitchen has got asks for a reason, so `asked` must stay
  // empty.
  elsewhere('kitchen.send', { ticketId: 't4', stationId: 'kitchen' })
  tap('coffee')
  ui.saveTicket()
  await confirm({ name: 'Table 4' })
  expect(asked).toEqual([])
  expect(sent).toEqual(['ticket.lines.add'])
  // The new coffee is a line of its own after the tea, and the first line stays at 2.
  expect(quantities('t4')).toEqual([
    ['coffee', 2],
    ['tea', 1],
    ['coffee', 1],
  ])
})

test('a negotiated price of a saved dish is stored, also together with new dishes', async () => {
  const { ui, tap, confirm, client, page, stored } = till([table], true)
  client.state.items = client.state.items.map((item) => ({ ...item, negotiable: { maxPercent: 20 } }))
  ui.loadTicket('t4')
  // Changes a line that is already saved, while the tea below is new. Sending only the new line
  // would lose this price.
  page.basket = page.basket.map((row) => ({ ...row, negotiatedPrice: 24_000 }))
  tap('tea')
  ui.saveTicket()
  await confirm({ name: 'Table 4' })
  expect(stored('t4')?.lines).toMatchObject([{ negotiatedPrice: 24_000 }, { itemId: 'tea' }])
})

test('dishes added to a ticket that was moved meanwhile go to its new table', async () => {
  const ext = { restaurant: { tableId: 'a', covers: 2 } } as unknown as NonNullable<Ticket['ext']>
  const { ui, tap, confirm, elsewhere, quantities, client, stored } = till([{ ...table, ext }], true)
  const place = { storeId: 'main', zoneId: 'room', capacity: 2, sortOrder: 0, active: true }
  client.state.restaurantTables = [{ id: 'b', name: 'Table 9', ...place }]
  ui.loadTicket('t4')
  // Moved after loading, so this till's order was opened with table a and still has to end up at
  // table b.
  elsewhere('restaurant.table.move', { id: 't4', toTableId: 'b', storeId: 'main' })
  tap('tea')
  ui.saveTicket()
  await confirm({ name: 'Table 9' })
  expect(quantities('t4')).toHaveLength(2)
  // The two covers have moved along, and the save didn't put the old table back.
  expect(stored('t4')).toMatchObject({ name: 'Table 9', ext: { restaurant: { tableId: 'b', covers: 2 } } })
})

test('saving a ticket while its table is renamed keeps the new name', async () => {
  const seated = { ...table, ext: { restaurant: { tableId: 'm4', covers: 2 } } }
  const { ui, tap, elsewhere, confirm, stored } = till([seated], true)
  elsewhere('restaurant.zone.save', { id: 'room', name: 'Room' })
  elsewhere('restaurant.table.save', { id: 'm4', name: 'Table 4', zoneId: 'room' })
  ui.loadTicket('t4')
  tap('tea')
  ui.saveTicket()
  // Renamed while the sheet is open. The form still sends the old name, which must not replace the
  // new one.
  elsewhere('restaurant.table.save', { id: 'm4', name: 'Garden 1' })
  await confirm({ name: 'Table 4' })
  expect(stored('t4')?.name).toBe('Garden 1')
})

test('a ticket changed at another till isn’t overwritten, and this till’s order can become a new one', async () => {
  const { ui, tap, confirm, elsewhere, quantities, opened, client, page } = till()
  ui.loadTicket('t4')
  // Expects revision 1, which is also what this till has loaded, so the save that follows here
  // finds a changed ticket.
  elsewhere('ticket.save', {
    id: 't4',
    name: 'Table 4',
    storeId: 'main',
    lines: [line('a', 'coffee', 5)],
    expectedRevision: 1,
  })
  tap('tea')
  ui.saveTicket()
  await confirm({ name: 'Table 4' })
  // The conflict opens a sheet and doesn't throw, and the basket keeps its two lines until
  // somebody chooses.
  expect(opened.at(-1)).toBe('Ticket changed on another till')
  expect(page.basket).toHaveLength(2)
  await screenActions(ui)['ticket-conflict-keep']?.({} as HTMLElement)
  // The other till's five coffees stay on t4, while this till's two coffees and the tea become a
  // second ticket.
  expect(quantities('t4')).toEqual([['coffee', 5]])
  expect(client.state.tickets[1]).toMatchObject({ lines: [{ itemId: 'coffee', quantity: 2 }, { itemId: 'tea' }] })
})

test('only dishes that were changed here can become a new order after another till changed the ticket', () => {
  const { ui, tap, client } = till()
  const keepOffers: boolean[] = []
  // Notes for each sheet whether its body has the button that keeps the order as a new ticket.
  const showModal = (_title: string, body: unknown) => keepOffers.push(String(body).includes('ticket-conflict-keep'))
  Object.assign(client, { showModal })
  ui.loadTicket('t4')
  ui.settleConflict({ code: 'TICKET_REVISION_CONFLICT' })
  tap('tea')
  ui.settleConflict({ code: 'TICKET_REVISION_CONFLICT' })
  // The first conflict came before any change here, so there was nothing to keep. The second came
  // after the tea was tapped.
  expect(keepOffers).toEqual([false, true])
})

test('taking the latest version of a ticket keeps the dishes that were added here, once', async () => {
  const { ui, tap, page, confirm, elsewhere, quantities } = till()
  const save = async () => {
    ui.saveTicket()
    await confirm({ name: 'Table 4' })
  }
  ui.loadTicket('t4')
  elsewhere('ticket.lines.add', { id: 't4', lines: [line('b', 'tea', 3)] })
  tap('tea')
  await save()
  // The save ended in the conflict sheet, so this confirms that one and takes the latest version.
  // The basket then has two coffees, the three teas from elsewhere and the one tea from here.
  await confirm()
  // The server has this till's save, but the till was killed before the answer.
  elsewhere('ticket.lines.add', { id: 't4', lines: page.basket.slice(2) })
  // The ticket already holds the very line that this basket would add. Taking the latest version
  // again has to recognise it, or the ticket would end with a second single tea.
  await save()
  await confirm()
  await save()
  expect(quantities('t4')).toEqual([
    ['coffee', 2],
    ['tea', 3],
    ['tea', 1],
  ])
})

test('a conflicting order that is saved as a new ticket sends only its new dishes to the kitchen', async () => {
  const { ui, tap, confirm, elsewhere, client, page } = till()
  client.state.settings.plugins = { production: { enabled: true } }
  // The kitchen gets the two coffees of t4 before this till changes anything.
  elsewhere('production.send', { ticketId: 't4' })
  ui.loadTicket('t4')
  elsewhere('ticket.lines.add', { id: 't4', lines: [line('b', 'tea')] })
  tap('tea')
  const discount = { type: 'percent', value: 10, name: 'Regular' }
  // Raises the coffees from 2 to 3, so two of them were sent to the kitchen and one is new.
  Object.assign(page.basket[0] ?? {}, { quantity: 3, discount })
  ui.saveTicket()
  await confirm({ name: 'Table 4' })
  await screenActions(ui)['ticket-conflict-keep']?.({} as HTMLElement)
  // The coffees are now two lines, which keeps the new one apart from those already sent. Both
  // carry the discount, and the tea has none.
  expect(client.state.tickets[1]?.lines.map((row) => row.discount)).toEqual([discount, discount, undefined])
  elsewhere('production.send', { ticketId: client.state.tickets[1]?.id })
  const made = client.state.kitchenOrders.at(-1)?.lines.map((row) => [row.itemId, row.quantity])
  // Only the third coffee and the tea are made. The tea added elsewhere stays on t4.
  expect(made).toEqual([
    ['coffee', 1],
    ['tea', 1],
  ])
})

test.each([
  ['before the waiter saves', true],
  ['while the waiter types the name', false],
])('a dish added to a ticket that was paid %s goes on a new ticket', async (_name, isBefore) => {
  const { ui, tap, page, confirm, elsewhere, client, quantities } = till([table], true)
  ui.loadTicket('t4')
  tap('tea')
  ;(page.basket[0] as { quantity: number }).quantity = 3
  const payments = [{ methodId: 'cash', amount: 1_000_000 }]
  // Pays the two coffees that were saved. The third one and the tea exist only in this till's
  // basket.
  const pay = () => elsewhere('sale.complete', { ticketId: 't4', lines: table.lines, payments })
  if (isBefore) pay()
  ui.saveTicket()
  if (!isBefore) {
    pay()
    // The sheet was opened for a ticket that has since been closed, so its submission is refused.
    // The next confirmation stores what wasn't paid.
    await expect(confirm({ name: 'Table 4' })).rejects.toThrow('TICKET_CLOSED')
  }
  await confirm({ name: 'Table 4' })
  const [own] = client.state.tickets as [Ticket]
  // Of three coffees two were paid, so one is left, together with the tea and the old name.
  expect([own.name, quantities(own.id)]).toEqual([
    'Table 4',
    [
      ['coffee', 1],
      ['tea', 1],
    ],
  ])
})

test('the basket keeps only the new dishes of a ticket that was paid at another till', () => {
  const { ui, tap, page, elsewhere } = till()
  ui.loadTicket('t4')
  tap('tea')
  ui.dropPaidLines()
  // As long as the ticket is open, the call changes nothing.
  expect(page.currentTicket).toBe('t4')
  elsewhere('sale.complete', {
    ticketId: 't4',
    lines: table.lines,
    payments: [{ methodId: 'cash', amount: 1_000_000 }],
  })
  ui.dropPaidLines()
  // The paid coffees have gone, and the tea stays as an order without a ticket.
  expect([page.currentTicket, page.basket]).toMatchObject([null, [{ itemId: 'tea', quantity: 1 }]])
})

test('a ticket that was paid at another till is closed here once the cashier was told', () => {
  const { ui, page, elsewhere } = till()
  ui.loadTicket('t4')
  const payments = [{ methodId: 'cash', amount: 1_000_000 }]
  elsewhere('sale.complete', { ticketId: 't4', lines: table.lines, payments })
  ui.dropPaidLines()
  // All lines were paid, so nothing would be left on the screen. Without `isTold` the ticket
  // therefore stays, unlike in the test above, where a new dish remains.
  expect(page.currentTicket).toBe('t4')
  ui.dropPaidLines({ isTold: true })
  expect([page.currentTicket, page.basket]).toEqual([null, []])
})

test('an order handed over at another till leaves the basket, and items added to it stay', () => {
  const { ui, tap, page } = till()
  const pickUp = () => startPickup(page, { id: 'order', customerId: 'rina' }, [line('a', 'coffee')])
  pickUp()
  tap('tea')
  ui.dropPaidLines({ isTold: true })
  // Only the coffee that came with the order leaves.
  expect(page.basket).toMatchObject([{ itemId: 'tea', quantity: 1 }])
  // The same order once more, now without an added item, so the basket ends up empty.
  pickUp()
  ui.dropPaidLines({ isTold: true })
  expect(page.basket).toEqual([])
})

test('saving or splitting a ticket that was paid at another till says that it was paid', () => {
  const { ui, page, elsewhere } = till()
  // Added before loading, so the basket holds all lines of the ticket and the sale below pays for
  // each of them.
  elsewhere('ticket.lines.add', { id: 't4', lines: [line('b', 'tea')] })
  ui.loadTicket('t4')
  const payments = [{ methodId: 'cash', amount: 1_000_000 }]
  elsewhere('sale.complete', { ticketId: 't4', lines: page.basket, payments })
  // The table was paid while a manager was entering their PIN.
  expect(() => ui.settleConflict({ code: 'TICKET_REVISION_CONFLICT' })).toThrow('paid or closed on another till')
  expect(() => ui.saveTicket()).toThrow('paid or closed on another till')
  // Nothing in the basket was unpaid, so the refusals leave no dishes behind.
  expect(page.basket).toEqual([])
  expect(() => ui.splitTicket('t4')).toThrow('already paid or closed on another till')
})

test('a ticket is saved after 5 s if the server doesn’t answer', async () => {
  vi.useFakeTimers()
  const { ui, tap, confirm, quantities, client } = till()
  ;(client as unknown as Record<string, unknown>).sync = () => new Promise(() => undefined)
  ui.loadTicket('t4')
  tap('tea')
  ui.saveTicket()
  // Not awaited yet: the sync never answers, so the save can't go on until the clock is moved.
  const saved = confirm({ name: 'Table 4' })
  // The async variant also lets promises run between the timers, which the save needs to reach its
  // time limit.
  await vi.advanceTimersByTimeAsync(5_000)
  vi.useRealTimers()
  await saved
  expect(quantities('t4')).toHaveLength(2)
})

test('removing dishes that the kitchen already got asks for a reason', async () => {
  const { ui, confirm, elsewhere, page, asked, client } = till()
  elsewhere('kitchen.send', { ticketId: 't4', stationId: 'kitchen' })
  ui.loadTicket('t4')
  ;(page.basket[0] as { quantity: number }).quantity = 1
  ui.saveTicket()
  await confirm({ name: 'Table 4' })
  // Lowering the coffees from 2 to 1 counts as removing a dish, although the line itself stays.
  expect(asked).toHaveLength(1)
  expect(client.state.tickets[0]?.lines[0]?.quantity).toBe(1)

  ui.deleteTicket('t4')
  // The deletion takes away the remaining coffee, which the kitchen has got too, so a second
  // question follows.
  expect(asked).toHaveLength(2)
})

test('splitting a ticket moves the chosen dishes, and keeps a dish that was added meanwhile', async () => {
  const { ui, confirm, client, page, elsewhere, quantities } = till([
    { ...table, lines: [line('a', 'coffee', 3), line('b', 'tea')] },
  ])
  // Finds no list, so a step changes the quantity without drawing the rows.
  const document = { querySelector: () => null }
  const step = (id: string, by: number) =>
    screenActions(ui)['ticket-split-step']?.({
      dataset: { id, step: String(by) },
      ownerDocument: document,
    } as unknown as HTMLElement)
  ui.splitTicket('t4')
  // Nothing is picked yet, so the split is refused before a command is sent.
  await expect(confirm({ name: 'Table 4 · 2' })).rejects.toThrow('Select some')
  // The line has 3 coffees, so the fourth step up has no effect and the step down leaves 2 picked.
  for (const by of [1, 1, 1, 1, -1]) step('a', by)
  // Opens the ticket in the basket, so that the end of the test can see whether the basket follows
  // the split.
  ui.loadTicket('t4')
  // The sync brings another dish. A split that ignores it would be refused.
  const sync = async () => elsewhere('ticket.lines.add', { id: 't4', lines: [line('c', 'coffee')] })
  Object.assign(client, { sync })
  await confirm({ name: 'Table 4 · 2' })
  const [, other] = client.state.tickets as [Ticket, Ticket]
  // Two of the three coffees move. The third, the tea and the coffee that came with the sync stay.
  expect([quantities('t4'), quantities(other.id)]).toEqual([
    [
      ['coffee', 1],
      ['tea', 1],
      ['coffee', 1],
    ],
    [['coffee', 2]],
  ])
  // The basket is updated after a split, and cleared after a deletion.
  expect(page.basket).toEqual(client.state.tickets[0]?.lines)
  // Replaces the sync that adds a coffee, so that it can't change the ticket again during the
  // deletion.
  Object.assign(client, { sync: async () => undefined })
  ui.deleteTicket('t4')
  // The deletion isn't awaited above, so this checks repeatedly until the till has let go of the
  // ticket.
  await vi.waitFor(() => expect(page.currentTicket).toBeNull())
})

test('saving an older copy of a ticket keeps the held dishes and allergies that the kitchen was told', async () => {
  const { ui, page, confirm, elsewhere, client, stored } = till()
  client.state.settings.plugins = { production: { enabled: true, config: {} } }
  const change = async (quantity: number) => {
    ;(page.basket[0] as { quantity: number }).quantity = quantity
    ui.saveTicket()
    await confirm({ name: 'Table 4' })
  }
  const send = (data: object) => elsewhere('production.send', { ticketId: 't4', ...data })
  elsewhere('ticket.lines.add', { id: 't4', lines: [line('b', 'tea')] })

  ui.loadTicket('t4')
  // Sent after loading, so this till's copy knows neither the held coffee nor the allergy. The
  // save has to take both from the stored ticket.
  send({ hold: ['a'], allergy: { allergens: ['peanuts'] } })
  await change(3)
  expect(stored('t4')).toMatchObject({
    lines: [{ quantity: 3, ext: { production: { held: true } } }, { itemId: 'tea' }],
    ext: { production: { allergens: ['peanuts'] } },
  })

  ui.loadTicket('t4')
  // The opposite case: the coffee was still held when this till loaded the ticket, and saving that
  // copy must not hold it again.
  elsewhere('production.release', { ticketId: 't4' })
  await change(4)
  expect(stored('t4')?.lines[0]?.ext).toBeUndefined()
})

/** Two tables, one of them occupied. */
function restaurant() {
  // The ticket and the table where its guests sit have the same id, t4. The bar ticket has no
  // table, and t5 is free.
  const guests = { ...table, ext: { restaurant: { tableId: 't4', covers: 2 } } } as unknown as Ticket
  const made = till([guests, { id: 'bar', name: 'Bar', storeId: 'main', lines: [line('b', 'tea')] }], true)
  const restaurantTables = ['4', '5'].map((n) => ({ id: `t${n}`, name: `Table ${n}`, storeId: 'main', zoneId: 'z' }))
  made.client.state = { ...made.client.state, restaurantTables } as typeof made.client.state
  const seats = () => made.client.state.tickets.map((ticket) => [ticket.name, seatOf(ticket)])
  return { ...made, seats }
}

test('the next table can be opened after all dishes of another one were removed', () => {
  const { ui, page } = restaurant()
  ui.loadTicket('t4')
  // Nothing was changed on t4, yet dishes in the basket are enough to refuse another table.
  expect(() => ui.startTable({ id: 't5', name: 'Table 5' })).toThrow('Save or clear')
  page.basket = []
  ui.startTable({ id: 't5', name: 'Table 5' })
  // The new table has no ticket yet, so its name waits on the page until the order is saved.
  expect(page).toMatchObject({ currentTicket: null, pendingTicketName: 'Table 5' })
})

test('leaving a table keeps only the dishes in the basket that aren’t saved on its ticket', () => {
  const { ui, tap, page, quantities } = restaurant()
  const leave = () => screenActions(ui)['leave-ticket']?.({} as never)
  ui.startTable({ id: 't5', name: 'Table 5' }, 3)
  tap('coffee')
  leave()
  // This table never got a ticket, so the coffee is unsaved and stays. The name, the seat and the
  // dining option belong to the table and are cleared.
  expect(page).toMatchObject({
    pendingTicketName: '',
    basketExt: null,
    diningOption: '',
    basket: [{ itemId: 'coffee' }],
  })
  page.basket = []
  ui.loadTicket('t4')
  tap('tea')
  leave()
  // The two coffees are saved on t4 and leave the basket, while the tea stays. The ticket itself
  // isn't changed.
  expect(page).toMatchObject({ currentTicket: null, basketExt: null, basket: [{ itemId: 'tea', quantity: 1 }] })
  expect(quantities('t4')).toEqual([['coffee', 2]])
})

test('leaving a ticket says that it stays as saved, unless it was deleted elsewhere', () => {
  const { client, ui, notices } = till()
  const { tickets } = client.state
  for (const stored of [tickets, []]) {
    ui.loadTicket('t4')
    // Replaced after loading: the first round puts the same tickets back, and the second removes
    // them while t4 is open.
    client.state = { ...client.state, tickets: stored }
    screenActions(ui)['leave-ticket']?.({} as never)
  }
  // Two rounds give one such notice, because a deleted ticket can't stay as it was saved.
  expect(notices.filter((text) => text.includes('stays as it was saved'))).toHaveLength(1)
})

test('a ticket with unsaved dishes stays open on the till, and a saved one can be left for a new sale', () => {
  const { ui, tap, page, notices } = till()
  const newSale = () => screenActions(ui)['next-sale']?.({} as never)
  ui.loadTicket('t4')
  tap('tea')
  // Opening the ticket again and starting a new sale both lead back to the order, and neither may
  // drop the unsaved tea.
  for (const goOn of [() => ui.loadTicket('t4'), newSale]) {
    page.view = 'tickets'
    goOn()
    expect(page).toMatchObject({ view: 'pos', currentTicket: 't4', basket: [{ itemId: 'coffee' }, { itemId: 'tea' }] })
  }
  expect(notices.at(-1)).toContain('Save or clear')
  // Without the tea the basket equals the saved ticket again, so a new sale may clear it.
  page.basket.pop()
  newSale()
  expect(page).toMatchObject({ view: 'pos', currentTicket: null, basket: [] })
})

test.each([
  ['the one with a table', undefined, 't4'],
  ['the one with a payment', 'bar', 'bar'],
])('tickets are merged into %s', async (_name, paid, target) => {
  const { ui, confirm, elsewhere, client, seats } = restaurant()
  // Puts the bar ticket first, so that t4 can't become the target merely by its position.
  client.state.tickets.reverse()
  // A part payment ties the bar ticket to its money, so in this case it is the one that remains.
  if (paid) elsewhere('ticket.pay', { ticketId: paid, methodId: 'cash', amount: 1_000 })
  ui.mergeTickets()
  await confirm({ ticket: ['bar', 't4'] } as never)
  expect(client.state.tickets.map(({ id }) => id)).toEqual([target])
  // The name, the table and the covers come from t4 in both cases, even if the bar ticket is the
  // one that stays.
  expect(seats()).toEqual([['Table 4', { tableId: 't4', covers: 2 }]])
})
