import type { PluginId } from '../../shared/plugins/index.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { countPress } from '../client/on-screen.ts'
import type { EnterListener, FieldListener, LateScreen, Screen } from '../client/screen.ts'
import type { SlotRegistry } from '../client/slots.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { t, tIf } from '../i18n.ts'
import { createActionRegistry } from '../shell/actions.ts'
import { reportMistake } from '../shell/mistake.ts'
import { PAGE_ROWS } from '../shell/page-list.ts'
import { pageEntry } from '../shell/pages.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { empty, skeleton } from '../ui/states.ts'
import { loadOnce } from './load-once.ts'

/** Finds pages, actions and listeners among all screens, so that callers don't need to know them. */

type FieldEvent = 'input' | 'change' | 'focus'

const pagePanel = (content: Markup): Markup =>
  html`<main class="main"><section class="panel">${content}</section></main>`

/** The plugin that the screen names, or else that of its pages. */
function findPlugin({ plugin, pages = {} }: Screen): PluginId | undefined {
  const keys = Object.keys(pages)
  const [pagePlugin, ...otherPlugins] = new Set(keys.map((key) => pageEntry(key)?.plugin))
  if (otherPlugins.length) throw new Error(`One screen draws pages of different plugins: ${keys}`)
  return plugin ?? pagePlugin
}

/** Throws if a late screen extends other pages: that would be missing until the screen is loaded. */
function assertOwnPagesOnly(screen: Screen, pages: readonly string[]): void {
  const { input = [], change = [], focus = [], enter = [], parts = [] } = screen
  const places = [...input, ...change, ...focus, ...enter].map((listener) => listener.in)
  const foreign = places.find((place) => place.startsWith('page:') && !pages.includes(place.slice('page:'.length)))
  if (foreign || screen.slots) {
    throw new Error(`The late screen of ${pages} adds to ${foreign ?? 'slots'}: its subject must do that itself`)
  }
  for (const part of parts) assertOwnPagesOnly(part, pages)
}

