/*
 * Checks which order type a basket gets, and what choosing another does to its price, customer and
 * points. `till` builds a fake till with in-memory preferences and a dialog that waits for
 * `confirm`. Tests set the page's fields directly to stand for tickets, tables and earlier picks,
 * then compare `chosen`, which goes into the sale, with `shown`, which is highlighted.
 */
import { beforeEach, expect, test } from 'vitest'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import type { State } from '../../shared/state/model.ts'
import { formatMoney, setLanguage } from '../i18n.ts'
import { plainText } from '../ui/html.ts'
import { fakeTill } from './fake-till.ts'
import { createOrderTypeUI } from './order-type.ts'

/**
 * The kind equals the id unless `more` says otherwise, so the ids of the shop's own types double
 * as their dining options.
 */
const type = (id: string, more: Partial<OrderType> = {}) =>
  ({ id, name: '', key: id, kind: id, active: true, serviceCharge: false, ...more }) as OrderType

const TYPES = [
  type('dine_in', { serviceCharge: true }),
  type('takeaway'),
  type('delivery', { fee: { name: '', amount: 10_000, pb1: true } }),
  type('gofood', { name: 'GoFood', kind: 'platform', settlementCustomerId: 'gofood' }),
]

function till(more: Partial<State> = {}, { usual = '', width = 1280 } = {}) {
  const customers = [
    { id: 'gofood', name: 'GoFood' },
    { id: 'ayu', name: 'Ayu', points: 5 },
  ] as State['customers']
  const made = fakeTill({ orderTypes: TYPES, customers, ...more })
  const { page, basket, client } = made
  // Does nothing until a dialog opens, so a test may call `confirm` even if none did.
  let confirm = () => {}
  const dialogs: string[] = []
  const saved = { usual }
  // Has to come before `createOrderTypeUI`, which takes `money` out of the client once. Later
  // changes to it would go unnoticed.
  Object.assign(client, {
    money: (amount: number) => formatMoney(amount),
    showModal: (_: string, body: never, submit: () => void) => {
      dialogs.push(plainText(body).replace(/\s/g, ' '))
      confirm = submit
    },
  })
  const preferences = {
    isCramped: () => width < 700,
    defaultOrderType: () => saved.usual,
    saveDefaultOrderType: (id: string) => {
      saved.usual = id
      return true
    },
  }
  const ui = createOrderTypeUI(client, { basket, preferences })
  const set = (id: string) => ui.actions['order-type-set']?.({ dataset: { id } } as never)
  // Wrapped in a function because `showModal` replaces `confirm` later. Returning the variable
  // itself would hand out the first, empty one.
  return { ...made, page, ui, set, dialogs, saved, confirm: () => confirm() }
}

beforeEach(() => setLanguage('en'))

test('a shop without order types shows no control for them, and sells without one', () => {
  const { ui } = till({ orderTypes: [] }, { usual: 'takeaway' })
  // The till's default is takeaway, but it counts only among the types that the shop offers.
  expect([ui.control(), ui.payload(), ui.optionsFields()]).toEqual([false, {}, null])
})

test('a sale has no order type if the shop’s way of working leaves them out', () => {
  const { ui, client } = till()
  // Works after the UI was made, since `hidden` is looked up on the client at each call.
  Object.assign(client, { hidden: (_: string, id: string) => id === 'orderTypes' })
  expect([ui.control(), ui.payload()]).toEqual([false, {}])
})

// Each row has the page's fields, then the ids expected from `chosen` and `shown`. The till's
// default is takeaway throughout, so a row that ends in another type shows what outranks it. In
// the row with the later table, the pick says delivery but the dining option says dine_in: they
// disagree, so the pick is dropped and the type is found by dining option.
test.each([
  ['the default of the till', {}, 'takeaway', 'takeaway'],
  ['its table on the floor plan', { pendingTicketName: 'Table 4', diningOption: 'dine_in' }, 'dine_in', 'dine_in'],
  ['its open ticket', { currentTicket: 't1', diningOption: 'delivery' }, 'gofood', 'gofood'],
  ['the type that was picked for it', { orderTypePick: 'delivery', diningOption: 'delivery' }, 'delivery', 'delivery'],
  [
    'a table that was chosen after a type was picked',
    { orderTypePick: 'delivery', diningOption: 'dine_in' },
    'dine_in',
    'dine_in',
  ],
  [
    'the dining option of an old ticket without a type',
    { currentTicket: 'old', diningOption: 'dine_in' },
    undefined,
    'dine_in',
  ],
  [
    'the dining option, and not the default of the till, if an order is picked up',
    { basket: [{ pickupEngagementId: 'e1' }] },
    undefined,
    'dine_in',
  ],
])('the order type of a basket comes from %s', (_, memory, chosen, shown) => {
  // The ticket `old` isn't in this list, so no type is found for it and `chosen` is undefined,
  // while `shown` falls back on the dining option.
  const tickets = [{ id: 't1', lines: [], orderTypeId: 'gofood' }] as unknown as State['tickets']
  const { page, ui } = till({ tickets }, { usual: 'takeaway' })
  Object.assign(page, memory)
  expect([ui.chosen()?.id, ui.shown()?.id]).toEqual([chosen, shown])
})

