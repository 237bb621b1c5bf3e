/*
 * Runs the PIN lockout on a fake device whose clock, stored rows and app functions each test can
 * change between calls. With no app functions the counts go through the stored rows; adding one
 * sends the device count to the app instead. Refusals are compared as text made of the error's
 * code and message.
 */
import { expect, test } from 'vitest'
import { codeOf } from '../device/failure.ts'
import { createPinLockout } from './pin-lockout.ts'

const RECORD_KEY = 'tobrena-pin-lockout-v1'

function device(stored?: string) {
  const rows = new Map(stored === undefined ? [] : [[RECORD_KEY, stored]])
  const storage = {
    getItem: (key: string) => rows.get(key) ?? null,
    setItem: (key: string, text: string) => void rows.set(key, text),
  }
  const clock = { now: 0 }
  // Filling this object is what makes native() true, so a test switches from browser to app just
  // by assigning a function.
  const app: Record<string, (...args: string[]) => unknown> = {}
  const bridge = {
    native: () => Object.keys(app).length > 0,
    offers: (name: string) => name in app,
    bridgeCall: (name: string) => app[name]?.(),
  }
  return { rows, clock, app, lockout: createPinLockout({ now: () => clock.now, storage, bridge, locks: undefined }) }
}

const outcome = (attempt: Promise<unknown>) =>
  attempt.then(
    () => 'passed',
    (error: Error) => `${codeOf(error)}: ${error.message}`,
  )

test('five wrong PINs lock the device for 30 s, and each further one for longer, up to 10 minutes', async () => {
  const { clock, lockout } = device()
  const seconds: number[] = []
  for (let wrong = 1; wrong <= 12; wrong++) {
    const { remainingMs } = await lockout.recordPinFailure()
    seconds.push(remainingMs / 1000)
    // Moves the clock to the exact end of the lock. A failure recorded while a lock runs isn't
    // counted, so without this step the count would stay at 5.
    clock.now += remainingMs
  }
  // The fifth failure gives 30 s and each later one doubles it: the ninth gives 30 × 16 = 480 s,
  // and the tenth would give 960 s but is capped at 600 s.
  expect(seconds).toEqual([0, 0, 0, 0, 30, 60, 120, 240, 480, 600, 600, 600])
  expect((await lockout.recordPinSuccess()).failCount).toBe(0)
  expect((await lockout.recordPinFailure()).remainingMs).toBe(0)
})

test('a right PIN resets the count of wrong PINs of its own staff member only', async () => {
  const { lockout } = device()
  // Ana's success clears the device count and her own, but leaves the count kept for boss.
  const guess = async (times: number) => {
    for (let wrong = 0; wrong < times; wrong++) await lockout.recordPinFailure('boss')
    await lockout.recordPinSuccess('ana')
  }
  await guess(4)
  expect(await outcome(lockout.checkPinAttempt('boss'))).toBe('passed')
  // Boss's count goes from 4 to 5 and locks, while the device count only reaches 1 before Ana
  // resets it, so Ana still passes.
  await guess(1)
  expect(await outcome(lockout.checkPinAttempt('boss'))).toMatch('PIN_LOCKED')
  expect(await outcome(lockout.checkPinAttempt('ana'))).toBe('passed')
})

test('a running PIN lock isn’t changed by setting the clock back or by more wrong PINs', async () => {
  const { clock, lockout } = device()
  for (let wrong = 1; wrong <= 5; wrong++) await lockout.recordPinFailure()
  clock.now = 10_000
  const locked = 'PIN_LOCKED: Too many wrong PINs. Try again in 20 s.'
  // This check also stores 10,000 as the last time seen, which the next check needs to notice that
  // the clock went back.
  expect(await outcome(lockout.checkPinAttempt())).toBe(locked)
  clock.now = 5_000
  expect(await outcome(lockout.checkPinAttempt())).toBe(locked)
  expect((await lockout.recordPinFailure()).failCount).toBe(5)
  // Setting the clock back to 5,000 moved the end of the lock from 30,000 to 25,000, which keeps
  // the 20 s that were left.
  clock.now = 25_000
  expect(await outcome(lockout.checkPinAttempt())).toBe('passed')
})

test.each([
  'broken',
  '{"failCount":-1,"lockedUntil":0,"lastSeen":0}',
  '{"failCount":0,"lockedUntil":1.5,"lastSeen":0}',
])('every PIN is refused while the stored record of wrong PINs is unreadable: %s', async (stored) => {
  const { rows, lockout } = device(stored)
  const unusable = 'PIN_LOCKOUT_UNAVAILABLE: Cannot save the PIN lock on this device.'
  expect(await outcome(lockout.checkPinAttempt())).toBe(unusable)
  // Even a right PIN can't replace the unreadable record.
  expect(await outcome(lockout.recordPinSuccess())).toBe(unusable)
  expect(rows.get(RECORD_KEY)).toBe(stored)
})

test('the Android app counts wrong PINs itself, and every PIN is refused if its answer is invalid', async () => {
  const { app, rows, lockout } = device()
  // 1,001 ms is rounded up, so the message says 2 s.
  const record = { ok: true, failCount: 5, lockedUntil: 9, lastSeen: 1, remainingMs: 1_001 }
  app.pinState = () => record
  expect(await outcome(lockout.checkPinAttempt())).toBe('PIN_LOCKED: Too many wrong PINs. Try again in 2 s.')
  expect(await outcome(lockout.recordPinFailure())).toMatch('Update the app to protect PINs.')
  for (const [answer, text] of [
    [null, 'PIN lock is unavailable.'],
    ['not JSON', 'PIN lock is unavailable.'],
    [{ ok: false, error: 'No key' }, 'No key'],
    [{ ...record, remainingMs: -1 }, 'Invalid PIN lock state.'],
  ]) {
    app.pinState = () => answer
    expect(await outcome(lockout.checkPinAttempt())).toBe(`PIN_LOCKOUT_UNAVAILABLE: ${text}`)
  }
  expect(rows.size).toBe(0)
})
