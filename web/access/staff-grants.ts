import { grantStale } from '../../shared/access/decision.ts'
import { staffInStore } from '../../shared/access/write-stores.ts'
import { sum } from '../../shared/core/money.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { rightsVersion, roleBase } from '../../shared/schemas/role-rights.ts'
import { DEMO_PIN } from '../../shared/setup/demo.ts'
import { accountSession } from '../client/account-session.ts'
import type { Client } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { markServerUnreachable } from '../client/network.ts'
import { setOperatorMenuOpen } from '../client/on-screen.ts'
import { lockTill, type StaffGrant, signInAs } from '../client/signed-in.ts'
import { clockFailure } from '../device/clock.ts'
import type { Envelope } from '../device/envelope.ts'
import { codeOf, type Failure, failure } from '../device/failure.ts'
import {
  isGrantExpired,
  openGrant,
  payloadOf,
  type SealedGrant,
  sealGrant,
  verifyPin,
  withPayload,
} from '../device/pin-crypto.ts'
import type { ServerError } from '../device/transport.ts'
import { t } from '../i18n.ts'
import { isOwnersDevice, markLent } from './lent-device.ts'
import { MAX_PIN_ATTEMPTS, type PinLockout } from './pin-lockout.ts'
import { PIN_PATTERN } from './pin-pad.ts'
import { type SessionWatcher, saveDrafts } from './session-watcher.ts'

/**
 * Checks members' PINs. The shop server answers with a grant, which is stored on this device, encrypted with the PIN:
 * opening it is the check while offline.
 */

type GrantClient = Pick<Client, 'envelope' | 'state' | 'page' | 'request' | 'persist' | 'closeModal' | 'toast'>

interface StaffGrantDeps {
  lockout: PinLockout
  identity: Pick<Identity, 'boundStore'>
  online(): boolean
  now(): number
  /** Milliseconds by which this device's clock is ahead of the server's. */
  clockError(): number
  /** Closes the sheet that waits for a manager's PIN. */
  cancelApproval(): void
  watchers(): readonly SessionWatcher[]
}

type GrantAnswer = Partial<Omit<StaffGrant, 'staffId'>>

/** Grants last a week, so each is renewed after a day. */
const RENEW_WITHIN_MS = 6 * DAY_MS
/**
 * Pause between two requests. If the server didn't renew a grant, because rights have changed or the clocks differ, it
 * is requested again after this time.
 */
const RENEW_INTERVAL_MS = 3_600_000

interface RenewedGrant {
  before: string
  payload: string
  expiresAt: number
}

/** How long a cashier with guests waits for the server if a stored grant can open the till, too. */
const SERVER_WAIT_MS = 5_000
/** A shorter wait, if the server didn't answer last time, either. */
const SILENT_WAIT_MS = 1_000
/** Shows the notice about tasks after the page has been drawn. */
const TASKS_NOTICE_MS = 50

/** The demo's PIN is public. Training also counts as a demo, but with the shop's real members and their PINs. */
export const opensWithDemoPin = (envelope: Envelope | null): boolean => envelope?.demo === true && !envelope.training

function sealedGrants(envelope: Envelope | null): Record<string, SealedGrant> {
  const realEnvelope = envelope?.training ? envelope.trainingOf : undefined
  return { ...realEnvelope?.grants, ...envelope?.grants } as Record<string, SealedGrant>
}

