/*
 * Computes what turns one JSON value into another, and applies it to a value equal to the first.
 * diffJson walks objects member by member and hands pairs of lists to diffList, which describes
 * the new list as ranges of old places mixed with new rows. applyDiff walks the same structure and
 * needs the base that the diff was made from, since ranges are mere positions in it.
 */
import { isEqualJson } from './json.ts'
import { hasOwn, isPlainObject } from './validate.ts'

/** Difference between two JSON values, so that only what changed is transferred. */
export type JsonDiff =
  | { is: unknown }
  /** Changed and removed members of an object. */
  | { in: Record<string, JsonDiff>; gone?: string[] }
  /** New content of a list: ranges of earlier rows (`to` is excluded) and new rows. */
  | { rows: Array<readonly [from: number, to: number] | { new: unknown[] }> }

const idOf = (row: unknown): unknown => (isPlainObject(row) ? row.id : undefined)

function diffList(before: readonly unknown[], after: readonly unknown[]): JsonDiff | null {
  const commonLength = Math.min(before.length, after.length)
  let start = 0
  while (start < commonLength && before[start] === after[start]) start++
  if (start === before.length && start === after.length) return null
  let places: Map<unknown, number> | undefined
  function indexPlaces(): Map<unknown, number> {
    const placesByRow = new Map<unknown, number>()
    // Rows of the common start are left out, so one that is repeated later is sent as new. If a
    // key occurs twice, its last place wins.
    for (let place = start; place < before.length; place++) {
      placesByRow.set(before[place], place)
      const id = idOf(before[place])
      if (id !== undefined) placesByRow.set(id, place)
    }
    return placesByRow
  }
  /** Rows mostly stay where they are, behind the one before: `next`. Others are searched. */
  function findPlace(row: unknown, next: number): number | undefined {
    if (next < before.length && row === before[next]) return next
    const id = idOf(row)
    if (id !== undefined && id === idOf(before[next])) return next
    places ??= indexPlaces()
    return places.get(row) ?? places.get(id ?? row)
  }
  const rows: Array<[number, number] | { new: unknown[] }> = start ? [[0, start]] : []
  let next = start
  for (const row of after.slice(start)) {
    const last = rows.at(-1)
    const place = findPlace(row, next)
    // States of a shop share their rows, so most are equal by identity.
    const isUnchanged = place !== undefined && isEqualJson(before[place], row)
    // A changed row moves the position on as well. With b edited in a, b, c, d, the row c is then
    // found at place 2 at once, and the result is [0, 1], new b, [2, 4].
    if (place !== undefined) next = place + 1
    if (!isUnchanged) {
      if (last && 'new' in last) last.new.push(row)
      else rows.push({ new: [row] })
    } else if (Array.isArray(last) && last[1] === place) last[1] = place + 1
    else rows.push([place, place + 1])
  }
  // A deep copy has no identical rows, yet ends as one range from 0 to the old length, which is no
  // change. An emptied list gives no ranges at all and stays a diff.
  const [only] = rows
  const isSameList = rows.length === 1 && Array.isArray(only) && only[0] === 0 && only[1] === before.length
  return isSameList ? null : { rows }
}

/** Returns null if both are equal. */
export function diffJson(before: unknown, after: unknown): JsonDiff | null {
  if (before === after) return null
  if (Array.isArray(before) && Array.isArray(after)) return diffList(before, after)
  if (!isPlainObject(before) || !isPlainObject(after)) return isEqualJson(before, after) ? null : { is: after }
  const members = Object.entries(after).flatMap(([name, value]) => {
    if (value === undefined) return []
    // hasOwn keeps an inherited name such as __proto__ from passing for an earlier member.
    const change = hasOwn(before, name) ? diffJson(before[name], value) : { is: value }
    return change ? [[name, change] as const] : []
  })
  // A member set to undefined counts as removed, since JSON text can't carry it.
  const gone = Object.keys(before).filter((name) => before[name] !== undefined && after[name] === undefined)
  return members.length || gone.length ? { in: Object.fromEntries(members), ...(gone.length && { gone }) } : null
}

const failMismatch = (): never => {
  throw new Error('These changes belong to other data')
}

/** Unchanged parts keep their identity. */
export function applyDiff(before: unknown, diff: JsonDiff): unknown {
  if ('is' in diff) return diff.is
  if ('rows' in diff) {
    const rows = Array.isArray(before) ? before : failMismatch()
    return diff.rows.flatMap((range) => {
      if ('new' in range) return range.new
      // slice would quietly return fewer rows if the list were too short.
      return range[1] <= rows.length ? rows.slice(range[0], range[1]) : failMismatch()
    })
  }
  if (!isPlainObject(before)) return failMismatch()
  const { in: members, gone = [] } = diff
  const remainingMembers = Object.entries(before).filter(([name]) => !gone.includes(name))
  const changedMembers = Object.entries(members).map(([name, part]) => [name, applyDiff(before[name], part)])
  // Changed members come last because fromEntries keeps the last value of a repeated name.
  return Object.fromEntries([...remainingMembers, ...changedMembers])
}
