import { matchStoredLines, promisedLine } from '../../shared/orders/order-lines.ts'
import type { EngagementLine } from '../../shared/orders/rows.ts'
import { ordersEnabled } from '../../shared/orders/settings.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'

/** Uses the basket for an order for another day. */

type OrderingClient = Pick<Client, 'state' | 'page'>

/** True if the member may take orders, and open them again. */
export const takesOrders = (client: Pick<Client, 'state' | 'can' | 'hidden'>): boolean =>
  ordersEnabled(client.state) && client.can('sale.complete') && !client.hidden('page', 'orders')

/** Equal for lines with the same dish, options, discount and note, whatever they cost. */
export const lineContentKey = ({
  itemId,
  variantId,
  unitId,
  modifierIds,
  choices,
  discount,
  note,
}: BasketLine): string =>
  JSON.stringify([itemId, variantId || null, unitId || null, modifierIds ?? [], choices, discount || null, note || ''])

/** The line as it is saved with the order, under its id there. */
const orderLine = ({ engagementLineId, ...line }: BasketLine) => ({ ...line, id: engagementLineId })

/** The order that is being changed in the basket, or null. */
const editedOrder = ({ state, page }: OrderingClient) =>
  page.ordering?.id ? findEngagement(state, page.ordering.id) : null

/** The lines, and what each keeps of its ordered price. Null if the basket changes no order. */
export function changedOrder(client: OrderingClient, lines: readonly BasketLine[]) {
  const order = editedOrder(client)
  if (!order) return null
  const frozen = lines.map((line): EngagementLine | null => {
    const ordered = order.lines.find(({ id }) => id === line.engagementLineId)
    return ordered ? promisedLine(orderLine(line), ordered) : null
  })
  return { lines: lines.map(({ engagementLineId: _, ...line }) => line), frozen }
}

/**
 * Throws if a line is removed or changed although the order has a deposit, or goods have arrived for the line. Lines
 * that another till added since aren't checked.
 */
export function assertPaidLinesKept(client: OrderingClient): void {
  const { state, page } = client
  const order = editedOrder(client)
  if (!order) return
  const knownLines = order.lines.filter((line) =>
    page.ordering?.changedFrom?.lines.some((original) => original.id === line.id),
  )
  try {
    matchStoredLines(state, page.basket.map(orderLine), { ...order, lines: knownLines })
  } catch (cause) {
    throw new Error(t('orders.onlyMore'), { cause })
  }
}
