import { grantStale } from '../../shared/access/decision.ts'
import { staffInStore } from '../../shared/access/write-stores.ts'
import { sum } from '../../shared/core/money.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { roleBase } from '../../shared/schemas/role-rights.ts'
import { DEMO_PIN } from '../../shared/setup/demo.ts'
import type { Client } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { markServerUnreachable } from '../client/network.ts'
import { openOperatorMenu } from '../client/on-screen.ts'
import { lockTill, type StaffGrant, signInAs } from '../client/signed-in.ts'
import { clockFailure } from '../device/clock.ts'
import type { Envelope } from '../device/envelope.ts'
import { codeOf, type Failure, failure } from '../device/failure.ts'
import {
  grantExpired,
  openGrant,
  payloadOf,
  type SealedGrant,
  sealGrant,
  verifyPin,
  withPayload,
} from '../device/pin-crypto.ts'
import type { ServerError } from '../device/transport.ts'
import { t } from '../i18n.ts'
import { isOwnersDevice, lent } from './lent-device.ts'
import { PIN_ATTEMPTS, type PinLockout } from './pin-lockout.ts'
import { PIN_PATTERN } from './pin-pad.ts'
import { type SessionWatcher, saveDrafts } from './watchers.ts'

/** A member proves who they are with a PIN: to the shop server, or offline to what it left sealed on this device. */

type GrantClient = Pick<Client, 'envelope' | 'state' | 'page' | 'request' | 'persist' | 'closeModal' | 'toast'>

interface StaffGrantDeps {
  lockout: PinLockout
  identity: Pick<Identity, 'boundStore'>
  online(): boolean
  now(): number
  /** By how much this device's clock is ahead of the server's. */
  clockError(): number
  /** Ends the wait for a manager's PIN. */
  cancelApproval(): void
  watchers(): readonly SessionWatcher[]
}

type GrantAnswer = Partial<Omit<StaffGrant, 'staffId'>>

/** A grant of a week is renewed once a day. */
const RENEWED_FROM = 6 * DAY_MS
/** Grants that the server didn't renew are asked for again after an hour: rights may have changed, or the clocks differ. */
const ASKED_AGAIN = 3_600_000

interface Renewed {
  before: string
  payload: string
  expiresAt: number
}

/** A cashier with guests waits no longer for a silent server, where a grant that is kept here opens the till too. */
const SERVER_WAIT_MS = 5_000
/** The same wait, where the server was silent the last time too. */
const SILENT_WAIT_MS = 1_000
/** Waiting tasks are told once the page that the sign-in opened has been drawn. */
const TASKS_NOTICE_MS = 50

/** Everybody's PIN is known in a demo. A training session is a demo too, but with a real shop's staff. */
export const opensWithDemoPin = (envelope: Envelope | null): boolean => envelope?.demo === true && !envelope.training

function sealedGrants(envelope: Envelope | null): Record<string, SealedGrant> {
  const around = envelope?.training ? envelope.trainingOf : undefined
  return { ...around?.grants, ...envelope?.grants } as Record<string, SealedGrant>
}

