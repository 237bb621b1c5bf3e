/*
 * Checks how screens are registered, loaded late and asked for pages, actions, fields and forms.
 * Each test builds its own registry on a small fake client, adds screens to it, and then presses
 * buttons or draws pages as the shell would. Late screens get a `load` that succeeds, fails or
 * never ends, which shows when code is fetched and what happens meanwhile.
 */
import { expect, test, vi } from 'vitest'
import type { PluginSettings } from '../../shared/schemas/features.ts'
import { installPlugins } from '../../shared/schemas/hooks.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Screen } from '../client/screen.ts'
import { html } from '../ui/html.ts'
import { createScreens } from './screens.ts'

function screensOf(plugins: Record<string, PluginSettings> = {}) {
  const client = {
    envelope: { state: shop({ settings: { ...shop().settings, plugins } }) },
    page: createPageMemory(),
    role: () => 'owner',
    render: vi.fn(),
    showError: vi.fn(),
    networkDown: vi.fn(() => false),
  }
  return {
    client,
    screens: createScreens(client as unknown as Client, { register: () => undefined }),
  }
}

test('pressing a button of a page that isn’t loaded yet loads its code once', async () => {
  const { client, screens } = screensOf()
  const edited = vi.fn()
  const load = vi.fn(async () => ({
    pages: { catalog: () => html`<main>Items</main>` },
    actions: { 'edit-item': edited },
  }))
  screens.addLate({ pages: ['catalog'], load })
  // The page counts as shown before its code is there, because `addLate` registers a placeholder
  // for it.
  expect(screens.shows('catalog')).toBe(true)
  await screens.act('edit-item', {} as HTMLElement)
  expect(edited).toHaveBeenCalledOnce()
  expect(screens.draw('catalog')?.text).toContain('Items')
  // No render is needed: only a drawn placeholder asks for one after loading, and here the button
  // loaded the code.
  expect([load.mock.calls.length, client.render.mock.calls.length]).toEqual([1, 0])
})

test('a button works after its code failed to load once, but not if another one is pressed meanwhile', async () => {
  const { screens } = screensOf()
  const [edited, paid] = [vi.fn(), vi.fn()]
  const load = vi.fn(async () => ({ actions: { 'edit-item': edited } }))
  screens.add({ actions: { pay: paid } })
  screens.addLate({ pages: [], load: load.mockRejectedValueOnce(new Error('offline')) })
  const press = (name: string) => screens.act(name, {} as HTMLElement)
  await expect(press('edit-item')).rejects.toThrow('offline')
  // The second press comes while the first one waits for its code. The code does load, but
  // `edit-item` is dropped because the user has moved on, hence 0 and 1.
  await Promise.all([press('edit-item'), press('pay')])
  expect([edited.mock.calls.length, paid.mock.calls.length]).toEqual([0, 1])
  await press('edit-item')
  expect(edited).toHaveBeenCalledOnce()
})

test('a button doesn’t wait for the code of other pages', async () => {
  const { screens } = screensOf()
  const edited = vi.fn()
  // This load never ends, so waiting for all late screens would block the button below for good.
  screens.addLate({ pages: ['reports'], load: () => new Promise(() => undefined) })
  screens.addLate({ pages: [], load: async () => ({ actions: { 'edit-item': edited } }) })
  void screens.act('edit-item', {} as HTMLElement)
  await vi.waitFor(() => expect(edited).toHaveBeenCalledOnce())
})

test('a button without a handler throws an error with its name', async () => {
  vi.useFakeTimers()
  // No late screen is left to load, so there is no load error to throw and the mistake is reported
  // instead. That error is thrown from a timer, which is why the fake timers must run inside
  // `expect`.
  await screensOf().screens.act('edit-itm', {} as HTMLElement)
  expect(() => vi.runAllTimers()).toThrow('edit-itm')
  vi.useRealTimers()
})

test('a page that failed to load says so, and loads again if it is reopened or the network is back', async () => {
  const { client, screens } = screensOf()
  const load = vi.fn(() => Promise.reject(new Error('offline')))
  screens.addLate({ pages: ['catalog'], load })
  screens.draw('catalog')
  // The second drawing finds the load under way and doesn't start another.
  screens.draw('catalog')
  await vi.waitFor(() => expect(client.render).toHaveBeenCalledOnce())
  expect(screens.draw('catalog')?.text).toContain('did not load')
  // Drawing another page makes the next drawing of `catalog` count as reopening, which starts the
  // second load.
  screens.draw('pos')
  screens.draw('catalog')
  await vi.waitFor(() => expect(client.render).toHaveBeenCalledTimes(2))
  client.networkDown.mockReturnValue(true)
  // Still failed and now offline: no reload button is offered, and `load` stays at two calls. This
  // drawing also records that the network was down, so the next one, online again, starts the
  // third load.
  expect(screens.draw('catalog')?.text).not.toContain('reload')
  expect(load).toHaveBeenCalledTimes(2)
  client.networkDown.mockReturnValue(false)
  screens.draw('catalog')
  expect(load).toHaveBeenCalledTimes(3)
})

test('the page, buttons and fields of a plugin do nothing in a store where the plugin is off', async () => {
  const before = installPlugins([{ id: 'restaurant' }])
  async function answers(plugins: Record<string, PluginSettings>) {
    const { screens } = screensOf(plugins)
    const pressed = vi.fn()
    // Names no plugin and has no pages, so as a part it takes the plugin of the screen around it,
    // which comes from the page `floor`.
    const seats: Screen = {
      actions: { seat: pressed },
      forms: { seats: pressed },
      input: [{ in: 'page:floor', on: '#seats', run: pressed }],
    }
    screens.add({ pages: { floor: () => html`<main>Tables</main>` }, parts: [seats] })
    await screens.act('seat', {} as HTMLElement)
    const heard = [pressed.mock.calls.length, screens.fields('input').length, screens.form('seats') ? 1 : 0]
    return [screens.draw('floor')?.text.includes('Tables'), ...heard]
  }
  // The setting of the store wins over that of the shop, so the plugin is off here and the page is
  // replaced by a notice.
  expect(await answers({ restaurant: { enabled: true, stores: { main: { enabled: false } } } })).toEqual([
    false,
    0,
    0,
    0,
  ])
  expect(await answers({ restaurant: { enabled: true } })).toEqual([true, 1, 1, 1])
  // The list of installed plugins is shared, so the former one is put back for other tests.
  installPlugins(before)
})

const nothing = () => undefined
// The first two cases clash between two parts of one screen. The other two reach beyond `floor`,
// the only page announced, so they would be missing until it is loaded.
test.each<[string, Screen]>([
  ['Form of two screens: pay', { parts: [{ forms: { pay: nothing } }, { forms: { pay: nothing } }] }],
  ['Action collision: pay', { parts: [{ actions: { pay: nothing } }, { actions: { pay: nothing } }] }],
  ['adds to page:pos', { parts: [{ change: [{ in: 'page:pos', on: '#note', run: nothing }] }] }],
  ['adds to slots', { plugin: 'restaurant', slots: { 'till.panel': nothing } }],
])('a screen that loads late is refused if a part of it would be lost: %s', async (why, screen) => {
  const { screens } = screensOf()
  screens.addLate({ pages: ['floor'], load: async () => screen })
  // `loadAll` returns errors instead of throwing them, so the list is turned into text to find the
  // reason.
  expect(String(await screens.loadAll())).toContain(why)
})
