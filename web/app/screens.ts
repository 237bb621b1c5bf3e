import { pluginActive } from '../../shared/state/hooks.ts'
import { type TextKey, t, tIf } from '../i18n.ts'
import type { ActionRegistry } from '../shell/actions.ts'
import type { PageKey } from '../shell/page-list.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { empty, skeleton } from '../ui/states.ts'
import type { ActionTable, Client, SubmitHandler } from './client.ts'
import type { EnterListener, FieldListener, LazyScreen, Screen } from './screen.ts'
import type { SlotRegistry } from './slots.ts'

/** The list of screens, folded: whoever draws a page or hears an event asks here and knows no screen by name. */

type FieldEvent = 'input' | 'change' | 'focus'

interface Page {
  draw(): Markup
  plugin?: string | undefined
}

const around = (content: Markup): Markup => html`<main class="main"><section class="panel">${content}</section></main>`

export function createScreens(
  client: Pick<Client, 'state' | 'page' | 'render' | 'showError'>,
  registry: ActionRegistry,
  slots: Pick<SlotRegistry, 'register'>,
) {
  const pages = new Map<string, Page>()
  const forms = new Map<string, SubmitHandler>()
  const fields: Record<FieldEvent, FieldListener[]> = { input: [], change: [], focus: [] }
  const enter: EnterListener[] = []

  function register(actions: ActionTable, plugin: string | undefined): void {
    if (plugin) registry.register(plugin, actions, { pluginId: plugin, legacyAliases: true })
    else registry.register('core', actions)
  }

  function addPage(key: string, page: Page): void {
    if (pages.has(key)) throw new Error(`Page drawn by two screens: ${key}`)
    pages.set(key, page)
  }

  function addEvents(screen: Screen): void {
    for (const [id, submit] of Object.entries(screen.forms ?? {})) {
      if (forms.has(id)) throw new Error(`Form of two screens: ${id}`)
      forms.set(id, submit)
    }
    for (const type of ['input', 'change', 'focus'] as const) fields[type].push(...(screen[type] ?? []))
    enter.push(...(screen.enter ?? []))
    if (screen.plugin && screen.slots) slots.register(screen.plugin, screen.slots)
  }

  function add(...screens: readonly Screen[]): void {
    for (const screen of screens) {
      const { plugin } = screen
      for (const [key, draw] of Object.entries(screen.pages ?? {})) addPage(key, { draw, plugin })
      if (screen.actions) register(screen.actions, plugin)
      addEvents(screen)
    }
  }

  /** The pages of a screen that isn't there yet: the first of them to open brings its code. */
  function addLazy({ pages: keys, actions = [], plugin, load }: LazyScreen): void {
    let screen: Promise<Screen> | undefined
    let state: 'unasked' | 'coming' | 'failed' = 'unasked'

    function arrive(loaded: Screen): Screen {
      const others = Object.entries(loaded.actions ?? {}).filter(([name]) => !actions.includes(name))
      register(Object.fromEntries(others), plugin)
      addEvents(loaded)
      for (const key of keys) {
        const draw = loaded.pages?.[key]
        if (!draw) throw new Error(`Page without a screen: ${key}`)
        pages.set(key, { draw, plugin })
      }
      return loaded
    }

    function ready(): Promise<Screen> {
      screen ??= load().then(arrive)
      return screen
    }

    function loading(): Markup {
      if (state === 'failed') {
        const action = ghost(t('boot.retry'), 'reload', { icon: 'sync' })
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

    for (const key of keys) addPage(key, { draw: loading, plugin })
    register(
      Object.fromEntries(
        actions.map((name) => [name, async (element: HTMLElement) => (await ready()).actions?.[name]?.(element)]),
      ),
      plugin,
    )
  }

  /** Its buttons would do nothing here. */
  function pluginOff(plugin: string): Markup {
    const name = t(`plugin.${plugin}.name` as TextKey)
    const hint = tIf(`plugin.${plugin}.off`) ?? t('plugins.offHereHint')
    return around(empty(t('plugins.offHere', { name }), hint, { icon: 'settings' }))
  }

  function draw(key: string): Markup | undefined {
    const page = pages.get(key)
    if (page?.plugin && !pluginActive(client.state, page.plugin, client.page.activeStore)) return pluginOff(page.plugin)
    return page?.draw()
  }

  return {
    add,
    addLazy,
    draw,
    shows: (key: string) => pages.has(key as PageKey),
    form: (id: string) => forms.get(id),
    fields: (type: FieldEvent): readonly FieldListener[] => fields[type],
    enter: (): readonly EnterListener[] => enter,
  }
}

export type Screens = ReturnType<typeof createScreens>
