/*
 * Sends time clock commands through a test shop, then checks the entries that result or the code
 * of the refusal. The helpers write times in UTC, so 00:00 on 2 March is 08:00 in Bali, and each
 * punch or correction carries its own time instead of using the clock of the machine. Many cases
 * start from a state that an earlier step has already used, which works because run leaves the
 * state it is given unchanged.
 */
import { expect, test } from 'vitest'
import type { State } from '../../state/model.ts'
import { command, refusal, run, shop } from '../../testing/shop.ts'
import { clockStatus, isClockOutForgotten, openEntryOf } from './time-entries.ts'

const at = (time: string, day = '2026-03-02') => `${day}T${time}:00.000Z`
/**
 * A time of five characters, such as '08:00', falls on 2 March; a longer one is taken as a full
 * timestamp. Since data is spread last, a case can replace the store.
 */
const punch = (kind: string, time: string, data: object = {}, actor = 'ana') =>
  command(`staff.clock.${kind}`, { storeId: 'main', ...data }, { actor, at: time.length > 5 ? time : at(time) })
/**
 * The default time of 12:00 matters to the cases about the future: a corrected time is compared
 * with it.
 */
const correct = (data: object, time = at('12:00'), actor = 'owner') =>
  command('staff.clock.correct', { reason: 'forgot', ...data }, { actor, at: time })
const entries = (state: State) => state.timeEntries ?? []
const shopWithEntry = () => run(shop(), punch('in', '00:00', { id: 'e' }), punch('out', '08:00'))

test('clocking in, breaks and clocking out are accepted only in a valid order', () => {
  const atWork = run(shop(), punch('in', '00:00', { id: 'e' }), punch('breakStart', '03:00'))
  expect(clockStatus(atWork, 'ana')).toBe('break')
  // Clocking out during a break is allowed and ends the break at the same moment, so the break
  // runs from 03:00 to 08:00.
  const left = run(atWork, punch('out', '08:00'))
  expect(clockStatus(left, 'ana')).toBe('out')
  expect(entries(left)).toMatchObject([
    { id: 'e', clockOut: at('08:00'), outStoreId: 'main', breaks: [{ start: at('03:00'), end: at('08:00') }] },
  ])
  // A new entry may begin at the very instant the last one ended. One minute earlier, at 07:59, is
  // refused below.
  expect(entries(run(left, punch('in', '08:00')))).toHaveLength(2)
  // In atWork the break from 03:00 still runs; in left the member has gone at 08:00. The state
  // decides the code: ending the break at 02:00 fails because that is before its start, while
  // ending one after 08:00 fails because nobody is clocked in.
  const refused: Array<[State, ReturnType<typeof punch>, string]> = [
    [atWork, punch('in', '04:00'), 'CLOCK_ALREADY_IN'],
    [atWork, punch('breakStart', '04:00'), 'BREAK_ALREADY_STARTED'],
    [atWork, punch('breakEnd', '02:00'), 'CLOCK_TIME_ORDER'],
    [left, punch('in', '07:59'), 'CLOCK_TIME_ORDER'],
    [left, punch('in', '09:00', { id: 'e' }), 'TIME_ENTRY_EXISTS'],
    [left, punch('breakEnd', '09:00'), 'CLOCK_NOT_IN'],
    [left, punch('in', '09:00', {}, 'deployment-owner'), 'TIMECLOCK_STAFF_REQUIRED'],
    [left, punch('in', '09:00', { storeId: 'moon' }), 'UNKNOWN_STORE'],
    [left, punch('in', '09:00', { photos: ['x'] }), 'SELFIE_DISABLED'],
    [left, punch('nap', '09:00'), 'UNKNOWN_STAFF_COMMAND'],
  ]
  for (const [state, sent, code] of refused) expect(refusal(() => run(state, sent))).toContain(code)
})

