/*
 * Replays restaurant commands on a shop state and checks the outcome through the floor plan, the
 * tickets, the kitchen slips and the preview of moves and merges. Each test starts from
 * shopWithTables and adds tickets with saveTicket. It then compares the state that run returns, or
 * the code that refusal catches. Earlier states are used again after later commands, so the tests
 * also rely on run leaving its input unchanged.
 */
import { expect, test } from 'vitest'
import type { State } from '../../state/model.ts'
import { command, refusal, run, shop } from '../../testing/shop.ts'
import { floorPlan } from './floor.ts'
import { tablePreview } from './preview.ts'

/**
 * Without this switch the restaurant commands would be refused as PLUGIN_DISABLED. The cast is
 * needed because only the plugin entry is filled in.
 */
const settings = { plugins: { restaurant: { enabled: true } } } as unknown as State['settings']
const zone = (data: object) => command('restaurant.zone.save', { ...data })
/**
 * The zone comes before the spread, so a test can replace it, as the one with the unknown zone
 * `roof` does.
 */
const table = (data: object) => command('restaurant.table.save', { zoneId: 'room', ...data })
/**
 * The zone must be saved first, because a table of an unknown zone is refused. The tables are
 * added as T10, T2, T1 so that neither the order of adding nor a plain text sort (T1, T10, T2)
 * gives the expected T1, T2, T10.
 */
const shopWithTables = () =>
  run(
    shop({ settings }),
    zone({ id: 'room', name: 'Room' }),
    ...['T10', 'T2', 'T1'].map((name) => table({ id: name, name, capacity: 2 })),
  )
/**
 * Overrides are merged at the top level only: a test that passes `ext` replaces all of it, and
 * must repeat the table and covers.
 */
const saveTicket = (id: string, tableId: string, covers: number, overrides: object = {}) =>
  command('ticket.save', {
    id,
    name: tableId,
    lines: [{ id: 'a', itemId: 'coffee', quantity: 1 }],
    ext: { restaurant: { tableId, covers } },
    ...overrides,
  })
const request = { actor: 'owner', at: '2026-03-02T05:00:00.000Z' }

test('the floor plan sorts tables by number, and shows the guests of each', () => {
  // Two tickets share T2, so its covers add up to 2 + 1 = 3. That is more than its capacity of 2,
  // which doesn't stop a ticket from being saved.
  const state = run(shopWithTables(), saveTicket('a', 'T2', 2), saveTicket('b', 'T2', 1))
  const [room] = floorPlan(state)
  expect(room?.tables.map(({ table: { name }, covers, occupied }) => [name, covers, occupied])).toEqual([
    ['T1', 0, false],
    ['T2', 3, true],
    ['T10', 0, false],
  ])
  expect(refusal(() => run(state, zone({ id: 'room', active: false })))).toContain('TABLE_OCCUPIED')
  expect(refusal(() => run(state, table({ id: 'T2', active: false })))).toContain('TABLE_OCCUPIED')
  // Names are compared without outer spaces and regardless of case, so ` t1 ` collides with T1. A
  // name of spaces alone counts as empty.
  expect(refusal(() => run(state, table({ id: 'new', name: ' t1 ' })))).toContain('TABLE_NAME_TAKEN')
  expect(refusal(() => run(state, table({ id: 'new', name: '  ' })))).toContain('INVALID_STRING')
  expect(refusal(() => run(state, table({ id: 'new', name: 'T9', zoneId: 'roof' })))).toContain('ZONE_UNKNOWN')
})

test('a table in a switched-off zone is shown on the floor plan if guests are seated there', () => {
  const closed = run(shopWithTables(), zone({ id: 'room', active: false }))
  expect(floorPlan(closed)).toEqual([])
  // A ticket can still be saved on a table of the closed zone. Only T2 then comes back to the
  // plan; the free tables T1 and T10 stay hidden.
  const seated = run(closed, saveTicket('a', 'T2', 2))
  expect(floorPlan(seated).map(({ tables }) => tables.map(({ table: { name } }) => name))).toEqual([['T2']])
})

test('a kitchen slip names the table, also if the ticket has a guest’s name', () => {
  const send = (ticketId: string) => command('kitchen.send', { ticketId })
  const named = saveTicket('b', 'T1', 2, { name: 'Rina' })
  const state = run(shopWithTables(), saveTicket('a', 'T10', 2, { name: 'T10 · 2' }), named, send('a'), send('b'))
  // The first ticket name already starts with its table, so nothing is added. `Rina` says nothing
  // about the table, so the slip puts `T1 · ` before it.
  expect(state.kitchenOrders.map(({ ticketName }) => ticketName)).toEqual(['T10 · 2', 'T1 · Rina'])
})

test('a renamed table gives its new name to the open tickets that are named after it', () => {
  // This name starts with the letters T2 but belongs to no such table. A plain prefix replacement
  // would turn it into `Garden 10 Rina`; only the exact name, or the name followed by ` · `, may
  // change.
  const named = saveTicket('c', 'T2', 1, { name: 'T20 Rina' })
  const state = run(shopWithTables(), saveTicket('a', 'T2', 2), saveTicket('b', 'T2', 1, { name: 'T2 · 2' }), named)
  const renamed = run(state, table({ id: 'T2', name: 'Garden 1' }))
  expect(renamed.tickets.map(({ name }) => name)).toEqual(['Garden 1', 'Garden 1 · 2', 'T20 Rina'])
})