export function createScreens(
  client: Pick<Client, 'envelope' | 'page' | 'render' | 'role' | 'showError' | 'networkDown'>,
  slots: Pick<SlotRegistry, 'register'>,
) {
  const registry = createActionRegistry(() => ({
    state: client.envelope?.state ?? null,
    storeId: client.page.activeStore,
  }))
  const pages = new Map<string, () => Markup>()
  const entries: Array<{ screen: Screen; plugin: PluginId | undefined }> = []
  const lateLoaders: Array<() => Promise<unknown>> = []
  let lastDrawn = ''

  const isOn = (plugin: PluginId | undefined) =>
    !plugin || pluginActive(client.envelope?.state ?? {}, plugin, client.page.activeStore)
  /** Collects the parts of one kind from all active screens. */
  const activeParts = <Kind extends keyof Screen>(kind: Kind): Array<NonNullable<Screen[Kind]>> =>
    entries.flatMap(({ screen, plugin }) => (screen[kind] && isOn(plugin) ? [screen[kind]] : []))

  function addPage(key: string, draw: () => Markup): void {
    if (pages.has(key)) throw new Error(`Page drawn by two screens: ${key}`)
    pages.set(key, draw)
  }

  function add(screen: Screen, parentPlugin?: PluginId): void {
    const { pages = {}, actions = {}, forms = {}, parts = [] } = screen
    const plugin = findPlugin(screen) ?? parentPlugin
    for (const [key, draw] of Object.entries(pages)) addPage(key, draw)
    const duplicate = Object.keys(forms).find((id) => entries.some((entry) => entry.screen.forms?.[id]))
    if (duplicate) throw new Error(`Form of two screens: ${duplicate}`)
    if (plugin) registry.register(plugin, actions, { pluginId: plugin, legacyAliases: true })
    else registry.register('core', actions)
    if (screen.plugin && screen.slots) slots.register(screen.plugin, screen.slots)
    entries.push({ screen, plugin })
    for (const part of parts) add(part, plugin)
  }

  /** Registers the pages of a screen whose code is loaded when one of them is opened. */
  function addLate({ pages: keys, load }: LateScreen): void {
    let state: 'unasked' | 'coming' | 'failed' = 'unasked'
    let wasDown = false

    const loadScreen = loadOnce(async () => {
      const screen = await load()
      assertOwnPagesOnly(screen, keys)
      for (const key of keys) pages.delete(key)
      add(screen)
    })

    function drawLoading(key: string): Markup {
      const down = client.networkDown()
      // Retry when the page is opened again, or the network is back.
      if (state === 'failed' && (key !== lastDrawn || (wasDown && !down))) state = 'unasked'
      wasDown = down
      if (state === 'failed') {
        // Don't offer a reload while offline: the till might not come back.
        const action = !down && ghost(t('boot.retry'), 'reload', { icon: 'sync' })
        return pagePanel(empty(t('pages.loadFailed'), t('pages.loadFailedHint'), { icon: 'cloud-off', action }))
      }
      if (state === 'unasked') {
        state = 'coming'
        loadScreen().then(client.render, (error) => {
          state = 'failed'
          client.showError(error)
          client.render()
        })
      }
      return pagePanel(skeleton('rows'))
    }

    for (const key of keys) addPage(key, () => drawLoading(key))
    lateLoaders.push(loadScreen)
  }

  /** Loads all late screens, and returns the errors. */
  async function loadAll(): Promise<unknown[]> {
    const results = await Promise.allSettled(lateLoaders.map((load) => load()))
    return results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))
  }

  /** Loads all late screens, and waits only for the one that handles an action. Returns the errors if none does. */
  function loadForAction(name: string): Promise<unknown[]> {
    const registered = new Promise<[]>((resolve) => {
      const check = () => registry.has(name) && resolve([])
      for (const load of lateLoaders) load().then(check, check)
    })
    return Promise.race([registered, loadAll()])
  }

  /** Runs a button's action. Its screen may not be loaded yet, because other pages have such buttons, too. */
  async function act(name: string, element: HTMLElement): Promise<void> {
    countPress(client.page)
    const hasMovedOn = watchPresses(client.page)
    if (!registry.has(name)) {
      const [failure] = await loadForAction(name)
      if (hasMovedOn()) return
      if (!registry.has(name) && failure) throw failure
      if (!registry.has(name)) reportMistake(`No screen answers data-action="${name}"`)
    }
    await registry.dispatch(name, element)
  }

  /** Throws unless every page has a screen or is listed as having none. */
  function assertComplete(): void {
    const wrong = PAGE_ROWS.filter(({ key, withoutScreen }) => pages.has(key) === (withoutScreen === true)).map(
      ({ key }) => key,
    )
    if (wrong.length) throw new Error(`Pages that have no screen, or say in page-list.ts that they have none: ${wrong}`)
  }

  /** Replaces pages whose plugin is off. */
  function pluginOffPage(plugin: PluginId): Markup {
    const name = t(`plugin.${plugin}.name`)
    const maySwitch = client.role() === 'owner'
    const hint = tIf(`plugin.${plugin}.off`) ?? (maySwitch ? '' : t('plugins.offHereHint'))
    const action = maySwitch && primary(t('plugins.toSwitch'), 'plugins-open', plugin)
    return pagePanel(empty(t('plugins.offHere', { name }), hint, { icon: 'settings', action }))
  }

  /** Undefined if no screen has the page. */
  function draw(key: string): Markup | undefined {
    const plugin = pageEntry(key)?.plugin
    const page = plugin && !isOn(plugin) ? pluginOffPage(plugin) : pages.get(key)?.()
    lastDrawn = key
    return page
  }

  return {
    add,
    addLate,
    loadAll,
    assertComplete,
    act,
    /** True if a screen handles this action. */
    answers: registry.has,
    draw,
    shows: (key: string) => pages.has(key),
    form: (id: string): SubmitHandler | undefined => activeParts('forms').find((forms) => forms[id])?.[id],
    fields: (type: FieldEvent): readonly FieldListener[] => activeParts(type).flat(),
    enter: (): readonly EnterListener[] => activeParts('enter').flat(),
  }
}

export type Screens = ReturnType<typeof createScreens>
