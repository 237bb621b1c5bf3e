import type { DeviceProfile } from '../shared/access/device-profile.ts'
import type { Came, LikeSlip } from '../shared/payments/rows.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import type { Principal } from '../shared/wire/principal.ts'
import type { RefusalRow } from '../shared/wire/refusal-row.ts'

/** What the shop server keeps beside the state. */

export interface Device {
  id: string
  name: string
  storeId: string
  profile: DeviceProfile
  /** What it was for until it had taken up the last change. */
  before?: { profile: DeviceProfile; until?: number } | undefined
  active: boolean
  /** When it was shut out: what it had signed before that counts. */
  endedAt?: string
}

export interface GrantFacts {
  id: string
  staffId: string
  deviceId: string
  role: string
  storeId: string | null
  rightsVersion: string
  expiresAt: number
  /** Tells the till that an approval need not carry the grant itself: see `openProof`. */
  proves?: 'command'
}

export const TWO_FACTOR_POLICIES = ['off', 'owner', 'dashboard'] as const
/** Whom the shop obliges to two-step verification: nobody, owners, or every account. */
export type TwoFactorPolicy = (typeof TWO_FACTOR_POLICIES)[number]

/** The second step of a member's sign-in: a secret that their phone knows too, and codes for when it is lost. */
export interface TwoFactor {
  /** In clear, for it makes the codes. */
  secret: string
  /** Hashes; each code works once. */
  recovery: string[]
  /** The time step of the last code that was taken: it works once too. */
  lastStep: number
}

export interface Invitation {
  email: string
  language: string
  expiresAt: number
  revoked?: true
  /** The member who invited, as the mail names them. */
  by?: string | undefined
}

/** What an account signs in with. Its mails go there once somebody there has proved to be its member. */
export interface Address {
  email: string
  unproven?: true
}

/** What a link in a mail lets its reader do, once. */
export interface Link {
  purpose: 'invite' | 'reset' | 'verify'
  staffId: string
  email: string
}

/** What a key, a sign-in or a member's grant opens. The text itself is told once and kept as a hash only. */
export interface Secret {
  hash: string
  kind: 'owner' | 'device' | 'session' | 'grant' | 'display' | 'link'
  principal?: Principal
  grant?: GrantFacts
  tillId?: string
  expiresAt?: number
  rightsVersion?: string
  link?: Link
  /** The browser that signed in, as its owner recognises it. */
  agent?: string
  ip?: string
  at?: number
}

export interface Password {
  salt: string
  hash: string
  at: string
}

export interface LoggedRefusal extends RefusalRow {
  storeId: string
  /** What it had taken beside its cash, and what tells its guest: other tills may give that back. */
  money?: {
    came: Came[]
    shiftId?: string
    staffId?: string
    ticketId?: string
    table?: string
    reference?: string
    like?: LikeSlip
  }
}

/** Everything that ever happened to the shop, one row a line. The shop is what its rows make of it. */
export type JournalRow = { kind: 'command'; command: ClientCommand } | Fact

/** What the state doesn't tell. */
export type Fact =
  /** A line that can't be read any more; never written. */
  | { kind: 'damaged' }
  | { kind: 'shop'; id: string }
  | { kind: 'refused'; row: LoggedRefusal }
  | { kind: 'device'; device: Device }
  | { kind: 'prefix'; prefix: string; deviceId: string }
  | { kind: 'secret'; name: string; secret: Secret | null }
  | ({ kind: 'password'; staffId: string } & Password)
  | ({ kind: 'address'; staffId: string } & Address)
  | { kind: 'twoFactor'; staffId: string; twoFactor: TwoFactor | null }
  | { kind: 'policy'; policy: TwoFactorPolicy }
  | { kind: 'invitation'; staffId: string; invitation: Invitation | null }
  /** One row of a list that a subject keeps for itself. */
  | { kind: 'row'; list: string; id: string; row: object | null }
