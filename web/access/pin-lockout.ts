import { isPlainObject } from '../../shared/core/validate.ts'
import { codeOf, failure } from '../device/failure.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { createTurns } from '../device/turns.ts'
import type { TextKey } from '../i18n.ts'

/**
 * One count of wrong PINs for the whole device, whoever types them and on whichever screen, which any right one ends. Those for
 * one member count besides until that member's own is typed: whoever has a PIN can't go on guessing another's with it.
 */

const RECORD = 'tobrena-pin-lockout-v1'
export const PIN_ATTEMPTS = 5
const FIRST_LOCK_MS = 30_000
const LONGEST_LOCK_MS = 600_000
const MOST_FAILURES = 1_000_000
const MOST_DOUBLINGS = 10

interface LockoutRecord {
  failCount: number
  /** Epoch milliseconds, as `lastSeen`. */
  lockedUntil: number
  /** The last time seen. */
  lastSeen: number
}

interface PinLock extends LockoutRecord {
  remainingMs: number
  remainingSeconds: number
}

type Operation = 'check' | 'failure' | 'success'
const IN_APP = { check: 'pinState', failure: 'pinFailure', success: 'pinSuccess' } as const

interface LockoutDeps {
  now(): number
  storage: Pick<Storage, 'getItem' | 'setItem'> | undefined
  bridge: Pick<Bridge, 'native' | 'offers' | 'bridgeCall'>
  /** Shared by the windows of one browser, so that none loses another's count. */
  locks: { request(name: string, work: () => Promise<unknown>): Promise<unknown> } | undefined
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

function readRecord(value: unknown): LockoutRecord {
  const { failCount, lockedUntil, lastSeen } = isPlainObject(value) ? value : {}
  if (!isCount(failCount) || failCount > MOST_FAILURES || !isCount(lockedUntil) || !isCount(lastSeen)) {
    throw new Error('Invalid PIN lockout state')
  }
  return { failCount, lockedUntil, lastSeen }
}

const withRemaining = (record: LockoutRecord, remainingMs: number): PinLock => ({
  ...record,
  remainingMs,
  remainingSeconds: Math.ceil(remainingMs / 1000),
})

const lockMs = (failures: number) =>
  Math.min(LONGEST_LOCK_MS, FIRST_LOCK_MS * 2 ** Math.min(MOST_DOUBLINGS, failures - PIN_ATTEMPTS))

/** Setting the clock back shortens no lock, and putting a wrong one right makes none longer. */
function fromNow(record: LockoutRecord, now: number): LockoutRecord {
  const { lockedUntil, lastSeen } = record
  return now < lastSeen ? { ...record, lockedUntil: Math.max(0, now + lockedUntil - lastSeen), lastSeen: now } : record
}

function counted(before: LockoutRecord, now: number, operation: Operation): LockoutRecord {
  const record = fromNow(before, now)
  if (operation === 'success') return { failCount: 0, lockedUntil: 0, lastSeen: now }
  if (operation === 'check' || record.lockedUntil > now) return { ...record, lastSeen: now }
  const failCount = Math.min(MOST_FAILURES, record.failCount + 1)
  const lockedUntil = failCount >= PIN_ATTEMPTS ? now + lockMs(failCount) : record.lockedUntil
  return { failCount, lockedUntil, lastSeen: now }
}

const unavailable = (key: TextKey) => failure(key, { code: 'PIN_LOCKOUT_UNAVAILABLE' })

export function createPinLockout({ now, storage, bridge, locks }: LockoutDeps) {
  const turns = createTurns()

  function inBrowser(operation: Operation, name: string): PinLock {
    try {
      if (!storage) throw new Error('No store for the PIN lockout')
      const stored = storage.getItem(name)
      const before = stored === null ? { failCount: 0, lockedUntil: 0, lastSeen: 0 } : readRecord(JSON.parse(stored))
      const clock = now()
      if (!isCount(clock)) throw new Error('Invalid clock')
      const record = counted(before, clock, operation)
      storage.setItem(name, JSON.stringify(record))
      return withRemaining(record, Math.max(0, record.lockedUntil - record.lastSeen))
    } catch {
      // A record that cannot be trusted must not open the till by being reset.
      throw unavailable('pin.lockSaveFailed')
    }
  }

  function inApp(operation: Operation): PinLock {
    const name = IN_APP[operation]
    if (!bridge.offers(name)) throw unavailable('pin.updateApp')
    let answer: unknown
    try {
      answer = bridge.bridgeCall(name)
    } catch {
      throw unavailable('pin.lockUnavailable')
    }
    if (!answer || typeof answer === 'string') throw unavailable('pin.lockUnavailable')
    const { ok, error, remainingMs } = answer as { ok?: unknown; error?: unknown; remainingMs?: unknown }
    if (ok === false) {
      const refused = unavailable('pin.lockUnavailable')
      if (error) refused.message = String(error)
      throw refused
    }
    try {
      const record = readRecord(answer)
      if (!isCount(remainingMs)) throw new Error('Invalid remaining time')
      return withRemaining(record, remainingMs)
    } catch {
      throw unavailable('pin.lockInvalid')
    }
  }

  function both(operation: Operation, staffId: string): PinLock {
    const ofDevice = bridge.native() ? inApp(operation) : inBrowser(operation, RECORD)
    const ofMember = staffId ? inBrowser(operation, `${RECORD}.${staffId}`) : ofDevice
    const [longer, other] = ofMember.remainingMs > ofDevice.remainingMs ? [ofMember, ofDevice] : [ofDevice, ofMember]
    return { ...longer, failCount: Math.max(longer.failCount, other.failCount) }
  }

  function inTurn(operation: Operation, staffId = ''): Promise<PinLock> {
    const work = async () => both(operation, staffId)
    const run = () => (locks ? (locks.request(RECORD, work) as Promise<PinLock>) : work())
    return turns.inTurn(run).catch((error) => {
      throw codeOf(error) === 'PIN_LOCKOUT_UNAVAILABLE' ? error : unavailable('pin.lockInvalid')
    })
  }

  /** Refuses while a lock runs, before a PIN reaches the server or a stored hash. */
  async function checkPinAttempt(staffId?: string): Promise<PinLock> {
    const state = await inTurn('check', staffId)
    if (!state.remainingMs) return state
    const { remainingSeconds: seconds, lockedUntil, failCount } = state
    const facts = { code: 'PIN_LOCKED', remainingSeconds: seconds, lockedUntil, failCount }
    throw failure('pin.locked', facts, { seconds })
  }

  return {
    checkPinAttempt,
    recordPinFailure: (staffId?: string) => inTurn('failure', staffId),
    recordPinSuccess: (staffId?: string) => inTurn('success', staffId),
  }
}

export type PinLockout = ReturnType<typeof createPinLockout>
