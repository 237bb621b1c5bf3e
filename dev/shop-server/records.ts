import type { DeviceProfile } from '../../shared/access/device-profile.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { Principal } from '../../web/device/envelope.ts'
import type { RefusalRow } from '../../web/device/refusal-list.ts'

/** What the shop server keeps beside the state. */

export interface Device {
  id: string
  name: string
  storeId: string
  profile: DeviceProfile
  active: boolean
}

export interface GrantFacts {
  id: string
  staffId: string
  deviceId: string
  role: string
  storeId: string | null
  rightsVersion: string
  expiresAt: number
}

/** What a key, a sign-in or a member's grant opens. The text itself is told once and kept as a hash only. */
export interface Secret {
  hash: string
  kind: 'owner' | 'device' | 'session' | 'grant' | 'display'
  principal?: Principal
  grant?: GrantFacts
  tillId?: string
  expiresAt?: number
  rightsVersion?: string
}

export interface Password {
  salt: string
  hash: string
  at: string
}

export interface LoggedRefusal extends RefusalRow {
  storeId: string
}

/** Everything that ever happened to the shop, one row a line. The shop is what its rows make of it. */
export type JournalRow =
  | { kind: 'shop'; id: string }
  | { kind: 'command'; command: ClientCommand }
  | { kind: 'refused'; row: LoggedRefusal }
  | { kind: 'device'; device: Device }
  | { kind: 'prefix'; prefix: string; deviceId: string }
  | { kind: 'secret'; name: string; secret: Secret | null }
  | ({ kind: 'password'; staffId: string } & Password)