test('moving guests to an occupied table needs a confirmation', () => {
  const state = run(shopWithTables(), saveTicket('a', 'T1', 2), saveTicket('b', 'T2', 2))
  const move = (more: object = {}) => command('restaurant.table.move', { id: 'a', toTableId: 'T2', ...more })
  expect(refusal(() => run(state, move()))).toContain('TABLE_OCCUPIED: T2 already has')
  // The preview reports the occupied table as a note where the command refuses, so the user can
  // still choose. The list must match in length and order. Its last note counts both parties: 2 +
  // 2 = 4 covers for 2 seats.
  expect(tablePreview(state, { id: 'a', toTableId: 'T2', ...request })).toMatchObject({
    refusal: null,
    occupied: true,
    notes: [{ code: 'rename' }, { code: 'pricesKept' }, { names: ['T2'] }, { capacity: 2, covers: 4 }],
  })
  // `keep` confirms two bills on one table. The ticket keeps its own 2 covers, takes the name T2
  // because it was named after T1, and goes from revision 1 to 2.
  const moved = run(state, move({ keep: true }))
  expect(moved.tickets[0]).toMatchObject({ name: 'T2', ext: { restaurant: { tableId: 'T2', covers: 2 } }, revision: 2 })
})

test('merging tables joins their bills, notes, guests and allergies', () => {
  // The allergens sit beside the restaurant data in `ext`, so the helper builds both. Ticket b
  // must then put back its own table and covers over those of T1.
  const allergy = (allergens: string[]) => ({ restaurant: { tableId: 'T1', covers: 60 }, production: { allergens } })
  const state = run(
    shopWithTables(),
    saveTicket('a', 'T1', 60, { ext: allergy(['milk']), diningOption: 'takeaway', note: 'Birthday' }),
    saveTicket('b', 'T2', 50, {
      note: 'Outside',
      ext: { ...allergy(['peanuts']), restaurant: { tableId: 'T2', covers: 50 } },
    }),
  )
  const preview = tablePreview(state, { id: 'a', targetId: 'b', ...request })
  expect(preview.notes.map(({ code }) => code)).toEqual(['mergeInto', 'diningOption', 'covers', 'pricesKept'])
  // An item that was switched off after it was ordered must not block the merge of bills that
  // already contain it.
  const off = run(state, command('entity.upsert', { id: 'coffee', active: false }, { entity: 'items' }))
  expect(tablePreview(off, { id: 'a', targetId: 'b', ...request }).refusal).toBeNull()
  const merged = run(off, command('restaurant.table.merge', { id: 'a', targetId: 'b' }))
  // A single row is expected, so ticket a is gone. The target's note and allergens come first, and
  // the covers stop at 99 although 60 + 50 = 110.
  expect(merged.tickets).toMatchObject([
    {
      id: 'b',
      note: 'Outside · Birthday',
      ext: { restaurant: { tableId: 'T2', covers: 99 }, production: { allergens: ['peanuts', 'milk'] } },
    },
  ])
  // A different order type refuses the merge, while the different dining option above only led to
  // a note.
  const typed = run(state, saveTicket('c', 'T10', 1, { orderTypeId: 'takeaway' }))
  expect(tablePreview(typed, { id: 'c', targetId: 'b', ...request }).refusal).toBe('TICKET_MISMATCH')
})

// The bill is given at 04:45 UTC and the preview asked for at 05:00 UTC. The end time 12:50 lies
// between them only on a clock eight hours ahead: 12:45, then 13:00. The total of the bill must
// survive the move, not be worked out again at the later time.
test('the preview of a table move keeps the billed total after a happy hour ended', () => {
  const happy = { id: 'happy', name: 'Happy', type: 'price', value: 10_000, itemIds: ['coffee'], endTime: '12:50' }
  const state = run(
    shopWithTables(),
    command('entity.upsert', happy, { entity: 'promotions' }),
    saveTicket('a', 'T1', 2),
    command('ticket.bill', { ticketId: 'a', revision: 1, total: 10_000 }, { at: '2026-03-02T04:45:00.000Z' }),
  )
  expect(tablePreview(state, { id: 'a', toTableId: 'T2', ...request }).after).toEqual({ total: 10_000 })
})

test('splitting a ticket doesn’t count the guests of its table twice', () => {
  const lines = [{ lineId: 'a', quantity: 1 }]
  const split = command('ticket.split', { id: 'a', newId: 'b', lines })
  const state = run(
    shopWithTables(),
    saveTicket('a', 'T1', 2, { lines: [{ id: 'a', itemId: 'coffee', quantity: 2 }] }),
    split,
  )
  // Both halves sit at T1, yet the table still shows 2 covers, not 4. Merging them again must also
  // give 2, so the split may not copy the number to the new ticket.
  expect(floorPlan(state)[0]?.tables[0]).toMatchObject({ covers: 2, tickets: [{ id: 'a' }, { id: 'b' }] })
  const [joined] = run(state, command('restaurant.table.merge', { id: 'a', targetId: 'b' })).tickets
  expect(joined?.ext).toEqual({ restaurant: { tableId: 'T1', covers: 2 } })
})
