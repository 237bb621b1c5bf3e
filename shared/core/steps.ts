/** Less than a frame, so that nobody notices the work. */
const STEP_MS = 8

/**
 * Splits long work into steps of `STEP_MS`. Between them, the browser handles input and the server answers requests.
 */
export function createSteps(now: () => number, yieldTurn: () => Promise<void>) {
  /** Returns a function to call between parts of long work. It returns a pause to wait for if a step is over. */
  function startSteps(): () => Promise<void> | undefined {
    let stepStart = now()
    return () => {
      if (now() - stepStart < STEP_MS) return undefined
      return yieldTurn().then(() => {
        stepStart = now()
      })
    }
  }

  /** Runs a generator to its end, and pauses between its steps if due. */
  async function runInSteps<T>(work: Generator<void, T>): Promise<T> {
    const pauseIfDue = startSteps()
    for (;;) {
      const { done, value } = work.next()
      if (done) return value
      const pause = pauseIfDue()
      if (pause) await pause
    }
  }

  return { startSteps, runInSteps }
}
