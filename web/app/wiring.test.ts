/*
 * Starts the whole client on a fake page with the demo shop and checks that its separately built
 * parts fit together. `openDemo` creates the app, loads all screens and switches on the plugins;
 * each test then presses buttons by name or draws pages to text. The tests cover handlers,
 * permissions, plugin slots and what a plugin changes when it is switched on or off. Each test
 * opens a shop of its own, with its own storage in memory.
 */
import { expect, test, vi } from 'vitest'
import { loadedPlugins } from '../../shared/plugins/loader.ts'
import { DEFAULT_PERMISSIONS, type PermissionId } from '../../shared/schemas/permissions.ts'
import { DRAWER_ACTIONS } from '../cash/shift-open.ts'
import { signInAs } from '../client/signed-in.ts'
import { UI_SLOTS } from '../client/slots.ts'
import { createMemoryStorage } from '../device/store/memory-storage.ts'
import { DICTIONARIES } from '../locales/dictionaries.ts'
import { createOnboarding, type FirstRunDeps } from '../setup/first-run.ts'
import { type Host, navigationKeys } from '../shell/pages.ts'
import { pageWith, stubGlobalPage } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import type { Platform } from './core.ts'
import { buttonNames } from './test-button-names.ts'
import { createApp } from './wiring.ts'

/** The whole client on the demo shop, with the code of every screen and every plugin on. */
async function openDemo(host: Host = 'app') {
  const page = pageWith(html`<div id="app"></div>`)
  stubGlobalPage(page)
  // Kept after the test, since a page may still draw a late report.
  Object.assign(globalThis, { requestAnimationFrame: () => 0, cancelAnimationFrame: () => undefined })
  // Just enough of a platform for the wiring: storage lives in memory, the bridge offers nothing
  // native, and the device claims to be online. The cast below covers the members left out.
  const platform = {
    page,
    host,
    storage: createMemoryStorage(),
    bridge: { native: () => false, offers: () => false },
    transport: { setReportGrant: () => undefined, clockError: () => 0, unknownAddress: () => '' },
    apiUrl: () => '',
    online: () => true,
  }
  const start = { query: new URLSearchParams(), registerWorker: () => undefined, opened: () => undefined }
  const { client, screens, extensions, loadShop } = createApp(platform as unknown as Platform, start)
  await loadShop()
  // Imitates a click: the handler gets an object with the dataset and document a real button would
  // have. Handlers that touch more of the element would fail here.
  const press = (action: string, dataset = {}) =>
    screens.act(action, { dataset, ownerDocument: page } as unknown as HTMLElement)
  // A screen that reads the state when it is created would keep that copy forever.
  expect(await screens.loadAll()).toEqual([])
  await press('start-demo')
  // The trade plugin hides much of the other screens.
  const plugins = loadedPlugins().filter(({ id }) => id !== 'trade')
  for (const { id } of plugins) await client.command('plugins.enable', { id })
  return { page, client, screens, adds: extensions, press }
}

test('every button and form of every page has a handler', async () => {
  const { page, client, screens, press } = await openDemo()
  // With an item in the basket, the buttons that need one are drawn too.
  await press('add-item', { id: 'water' })
  const buttonsIn = (shown: Document) =>
    [...shown.querySelectorAll<HTMLElement>('[data-action]')].map(({ dataset }) => dataset)
  const buttonsOf = (view: string, tab = '') => {
    // The view and tab are set first, because pages read them from `client.page` while drawing.
    Object.assign(client.page, { view, tab })
    return buttonsIn(pageWith(screens.draw(view)))
  }
  const onPages = navigationKeys().flatMap((view) => {
    const buttons = buttonsOf(view)
    // Each page is drawn once without a tab and once more for each of its tab buttons: a page with
    // three tabs is drawn four times.
    const tabs = buttons.filter(({ action }) => action === 'tab')
    return [...buttons, ...tabs.flatMap(({ id }) => buttonsOf(view, id))]
  })
  const forms = navigationKeys().flatMap((view) => {
    Object.assign(client.page, { view, tab: '' })
    return [...pageWith(screens.draw(view)).querySelectorAll('form[id]')].map(({ id }) => id)
  })
  expect(forms.filter((id) => !screens.form(id))).toEqual([])
  const names = new Set([...buttonsIn(page), ...onPages].map(({ action = '' }) => action))
  expect([...names].filter((name) => !screens.answers(name))).toEqual([])
})

