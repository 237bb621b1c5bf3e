import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import type { State } from '../../shared/state/model.ts'
import { SEND_COMMANDS } from '../../shared/tickets/table-work.ts'
import { slipsConcerning } from '../../shared/tickets/ticket-slips.ts'

/**
 * What a station was told has happened, and so has the order that it cooks: it counts also where whoever sent it has left
 * the team, or got another role, before the shop could hear of it.
 */

const ticketsIn = ({ data }: ClientCommand): string[] =>
  [data.id, data.newId, data.targetId, data.ticketId, data.ids].flat().filter((id) => typeof id === 'string')

/** Tells of each command that came along whether it is about a table that cooks work for. Money is never a fact. */
export function roomFacts(state: State, commands: readonly ClientCommand[]): (command: ClientCommand) => boolean {
  const told = new Set(commands.filter(({ type }) => SEND_COMMANDS.includes(type)).flatMap(ticketsIn))
  return (command) => {
    const relayed = accessSpec(command.type)?.relayed
    if (!relayed?.carried) return false
    // A slip is there because a station was told.
    if (relayed.ofSlip) return true
    return ticketsIn(command).some((id) => told.has(id) || slipsConcerning(state, id).length > 0)
  }
}
