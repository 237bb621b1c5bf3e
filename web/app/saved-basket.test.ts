/*
 * Checks how the basket of a page is saved, restored after a reload, and kept in step with changes
 * from other windows. Each test edits a page memory directly, tells the saver, and then looks at
 * the page, the stored envelope or the list of writes. A reload is played by restoring the stored
 * envelope into a new page memory. Saving waits for a timer, so a test must run the fake timers
 * before it looks at the writes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { deepFreeze, shop } from '../../shared/testing/shop.ts'
import { resetBasket } from '../client/basket.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { createCartSaver, restoreCart } from './saved-basket.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Stands in for one window with its storage. `persist` replaces the envelope as the real one
 * would, and `writes` gets the item ids of each stored basket, so its length is the number of
 * saves.
 */
function device({ hasTill = true } = {}) {
  const page = createPageMemory()
  let stored = { version: 1, state: shop(), outbox: [], deviceId: 'till-1' } as Envelope
  const writes: string[] = []
  const saver = createCartSaver({
    page,
    envelope: () => stored,
    hasTill: () => hasTill,
    async persist(change) {
      stored = change(stored)
      writes.push(stored.cart?.basket.map((line) => line.itemId).join() ?? '')
    },
    // Throws, so that a failed save surfaces as an error instead of passing unnoticed.
    showError: (error) => {
      throw error
    },
    toast: () => undefined,
  })
  return { page, saver, writes, envelope: () => stored }
}

test('several changes of the basket are saved once, and a reload restores it with its ticket', async () => {
  const { page, saver, writes, envelope } = device()
  page.basket.push({ id: 'l1', itemId: 'coffee', quantity: 1 })
  saver.scheduleSave()
  Object.assign(page, {
    currentTicket: 't1',
    ticketRevision: 4,
    ticketVersion: 'v4',
    ticketLines: [{ id: 'l0', itemId: 'tea', quantity: 1 }],
    basketExt: { restaurant: { tableId: 'T4', covers: 2 } },
  })
  // Clears the timer of the first call, so one save covers both changes.
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  // The timer runs again, but the snapshot equals the stored cart, so nothing is written and
  // `writes` keeps its single entry.
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  expect(writes).toEqual(['coffee'])

  const reopened = createPageMemory()
  restoreCart(reopened, deepFreeze(envelope()))
  expect(reopened).toMatchObject({
    basket: page.basket,
    ticketRevision: 4,
    ticketVersion: 'v4',
    ticketLines: page.ticketLines,
    basketExt: page.basketExt,
  })
  // Taps edit the line in place, so it must not be frozen.
  expect(() => Object.assign(reopened.basket[0] ?? {}, { quantity: 2 })).not.toThrow()
})

test('an empty basket has the current prices, also after a reload', () => {
  const { page, saver, envelope } = device()
  const old = { basketCatalog: { items: [] } as never, basketCatalogVersion: 'old' }
  Object.assign(page, old)
  // Prices changed while the dish, now removed, was in the basket.
  const now = { ...envelope(), catalogVersion: 'new' }
  page.basket.push({ id: 'l1', itemId: 'coffee', quantity: 1 })
  // The version differs from that of the page, but the basket still has a line, so its old prices
  // must stay.
  saver.followWorkspace({ ...now, catalogVersion: 'old' }, now)
  expect(page).toMatchObject(old)
  page.basket.pop()
  // The same envelope twice is enough: the saver compares the version on the page, 'old', with
  // that of the next envelope, 'new', and not the two envelopes with each other.
  saver.followWorkspace(now, now)
  expect(page.basketCatalog).toBeNull()
  const reopened = createPageMemory()
  restoreCart(reopened, { ...envelope(), cart: { basket: [], ...old } as never })
  expect(reopened.basketCatalog).toBeNull()
})

test('a basket that was cleared leaves no dining option after a reload', async () => {
  const { page, saver, envelope } = device()
  page.basket.push({ id: 'l1', itemId: 'coffee', quantity: 1 })
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  resetBasket(page)
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  const reopened = createPageMemory()
  restoreCart(reopened, envelope())
  expect(reopened.diningOption).toBe('')
})

