import type { ClientCommand } from '../../../shared/state/command.ts'
import type { PushRequest } from '../../../shared/wire/exchange.ts'
import type { Envelope } from '../envelope.ts'
import { isBroughtAgain } from './layer.ts'
import { carriedFor } from './routing.ts'

const MOST_CARRIED = 100

/**
 * The head of the queue with what other tills did before it at the same tables. `after` names the command of this device
 * that a carried one followed: in another order, the server would refuse what everybody in the room has seen.
 */
export function withCarried(
  envelope: Envelope,
  batch: ClientCommand[],
  brought: ReadonlySet<string> = new Set(),
): PushRequest {
  const { relay, deviceId } = envelope
  const peers = (relay?.peers ?? []).filter(({ id }) => !brought.has(id))
  if (!peers.some(({ from }) => from !== deviceId)) return { commands: batch, deviceId }
  const asked = { ...envelope, relay: { ...relay, peers } }
  let commands = batch
  let rows = carriedFor(asked, commands, deviceId)
  while (rows.length > MOST_CARRIED && commands.length > 1) {
    commands = commands.slice(0, Math.ceil(commands.length / 2))
    rows = carriedFor(asked, commands, deviceId)
  }
  const places = new Map(peers.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: ClientCommand) =>
    places.get(id) ?? (isBroughtAgain(envelope, id) ? Number.NEGATIVE_INFINITY : Number.POSITIVE_INFINITY)
  const carried = rows.slice(0, MOST_CARRIED).map((row) => {
    const before = commands.findLast((command) => placeOf(command) < placeOf(row.command))
    return { ...row, ...(before && { after: before.id }) }
  })
  return { commands, deviceId, ...(carried.length && { carried }) }
}
