import { unavailable } from '../core/errors.ts'
import type { Command } from '../engine/command.ts'
import type { State } from '../engine/model.ts'

/** `shift.open`, `shift.close` and `cash.move`. */
export function shiftCommand(_state: State, _command: Command): void {
  unavailable('shiftCommand')
}
