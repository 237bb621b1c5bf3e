import { fail } from '../../core/errors.ts'
import { assertEach, assertId, findById, type PlainObject } from '../../core/validate.ts'
import type { Category } from '../../schemas/catalogue.ts'
import { type FieldContext, rowsOf } from '../../schemas/fields.ts'
import type { HookContext } from '../../schemas/hooks.ts'
import type { Item } from '../../schemas/items.ts'
import type { ModifierGroup } from '../../schemas/modifiers.ts'
import { type Station, stationList } from '../../schemas/stations.ts'
import { productionData } from '../../tickets/kitchen-data.ts'

/**
 * The stations that prepare an item or a category. An item without a list follows its category; a category without one,
 * the shop's default.
 */

export const MAX_ROUTE_STATIONS = 8

/** Removes duplicates. An empty route means that the dish is served directly. */
export function validateStationIds(
  value: unknown,
  path: string,
  _record: PlainObject,
  context: FieldContext,
): string[] {
  const stations = stationList(context.state)
  const ids = assertEach(value, path, { max: MAX_ROUTE_STATIONS }, (entry, entryPath) => {
    const id = assertId(entry, entryPath)
    if (!findById(stations, id)) fail('STATION_UNKNOWN', `${entryPath}: unknown station "${id}"`)
    return id
  })
  return [...new Set(ids)]
}

/** Returns null if the record has no route of its own. */
export function ownRoute(record: { ext?: unknown } | undefined): readonly string[] | null {
  const ids = productionData(record).stationIds
  return Array.isArray(ids) ? ids : null
}

/**
 * A station that is still in use can't be deleted. It can be switched off instead: its dishes then go to the default
 * station.
 */
export function assertStationUnused(station: { id: string }, { collection, state }: HookContext): void {
  if (collection !== 'stations') return
  const { id } = station
  const rows = state as PlainObject
  const isUsed =
    [...rowsOf<Item>(rows, 'items'), ...rowsOf<Category>(rows, 'categories')].some((row) =>
      ownRoute(row)?.includes(id),
    ) ||
    rowsOf<ModifierGroup>(rows, 'modifierGroups').some((group) => group.stationIds?.includes(id)) ||
    rowsOf<Station>(rows, 'stations').some((zoneStation) => zoneStation.replaces === id)
  if (isUsed) {
    fail('STATION_IN_USE', 'items, categories, option groups or a zone station are routed to this station')
  }
}
