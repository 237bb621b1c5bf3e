/*
 * Renders the receipts list and the open tickets page from a shop state built in memory, and
 * checks the text or the markup that comes out. `pages` wires the screen to a fixed clock, one
 * actor and dependencies that do nothing, and hands back the page memory beside the screen. Tests
 * set the search or the list limit in that memory before they render, since the screen reads both
 * at render time. No DOM is needed: pages come out as markup objects, and the one action that gets
 * a button is given a stub.
 */
import { describe, expect, test, vi } from 'vitest'
import type { PaymentCorrection, ReceiptRow } from '../../shared/receipts/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { shop } from '../../shared/testing/shop.ts'
import { openTotal } from '../../shared/tickets/open-total.ts'
import { sortTicketsByPlace } from '../../shared/tickets/places.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { setLanguage } from '../i18n.ts'
import { plainText } from '../ui/html.ts'
import { createSalesUI, type SalesClient } from './sales.ts'

setLanguage('en')

const money = (amount: number) => `Rp ${amount}`

/**
 * A walk-in sale in store `main`, paid in full with cash. An override replaces a whole field, so a
 * test that passes `payments` must list whatever the receipt needs. The cast through `unknown`
 * lets rows stay incomplete.
 */
const sale = (id: string, at: string, total: number, overrides: object = {}) =>
  ({
    id,
    type: 'SALE',
    number: `A1-${id}`,
    storeId: 'main',
    customerId: null,
    staffId: 'ana',
    actor: 'ana',
    shiftId: null,
    at,
    total,
    lines: [],
    payments: [{ methodId: 'cash', name: 'Cash', type: 'cash', amount: total }],
    ...overrides,
  }) as unknown as ReceiptRow

/**
 * An actor other than `owner` becomes a waiter for whom `can` refuses everything, so naming the
 * actor is enough to switch the permissions.
 */
function pages(
  overrides: Partial<State>,
  { actor = 'owner', loadOlder = async () => ({ count: 0, done: true }) } = {},
) {
  const state = shop(overrides)
  const page = createPageMemory()
  const client: SalesClient = {
    state,
    page,
    actor: () => actor,
    role: () => (actor === 'owner' ? 'owner' : 'waiter'),
    roleId: () => (actor === 'owner' ? 'owner' : 'waiter'),
    can: () => actor === 'owner',
    money,
    now: () => '2026-03-02T04:00:00.000Z',
    render() {},
    toast() {},
  }
  return {
    page,
    ui: createSalesUI(client, {
      billActions: () => '',
      unbillButton: () => '',
      billChip: () => '',
      unprintedMark: () => null,
      cancelledMark: () => undefined,
      cancelledNotice: () => null,
      unsent: () => undefined,
      history: {
        // With complete history the list leaves out its panel for older receipts.
        partial: () => false,
        canFetch: () => false,
        loadOlder,
        ensureSale: async () => undefined,
      },
      showReceipt() {},
      ticketTotal: (ticket) => openTotal(client.state, ticket, page.activeStore, client.now()),
    }),
  }
}

/**
 * Joins a heading and its amount into one run of text, so tests can expect `Monday, 2 March`
 * directly followed by the sum.
 */
const text = (markup: { text: string }) => plainText(markup as never).replace(/\s+/g, ' ')

