import type { ClientCommand } from '../../../shared/state/command.ts'
import type { PushRequest } from '../../../shared/wire/exchange.ts'
import { OWN_CARRIED } from '../../../shared/wire/own-words.ts'
import type { Envelope } from '../envelope.ts'
import { isBroughtAgain } from './layer.ts'
import { carriedFor } from './routing.ts'

const MAX_CARRIED = 100

/**
 * The request for a batch, with earlier commands of other tills at the same tables. If these are too many, it has only
 * the head of the batch. `after` names the own command that a carried one followed: in another order, the server would
 * refuse what everybody in the room has seen.
 */
export function withCarried(
  envelope: Envelope,
  batch: ClientCommand[],
  sentIds: ReadonlySet<string> = new Set(),
): PushRequest {
  const { relay, deviceId, state } = envelope
  const peers = (relay?.peers ?? []).filter(
    ({ id, cmd }) => !sentIds.has(id) && !(state.thirdParty && OWN_CARRIED.includes(cmd.type)),
  )
  if (!peers.some(({ from }) => from !== deviceId)) return { commands: batch, deviceId }
  const workspace = { ...envelope, relay: { ...relay, peers } }
  let commands = batch
  let rows = carriedFor(workspace, commands, deviceId)
  while (rows.length > MAX_CARRIED && commands.length > 1) {
    commands = commands.slice(0, Math.ceil(commands.length / 2))
    rows = carriedFor(workspace, commands, deviceId)
  }
  const places = new Map(peers.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: ClientCommand) =>
    places.get(id) ?? (isBroughtAgain(envelope, id) ? Number.NEGATIVE_INFINITY : Number.POSITIVE_INFINITY)
  const carried = rows.slice(0, MAX_CARRIED).map((row) => {
    const previous = commands.findLast((command) => placeOf(command) < placeOf(row.command))
    return { ...row, ...(previous && { after: previous.id }) }
  })
  return { commands, deviceId, ...(carried.length && { carried }) }
}
