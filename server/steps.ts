import { setImmediate } from 'node:timers/promises'
import { createSteps } from '../shared/core/steps.ts'

/** Runs long work in steps, and answers requests in between. */
export const { startSteps, runInSteps } = createSteps(
  () => performance.now(),
  () => setImmediate(),
)
