/*
 * Sets up a kitchen whose items are routed to stations, sends a table's order there, and then
 * changes the ticket so that something is left to send. `addDemoStations` takes the scene's name
 * because two scenes need another state: one marks a slip as failed, the other stops right after
 * sending. The steps in `SEND_SCENES` open the result.
 */
import type { BasketLine } from '../shared/sale/rows.ts'
import type { Client } from '../web/client/client.ts'

/** A kitchen with three stations, and a table of which one slip went out, one failed, and one course waits. */

const TABLE = 'table-7'
/**
 * Reusing the item id as line id lets the second save address the same coffee and cake lines as
 * the first.
 */
const line = (itemId: string, quantity: number, ext = {}) => ({ id: itemId, itemId, quantity, modifierIds: [], ext })

/**
 * The id after the colon must equal `TABLE`, under which the ticket is saved.
 */
const SEND = ['navigate:tickets', 'kitchen-send:table-7']

const STATIONS = ['navigate:settings', 'production-stations']

/**
 * The first three scenes share their steps; they differ in the data, which `addDemoStations`
 * prepares according to the scene name.
 */
export const SEND_SCENES = {
  send: SEND,
  'send-failed': SEND,
  'send-nothing': SEND,
  'send-message': [...SEND, 'production-message'],
  'station-list': STATIONS,
  'station-form': [...STATIONS, 'production-station:grill'],
  'send-save': ['.item-card:nth-child(2)', 'save-ticket'],
}

export async function addDemoStations({ state, page, command }: Client, scene: string): Promise<void> {
  const storeId = page.activeStore
  await command('plugins.enable', { id: 'production', storeId })
  await command('entity.upsert', { id: 'grill', name: 'Panggangan teras' }, { entity: 'stations' })
  // Coffee and juice go to the bar, the bowl to the grill, and water gets an empty list. `ext` is
  // replaced as a whole, so other extension data on these items isn't carried over.
  for (const [id, stationIds] of Object.entries({ coffee: ['bar'], juice: ['bar'], bowl: ['grill'], water: [] })) {
    const item = state.items.find((row) => row.id === id)
    await command('entity.upsert', { ...item, id, ext: { production: { stationIds } } }, { entity: 'items' })
  }
  const saveTicket = (lines: BasketLine[], fields: object = {}) =>
    command('ticket.save', { id: TABLE, name: 'Table 7', storeId, lines, ...fields })
  await saveTicket([line('coffee', 1), line('cake', 3)])
  const allergy = { allergens: ['peanuts' as const], note: 'Severe: no shared frying oil' }
  // Sends the cake while the coffee is held back. The returned `id` is needed below to name the
  // slip.
  const { id } = await command('production.send', { ticketId: TABLE, hold: ['coffee'], allergy })
  // Reports the kitchen's slip as not printed. The slip's id is the id of the sending followed by
  // the station, and the scene then goes on to the ticket change below.
  if (scene === 'send-failed') {
    const orderId = `${id}:kitchen`
    await command('production.printed', { orderId, ok: false, transport: 'tcp', error: 'timeout' })
  }
  // Stops while the ticket is still exactly as it was sent, before the changes that would give the
  // kitchen something new.
  if (scene === 'send-nothing') return
  const heldLine = { production: { held: true } }
  // Cake falls from 3 to 1, and the void reason goes with that reduction; bowl, juice and water
  // are new, and coffee stays marked as held. `expectedRevision` ties the change to revision 1, so
  // an extra save of this ticket before this point would need another number.
  await saveTicket(
    [line('coffee', 1, heldLine), line('cake', 1), line('bowl', 2), line('juice', 2), line('water', 1)],
    {
      expectedRevision: 1,
      voidReason: { reason: 'Changed their mind' },
    },
  )
}
