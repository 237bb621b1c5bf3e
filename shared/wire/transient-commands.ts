import { isOrphanedOpening } from '../cash/drawer.ts'
import type { Command } from '../state/command.ts'
import { accessSpec, hasCommandTrait } from '../state/command-table.ts'

/** Commands that may be lost without harm: papers can be issued again, and automatic ones lapse. */
export const isTransient = ({ type }: Pick<Command, 'type'>): boolean =>
  hasCommandTrait(type, 'paper') || accessSpec(type)?.unasked === true

/** True if a refusal isn't logged, neither on the till nor on the server. */
export const leavesNoTrace = (command: Pick<Command, 'type' | 'data'>, code: unknown): boolean =>
  isTransient(command) || isOrphanedOpening(command, code)
