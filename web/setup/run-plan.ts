import { EngineError } from '../../shared/core/errors.ts'
import type { CommandData } from '../../shared/engine/commands.ts'
import type { PlanCommand } from '../../shared/setup/plan.ts'
import type { Client } from '../client/client.ts'

/** The items of one command in two halves, which may be refused each for itself. */
function halves(command: PlanCommand): PlanCommand[] {
  const rows = command.type === 'entity.import' ? (command.data.rows as unknown[]) : []
  const half = Math.ceil(rows.length / 2)
  const parts = [rows.slice(0, half), rows.slice(half)]
  return rows.length > 1 ? parts.map((part) => ({ ...command, data: { ...command.data, rows: part } })) : []
}

/**
 * Sends the commands of a plan one after the other. A row that this shop can't take keeps no other out, and is refused
 * at the end: planning again then gives what is left.
 */
export async function runPlan(client: Pick<Client, 'command'>, commands: readonly PlanCommand[]): Promise<void> {
  const queue = [...commands]
  let refused: EngineError | null = null
  for (let next = queue.shift(); next; next = queue.shift()) {
    const { type, data, entity } = next
    try {
      await client.command(type, data as CommandData<typeof type>, entity ? { entity } : {})
    } catch (error) {
      if (!(error instanceof EngineError)) throw error
      const parts = halves(next)
      queue.unshift(...parts)
      if (!parts.length) refused ??= error
    }
  }
  if (refused) throw refused
}
