import { isEqualJson } from '../../../shared/core/json.ts'
import { copyRows } from '../../../shared/core/row-index.ts'
import type { State } from '../../../shared/state/model.ts'
import { startSteps } from '../steps.ts'

type Row = { id?: unknown } | null | undefined

/** Finds for each row of a list, asked in its order, the one that this device holds already. */
function ownRows(before: readonly unknown[]): (row: unknown) => unknown {
  let next = 0
  let places: Map<unknown, number> | undefined
  return (row) => {
    // Most rows stand where they stood.
    if (before[next] === row) return before[next++]
    places ??= new Map(before.map((own, place) => [(own as Row)?.id, place]))
    const place = places.get((row as Row)?.id)
    if (place === undefined) return row
    next = place + 1
    return isEqualJson(before[place], row) ? before[place] : row
  }
}

/** Lists that were compared before the write that needs them, and the ones that this device held then. */
const compared = new WeakMap<readonly unknown[], readonly unknown[]>()

/** Most lists only grow. */
const goesOn = (before: readonly object[], rows: readonly object[]) => before.every((row, place) => row === rows[place])

/** What is known of the rows of a list then holds, and of one that didn't even grow, all does. */
function goingOn(before: object[], rows: object[]): object[] {
  if (!goesOn(before, rows)) return rows
  if (before.length === rows.length) return before
  const grown = copyRows(before)
  for (const row of rows.slice(before.length)) grown.push(row)
  return grown
}

/** A pulled list with the rows that this device held already, looked up in short steps. */
async function ownList(before: object[], pulled: object[], due: ReturnType<typeof startSteps>): Promise<object[]> {
  if (goesOn(before, pulled)) return pulled
  const own = ownRows(before)
  const rows: object[] = []
  for (const row of pulled) {
    rows.push(own(row) as object)
    const pause = due()
    if (pause) await pause
  }
  return rows
}

/** The pulled state with the rows that this device held already: what did not change is neither stored nor drawn again. */
export function sharing(own: State, pulled: State): State {
  const next: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(pulled)) {
    const before: unknown = own[name as keyof State]
    if (!Array.isArray(member) || !Array.isArray(before)) next[name] = isEqualJson(before, member) ? before : member
    else if (member === before || compared.get(member) === before) next[name] = member
    else next[name] = member.map(ownRows(before))
  }
  return next as State
}

/** The same in short steps, before the write that needs it: months of receipts compared at once would hold up whoever types. */
export async function shareAhead(own: State, pulled: State): Promise<State> {
  const next: Record<string, unknown> = { ...pulled }
  const due = startSteps()
  for (const [name, member] of Object.entries(pulled)) {
    const before: unknown = own[name as keyof State]
    if (member === before || !Array.isArray(member) || !Array.isArray(before)) continue
    const list = goingOn(before, await ownList(before, member, due))
    compared.set(list, before)
    next[name] = list
  }
  return next as State
}
