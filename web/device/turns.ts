/** Does one piece of work after the other, in the order they came; one that fails keeps nobody waiting. */
export function createTurns() {
  let last: Promise<unknown> = Promise.resolve()

  function inTurn<T>(work: () => T | Promise<T>): Promise<T> {
    const run = last.then(work)
    last = run.catch(() => undefined)
    return run
  }

  async function idle(): Promise<void> {
    for (let seen: unknown; seen !== last; ) {
      seen = last
      await last
    }
  }

  return { inTurn, idle }
}
