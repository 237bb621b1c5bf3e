import { isPlainObject } from '../core/validate.ts'

/**
 * Texts that the tills of a room sign. The server distributes their keys and verifies commands that one till sends for
 * another.
 */

export const RELAY_VERSION = 1
export const RELAY_PORT = 47_800
export const RELAY_SERVICE = '_tobrena-pos._tcp'

/** The shop's tills and their shared key, from the server. */
export interface Roster {
  storeId: string
  key: { id: unknown; value: string }
  hubDeviceId?: string | null
  /** When the hub was chosen. */
  hubSince?: string
  hubHost?: string
  port?: number
  devices: ReadonlyArray<{ deviceId: string; publicKey?: string }>
}

function sortKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortKeys)
  if (!isPlainObject(value)) return value
  const names = Object.keys(value).sort()
  return Object.fromEntries(names.map((name) => [name, sortKeys(value[name])]))
}

/** JSON with sorted keys, so that every device signs the same text. */
export const canonical = (value: unknown): string => JSON.stringify(sortKeys(value))

export const commandText = (cmd: unknown): string => `tobrena-relay-cmd-v${RELAY_VERSION}\n${canonical(cmd)}`

export const helloText = (nonce: unknown, deviceId: unknown, epoch: unknown): string =>
  [`tobrena-relay-hello-v${RELAY_VERSION}`, nonce, deviceId, epoch].join('\n')
