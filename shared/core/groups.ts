/** The rows that share a key, in the order in which they are first met; those without one are left out. */
export function groupBy<Row, Key>(
  rows: Iterable<Row>,
  keyOf: (row: Row) => Key | null | undefined,
): Map<Key, [first: Row, ...rest: Row[]]> {
  const groups = new Map<Key, [Row, ...Row[]]>()
  for (const row of rows) {
    const key = keyOf(row) ?? null
    if (key === null) continue
    const group = groups.get(key)
    if (group) group.push(row)
    else groups.set(key, [row])
  }
  return groups
}

/** Orders texts by their letters' codes, which every device does alike. */
export const byText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)
