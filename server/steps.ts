import { setImmediate } from 'node:timers/promises'
import { createSteps } from '../shared/core/steps.ts'

/** Between two steps, requests that came meanwhile are answered. */
export const { startSteps, runInSteps } = createSteps(
  () => performance.now(),
  () => setImmediate(),
)
