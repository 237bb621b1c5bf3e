import { unavailable } from '../core/errors.ts'
import type { Command } from '../engine/command.ts'
import type { State } from '../engine/model.ts'

/** `kitchen.send` and `kitchen.status`. */
export function kitchenCommand(_state: State, _command: Command): void {
  unavailable('kitchenCommand')
}
