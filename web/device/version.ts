/** 1 when the first of two dotted versions is higher, -1 when it is lower: 1.10 comes after 1.9, and 1.2 is 1.2.0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [first, second] = [a, b].map((version) => version.split('.').map((part) => Number(part) || 0))
  for (let at = 0; at < Math.max(first?.length ?? 0, second?.length ?? 0); at++) {
    const difference = (first?.[at] ?? 0) - (second?.[at] ?? 0)
    if (difference) return difference > 0 ? 1 : -1
  }
  return 0
}
