/*
 * Runs the `order-create` action in a shop that takes no orders, with a stub client that holds one
 * open order. Going by the sheet title or the thrown error, it shows that the change of an
 * existing order is tried before the check whether orders are enabled.
 */
import { expect, test } from 'vitest'
import { orderCopy } from '../../shared/orders/changes-since.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import { t } from '../i18n.ts'
import { createOrdersUI } from './orders.ts'

test('after a shop stops taking orders, the basket can still change an open order, but no longer be a new one', () => {
  const order = { id: 'cake', kind: 'order', status: 'to_make', lines: [], total: 0, dueAt: NOON }
  const state = shop({ engagements: [order as unknown as Engagement] })
  // Returns the title of the sheet that the action opened, or an empty string if none opened.
  const openForm = (ordering: object): string => {
    let title = ''
    const showModal = (text: string) => {
      title = text
    }
    const page = { basket: [{ id: 'a', itemId: 'tea', quantity: 1 }], ordering }
    const client = { state, page, money: String, now: () => NOON, showModal }
    createOrdersUI(client as never, { catalog: () => state } as never).actions['order-create']?.({} as never)
    return title
  }
  expect(openForm({ id: 'cake', changedFrom: orderCopy(order as unknown as Engagement) })).toBe(t('orders.change'))
  // Without an `id` the basket belongs to no order, so the action goes on to the settings check
  // and throws.
  expect(() => openForm({})).toThrow(t('error.ORDERS_DISABLED'))
})
