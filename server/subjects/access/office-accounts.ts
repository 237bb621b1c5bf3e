import { findById, isActive } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { type Call, type Routes, refuse, trimmedText } from '../../call.ts'
import type { Shop } from '../../shop.ts'
import { sendVerification } from './links.ts'
import { createPasswordCheck, hashNewPassword, type PasswordHash } from './passwords.ts'
import { endSessions, requestedStaffId } from './sessions.ts'

/** Members' accounts for the office, with a password and a confirmed address. */

const isSameName = (a: string, b: string) => a !== '' && a.toLowerCase() === b.toLowerCase()

/**
 * The address that a member signs in with: the former one while a new one awaits confirmation, and their e-mail address
 * if they have no account yet.
 */
export const signInAddress = (shop: Pick<Shop, 'addresses'>, { id, email = '' }: Pick<Staff, 'id' | 'email'>): string =>
  shop.addresses.get(id)?.email ?? email

/** Finds an active member by id, phone number or address. */
export function findAccountMember(shop: Pick<Shop, 'addresses' | 'state'>, name: string): Staff | undefined {
  const isNamed = (member: Staff) =>
    member.id === name || member.phone === name || isSameName(signInAddress(shop, member), name)
  return name === '' ? undefined : shop.state.staff.find((member) => isActive(member) && isNamed(member))
}

/** Sets a password, and ends the account's invitation and all of its sessions. Returns the time. */
export function setPassword(shop: Shop, staffId: string, password: PasswordHash): string {
  const at = new Date(shop.now()).toISOString()
  shop.record({ kind: 'password', staffId, ...password, at })
  if (shop.invitations.has(staffId)) shop.record({ kind: 'invitation', staffId, invitation: null })
  endSessions(shop, staffId)
  return at
}

/**
 * Sends a confirmation link if the member has a password and their address isn't confirmed. Until it is, it only serves
 * to sign in: a mistyped address must not give the account to a stranger.
 */
export function requestVerification(shop: Shop, call: Call, staffId: string): void {
  const { email = '' } = findById(shop.state.staff, staffId) ?? {}
  const current = shop.addresses.get(staffId)
  if (!shop.passwords.has(staffId) || (current && !current.unproven && current.email === email)) return
  if (!current || current.unproven) shop.record({ kind: 'address', staffId, email, unproven: true })
  sendVerification(shop, call, staffId)
}

export const ACCOUNT_LOCKED = {
  code: 'PIN_LOCKED',
  message: 'Too many wrong attempts for this account. Try again later.',
} as const

export function accountRoutes(shop: Shop): Routes {
  const assertPassword = createPasswordCheck(shop, ACCOUNT_LOCKED)

  const requestedMemberId = (call: Call, staffId: string): string =>
    findById(shop.state.staff, requestedStaffId(shop, call, staffId))?.id ??
    refuse(404, 'UNKNOWN_STAFF', 'Unknown staff member')

  function passwordStatus(call: Call) {
    const stored = shop.passwords.get(requestedMemberId(call, call.query.get('staffId') ?? ''))
    return { set: stored !== undefined, updatedAt: stored?.at ?? null }
  }

  /** Owners set any password. Members change their own, and must enter the current one. */
  async function changePassword(call: Call) {
    const { body, principal, network } = call
    const staffId = requestedMemberId(call, trimmedText(body.staffId))
    if (staffId === principal.staffId) await assertPassword(staffId, call)
    const updatedAt = setPassword(shop, staffId, await hashNewPassword(shop, network, staffId, body.password))
    requestVerification(shop, call, staffId)
    return { set: true, updatedAt }
  }

  return {
    'GET /api/accounts/password': [['owner', 'staff'], passwordStatus],
    'POST /api/accounts/password': [['owner', 'staff'], changePassword],
  }
}
