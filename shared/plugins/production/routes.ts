import { fail } from '../../core/errors.ts'
import { assertEach, assertId, findById, type PlainObject } from '../../core/validate.ts'
import type { Category } from '../../schemas/catalogue.ts'
import { type FieldContext, rowsOf } from '../../schemas/fields.ts'
import type { HookContext } from '../../schemas/hooks.ts'
import type { Item } from '../../schemas/items.ts'
import type { ModifierGroup } from '../../schemas/modifiers.ts'
import { type Station, stationList } from '../../schemas/stations.ts'
import { productionData } from '../../tickets/kitchen-data.ts'

/** The stations that an item or a category is sent to. No list at all follows the category, then the shop's default. */

export const MAX_ROUTE_STATIONS = 8

/** A route as stored: stations that exist, each once; an empty one means that the dish is served directly. */
export function validateStationIds(
  value: unknown,
  path: string,
  _record: PlainObject,
  context: FieldContext,
): string[] {
  const stations = stationList(context.state)
  const ids = assertEach(value, path, { max: MAX_ROUTE_STATIONS }, (entry, at) => {
    const id = assertId(entry, at)
    if (!findById(stations, id)) fail('STATION_UNKNOWN', `${at}: unknown station "${id}"`)
    return id
  })
  return [...new Set(ids)]
}

/** The record's own route, or null when it names none. */
export function ownRoute(record: { ext?: unknown } | undefined): readonly string[] | null {
  const ids = productionData(record).stationIds
  return Array.isArray(ids) ? ids : null
}

/** A station that something is still routed to is switched off instead, and its dishes go to the default station. */
export function keepRoutedStation(station: { id: string }, { collection, state }: HookContext): void {
  if (collection !== 'stations') return
  const { id } = station
  const rows = state as PlainObject
  const used =
    [...rowsOf<Item>(rows, 'items'), ...rowsOf<Category>(rows, 'categories')].some((row) =>
      ownRoute(row)?.includes(id),
    ) ||
    rowsOf<ModifierGroup>(rows, 'modifierGroups').some((group) => group.stationIds?.includes(id)) ||
    rowsOf<Station>(rows, 'stations').some((other) => other.replaces === id)
  if (used) {
    fail('STATION_IN_USE', 'items, categories, option groups or a zone station are routed to this station')
  }
}
