/*
 * Builds a state with weeks of trade by applying random commands at even intervals through day and
 * night. Some come from the general generator and the others from two staffed tills, each with its
 * own drawer. The state is changed in place as it grows, so a refused command has to be undone,
 * and it's frozen only once all days are done.
 */
import { shiftDay } from '../core/business-day.ts'
import { EngineError } from '../core/errors.ts'
import { applyInPlace } from '../engine/apply.ts'
import type { Command } from '../state/command.ts'
import { createAppendUndo } from '../state/copies.ts'
import type { State } from '../state/model.ts'
import { busyShop, dice, nextCommand } from './random-day.ts'
import { deepFreeze } from './shop.ts'
import { type Drawer, nextStep, type Till } from './table-day.ts'

/** Random weeks at two shops, with tickets and plain sales at all hours. The same seed gives the same weeks. */

const NO_DRAWER: Drawer = { shiftId: 'none', cash: 0, card: 0, bank: 0 }
const COMMANDS_A_DAY = 60
/**
 * 24 minutes.
 */
const STEP_MS = 86_400_000 / COMMANDS_A_DAY

export const FIRST_DAY = '2026-03-01'

/** The annex trades until four in the morning. */
export function busyMonth(seed: number, days: number): State {
  const draw = dice(seed)
  const shop = busyShop(seed % 2 ? 'average' : 'standard')
  const staff = ['ana', 'ben'].map((id) => ({ id, name: id, role: 'cashier', active: true }))
  let state: State = {
    ...shop,
    staff,
    stores: shop.stores.map((store) => (store.id === 'annex' ? { ...store, dayStartsAt: '04:00' } : store)),
    shifts: shop.shifts.filter((shift) => shift.storeId === 'annex'),
  }
  const tills = staff.map(({ id }): Till => ({ deviceId: `till-${id}`, actor: id, drawer: NO_DRAWER, seen: state }))

  /** Refused commands change nothing. */
  function attempt(record: Command): boolean {
    // Must be taken before applying, as a command that fails halfway may already have appended
    // rows to the shared lists.
    const undoAppends = createAppendUndo(state)
    try {
      state = applyInPlace(state, record)
      return true
    } catch (error) {
      undoAppends()
      if (error instanceof EngineError) return false
      throw error
    }
  }

  for (let step = 0; step < days * COMMANDS_A_DAY; step++) {
    const midnight = Date.parse(`${shiftDay(FIRST_DAY, Math.floor(step / COMMANDS_A_DAY))}T00:00:00+08:00`)
    // Days start at midnight in UTC+8. Step 61 is the second day, 24 minutes and 61 ms after
    // midnight: 2026-03-01T16:24:00.061Z.
    const at = new Date(midnight + (step % COMMANDS_A_DAY) * STEP_MS + step).toISOString()
    const till = draw.pick(tills)
    till.seen = state
    const record = draw.chance(0.4) ? nextCommand(state, draw, at) : nextStep(till, draw, at)
    if (!attempt(record)) continue
    // Only an accepted opening gives the till a new, empty drawer.
    if (record.type === 'shift.open') till.drawer = { ...NO_DRAWER, shiftId: String(record.data.id) }
  }
  return deepFreeze(state)
}