export function createStaffGrants(client: GrantClient, deps: StaffGrantDeps) {
  const { lockout, now } = deps

  function memberOf(staffId: string): Staff {
    const member = staffId ? findById(client.state.staff, staffId) : undefined
    if (!member) throw failure('pin.chooseStaff', { code: 'PIN_INPUT' })
    return member
  }

  async function wrongPin(staffId: string): Promise<never> {
    const { remainingMs, remainingSeconds: seconds, failCount } = await lockout.recordPinFailure(staffId)
    if (remainingMs) throw failure('pin.wrongLocked', { code: 'INVALID_PIN' }, { seconds })
    const count = Math.max(0, PIN_ATTEMPTS - failCount)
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

  async function grantedOnline(staffId: string, pin: string): Promise<StaffGrant> {
    const { grant, expiresAt = 0, rightsVersion = '' } = await requestStaffGrant(staffId, pin)
    if (!grant) throw failure('pin.denied')
    // By this device's clock, the new grant has expired already: the server would refuse all that is sold.
    if (expiresAt <= now()) throw clockFailure(now(), deps.clockError())
    const sealed = { ...(await sealGrant(pin, grant, expiresAt)), ...(rightsVersion && { rightsVersion }) }
    await client.persist((envelope) => ({ ...envelope, grants: { ...envelope.grants, [staffId]: sealed } }))
    return { staffId, grant, expiresAt, rightsVersion }
  }

  async function openOfflineGrant(staffId: string, pin: string): Promise<StaffGrant> {
    const sealed = sealedGrants(client.envelope)[staffId]
    if (!sealed?.encrypted) throw failure('pin.firstOnline')
    if (grantExpired(sealed, now())) throw failure('pin.renewOnline')
    const member = memberOf(staffId)
    if (member.pinHash && member.pinSalt && !(await verifyPin(pin, member))) return wrongPin(staffId)
    const grant = await openGrant(pin, sealed, now()).catch(() => wrongPin(staffId))
    return { staffId, grant, expiresAt: sealed.expiresAt, rightsVersion: sealed.rightsVersion ?? '' }
  }

  /** When an answer takes too long, the till counts as offline until the server is heard again. */
  async function inTime<T>(answer: Promise<T>): Promise<T> {
    const { page } = client
    let timer: ReturnType<typeof setTimeout> | undefined
    const silence = new Promise<never>((_resolve, reject) => {
      const giveUp = () => {
        markServerUnreachable(page)
        reject(failure('pin.unreachable', { network: true }))
      }
      timer = setTimeout(giveUp, page.serverUnreachable ? SILENT_WAIT_MS : SERVER_WAIT_MS)
    })
    try {
      return await Promise.race([answer, silence])
    } finally {
      clearTimeout(timer)
    }
  }

  async function granted(staffId: string, pin: string): Promise<StaffGrant> {
    if (!deps.online()) return openOfflineGrant(staffId, pin)
    const opensOffline = !grantExpired(sealedGrants(client.envelope)[staffId] ?? {}, now())
    try {
      const answer = grantedOnline(staffId, pin)
      return await (opensOffline ? inTime(answer) : answer)
    } catch (error) {
      // Who has no PIN yet can't guess it: five such tries must not lock the till for everybody. A till that knows nobody's PIN
      // can't tell these apart, and counts every try.
      const knowsPins = client.state.staff.some(({ pinHash }) => pinHash)
      if (codeOf(error) === 'INVALID_PIN' && knowsPins && !memberOf(staffId).pinHash) throw failure('pin.none')
      if (codeOf(error) === 'INVALID_PIN') return wrongPin(staffId)
      if (!(error as Failure).network || !sealedGrants(client.envelope)[staffId]) throw error
      return openOfflineGrant(staffId, pin)
    }
  }

  /** The member's grant for this device; none in the demo. It never changes who operates the till. */
  async function verifyStaffPin(staffId: string, pin = ''): Promise<StaffGrant | null> {
    const member = memberOf(staffId)
    if (!PIN_PATTERN.test(pin)) throw failure('pin.format', { code: 'PIN_INPUT' })
    if (!staffInStore(client.state, member, deps.identity.boundStore())) {
      throw failure('error.STAFF_STORE_DENIED', { code: 'STAFF_STORE_DENIED' })
    }
    await lockout.checkPinAttempt(staffId)
    let grant: StaffGrant | null = null
    if (!opensWithDemoPin(client.envelope)) grant = await granted(staffId, pin)
    else if (pin !== (member.pin || DEMO_PIN)) return wrongPin(staffId)
    await lockout.recordPinSuccess(staffId)
    return grant
  }

  function tellTasks(staffId: string): void {
    const count =
      client.state.staffConfig?.activityLoginAlert === false
        ? 0
        : sum(deps.watchers(), (watcher) => watcher.pendingTasks?.(staffId) ?? 0)
    if (count) setTimeout(() => client.toast(t('pin.tasksWaiting', { count })), TASKS_NOTICE_MS)
  }

  const WITHOUT_SERVER: ReadonlyArray<string | undefined> = ['pin.firstOnline', 'pin.renewOnline', 'pin.unreachable']

  /** The owner's own device opens to their PIN without a grant, also offline: they get it back from others who worked there. */
  async function ownerHere(staffId: string, pin: string, error: Failure): Promise<StaffGrant> {
    const member = memberOf(staffId)
    const isOwner = isOwnersDevice(client.envelope) && roleBase(client.state, member.role) === 'owner'
    if (!isOwner || !member.pinHash) throw error
    if (!WITHOUT_SERVER.includes(error.key)) throw error
    if (!(await verifyPin(pin, member))) return wrongPin(staffId)
    await lockout.recordPinSuccess(staffId)
    return { staffId, grant: '', expiresAt: Number.POSITIVE_INFINITY, rightsVersion: '' }
  }

  /**
   * Makes the member the operator of this device, in their own language. On a slow network, somebody may have closed the pad or
   * locked the till before the answer: then a right PIN opens nothing.
   */
  async function authenticateStaff(staffId: string, pin: string, isAwaited: () => boolean): Promise<boolean> {
    const isOwner = roleBase(client.state, memberOf(staffId).role) === 'owner'
    await saveDrafts(deps.watchers())
    const grant = await verifyStaffPin(staffId, pin).catch((error) => ownerHere(staffId, pin, error))
    if (!isAwaited()) return false
    await client.persist((envelope) => ({
      ...(isOwner ? envelope : lent(envelope)),
      currentStaff: staffId,
      sessionLanguageStaff: staffId,
    }))
    if (!isAwaited()) return false
    signInAs(client.page, staffId, grant)
    tellTasks(staffId)
    return true
  }

  /** Drops the grants of members whose rights changed, once a pull has told. */
  async function revokeStaleGrants(): Promise<void> {
    const { envelope, page } = client
    if (!envelope?.state || envelope.demo) return
    const { state, grants = {} } = envelope
    const stale = (staffId: string, version: unknown) => grantStale(state, staffId, version)
    const gone = Object.entries(grants)
      .filter(([staffId, sealed]) => stale(staffId, (sealed as Partial<SealedGrant> | null)?.rightsVersion))
      .map(([staffId]) => staffId)
    const { currentGrant } = page
    if (currentGrant && stale(currentGrant.staffId, currentGrant.rightsVersion || undefined)) {
      lockTill(page)
      openOperatorMenu(page, false)
      deps.cancelApproval()
      client.closeModal()
      client.toast(t('error.GRANT_REVOKED'))
    }
    if (!gone.length) return
    const without = (grants: Envelope['grants']) =>
      Object.fromEntries(Object.entries(grants ?? {}).filter(([staffId]) => !gone.includes(staffId)))
    // A grant that couldn't be removed is refused by the server anyway, and removed at the next sync.
    await client.persist((latest) => ({ ...latest, grants: without(latest.grants) })).catch(() => undefined)
  }

  let renewedAt = Number.NEGATIVE_INFINITY

  /** Renews the grants on this device while it is online, so that nobody who works there runs out of time. */
  async function renewGrants(): Promise<void> {
    const { envelope, page } = client
    if (!envelope?.shop || !deps.online() || page.serverUnreachable) return
    const known = [...Object.values(sealedGrants(envelope)), page.currentGrant].flatMap((one) => one ?? [])
    const due = known.filter((one) => !grantExpired(one, now()) && one.expiresAt - now() <= RENEWED_FROM)
    const payloads = new Set(due.map((one) => ('grant' in one ? payloadOf(one.grant) : one.payload)).filter(Boolean))
    if (!payloads.size || Math.abs(now() - renewedAt) < ASKED_AGAIN) return
    renewedAt = now()
    const answer = await client.request('POST', '/api/staff/grant/renew', { payloads: [...payloads] })
    const { grants = [] } = (answer ?? {}) as { grants?: Renewed[] }
    const later = (payload: string | undefined, expiresAt: number) =>
      grants.find((one) => one.before === payload && one.expiresAt > expiresAt)
    const { currentGrant } = page
    const own = currentGrant && later(payloadOf(currentGrant.grant), currentGrant.expiresAt)
    if (own) {
      const grant = withPayload(currentGrant.grant, own.payload)
      signInAs(page, page.currentStaff, { ...currentGrant, grant, expiresAt: own.expiresAt })
    }
    await client.persist((latest) => {
      const sealed = Object.entries(latest.grants ?? {}).map(([staffId, one]) => {
        const { payload, expiresAt } = one as SealedGrant
        const { before: _, ...more } = later(payload, expiresAt) ?? {}
        return [staffId, { ...(one as SealedGrant), ...more }]
      })
      return { ...latest, grants: Object.fromEntries(sealed) }
    })
  }

  /** Whether the member can prove their PIN here without the server. */
  const hasSealedGrant = (staffId: string): boolean => Boolean(sealedGrants(client.envelope)[staffId])

  return { verifyStaffPin, authenticateStaff, revokeStaleGrants, renewGrants, hasSealedGrant }
}

export type StaffGrants = ReturnType<typeof createStaffGrants>