test('a button is hidden from members without the permission that its command needs', async () => {
  const { client, screens, press } = await openDemo()
  const role = { id: 'helper', name: 'Helper', base: 'cashier', permissions: DEFAULT_PERMISSIONS.cashier }
  // Saves the role again under the same id, so the new list replaces the old one for every member
  // who has it.
  const give = (permissions: readonly PermissionId[]) =>
    client.command('entity.upsert', { ...role, permissions: [...permissions] }, { entity: 'roles' })
  await give(role.permissions)
  await client.command('entity.upsert', { id: 'cashier', role: 'helper' }, { entity: 'staff' })
  await client.command('ticket.save', { id: 'T1', name: 'T1', lines: [{ itemId: 'water', quantity: 1 }] })
  const [sale] = client.state.sales.filter(({ type }) => type === 'SALE')
  // The sheet isn't opened; its markup is read from the second argument of the last call.
  const sheet = vi.spyOn(client, 'showModal').mockReturnValue()
  const inSheet = (action: string, id?: string) => async () => {
    await press(action, { id })
    return String(sheet.mock.lastCall?.[1])
  }
  const onPage = (view: string) => () => String(screens.draw(view))
  const receipt = inSheet('receipt', sale?.id)
  const buttons: ReadonlyArray<[right: string, button: string, drawn: () => string | Promise<string>]> = [
    ['ticket.save', 'save-ticket', onPage('pos')],
    ['ticket.merge', 'merge-tickets', onPage('tickets')],
    ['kitchen.send', 'kitchen-send', onPage('tickets')],
    ['customers.write', 'quick-customer', inSheet('choose-customer')],
    ['table.move', 'floor-move', inSheet('floor-ticket', 'T1')],
    ['receipt.send', 'email-receipt', receipt],
    ['sale.refund', 'refund-sale', receipt],
  ]
  for (const [right, button, drawn] of buttons) {
    const shown: boolean[] = []
    // First with the full list, then with the one right taken away. Every button must appear the
    // first time, or its absence the second time would prove nothing.
    for (const permissions of [role.permissions, role.permissions.filter((id) => id !== right)]) {
      // The owner changes the role, then the cashier looks at the result. Without switching back,
      // the second round would change the role as the cashier.
      signInAs(client.page, 'owner', null)
      await give(permissions)
      signInAs(client.page, 'cashier', null)
      shown.push((await drawn()).includes(`data-action="${button}"`))
    }
    expect([button, ...shown]).toEqual([button, true, false])
  }
})

/** Kinds of approval: the code also calls them `action`, but they have no button. */
const NO_BUTTONS = ['availability', 'colleague', 'permission', 'stock']

test('every button of every sheet has a handler', async () => {
  const { client, screens } = await openDemo()
  // The first-run screens are created separately and must be added before asking for their
  // handlers. Their dependencies are an empty object, as no button is pressed.
  screens.add(createOnboarding(client, {} as FirstRunDeps))
  const dead = [...buttonNames(), ...DRAWER_ACTIONS].filter((name) => !screens.answers(name))
  // The match is exact in both directions: a new dead name fails, and so does a listed one that
  // gains a handler. `NO_BUTTONS` has to stay in sorted order.
  expect(dead.sort()).toEqual(NO_BUTTONS)
})

test('every slot for plugins is drawn by a screen of the core', async () => {
  const { client, screens, press } = await openDemo()
  const drawn = new Set<string>()
  // Each slot notes its own name and returns nothing, so the test sees which were asked for
  // without adding markup.
  const slots = Object.fromEntries(UI_SLOTS.map((slot) => [slot, () => void drawn.add(slot)]))
  screens.add({ plugin: 'psp', slots })
  vi.spyOn(client, 'showModal').mockReturnValue()
  await press('add-item', { id: 'water' })
  await press('checkout')
  await press('basket-options')
  await press('edit-entity', { entity: 'items', id: 'water' })
  await press('customer-detail', { id: client.state.customers[0]?.id ?? '' })
  for (const view of ['pos', 'reports', 'settings']) screens.draw(view)
  expect(UI_SLOTS.filter((slot) => !drawn.has(slot))).toEqual([])
})

