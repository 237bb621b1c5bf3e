/*
 * Checks the page list against the access rules derived from it, so that navigation never leads a
 * role to a page it can't open. The first three tests run once per base role; the last one
 * compares stores with and without a plugin.
 */
import { expect, test } from 'vitest'
import { BASE_PERMISSIONS, ROLE_BASES } from '../../shared/schemas/permissions.ts'
import { createState } from '../../shared/setup/new-shop.ts'
import { upsert } from '../../shared/testing/entities.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { PAGE_ROWS } from './page-list.ts'
import { canOpen, homeOf, PAGES, pageEntry, tabBars } from './pages.ts'

test.each(ROLE_BASES)('the %s role may open its home page and all pages of its tab bar', (role) => {
  // `canOpen` doesn't know the `review` tab, so it is checked through `staff-activity`, the page
  // it opens.
  const led = [homeOf(role) ?? 'pos', ...tabBars()[role]].map((key) => pageEntry(key)?.opens ?? key)
  expect(led.length).toBeGreaterThan(1)
  expect(led.filter((key) => !canOpen(shop(), role, key))).toEqual([])
})

test.each(ROLE_BASES)('the tab bar of the %s role has four places with one page each', (role) => {
  expect(PAGES.flatMap(({ tab }) => tab?.[role] ?? []).sort()).toEqual([1, 2, 3, 4])
})

test.each(ROLE_BASES)('the %s role can be given a permission for each of its pages', (role) => {
  // Pages with null `needs` drop out here, since the role alone decides.
  const closed = PAGE_ROWS.filter(
    ({ roles, needs }) => roles.includes(role) && needs?.every((right) => !BASE_PERMISSIONS[role].includes(right)),
  )
  expect(closed.map(({ key }) => key)).toEqual([])
})

test('the page of a plugin that is off opens only for owners, and only if the page can switch the plugin on', () => {
  const pages = ['fiscal', 'service-pool', 'floor'] as const
  // `service-pool` offers no switch, so it opens only because `team` is active in a store of
  // `shop()`.
  expect(pages.filter((key) => canOpen(shop(), 'owner', key))).toEqual(['service-pool', 'floor'])
  const roles = ['owner', 'manager', 'cashier', 'waiter']
  const two = run(
    createState(),
    upsert('stores', { id: 'beach', name: 'Beach' }),
    command('plugins.enable', { id: 'restaurant', storeId: 'beach' }),
  )
  const finding = (storeId: string) => roles.filter((role) => canOpen(two, role, 'floor', storeId))
  expect([finding('main'), finding('beach')]).toEqual([['owner'], roles])
})
