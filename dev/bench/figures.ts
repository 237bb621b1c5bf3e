export type Figures = Record<string, number>

/** Prints a measured value beside its limit. */
export const printFigure = (name: string, value: string, limit: string): void =>
  console.log(`${name.padEnd(58)} ${value.padStart(10)}   ${limit}`)

export const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

export function medians(runs: readonly Figures[]): Figures {
  const names = Object.keys(runs[0] ?? {})
  return Object.fromEntries(names.map((name) => [name, median(runs.map((figures) => figures[name] ?? Number.NaN))]))
}

const ROUNDS = 15
/** Time of the fixed work on the machine where the limits were set. */
const REFERENCE_MS = 6.8

/**
 * Prints the time of some fixed work, so that figures of two machines, or of a busy and an idle hour, can be compared.
 */
export function benchMachine(): void {
  const rows = Array.from({ length: 20_000 }, (_, index) => ({ id: `row${index}`, amount: (index * 7_919) % 1_000 }))
  const work = () => {
    const sums = new Map<number, number>()
    for (const { id, amount } of JSON.parse(JSON.stringify(rows)) as typeof rows) {
      sums.set(amount, (sums.get(amount) ?? 0) + id.length)
    }
    return sums.size
  }
  const times = Array.from({ length: 2 * ROUNDS }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
  const time = median(times.slice(ROUNDS))
  const factor = (time / REFERENCE_MS).toFixed(1)
  const limit = `${REFERENCE_MS} ms where the limits were set: here, now, a time may be ${factor} times its limit`
  printFigure('some fixed work, to compare machines by', `${time.toFixed(1)} ms`, limit)
}
