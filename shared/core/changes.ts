import { sameJson } from './json.ts'
import { hasOwn, isPlainObject } from './validate.ts'

/** What turns one piece of JSON into another, so that only that has to travel. */
export type Change =
  | { is: unknown }
  /** The members of a record that changed, and those that went. */
  | { in: Record<string, Change>; gone?: string[] }
  /** A list as it is now: places of rows that stay, from and up to, and new rows. */
  | { rows: Array<readonly [from: number, to: number] | { new: unknown[] }> }

const idOf = (row: unknown): unknown => (isPlainObject(row) ? row.id : undefined)

function listChange(before: readonly unknown[], after: readonly unknown[]): Change | null {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  if (start === before.length && start === after.length) return null
  // Rows are shared between the states of a shop, so that most are found without reading them.
  const places = new Map<unknown, number>()
  for (let place = start; place < before.length; place++) {
    places.set(before[place], place)
    const id = idOf(before[place])
    if (id !== undefined) places.set(id, place)
  }
  const placeOf = (row: unknown): number | undefined => {
    const place = places.get(row) ?? places.get(idOf(row) ?? row)
    return place !== undefined && sameJson(before[place], row) ? place : undefined
  }
  const rows: Array<[number, number] | { new: unknown[] }> = start ? [[0, start]] : []
  for (const row of after.slice(start)) {
    const last = rows.at(-1)
    const place = placeOf(row)
    if (place === undefined) {
      if (last && 'new' in last) last.new.push(row)
      else rows.push({ new: [row] })
    } else if (Array.isArray(last) && last[1] === place) last[1] = place + 1
    else rows.push([place, place + 1])
  }
  const [only] = rows
  const whole = rows.length === 1 && Array.isArray(only) && only[0] === 0 && only[1] === before.length
  return whole ? null : { rows }
}

/** Null where both hold the same. */
export function changeOf(before: unknown, after: unknown): Change | null {
  if (before === after) return null
  if (Array.isArray(before) && Array.isArray(after)) return listChange(before, after)
  if (!isPlainObject(before) || !isPlainObject(after)) return sameJson(before, after) ? null : { is: after }
  const members = Object.entries(after).flatMap(([name, value]) => {
    if (value === undefined) return []
    const change = hasOwn(before, name) ? changeOf(before[name], value) : { is: value }
    return change ? [[name, change] as const] : []
  })
  const gone = Object.keys(before).filter((name) => before[name] !== undefined && after[name] === undefined)
  return members.length || gone.length ? { in: Object.fromEntries(members), ...(gone.length && { gone }) } : null
}

const unfit = (): never => {
  throw new Error('These changes belong to other data')
}

/** What a change makes of the data that it was told of; what did not change stays the same object. */
export function changed(before: unknown, change: Change): unknown {
  if ('is' in change) return change.is
  if ('rows' in change) {
    const rows = Array.isArray(before) ? before : unfit()
    return change.rows.flatMap((part) => {
      if ('new' in part) return part.new
      return part[1] <= rows.length ? rows.slice(part[0], part[1]) : unfit()
    })
  }
  if (!isPlainObject(before)) return unfit()
  const { in: members, gone = [] } = change
  const kept = Object.entries(before).filter(([name]) => !gone.includes(name))
  const next = Object.entries(members).map(([name, part]) => [name, changed(before[name], part)])
  return Object.fromEntries([...kept, ...next])
}
