import { isOrphanedOpening } from '../cash/drawer.ts'
import type { Command } from '../state/command.ts'
import { accessSpec, commandIs } from '../state/command-table.ts'

/** Nobody could do anything about these: a paper is issued again, and what went along by itself lapses by itself. */
export const isPassing = ({ type }: Pick<Command, 'type'>): boolean =>
  commandIs(type, 'paper') || accessSpec(type)?.unasked === true

/** Whether a refusal leaves no trace, on the till and at the shop server. */
export const leavesNoTrace = (command: Pick<Command, 'type'>, code: unknown): boolean =>
  isPassing(command) || isOrphanedOpening(command, code)
