/*
 * Makes the commands of a shop's past as plain data, without sending them. One function gives the
 * setup, the other a day of trade, in which a running clock stamps each command and a dice seeded
 * with the day draws the baskets. Ids are derived from the day and the receipt, so commands can
 * refer to one another and a day can be made again exactly.
 */
import { dayWindow } from '../../shared/core/business-day.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { dice } from '../../shared/testing/random-day.ts'

/** The commands of a café whose two tills sell 200 receipts a day. */

export const ITEMS = 2_000
const RECEIPTS_A_DAY = 200
const TABLE_SALES_IN_TEN = 5
const TRACKED_INTERVAL = 4
const OPENS_AT = 8
const OPEN_HOURS = 13
const TILLS = ['till-1', 'till-2']
const HOUR_MS = 3_600_000

const createMany = <T>(count: number, make: (index: number) => T): T[] =>
  Array.from({ length: count }, (_, index) => make(index))

const FIRST_NAMES = ['Ayu', 'Budi', 'Citra', 'Dewi', 'Eka', 'Fajar', 'Gita', 'Hadi', 'Indah', 'Joko', 'Made', 'Sari']
const LAST_NAMES = ['Halim', 'Kusuma', 'Lestari', 'Nugroho', 'Permata', 'Pratama', 'Santoso', 'Saputra', 'Wijaya']

/**
 * The 12 first and 9 last names give 108 pairs before the number at the end goes up, so the
 * lengths of both lists are fixed here. Customer 25 is Budi Lestari 0, with the phone number
 * 081200197975. Numbers don't repeat below 100 million customers, as 7,919 shares no factor with
 * that.
 */
function createCustomer(index: number) {
  const [first, last] = [FIRST_NAMES[index % 12], LAST_NAMES[Math.floor(index / 12) % 9]]
  const phone = `0812${String((index * 7_919) % 100_000_000).padStart(8, '0')}`
  return { id: `c${index}`, name: `${first} ${last} ${Math.floor(index / 108)}`, phone }
}

/** Commands that set up the shop, with every fourth item counted in stock. */
export function createSetup(day: string, items = ITEMS, customers = 0): ClientCommand[] {
  const origin = { actor: 'owner', deviceId: 'office', at: dayWindow(day).from }
  const upsert = (id: string, entity: string, data: ClientCommand['data']) => ({
    ...origin,
    id,
    type: 'entity.upsert',
    entity,
    data,
  })
  const stations = ['kitchen', 'bar'].map((id) => ({ id, name: id }))
  return [
    { ...origin, id: 'settings', type: 'settings.update', data: { requireShift: false, allowNegativeStock: true } },
    upsert('owner', 'staff', { id: 'owner', name: 'Owner', role: 'owner' }),
    ...TILLS.map((id) => upsert(`at-${id}`, 'staff', { id: `at-${id}`, name: id, role: 'cashier' })),
    ...stations.map((station) => upsert(`station-${station.id}`, 'stations', station)),
    ...createMany(customers, (index) => upsert(`customer${index}`, 'customers', createCustomer(index))),
    ...createMany(items, (index) => {
      const tracked = index % TRACKED_INTERVAL === 0
      const item = { id: `i${index}`, name: `Item ${index}`, price: 10_000 + index * 100, cost: 4_000 }
      return upsert(`item${index}`, 'items', { ...item, trackStock: tracked })
    }),
  ]
}

/** Commands that the tills send on a day. The same day always gives the same ones. */
export function createDay(day: string): ClientCommand[] {
  // The draws come from one sequence, so an added or moved draw changes everything after it on
  // that day.
  const draw = dice(Number(day.replaceAll('-', '')))
  const start = Date.parse(dayWindow(day).from) + OPENS_AT * HOUR_MS
  const commands: ClientCommand[] = []
  let time = start
  const send = (till: string, name: string, type: string, data: object) => {
    // Moves the clock on a second per command, so no two commands of a day share a time.
    time += 1_000
    const at = new Date(time).toISOString()
    commands.push({
      id: `${day}-${name}`,
      type,
      data: data as ClientCommand['data'],
      actor: `at-${till}`,
      deviceId: till,
      at,
    })
  }
  for (const till of TILLS) send(till, `${till}-open`, 'shift.open', { id: `${day}-${till}`, startingCash: 500_000 })
  for (let index = 0; index < RECEIPTS_A_DAY; index++) {
    // Spreads receipts 234 seconds apart, the last one starting 12 hours and 56 minutes after
    // opening. The maximum keeps the clock from going back: the first receipt follows the two
    // shift openings.
    time = Math.max(time, start + (index / RECEIPTS_A_DAY) * OPEN_HOURS * HOUR_MS)
    const till = TILLS[index % TILLS.length] ?? ''
    const id = `${day}-${index}`
    const ticketId = `${id}-t`
    const lines = createMany(1 + draw.below(5), (line) => ({
      id: `${id}-${line}`,
      itemId: `i${draw.below(ITEMS / 10) * 10 + (line % 10)}`,
      quantity: 1 + draw.below(2),
    }))
    const atTable = draw.below(10) < TABLE_SALES_IN_TEN
    if (atTable) {
      send(till, `${index}-save`, 'ticket.save', { id: ticketId, name: `Table ${index % 30}`, lines })
      send(till, `${index}-kitchen`, 'kitchen.send', { ticketId, stationId: 'kitchen' })
      for (const status of ['preparing', 'ready', 'served']) {
        // The kitchen order goes by the id of the `kitchen.send` command above, so both names must
        // stay alike.
        send(till, `${index}-${status}`, 'kitchen.status', { id: `${day}-${index}-kitchen`, status })
      }
    }
    // More than the dearest basket costs at list price, about 2.1 million.
    const payments = [{ methodId: 'cash', amount: 10_000_000 }]
    // The first till's receipts start with A, the second's with B, followed by the day without its
    // century.
    const number = `${TILLS.indexOf(till) ? 'B' : 'A'}${day.replaceAll('-', '').slice(2)}-${index + 1}`
    const sale = { id: `${id}-s`, number, lines, payments, shiftId: `${day}-${till}`, ...(atTable && { ticketId }) }
    send(till, `${index}-sale`, 'sale.complete', sale)
    send(till, `${index}-paper`, 'receipt.issue', { saleId: sale.id, presentation: { businessName: 'Kafe' } })
  }
  // Comes after the last receipt, since the sales name these shifts.
  for (const till of TILLS) {
    send(till, `${till}-close`, 'shift.close', { id: `${day}-${till}`, actualCash: 0, differenceReason: 'Counted' })
  }
  return commands
}
