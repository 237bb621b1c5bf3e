/** Deep copy of plain JSON data, without undefined members, as in the stored form. */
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

/** Deep equality. The order of keys doesn't matter, and an undefined member counts as missing. */
export function isEqualJson(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a) !== Array.isArray(b)) return false
  const [first, second] = [a, b] as Array<Record<string, unknown>>
  let unmatched = 0
  for (const key of Object.keys(a)) {
    const value = first?.[key]
    if (value === undefined) continue
    if (!isEqualJson(value, second?.[key])) return false
    unmatched++
  }
  for (const key of Object.keys(b)) if (second?.[key] !== undefined) unmatched--
  return unmatched === 0
}

type Filled<Member> = Exclude<Member, undefined | null | false | '' | 0>

/**
 * Drops members that are undefined, null, false, 0 or '': stored rows have no keys for them. Empty lists and objects
 * stay.
 */
export const omitEmpty = <Members extends object>(members: Members) =>
  Object.fromEntries(Object.entries(members).filter(([, member]) => member)) as {
    [Name in keyof Members]?: Filled<Members[Name]>
  }

/** Copies these members, in this order. */
export const pick = <Row extends object, Name extends keyof Row>(row: Row, names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, row[name]])) as Pick<Row, Name>

/** Copies all other members. Whole catalogues go through it while a first dish is rung up, so it is a plain loop. */
export function omit<Row extends object, Name extends string>(row: Row, names: readonly Name[]): Omit<Row, Name> {
  const copy: Partial<Row> = {}
  for (const key of Object.keys(row) as Array<keyof Row & Name>) if (!names.includes(key)) copy[key] = row[key]
  return copy as Omit<Row, Name>
}
