import { randomBytes, randomUUID } from 'node:crypto'
import { DAY_MS } from '../../../shared/core/time.ts'
import { assertId, findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { dashboardMember, dashboardShops, rightsVersion } from '../../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse, trimmedText } from '../../call.ts'
import { dropExpired } from '../../expired.ts'
import { createGuessCounter, withDailyPardon } from '../../guess-limit.ts'
import type { Shop } from '../../shop.ts'
import { enrollDevice, isIdTaken } from '../devices.ts'
import type { AccountSignIn } from './account-sign-in.ts'
import { derivePinHash, PIN_ROUNDS } from './pins.ts'
import { isOwner } from './sessions.ts'

/**
 * A stand-in for the platform's portal, which finds an account's workspaces. This one has a single workspace: this
 * server's shop.
 */

const SLUG = 'shop'
const TICKET_MS = 10 * 60_000
const PIN = /^\d{4,8}$/
/** PIN guesses are limited per till. So a manager adds the tills of a large shop on one day, and then one a day. */
const MAX_TILLS = 20

interface Ticket {
  staffId: string
  rightsVersion: string
  expiresAt: number
}

async function pinRecord(pin: string) {
  const salt = randomBytes(16)
  return { pinHash: await derivePinHash(pin, salt), pinSalt: salt.toString('base64'), pinIterations: PIN_ROUNDS }
}

export function portalRoutes(shop: Shop, signIn: AccountSignIn): Routes {
  const tickets = new Map<string, Ticket>()
  const countTill = createGuessCounter(shop.now, undefined, withDailyPardon, MAX_TILLS)

  const workspace = (baseUrl: string) => ({
    slug: SLUG,
    name: shop.state.settings.businessName || SLUG,
    apiUrl: baseUrl,
  })

  const currentRightsVersion = (member: Staff) => rightsVersion(shop.state, member)

  function enrollableStores(member: Staff) {
    const allowed = dashboardShops(shop.state, member)
    return shop.state.stores.filter(({ id, active }) => active !== false && (allowed?.includes(id) ?? true))
  }

  /** Issues a ticket that sets up one till. */
  function issueTicket(member: Staff, baseUrl: string) {
    if (!dashboardMember(shop.state, member)) refuse(403, 'ACCOUNT_ROLE_DENIED', 'Only an owner or a manager may')
    const ticket = randomUUID()
    // Kept for a day, so that the member is told that their sign-in expired.
    dropExpired(tickets, shop.now() - DAY_MS)
    tickets.set(ticket, {
      staffId: member.id,
      rightsVersion: currentRightsVersion(member),
      expiresAt: shop.now() + TICKET_MS,
    })
    const stores = enrollableStores(member).map(({ id, name }) => ({ id, name }))
    return { workspace: workspace(baseUrl), ticket, stores, hasPin: Boolean(member.pinHash), name: member.name }
  }

  /** Signs a member in to set up a till. Returns a ticket for it, or the second step of the sign-in. */
  async function startSetup(call: Call) {
    const { body, baseUrl } = call
    if (body.challenge) return issueTicket(signIn.verifySecondStep(call).member, baseUrl)
    const member = await signIn.verifyAccount(trimmedText(body.email), call)
    if (!member) return refuse(403, 'ACCOUNT_INVALID', 'Wrong e-mail or password')
    const step = signIn.startSecondStep(member, trimmedText(body.deviceId))
    return step ? { ...step, workspace: workspace(baseUrl) } : issueTicket(member, baseUrl)
  }

  /** Adds a till by such a ticket, and saves a PIN that the member chose. */
  async function enroll({ body, baseUrl }: Call) {
    const ticket = tickets.get(trimmedText(body.ticket))
    const member = findById(shop.state.staff, ticket?.staffId)
    // The ticket ends if the member leaves or their rights change.
    if (!ticket || !member || member.active === false || ticket.rightsVersion !== currentRightsVersion(member))
      return refuse(403, 'ENROLL_TICKET_INVALID', 'Unknown or used sign-in')
    if (ticket.expiresAt <= shop.now()) refuse(410, 'ENROLL_TICKET_EXPIRED', 'This sign-in expired')
    const storeId = enrollableStores(member).find(({ id }) => id === body.storeId)?.id
    if (!storeId) return refuse(403, 'NO_ENROLLABLE_STORE', 'Not a shop of this account')
    const pin = trimmedText(body.pin)
    if (pin && member.pinHash) refuse(409, 'PIN_ALREADY_SET', 'This member has a PIN already')
    const requestedId = assertId(body.deviceId, 'deviceId', { command: true })
    if (!isOwner(shop, { kind: 'staff', staffId: member.id })) countTill(member.id)
    // An id that a till or a browser uses is replaced, since all members can read those ids.
    const id = isIdTaken(shop, requestedId) ? randomUUID() : requestedId
    // Deleted before the slow hash, so that a ticket works once.
    tickets.delete(trimmedText(body.ticket))
    if (PIN.test(pin)) shop.saveEntity('staff', { id: member.id, ...(await pinRecord(pin)) }, member.id)
    return {
      apiUrl: baseUrl,
      ...enrollDevice(shop, { id, name: trimmedText(body.name), storeId }),
      pinSet: PIN.test(pin),
    }
  }

  return {
    'POST /api/app/signin': [['anyone'], startSetup],
    'POST /api/app/enroll': [['anyone'], enroll],
  }
}
