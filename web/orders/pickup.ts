import { toldOrder } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import { openEngagement } from '../../shared/value/orders.ts'
import { startOrderChange, startPickup } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { createUnrecordedGoods, type GoodsClient, type GoodsDeps } from './unrecorded-goods.ts'

/** Takes an order to the till: to hand it over, or to change what was ordered. */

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
  const withGoods = createUnrecordedGoods(client, deps)

  /** Its goods in the basket, as they were ordered. */
  async function load(id: string, handsOver: boolean): Promise<void> {
    if (page.basket.length) throw new Error(t(handsOver ? 'orders.basketBusy' : 'ticket.busy'))
    // Handed over at another till a minute ago, it would be refused once the customer has paid.
    await syncBriefly(client)
    const order = openEngagement(client.state, id, 'order')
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

    function toTill(): void {
      resetBasket()
      freezeCatalog()
      if (handsOver) startPickup(page, order, goods)
      else startOrderChange(page, order, goods, toldOrder(order))
      scheduleCart()
      client.closeModal()
      client.navigate('pos')
    }

    if (handsOver) withGoods(order, goods, toTill)
    else toTill()
  }

  return {
    pickup: ({ id }: Engagement) => load(id, true),
    changeGoods: ({ id }: Engagement) => load(id, false),
  }
}
