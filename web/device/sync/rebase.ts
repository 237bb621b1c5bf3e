import { rowById } from '../../../shared/core/row-index.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { SEND_COMMANDS } from '../../../shared/tickets/table-work.ts'
import { CATALOG_ENTITIES, commandVersion } from '../../../shared/wire/catalogue-changes.ts'
import type { Apply } from '../engine-rules.ts'
import type { Conflict, Envelope } from '../envelope.ts'
import { appliedHere, isBroughtAgain } from '../relay/layer.ts'

/**
 * The commands to apply again on a pulled state: this device's queue, and what other tills of the room did that the server
 * lacks, in the order that they gave it. Those the server alone applies are left out.
 */
export function rebaseOrder(envelope: Envelope, known: ReadonlySet<string> = new Set()): ClientCommand[] {
  const { outbox, serverApplied = [], relay, deviceId } = envelope
  const own = new Map(outbox.map((command) => [command.id, command]))
  for (const id of serverApplied) own.delete(id)
  const told = (relay?.peers ?? []).flatMap(({ id, from, cmd, unproven }) => {
    if (known.has(id) || unproven) return []
    const command = from === deviceId ? own.get(id) : cmd
    own.delete(id)
    return command ?? []
  })
  const again = [...own.values()].filter(({ id }) => isBroughtAgain(envelope, id))
  return [...new Set([...again, ...told, ...own.values()])]
}

/**
 * With the slips that stations have on paper and the server refused for want of their order: told once more, they would make
 * the dishes twice. Whatever else was refused leaves this till as it left the server.
 */
function withSlips({ rejected = [] }: Envelope, commands: ClientCommand[]): ClientCommand[] {
  const order = [...commands]
  for (const { code, command } of rejected) {
    if (code !== 'UNKNOWN_TICKET' || !SEND_COMMANDS.includes(command.type)) continue
    const next = order.findIndex(({ at }) => at > command.at)
    order.splice(next < 0 ? order.length : next, 0, command)
  }
  return order
}

/** Whether the head of the queue stands here before the rest of it: what the room agreed on comes before older work. */
export function isShownFirst(envelope: Envelope, head: readonly ClientCommand[]): boolean {
  if (!envelope.relay?.peers?.length) return true
  const own = rebaseOrder(envelope).filter(({ deviceId }) => deviceId === envelope.deviceId)
  const shown = head.filter(({ id }) => !envelope.serverApplied?.includes(id))
  return shown.every(({ id }, place) => own[place]?.id === id)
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

/** The server's state with this device's own queue on top. What no longer applies stays queued: the server judges it. */
export function rebase(
  envelope: Envelope,
  pulled: State,
  catalogVersion: string | undefined,
  apply: Apply,
  known?: ReadonlySet<string>,
): Rebased {
  const result: Rebased = { state: pulled, catalogVersion, conflicts: [] }
  const queue = new Set(envelope.outbox)
  for (const command of withSlips(envelope, rebaseOrder(envelope, known))) {
    const isOwn = command.deviceId === envelope.deviceId
    // Another till brought it to the server before this one could.
    if (isOwn && envelope.relay && rowById(pulled.audit ?? [], command.id)) continue
    try {
      result.state = appliedHere(envelope, result.state, command, apply)
      const changes = CATALOG_ENTITIES.includes(command.entity as string) || command.type === 'settings.update'
      if (changes) result.catalogVersion = commandVersion(command)
    } catch (error) {
      if (queue.has(command)) result.conflicts.push(conflictOf(command.id, error))
    }
  }
  return result
}
