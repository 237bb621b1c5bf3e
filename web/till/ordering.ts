import { carriedLines, promisedLine } from '../../shared/orders/order-lines.ts'
import type { EngagementLine } from '../../shared/orders/rows.ts'
import { ordersEnabled } from '../../shared/orders/settings.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'

/** The basket as an order for another day. */

type OrderingClient = Pick<Client, 'state' | 'page'>

/** Whether somebody may take orders here, and finds them again. */
export const takesOrders = (client: Pick<Client, 'state' | 'can' | 'hidden'>): boolean =>
  ordersEnabled(client.state) && client.can('sale.complete') && !client.hidden('page', 'orders')

/** What a customer asked for, whatever it costs. */
export const wishOf = ({ itemId, variantId, unitId, modifierIds, choices, discount, note }: BasketLine): string =>
  JSON.stringify([itemId, variantId || null, unitId || null, modifierIds ?? [], choices, discount || null, note || ''])

/** A line of the basket as a save of the order sends it: its id is that of the line it goes on with. */
const sentLine = ({ engagementLineId, ...line }: BasketLine) => ({ ...line, id: engagementLineId })

/** The order that the basket changes. Years of them are looked through only where there is one. */
const orderOf = ({ state, page }: OrderingClient) =>
  page.ordering?.id ? findEngagement(state, page.ordering.id) : null

/** The lines of an order that is changed, each beside what it keeps of its price; nothing for any other basket. */
export function changedOrder(client: OrderingClient, lines: readonly BasketLine[]) {
  const order = orderOf(client)
  if (!order) return null
  const frozen = lines.map((line): EngagementLine | null => {
    const ordered = order.lines.find(({ id }) => id === line.engagementLineId)
    return ordered ? promisedLine(sentLine(line), ordered) : null
  })
  return { lines: lines.map(({ engagementLineId: _, ...line }) => line), frozen }
}

/** What is paid for, or has come for it, stays in an order. What another till added since is no part of this basket. */
export function assertKept(client: OrderingClient): void {
  const { state, page } = client
  const order = orderOf(client)
  if (!order) return
  const known = order.lines.filter((line) => page.ordering?.changedFrom?.lines.some((told) => told.id === line.id))
  try {
    carriedLines(state, page.basket.map(sentLine), { ...order, lines: known })
  } catch (cause) {
    throw new Error(t('orders.onlyMore'), { cause })
  }
}
