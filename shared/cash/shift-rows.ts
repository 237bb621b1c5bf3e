/*
 * Turns the raw id and note fields of commands into checked values, and finds the shift that a
 * command needs open.
 */
import { fail } from '../core/errors.ts'
import { assertId, findById, optionalText, type PlainObject } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Shift } from './rows.ts'

const MAX_NOTE = 1000

export const parseNote = (value: unknown): string => optionalText(value, 'data.note', { max: MAX_NOTE })

/** New rows take the command's id unless the data names one. */
export function newRowId(data: PlainObject, command: Command): string {
  // Only a null or missing id falls back.
  return assertId(data.id ?? command.id, 'data.id')
}

export function assertOpenShift(state: State, id: unknown, path: string): Shift {
  const shift = findById(state.shifts, assertId(id, path))
  // An unknown id is refused like a closed shift, with the same code.
  return shift?.status === 'open' ? shift : fail('SHIFT_CLOSED', 'An open shift is required')
}
