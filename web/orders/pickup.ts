import { toldOf } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { openEngagement } from '../../shared/value/orders.ts'
import type { Client } from '../app/client.ts'
import { type NewsClient, news } from '../app/news.ts'
import type { PickupLine } from '../app/page-memory.ts'
import { t } from '../i18n.ts'

/** Takes an order to the till: to hand it over, or to change what was ordered. */

export interface PickupDeps {
  resetBasket(): void
  freezeCatalog(): void
  /** Saves the basket on the device. */
  scheduleCart(): void
}

export function createPickup(
  client: NewsClient & Pick<Client, 'state' | 'uid' | 'closeModal' | 'navigate'>,
  { resetBasket, freezeCatalog, scheduleCart }: PickupDeps,
) {
  const { page } = client

  /** Its goods in the basket, as they were ordered. */
  async function load(id: string, handsOver: boolean): Promise<void> {
    if (page.basket.length) throw new Error(t(handsOver ? 'orders.basketBusy' : 'ticket.busy'))
    // Handed over at another till a minute ago, it would be refused once the customer has paid.
    await news(client)
    const order = openEngagement(client.state, id, 'order')
    resetBasket()
    freezeCatalog()
    page.customerId = order.customerId
    page.ordering = handsOver ? null : { id, changedFrom: toldOf(order) }
    page.basket = order.lines.map(
      ({ id: engagementLineId, itemId, quantity, modifierIds = [], variantId, note }): PickupLine => ({
        ...{ id: client.uid(), itemId, quantity, modifierIds: [...modifierIds] },
        ...(variantId && { variantId }),
        ...(note && { note }),
        ...{ engagementLineId, ...(handsOver && { pickupEngagementId: id }) },
      }),
    )
    scheduleCart()
    client.closeModal()
    client.navigate('pos')
  }

  return {
    pickup: ({ id }: Engagement) => load(id, true),
    changeGoods: ({ id }: Engagement) => load(id, false),
  }
}
