import { isPlainObject } from '../../shared/core/validate.ts'
import { codeOf, failure } from '../device/failure.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { createTurns } from '../device/turns.ts'
import type { TextKey } from '../i18n.ts'

/**
 * Counts wrong PINs on this device, for all members and screens, until any right PIN is entered. Those for one member
 * are also counted until that member's own PIN is entered: nobody can reset the count with their own PIN and go on
 * guessing another's.
 */

const RECORD_KEY = 'tobrena-pin-lockout-v1'
export const MAX_PIN_ATTEMPTS = 5
const FIRST_LOCK_MS = 30_000
const MAX_LOCK_MS = 600_000
const MAX_FAILURES = 1_000_000
const MAX_DOUBLINGS = 10

interface LockoutRecord {
  failCount: number
  /** Epoch milliseconds, like `lastSeen`. */
  lockedUntil: number
  /** When the record was last updated. Shows whether the clock was set back since. */
  lastSeen: number
}

interface PinLock extends LockoutRecord {
  remainingMs: number
  remainingSeconds: number
}

type Operation = 'check' | 'failure' | 'success'
const APP_CALLS = { check: 'pinState', failure: 'pinFailure', success: 'pinSuccess' } as const

interface LockoutDeps {
  now(): number
  storage: Pick<Storage, 'getItem' | 'setItem'> | undefined
  bridge: Pick<Bridge, 'native' | 'offers' | 'bridgeCall'>
  /** Shared by all windows of a browser, so that none overwrites another's count. */
  locks: { request(name: string, work: () => Promise<unknown>): Promise<unknown> } | undefined
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

function parseRecord(value: unknown): LockoutRecord {
  const { failCount, lockedUntil, lastSeen } = isPlainObject(value) ? value : {}
  if (!isCount(failCount) || failCount > MAX_FAILURES || !isCount(lockedUntil) || !isCount(lastSeen)) {
    throw new Error('Invalid PIN lockout state')
  }
  return { failCount, lockedUntil, lastSeen }
}

const withRemaining = (record: LockoutRecord, remainingMs: number): PinLock => ({
  ...record,
  remainingMs,
  remainingSeconds: Math.ceil(remainingMs / 1000),
})

const lockDurationMs = (failures: number) =>
  Math.min(MAX_LOCK_MS, FIRST_LOCK_MS * 2 ** Math.min(MAX_DOUBLINGS, failures - MAX_PIN_ATTEMPTS))

/** Keeps the remaining time of a lock if the clock was set back. */
function adjustToClock(record: LockoutRecord, nowMs: number): LockoutRecord {
  const { lockedUntil, lastSeen } = record
  return nowMs < lastSeen
    ? { ...record, lockedUntil: Math.max(0, nowMs + lockedUntil - lastSeen), lastSeen: nowMs }
    : record
}

function applyOperation(previous: LockoutRecord, nowMs: number, operation: Operation): LockoutRecord {
  const record = adjustToClock(previous, nowMs)
  if (operation === 'success') return { failCount: 0, lockedUntil: 0, lastSeen: nowMs }
  if (operation === 'check' || record.lockedUntil > nowMs) return { ...record, lastSeen: nowMs }
  const failCount = Math.min(MAX_FAILURES, record.failCount + 1)
  const lockedUntil = failCount >= MAX_PIN_ATTEMPTS ? nowMs + lockDurationMs(failCount) : record.lockedUntil
  return { failCount, lockedUntil, lastSeen: nowMs }
}

const lockoutFailure = (key: TextKey) => failure(key, { code: 'PIN_LOCKOUT_UNAVAILABLE' })

export function createPinLockout({ now, storage, bridge, locks }: LockoutDeps) {
  const turns = createTurns()

  function updateInBrowser(operation: Operation, key: string): PinLock {
    try {
      if (!storage) throw new Error('No store for the PIN lockout')
      const stored = storage.getItem(key)
      const previous = stored === null ? { failCount: 0, lockedUntil: 0, lastSeen: 0 } : parseRecord(JSON.parse(stored))
      const nowMs = now()
      if (!isCount(nowMs)) throw new Error('Invalid clock')
      const record = applyOperation(previous, nowMs, operation)
      storage.setItem(key, JSON.stringify(record))
      return withRemaining(record, Math.max(0, record.lockedUntil - record.lastSeen))
    } catch {
      // An unreadable record must not be reset, since that would end the lock.
      throw lockoutFailure('pin.lockSaveFailed')
    }
  }

  function updateInApp(operation: Operation): PinLock {
    const name = APP_CALLS[operation]
    if (!bridge.offers(name)) throw lockoutFailure('pin.updateApp')
    let answer: unknown
    try {
      answer = bridge.bridgeCall(name)
    } catch {
      throw lockoutFailure('pin.lockUnavailable')
    }
    if (!answer || typeof answer === 'string') throw lockoutFailure('pin.lockUnavailable')
    const { ok, error, remainingMs } = answer as { ok?: unknown; error?: unknown; remainingMs?: unknown }
    if (ok === false) {
      const refusal = lockoutFailure('pin.lockUnavailable')
      if (error) refusal.message = String(error)
      throw refusal
    }
    try {
      const record = parseRecord(answer)
      if (!isCount(remainingMs)) throw new Error('Invalid remaining time')
      return withRemaining(record, remainingMs)
    } catch {
      throw lockoutFailure('pin.lockInvalid')
    }
  }

  /** Returns the longer lock: that of the device or that of the member. */
  function updateLocks(operation: Operation, staffId: string): PinLock {
    const deviceLock = bridge.native() ? updateInApp(operation) : updateInBrowser(operation, RECORD_KEY)
    const memberLock = staffId ? updateInBrowser(operation, `${RECORD_KEY}.${staffId}`) : deviceLock
    const [longerLock, shorterLock] =
      memberLock.remainingMs > deviceLock.remainingMs ? [memberLock, deviceLock] : [deviceLock, memberLock]
    return { ...longerLock, failCount: Math.max(longerLock.failCount, shorterLock.failCount) }
  }

  function runOperation(operation: Operation, staffId = ''): Promise<PinLock> {
    const work = async () => updateLocks(operation, staffId)
    const run = () => (locks ? (locks.request(RECORD_KEY, work) as Promise<PinLock>) : work())
    return turns.inTurn(run).catch((error) => {
      throw codeOf(error) === 'PIN_LOCKOUT_UNAVAILABLE' ? error : lockoutFailure('pin.lockInvalid')
    })
  }

  /** Throws during a lock. Call it before a PIN is sent to the server or compared with a stored hash. */
  async function checkPinAttempt(staffId?: string): Promise<PinLock> {
    const state = await runOperation('check', staffId)
    if (!state.remainingMs) return state
    const { remainingSeconds: seconds, lockedUntil, failCount } = state
    const facts = { code: 'PIN_LOCKED', remainingSeconds: seconds, lockedUntil, failCount }
    throw failure('pin.locked', facts, { seconds })
  }

  return {
    checkPinAttempt,
    recordPinFailure: (staffId?: string) => runOperation('failure', staffId),
    recordPinSuccess: (staffId?: string) => runOperation('success', staffId),
  }
}

export type PinLockout = ReturnType<typeof createPinLockout>
