import { createSteps } from '../../shared/core/steps.ts'

/** Lets the browser handle waiting input. Timers would do too, but hardly run in background pages. */
function yieldToInput(): Promise<void> {
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}

export const { startSteps } = createSteps(() => performance.now(), yieldToInput)
