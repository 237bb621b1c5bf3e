import { findById } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import {
  type CommandData,
  lineChanges,
  linesOf,
  ORDER_COMMANDS,
  SEND_COMMANDS,
  withData,
} from '../../../shared/tickets/table-work.ts'
import { firstId, isLineOrPart } from '../../../shared/tickets/ticket-record.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'

/**
 * The shop refused an order, but took the slip for the kitchen, which lacked these dishes then. When the order goes again, they
 * get a slip of their own. An example: `shared/tickets/late-tills.md`.
 */

const CHANGES: readonly string[] = [...ORDER_COMMANDS, 'ticket.delete']

/** The slips by which this till told the stations of an order. */
export function toldOfOrder({ outbox }: Envelope, order: ClientCommand): ClientCommand[] {
  if (!CHANGES.includes(order.type)) return []
  const { added, removed } = lineChanges(order)
  const isOfIt = ({ type, data }: ClientCommand) =>
    SEND_COMMANDS.includes(type) &&
    data.ticketId === order.data.id &&
    (data.mode === 'changes' ? removed.length > 0 : Boolean(data.changedFrom) && added.length > 0)
  return outbox.slice(outbox.findIndex(({ id }) => id === order.id) + 1).filter(isOfIt)
}

/** New slips for an order that goes again. A slip that was refused itself isn't among them: it goes again by itself. */
export function toldAgain({ rejected = [] }: Envelope, row: RejectedRow, orders: readonly ClientCommand[]) {
  return (row.told ?? []).flatMap((slip): ClientCommand[] => {
    if (findById(rejected, slip.id)) return []
    // Under a new id, since the shop may have taken the first slip.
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
