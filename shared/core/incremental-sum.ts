/** Sums over lists that only grow: each row is read once, and later ones are added to the cached sum. */

interface RunningSum<Sum> {
  rows: number
  /** Id of the last row that was added. If another row stands in its place, the list is read anew. */
  last: unknown
  sum: Sum
}

const idOfRow = (rows: readonly object[], place: number) => (rows[place] as { id?: unknown } | undefined)?.id

/** Yields after each row, so that a server can answer requests while it reads years of them. */
export function createIncrementalSum<Row extends object, Sum>(start: () => Sum, add: (sum: Sum, row: Row) => void) {
  const lists = new WeakMap<readonly Row[], RunningSum<Sum>>()

  return function* read(rows: readonly Row[]): Generator<void, Sum> {
    const previous = lists.get(rows)
    const canContinue = previous && previous.rows <= rows.length && idOfRow(rows, previous.rows - 1) === previous.last
    const running = canContinue ? previous : { rows: 0, last: undefined, sum: start() }
    lists.set(rows, running)
    while (running.rows < rows.length) {
      const row = rows[running.rows] as Row
      add(running.sum, row)
      running.rows += 1
      running.last = (row as { id?: unknown }).id
      yield
    }
    return running.sum
  }
}

/** What a generator returns at its end. */
export type StepsResult<Steps extends (...args: never[]) => Generator<void, unknown>> =
  ReturnType<Steps> extends Generator<void, infer Result> ? Result : never

/** Runs a generator without pauses. */
export function runToEnd<T>(work: Generator<void, T>): T {
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
  }
}
