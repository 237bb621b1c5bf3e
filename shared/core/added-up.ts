/** What the rows of a list add up to that only grows: each is read once, by whoever asks first, and later ones are added. */

interface Known<Sum> {
  rows: number
  /** The id of the last of them: where another stands in its place, all are read anew. */
  last: unknown
  sum: Sum
}

const idAt = (rows: readonly object[], place: number) => (rows[place] as { id?: unknown } | undefined)?.id

/** Pauses after each row, for a server that goes through years of them; `finished` doesn't. */
export function addedUp<Row extends object, Sum>(start: () => Sum, add: (sum: Sum, row: Row) => void) {
  const lists = new WeakMap<readonly Row[], Known<Sum>>()

  return function* read(rows: readonly Row[]): Generator<void, Sum> {
    const before = lists.get(rows)
    const grew = before && before.rows <= rows.length && idAt(rows, before.rows - 1) === before.last
    const known = grew ? before : { rows: 0, last: undefined, sum: start() }
    lists.set(rows, known)
    while (known.rows < rows.length) {
      const row = rows[known.rows] as Row
      add(known.sum, row)
      known.rows += 1
      known.last = (row as { id?: unknown }).id
      yield
    }
    return known.sum
  }
}

/** Does at once what could be done in steps. */
export function finished<T>(steps: Generator<void, T>): T {
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}
