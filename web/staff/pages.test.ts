/*
 * Checks which buttons and numbers the staff pages offer, by rendering a page for a person with
 * given rights and searching its text. The client is a plain object with just the members that the
 * pages read, laid over the shared example shop.
 */
import { expect, test } from 'vitest'
import type { Task } from '../../shared/staff/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { html } from '../ui/html.ts'
import { createStaffPages, REVIEW_TAB } from './pages.ts'

/** The staff pages as Ana sees them, who has only these rights. */
function pagesOfAna(state: Partial<State>, rights: readonly string[], tab = '') {
  const client = {
    state: shop(state),
    page: { activeStore: 'main', tab },
    envelope: {},
    // Rights come only from the given list, while every page may be viewed, so a missing button is
    // due to rights, role or state.
    can: (right: string) => rights.includes(right),
    canView: () => true,
    now: () => NOON,
  }
  return createStaffPages(client as unknown as Client, { actorId: () => 'ana' }).pages
}

test('a role without stock reports is offered tasks to tick off, but no count that it may not send', () => {
  const count = { id: 'count', title: 'Dry goods', type: 'inventory', refId: 'session', status: 'pending' }
  const tasks = [{ id: 'clean', title: 'Clean the oven', status: 'pending' }, count] as Task[]
  // Matches both ways of wiring a button, data-action and data-staff-action. Without any match the
  // result is null, not an empty list.
  const buttons = (rights: string[]) =>
    `${pagesOfAna({ tasks }, rights)['staff-activity']().text}`.match(/data-[a-z-]*action="(task|complete-task)"[^>]*/g)
  expect(buttons(['stock.submit', 'task.complete'])).toHaveLength(2)
  expect(buttons(['task.complete'])).toEqual(['data-action="complete-task" data-id="clean" '])
  expect(buttons([])).toBeNull()
})

test('a direct transfer is offered only to managers of several stores', () => {
  const stores = ['main', 'ubud'].map((id) => ({ id, name: id }))
  const transfers = (storeIds: string[]) => {
    const staff = [{ id: 'ana', name: 'Ana', role: 'manager', storeIds }]
    return pagesOfAna({ stores, staff } as Partial<State>, ['stock.write'])['staff-transfers']().text
  }
  // An empty list of stores doesn't limit Ana, so she counts as working in both. Limited to
  // "main", she reaches one store and the button goes.
  expect(transfers([])).toContain('stock-transfer')
  expect(transfers(['main'])).not.toContain('stock-transfer')
})

test('managers who may not approve reports aren’t offered to announce deliveries', () => {
  const staff = [{ id: 'ana', name: 'Ana', role: 'manager' }] as State['staff']
  // Ana is a manager in both cases, so the right to review alone makes the difference.
  const deliveries = (rights: string[]) => `${pagesOfAna({ staff }, rights)['staff-deliveries']().text}`
  expect(deliveries(['stock.submit', 'stock.review'])).toContain('expect-delivery')
  expect(deliveries(['stock.submit'])).not.toContain('expect-delivery')
})

test('a delivery with damaged goods can’t be approved without opening its report', () => {
  const staff = [{ id: 'ana', name: 'Ana', role: 'manager' }]
  const buttons = (anomalies: object[]) => {
    const report = { id: 'in', type: 'reception', status: 'submitted', storeId: 'main', createdAt: NOON }
    const staffDocuments = [{ ...report, actor: 'budi', lines: [], data: { anomalies } }]
    const pages = pagesOfAna({ staff, staffDocuments } as unknown as Partial<State>, ['stock.review'], REVIEW_TAB)
    return html`${pages['staff-activity']()}`.text.match(/quick-apply|review-open/g)
  }
  // The same report is rendered twice: without anomalies it can be applied from its card, with one
  // it must be opened.
  expect([[], [{ type: 'damaged' }]].map(buttons)).toEqual([['quick-apply'], ['review-open']])
})

test('the number of drafts leaves out a delivery that a colleague has received', () => {
  // No delivery is expected any more, so the draft for "received" has no open work behind it. The
  // free count needs none, which leaves 1 of 2.
  const client = {
    state: shop({ staffExpectedDeliveries: [] }),
    page: { activeStore: 'main' },
    envelope: { staffDrafts: { 'ana:main:count:free': {}, 'ana:main:delivery:received': {} } },
    can: () => true,
    canView: () => true,
    now: () => NOON,
  }
  const { pages } = createStaffPages(client as unknown as Client, { actorId: () => 'ana' })
  expect(html`${pages['staff-deliveries']()}`.text).toContain('1 draft')
})
