import type { DeviceProfile } from '../shared/access/device-profile.ts'
import type { MethodAmount, SimilarSlip } from '../shared/payments/rows.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import type { Principal } from '../shared/wire/principal.ts'
import type { RefusalRow } from '../shared/wire/refusal-row.ts'

/** Rows of the server's journal, and the data beside the shop's state. */

export interface Device {
  id: string
  name: string
  storeId: string
  profile: DeviceProfile
  /** The former profile, until the device has applied the last change. */
  before?: { profile: DeviceProfile; until?: number } | undefined
  active: boolean
  /** When the device was revoked. Commands that it signed earlier still count. */
  endedAt?: string
}

export interface GrantClaims {
  id: string
  staffId: string
  deviceId: string
  role: string
  storeId: string | null
  rightsVersion: string
  expiresAt: number
  /** Approvals may carry a proof instead of the grant itself: see `verifyProof`. */
  proves?: 'command'
}

export const TWO_FACTOR_POLICIES = ['off', 'owner', 'dashboard'] as const
/** Who must use two-step verification: nobody, owners, or everybody with an account. */
export type TwoFactorPolicy = (typeof TWO_FACTOR_POLICIES)[number]

/** Data for a member's second sign-in step. */
export interface TwoFactor {
  /** Not hashed, since codes are computed from it. */
  secret: string
  /** Hashes of single-use codes. */
  recovery: string[]
  /** The time step of the last accepted code, so that no code works twice. */
  lastStep: number
}

export interface Invitation {
  email: string
  language: string
  expiresAt: number
  revoked?: true
  /** Id of the inviting member, whom the mail names. */
  by?: string | undefined
}

/**
 * The address that an account signs in with. `unproven` until its reader has confirmed it: such an address gets no
 * reset links.
 */
export interface Address {
  email: string
  unproven?: true
}

/** The purpose of a single-use link in a mail. */
export interface Link {
  purpose: 'invite' | 'reset' | 'verify'
  staffId: string
  email: string
}

/** An issued key, session or grant. Only the hash of its text is stored. */
export interface Secret {
  hash: string
  kind: 'owner' | 'device' | 'session' | 'grant' | 'display' | 'link'
  principal?: Principal
  grant?: GrantClaims
  tillId?: string
  expiresAt?: number
  rightsVersion?: string
  link?: Link
  /** The browser, as its owner recognises it. */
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
  /**
   * Money other than cash that the refused command took, and data to recognise its guest, so that other tills can
   * return it.
   */
  money?: {
    came: MethodAmount[]
    shiftId?: string
    staffId?: string
    ticketId?: string
    table?: string
    reference?: string
    like?: SimilarSlip
  }
}

/** A line of the journal. Replaying all lines builds the shop. */
export type JournalRow = { kind: 'command'; command: ClientCommand } | Fact

/** A change of data beside the state. */
export type Fact =
  /** An unreadable line. Never written. */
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
  /** A row of a list made by `defineList`. */
  | { kind: 'row'; list: string; id: string; row: object | null }
