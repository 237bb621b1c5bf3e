/** Compares by number: 1.10 is higher than 1.9, and 1.2 equals 1.2.0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  // A part that isn't a number counts as 0, so 1.4-beta compares like 1.0, and an empty string
  // like 0.
  const [first, second] = [a, b].map((version) => version.split('.').map((part) => Number(part) || 0))
  for (let index = 0; index < Math.max(first?.length ?? 0, second?.length ?? 0); index++) {
    const difference = (first?.[index] ?? 0) - (second?.[index] ?? 0)
    if (difference) return difference > 0 ? 1 : -1
  }
  return 0
}
