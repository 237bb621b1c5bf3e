import { findById } from '../../shared/core/validate.ts'
import type { LoadedPlugin, SettingSpec } from '../../shared/plugins/bundle.ts'
import { findLoadedPlugin, loadedPlugins } from '../../shared/plugins/loader.ts'
import { pluginConfig, pluginStoreOverrides } from '../../shared/plugins/switches.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { formatNumber, type TextKey, t, tIf } from '../i18n.ts'
import { type FieldOptions, type FieldType, type FieldValue, field, fieldGroup, switchRow } from '../ui/fields.ts'
import type { FormValues } from '../ui/forms.ts'
import { attributes, type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { chips, listRow, statusLine, textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { activeStores, fieldOf, pluginChanges } from './plugin-changes.ts'

/** What the shop can do besides selling: each feature switched on for the stores that need it, with its settings. */

const SHEET = 'plugins'
const FIELD_TYPES: Record<SettingSpec['kind'], FieldType> = {
  bool: 'checkbox',
  int: 'number',
  enum: 'select',
  str: 'text',
}

type PluginsClient = Pick<Client, 'state' | 'role' | 'command' | OpensSheets>

const settingsOf = ({ manifest }: LoadedPlugin) => Object.entries(manifest.settings ?? {})

function settingField(id: string, key: string, spec: SettingSpec, name: string, value: unknown, more: FieldOptions) {
  const nameOf = (choice: string) => tIf(`value.${id}.${key}.${choice}`) ?? choice
  const choices = spec.kind === 'enum' ? spec.values.map((choice) => ({ id: choice, name: nameOf(choice) })) : []
  const options = choices.length ? { options: choices } : {}
  const limits = {
    ...(spec.kind === 'int' && spec.min !== undefined && { min: spec.min }),
    ...(spec.kind === 'int' && spec.max !== undefined && { max: spec.max }),
  }
  const label = t(`plugin.${id}.setting.${key}` as TextKey)
  return field(name, label, value as FieldValue, FIELD_TYPES[spec.kind], {
    full: true,
    money: false,
    ...options,
    ...limits,
    ...more,
    attrs: { ...more.attrs, maxlength: spec.kind === 'str' && spec.max },
  })
}

/** The settings of one store: its own values, and those that are the same everywhere. */
export function storePanel(state: State, plugin: LoadedPlugin, store: Store): Markup {
  const { id, manifest } = plugin
  const [common, own] = [pluginConfig(state, manifest), pluginConfig(state, manifest, store.id)]
  const overrides = pluginStoreOverrides(state, id, store.id)
  const rows = settingsOf(plugin).map(([key, spec]) => {
    if (spec.scope === 'shop') {
      return settingField(id, key, spec, `plugin-store-shop:${id}:${store.id}:${key}`, common[key], {
        help: t('plugins.shopOnly'),
        attrs: { 'data-plugin-shop-only': key, disabled: true },
      })
    }
    const control = settingField(id, key, spec, fieldOf.store(id, store.id, key), own[key], {
      attrs: { 'data-plugin-store-config': key },
    })
    if (!overrides.includes(key)) return control
    const back = textButton(t('plugins.resetToCommon'), 'plugin-reset', {
      attrs: { 'data-plugin-reset': key, 'data-common': JSON.stringify(common[key]) },
    })
    const reset = attributes({ name: fieldOf.reset(id, store.id, key), value: '' })
    return html`${control}<div class="plugin-override" data-plugin-override="${key}">${statusLine(t('plugins.storeOverride'), 'warn')}${back}<input type="hidden" ${reset}></div>`
  })
  return html`<div class="field-group-body" data-plugin-scope-panel="${store.id}">${rows}</div>`
}

/** What was changed in the form: another owner may have changed the rest since it was drawn. */
function readForm(form: HTMLFormElement): FormValues {
  const fields = ([...form.elements] as HTMLInputElement[]).filter(
    ({ type, dataset }) => type === 'hidden' || dataset.changed !== undefined,
  )
  return Object.fromEntries(fields.map((one) => [one.name, one.type === 'checkbox' ? one.checked : one.value]))
}

export function createPluginsUI(client: PluginsClient) {
  function navRow(): Content {
    if (client.role() !== 'owner') return ''
    const stores = activeStores(client.state)
    const on = loadedPlugins().filter(({ id }) => stores.some((store) => pluginActive(client.state, id, store.id)))
    return listRow({
      leading: uiIcon('plugins'),
      title: t('plugins.title'),
      subtitle: t('plugins.sub', { count: formatNumber(on.length) }),
      action: 'plugins-open',
      attrs: { 'data-plugins-row': true },
    })
  }

  function settingsPart(plugin: LoadedPlugin, stores: readonly Store[]): Content {
    const { id, manifest } = plugin
    const values = pluginConfig(client.state, manifest)
    const fields = settingsOf(plugin).map(([key, spec]) =>
      settingField(id, key, spec, fieldOf.common(id, key), values[key], { attrs: { 'data-plugin-config': key } }),
    )
    const perStore =
      stores.length > 1 || stores.some((store) => pluginStoreOverrides(client.state, id, store.id).length > 0)
    if (!fields.length || !perStore) return fields
    const option = (storeId: string, label: string) => ({
      id: storeId,
      label,
      attrs: { 'data-plugin-scope-pick': storeId },
    })
    const scope = chips({
      label: t('plugins.scope'),
      action: 'plugin-scope',
      value: '',
      options: [option('', t('plugins.allStores')), ...stores.map((store) => option(store.id, store.name || store.id))],
    })
    return html`<div data-plugin-scope>${scope}</div><div class="field-group-body" data-plugin-scope-panel="">${fields}</div>`
  }

  function pluginGroup(plugin: LoadedPlugin): Markup {
    const { id, manifest } = plugin
    const stores = activeStores(client.state)
    const switches = stores.map((store) =>
      switchRow({
        name: fieldOf.active(id, store.id),
        label: stores.length > 1 ? t('plugins.activeIn', { store: store.name || store.id }) : t('plugins.active'),
        checked: pluginActive(client.state, id, store.id),
        attrs: { 'data-plugin-switch': id, 'data-store': store.id },
      }),
    )
    const about = [t(`plugin.${id}.description` as TextKey), t('plugins.version', { version: manifest.version })]
    return fieldGroup(
      t(`plugin.${id}.name` as TextKey),
      [switches, html`<div class="field-group-body plugin-settings">${settingsPart(plugin, stores)}</div>`],
      {
        help: about.join('\u00a0· '),
        attrs: { 'data-plugin': id },
      },
    )
  }

  /** Those sent before a refusal stay: saving again sends what is left. */
  async function save(form: HTMLFormElement): Promise<void> {
    for (const [type, data] of pluginChanges(client.state, readForm(form))) await client.command(type, data)
    finishSheet(client, t('plugins.saved'))
  }

  /** At what somebody came for: a plugin's switch, or a setting as `plugin:setting`. */
  function open(wanted = ''): void {
    if (client.role() !== 'owner') throw new Error(t('auth.ownerOnly'))
    const body = [notice(t('plugins.notice')), loadedPlugins().map(pluginGroup)]
    const mark = (field: HTMLInputElement) => {
      field.dataset.changed = ''
    }
    client.showModal(t('plugins.title'), body, save, {
      name: SHEET,
      autofocus: wanted ? `[name="plugin-config:${wanted}"], [data-plugin-switch="${wanted}"]` : '[role="switch"]',
      input: [{ on: '[name^="plugin"]', run: mark }],
    })
  }

  /** A panel once built keeps what was typed in it. */
  function chooseScope(chip: HTMLElement): void {
    const group = chip.closest<HTMLElement>('[data-plugin]')
    const plugin = findLoadedPlugin(group?.dataset.plugin ?? '')
    const { pluginScopePick: chosen = '' } = chip.dataset
    if (!group || !plugin) return
    const panels = () => [...group.querySelectorAll<HTMLElement>('[data-plugin-scope-panel]')]
    const isChosen = ({ dataset }: HTMLElement) => dataset.pluginScopePanel === chosen
    if (!panels().some(isChosen)) {
      const store = findById(activeStores(client.state), chosen)
      if (!store) return
      const place = group.ownerDocument.createElement('template')
      fill(place, storePanel(client.state, plugin, store))
      panels().at(-1)?.after(place.content)
    }
    for (const panel of panels()) panel.hidden = !isChosen(panel)
    for (const one of group.querySelectorAll<HTMLElement>('[data-plugin-scope-pick]')) {
      one.setAttribute('aria-pressed', String(one === chip))
      one.classList.toggle('active', one === chip)
    }
  }

  function resetToCommon(chip: HTMLElement): void {
    const box = chip.closest<HTMLElement>('[data-plugin-override]')
    const panel = chip.closest('[data-plugin-scope-panel]')
    const control = panel?.querySelector<HTMLInputElement>(`[data-plugin-store-config="${chip.dataset.pluginReset}"]`)
    const flag = box?.querySelector('input')
    if (!box || !control || !flag) return
    const common: unknown = JSON.parse(chip.dataset.common ?? 'null')
    if (control.type === 'checkbox') control.checked = Boolean(common)
    else control.value = String(common ?? '')
    control.dispatchEvent(new Event('input', { bubbles: true }))
    flag.value = '1'
    box.hidden = true
  }

  return {
    navRow,
    open,
    actions: {
      'plugins-open': ({ dataset }) => open(dataset.id),
      'plugin-scope': chooseScope,
      'plugin-reset': resetToCommon,
    },
  } satisfies Screen & Record<string, unknown>
}
