import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import type { State } from '../../shared/state/model.ts'
import { KITCHEN_COMMANDS } from '../../shared/tickets/table-work.ts'
import { slipsConcerning } from '../../shared/tickets/ticket-slips.ts'

/**
 * A kitchen cooks what it was told, before the shop hears of it. That is a fact: the order counts even if its sender
 * lost their rights meanwhile.
 */

const ticketIdsOf = ({ data }: ClientCommand): string[] =>
  [data.id, data.newId, data.targetId, data.ticketId, data.ids].flat().filter((id) => typeof id === 'string')

/**
 * Returns a test for commands about tables whose dishes a kitchen was already told to cook. Never true for payments.
 */
export function createFactTest(state: State, commands: readonly ClientCommand[]): (command: ClientCommand) => boolean {
  const sentTicketIds = new Set(commands.filter(({ type }) => KITCHEN_COMMANDS.includes(type)).flatMap(ticketIdsOf))
  return (command) => {
    const relayed = accessSpec(command.type)?.relayed
    if (!relayed?.carried) return false
    // A slip exists only if a station got it.
    if (relayed.ofSlip) return true
    return ticketIdsOf(command).some((id) => sentTicketIds.has(id) || slipsConcerning(state, id).length > 0)
  }
}
