import { unavailable } from '../core/errors.ts'
import type { Command } from '../engine/command.ts'
import type { State } from '../engine/model.ts'

export function ticketCommand(_state: State, _command: Command): void {
  unavailable('ticketCommand')
}
