/** Less than a frame on a fast tablet, and nothing that anybody feels on a slow one. */
const STEP_MS = 8

/** Lets the browser take the keys and taps that wait. A timer would do it too, but for a page in the background hardly ever. */
function breath(): Promise<void> {
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}

/** For long work on the data of months: whoever types is served between its steps. */
export function inSteps(): () => Promise<void> | undefined {
  let since = performance.now()
  return () => {
    if (performance.now() - since < STEP_MS) return undefined
    return breath().then(() => {
      since = performance.now()
    })
  }
}

/** Finishes work that pauses often, and serves whoever else asks meanwhile. */
export async function stepByStep<T>(work: Generator<void, T>): Promise<T> {
  const due = inSteps()
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
    const pause = due()
    if (pause) await pause
  }
}
