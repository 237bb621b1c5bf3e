import { isEqualJson } from '../../../shared/core/json.ts'
import { copyRows } from '../../../shared/core/row-index.ts'
import type { State } from '../../../shared/state/model.ts'
import { startSteps } from '../steps.ts'

type Row = { id?: unknown } | null | undefined

/**
 * Returns a function that replaces a row by the equal one that this device already has. Fast if called in the list's
 * order.
 */
function createRowFinder(ownRows: readonly unknown[]): (row: unknown) => unknown {
  let next = 0
  let places: Map<unknown, number> | undefined
  return (row) => {
    // Most rows keep their place.
    if (ownRows[next] === row) return ownRows[next++]
    places ??= new Map(ownRows.map((own, place) => [(own as Row)?.id, place]))
    const place = places.get((row as Row)?.id)
    if (place === undefined) return row
    next = place + 1
    return isEqualJson(ownRows[place], row) ? ownRows[place] : row
  }
}

/**
 * Lists that were compared ahead of a write, with the lists that they were compared to. Weak, because each of these is
 * the key of an earlier one: otherwise a page would hold every list since it was opened.
 */
const comparedLists = new WeakMap<readonly unknown[], WeakRef<readonly unknown[]>>()

const isStartOf = (start: readonly object[], rows: readonly object[]) =>
  start.every((row, place) => row === rows[place])

/** Copies the old list if it only grew, which keeps its row index, and returns it as it is if nothing changed. */
function extendList(ownRows: object[], rows: object[]): object[] {
  if (!isStartOf(ownRows, rows)) return rows
  if (ownRows.length === rows.length) return ownRows
  const grown = copyRows(ownRows)
  for (const row of rows.slice(ownRows.length)) grown.push(row)
  return grown
}

async function shareList(
  ownRows: object[],
  pulled: object[],
  pauseIfDue: ReturnType<typeof startSteps>,
): Promise<object[]> {
  if (isStartOf(ownRows, pulled)) return pulled
  const findOwn = createRowFinder(ownRows)
  const rows: object[] = []
  for (const row of pulled) {
    rows.push(findOwn(row) as object)
    const pause = pauseIfDue()
    if (pause) await pause
  }
  return rows
}

/**
 * Replaces rows of the pulled state by equal ones of this device, so that unchanged rows are neither stored nor drawn
 * again.
 */
export function shareRows(own: State, pulled: State): State {
  const next: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(pulled)) {
    const ownMember: unknown = own[name as keyof State]
    if (!Array.isArray(member) || !Array.isArray(ownMember))
      next[name] = isEqualJson(ownMember, member) ? ownMember : member
    else if (member === ownMember || comparedLists.get(member)?.deref() === ownMember) next[name] = member
    else next[name] = member.map(createRowFinder(ownMember))
  }
  return next as State
}

/**
 * Does the same as `shareRows`, but ahead of the write and in short steps: comparing months of receipts at once would
 * block typing.
 */
export async function shareRowsAhead(own: State, pulled: State): Promise<State> {
  const next: Record<string, unknown> = { ...pulled }
  const pauseIfDue = startSteps()
  for (const [name, member] of Object.entries(pulled)) {
    const ownMember: unknown = own[name as keyof State]
    if (member === ownMember || !Array.isArray(member) || !Array.isArray(ownMember)) continue
    const list = extendList(ownMember, await shareList(ownMember, member, pauseIfDue))
    comparedLists.set(list, new WeakRef(ownMember))
    next[name] = list
  }
  return next as State
}
