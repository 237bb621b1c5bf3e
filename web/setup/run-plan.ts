import type { PlanCommand } from '../../shared/setup/plan.ts'
import type { Client } from '../app/client.ts'

/** Sends the commands of a plan one after the other; a refusal stops it, and planning again goes on from there. */
export async function runPlan(client: Pick<Client, 'command'>, commands: readonly PlanCommand[]): Promise<void> {
  for (const { type, data, entity } of commands) await client.command(type, data, entity ? { entity } : {})
}
