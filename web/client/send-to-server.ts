import type { CommandData, CommandType } from '../../shared/engine/commands.ts'
import { failure } from '../device/failure.ts'
import type { Client } from './client.ts'
import { refusalError } from './error-text.ts'

type ServerClient = Pick<Client, 'envelope' | 'command' | 'sync' | 'persist'>

/**
 * Sends what only the server can judge, because it reads more of the past than this device holds, and waits for its
 * answer. What was refused, or never arrived, is said to whoever asked and waits in no list: they ask again. A demo has
 * all there is, and judges by itself.
 */
export async function sendToServer<T extends CommandType>(
  client: ServerClient,
  type: T,
  data: CommandData<T>,
): Promise<void> {
  if (client.envelope?.demo) {
    await client.command(type, data)
    return
  }
  const { id } = await client.command(type, data, { serverApplied: true })
  await client.sync(false)
  const refused = client.envelope?.rejected?.find((row) => row.id === id)
  const waits = client.envelope?.outbox.some((command) => command.id === id)
  if (!refused && !waits) return
  await client.persist((envelope) => ({
    ...envelope,
    outbox: envelope.outbox.filter((command) => command.id !== id),
    rejected: (envelope.rejected ?? []).filter((row) => row.id !== id),
    serverApplied: (envelope.serverApplied ?? []).filter((one) => one !== id),
  }))
  throw refused ? refusalError(refused.message, refused) : failure('app.needsServer')
}
