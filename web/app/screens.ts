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
import { broughtOnce, latePart } from './late-part.ts'

/** The list of screens, folded: whoever draws a page or hears an event asks here and knows no screen by name. */

type FieldEvent = 'input' | 'change' | 'focus'

const around = (content: Markup): Markup => html`<main class="main"><section class="panel">${content}</section></main>`

/** A screen belongs to the plugin of the pages that it draws. */
function pluginOf({ plugin, pages = {} }: Screen): PluginId | undefined {
  const keys = Object.keys(pages)
  const [ofPages, ...others] = new Set(keys.map((key) => pageEntry(key)?.plugin))
  if (others.length) throw new Error(`One screen draws pages of different plugins: ${keys}`)
  return plugin ?? ofPages
}

/** What a late screen adds to other pages would be missing there until its own was opened. */
function assertStaysHome(screen: Screen, pages: readonly string[]): void {
  const { input = [], change = [], focus = [], enter = [], parts = [] } = screen
  const places = [...input, ...change, ...focus, ...enter].map((listener) => listener.in)
  const away = places.find((place) => place.startsWith('page:') && !pages.includes(place.slice('page:'.length)))
  if (away || screen.slots) {
    throw new Error(`What the screen of ${pages} adds to ${away ?? 'slots'} belongs in what its subject brings at once`)
  }
  for (const part of parts) assertStaysHome(part, pages)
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
  const added: Array<{ screen: Screen; plugin: PluginId | undefined }> = []
  const late: Array<() => Promise<unknown>> = []
  let lastDrawn = ''

  const isOn = (plugin: PluginId | undefined) =>
    !plugin || pluginActive(client.envelope?.state ?? {}, plugin, client.page.activeStore)
  /** What the screens at work bring of one kind. */
  const brought = <Kind extends keyof Screen>(kind: Kind): Array<NonNullable<Screen[Kind]>> =>
    added.flatMap(({ screen, plugin }) => (screen[kind] && isOn(plugin) ? [screen[kind]] : []))

  function addPage(key: string, draw: () => Markup): void {
    if (pages.has(key)) throw new Error(`Page drawn by two screens: ${key}`)
    pages.set(key, draw)
  }

  function add(screen: Screen, outer?: PluginId): void {
    const { pages = {}, actions = {}, forms = {}, parts = [] } = screen
    const plugin = pluginOf(screen) ?? outer
    for (const [key, draw] of Object.entries(pages)) addPage(key, draw)
    const taken = Object.keys(forms).find((id) => added.some((other) => other.screen.forms?.[id]))
    if (taken) throw new Error(`Form of two screens: ${taken}`)
    if (plugin) registry.register(plugin, actions, { pluginId: plugin, legacyAliases: true })
    else registry.register('core', actions)
    if (screen.plugin && screen.slots) slots.register(screen.plugin, screen.slots)
    added.push({ screen, plugin })
    for (const part of parts) add(part, plugin)
  }

  /** The pages of a screen that isn't there yet: the first of them to open brings its code. */
  function addLate({ pages: keys, load }: LateScreen): void {
    let state: 'unasked' | 'coming' | 'failed' = 'unasked'
    let wasDown = false

    const ready = broughtOnce(async () => {
      const screen = await latePart(load())
      assertStaysHome(screen, keys)
      for (const key of keys) pages.delete(key)
      add(screen)
    })

    function loading(key: string): Markup {
      const down = client.networkDown()
      // The code is asked for again when somebody opens the page anew, and once the network is back.
      if (state === 'failed' && (key !== lastDrawn || (wasDown && !down))) state = 'unasked'
      wasDown = down
      if (state === 'failed') {
        // Without a network a reload may lose the whole till.
        const action = !down && ghost(t('boot.retry'), 'reload', { icon: 'sync' })
        return around(empty(t('pages.loadFailed'), t('pages.loadFailedHint'), { icon: 'cloud-off', action }))
      }
      if (state === 'unasked') {
        state = 'coming'
        ready().then(client.render, (error) => {
          state = 'failed'
          client.showError(error)
          client.render()
        })
      }
      return around(skeleton('rows'))
    }

    for (const key of keys) addPage(key, () => loading(key))
    late.push(ready)
  }

  /** Brings every late screen, and gives what went wrong. */
  async function loadAll(): Promise<unknown[]> {
    const results = await Promise.allSettled(late.map((ready) => ready()))
    return results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))
  }

  /** Brings the late screen that answers a button, whatever else is still on its way; else gives what went wrong. */
  function bring(name: string): Promise<unknown[]> {
    const found = new Promise<[]>((resolve) => {
      const look = () => registry.has(name) && resolve([])
      for (const ready of late) ready().then(look, look)
    })
    return Promise.race([found, loadAll()])
  }

  /** Does what a button says. Buttons of a late screen stand on other pages too, which may be open first. */
  async function act(name: string, element: HTMLElement): Promise<void> {
    countPress(client.page)
    const goneOn = watchPresses(client.page)
    if (!registry.has(name)) {
      const [failure] = await bring(name)
      if (goneOn()) return
      if (!registry.has(name) && failure) throw failure
      if (!registry.has(name)) reportMistake(`No screen answers data-action="${name}"`)
    }
    await registry.dispatch(name, element)
  }

  /** Every page of the list has a screen, unless its row says that there is none. */
  function assertComplete(): void {
    const wrong = PAGE_ROWS.filter(({ key, withoutScreen }) => pages.has(key) === (withoutScreen === true)).map(
      ({ key }) => key,
    )
    if (wrong.length) throw new Error(`Pages that have no screen, or say in page-list.ts that they have none: ${wrong}`)
  }

  /** In the place of a page whose buttons would do nothing here. */
  function pluginOff(plugin: PluginId): Markup {
    const name = t(`plugin.${plugin}.name`)
    const maySwitch = client.role() === 'owner'
    const hint = tIf(`plugin.${plugin}.off`) ?? (maySwitch ? '' : t('plugins.offHereHint'))
    const action = maySwitch && primary(t('plugins.toSwitch'), 'plugins-open', plugin)
    return around(empty(t('plugins.offHere', { name }), hint, { icon: 'settings', action }))
  }

  function draw(key: string): Markup | undefined {
    const plugin = pageEntry(key)?.plugin
    const page = plugin && !isOn(plugin) ? pluginOff(plugin) : pages.get(key)?.()
    lastDrawn = key
    return page
  }

  return {
    add,
    addLate,
    loadAll,
    assertComplete,
    act,
    /** Whether some screen does what a button of this name says. */
    answers: registry.has,
    draw,
    shows: (key: string) => pages.has(key),
    form: (id: string): SubmitHandler | undefined => brought('forms').find((forms) => forms[id])?.[id],
    fields: (type: FieldEvent): readonly FieldListener[] => brought(type).flat(),
    enter: (): readonly EnterListener[] => brought('enter').flat(),
  }
}

export type Screens = ReturnType<typeof createScreens>
