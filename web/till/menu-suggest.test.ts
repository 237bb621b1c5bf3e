/*
 * Runs the set menu offer against a fake till whose one menu asks for a coffee and a tea. `cafe`
 * builds the till, the offers and a counter of cart saves. The tests then tap items into the
 * basket, or swap `client.state` between calls, and look at the candidates again.
 */
import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { fakeTill } from './fake-till.ts'
import { createMenuSuggestUI } from './menu-suggest.ts'

const step = (id: string, itemId: string) => ({ id, name: id, min: 1, max: 1, choices: [{ itemId, supplement: 0 }] })

/**
 * Cake costs as much as the menu but fills none of its steps, so a conversion has to leave it
 * alone.
 */
function cafe() {
  const menu = { steps: [step('drink', 'coffee'), step('warm', 'tea')], allocation: 'list' as const }
  const till = fakeTill({ items: [...shop().items, item('cake', 30_000), item('breakfast', 30_000, { menu })] })
  let saved = 0
  const sets = createMenuSuggestUI(till.client, { basket: till.basket, scheduleCart: () => saved++ })
  const convert = () => sets.actions['menu-convert']({ dataset: { id: 'breakfast' } } as unknown as HTMLElement)
  // `saved` is a function because a plain number would be copied here and stay 0.
  return { ...till, sets, convert, saved: () => saved }
}

test('one tap turns the lines that a cheaper set menu covers into that menu', () => {
  const { tap, page, sets, convert, saved, notices } = cafe()
  tap('coffee')
  expect(sets.candidates()).toEqual([])
  tap('tea', 'coffee', 'cake')
  const [offer] = sets.candidates()
  expect(offer?.saving).toBe(10_000)
  // Redrawing without a change prices nothing again.
  expect(sets.candidates()[0]).toBe(offer)
  convert()
  // The menu takes the tea and one of the two coffees. The second coffee and the cake stay as
  // lines of their own.
  expect(page.basket.map(({ itemId, quantity }) => [itemId, quantity])).toEqual([
    ['breakfast', 1],
    ['coffee', 1],
    ['cake', 1],
  ])
  expect([saved(), notices]).toEqual([1, ['breakfast: the lines became one set menu']])
  // Without a tea left there is no offer to find, so this does nothing.
  convert()
  expect(page.basket).toHaveLength(3)
})

test('a set menu isn’t suggested for dishes that were sent to the kitchen', () => {
  const { tap, page, sets, client } = cafe()
  tap('coffee', 'tea')
  // Counter orders have slips without a ticket.
  Object.assign(client, { state: { ...client.state, kitchenOrders: [{ ticketId: null }] } })
  expect(sets.candidates()).toHaveLength(1)
  page.currentTicket = 't1'
  expect(sets.candidates()).toHaveLength(1)
  Object.assign(client, { state: { ...client.state, kitchenOrders: [{ ticketId: 't1' }] } })
  expect(sets.candidates()).toEqual([])
})

test('a set menu that was added after the first line isn’t suggested, since the basket can’t be sold with it', () => {
  const { tap, sets, client, page } = cafe()
  const { items } = client.state
  // Breakfast is missing while the first line is added, and comes back afterwards.
  Object.assign(client, { state: { ...client.state, items: items.filter(({ id }) => id !== 'breakfast') } })
  tap('coffee', 'tea')
  Object.assign(client, { state: { ...client.state, items } })
  expect(page.basketCatalog).not.toBe(null)
  expect(sets.candidates()).toEqual([])
})
