/*
 * Fills the empty basket from a stored order, for its handover or for a change of its goods. Both
 * ways share one loader, which syncs, reads the order again, and turns its lines into basket
 * lines. A handover first passes the check for missing goods; a change opens the till at once.
 */
import { orderCopy } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import { requireOpenEngagement } from '../../shared/value/orders.ts'
import { startOrderChange, startPickup } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { createMissingGoodsCheck, type GoodsClient, type GoodsDeps } from './unrecorded-goods.ts'

/** Loads an order into the basket: to hand it over, or to change its goods. */

export interface PickupDeps extends GoodsDeps {
  resetBasket(): void
  freezeCatalog(): void
  /** Saves the basket on the device. */
  scheduleCart(): void
}

export function createPickup(
  client: SyncingClient & GoodsClient & Pick<Client, 'state' | 'uid' | 'closeModal' | 'navigate'>,
  { resetBasket, freezeCatalog, scheduleCart, ...deps }: PickupDeps,
) {
  const { page } = client
  const askRecordMissingGoods = createMissingGoodsCheck(client, deps)

  async function loadOrder(id: string, isHandover: boolean): Promise<void> {
    if (page.basket.length) throw new Error(t(isHandover ? 'orders.basketBusy' : 'ticket.busy'))
    // Syncs first: another till may have handed it over, and the shop would refuse this sale after the customer has
    // paid.
    await syncBriefly(client)
    // Looked up by id only after the sync, since the `Engagement` that the caller passed may be
    // out of date by now.
    const order = requireOpenEngagement(client.state, id, 'order')
    // Each basket line gets an id of its own and keeps the order line's id in `engagementLineId`.
    // `toOrderLine` turns that back into the line's `id` when a changed order is saved. Modifiers
    // are copied, so that changes in the basket don't reach the stored order.
    const goods = order.lines.map(
      ({ id: engagementLineId, itemId, quantity, modifierIds = [], variantId, note }): BasketLine => ({
        id: client.uid(),
        itemId,
        quantity,
        modifierIds: [...modifierIds],
        ...(variantId && { variantId }),
        ...(note && { note }),
        engagementLineId,
      }),
    )

    // The reset has to come before the goods are put in, and the basket is saved only once it is
    // filled.
    function openAtTill(): void {
      resetBasket()
      freezeCatalog()
      if (isHandover) startPickup(page, order, goods)
      else startOrderChange(page, order, goods, orderCopy(order))
      scheduleCart()
      client.closeModal()
      client.navigate('pos')
    }

    // The basket stays untouched until the check calls `openAtTill`.
    if (isHandover) askRecordMissingGoods(order, goods, openAtTill)
    else openAtTill()
  }

  return {
    pickup: ({ id }: Engagement) => loadOrder(id, true),
    changeGoods: ({ id }: Engagement) => loadOrder(id, false),
  }
}
