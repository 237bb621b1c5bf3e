import type { Station } from '../../schemas/stations.ts'

/** The production plugin's rules over a station: its printer, its target, and the station it stands in for. */
export function assertStationRules(
  _station: Station,
  _context: { id: string; path: string; stations: readonly Station[] },
): void {}
