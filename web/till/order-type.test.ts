import { beforeEach, expect, test } from 'vitest'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import type { State } from '../../shared/state/model.ts'
import { formatMoney, setLanguage } from '../i18n.ts'
import { plainText } from '../ui/html.ts'
import { fakeTill } from './fake-till.ts'
import { createOrderTypeUI } from './order-type.ts'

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
  let confirm = () => {}
  const dialogs: string[] = []
  const saved = { usual }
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
  return { ...made, page, ui, set, dialogs, saved, confirm: () => confirm() }
}

beforeEach(() => setLanguage('en'))

test('a shop that set up no order types has no control, and sells as ever', () => {
  const { ui } = till({ orderTypes: [] }, { usual: 'takeaway' })
  expect([ui.control(), ui.payload(), ui.optionsFields()]).toEqual([false, {}, null])
})

test.each([
  ['the usual type of this till', {}, 'takeaway', 'takeaway'],
  ['a table started on the floor', { pendingTicketName: 'Table 4', diningOption: 'dine_in' }, 'dine_in', 'dine_in'],
  ['a loaded ticket that has one', { currentTicket: 't1', diningOption: 'delivery' }, 'gofood', 'gofood'],
  ['one picked for it', { orderTypePick: 'delivery', diningOption: 'delivery' }, 'delivery', 'delivery'],
  ['a pick that a later table overrules', { orderTypePick: 'delivery', diningOption: 'dine_in' }, 'dine_in', 'dine_in'],
  ['a ticket of before the shop had types', { currentTicket: 'old', diningOption: 'dine_in' }, undefined, 'dine_in'],
  ['the goods of an order', { basket: [{ pickupEngagementId: 'e1' }] }, undefined, 'dine_in'],
])('a basket with %s', (_, memory, chosen, shown) => {
  const tickets = [{ id: 't1', lines: [], orderTypeId: 'gofood' }] as unknown as State['tickets']
  const { page, ui } = till({ tickets }, { usual: 'takeaway' })
  Object.assign(page, memory)
  expect([ui.chosen()?.id, ui.shown()?.id]).toEqual([chosen, shown])
})

test('a type that is off, or of another store, is never chosen', () => {
  const orderTypes = [type('takeaway', { active: false }), type('delivery', { storeIds: ['north'] }), type('dine_in')]
  const tickets = [{ id: 't1', lines: [], orderTypeId: 'takeaway' }] as unknown as State['tickets']
  const { page, ui } = till({ orderTypes, tickets }, { usual: 'takeaway' })
  expect([ui.chosen()?.id, ui.types().map(({ id }) => id)]).toEqual(['dine_in', ['dine_in']])
  // But for the guests who ordered as it.
  page.currentTicket = 't1'
  expect([ui.chosen()?.id, ui.types().map(({ id }) => id)]).toEqual(['takeaway', ['dine_in', 'takeaway']])
})

test('another total is shown before it counts; the same one needs no question', () => {
  const { page, tap, set, dialogs, confirm, ui } = till()
  tap('tea')
  set('takeaway')
  expect([dialogs, ui.payload()]).toEqual([[], { orderTypeId: 'takeaway', diningOption: 'takeaway' }])
  set('delivery')
  expect(dialogs).toEqual([expect.stringMatching(/^Order type Delivery changes the total:Rp [\d.]+ → Rp [\d.]+$/)])
  expect(page.orderTypePick).toBe('takeaway')
  confirm()
  expect(page).toMatchObject({ orderTypePick: 'delivery', diningOption: 'delivery' })
})

test('a tap on what is lit changes nothing, and another type is refused where some guests have paid', () => {
  const ticketPayments = [{ id: 'p1', kind: 'payment', ticketId: 'old', amount: 5_000 }]
  const { page, set } = till({ tickets: [{ id: 'old', lines: [] }], ticketPayments } as unknown as Partial<State>)
  Object.assign(page, { currentTicket: 'old', diningOption: 'dine_in' })
  set('dine_in')
  expect(page.orderTypePick).toBe('')
  expect(() => set('takeaway')).toThrow('Money was already taken')
})

test('a type that is lit and not charged can be chosen', () => {
  const { page, set } = till({ tickets: [{ id: 'old', lines: [] }] } as unknown as Partial<State>)
  Object.assign(page, { currentTicket: 'old', diningOption: 'dine_in' })
  set('dine_in')
  expect(page.orderTypePick).toBe('dine_in')
})

test('a platform owes its own orders, and no others', () => {
  const { page, set } = till()
  set('gofood')
  expect(page.customerId).toBe('gofood')
  set('takeaway')
  expect(page.customerId).toBe('')
  set('gofood')
  page.customerId = 'ayu'
  set('takeaway')
  expect(page.customerId).toBe('ayu')
})

test('the points of a guest pay for no order of a platform', () => {
  const { page, tap, set, confirm } = till()
  tap('tea')
  Object.assign(page, { customerId: 'ayu', redeemedPoints: 5, basketDiscount: { type: 'fixed', value: 500 } })
  set('gofood')
  confirm()
  expect(page).toMatchObject({ customerId: 'gofood', redeemedPoints: 0, basketDiscount: 0 })
})

test('a till starts with any type but a platform', () => {
  const { ui, saved } = till({}, { usual: 'gone' })
  const options = ui
    .optionsFields()
    ?.text.match(/<option[^>]*>/g)
    ?.map((option) => /value="([^"]*)"/.exec(option)?.[1])
  expect(options).toEqual(['', 'dine_in', 'takeaway', 'delivery'])
  ui.saveOptions({ defaultOrderType: 'dine_in' })
  expect([saved.usual, ui.chosen()?.id]).toEqual(['dine_in', 'dine_in'])
})

test('a phone has one button for the order type, any other screen a row', () => {
  expect(String(till({}, { width: 699 }).ui.control())).toContain('order-type-sheet')
  expect(String(till({}, { width: 700 }).ui.control()).match(/order-type-set/g)).toHaveLength(4)
})
