import { randomUUID } from 'node:crypto'
import { OWNER_KEY } from '../../../shared/access/owner-key.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { roleBase, roleList } from '../../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse, trimmedText } from '../../call.ts'
import type { Invitation } from '../../records.ts'
import type { Shop } from '../../shop.ts'
import { dropLinks, HOUR_MS, sendLink, verifyLink } from './links.ts'
import { findAccountMember, requestVerification, setPassword, signInAddress } from './office-accounts.ts'
import { hashNewPassword } from './passwords.ts'

/** Account access by mail: invitations, forgotten passwords and new addresses. */

const INVITATION_MS = 7 * 24 * HOUR_MS
/** Limits the mails that strangers can cause, and leaves time to open the last link. */
const MAIL_INTERVAL_MS = 10 * 60_000
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

function endInvitation(shop: Shop, staffId: string, invitation: Invitation): void {
  dropLinks(shop, staffId, 'invite')
  shop.record({ kind: 'invitation', staffId, invitation: { ...invitation, revoked: true } })
}

export function invitationRoutes(shop: Shop): Routes {
  const lastMail = new Map<string, number>()

  function invitationStatus({ revoked, expiresAt }: Invitation): string {
    if (revoked) return 'revoked'
    return expiresAt > shop.now() ? 'pending' : 'expired'
  }

  function listInvitations() {
    const invites = [...shop.invitations].flatMap(([staffId, invitation]) => {
      const member = findById(shop.state.staff, staffId)
      const { email, expiresAt } = invitation
      const row = { staffId, name: member?.name, email, status: invitationStatus(invitation) }
      return member ? { ...row, expiresAt: new Date(expiresAt).toISOString() } : []
    })
    return { invites }
  }

  /** The owner's key belongs to no member. It counts as the owner if there is only one. */
  function inviterId({ principal }: Call): string | undefined {
    if (principal.staffId) return principal.staffId
    const [owner, ...others] = shop.state.staff.filter(({ role, active }) => {
      return active !== false && roleBase(shop.state, role) === 'owner'
    })
    return others.length ? undefined : owner?.id
  }

  function sendInvitation(call: Call, staffId: string, { email, language, by }: Omit<Invitation, 'expiresAt'>): void {
    const inviter = findById(shop.state.staff, by)?.name
    sendLink(shop, call, { purpose: 'invite', staffId, email }, { validMs: INVITATION_MS, language, inviter })
    const invitation = { email, language, expiresAt: shop.now() + INVITATION_MS, ...(by && { by }) }
    shop.record({ kind: 'invitation', staffId, invitation })
  }

  /**
   * Invites a new member, who is inactive until they accept. With a `staffId`, sends that member's invitation again.
   */
  function invite(call: Call) {
    const { body } = call
    const staffId = trimmedText(body.staffId)
    if (staffId) {
      const previous = shop.invitations.get(staffId) ?? refuse(409, 'INVITE_NOT_PENDING', 'No invitation waits here')
      // The address may have been corrected since.
      const email = findById(shop.state.staff, staffId)?.email || previous.email
      sendInvitation(call, staffId, { ...previous, email, by: inviterId(call) ?? previous.by })
      return { ok: true }
    }
    const [name, email, role] = [trimmedText(body.name), trimmedText(body.email), trimmedText(body.role)]
    const storeIds = Array.isArray(body.storeIds) ? body.storeIds : []
    if (!name) refuse(400, 'INVALID_NAME', 'Enter a name')
    if (!EMAIL.test(email)) refuse(400, 'INVALID_EMAIL', 'Invalid e-mail address')
    const isAddress = (used: string | null | undefined) => used?.toLowerCase() === email.toLowerCase()
    // Somebody who hasn't accepted yet can be invited again, such as for another shop.
    const invited = shop.state.staff.find(
      ({ id, active }) => active === false && isAddress(shop.invitations.get(id)?.email),
    )
    const isEmailTaken = shop.state.staff.some(
      (member) => member !== invited && [member.email, signInAddress(shop, member)].some(isAddress),
    )
    if (isEmailTaken) refuse(409, 'INVITE_EMAIL_TAKEN', 'This address already belongs to an account')
    const roleRow = findById(roleList(shop.state), role)
    if (roleRow?.base !== 'manager' || roleRow.active === false)
      refuse(403, 'INVITE_ROLE_DENIED', 'Not a manager’s role')
    if (!storeIds.every((id) => findById(shop.state.stores, id))) refuse(403, 'INVITE_STORE_DENIED', 'Unknown shop')
    if (!call.baseUrl) refuse(409, 'ACCOUNT_ORIGIN_MISSING', 'The server’s public address is not set')

    const id = invited?.id ?? randomUUID()
    const by = inviterId(call)
    shop.saveEntity('staff', { id, name, email, role, active: false, storeIds }, by ?? OWNER_KEY)
    sendInvitation(call, id, { email, language: trimmedText(body.language), by })
    return { ok: true }
  }

  function revokeInvitation({ body }: Call) {
    const staffId = trimmedText(body.staffId)
    const invitation = shop.invitations.get(staffId)
    if (!invitation || invitation.revoked) return refuse(409, 'INVITE_NOT_PENDING', 'No invitation waits here')
    endInvitation(shop, staffId, invitation)
    return { ok: true }
  }

  /** Returns the hash of a new password, and whose it is. Checks the link before the slow hash, and again after it. */
  async function readNewPassword({ body, network }: Call, purpose: 'invite' | 'reset') {
    const { staffId } = verifyLink(shop, body.token, purpose)
    const password = await hashNewPassword(shop, network, staffId, body.password)
    return { ...verifyLink(shop, body.token, purpose), password }
  }

  async function acceptInvitation(call: Call) {
    const { staffId, email, password } = await readNewPassword(call, 'invite')
    const member = findById(shop.state.staff, staffId) ?? refuse(410, 'TOKEN_INVALID', 'This link is no longer valid')
    setPassword(shop, staffId, password)
    shop.record({ kind: 'address', staffId, email })
    dropLinks(shop, staffId)
    if (member.active === false) shop.saveEntity('staff', { id: staffId, active: true }, staffId)
    return { account: email }
  }

  const findInvitation = (address: string) =>
    [...shop.invitations].find(
      ([staffId, { email, revoked }]) =>
        !revoked && email.toLowerCase() === address.toLowerCase() && findById(shop.state.staff, staffId),
    )

  /** True if this member got a mail lately. Otherwise notes that they get one now. */
  function holdBackMail(staffId: string): boolean {
    if (Math.abs(shop.now() - (lastMail.get(staffId) ?? 0)) < MAIL_INTERVAL_MS) return true
    lastMail.set(staffId, shop.now())
    return false
  }

  /**
   * Mails a link to choose a new password, or an open invitation again. The answer is the same for unknown accounts.
   */
  function sendReset(call: Call) {
    const name = trimmedText(call.body.account)
    if (!call.baseUrl) refuse(409, 'ACCOUNT_ORIGIN_MISSING', 'The server’s public address is not set')
    const member = findAccountMember(shop, name)
    const email = member && signInAddress(shop, member)
    const isProven = member && shop.addresses.get(member.id)?.unproven !== true && shop.addresses.has(member.id)
    if (isProven && email && shop.passwords.has(member.id) && !holdBackMail(member.id)) {
      const link = { purpose: 'reset', staffId: member.id, email } as const
      sendLink(shop, call, link, { validMs: HOUR_MS, language: member.language })
    }
    // Readers of an expired invitation get here too.
    const [invitedId = '', invitation] = findInvitation(name) ?? []
    if (invitation && !holdBackMail(invitedId)) sendInvitation(call, invitedId, invitation)
    return { ok: true }
  }

  async function choosePassword(call: Call) {
    const { staffId, email, password } = await readNewPassword(call, 'reset')
    setPassword(shop, staffId, password)
    dropLinks(shop, staffId)
    return { account: email }
  }

  function confirmAddress({ body }: Call) {
    const { staffId, email } = verifyLink(shop, body.token, 'verify')
    shop.record({ kind: 'address', staffId, email })
    dropLinks(shop, staffId)
    return { ok: true }
  }

  return {
    'GET /api/accounts/invites': [['owner'], listInvitations],
    'POST /api/accounts/invites': [['owner'], invite],
    'POST /api/accounts/invites/revoke': [['owner'], revokeInvitation],
    'POST /api/accounts/link': [['anyone'], ({ body }) => ({ ok: Boolean(verifyLink(shop, body.token, body.kind)) })],
    'POST /api/accounts/invite/accept': [['anyone'], acceptInvitation],
    'POST /api/accounts/reset': [['anyone'], sendReset],
    'POST /api/accounts/reset/confirm': [['anyone'], choosePassword],
    'POST /api/accounts/verify': [['anyone'], confirmAddress],
  }
}

/**
 * Called after a member was changed. Ends their invitation, which the owner may send again, and links to a former
 * address. Asks to confirm a new address: until then the member signs in with the former one.
 */
export function endOutdatedLinks(shop: Shop, call: Call, previous: Staff, member: Staff | undefined): void {
  const { id: staffId, email } = previous
  const invitation = shop.invitations.get(staffId)
  if (invitation && !invitation.revoked) endInvitation(shop, staffId, invitation)
  if (!member || member.active === false || member.email !== email) dropLinks(shop, staffId)
  if (member && member.email !== email) requestVerification(shop, call, staffId)
}
