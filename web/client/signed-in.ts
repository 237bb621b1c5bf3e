import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { ReadOnly } from './read-only.ts'

/** The operator of this device and the current shop. Only the functions here change them. */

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
  /** The grant for the operator's PIN. It isn't stored, so an enrolled till is locked after a reload. */
  currentGrant: StaffGrant | null
}

export type SignedInMemory = ReadOnly<SignedIn>

const write: (page: SignedInMemory, changes: Partial<SignedIn>) => void = Object.assign

export const initialSignIn = (): SignedIn => ({ activeStore: MAIN_STORE, currentStaff: '', currentGrant: null })

export function setActiveStore(page: SignedInMemory, activeStore: string): void {
  write(page, { activeStore })
}

export function signInAs(page: SignedInMemory, currentStaff: string, currentGrant: StaffGrant | null): void {
  write(page, { currentStaff, currentGrant })
}

/** Locks the till until somebody enters a PIN. */
export function lockTill(page: SignedInMemory): void {
  write(page, { currentGrant: null })
}
