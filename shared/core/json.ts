/** A deep copy of plain JSON data; a member without a value is left out, as in the stored form. */
export function clone<T>(value: T): T {
  if (value === null || typeof value !== 'object') return value
  if (Array.isArray(value)) return value.map(clone) as T
  const copy: Record<string, unknown> = {}
  for (const key of Object.keys(value)) {
    const member = (value as Record<string, unknown>)[key]
    if (member !== undefined) copy[key] = typeof member === 'object' ? clone(member) : member
  }
  return copy as T
}

/** Whether two pieces of data hold the same, in whatever order their keys were written; a member without a value is none. */
export function sameJson(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a) !== Array.isArray(b)) return false
  const [first, second] = [a, b] as Array<Record<string, unknown>>
  let more = 0
  for (const key of Object.keys(a)) {
    const value = first?.[key]
    if (value === undefined) continue
    if (!sameJson(value, second?.[key])) return false
    more++
  }
  for (const key of Object.keys(b)) if (second?.[key] !== undefined) more--
  return more === 0
}

type Given<Member> = Exclude<Member, undefined | null | false | '' | 0>

/** The members that hold something: in a row, what is absent has no name either. */
export const present = <Members extends object>(members: Members) =>
  Object.fromEntries(Object.entries(members).filter(([, member]) => member)) as {
    [Name in keyof Members]?: Given<Members[Name]>
  }

/** Some members of a row, in this order. */
export const pick = <Row extends object, Name extends keyof Row>(row: Row, names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, row[name]])) as Pick<Row, Name>
