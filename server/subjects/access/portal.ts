import { randomBytes, randomUUID } from 'node:crypto'
import { assertId, findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { dashboardMember, dashboardShops, rightsVersion } from '../../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse, textOf } from '../../call.ts'
import type { Shop } from '../../shop.ts'
import { enrolDevice } from '../devices.ts'
import type { AccountSignIn } from './account-sign-in.ts'
import { hashOfPin, PIN_ROUNDS } from './pins.ts'

/**
 * Stands in for the platform's portal, which finds the workspaces of an account and passes the app on to their servers.
 * This one knows a single workspace: the shop of this server.
 */

const SLUG = 'shop'
const TICKET_MS = 10 * 60_000
const PIN = /^\d{4,8}$/

interface Ticket {
  staffId: string
  rightsVersion: string
  expiresAt: number
}

async function pinRecord(pin: string) {
  const salt = randomBytes(16)
  return { pinHash: await hashOfPin(pin, salt), pinSalt: salt.toString('base64'), pinIterations: PIN_ROUNDS }
}

export function portalRoutes(shop: Shop, signIn: AccountSignIn): Routes {
  const tickets = new Map<string, Ticket>()

  const workspace = (home: string) => ({ slug: SLUG, name: shop.state.settings.businessName || SLUG, apiUrl: home })

  const rights = (member: Staff) => rightsVersion(shop.state, member)

  /** The shops in which this member may set up a till. */
  function shopsOf(member: Staff) {
    const allowed = dashboardShops(shop.state, member)
    return shop.state.stores.filter(({ id, active }) => active !== false && (allowed?.includes(id) ?? true))
  }

  /** Lets an account set up one till. */
  function admit(member: Staff, home: string) {
    if (!dashboardMember(shop.state, member)) refuse(403, 'ACCOUNT_ROLE_DENIED', 'Only an owner or a manager may')
    const ticket = randomUUID()
    tickets.set(ticket, { staffId: member.id, rightsVersion: rights(member), expiresAt: shop.now() + TICKET_MS })
    const stores = shopsOf(member).map(({ id, name }) => ({ id, name }))
    return { workspace: workspace(home), ticket, stores, hasPin: Boolean(member.pinHash), name: member.name }
  }

  async function enter(call: Call) {
    const { body, home } = call
    if (body.challenge) return admit(signIn.pass(call).member, home)
    const member = await signIn.memberBy(textOf(body.email), call)
    if (!member) return refuse(403, 'ACCOUNT_INVALID', 'Wrong e-mail or password')
    const step = signIn.nextStep(member, textOf(body.deviceId))
    return step ? { ...step, workspace: workspace(home) } : admit(member, home)
  }

  async function enrol({ body, home }: Call) {
    const ticket = tickets.get(textOf(body.ticket))
    const member = findById(shop.state.staff, ticket?.staffId)
    // Whoever left the team since, or may do less, signs in again.
    if (!ticket || !member || member.active === false || ticket.rightsVersion !== rights(member))
      return refuse(403, 'ENROLL_TICKET_INVALID', 'Unknown or used sign-in')
    if (ticket.expiresAt <= shop.now()) refuse(410, 'ENROLL_TICKET_EXPIRED', 'This sign-in expired')
    const storeId = shopsOf(member).find(({ id }) => id === body.storeId)?.id
    if (!storeId) return refuse(403, 'NO_ENROLLABLE_STORE', 'Not a shop of this account')
    const pin = textOf(body.pin)
    if (pin && member.pinHash) refuse(409, 'PIN_ALREADY_SET', 'This member has a PIN already')
    const asked = assertId(body.deviceId, 'deviceId', { command: true })
    // A till that signed out comes back as a new one: nobody can tell it from a stranger that names its id.
    const id = shop.devices.has(asked) ? randomUUID() : asked
    // Gone before the PIN is hashed, which is slow: one ticket sets up one till.
    tickets.delete(textOf(body.ticket))
    if (PIN.test(pin)) shop.write('staff', { id: member.id, ...(await pinRecord(pin)) }, member.id)
    return { apiUrl: home, ...enrolDevice(shop, { id, name: textOf(body.name), storeId }), pinSet: PIN.test(pin) }
  }

  return {
    'POST /api/app/signin': [['anyone'], enter],
    'POST /api/app/enroll': [['anyone'], enrol],
  }
}
