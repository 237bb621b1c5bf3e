/*
 * Runs ticket and kitchen commands on a test shop and checks the slips that they leave in
 * `kitchenOrders`. `run` takes a state and commands and returns the state after them, and the
 * tests branch off one state several times, so they count on `run` leaving its input as it was.
 * `refusal` gives the error text of a run that fails. The tests follow a ticket through saves,
 * splits, merges and payments, and compare each new slip with what the station had been told
 * before.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { withCurrentGuests } from './slip-now.ts'

/**
 * `lines` is the whole new content of the ticket, so a dish that is left out is removed. The
 * reason is there because some of these saves take away dishes that the kitchen already has.
 * `more` comes last and can replace the id or the name.
 */
const save = (lines: object[], more = {}) =>
  command('ticket.save', { id: 't1', name: 'Table 7', lines, voidReason: { reason: 'Changed' }, ...more })
const send = (stationId = 'kitchen') => command('kitchen.send', { ticketId: 't1', stationId })
/**
 * Every coffee has the line id `a` unless `more` gives another, so a second save changes the same
 * line instead of adding one.
 */
const coffee = (quantity: number, more = {}) => ({ id: 'a', itemId: 'coffee', quantity, ...more })
const tea = { id: 'b', itemId: 'tea', quantity: 1 }
/**
 * Looks at the newest slip only, and gives undefined if nothing was sent yet.
 */
const asked = (state: State) => state.kitchenOrders.at(-1)?.lines.map((line) => `${line.itemId} ${line.quantity}`)

test('a kitchen slip contains only the changes since the station’s last slip', () => {
  const first = run(shop(), save([coffee(3), tea]), send())
  expect(asked(first)).toEqual(['coffee 3', 'tea 1'])
  expect(refusal(() => run(first, send()))).toContain('KITCHEN_NO_CHANGES')
  // Each station has its own history: the bar was never told anything, so it gets the full order
  // although the kitchen has it already.
  expect(asked(run(first, send('bar')))).toEqual(['coffee 3', 'tea 1'])

  // The kitchen knows coffee 3 and tea 1, and the ticket now holds coffee 1. The slip carries the
  // differences, 1 - 3 = -2 and 0 - 1 = -1.
  const second = run(first, save([coffee(1)]), send())
  expect(asked(second)).toEqual(['coffee -2', 'tea -1'])
  expect(second.kitchenOrders.at(-1)).toMatchObject({ revision: 2, previousOrderId: first.kitchenOrders[0]?.id })

  // A note is part of what makes two dishes equal, so a new note takes back the plain coffee and
  // orders a hot one.
  const noted = run(second, save([coffee(1, { note: 'hot' })]), send())
  expect(asked(noted)).toEqual(['coffee -1', 'coffee 1'])
  // No dish changed here, but the name did. That is enough for a slip, which then has no lines.
  const moved = run(noted, save([coffee(1, { note: 'hot' })], { name: 'Table 8' }), send())
  expect(moved.kitchenOrders.at(-1)).toMatchObject({ metadataOnly: true, lines: [], ticketName: 'Table 8' })
})

test('splitting or merging tickets doesn’t send their dishes to the kitchen again', () => {
  const other = command('ticket.save', { id: 't2', name: 'Table 8', lines: [{ ...tea, quantity: 2 }] })
  const sendOther = command('kitchen.send', { ticketId: 't2' })
  const join = command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' })
  // Both tickets are sent before the merge, so the kitchen knows all dishes of the joined one. The
  // last send still writes a slip, without lines, because dishes came over from another ticket;
  // their former table is named on it.
  const joined = run(shop(), save([coffee(3)]), other, send(), sendOther, join, send())
  expect(joined.kitchenOrders.at(-1)).toMatchObject({
    lines: [],
    ticketName: 'Table 7',
    previousTicketName: 'Table 8',
  })
  expect(refusal(() => run(joined, send()))).toContain('KITCHEN_NO_CHANGES')

  // The merge renamed the lines, so the coffee is now `t1:line1` instead of `a`. One of its three
  // goes to `t3`, which leaves coffee 2 and tea 2 on `t1`.
  const apart = command('ticket.split', { id: 't1', newId: 't3', lines: [{ lineId: 't1:line1', quantity: 1 }] })
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const paid = run(joined, apart, command('sale.complete', { ticketId: 't3', lines: [coffee(1)], payments }))
  expect(refusal(() => run(paid, send()))).toContain('KITCHEN_NO_CHANGES')
  // The save keeps both coffees and leaves out the tea, so the void lists tea 2 and no coffee,
  // although the coffee comes with its old line id.
  expect(run(paid, save([coffee(2)])).voids).toMatchObject([{ lines: [{ name: 'tea', quantity: 2 }] }])
})

