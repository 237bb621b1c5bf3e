import { expect, test, vi } from 'vitest'
import type { PluginSettings } from '../../shared/schemas/features.ts'
import { installPlugins } from '../../shared/state/hooks.ts'
import { shop } from '../../shared/testing/shop.ts'
import { createActionRegistry } from '../shell/actions.ts'
import { html } from '../ui/html.ts'
import type { Client } from './client.ts'
import { createScreens } from './screens.ts'

function screensOf(plugins: Record<string, PluginSettings> = {}) {
  const client = {
    envelope: { state: shop({ settings: { ...shop().settings, plugins } }) },
    page: { activeStore: 'main' },
    render: vi.fn(),
    showError: vi.fn(),
  }
  const registry = createActionRegistry(() => ({ state: client.envelope.state, storeId: 'main' }))
  return {
    client,
    registry,
    screens: createScreens(client as unknown as Client, registry, { register: () => undefined }),
  }
}

test('a page of the office brings its code when it is opened, or when another page shows one of its buttons', async () => {
  const { client, registry, screens } = screensOf()
  const edited = vi.fn()
  const load = vi.fn(async () => ({
    pages: { catalog: () => html`<main>Items</main>` },
    actions: { 'edit-item': edited, 'new-item': edited },
  }))
  screens.addLate({ pages: ['catalog'], load })
  expect(screens.shows('catalog')).toBe(true)
  await screens.act('edit-item', {} as HTMLElement)
  expect(edited).toHaveBeenCalledOnce()
  expect(screens.draw('catalog')?.text).toContain('Items')
  expect([registry.has('new-item'), load.mock.calls.length, client.render.mock.calls.length]).toEqual([true, 1, 0])
})

test('a page that did not load says so', async () => {
  const { client, screens } = screensOf()
  screens.addLate({ pages: ['catalog'], load: () => Promise.reject(new Error('offline')) })
  screens.draw('catalog')
  screens.draw('catalog')
  await vi.waitFor(() => expect(client.render).toHaveBeenCalledOnce())
  expect(screens.draw('catalog')?.text).toContain('did not load')
})

test('a page of a plugin that is off in this shop says so', () => {
  const before = installPlugins([{ id: 'restaurant' }])
  const draws = (plugins: Record<string, PluginSettings>) => {
    const { screens } = screensOf(plugins)
    screens.add({ plugin: 'restaurant', pages: { floor: () => html`<main>Tables</main>` } })
    return screens.draw('floor')?.text
  }
  expect(draws({ restaurant: { enabled: true, stores: { main: { enabled: false } } } })).toContain('Restaurant')
  expect(draws({ restaurant: { enabled: true } })).toContain('Tables')
  installPlugins(before)
})
