import { randomUUID } from 'node:crypto'
import { OWNER_KEY } from '../../../shared/access/owner-key.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { roleBase, roleList } from '../../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse, textOf } from '../../call.ts'
import type { Invitation } from '../../records.ts'
import type { Shop } from '../../shop.ts'
import { dropLinks, HOUR_MS, openLink, sendLink } from './links.ts'
import { accountOf, addressOf, askForProof, setPassword } from './office-accounts.ts'
import { newPassword } from './passwords.ts'

/** People who come to an account by mail: invited, with a forgotten password, or with a new address. */

const INVITATION_MS = 7 * 24 * HOUR_MS
/** A stranger who asks for somebody's link again and again fills no inbox, and leaves them time to open the last one. */
const QUIET_MS = 10 * 60_000
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

function endInvitation(shop: Shop, staffId: string, invitation: Invitation): void {
  dropLinks(shop, staffId, 'invite')
  shop.keep({ kind: 'invitation', staffId, invitation: { ...invitation, revoked: true } })
}

export function invitationRoutes(shop: Shop): Routes {
  const lastMail = new Map<string, number>()

  function statusOf({ revoked, expiresAt }: Invitation): string {
    if (revoked) return 'revoked'
    return expiresAt > shop.now() ? 'pending' : 'expired'
  }

  function list() {
    const invites = [...shop.invitations].flatMap(([staffId, invitation]) => {
      const member = findById(shop.state.staff, staffId)
      const { email, expiresAt } = invitation
      const row = { staffId, name: member?.name, email, status: statusOf(invitation) }
      return member ? { ...row, expiresAt: new Date(expiresAt).toISOString() } : []
    })
    return { invites }
  }

  /** The owner's key names nobody: it is the owner's own where there is one owner. */
  function hostOf({ principal }: Call): string | undefined {
    if (principal.staffId) return principal.staffId
    const [owner, ...others] = shop.state.staff.filter(({ role, active }) => {
      return active !== false && roleBase(shop.state, role) === 'owner'
    })
    return others.length ? undefined : owner?.id
  }

  function send(call: Call, staffId: string, { email, language, by }: Omit<Invitation, 'expiresAt'>): void {
    const host = findById(shop.state.staff, by)?.name
    sendLink(shop, call, { purpose: 'invite', staffId, email }, { forMs: INVITATION_MS, language, host })
    const invitation = { email, language, expiresAt: shop.now() + INVITATION_MS, ...(by && { by }) }
    shop.keep({ kind: 'invitation', staffId, invitation })
  }

  /** An invited person is on the team once they accept: until then the role is theirs on paper only. */
  function invite(call: Call) {
    const { body } = call
    const known = textOf(body.staffId)
    if (known) {
      const before = shop.invitations.get(known) ?? refuse(409, 'INVITE_NOT_PENDING', 'No invitation waits here')
      // Mistyped the first time, it was put right since.
      const email = findById(shop.state.staff, known)?.email || before.email
      send(call, known, { ...before, email, by: hostOf(call) ?? before.by })
      return { ok: true }
    }
    const [name, email, role] = [textOf(body.name), textOf(body.email), textOf(body.role)]
    const storeIds = Array.isArray(body.storeIds) ? body.storeIds : []
    if (!name) refuse(400, 'INVALID_NAME', 'Enter a name')
    if (!EMAIL.test(email)) refuse(400, 'INVALID_EMAIL', 'Invalid e-mail address')
    const taken = shop.state.staff.some((member) => {
      return [member.email, addressOf(shop, member)].some((used) => used?.toLowerCase() === email.toLowerCase())
    })
    if (taken) refuse(409, 'INVITE_EMAIL_TAKEN', 'This address already belongs to an account')
    const found = findById(roleList(shop.state), role)
    if (found?.base !== 'manager' || found.active === false) refuse(403, 'INVITE_ROLE_DENIED', 'Not a manager’s role')
    if (!storeIds.every((id) => findById(shop.state.stores, id))) refuse(403, 'INVITE_STORE_DENIED', 'Unknown shop')
    if (!call.home) refuse(409, 'ACCOUNT_ORIGIN_MISSING', 'The server’s public address is not set')

    const id = randomUUID()
    const by = hostOf(call)
    const invited = { id, name, email, role, active: false, ...(storeIds.length && { storeIds }) }
    shop.write('staff', invited, by ?? OWNER_KEY)
    send(call, id, { email, language: textOf(body.language), by })
    return { ok: true }
  }

  function revoke({ body }: Call) {
    const staffId = textOf(body.staffId)
    const invitation = shop.invitations.get(staffId)
    if (!invitation || invitation.revoked) return refuse(409, 'INVITE_NOT_PENDING', 'No invitation waits here')
    endInvitation(shop, staffId, invitation)
    return { ok: true }
  }

  /** The link opens the way to a slow hash, and still has to hold after it. */
  async function chosen({ body, caller }: Call, purpose: 'invite' | 'reset') {
    const { staffId } = openLink(shop, body.token, purpose)
    const password = await newPassword(shop, caller, staffId, body.password)
    return { ...openLink(shop, body.token, purpose), password }
  }

  async function accept(call: Call) {
    const { staffId, email, password } = await chosen(call, 'invite')
    const member = findById(shop.state.staff, staffId) ?? refuse(410, 'TOKEN_INVALID', 'This link is no longer valid')
    setPassword(shop, staffId, password)
    shop.keep({ kind: 'address', staffId, email })
    dropLinks(shop, staffId)
    if (member.active === false) shop.write('staff', { id: staffId, active: true }, staffId)
    return { account: email }
  }

  const invitationTo = (address: string) =>
    [...shop.invitations].find(
      ([staffId, { email, revoked }]) =>
        !revoked && email.toLowerCase() === address.toLowerCase() && findById(shop.state.staff, staffId),
    )

  function isQuiet(staffId: string): boolean {
    if (Math.abs(shop.now() - (lastMail.get(staffId) ?? 0)) < QUIET_MS) return true
    lastMail.set(staffId, shop.now())
    return false
  }

  /** The answer never tells whether there is such an account. */
  function forgot(call: Call) {
    const name = textOf(call.body.account)
    if (!call.home) refuse(409, 'ACCOUNT_ORIGIN_MISSING', 'The server’s public address is not set')
    const member = accountOf(shop, name)
    const email = member && addressOf(shop, member)
    const proven = member && shop.addresses.get(member.id)?.unproven !== true && shop.addresses.has(member.id)
    if (proven && email && shop.passwords.has(member.id) && !isQuiet(member.id)) {
      const link = { purpose: 'reset', staffId: member.id, email } as const
      sendLink(shop, call, link, { forMs: HOUR_MS, language: member.language })
    }
    // A dead link sends its reader here, also one whose invitation ran out.
    const [invited = '', invitation] = invitationTo(name) ?? []
    if (invitation && !isQuiet(invited)) send(call, invited, invitation)
    return { ok: true }
  }

  async function choosePassword(call: Call) {
    const { staffId, email, password } = await chosen(call, 'reset')
    setPassword(shop, staffId, password)
    dropLinks(shop, staffId)
    return { account: email }
  }

  function verify({ body }: Call) {
    const { staffId, email } = openLink(shop, body.token, 'verify')
    shop.keep({ kind: 'address', staffId, email })
    dropLinks(shop, staffId)
    return { ok: true }
  }

  return {
    'GET /api/accounts/invites': [['owner'], list],
    'POST /api/accounts/invites': [['owner'], invite],
    'POST /api/accounts/invites/revoke': [['owner'], revoke],
    'POST /api/accounts/link': [['anyone'], ({ body }) => ({ ok: Boolean(openLink(shop, body.token, body.kind)) })],
    'POST /api/accounts/invite/accept': [['anyone'], accept],
    'POST /api/accounts/reset': [['anyone'], forgot],
    'POST /api/accounts/reset/confirm': [['anyone'], choosePassword],
    'POST /api/accounts/verify': [['anyone'], verify],
  }
}

/**
 * What an owner changes by hand ends what went out by mail: an invitation, which they may send again, and links to a former
 * address. The member signs in with that one until the new one proves to be theirs.
 */
export function endOutdatedLinks(shop: Shop, call: Call, before: Staff, member: Staff | undefined): void {
  const { id: staffId, email } = before
  const invitation = shop.invitations.get(staffId)
  if (invitation && !invitation.revoked) endInvitation(shop, staffId, invitation)
  if (!member || member.active === false || member.email !== email) dropLinks(shop, staffId)
  if (member && member.email !== email) askForProof(shop, call, staffId)
}
