import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { type Apply, CATALOG_ENTITIES, commandVersion } from './enqueue.ts'
import type { Conflict, Envelope } from './envelope.ts'

/** The queued commands to apply again on a pulled state, in their order; those the server alone applies are left out. */
export function rebaseOrder({ outbox, serverApplied = [] }: Envelope): ClientCommand[] {
  return outbox.filter((command) => !serverApplied.includes(command.id))
}

function conflictOf(id: string, error: unknown): Conflict {
  const {
    message = String(error),
    code,
    detail = '',
  } = (error ?? {}) as { message?: string; code?: string; detail?: string }
  return { id, error: message, ...(code && { code, detail }) }
}

export interface Rebased {
  state: State
  catalogVersion: string | undefined
  conflicts: Conflict[]
}

/** The server's state with this device's own queue on top. What no longer applies stays queued: the server judges it. */
export function rebase(envelope: Envelope, pulled: State, catalogVersion: string | undefined, apply: Apply): Rebased {
  const result: Rebased = { state: pulled, catalogVersion, conflicts: [] }
  for (const command of rebaseOrder(envelope)) {
    try {
      result.state = apply(result.state, command, envelope.catalogSnapshots?.[command.catalogVersion ?? ''])
      const changes = CATALOG_ENTITIES.includes(command.entity as string) || command.type === 'settings.update'
      if (changes) result.catalogVersion = commandVersion(command)
    } catch (error) {
      result.conflicts.push(conflictOf(command.id, error))
    }
  }
  return result
}
