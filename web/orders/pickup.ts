import type { Engagement } from '../../shared/orders/rows.ts'
import { openEngagement } from '../../shared/value/orders.ts'
import type { Client } from '../app/client.ts'
import { type NewsClient, news } from '../app/news.ts'
import type { PickupLine } from '../app/page-memory.ts'
import { t } from '../i18n.ts'

/** Hands an order over at the till, where more may be added to it before it is paid. */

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
  return async function pickup({ id: pickupEngagementId }: Engagement): Promise<void> {
    if (page.basket.length) throw new Error(t('orders.basketBusy'))
    // Handed over at another till a minute ago, it would be refused once the customer has paid.
    await news(client)
    const { customerId, lines } = openEngagement(client.state, pickupEngagementId, 'order')
    resetBasket()
    freezeCatalog()
    page.customerId = customerId
    page.basket = lines.map(
      ({ id, itemId, quantity, modifierIds = [], variantId, note }): PickupLine => ({
        ...{ id: client.uid(), itemId, quantity, modifierIds: [...modifierIds] },
        ...(variantId && { variantId }),
        ...(note && { note }),
        ...{ engagementLineId: id, pickupEngagementId },
      }),
    )
    scheduleCart()
    client.closeModal()
    client.navigate('pos')
  }
}
