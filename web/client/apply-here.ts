import { applyCommand } from '../../shared/engine/apply.ts'
import { applyWithCatalog } from '../../shared/state/snapshot.ts'
import type { Apply } from '../device/engine-rules.ts'

/** How a device applies a command: by the shop's own rules, at the prices that it was rung up with. */
export const applyHere: Apply = (state, command, snapshot) => applyWithCatalog(state, command, snapshot, applyCommand)
