/*
 * Routes each time clock command to its handler, after making sure that the state has a list of
 * entries and complete settings. The lists of command names also define the type of the handler
 * table, so a name added to them without a handler fails the type check.
 */
import { fail } from '../../core/errors.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { configureClock, correctEntry } from './corrections.ts'
import { clockIn, clockOut, endBreak, startBreak } from './punch.ts'
import { clockConfig } from './time-entries.ts'

export const TIMECLOCK_PUNCHES = [
  'staff.clock.in',
  'staff.clock.breakStart',
  'staff.clock.breakEnd',
  'staff.clock.out',
] as const
export const TIMECLOCK_MANAGER = ['staff.clock.correct', 'staff.clock.config'] as const
export const TIMECLOCK_COMMANDS = [...TIMECLOCK_PUNCHES, ...TIMECLOCK_MANAGER] as const

type ClockCommand = (typeof TIMECLOCK_COMMANDS)[number]

const HANDLERS: Readonly<Record<ClockCommand, (state: State, command: Command) => void>> = {
  'staff.clock.in': clockIn,
  'staff.clock.breakStart': startBreak,
  'staff.clock.breakEnd': endBreak,
  'staff.clock.out': clockOut,
  'staff.clock.correct': correctEntry,
  'staff.clock.config': configureClock,
}

/**
 * Running this again is harmless: an existing list is kept, and complete settings come out with
 * the same values.
 */
export function initializeTimeclock(state: State): void {
  state.timeEntries ??= []
  state.timeclockConfig = clockConfig(state)
}

/** Runs any command of the time clock. Newer tills may send some that are unknown here. */
export function timeclockCommand(state: State, command: Command): void {
  initializeTimeclock(state)
  // Object.hasOwn keeps inherited names such as 'toString' from being taken for a handler.
  const handler = Object.hasOwn(HANDLERS, command.type) ? HANDLERS[command.type as ClockCommand] : null
  // fail has to throw, because handler is null here and is called next.
  if (!handler) fail('UNKNOWN_STAFF_COMMAND', 'Unknown timeclock operation')
  handler(state, command)
}