test('the trade plugin hides pages, settings and reports, which return once it is off', async () => {
  const { client, screens } = await openDemo('console')
  await client.command('plugins.enable', { id: 'trade' })
  const drawn = (view: string, button: string) => String(screens.draw(view)).includes(button)
  const shown = () => [
    client.canView('availability'),
    drawn('settings', 'data-id="prepaid"'),
    drawn('reports', 'data-id="hours"'),
  ]
  expect(shown()).toEqual([false, false, false])
  await client.command('plugins.disable', { id: 'trade' })
  expect(shown()).toEqual([true, true, true])
})

/** A text of a plugin's own; the others say what it is, in the settings and where it is off. */
const OWN_TEXT = /plugin\.\w+\.(?!name\b|description\b|off\b|setting\.)/

test('the trade plugin shows the till after a customer or a sale is chosen', async () => {
  const { client, adds, press } = await openDemo()
  await client.command('plugins.enable', { id: 'trade' })
  vi.spyOn(client, 'closeModal').mockReturnValue()
  const shown: boolean[] = []
  // `trade-home` comes before each choice to put the home page back; otherwise the second choice
  // would find the till shown already.
  for (const button of ['trade-home', 'use-customer', 'trade-home', 'next-sale']) {
    await press(button, { id: client.state.customers[0]?.id })
    // The till shows when the plugin's `pos` page reports that it isn't shown itself.
    shown.push(adds.at('page').some(({ key, isShown }) => key === 'pos' && !isShown()))
  }
  expect(shown).toEqual([false, true, false, true])
})

test('a new nota isn’t added to the saved order that the till still has open', async () => {
  const { client, adds, press } = await openDemo()
  await client.command('plugins.enable', { id: 'trade' })
  const lines = [{ id: 'l', itemId: client.state.items[0]?.id ?? '', quantity: 1 }]
  await client.command('ticket.save', { id: 'job', name: 'Job', lines, storeId: client.page.activeStore })
  await press('load-ticket', { id: 'job' })
  await press('trade-home')
  const home = adds.at('page').find(({ key }) => key === 'pos')
  // The action is read from the button marked `is-first` on the home page, so the test doesn't
  // depend on its name. If there is no match, the name is empty.
  const [, newNota = ''] = /is-first" data-action="([^"]+)/.exec(String(home?.draw(() => html``))) ?? []
  await press(newNota)
  expect(client.page).toMatchObject({ currentTicket: null, basket: [] })
})

test('no page shows texts of a plugin that is off (page-list.ts names the plugin of each page)', async () => {
  const { client, screens } = await openDemo()
  for (const { id } of loadedPlugins().toReversed()) await client.command('plugins.disable', { id })
  // Missing texts show their key.
  const texts = vi.spyOn(DICTIONARIES, 'en', 'get').mockReturnValue({})
  const speaking = navigationKeys().filter((view) => {
    Object.assign(client.page, { view, tab: '' })
    return OWN_TEXT.test(String(screens.draw(view)))
  })
  // Restored before the check, so a failure doesn't leave the other tests without texts.
  texts.mockRestore()
  expect(speaking).toEqual([])
})

test('switching off the plugin of the open page leaves the page, and says why', async () => {
  const { client } = await openDemo('console')
  const toast = vi.spyOn(client, 'toast').mockReturnValue()
  client.navigate('fiscal')
  // No message may appear while the plugin is on, so the one below must come from switching it
  // off.
  expect(toast).not.toHaveBeenCalled()
  await client.command('plugins.disable', { id: 'l10n_id' })
  client.render()
  expect(client.page.view).not.toBe('fiscal')
  expect(toast).toHaveBeenCalledExactlyOnceWith('Indonesian regional tax (PBJT) is switched off in this shop')
})
