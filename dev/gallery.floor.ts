/*
 * Lists the steps to each floor scene, and builds the restaurant that they walk through: first the
 * plugin, then zones with their tables, then orders. Table ids join a zone's id and a position, as
 * in inside-3, and the scenes, tables and orders all rely on that form. Without a table count the
 * floor is the fixed one that the scenes expect; with a count it is generated.
 */
import type { Client } from '../web/client/client.ts'

/** A restaurant's floor on a busy evening: three zones, and every state that a table can have. */

const FLOOR = ['navigate:tickets', 'navigate:floor']

/**
 * Starts to move the order of inside-1 and then picks a table that has guests, so at least one
 * other table needs an open order.
 */
const OCCUPIED = [
  ...FLOOR,
  '[data-id="inside-1"]',
  'floor-move',
  '[data-action="floor-move-to"][data-state="occupied"]',
]

export const FLOOR_SCENES: Readonly<Record<string, readonly string[]>> = {
  'floor-covers': [...FLOOR, '[data-id="inside-2"]'],
  'floor-ticket': [...FLOOR, '[data-id="inside-1"]'],
  'floor-taken': [...FLOOR, '[data-id="inside-6"]'],
  'floor-move': [...FLOOR, '[data-id="inside-1"]', 'floor-move'],
  'floor-settings': [...FLOOR, 'floor-settings'],
  'floor-zone': [...FLOOR, 'floor-settings', 'floor-zone-edit'],
  'floor-tables': [...FLOOR, 'floor-settings', 'floor-tables-add'],
  'floor-table': [...FLOOR, 'floor-settings', 'floor-table-edit'],
  'floor-occupied': OCCUPIED,
  'floor-preview': [...OCCUPIED, 'floor-merge-into'],
}

const ZONES: readonly [id: string, name: string, seats: readonly number[]][] = [
  ['inside', 'Inside', [2, 2, 4, 4, 4, 6, 4, 8]],
  ['terrace', 'Terrace', [2, 2, 4, 4, 4, 6]],
  ['beach', 'Beach', [6, 0]],
]
const MENU = ['bowl', 'coffee', 'juice', 'cake', 'water']

/** With `tables`, adds a floor of that size, with open orders on two fifths of the tables. */
export async function addDemoFloor({ page, command }: Client, tables = 0): Promise<void> {
  const storeId = page.activeStore
  await command('plugins.enable', { id: 'restaurant', storeId })
  // The ticket's id contains the table and the covers, so two orders at one table need different
  // covers: terrace-4 has order-terrace-4-5 and order-terrace-4-1.
  const saveTicket = async (table: string, name: string, dishes: number, covers: number, actorId?: string) => {
    const lines = Array.from({ length: dishes }, (_, index) => {
      return {
        id: `${table}-${index}`,
        itemId: MENU[index % MENU.length] ?? '',
        quantity: 1 + (index % 3),
        modifierIds: [],
      }
    })
    const ext = { restaurant: { tableId: table, covers } }
    const id = `order-${table}-${covers}`
    await command('ticket.save', { id, name, storeId, lines, ext }, actorId ? { as: { staffId: actorId } } : {})
    return id
  }

  const zones = tables
    ? ZONES.map(([id, name], index): [string, string, number[]] => {
        // Adding the index before rounding down spreads the remainder, so no table is lost: 50
        // tables become 16, 17 and 17.
        return [id, name, Array(Math.floor((tables + index) / ZONES.length)).fill(4)]
      })
    : ZONES
  let number = 0
  for (const [zoneId, name, seats] of zones) {
    // The number still counts only the tables of earlier zones, which gives the fixed floor the
    // sort orders 3, 11 and 17.
    await command('restaurant.zone.save', { id: zoneId, storeId, name, sortOrder: ZONES.length + number })
    for (const [index, capacity] of seats.entries()) {
      number++
      const id = `${zoneId}-${index + 1}`
      const table =
        zoneId === 'beach' && !tables && index === 0 ? 'Sunset long table by the frangipani' : `Table ${number}`
      await command('restaurant.table.save', { id, storeId, zoneId, name: table, capacity })
      // Numbers that end in 0, 1, 5 or 6 get an order, of three to eight dishes.
      if (tables && number % 5 < 2) await saveTicket(id, table, 3 + (number % 6), 2)
    }
  }
  // The orders below name tables of the fixed floor, which a generated one may lack.
  if (tables) return
  for (const [table, name, dishes, covers] of [
    ['inside-1', 'Table 1', 7, 2],
    ['inside-3', 'Table 3', 5, 4],
    ['inside-4', 'Table 4', 3, 3],
    ['terrace-1', 'Table 9', 1, 2],
    ['terrace-4', 'Table 12', 9, 5],
    ['terrace-4', 'Table 12 · 2', 2, 1],
    ['beach-1', 'Sunset long table by the frangipani', 24, 12],
  ] as const) {
    await saveTicket(table, name, dishes, covers)
  }
  // This id comes from the order of inside-3 with its 4 covers, so a change to that row must be
  // repeated here.
  await command('ticket.bill', { ticketId: 'order-inside-3-4', revision: 1, total: 320_000 })
  // The cashier both saves and claims this order, so the scene floor-taken shows a table that a
  // colleague holds.
  const claimedId = await saveTicket('inside-6', 'Table 6', 6, 5, 'cashier')
  await command('ticket.claim', { id: claimedId, minutes: 15, storeId }, { as: { staffId: 'cashier' } })
}