describe('the sales list', () => {
  // Local midnight falls between 15:59 and 16:30 UTC: sale 1 still belongs to 31 December, and
  // sale 3 already to 2 March, like its refund 4.
  const sales = [
    sale('1', '2025-12-31T15:59:00.000Z', 10_000),
    sale('2', '2026-03-01T15:30:00.000Z', 20_000, { payments: [{ methodId: 'gone' }] }),
    // Past midnight where the business is.
    sale('3', '2026-03-01T16:30:00.000Z', 40_000, {
      customerId: 'wayan',
      payments: [{ methodId: 'cash', proof: { label: 'Transfer BCA', tags: ['kolega'] } }],
    }),
    sale('4', '2026-03-02T02:00:00.000Z', 15_000, { type: 'REFUND', originalSaleId: '3' }),
  ]
  const customers = [{ id: 'wayan', name: 'Ibu Wayan' }]

  test('shows the total of each day less its refunds, also if the page cuts the day short', () => {
    const { ui, page } = pages({ sales, customers })
    // Leaves just the refund on screen. The heading must still say 40,000 - 15,000 = 25,000, which
    // takes the hidden sale of that day into account.
    page.listLimit = 1
    expect(text(ui.pages.sales())).toContain(`Monday, 2 March${money(25_000)}`)
    page.listLimit = 120
    const all = text(ui.pages.sales())
    expect(all).toContain(`Sunday, 1 March${money(20_000)}`)
    expect(all).toContain(`Wednesday, 31 December 2025${money(10_000)}`)
    expect(all).toContain('#A1-3Refunded')
    // The payment of sale 2 carries no name, so the id of its method is shown instead.
    expect(all).toContain('gone')
  })

  test('lists the newest receipts first, even if older ones arrive later', () => {
    // The rows go in as 3, 4, 1, 2, so neither the stored order nor its reverse would pass.
    const { ui } = pages({ sales: [...sales.slice(2), ...sales.slice(0, 2)], customers })
    const all = text(ui.pages.sales())
    expect([...all.matchAll(/#A1-(\d)/g)].map(([, id]) => id)).toEqual(['4', '3', '2', '1'])
  })

  test('shows the corrected payment method of a sale', () => {
    // The receipt itself still says cash; the correction is tied to it by `saleId`.
    const correction = { saleId: '1', to: [{ methodId: 'qris' }] } as PaymentCorrection
    const { ui } = pages({ sales: sales.slice(0, 1), paymentCorrections: [correction] })
    expect(text(ui.pages.sales())).toMatch(/Walk-in customer ?QRIS/)
  })

  test('a customer who was deleted keeps the name that the receipt has, also for the search', () => {
    const sold = sale('1', '2026-03-01T15:30:00.000Z', 10_000, { customerId: 'gone', customerName: 'Bu Rina' })
    const { ui, page } = pages({ sales: [sold] })
    page.search = 'rina'
    expect(text(ui.pages.sales())).toContain('Bu Rina')
  })

  test('a store without receipts offers a first sale, even if another store has receipts', () => {
    const { ui } = pages({ sales: [sale('1', '2026-03-01T15:30:00.000Z', 10_000, { storeId: 'ubud' })] })
    expect(text(ui.pages.sales())).toMatch(/No receipts yet.*New sale/)
  })

  test.each([
    ['wayan', ['3']],
    ['a1-2', ['2']],
    ['#A1-2 ', ['2']],
    ['KOLEGA', ['3']],
    ['nothing', []],
  ])('finds receipts by customer, number or payment tag: %s', (search, found) => {
    const { ui, page } = pages({ sales, customers })
    page.search = search
    // Reads the raw markup, because `text` would drop the attributes that hold the ids. The refund
    // of sale 3 has no customer of its own, so `wayan` doesn't find it.
    const ids = [...ui.pages.sales().text.matchAll(/data-action="receipt" data-id="(\w+)"/g)].map(([, id]) => id)
    expect(ids).toEqual(found)
  })
})

test('older receipts are asked for by the stored number, which has no #', async () => {
  const loadOlder = vi.fn(async () => ({ count: 0, done: true }))
  const { ui, page } = pages({}, { loadOlder })
  page.search = '#A1-2 '
  // The action touches the button just to set and remove its busy mark, so these two methods are
  // enough.
  await ui.actions['load-older-sales']?.({ setAttribute() {}, removeAttribute() {} } as never)
  expect(loadOlder).toHaveBeenCalledWith({ storeId: page.activeStore, q: 'A1-2' })
})

describe('the page of open tickets', () => {
  const ticket = (id: string, name: string, overrides: Partial<Ticket> = {}): Ticket => ({
    id,
    name,
    lines: [{ itemId: 'tea', quantity: 1 }],
    ...overrides,
  })
  const stores = [{ id: 'main', name: 'Main', active: true, ticketNames: ['Table 2', 'Table 1'] }] as State['stores']
  // Tickets `c` and `d` differ in case and outer spaces but count as the same place.
  const tickets = [ticket('a', 'Zoe'), ticket('b', ''), ticket('c', 'Table 1'), ticket('d', ' table 1 ')]

  test('sorts tickets by the places of the store, then by other names', () => {
    // No ticket stands at Table 2, so those of Table 1 lead in their given order, and the empty
    // name comes before Zoe.
    expect(sortTicketsByPlace(tickets, ['Table 2', 'Table 1']).map(({ id }) => id)).toEqual(['c', 'd', 'b', 'a'])
  })

  test('shows a place as occupied to a waiter who may not see its tickets', () => {
    const { ui } = pages({ tickets, stores }, { actor: 'wira' })
    const page = ui.pages.tickets().text
    expect(page).toContain('1 free of 2')
    // Two tickets share the table, so its tile is a plain `span` that can't be pressed, while the
    // free Table 2 stays a button.
    expect(page).toContain('<span class="place occupied"><b>Table 1</b><small>2 tickets')
    expect(page).toContain('data-action="start-place" data-id="Table 2"')
    expect(page).toContain('No saved tickets')
  })
})
