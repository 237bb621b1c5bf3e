/** Less than a frame on a fast tablet, and nothing that anybody feels on a slow one. */
const STEP_MS = 8

/** For long work on the data of months: whoever waits, at the till or for the server, is served between its steps. */
export function stepsWith(now: () => number, breath: () => Promise<void>) {
  function inSteps(): () => Promise<void> | undefined {
    let since = now()
    return () => {
      if (now() - since < STEP_MS) return undefined
      return breath().then(() => {
        since = now()
      })
    }
  }

  /** Finishes work that pauses often. */
  async function stepByStep<T>(work: Generator<void, T>): Promise<T> {
    const due = inSteps()
    for (;;) {
      const { done, value } = work.next()
      if (done) return value
      const pause = due()
      if (pause) await pause
    }
  }

  return { inSteps, stepByStep }
}
