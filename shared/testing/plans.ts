import type { PlanCommand } from '../setup/plan.ts'
import type { State } from '../state/model.ts'
import { command, run } from './shop.ts'

/** The state once every command of a plan has run, in its order. */
export function applyPlan(state: State, commands: readonly PlanCommand[]): State {
  return run(state, ...commands.map(({ type, data, entity }) => command(type, data, entity ? { entity } : {})))
}
