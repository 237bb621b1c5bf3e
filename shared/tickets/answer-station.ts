import { fail } from '../core/errors.ts'
import { replaceRow } from '../core/row-index.ts'
import { allowKeys, assertBoolean } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { nextSlip, slipsAround } from './next-slip.ts'
import { notMadeAmong } from './not-made.ts'
import { slipNamed } from './ticket-slips.ts'

export interface StationAnswer {
  /** The slip that its station cancelled. */
  id: string
  /** The guests still want what is on it. */
  again?: boolean
}

/** Somebody deals with what a station cancelled: every till hears of it. Who comes second changes nothing. */
export function answerStation(state: State, command: Command<StationAnswer>): void {
  const data = allowKeys(command.data, ['id', 'again'], 'data')
  const slip = slipNamed(state, data.id)
  const again = data.again !== undefined && assertBoolean(data.again, 'data.again')
  if (slip.status !== 'cancelled') fail('KITCHEN_TRANSITION_INVALID', 'its station makes this slip')
  if (slip.answered) return
  const rows = again ? notMadeAmong(state, slipsAround(state, slip), command.at) : []
  const lines = rows.flatMap((row) => (row.slip === slip ? row.lines : []))
  if (lines.length) state.kitchenOrders.push(nextSlip(state, command, slip, lines))
  const { at, actor } = command
  replaceRow(state.kitchenOrders, slip, { ...slip, answered: { at, actor, ...(again && { again }) } })
}
