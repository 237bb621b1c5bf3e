import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { ReadOnly } from './owned.ts'

/** Who works on this device, and in which shop. Only the functions here change it. */

export interface StaffGrant {
  staffId: string
  grant: string
  /** Epoch milliseconds. */
  expiresAt: number
  rightsVersion: string
}

interface SignedIn {
  activeStore: string
  currentStaff: string
  /** The operator's PIN grant, in memory only: after a reload an enrolled till is locked. */
  currentGrant: StaffGrant | null
}

export type SignedInMemory = ReadOnly<SignedIn>

const write: (page: SignedInMemory, changes: Partial<SignedIn>) => void = Object.assign

export const nobodyYet = (): SignedIn => ({ activeStore: MAIN_STORE, currentStaff: '', currentGrant: null })

export function workIn(page: SignedInMemory, activeStore: string): void {
  write(page, { activeStore })
}

export function signInAs(page: SignedInMemory, currentStaff: string, currentGrant: StaffGrant | null): void {
  write(page, { currentStaff, currentGrant })
}

/** Where people work by PIN, nobody does until one of them has typed it. */
export function lockTill(page: SignedInMemory): void {
  write(page, { currentGrant: null })
}
