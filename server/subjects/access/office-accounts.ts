import { findById, isActive } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { type Call, type Routes, refuse, textOf } from '../../call.ts'
import type { Shop } from '../../shop.ts'
import { sendProof } from './links.ts'
import { createPasswordCheck, type NewPassword, newPassword } from './passwords.ts'
import { endSessions, memberAsked } from './sessions.ts'

/** The accounts with which members open the office: a password of their own, and an address that proved to be theirs. */

const sameName = (a: string, b: string) => a !== '' && a.toLowerCase() === b.toLowerCase()

/** What an account signs in with: the confirmed address, while another one waits for its owner's word. */
export const addressOf = (shop: Pick<Shop, 'addresses'>, { id, email = '' }: Pick<Staff, 'id' | 'email'>): string =>
  shop.addresses.get(id)?.email ?? email

export function accountOf(shop: Pick<Shop, 'addresses' | 'state'>, name: string): Staff | undefined {
  const isIts = (member: Staff) =>
    member.id === name || member.phone === name || sameName(addressOf(shop, member), name)
  return name === '' ? undefined : shop.state.staff.find((member) => isActive(member) && isIts(member))
}

/** Gives an account its password, and signs it out wherever the one before had opened it. */
export function setPassword(shop: Shop, staffId: string, password: NewPassword): string {
  const at = new Date(shop.now()).toISOString()
  shop.keep({ kind: 'password', staffId, ...password, at })
  if (shop.invitations.has(staffId)) shop.keep({ kind: 'invitation', staffId, invitation: null })
  endSessions(shop, staffId)
  return at
}

/**
 * Asks for a word from a member's address, unless it gave one. Whoever mistypes it must not give the account to a stranger:
 * until then it only signs in, with the password.
 */
export function askForProof(shop: Shop, call: Call, staffId: string): void {
  const { email = '' } = findById(shop.state.staff, staffId) ?? {}
  const known = shop.addresses.get(staffId)
  if (!shop.passwords.has(staffId) || (known && !known.unproven && known.email === email)) return
  if (!known || known.unproven) shop.keep({ kind: 'address', staffId, email, unproven: true })
  sendProof(shop, call, staffId)
}

export const ACCOUNT_LOCKED = {
  code: 'PIN_LOCKED',
  message: 'Too many wrong attempts for this account. Try again later.',
} as const

export function accountRoutes(shop: Shop): Routes {
  const assertPassword = createPasswordCheck(shop, ACCOUNT_LOCKED)

  const memberOf = (call: Call, asked: string): string =>
    findById(shop.state.staff, memberAsked(shop, call, asked))?.id ??
    refuse(404, 'UNKNOWN_STAFF', 'Unknown staff member')

  function readPassword(call: Call) {
    const stored = shop.passwords.get(memberOf(call, call.query.get('staffId') ?? ''))
    return { set: stored !== undefined, updatedAt: stored?.at ?? null }
  }

  /** The owner sets anybody's; a member changes their own, and proves the one before. */
  async function writePassword(call: Call) {
    const { body, principal, caller } = call
    const staffId = memberOf(call, textOf(body.staffId))
    if (staffId === principal.staffId) await assertPassword(staffId, call)
    const updatedAt = setPassword(shop, staffId, await newPassword(shop, caller, staffId, body.password))
    askForProof(shop, call, staffId)
    return { set: true, updatedAt }
  }

  return {
    'GET /api/accounts/password': [['owner', 'staff'], readPassword],
    'POST /api/accounts/password': [['owner', 'staff'], writePassword],
  }
}
