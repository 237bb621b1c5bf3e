/*
 * Tests how basket lines become order lines, and what the form for a new order warns of.
 * `toOrderLine` is tried alone for packs and set menus, `basketLines` for the baskets that it
 * refuses, and the whole form with a stub client that catches the sheet's markup.
 */
import { expect, test } from 'vitest'
import { item, NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { basketLines, createTakeOrder, toOrderLine } from './take-order.ts'

test('an order line counts cartons as the single items in them', () => {
  const carton = { id: 'carton', name: 'Carton', factor: 24, active: true, purchasable: true, sellable: true }
  const state = shop({ items: [item('water', 5_000, { units: [carton] })] })
  const line = { id: 'web-1', itemId: 'water', quantity: 2, unitId: 'carton', modifierIds: [], negotiatedPrice: 1 }
  // 2 cartons × 24 = 48 pieces. The basket line's id, its unit and the negotiated price are left
  // out.
  expect(toOrderLine(state, line, 'main')).toEqual({ itemId: 'water', quantity: 48 })
})

/**
 * The step needs exactly 6 pieces, so a box without its choices breaks the menu's rules.
 */
const step = { id: 'inside', name: 'Inside', min: 6, max: 6, choices: [{ itemId: 'donut', supplement: 0 }] }
const box = item('box', 45_000, { menu: { allocation: 'list', steps: [step] } })
const choices = [{ stepId: 'inside', itemId: 'donut', quantity: 6 }]

test('the note of an order line lists the choices of its set menu', () => {
  const state = shop({ items: [item('donut', 8_000), box] })
  const line = { id: 'web-1', itemId: 'box', quantity: 2, modifierIds: [], note: 'With a bow' }
  // The choices are those of one box: the note says 6 although two boxes are ordered. The typed
  // note comes last, so it is the first to be cut at the length limit.
  expect(toOrderLine(state, { ...line, choices }, 'main').note).toBe('6× donut · With a bow')
})

test('a set menu with choices can’t be ordered for another day with a third-party server', () => {
  const state = shop({ items: [item('donut', 8_000), box] })
  const page = { basket: [{ itemId: 'box', quantity: 1, choices }] } as unknown as Client['page']
  // The same basket passes on other servers; only `thirdParty` makes the missing choices count.
  expect(basketLines({ page }, state)).toHaveLength(1)
  expect(() => basketLines({ page }, { ...state, thirdParty: true })).toThrow('doesn’t keep what was chosen for “box”')
})

test('an item with an open price can’t be ordered for another day', () => {
  const state = shop({ items: [item('bouquet', 0, { variablePrice: true })] })
  const ordered = (overrides: object) => {
    const basket = [{ itemId: 'bouquet', quantity: 1, ...overrides }]
    return basketLines({ page: { basket } as unknown as Client['page'] }, state)
  }
  // Prices are taken off the lines before the check, so a typed price doesn't get the item
  // through.
  expect(() => ordered({ price: 500_000 })).toThrow('“bouquet” has an open price')
  // A line that came from an existing order is let through, so that such an order can still be
  // changed.
  expect(ordered({ engagementLineId: 1 })).toHaveLength(1)
})

test('a new order warns that a punch card won’t pay for it', () => {
  const customer = { id: 'sari', name: 'Sari', phone: '', points: 0, spent: 0, visits: 0 }
  let sheet = ''
  const client = {
    state: shop({ customers: [customer as never] }),
    page: { basket: [{ id: 'a', itemId: 'tea', quantity: 1 }], customerId: 'sari', activeStore: 'main' },
    money: String,
    now: () => NOON,
    currentShift: () => undefined,
    showModal: (_title: string, body: unknown) => {
      sheet = String(body)
    },
  }
  // The redeemed payment covers the whole sale, so the till would collect 0, while the order costs
  // the full 15,000. That difference brings up the notice.
  const sale = { total: 15_000, payments: [{ amount: 15_000, redeem: 1 }] }
  const document = { querySelector: () => null }
  createTakeOrder(client as never, { document, catalog: () => client.state, sale: () => sale } as never)()
  expect(sheet).toContain(t('orders.totalDiffers', { amount: '0', total: '15000' }))
})