export function createStaffGrants(client: GrantClient, deps: StaffGrantDeps) {
  const { lockout, now } = deps

  function requireMember(staffId: string): Staff {
    const member = staffId ? findById(client.state.staff, staffId) : undefined
    if (!member) throw failure('pin.chooseStaff', { code: 'PIN_INPUT' })
    return member
  }

  /** Counts a wrong PIN, and throws an error that tells the attempts left, or the time of the lock. */
  async function wrongPin(staffId: string): Promise<never> {
    const { remainingMs, remainingSeconds: seconds, failCount } = await lockout.recordPinFailure(staffId)
    if (remainingMs) throw failure('pin.wrongLocked', { code: 'INVALID_PIN' }, { seconds })
    const count = Math.max(0, MAX_PIN_ATTEMPTS - failCount)
    throw failure('pin.wrongAttempts', { code: 'INVALID_PIN' }, { count })
  }

  async function requestStaffGrant(staffId: string, pin: string): Promise<GrantAnswer> {
    try {
      const deviceId = client.envelope?.deviceId
      return (await client.request('POST', '/api/staff/grant', { staffId, pin, deviceId })) ?? {}
    } catch (error) {
      if (codeOf(error) === 'INVALID_PIN') throw failure('pin.wrong', { code: 'INVALID_PIN' })
      if (codeOf(error) === 'ORIGIN_DENIED') throw Object.assign(error as Failure, { network: true })
      if ((error as ServerError).status === undefined) throw failure('pin.unreachable', { network: true })
      throw error
    }
  }

  /** Members' rights in this device's data when it requested a grant. Until they change there, the grant may be newer. */
  const rightsAtGrant = new Map<string, string>()
  const localRights = (staffId: string) => rightsVersion(client.state, findById(client.state.staff, staffId))

  /** Requests a grant from the server, and stores it on this device, encrypted with the PIN. */
  async function openOnlineGrant(staffId: string, pin: string): Promise<StaffGrant> {
    rightsAtGrant.set(staffId, localRights(staffId))
    const { grant, expiresAt = 0, rightsVersion = '' } = await requestStaffGrant(staffId, pin)
    if (!grant) throw failure('pin.denied')
    // A new grant that has already expired means that this device's clock is wrong: the server would refuse all sales.
    if (expiresAt <= now()) throw clockFailure(now(), deps.clockError())
    const sealed = { ...(await sealGrant(pin, grant, expiresAt)), ...(rightsVersion && { rightsVersion }) }
    await client.persist((envelope) => ({ ...envelope, grants: { ...envelope.grants, [staffId]: sealed } }))
    return { staffId, grant, expiresAt, rightsVersion }
  }

  async function openOfflineGrant(staffId: string, pin: string): Promise<StaffGrant> {
    const sealed = sealedGrants(client.envelope)[staffId]
    if (!sealed?.encrypted) throw failure('pin.firstOnline')
    if (isGrantExpired(sealed, now())) throw failure('pin.renewOnline')
    const member = requireMember(staffId)
    if (member.pinHash && member.pinSalt && !(await verifyPin(pin, member))) return wrongPin(staffId)
    const grant = await openGrant(pin, sealed, now()).catch(() => wrongPin(staffId))
    return { staffId, grant, expiresAt: sealed.expiresAt, rightsVersion: sealed.rightsVersion ?? '' }
  }

  /** If the answer takes too long, the till counts as offline until the server answers again. */
  async function withTimeout<T>(answer: Promise<T>): Promise<T> {
    const { page } = client
    let timer: ReturnType<typeof setTimeout> | undefined
    const timeout = new Promise<never>((_resolve, reject) => {
      const failUnreachable = () => {
        markServerUnreachable(page)
        reject(failure('pin.unreachable', { network: true }))
      }
      timer = setTimeout(failUnreachable, page.serverUnreachable ? SILENT_WAIT_MS : SERVER_WAIT_MS)
    })
    try {
      return await Promise.race([answer, timeout])
    } finally {
      clearTimeout(timer)
    }
  }

  /** Opens the grant that is stored on this device if the server can't be reached. */
  async function openStaffGrant(staffId: string, pin: string): Promise<StaffGrant> {
    if (!deps.online()) return openOfflineGrant(staffId, pin)
    const canOpenOffline = !isGrantExpired(sealedGrants(client.envelope)[staffId] ?? {}, now())
    try {
      const onlineGrant = openOnlineGrant(staffId, pin)
      return await (canOpenOffline ? withTimeout(onlineGrant) : onlineGrant)
    } catch (error) {
      // Nobody can guess the PIN of a member who has none: five such attempts must not lock the till for everybody. A
      // till without any PIN hashes can't tell, and counts every attempt.
      const knowsPins = client.state.staff.some(({ pinHash }) => pinHash)
      if (codeOf(error) === 'INVALID_PIN' && knowsPins && !requireMember(staffId).pinHash) throw failure('pin.none')
      if (codeOf(error) === 'INVALID_PIN') return wrongPin(staffId)
      if (!(error as Failure).network || !sealedGrants(client.envelope)[staffId]) throw error
      return openOfflineGrant(staffId, pin)
    }
  }

  /** The till's shop. In an account's browser, others clock in for the shop on screen. */
  const workStore = () =>
    deps.identity.boundStore() ?? (accountSession(client.envelope) ? client.page.activeStore : null)

  /** Returns the member's grant for this device, or null in the demo. Doesn't change the operator. */
  async function verifyStaffPin(staffId: string, pin = ''): Promise<StaffGrant | null> {
    const member = requireMember(staffId)
    if (!PIN_PATTERN.test(pin)) throw failure('pin.format', { code: 'PIN_INPUT' })
    if (!staffInStore(client.state, member, workStore())) {
      throw failure('error.STAFF_STORE_DENIED', { code: 'STAFF_STORE_DENIED' })
    }
    await lockout.checkPinAttempt(staffId)
    let grant: StaffGrant | null = null
    if (!opensWithDemoPin(client.envelope)) grant = await openStaffGrant(staffId, pin)
    else if (pin !== (member.pin || DEMO_PIN)) return wrongPin(staffId)
    await lockout.recordPinSuccess(staffId)
    return grant
  }

  function toastPendingTasks(staffId: string): void {
    const count =
      client.state.staffConfig?.activityLoginAlert === false
        ? 0
        : sum(deps.watchers(), (watcher) => watcher.pendingTasks?.(staffId) ?? 0)
    if (count) setTimeout(() => client.toast(t('pin.tasksWaiting', { count })), TASKS_NOTICE_MS)
  }

  const OFFLINE_FAILURES: ReadonlyArray<string | undefined> = ['pin.firstOnline', 'pin.renewOnline', 'pin.unreachable']

  /**
   * While offline, owners need no grant to take their own device back from others who worked there, but only their PIN.
   * For anybody else, and for other errors, throws `grantError`.
   */
  async function verifyOwnerPin(staffId: string, pin: string, grantError: Failure): Promise<StaffGrant> {
    const member = requireMember(staffId)
    const isOwner = isOwnersDevice(client.envelope) && roleBase(client.state, member.role) === 'owner'
    if (!isOwner || !member.pinHash) throw grantError
    if (!OFFLINE_FAILURES.includes(grantError.key)) throw grantError
    if (!(await verifyPin(pin, member))) return wrongPin(staffId)
    await lockout.recordPinSuccess(staffId)
    return { staffId, grant: '', expiresAt: Number.POSITIVE_INFINITY, rightsVersion: '' }
  }

  /**
   * Makes the member the operator of this device, in their own language, and returns true. On a slow network, somebody
   * may close the pad or lock the till before the answer: then `isAwaited` is false, and a right PIN opens nothing.
   */
  async function authenticateStaff(staffId: string, pin: string, isAwaited: () => boolean): Promise<boolean> {
    const isOwner = roleBase(client.state, requireMember(staffId).role) === 'owner'
    await saveDrafts(deps.watchers())
    const grant = await verifyStaffPin(staffId, pin).catch((error) => verifyOwnerPin(staffId, pin, error))
    if (!isAwaited()) return false
    await client.persist((envelope) => ({
      ...(isOwner ? envelope : markLent(envelope)),
      currentStaff: staffId,
      sessionLanguageStaff: staffId,
    }))
    if (!isAwaited()) return false
    signInAs(client.page, staffId, grant)
    toastPendingTasks(staffId)
    return true
  }

  /**
   * Removes the grants of members whose rights were changed, and locks the till if the operator is one of them. Call it
   * after each sync.
   */
  async function revokeStaleGrants(): Promise<void> {
    const { envelope, page } = client
    if (!envelope?.state || envelope.demo) return
    const { state, grants = {} } = envelope
    const isStale = (staffId: string, version: unknown) => {
      if (rightsAtGrant.get(staffId) === localRights(staffId)) return false
      rightsAtGrant.delete(staffId)
      return grantStale(state, staffId, version)
    }
    const staleIds = Object.entries(grants)
      .filter(([staffId, sealed]) => isStale(staffId, (sealed as Partial<SealedGrant> | null)?.rightsVersion))
      .map(([staffId]) => staffId)
    const { currentGrant } = page
    if (currentGrant && isStale(currentGrant.staffId, currentGrant.rightsVersion || undefined)) {
      lockTill(page)
      setOperatorMenuOpen(page, false)
      deps.cancelApproval()
      client.closeModal()
      client.toast(t('error.GRANT_REVOKED'))
    }
    if (!staleIds.length) return
    const removeStale = (grants: Envelope['grants']) =>
      Object.fromEntries(Object.entries(grants ?? {}).filter(([staffId]) => !staleIds.includes(staffId)))
    // A grant that couldn't be removed is refused by the server anyway, and removed at the next sync.
    await client.persist((latest) => ({ ...latest, grants: removeStale(latest.grants) })).catch(() => undefined)
  }

  let renewedAt = Number.NEGATIVE_INFINITY

  /** Renews the grants on this device while it is online, so that none expires while somebody works. */
  async function renewGrants(): Promise<void> {
    const { envelope, page } = client
    if (!envelope?.shop || !deps.online() || page.serverUnreachable) return
    const allGrants = [...Object.values(sealedGrants(envelope)), page.currentGrant].flatMap((grant) => grant ?? [])
    const expiring = allGrants.filter(
      (grant) => !isGrantExpired(grant, now()) && grant.expiresAt - now() <= RENEW_WITHIN_MS,
    )
    const payloads = new Set(
      expiring.map((grant) => ('grant' in grant ? payloadOf(grant.grant) : grant.payload)).filter(Boolean),
    )
    if (!payloads.size || Math.abs(now() - renewedAt) < RENEW_INTERVAL_MS) return
    renewedAt = now()
    const answer = await client.request('POST', '/api/staff/grant/renew', { payloads: [...payloads] })
    const { grants = [] } = (answer ?? {}) as { grants?: RenewedGrant[] }
    const findRenewed = (payload: string | undefined, expiresAt: number) =>
      grants.find((renewed) => renewed.before === payload && renewed.expiresAt > expiresAt)
    const { currentGrant } = page
    const renewedCurrent = currentGrant && findRenewed(payloadOf(currentGrant.grant), currentGrant.expiresAt)
    if (renewedCurrent) {
      const grant = withPayload(currentGrant.grant, renewedCurrent.payload)
      signInAs(page, page.currentStaff, { ...currentGrant, grant, expiresAt: renewedCurrent.expiresAt })
    }
    await client.persist((latest) => {
      const sealed = Object.entries(latest.grants ?? {}).map(([staffId, grant]) => {
        const { payload, expiresAt } = grant as SealedGrant
        const { before: _, ...renewedFields } = findRenewed(payload, expiresAt) ?? {}
        return [staffId, { ...(grant as SealedGrant), ...renewedFields }]
      })
      return { ...latest, grants: Object.fromEntries(sealed) }
    })
  }

  /** True if the member's PIN can be checked offline. */
  const hasSealedGrant = (staffId: string): boolean => Boolean(sealedGrants(client.envelope)[staffId])

  return { verifyStaffPin, authenticateStaff, revokeStaleGrants, renewGrants, hasSealedGrant }
}

export type StaffGrants = ReturnType<typeof createStaffGrants>
