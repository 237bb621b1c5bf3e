import { groupBy } from '../../core/groups.ts'
import { findById, isActive, type PlainObject } from '../../core/validate.ts'
import type { Table, Zone } from '../../schemas/floor.ts'
import { pluginActive } from '../../schemas/hooks.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE, ticketStore } from '../../state/shops.ts'
import { byName } from '../../tickets/places.ts'
import type { Ticket } from '../../tickets/rows.ts'
import { coversOf, tableOf } from '../../tickets/seats.ts'

/** Who sits where. A table is taken by the open tickets that name it; nothing else is kept of that. */

export interface FloorTable {
  table: Table
  tickets: Ticket[]
  covers: number
  occupied: boolean
}

export interface FloorZone {
  zone: Zone
  tables: FloorTable[]
}

export const restaurantOn = (state: State, storeId: string | null): boolean =>
  pluginActive(state, 'restaurant', storeId)

const sitsAt = (ticket: Ticket, table: Pick<Table, 'id' | 'storeId'>) =>
  tableOf(ticket) === table.id && ticketStore(ticket) === table.storeId

export const ticketsAt = (state: State, table: Pick<Table, 'id' | 'storeId'>): Ticket[] =>
  state.tickets.filter((ticket) => sitsAt(ticket, table))

const inOrder = (a: Zone, b: Zone) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0) || byName(a.name, b.name)

/** The tickets of each table, looked up once for the whole floor. */
const seats = (state: State, storeId: string): Map<string, Ticket[]> =>
  groupBy(state.tickets, (ticket) => (ticketStore(ticket) === storeId ? tableOf(ticket) : null))

/**
 * What is switched off leaves the floor once its guests have: a till that hadn't heard of it may still have seated some.
 */
export function floorPlan(state: State, storeId: string = MAIN_STORE): FloorZone[] {
  const seated = seats(state, storeId)
  const place = (table: Table): FloorTable => {
    const tickets = seated.get(table.id) ?? []
    const covers = tickets.reduce((sum, ticket) => sum + coversOf(ticket), 0)
    return { table, tickets, covers, occupied: tickets.length > 0 }
  }
  const here = (row: Zone) => row.storeId === storeId
  const tables = (state.restaurantTables ?? []).filter(here).sort(inOrder).map(place)
  const zones = (state.restaurantZones ?? []).filter(here).sort(inOrder)
  return zones.flatMap((zone) => {
    const isShown = ({ table, occupied }: FloorTable) => occupied || (isActive(zone) && isActive(table))
    const own = tables.filter((row) => row.table.zoneId === zone.id && isShown(row))
    return isActive(zone) || own.length ? { zone, tables: own } : []
  })
}

/** The table that a command is about, where this till still knows its name. */
export function tableNamed({ tickets, restaurantTables }: State, data: PlainObject): string | undefined {
  const ticket = findById(tickets, data.ticketId ?? data.id)
  const seat = tableOf(data)
  return ticket?.name || (typeof data.name === 'string' && data.name) || findById(restaurantTables, seat)?.name
}
