/*
 * Defines the fields of a station and its printer, and gives two default stations to a shop that
 * has stored none. `stationList` only reads and falls back to the frozen defaults, while
 * `seedStations` writes a copy of them into the state.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertEnum,
  assertId,
  assertInteger,
  assertString,
  assertUnique,
  isActive,
} from '../core/validate.ts'
import { bool, int, oneOf, optional, type Rows, rowsOf, type SeededRow, str } from './fields.ts'
import { integerIn } from './validators.ts'

/**
 * The type doesn't show that 'tcp' needs a `host`; only `validatePrinter` enforces it.
 */
export interface StationPrinter {
  type: 'tcp' | 'bluetooth' | 'usb'
  host?: string
  port?: number
  address?: string
  deviceId?: string
  widthDots?: number
  cut?: boolean
}

/**
 * Builds a new object from the checked fields. Null and undefined are left out, so a reader has to
 * handle only missing keys.
 */
function validatePrinter(value: unknown, path: string): StationPrinter {
  const data = allowKeys(value, ['type', 'host', 'port', 'address', 'deviceId', 'widthDots', 'cut'], path)
  const printer: StationPrinter = { type: assertEnum(data.type, ['tcp', 'bluetooth', 'usb'], `${path}.type`) }
  if (data.host != null) {
    const host = assertString(data.host, `${path}.host`, { min: 1, max: 253 }).trim()
    // A host of only spaces is empty after the trim, and the `+` refuses it. Colons are allowed,
    // so an IPv6 address such as ::1 passes.
    if (!/^[A-Za-z0-9.:-]+$/.test(host)) fail('INVALID_STRING', `${path}.host must be a host name or an IP address`)
    printer.host = host
  }
  if (data.port != null) printer.port = assertInteger(data.port, `${path}.port`, { min: 1, max: 65535 })
  if (data.address != null) printer.address = assertString(data.address, `${path}.address`, { min: 1, max: 64 })
  if (data.deviceId != null) printer.deviceId = assertId(data.deviceId, `${path}.deviceId`)
  if (data.widthDots != null) {
    printer.widthDots = assertInteger(data.widthDots, `${path}.widthDots`, { min: 128, max: 1024 })
  }
  if (data.cut != null) printer.cut = assertBoolean(data.cut, `${path}.cut`)
  // Comes last, because `host` is set only after its own checks. A missing port isn't an error
  // here.
  if (printer.type === 'tcp' && !printer.host) {
    fail('STATION_PRINTER_INVALID', `${path}.host: a network printer needs its address`)
  }
  return printer
}

/**
 * Refuses an id that is listed twice, but doesn't look up whether the zones exist.
 */
function validateZoneIds(value: unknown, path: string): string[] {
  const ids = assertEach(value, path, { max: 50 }, assertId)
  return assertUnique(ids, path)
}

/**
 * `replaces` wraps `assertId` so that it gets only the value and the path, not the other arguments
 * that validators are called with.
 */
export const STATION_FIELDS = {
  name: str(80, { min: 1, required: true }),
  active: bool(true),
  sortOrder: int(-1_000_000, 1_000_000),
  kind: optional(oneOf(['prep', 'expo'])),
  target: optional(oneOf(['till', 'printer', 'screen', 'printer+screen'])),
  printer: optional(validatePrinter),
  copies: optional(integerIn(1, 3)),
  printMode: optional(oneOf(['ticket', 'item'])),
  replaces: optional((value, path) => assertId(value, path)),
  zoneIds: optional(validateZoneIds),
}

export type Station = SeededRow<typeof STATION_FIELDS, 'name'>

/** Stations of shops that never saved any: their kitchen slips have these ids. */
export const DEFAULT_STATIONS: readonly Station[] = Object.freeze([
  Object.freeze({ id: 'kitchen', name: 'Kitchen', active: true }),
  Object.freeze({ id: 'bar', name: 'Bar', active: true }),
])

/**
 * It's all or nothing: one stored station is enough to hide both defaults. `roleList` works
 * differently and adds the default roles that aren't stored.
 */
export function stationList(state: Rows): readonly Station[] {
  const stored = rowsOf<Station>(state, 'stations')
  return stored.length ? stored : DEFAULT_STATIONS
}

export function activeStationIds(state: Rows): string[] {
  return stationList(state)
    .filter(isActive)
    .map((station) => station.id)
}

/** Stores the default stations if the shop has stored none. */
export function seedStations(state: { stations?: Station[] }): Station[] {
  // An empty list counts as none. The clone is needed because the defaults are frozen and shared,
  // while the rows in the state must be editable.
  if (!state.stations?.length) state.stations = clone([...DEFAULT_STATIONS])
  return state.stations
}
