/** Runs tasks one after the other, in order. A failed task doesn't stop the next. */
export function createTurns() {
  let last: Promise<unknown> = Promise.resolve()

  function inTurn<T>(work: () => T | Promise<T>): Promise<T> {
    const run = last.then(work)
    last = run.catch(() => undefined)
    return run
  }

  /** Resolves once no task is left. */
  async function idle(): Promise<void> {
    for (let awaited: unknown; awaited !== last; ) {
      awaited = last
      await last
    }
  }

  return { inTurn, idle }
}
