import type { State } from '../../shared/state/model.ts'
import { same } from './same.ts'

/** The pulled state with the rows that this device held already: what did not change is neither stored nor drawn again. */
export function sharing(held: State, pulled: State): State {
  const next: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(pulled)) {
    const before: unknown = held[name as keyof State]
    if (!Array.isArray(member) || !Array.isArray(before)) {
      next[name] = same(before, member) ? before : member
      continue
    }
    const known = new Map<unknown, unknown>(before.map((row) => [row?.id, row]))
    next[name] = member.map((row) => {
      const own = known.get(row?.id)
      return same(own, row) ? own : row
    })
  }
  return next as State
}
