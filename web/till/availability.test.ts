/*
 * Tests the availability rules through a fake till whose clock and state the tests can change.
 * `bar` applies the given commands to the state, builds the UI on that client and records what is
 * sent or asked. Later commands are only recorded, so a test that needs a limit in force passes
 * its command to `bar`. Typed values go into a map that stands behind the form fields.
 */
import { expect, test } from 'vitest'
import { command, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { SheetOptions } from '../client/client.ts'
import { screenActions } from '../client/fake-actions.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { createAvailabilityUI } from './availability.ts'
import { fakeTill } from './fake-till.ts'
import { ALL_ITEMS } from './tile-catalogue.ts'

/** The shop's clock shows 12:00. */
function bar(...commands: ReturnType<typeof command>[]) {
  // The cake is sold from 15:00, three hours after the time on the clock, so it starts outside its
  // hours.
  const till = fakeTill({ items: [...shop().items, item('cake', 30_000, { availability: { startTime: '15:00' } })] })
  const typed = new Map<string, string>()
  const sent: unknown[] = []
  const asked: unknown[] = []
  const document = {
    addEventListener: () => undefined,
    querySelector: (selector: string) => {
      // A selector such as `#modal-root [name="portions"]` yields the text typed under `portions`,
      // or an empty one if there is none. Selectors without a name find nothing.
      const [, name = ''] = /name="(\w+)"/.exec(selector) ?? []
      return name ? { value: typed.get(name) ?? '' } : null
    },
    querySelectorAll: () => [],
  } as unknown as Document
  // The state has to be ready before the UI is created below, and the client is changed in place
  // so that the till and the UI share it.
  Object.assign(till.client, {
    state: run(till.client.state, ...commands),
    command: async (type: string, data: object) => void sent.push([type, data]),
    showModal: () => undefined,
  })
  const availability = createAvailabilityUI(till.client, {
    document,
    limitsBeside: till.basket.limitsBeside,
    // Grants approval at once and keeps the request for the test to compare.
    async askApproval(needs) {
      asked.push(needs)
      return { staffId: 'ana', actions: [] }
    },
    editItem: () => undefined,
    showStock: () => undefined,
  })
  // The fake till has an availability object of its own, which borrows the real `arrange` here. In
  // the returned object, the UI under test takes its place.
  Object.assign(till.availability, { arrange: availability.arrange })
  return { ...till, availability, typed, sent, asked }
}

function openedSheet({ client, availability }: ReturnType<typeof bar>, itemId: string): string {
  let shown = ''
  // Replacing `showModal` after the UI was built still works, because the sheet looks it up on the
  // client when it opens.
  Object.assign(client, {
    showModal(_title: string, body: Markup) {
      shown = body.text
    },
  })
  availability.openSheet(itemId)
  return shown
}

const target = { storeId: 'main', itemId: 'tea' }
const anItem = (till: ReturnType<typeof bar>, id: string) =>
  till.client.state.items.find((row) => row.id === id) as never

test('the remaining portions of the day don’t include new items in the basket', () => {
  const till = bar(command('availability.portions', { ...target, count: 3 }))
  const { availability, tap, page } = till
  const left = () => availability.view(anItem(till, 'tea'))
  tap('tea', 'tea')
  // Two of the three portions are in the basket, which leaves 3 − 2 = 1.
  expect(left()).toMatchObject({ left: 1, low: true, reason: '' })
  tap('tea')
  expect(left()).toMatchObject({ left: 0, reason: 'portions' })
  // Lines of a saved ticket are already counted as ordered.
  page.currentTicket = 't1'
  expect(left()).toMatchObject({ left: 3, reason: '' })
  // Additional ones aren't.
  page.ticketLines = [{ itemId: 'tea', quantity: 1 }]
  // The basket holds three teas and the ticket already had one, so two are additional: 3 − 2 = 1.
  expect(left()).toMatchObject({ left: 1, reason: '' })
})

test('saving the portions of the day as they stand keeps what is left of them', () => {
  const sale = { lines: [{ itemId: 'tea', quantity: 3 }], payments: [{ methodId: 'cash', amount: 60_000 }] }
  const till = bar(command('availability.portions', { ...target, count: 20 }), command('sale.complete', sale))
  // Of 20 portions 3 are sold, so the field offers 17. The pattern expects `value` before `name`
  // within the same tag.
  expect(openedSheet(till, 'tea')).toMatch(/value="17"[^>]*name="portions"/)
})

test('the availability sheet shows the whole stock while the item is in the basket', () => {
  const till = bar()
  const cake = item('cake', 30_000, { trackStock: true, stockByStore: { main: 100 } })
  Object.assign(till.client, { state: { ...till.client.state, items: [cake] } })
  till.tap('cake')
  // One cake is in the basket, yet the sheet shows 100 and not 99. Removing the tags puts the
  // label right next to the number.
  expect(openedSheet(till, 'cake').replace(/<[^>]+>/g, '')).toContain(`${t('inventory.current')}100`)
})

test('the tile of an item that is out of stock is disabled', () => {
  const till = bar()
  const tile = (stock: number) => {
    const cake = item('cake', 30_000, { trackStock: true, stockByStore: { main: stock } })
    till.client.state = { ...till.client.state, items: [cake] }
    till.availability.begin()
    return till.availability.tile(cake as never, ['cake'])
  }
  expect(tile(1)).toMatchObject({ className: '', attrs: {} })
  expect(tile(0)).toMatchObject({ className: 'sold-out', attrs: { 'aria-disabled': 'true' } })
})

test('selling an unavailable item continues after a manager’s approval', async () => {
  const till = bar()
  let passed = 0
  expect(till.availability.askManager(() => passed++)).toBe(true)
  // The approval arrives through a promise, so the callback runs only after `askManager` has
  // returned true; one microtask turn lets it finish.
  await Promise.resolve()
  expect([passed, till.asked]).toEqual([1, [[{ action: 'availability' }]]])
  expect(till.availability.view(anItem(till, 'coffee'))).toBeNull()
})

test('a pause and a portion count apply to the chosen store, and the pause ends at the typed hour', async () => {
  const { availability, typed, sent, notices } = bar()
  const act = (name: string) => screenActions(availability)[name]?.({} as HTMLElement)
  // The active store is `main`, so `annex` in the sent data proves that the sheet keeps the store
  // it was opened for.
  availability.openSheet('tea', 'annex')
  typed.set('untilTime', '08:00')
  await act('avail-pause-time')
  typed.set('portions', '1.200')
  await act('avail-portions')
  const there = { storeId: 'annex', itemId: 'tea' }
  expect(NOON.slice(11, 16)).toBe('04:00')
  // The shop is 8 hours ahead of UTC. Its 08:00 has passed by noon, so the pause ends the next day
  // at 08:00, which is 00:00 UTC.
  expect(sent).toEqual([
    ['availability.pause', { ...there, until: '2026-03-03T00:00:00.000Z' }],
    ['availability.portions', { ...there, count: 1200 }],
  ])
  typed.set('portions', '2,5')
  typed.set('untilTime', '')
  await act('avail-portions')
  await act('avail-pause-time')
  // Neither text gets as far as a command: 2,5 isn't a whole number and an empty time matches no
  // clock time. Only the last two notices are compared, since earlier ones may precede them.
  expect(notices.slice(-2)).toEqual(['Whole number from 0 to 100,000.', 'Invalid time.'])
})

test('Enter in the portions field saves their number', () => {
  const { availability, client, typed, sent } = bar()
  let enter: SheetOptions['enter']
  Object.assign(client, {
    showModal(_title: string, _body: Markup, _submit: null, options: SheetOptions) {
      enter = options.enter
    },
  })
  availability.openSheet('tea')
  typed.set('portions', '12')
  // `run` answers without waiting for the command, which the fake client has already recorded by
  // then.
  expect(enter?.[0]?.run({} as HTMLInputElement)).toBe(true)
  expect(sent).toEqual([['availability.portions', { ...target, count: 12 }]])
})

test('new items come last if the tiles were arranged by hand', () => {
  const { availability } = bar()
  const tiles = [
    item('new', 1, { sortOrder: 0 }),
    item('second', 1, { sortOrder: 20 }),
    item('first', 1, { sortOrder: 10 }),
  ]
  // A `sortOrder` of 0 counts as not arranged, so that item follows 10 and 20 and doesn't lead
  // them.
  expect(availability.arrange(tiles as never, ALL_ITEMS).map(({ id }) => id)).toEqual(['first', 'second', 'new'])
})

test('during a sale, tiles show a new order only if they are arranged at this till', () => {
  const { availability, basket, tap, client } = bar()
  const { items } = client.state
  const order = () => availability.arrange(basket.tileState().items, ALL_ITEMS).map(({ id }) => id)
  const before = order()
  tap('tea')
  // Reverses the order: with three items, the first gets 30 and the last 10.
  const arranged = items.map((row, index) => ({ ...row, sortOrder: 10 * (items.length - index) }))
  Object.assign(client, { state: { ...client.state, items: arranged } })
  basket.offerChanges()
  // The basket has a line, so the changed catalogue must not move the tiles yet.
  expect(order()).toEqual(before)
  const toggleArranging = () => screenActions(availability)['tile-edit']?.({} as HTMLElement)
  toggleArranging()
  expect(order()).toEqual(before.toReversed())
  toggleArranging()
  // Leaving the arranging mode keeps the new order, although the sale is still open.
  expect(order()).toEqual(before.toReversed())
})

test('a search from another category finds a dish only during its hours if the store hides it otherwise', () => {
  const till = bar()
  const { state } = till.client
  const stores = state.stores.map((store) => ({ ...store, outOfHours: 'hide' as const }))
  // The cake isn't given this category, so only the search can bring it up.
  till.client.state = { ...state, stores, categories: [{ id: 'drinks', name: 'Drinks' }] }
  Object.assign(till.page, { category: 'drinks', search: 'cake' })
  const isFound = () => till.screen.pages.pos().text.includes('data-id="cake"')
  expect(isFound()).toBe(false)
  // This is 16:00 at the shop, an hour after the cake's start time.
  till.clock.now = '2026-03-02T08:00:00.000Z'
  expect(isFound()).toBe(true)
})