test('a kitchen slip shows the table where each dish goes, also after its guests moved or paid', () => {
  const sent = run(shop(), save([coffee(2), tea]), send())
  const apart = command('ticket.split', {
    id: 't1',
    newId: 't3',
    name: 'Table 9',
    lines: [{ lineId: 'a', quantity: 1 }],
  })
  const payments = [{ methodId: 'cash', amount: 100_000 }]
  const pay = (ticketId: string, ...lines: object[]) => command('sale.complete', { ticketId, lines, payments })
  // Reads the first slip as the cook would see it now, as one flat list: the table, then each
  // dish, then allergens. Where `elsewhere` is undefined, `join` leaves blanks, and `trim` cuts
  // them off.
  const read = (state: State) => {
    const [first] = state.kitchenOrders
    const { ticketName, allergy, lines = [] } = first ? withCurrentGuests(state, first) : {}
    const dishes = lines.map(({ itemId, elsewhere }) =>
      [itemId, elsewhere?.quantity, elsewhere?.ticketName].join(' ').trim(),
    )
    return [ticketName, ...dishes, ...(allergy?.allergens ?? [])]
  }
  // One of the two coffees left for Table 9 and was paid there. The slip still places that one at
  // Table 9, and the tea needs no remark.
  const left = run(sent, apart, pay('t3', coffee(1)))
  expect(read(left)).toEqual(['Table 7', 'coffee 1 Table 9', 'tea'])

  // The guests moved to Table 8 and paid without another slip in between, so the new name can't
  // come from a later slip.
  const moved = run(sent, save([coffee(2), tea], { name: 'Table 8' }), pay('t1', coffee(2), tea))
  const nuts = { ext: { production: { allergens: ['nuts'] } } }
  // Ticket `t5` opens under the old name, Table 7, with a nut allergy. Neither may show up on the
  // slip of the guests who sat there before.
  expect(read(run(moved, save([tea], { id: 't5', ...nuts })))).toEqual(['Table 8', 'coffee', 'tea'])

  const later = { id: 'c', itemId: 'tea', quantity: 1, note: 'iced' }
  const round = [coffee(2), tea, later]
  // A second slip exists here, but `read` takes the first one, so the iced tea must not appear in
  // its list.
  const another = run(sent, save(round, { name: 'Table 8' }), send(), pay('t1', ...round))
  expect(read(another)).toEqual(['Table 8', 'coffee', 'tea'])

  // Both dishes of the slip moved together and only the iced tea stays behind. The slip then takes
  // Table 9 as its own heading, and no dish is marked as elsewhere.
  const allLeft = run(
    sent,
    save([coffee(2), tea, later]),
    command('ticket.split', { id: 't1', newId: 't3', name: 'Table 9', lineIds: ['a', 'b'] }),
  )
  expect(read(allLeft)).toEqual(['Table 9', 'coffee', 'tea'])
})

test('after a split, the ticket with the changed dish sends its new note to the kitchen', () => {
  // Of two coffees that were sent, one becomes hot in a save that is not sent. The split then
  // carries this unsent change to `t2`.
  const sent = run(shop(), save([coffee(2)]), send(), save([coffee(1), coffee(1, { id: 'c', note: 'hot' })]))
  const apart = run(sent, command('ticket.split', { id: 't1', newId: 't2', lineIds: ['c'] }))
  expect(refusal(() => run(apart, send()))).toContain('KITCHEN_NO_CHANGES')
  const other = run(apart, command('kitchen.send', { ticketId: 't2' }))
  // The ticket that received the changed coffee also takes back the plain one, so the kitchen ends
  // with one plain and one hot coffee, not three.
  expect(asked(other)).toEqual(['coffee -1', 'coffee 1'])
})

test('dishes on a cancelled kitchen slip aren’t sent again', () => {
  const sent = run(shop(), save([coffee(1)]), send())
  const cancelled = run(sent, command('kitchen.status', { id: sent.kitchenOrders[0]?.id, status: 'cancelled' }))
  // Cancelling a slip doesn't clear what the station was told, so a new send finds no difference.
  expect(refusal(() => run(cancelled, send()))).toContain('KITCHEN_NO_CHANGES')
})

test('the status of a kitchen slip changes forward only, one step at a time', () => {
  const sent = run(shop(), save([coffee(1)]), send())
  const status = (next: string) => command('kitchen.status', { id: sent.kitchenOrders[0]?.id, status: next })
  // A new slip has to be ready before it can be served.
  expect(refusal(() => run(sent, status('served')))).toContain('KITCHEN_TRANSITION_INVALID')
  const served = run(sent, status('preparing'), status('ready'), status('served'))
  expect(served.kitchenOrders[0]?.statusHistory.map((row) => row.status).join()).toBe('new,preparing,ready,served')
  expect(refusal(() => run(served, status('new')))).toContain('KITCHEN_TRANSITION_INVALID')
})

