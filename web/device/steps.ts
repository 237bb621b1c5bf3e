import { createSteps } from '../../shared/core/steps.ts'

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

export const { startSteps } = createSteps(() => performance.now(), breath)
