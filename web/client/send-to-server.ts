import type { CommandData, CommandType } from '../../shared/engine/commands.ts'
import { failure } from '../device/failure.ts'
import type { Client, CommandOptions } from './client.ts'
import { refusalError } from './error-text.ts'

export type ServerClient = Pick<Client, 'envelope' | 'command' | 'sync' | 'persist'>

/**
 * Sends a command that only the server can check, since it needs older data than this device has, and waits for the
 * answer. After a refusal or without a connection the command is dropped and the error thrown, so that the user can try
 * again. A demo has all data and checks by itself.
 */
export async function sendToServer<T extends CommandType>(
  client: ServerClient,
  type: T,
  data: CommandData<T>,
  options: Pick<CommandOptions, 'entity'> = {},
): Promise<void> {
  if (client.envelope?.demo) {
    await client.command(type, data, options)
    return
  }
  const { id } = await client.command(type, data, { ...options, serverApplied: true })
  await client.sync(false)
  const refusal = client.envelope?.rejected?.find((row) => row.id === id)
  const isQueued = client.envelope?.outbox.some((command) => command.id === id)
  if (!refusal && !isQueued) return
  await client.persist((envelope) => ({
    ...envelope,
    outbox: envelope.outbox.filter((command) => command.id !== id),
    rejected: (envelope.rejected ?? []).filter((row) => row.id !== id),
    serverApplied: (envelope.serverApplied ?? []).filter((commandId) => commandId !== id),
  }))
  // Until the next sync, the device's status still counts the refusal.
  if (refusal) void client.sync(false)
  throw refusal ? refusalError(refusal.message, refusal) : failure('app.needsServer')
}
