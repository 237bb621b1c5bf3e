import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import type { CatalogSnapshot } from '../../shared/state/snapshot.ts'

/** The business rules that parts of a device need. */

export type Apply = (state: State, command: ClientCommand, snapshot?: CatalogSnapshot | null) => State

export interface EngineRules {
  apply: Apply
  buildSnapshot(state: State): CatalogSnapshot
}
