/*
 * Checks the parts of a station that depend on each other: its target, its printer, and the
 * station it replaces. The checks run in order and the first broken rule is the one reported.
 */
import { fail } from '../../core/errors.ts'
import { findById } from '../../core/validate.ts'
import type { Station } from '../../schemas/stations.ts'

interface StationContext {
  id: string
  path: string
  /** The shop's other stations. */
  stations: readonly Station[]
}

/** Checks the printer of a station, its target, and the station that it replaces. */
export function assertStationRules(station: Station, { id, path, stations }: StationContext): void {
  const { target = 'till', printer, replaces, zoneIds } = station
  // Without a target the station counts as `till`, so a USB printer alone passes, while the same
  // printer with target `printer` is refused.
  if (printer && printer.type !== 'tcp' && target !== 'till') {
    fail(
      'STATION_PRINTER_LOCAL',
      `${path}.printer: a Bluetooth or USB printer is the till's own (target till); a station printer is a network one`,
    )
  }
  if ((target === 'printer' || target === 'printer+screen') && !printer) {
    fail('STATION_PRINTER_INVALID', `${path}.printer: a printer target needs its printer`)
  }
  if (!replaces) return
  // Comes before the lookup: `stations` holds only the others, so a self-reference would otherwise
  // be reported as unknown.
  if (replaces === id) fail('STATION_REPLACES_INVALID', `${path}.replaces: a station cannot replace itself`)
  if (!findById(stations, replaces)) fail('STATION_UNKNOWN', `${path}.replaces: unknown station "${replaces}"`)
  if (!zoneIds?.length) {
    fail('STATION_REPLACES_INVALID', `${path}.zoneIds: name the zones where this station replaces ${replaces}`)
  }
  if (station.kind === 'expo') {
    fail('STATION_REPLACES_INVALID', `${path}.replaces: the pass does not replace a preparation station`)
  }
}