test('clocking in needs a selfie if the store requires one', () => {
  const config = (selfie: string) => command('staff.clock.config', { selfie: { main: selfie } })
  const photo = `data:image/jpeg;base64,${'A'.repeat(40)}`
  const strict = run(shop(), config('required'))
  expect(refusal(() => run(strict, punch('in', '00:00')))).toContain('SELFIE_REQUIRED')
  expect(refusal(() => run(strict, punch('in', '00:00', { photos: ['https://x'] })))).toContain('INVALID_PHOTO')
  expect(refusal(() => run(strict, punch('in', '00:00', { photos: [photo, photo] })))).toContain('INVALID_ARRAY')
  expect(entries(run(strict, punch('in', '00:00', { photos: [photo] })))[0]?.photos).toEqual([photo])
  expect(entries(run(run(strict, config('optional')), punch('in', '00:00')))[0]?.photos).toEqual([])
  // The cast lets in a mode that the type forbids. It is read as 'off', so clocking in without a
  // photo still works, although the state began as strict.
  const odd = { ...strict, timeclockConfig: { selfie: { main: 'always' } } } as unknown as State
  expect(entries(run(odd, punch('in', '00:00')))).toHaveLength(1)
})

test('a forgotten clock-out can be typed later, and is recorded as a correction', () => {
  const friday = run(shop(), punch('in', '00:00', { id: 'e' }))
  const next = at('00:00', '2026-03-03')
  // By 13:00 UTC the entry has lasted 13 hours and it is still 2 March in Bali, so it is not
  // forgotten. At 00:00 UTC on the next day it has lasted 24 hours and the day has changed.
  const open = openEntryOf(friday, 'ana')
  expect(
    open && [isClockOutForgotten(open, Date.parse(at('13:00'))), isClockOutForgotten(open, Date.parse(next))],
  ).toEqual([false, true])
  // The command is sent on 3 March, while clockOut carries the earlier time at which the member
  // really left.
  const typed = (clockOut: string) => punch('out', next, { clockOut, reason: 'Forgot to clock out' })
  const state = run(friday, typed(at('08:30')), punch('in', next))
  expect(entries(state)).toMatchObject([
    { clockOut: at('08:30'), corrected: true, corrections: [{ actor: 'ana', before: { clockOut: null } }] },
    { clockIn: next, clockOut: null },
  ])
  // The typed time has to lie after the clock-in and not after the command. 5 March is later than
  // the command of 3 March, and 00:00 equals the clock-in, which would leave an entry of no
  // length. The last case lacks the reason that a typed time needs.
  expect(refusal(() => run(friday, typed('2026-03-05T01:00:00.000Z')))).toContain('CLOCK_TIME_IN_FUTURE')
  expect(refusal(() => run(friday, typed(at('00:00'))))).toContain('CLOCK_TIME_ORDER')
  expect(refusal(() => run(friday, punch('out', next, { clockOut: at('08:30') })))).toContain('INVALID_TYPE')
})

