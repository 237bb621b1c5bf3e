import { applyCommand } from '../../shared/engine/apply.ts'
import { applyWithCatalog } from '../../shared/state/snapshot.ts'
import type { Apply } from '../device/engine-rules.ts'

/** Applies a command by the shop's rules, at the prices it was rung up with. */
export const applyOnDevice: Apply = (state, command, snapshot) =>
  applyWithCatalog(state, command, snapshot, applyCommand)
