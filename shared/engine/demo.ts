import { unavailable } from '../core/errors.ts'
import type { State } from './model.ts'

/** Names for the demo workspace in the device's language, by key. */
export type DemoLabels = Readonly<Record<string, string>>

export function demoWorkspace(_state: State, _labels: DemoLabels): State {
  return unavailable('demoWorkspace')
}