test('an inactive order type, or one of another store, is offered only to tickets that have it', () => {
  const orderTypes = [type('takeaway', { active: false }), type('delivery', { storeIds: ['north'] }), type('dine_in')]
  const tickets = [{ id: 't1', lines: [], orderTypeId: 'takeaway' }] as unknown as State['tickets']
  const { page, ui } = till({ orderTypes, tickets }, { usual: 'takeaway' })
  // Takeaway is inactive and delivery belongs to another store, which leaves dine_in, even though
  // the till's default is takeaway.
  expect([ui.chosen()?.id, ui.types().map(({ id }) => id)]).toEqual(['dine_in', ['dine_in']])
  // But for the guests who ordered as it.
  page.currentTicket = 't1'
  // The ticket's own type is added after the offered ones.
  expect([ui.chosen()?.id, ui.types().map(({ id }) => id)]).toEqual(['takeaway', ['dine_in', 'takeaway']])
})

test('changing the order type asks for confirmation only if it changes the total', () => {
  const { page, tap, set, dialogs, confirm, ui } = till()
  tap('tea')
  set('takeaway')
  expect([dialogs, ui.payload()]).toEqual([[], { orderTypeId: 'takeaway', diningOption: 'takeaway' }])
  // Delivery has a fee of 10,000, so the totals differ and a dialog opens. Pricing the new type
  // changes the basket for a moment and restores it, which is why the pick is still takeaway
  // below.
  set('delivery')
  expect(dialogs).toEqual([expect.stringMatching(/^Order type Delivery changes the total:Rp [\d.]+ → Rp [\d.]+$/)])
  expect(page.orderTypePick).toBe('takeaway')
  confirm()
  expect(page).toMatchObject({ orderTypePick: 'delivery', diningOption: 'delivery' })
})

test('the order type can’t be changed after a guest paid a share', () => {
  const ticketPayments = [{ id: 'p1', kind: 'payment', ticketId: 'old', amount: 5_000 }]
  const { page, set } = till({ tickets: [{ id: 'old', lines: [] }], ticketPayments } as unknown as Partial<State>)
  Object.assign(page, { currentTicket: 'old', diningOption: 'dine_in' })
  // After a payment, the tapped type is compared with the one shown. Dine_in is already
  // highlighted, so the tap is ignored instead of refused, and no pick is stored.
  set('dine_in')
  expect(page.orderTypePick).toBe('')
  expect(() => set('takeaway')).toThrow('Money was already taken')
})

test('tapping the highlighted order type sets it on an old ticket that has none', () => {
  const { page, set } = till({ tickets: [{ id: 'old', lines: [] }] } as unknown as Partial<State>)
  Object.assign(page, { currentTicket: 'old', diningOption: 'dine_in' })
  // Without a payment, the comparison is with `chosen`, which is undefined for this ticket. The
  // same tap therefore counts as a change.
  set('dine_in')
  expect(page.orderTypePick).toBe('dine_in')
})

test('choosing a platform as the order type makes it the customer, until another type is chosen', () => {
  const { page, set } = till()
  // The basket is empty, so there are no totals to compare and the type applies at once.
  set('gofood')
  expect(page.customerId).toBe('gofood')
  set('takeaway')
  expect(page.customerId).toBe('')
  set('gofood')
  // A customer who was attached by hand isn't the platform's, so the next type leaves them in
  // place.
  page.customerId = 'ayu'
  set('takeaway')
  expect(page.customerId).toBe('ayu')
})

test('choosing a platform as the order type removes the points that a customer redeemed', () => {
  const { page, tap, set, confirm } = till()
  tap('tea')
  Object.assign(page, { customerId: 'ayu', redeemedPoints: 5, basketDiscount: { type: 'fixed', value: 500 } })
  set('gofood')
  confirm()
  // The points belonged to the customer whom the platform replaces, so the discount they paid for
  // goes too.
  expect(page).toMatchObject({ customerId: 'gofood', redeemedPoints: 0, basketDiscount: 0 })
})

test('a till can’t have a platform as its default order type', () => {
  // No type has the id `gone`, so the stored default matches no option.
  const { ui, saved } = till({}, { usual: 'gone' })
  const options = ui
    .optionsFields()
    ?.text.match(/<option[^>]*>/g)
    ?.map((option) => /value="([^"]*)"/.exec(option)?.[1])
  expect(options).toEqual(['', 'dine_in', 'takeaway', 'delivery'])
  ui.saveOptions({ defaultOrderType: 'dine_in' })
  // The new default applies at once, because it is read from the preferences whenever a type is
  // worked out.
  expect([saved.usual, ui.chosen()?.id]).toEqual(['dine_in', 'dine_in'])
})

test('a phone has one button for the order type, and any other screen has one for each type', () => {
  expect(String(till({}, { width: 699 }).ui.control())).toContain('order-type-sheet')
  // The limit is 700: at 699 the till counts as cramped. The four matches are one button per type,
  // the platform included.
  expect(String(till({}, { width: 700 }).ui.control()).match(/order-type-set/g)).toHaveLength(4)
})
