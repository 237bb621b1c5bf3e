import { EngineError } from '../../shared/core/errors.ts'
import type { CommandData } from '../../shared/engine/commands.ts'
import type { PlanCommand } from '../../shared/setup/plan.ts'
import type { Client } from '../client/client.ts'

/** Splits an import in two, to find the rows that are refused. Empty if there is nothing to split. */
function splitImport(command: PlanCommand): PlanCommand[] {
  const rows = command.type === 'entity.import' ? (command.data.rows as unknown[]) : []
  const half = Math.ceil(rows.length / 2)
  const parts = [rows.slice(0, half), rows.slice(half)]
  return rows.length > 1 ? parts.map((part) => ({ ...command, data: { ...command.data, rows: part } })) : []
}

/**
 * Sends the commands of a plan in order. A refused row doesn't stop the others: its error is thrown at the end, and
 * planning again gives what is still missing.
 */
export async function runPlan(client: Pick<Client, 'command'>, commands: readonly PlanCommand[]): Promise<void> {
  const queue = [...commands]
  let firstError: EngineError | null = null
  for (let next = queue.shift(); next; next = queue.shift()) {
    const { type, data, entity } = next
    try {
      await client.command(type, data as CommandData<typeof type>, entity ? { entity } : {})
    } catch (error) {
      if (!(error instanceof EngineError)) throw error
      const parts = splitImport(next)
      queue.unshift(...parts)
      if (!parts.length) firstError ??= error
    }
  }
  if (firstError) throw firstError
}
