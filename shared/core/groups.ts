/** Groups rows by key, in order of first appearance. Rows without a key are left out. */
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

/** Returns the row of a key, and adds one if there is none. */
export function getOrCreate<Key, Row>(rows: Map<Key, Row>, key: Key, create: () => Row): Row {
  let row = rows.get(key)
  if (row === undefined) {
    row = create()
    rows.set(key, row)
  }
  return row
}

/** Compares by character code, so that every device sorts alike, whatever its language. */
export const compareStrings = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)
