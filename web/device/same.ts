/** Whether two pieces of JSON hold the same. */
export function same(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false
  if (Array.isArray(one) !== Array.isArray(other)) return false
  const keys = Object.keys(one)
  if (keys.length !== Object.keys(other).length) return false
  const [first, second] = [one, other] as Array<Record<string, unknown>>
  // The counts match by now, but the names may not: without the check, { a: undefined } and { b:
  // undefined } would pass for the same.
  return keys.every((key) => key in other && same(first?.[key], second?.[key]))
}
