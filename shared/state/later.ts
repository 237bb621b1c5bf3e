import { unavailable } from '../core/errors.ts'
import type { Handler } from './command-table.ts'

/** A command that is known and not built yet: a till that sends it learns so, and loses nothing. */
export const later: Handler = (_state, command) => unavailable(`The command ${command.type}`)
