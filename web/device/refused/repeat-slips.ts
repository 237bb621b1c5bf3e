import { findById } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import {
  type CommandData,
  KITCHEN_COMMANDS,
  lineChanges,
  linesOf,
  ORDER_COMMANDS,
  withData,
} from '../../../shared/tickets/table-work.ts'
import { firstId, isLineOrPart } from '../../../shared/tickets/ticket-record.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'

/**
 * Creates new kitchen slips for orders that are sent again: the shop accepted the first slip, but without the dishes of
 * the refused order. An example: `shared/tickets/late-tills.md`.
 */

const TABLE_COMMANDS: readonly string[] = [...ORDER_COMMANDS, 'ticket.delete']

/** The queued kitchen slips of an order. */
export function slipsOfOrder({ outbox }: Envelope, order: ClientCommand): ClientCommand[] {
  if (!TABLE_COMMANDS.includes(order.type)) return []
  const { added, removed } = lineChanges(order)
  const isOrderSlip = ({ type, data }: ClientCommand) =>
    KITCHEN_COMMANDS.includes(type) &&
    data.ticketId === order.data.id &&
    (data.mode === 'changes' ? removed.length > 0 : Boolean(data.changedFrom) && added.length > 0)
  return outbox.slice(outbox.findIndex(({ id }) => id === order.id) + 1).filter(isOrderSlip)
}

/**
 * The new slips of a refused order, which is sent again as `orders`. Excludes slips that were refused themselves, which
 * are sent again on their own.
 */
export function repeatedSlips({ rejected = [] }: Envelope, row: RejectedRow, orders: readonly ClientCommand[]) {
  return (row.told ?? []).flatMap((slip): ClientCommand[] => {
    if (findById(rejected, slip.id)) return []
    // A new id, since the shop may have accepted the first slip.
    const idOf = (index: number) => `${slip.id.replace(/-\d{13}$/, '')}-${Date.parse(row.at) + index}`
    if (slip.data.mode === 'changes') {
      return orders.map(({ data }, index) => ({ ...withData(slip, { ticketId: data.id }), id: idOf(index) }))
    }
    const { allergy: _told, ...data } = slip.data
    const copy = data.changedFrom as CommandData
    const dishes = orders.flatMap((order) => lineChanges(order).added.map(({ id = '' }) => id))
    const lines = linesOf(copy).filter(({ id = '' }) => isLineOrPart(firstId(copy, id), dishes))
    return lines.length ? [{ ...slip, id: idOf(0), data: { ...data, changedFrom: { ...copy, lines } } }] : []
  })
}
