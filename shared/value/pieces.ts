import type { State } from '../state/model.ts'

/** Money that deposits, prepaid value and settlements put in or take out of a shift; none can be recorded yet. */

export function pieceCash(_state: State, _shiftId: string): number {
  return 0
}

export function pieceMethodAmount(_state: State, _shiftId: string, _methodId: string): number {
  return 0
}