test('a store that is chosen after the basket was cleared stays after a reload', async () => {
  const { page, saver, envelope } = device()
  page.basket.push({ id: 'l1', itemId: 'coffee', quantity: 1 })
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  resetBasket(page)
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  const reopened = Object.assign(createPageMemory(), { activeStore: 'ubud' })
  // The stored basket is empty, so `restoreCart` returns before it would set the store of the
  // cart.
  restoreCart(reopened, envelope())
  expect(reopened.activeStore).toBe('ubud')
})

test('the office stores no basket, which would replace that of a till in another window', async () => {
  const { page, saver, writes } = device({ hasTill: false })
  page.basket.push({ id: 'l1', itemId: 'coffee', quantity: 1 })
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  expect(writes).toEqual([])
  // True although the basket has a line, because a page without a till has nothing to store.
  expect(saver.isStored()).toBe(true)
})

test('a delayed save doesn’t bring back the basket of a queued sale', async () => {
  const { page, saver, writes } = device()
  page.basket.push({ id: 'l1', itemId: 'coffee', quantity: 1 })
  saver.scheduleSave()
  // Cancels the timer that is already running. The next `scheduleSave` starts none while the saver
  // is frozen.
  saver.freeze(true)
  await vi.runAllTimersAsync()
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  resetBasket(page)
  saver.freeze(false)
  // Saving is allowed again, but an empty basket doesn't count as a change from having no stored
  // cart, so there is still no write.
  saver.scheduleSave()
  await vi.runAllTimersAsync()
  expect(writes).toEqual([])
})

test('a ticket that another window sold leaves the basket, but dishes added since stay', () => {
  const { page, saver, envelope } = device()
  const ticket = { id: 't1', lines: [], revision: 2 }
  const laidAside = { ...envelope(), endedLines: ['l1'], state: shop({ tickets: [ticket] }) }
  const sold = { ...envelope(), endedLines: ['l1', 'l1'] }
  const sent = { id: 'l1', itemId: 'coffee', quantity: 1 }
  const added = { id: 'l2', itemId: 'tea', quantity: 1 }
  Object.assign(page, { basket: [sent, added], ticketLines: [sent], currentTicket: 't1', basketDiscount: 500 })
  // Line l1 has ended once, but the ticket has revision 2 in both envelopes, so `ticketLines`
  // still counts and l1 stays in the basket.
  saver.followWorkspace({ ...laidAside, endedLines: [] }, laidAside)
  expect(page.basket).toEqual([sent, added])
  // Now l1 has ended twice, and `sold` has the default shop instead of the one with this ticket.
  // Its revision is therefore no longer 2, `ticketLines` is ignored, and l1 is removed. The
  // remaining l2 starts a new order without ticket or discount.
  saver.followWorkspace(laidAside, sold)
  // The table had its discount.
  expect(page).toMatchObject({ basket: [added], ticketLines: null, currentTicket: null, basketDiscount: 0 })
})

test('deleting the customer of a basket also removes their points and discount from it', () => {
  const { page, saver, envelope } = device()
  const known = { ...envelope(), state: shop({ customers: [{ id: 'budi', name: 'Budi' }] }) }
  Object.assign(page, { customerId: 'budi', redeemedPoints: 5, basketDiscount: { type: 'fixed', value: 500 } })
  // The customer must be in the previous envelope and absent from the next one. An id that neither
  // of them knows would not count as deleted.
  saver.followWorkspace(known, envelope())
  expect(page).toMatchObject({ customerId: '', redeemedPoints: 0, basketDiscount: 0 })
})

test('a new gift card that wasn’t paid is not restored with the basket', () => {
  const page = createPageMemory()
  const basket = [
    { id: 'l1', itemId: 'tea', quantity: 1 },
    { id: 'l2', itemId: 'gift', quantity: 1, code: 'hZp69vBxsgQ.CDEF' },
  ]
  // The list of stores is empty, so only the basket is restored and the active store is left
  // alone.
  restoreCart(page, { cart: { basket }, state: { stores: [] } } as never)
  expect(page.basket).toEqual(basket.slice(0, 1))
})
