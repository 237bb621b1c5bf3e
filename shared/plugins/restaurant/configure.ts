/*
 * Saves the zones and tables of the floor plan. Both handlers work as upserts by id: a field
 * missing from the command falls back to the stored row, then to a default. Their checks come
 * before the assignment to the state, so a refused save leaves the lists as they were. Saving a
 * table also renames its open tickets, which must come last.
 */
import { fail } from '../../core/errors.ts'
import { editRow } from '../../core/row-index.ts'
import {
  allowKeys,
  assertBoolean,
  assertId,
  assertInteger,
  assertString,
  findById,
  type PlainObject,
} from '../../core/validate.ts'
import type { Table, Zone } from '../../schemas/floor.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { requireAnyStore } from '../../state/require-row.ts'
import { MAIN_STORE } from '../../state/shops.ts'
import { ticketsAt } from './floor.ts'

/** Zones and tables are deactivated, never deleted, since old sales refer to them. */

const MAX_ZONE_NAME = 60
const MAX_TABLE_NAME = 40
const MAX_SORT_ORDER = 9_999
const MAX_CAPACITY = 99

/**
 * The length is checked before trimming, so max also counts surrounding spaces, and a name of
 * three spaces gets as far as the blank check.
 */
const parseName = (value: unknown, max: number): string => {
  const name = assertString(value, 'data.name', { min: 1, max }).trim()
  return name || fail('INVALID_STRING', 'data.name must not be blank')
}

/**
 * Without a value, only a stored false stays inactive: a new row, or one without the flag, becomes
 * active.
 */
const parseActive = ({ active }: PlainObject, existing: Zone | undefined): boolean =>
  active === undefined ? existing?.active !== false : assertBoolean(active, 'data.active')

/**
 * An omitted number keeps the stored one, or becomes 0 on a new row. Only undefined counts as
 * omitted, so null goes on to the integer check.
 */
function parseNumber(
  data: PlainObject,
  key: 'sortOrder' | 'capacity',
  max: number,
  previous: number | undefined,
): number {
  return data[key] === undefined ? (previous ?? 0) : assertInteger(data[key], `data.${key}`, { min: 0, max })
}

/**
 * Builds a new array: a known id is replaced at its position, a new one goes to the end, and a
 * missing list counts as empty.
 */
function upsertRow<Row extends { id: string }>(rows: Row[] | undefined, row: Row): Row[] {
  if (!rows?.some(({ id }) => id === row.id)) return [...(rows ?? []), row]
  return rows.map((existing) => (existing.id === row.id ? row : existing))
}

type ZoneSaving = Partial<Zone>

export function saveZone(state: State, command: Command<ZoneSaving>): void {
  const data = allowKeys(command.data, ['id', 'storeId', 'name', 'sortOrder', 'active'], 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  const existing = findById(state.restaurantZones, id)
  const storeId = requireAnyStore(state, data.storeId ?? existing?.storeId ?? MAIN_STORE).id
  // Omitting storeId on an edit yields the stored store, so this refuses only an explicit change.
  if (existing && existing.storeId !== storeId) fail('ZONE_STORE_LOCKED', 'A zone stays in its store')
  const active = parseActive(data, existing)
  // Tables that are already inactive don't keep their zone open.
  const tables = (state.restaurantTables ?? []).filter((table) => table.zoneId === id && table.active !== false)
  if (!active && tables.some((table) => ticketsAt(state, table).length)) {
    fail('TABLE_OCCUPIED', 'A table of this zone still has an open ticket')
  }
  const name = parseName(data.name ?? existing?.name, MAX_ZONE_NAME)
  const sortOrder = parseNumber(data, 'sortOrder', MAX_SORT_ORDER, existing?.sortOrder)
  // The row is replaced whole, so a field added to Zone must also be carried over here.
  state.restaurantZones = upsertRow(state.restaurantZones, { id, storeId, name, sortOrder, active })
}

/** Renames the tickets that are named after a table: another one may get its former name. */
function renameTickets(state: State, table: Table, previousName: string): void {
  for (const ticket of ticketsAt(state, table)) {
    const { name = '' } = ticket
    // The added spaces make the match end at a whole word: "T1" matches "T1" and "T1 Budi", but
    // not "T10".
    if (!`${name} `.startsWith(`${previousName} `)) continue
    // Keeps what follows the table's name: "T1 Budi" becomes "A5 Budi" when T1 is renamed A5.
    editRow(state.tickets, ticket).name = table.name + name.slice(previousName.length)
  }
}

type TableSaving = Partial<Table>

export function saveTable(state: State, command: Command<TableSaving>): void {
  const keys = ['id', 'storeId', 'zoneId', 'name', 'capacity', 'sortOrder', 'active'] as const
  const data = allowKeys(command.data, keys, 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  const existing = findById(state.restaurantTables, id)
  const storeId = requireAnyStore(state, data.storeId ?? existing?.storeId ?? MAIN_STORE).id
  if (existing && existing.storeId !== storeId) fail('TABLE_STORE_MISMATCH', 'A table stays in its store')
  const zoneId = assertId(data.zoneId ?? existing?.zoneId, 'data.zoneId')
  // An unknown zone gives undefined here, so it is refused just like a zone of another store.
  if (findById(state.restaurantZones, zoneId)?.storeId !== storeId) fail('ZONE_UNKNOWN', 'Unknown zone in this store')
  const name = parseName(data.name ?? existing?.name, MAX_TABLE_NAME)
  const active = parseActive(data, existing)
  // Skips the table itself, so that it can be saved again under its own name. Inactive tables free
  // their names, and case is ignored: "t1" clashes with "T1".
  const hasSameName = (table: Table) =>
    table.id !== id &&
    table.storeId === storeId &&
    table.active !== false &&
    table.name.trim().toLowerCase() === name.toLowerCase()
  if (active && state.restaurantTables?.some(hasSameName)) {
    fail('TABLE_NAME_TAKEN', `Another table of this store is named ${name}`)
  }
  const capacity = parseNumber(data, 'capacity', MAX_CAPACITY, existing?.capacity)
  const sortOrder = parseNumber(data, 'sortOrder', MAX_SORT_ORDER, existing?.sortOrder)
  if (!active && ticketsAt(state, { id, storeId }).length) {
    fail('TABLE_OCCUPIED', 'This table still has an open ticket')
  }
  const row = { id, storeId, zoneId, name, capacity, sortOrder, active }
  state.restaurantTables = upsertRow(state.restaurantTables, row)
  // existing still holds the former name, because upsertRow replaced the row instead of editing
  // it.
  if (existing) renameTickets(state, row, existing.name)
}
