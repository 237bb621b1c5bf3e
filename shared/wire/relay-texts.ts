import { isPlainObject } from '../core/validate.ts'

/** What the tills of one room sign for each other. The server hands out their keys, and reads what one brings of another's. */

export const RELAY_VERSION = 1
export const RELAY_PORT = 47_800
export const RELAY_SERVICE = '_tobrena-pos._tcp'

/** The shop's tills and their common key, as its server hands them out. */
export interface Roster {
  storeId: string
  key: { id: unknown; value: string }
  hubDeviceId?: string | null
  /** When the server was told of that hub. */
  hubSince?: string
  hubHost?: string
  port?: number
  devices: ReadonlyArray<{ deviceId: string; publicKey?: string }>
}

function sorted(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sorted)
  if (!isPlainObject(value)) return value
  const names = Object.keys(value).sort()
  return Object.fromEntries(names.map((name) => [name, sorted(value[name])]))
}

/** The same text on every device, in whatever order the members were written. */
export const canonical = (value: unknown): string => JSON.stringify(sorted(value))

export const commandText = (cmd: unknown): string => `tobrena-relay-cmd-v${RELAY_VERSION}\n${canonical(cmd)}`

export const helloText = (nonce: unknown, deviceId: unknown, epoch: unknown): string =>
  [`tobrena-relay-hello-v${RELAY_VERSION}`, nonce, deviceId, epoch].join('\n')
