import { rowById } from '../../../shared/core/row-index.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { KITCHEN_COMMANDS } from '../../../shared/tickets/table-work.ts'
import { CATALOG_ENTITIES, commandVersion } from '../../../shared/wire/catalogue-changes.ts'
import type { Apply } from '../engine-rules.ts'
import type { Conflict, Envelope } from '../envelope.ts'
import { applyFromAnyTill, isBroughtAgain } from '../relay/layer.ts'

/**
 * Commands to apply on a pulled state: this device's queue and what the server lacks of other tills, in the hub's
 * order. Excludes those that only the server applies.
 */
export function rebaseOrder(envelope: Envelope, knownIds: ReadonlySet<string> = new Set()): ClientCommand[] {
  const { outbox, serverApplied = [], relay, deviceId } = envelope
  const ownCommands = new Map(outbox.map((command) => [command.id, command]))
  for (const id of serverApplied) ownCommands.delete(id)
  const inRoomOrder = (relay?.peers ?? []).flatMap(({ id, from, cmd, unproven }) => {
    if (knownIds.has(id) || unproven) return []
    const command = from === deviceId ? ownCommands.get(id) : cmd
    ownCommands.delete(id)
    return command ?? []
  })
  const broughtAgain = [...ownCommands.values()].filter(({ id }) => isBroughtAgain(envelope, id))
  return [...new Set([...broughtAgain, ...inRoomOrder, ...ownCommands.values()])]
}

/**
 * Adds slips that stations have on paper though the server refused them, because their order was missing. Sent once
 * more, they would be cooked twice.
 */
function withRefusedSlips({ rejected = [] }: Envelope, commands: ClientCommand[]): ClientCommand[] {
  const order = [...commands]
  for (const { code, command } of rejected) {
    if (code !== 'UNKNOWN_TICKET' || !KITCHEN_COMMANDS.includes(command.type)) continue
    const index = order.findIndex(({ at }) => at > command.at)
    order.splice(index < 0 ? order.length : index, 0, command)
  }
  return order
}

/**
 * True if this device applied the head of the queue first. It may not have: commands that the room agreed on come
 * before older work.
 */
export function isAppliedFirst(envelope: Envelope, head: readonly ClientCommand[]): boolean {
  if (!envelope.relay?.peers?.length) return true
  const ownCommands = rebaseOrder(envelope).filter(({ deviceId }) => deviceId === envelope.deviceId)
  const applied = head.filter(({ id }) => !envelope.serverApplied?.includes(id))
  return applied.every(({ id }, place) => ownCommands[place]?.id === id)
}

function conflictOf(id: string, error: unknown): Conflict {
  const {
    message = String(error),
    code,
    detail = '',
  } = (error ?? {}) as { message?: string; code?: string; detail?: string }
  return { id, error: message, ...(code && { code, detail }) }
}

interface Rebased {
  state: State
  catalogVersion: string | undefined
  conflicts: Conflict[]
}

/**
 * Applies this device's queue to the server's state. Commands that no longer apply stay queued, for the server to
 * judge.
 */
export function rebase(
  envelope: Envelope,
  pulled: State,
  catalogVersion: string | undefined,
  apply: Apply,
  knownIds?: ReadonlySet<string>,
): Rebased {
  const result: Rebased = { state: pulled, catalogVersion, conflicts: [] }
  const queue = new Set(envelope.outbox)
  for (const command of withRefusedSlips(envelope, rebaseOrder(envelope, knownIds))) {
    const isOwn = command.deviceId === envelope.deviceId
    // Another till carried it to the server.
    if (isOwn && envelope.relay && rowById(pulled.audit ?? [], command.id)) continue
    try {
      result.state = applyFromAnyTill(envelope, result.state, command, apply)
      const isCatalogueChange =
        CATALOG_ENTITIES.includes(command.entity as string) || command.type === 'settings.update'
      if (isCatalogueChange) result.catalogVersion = commandVersion(command)
    } catch (error) {
      if (queue.has(command)) result.conflicts.push(conflictOf(command.id, error))
    }
  }
  return result
}
