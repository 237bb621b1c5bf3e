import { setImmediate } from 'node:timers/promises'
import { stepsWith } from '../shared/core/steps.ts'

/** Between two steps, requests that came meanwhile are answered. */
export const { inSteps, stepByStep } = stepsWith(
  () => performance.now(),
  () => setImmediate(),
)
