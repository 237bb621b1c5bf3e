/*
 * Registers slot renderers for two plugins over the real extension list, then switches the plugins
 * on by replacing the shop state. It shows that plugin state is read at each render, and that a
 * failed registration leaves nothing behind.
 */
import { expect, test } from 'vitest'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { shop } from '../../shared/testing/shop.ts'
import { createExtensions } from '../app/extensions.ts'
import { html } from '../ui/html.ts'
import { createSlotRegistry } from './slots.ts'

test('a plugin renders into slots only while it is on, and registers nothing if one slot collides', () => {
  const on = { restaurant: { enabled: true }, production: { enabled: true } }
  const context = { state: shop({}), storeId: 'main' }
  const adds = createExtensions((plugin) => pluginActive(context.state, plugin, context.storeId))
  const slots = createSlotRegistry(adds, () => context)
  slots.register('restaurant', { 'till.panel': ({ storeId, item }) => html`<p>${storeId} ${String(item)}</p>` })
  // A renderer that returns null adds no entry, so one text is expected below although two plugins
  // are on.
  slots.register('production', { 'till.panel': () => null })
  const seen = () => slots.render('till.panel', { item: 'Kopi' }).map(({ text }) => text)
  expect(seen()).toEqual([])
  context.state = shop({ settings: { ...context.state.settings, plugins: on } } as never)
  expect(seen()).toEqual(['<p>main Kopi</p>'])

  const nothing = () => html`<i></i>`
  // `report.tab` is free and comes first, so it would stay registered if slots were added while
  // they are being checked.
  expect(() => slots.register('restaurant', { 'report.tab': nothing, 'till.panel': nothing })).toThrow('Slot collision')
  expect(slots.render('report.tab')).toEqual([])
})
