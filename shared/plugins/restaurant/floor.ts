import { groupBy } from '../../core/groups.ts'
import { findById, isActive, type PlainObject } from '../../core/validate.ts'
import type { Table, Zone } from '../../schemas/floor.ts'
import { pluginActive } from '../../schemas/hooks.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE, storeIdOf } from '../../state/shops.ts'
import { byName } from '../../tickets/places.ts'
import type { Ticket } from '../../tickets/rows.ts'
import { coversOf, tableOf } from '../../tickets/seats.ts'

/** The floor plan. Tables are occupied by the open tickets that name them; nothing else is stored about that. */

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

const isAtTable = (ticket: Ticket, table: Pick<Table, 'id' | 'storeId'>) =>
  tableOf(ticket) === table.id && storeIdOf(ticket) === table.storeId

export const ticketsAt = (state: State, table: Pick<Table, 'id' | 'storeId'>): Ticket[] =>
  state.tickets.filter((ticket) => isAtTable(ticket, table))

const compareOrder = (a: Zone, b: Zone) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0) || byName(a.name, b.name)

const groupTicketsByTable = (state: State, storeId: string): Map<string, Ticket[]> =>
  groupBy(state.tickets, (ticket) => (storeIdOf(ticket) === storeId ? tableOf(ticket) : null))

/** Inactive zones and tables stay until their guests have left: a till that hadn't synced may have seated some. */
export function floorPlan(state: State, storeId: string = MAIN_STORE): FloorZone[] {
  const ticketsByTable = groupTicketsByTable(state, storeId)
  const toFloorTable = (table: Table): FloorTable => {
    const tickets = ticketsByTable.get(table.id) ?? []
    const covers = tickets.reduce((sum, ticket) => sum + coversOf(ticket), 0)
    return { table, tickets, covers, occupied: tickets.length > 0 }
  }
  const isInStore = (row: Zone) => row.storeId === storeId
  const tables = (state.restaurantTables ?? []).filter(isInStore).sort(compareOrder).map(toFloorTable)
  const zones = (state.restaurantZones ?? []).filter(isInStore).sort(compareOrder)
  return zones.flatMap((zone) => {
    const isShown = ({ table, occupied }: FloorTable) => occupied || (isActive(zone) && isActive(table))
    const zoneTables = tables.filter((row) => row.table.zoneId === zone.id && isShown(row))
    return isActive(zone) || zoneTables.length ? { zone, tables: zoneTables } : []
  })
}

/** Name of the table or order that a command is about, if this till still knows it. */
export function findTableName({ tickets, restaurantTables }: State, data: PlainObject): string | undefined {
  const ticket = findById(tickets, data.ticketId ?? data.id)
  const tableId = tableOf(data)
  return ticket?.name || (typeof data.name === 'string' && data.name) || findById(restaurantTables, tableId)?.name
}