/**
 * The ids stand in reverse order, so that a slip which sorts them can be told from one which
 * copies them.
 */
const extras = ['b', 'a'].map((id) => ({ id, name: id.toUpperCase(), price: 0 }))
/**
 * The ticket is put straight into the state, without `ticket.save`, so `kitchen.send` itself has
 * to deal with its lines. Fields in `more` replace those given here, such as the stations.
 */
const counter = (lines: object[], more: Partial<State> = {}) =>
  shop({
    items: [
      item('B', 1),
      item('a', 1, { modifiers: extras }),
      item('gone', 1, { active: false }),
      item('sized', 1, { variants: [{ id: 's', name: 'S', price: 1 }] }),
      item('lunch', 9, {
        menu: {
          allocation: 'list',
          steps: [
            { id: 's', name: 'Main', min: 1, max: 1, choices: [{ itemId: 'B', supplement: 0, isDefault: true }] },
          ],
        },
      }),
    ],
    tickets: [{ id: 't1', storeId: 'main', revision: 1, lines }],
    ...more,
  } as Partial<State>)

test('a kitchen slip adds up equal dishes, and sorts them alphabetically', () => {
  const lines = [
    { itemId: 'B', quantity: 1 },
    { itemId: 'lunch', quantity: 2, note: 'no salt' },
    { itemId: 'a', quantity: 1, modifierIds: ['b', 'a'], note: 'hot' },
    { itemId: 'B', quantity: 2 },
  ]
  const [slip] = run(counter(lines), send()).kitchenOrders
  // The key holds the item, the variant, the sorted modifier ids and the note. B adds up to 1 + 2
  // = 3, while the two from the set menu stay apart because their note begins with the menu's id.
  // The `a` comes before `B`, which plain comparison of character codes would reverse.
  expect(slip?.snapshot.map((line) => [line.key, line.quantity])).toEqual([
    ['["a",null,["a","b"],"hot"]', 1],
    ['["B",null,[],""]', 3],
    ['["B",null,[],"[lunch] no salt"]', 2],
  ])
})

// Each row gives a ticket line, changes to the shop and the expected refusal. In the last row the
// line is fine, but the shop has only a bar while `send` asks for the kitchen.
test.each<[object, Partial<State>, string]>([
  [{ itemId: 'gone', quantity: 1 }, {}, 'KITCHEN_ITEM_UNAVAILABLE'],
  [{ itemId: 'B', quantity: 1.5 }, {}, 'INVALID_QUANTITY: ticket.quantity must be a whole number'],
  [{ itemId: 'sized', quantity: 1 }, {}, 'KITCHEN_VARIANT_UNAVAILABLE'],
  [{ itemId: 'a', quantity: 1, modifierIds: ['c'] }, {}, 'ticket.modifierIds: "c" does not belong to "a"'],
  [
    { itemId: 'B', quantity: 1 },
    { stations: [{ id: 'bar', name: 'Bar', active: true }] },
    'INVALID_ENUM: data.stationId must be one of bar',
  ],
])('kitchen.send refuses the line %o in a shop with %o', (line, more, expected) => {
  expect(refusal(() => run(counter([line], more), send()))).toContain(expected)
})

test('kitchen.clear marks slips of earlier days as served, except those that tills no longer show', () => {
  // The id is also the table name, so the slips can be told apart by `ticketName` below.
  const ordered = (id: string, at: string) => [
    command('ticket.save', { id, name: id, lines: [coffee(1)] }, { at }),
    command('kitchen.send', { ticketId: id }, { at }),
  ]
  const pay = command('sale.complete', {
    ticketId: 'January',
    lines: [coffee(1)],
    payments: [{ methodId: 'cash', amount: 25_000 }],
  })
  // Both slips are about two months old when `clear` runs. January's ticket is paid and Villa's is
  // still open, and only January's slip keeps its status.
  const orders = [...ordered('January', '2026-01-05T04:00:00.000Z'), ...ordered('Villa', '2026-01-06T04:00:00.000Z')]
  const yesterday = ordered('Yesterday', '2026-03-01T04:00:00.000Z')
  const clear = command('kitchen.clear', { storeId: 'main' }, { at: '2026-03-02T04:00:00.000Z' })
  const { kitchenOrders } = run(shop(), ...orders, pay, ...yesterday, clear)
  expect(kitchenOrders.map(({ ticketName, status }) => `${ticketName} ${status}`)).toEqual([
    'January new',
    'Villa served',
    'Yesterday served',
  ])
})