test('a manager can correct a time entry, which keeps its earlier values', () => {
  const state = run(
    shopWithEntry(),
    correct({ entryId: 'e', clockOut: at('09:00'), breaks: [{ start: at('04:00'), end: at('04:30') }] }),
  )
  expect(entries(state)).toMatchObject([
    {
      clockIn: at('00:00'),
      clockOut: at('09:00'),
      breaks: [{ start: at('04:00'), end: at('04:30') }],
      corrections: [{ reason: 'forgot', before: { clockOut: at('08:00') }, after: { clockOut: at('09:00') } }],
    },
  ])
  // Without an entryId the correction adds an entry. It starts at 09:00, just when the corrected
  // entry e ends, so the two touch but do not overlap. There are no earlier values, hence a before
  // of null.
  const added = run(
    state,
    correct({ id: 'm', staffId: 'ana', storeId: 'main', clockIn: at('09:00'), clockOut: at('10:00') }),
  )
  expect(entries(added)[1]).toMatchObject({
    id: 'm',
    source: 'manual',
    corrected: true,
    corrections: [{ before: null }],
  })
  const cancelled = run(added, correct({ entryId: 'm', void: true }))
  expect(entries(cancelled)[1]?.voided).toBe(true)
  // A clockOut of null is a real value here: it opens the entry again, and the member counts as
  // clocked in.
  const reopened = run(cancelled, correct({ entryId: 'e', clockOut: null, breaks: [] }))
  expect(clockStatus(reopened, 'ana')).toBe('in')

  // From 01:00 to 02:00 lies inside entry e, which runs from 00:00 to 09:00 in the cancelled
  // state.
  const entry = { staffId: 'ana', storeId: 'main', clockIn: at('01:00'), clockOut: at('02:00') }
  // A voided entry can't be corrected or voided again, and its id stays taken. The limits are
  // tested closely: the early clock-in makes e 48 hours and one second long, and the late
  // clock-out is 61 seconds after the command. The break until 09:30 would outlast e, which ends
  // at 09:00.
  const refused: Array<[object, string]> = [
    [{ entryId: 'e', reason: '   ' }, 'CORRECTION_REASON_REQUIRED'],
    [{ entryId: 'x' }, 'UNKNOWN_TIME_ENTRY'],
    [{ entryId: 'm' }, 'TIME_ENTRY_VOIDED'],
    [{ entryId: 'm', void: true }, 'TIME_ENTRY_VOIDED'],
    [{ id: 'm', ...entry }, 'TIME_ENTRY_EXISTS'],
    [entry, 'TIME_ENTRY_OVERLAP'],
    [{ ...entry, staffId: 'x' }, 'UNKNOWN_STAFF'],
    [{ entryId: 'e', clockIn: '2026-02-28T08:59:59.000Z' }, 'TIME_ENTRY_TOO_LONG'],
    [{ entryId: 'e', clockOut: '2026-03-02T12:01:01.000Z' }, 'CLOCK_TIME_IN_FUTURE'],
    [{ entryId: 'e', breaks: [{ start: at('08:30'), end: at('09:30') }] }, 'CLOCK_TIME_ORDER'],
    [{ entryId: 'e', breaks: [{ start: at('08:30') }] }, 'Only the last break'],
  ]
  for (const [data, code] of refused) expect(refusal(() => run(cancelled, correct(data)))).toContain(code)
  // Entry e is open again in this state, so a second open entry for the same member is refused.
  expect(refusal(() => run(reopened, correct({ ...entry, clockOut: null })))).toContain('CLOCK_ALREADY_IN')
  expect(refusal(() => run(state, correct({ entryId: 'e' }, undefined, 'ana')))).toContain('TIMECLOCK_MANAGER_REQUIRED')
})

test('changing the planned start of one staff member keeps the others', () => {
  const config = (data: object) => command('staff.clock.config', { ...data })
  // The second command names one member, and its empty time removes that member's planned start.
  // The start of ana has to survive, so the settings are merged and not replaced.
  const state = run(
    shop(),
    config({ plannedStart: { ana: '08:00', owner: '09:00' } }),
    config({ plannedStart: { owner: '' } }),
  )
  expect(state.timeclockConfig).toEqual({ selfie: {}, plannedStart: { ana: '08:00' }, lateGraceMinutes: 5 })
  // Hours need two digits, and the day ends before 24:00.
  for (const time of ['8:00', '24:00']) {
    expect(refusal(() => run(state, config({ plannedStart: { ana: time } })))).toContain('INVALID_PLANNED_START')
  }
  expect(refusal(() => run(state, config({ lateGraceMinutes: 241 })))).toContain('INVALID_NUMBER')
})

test('commands of the time clock are refused if the team plugin is off', () => {
  const off = run(shop(), command('plugins.disable', { id: 'team' }))
  // The kind 'nap' is unknown too, so this code shows that the plugin is checked before the
  // command is looked up.
  expect(refusal(() => run(off, punch('nap', '09:00')))).toContain('PLUGIN_DISABLED')
})
