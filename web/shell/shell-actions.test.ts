/*
 * Tests navigation, tabs and the close button on real page memory, with a client that only counts
 * its renders and closings. `shellOf` takes the pages that the user may view and returns the
 * actions together with the page they change. Each test then reads the page memory, the counters
 * or the search field.
 */
import { expect, test } from 'vitest'
import { createPageMemory } from '../client/page-memory.ts'
import { createShellActions } from './shell-actions.ts'

function shellOf(...pages: string[]) {
  const page = createPageMemory()
  let renders = 0
  let closed = 0
  const client = {
    page,
    render: () => void renders++,
    showModal: () => undefined,
    closeModal: () => void closed++,
    sync: async () => undefined,
    canView: (view: string) => pages.includes(view),
  }
  const still = () => undefined
  const motion = { pageIn: still, pushIn: still, tabIn: still, navIn: still, navOut: still }
  const searchField = { value: 'tea' }
  // Every selector finds the same search field, whatever the code looks for.
  const document = { querySelector: () => searchField } as unknown as Document
  return {
    page,
    searchField,
    // Functions, because a plain number would be copied here and stay 0.
    renders: () => renders,
    closed: () => closed,
    ...createShellActions(client, { document, motion, leaveModal: client.closeModal, isTill: () => true }),
  }
}

test('opening another page resets the search, the tab and the length of lists', () => {
  const { page, navigate } = shellOf('sales')
  // Copied before the changes below, so it holds the default search, tab, list length and menu
  // state.
  const fresh = { ...page, view: 'sales' }
  Object.assign(page, { search: 'tea', tab: 'open', listLimit: 360, navOpen: true })
  navigate('sales')
  expect(page).toEqual(fresh)
})

test('opening the same page again also empties its search field', () => {
  const { page, searchField, navigate } = shellOf('sales')
  Object.assign(page, { view: 'sales', search: 'tea' })
  navigate('sales')
  expect(searchField.value).toBe('')
})

test('opening a page without permission is refused, and changes nothing', () => {
  const { page, navigate, renders } = shellOf('pos')
  // The permission is checked before the page memory is touched, so the view stays at its default
  // and nothing is drawn.
  expect(() => navigate('settings')).toThrow('Your role does not allow this access.')
  expect([page.view, renders()]).toEqual(['pos', 0])
})

test('the tab for payment methods opens in the settings if the user may see them', () => {
  const opened = (...pages: string[]) => {
    const { page, actions } = shellOf(...pages)
    page.view = 'catalog'
    // Without a surrounding row of tabs, the change is animated as a step into a detail page.
    actions.tab?.({ dataset: { id: 'paymentMethods' }, closest: () => null } as unknown as HTMLElement)
    return [page.view, page.tab]
  }
  expect(opened('settings')).toEqual(['settings', 'paymentMethods'])
  expect(opened()).toEqual(['catalog', 'paymentMethods'])
})

test('“Show more” makes a list longer by 120 rows', () => {
  const { page, actions } = shellOf()
  const button = { dataset: {} } as HTMLElement
  // Two taps add 2 × 120 rows to the first 120, which makes 360.
  for (let tap = 0; tap < 2; tap++) actions['show-more']?.(button)
  expect(page.listLimit).toBe(360)
})

test('a sheet can’t be closed while its sale is being saved', () => {
  const { page, actions, closed } = shellOf('pos')
  const close = () => actions['close-modal']?.({} as HTMLElement)
  page.busy = true
  close()
  expect(closed()).toBe(0)
  page.busy = false
  close()
  expect(closed()).toBe(1)
})
