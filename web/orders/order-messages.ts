/*
 * Writes the ready and reminder messages for an order and opens WhatsApp with the text filled in.
 * Both go through `send`, which finds the number and shows an error toast if there is none.
 */
import { findById } from '../../shared/core/validate.ts'
import { orderNumber } from '../../shared/documents/order-block.ts'
import { shopName } from '../../shared/documents/presentation.ts'
import { normalizeWhatsAppNumber, whatsappUrl } from '../../shared/documents/whatsapp.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { Client } from '../client/client.ts'
import { receiptWords } from '../documents/receipt-words.ts'
import { formatDate, t } from '../i18n.ts'
import { leftToPay } from './order-words.ts'

/** Messages to customers about their orders. Staff send them with WhatsApp. */

export function createOrderMessages(client: Pick<Client, 'state' | 'toast'>, openExternal: (address: string) => void) {
  /** Prefers the number of the person who picks the order up. */
  function phoneOf({ pickupBy, customerId }: Engagement): string | null {
    const customer = findById(client.state.customers, customerId)
    // The customer's number is used if the pickup person has none, and also if theirs can't be
    // normalized.
    return normalizeWhatsAppNumber(pickupBy?.phone) ?? normalizeWhatsAppNumber(customer?.phone)
  }

  function send(order: Engagement, text: string): void {
    const phone = phoneOf(order)
    if (!phone) {
      client.toast(t('orders.noPhone'), { error: true })
      return
    }
    openExternal(whatsappUrl(phone, text))
    client.toast(t('whatsapp.opened'))
  }

  // Values that both messages share. An empty business or shop name is dropped, so no stray dot is
  // left at either end.
  function messageParams({ id, pickupBy, customerName, storeId }: Engagement) {
    const { state } = client
    const business = [state.settings.businessName, shopName(state, storeId)].filter(Boolean).join(' · ')
    return { name: pickupBy?.name || customerName, number: orderNumber(id), business }
  }

  function sendReady(order: Engagement): void {
    // The words come from `receiptWords` and the shop's settings, not from the `t` used for
    // toasts.
    const { t: word } = receiptWords(client.state.settings)
    send(order, word('orders.wa.ready', messageParams(order)))
  }

  function sendReminder(order: Engagement): void {
    const { t: word, money } = receiptWords(client.state.settings)
    const owed = { amount: money(leftToPay(client.state, order)), date: formatDate(order.dueAt) }
    send(order, word('orders.wa.remind', { ...messageParams(order), ...owed }))
  }

  // `canReach` asks the same `phoneOf` as `send`, so the two can't disagree about whether an order
  // has a usable number.
  return { send, sendReady, sendReminder, canReach: (order: Engagement) => phoneOf(order) !== null }
}

export type OrderMessages = ReturnType<typeof createOrderMessages>
