/*
 * Draws the sheet with a group for each loaded plugin, and saves what the owner changed in it.
 * `open` builds the switches and common settings; the panel of a single store is added by
 * `chooseScope` when its chip is first pressed. Edits live in the DOM until saving: a listener
 * marks each edited field, `readChangedFields` collects the marked ones, and `pluginChanges` turns
 * them into commands that `save` sends one by one. Scope chips, panels and reset buttons find each
 * other through data attributes, so the markup and the handlers have to change together.
 */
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
import { activeStores, fieldNames, pluginChanges } from './plugin-changes.ts'

/** The sheet that switches plugins on for each store, and changes their settings. */

const SHEET = 'plugins'
const FIELD_TYPES: Record<SettingSpec['kind'], FieldType> = {
  bool: 'checkbox',
  int: 'number',
  enum: 'select',
  str: 'text',
}

type PluginsClient = Pick<Client, 'state' | 'role' | 'command' | OpensSheets>

const settingEntries = ({ manifest }: LoadedPlugin) => Object.entries(manifest.settings ?? {})

/**
 * Builds the control for one setting, whether common, of one store or read-only. The caller passes
 * the field name, which decides whether and how the value is saved.
 */
function settingField(
  id: string,
  key: string,
  spec: SettingSpec,
  name: string,
  value: unknown,
  fieldOptions: FieldOptions,
) {
  // A choice without a translation is shown by its raw value.
  const choiceName = (choice: string) => tIf(`value.${id}.${key}.${choice}`) ?? choice
  const choices = spec.kind === 'enum' ? spec.values.map((choice) => ({ id: choice, name: choiceName(choice) })) : []
  const options = choices.length ? { options: choices } : {}
  // The limits are compared with undefined, so a limit of 0 is kept. Spreading `false` adds
  // nothing, which leaves the other kinds without `min` and `max`.
  const limits = {
    ...(spec.kind === 'int' && spec.min !== undefined && { min: spec.min }),
    ...(spec.kind === 'int' && spec.max !== undefined && { max: spec.max }),
  }
  const label = t(`plugin.${id}.setting.${key}` as TextKey)
  // `attrs` comes after the spread of `fieldOptions` and would replace the caller's attributes, so
  // they are merged in again. Without that, the data attributes that the handlers search for would
  // be lost. For a text, `max` limits the length.
  return field(name, label, value as FieldValue, FIELD_TYPES[spec.kind], {
    full: true,
    money: false,
    ...options,
    ...limits,
    ...fieldOptions,
    attrs: { ...fieldOptions.attrs, maxlength: spec.kind === 'str' && spec.max },
  })
}

/** The settings of one store. Those that are the same in all stores are read-only. */
export function storePanel(state: State, plugin: LoadedPlugin, store: Store): Markup {
  const { id, manifest } = plugin
  const [commonValues, storeValues] = [pluginConfig(state, manifest), pluginConfig(state, manifest, store.id)]
  const overrides = pluginStoreOverrides(state, id, store.id)
  const rows = settingEntries(plugin).map(([key, spec]) => {
    // This name is not among `fieldNames`, so `pluginChanges` never looks for it. The control only
    // shows the common value.
    if (spec.scope === 'shop') {
      return settingField(id, key, spec, `plugin-store-shop:${id}:${store.id}:${key}`, commonValues[key], {
        help: t('plugins.shopOnly'),
        attrs: { 'data-plugin-shop-only': key, disabled: true },
      })
    }
    const control = settingField(id, key, spec, fieldNames.store(id, store.id, key), storeValues[key], {
      attrs: { 'data-plugin-store-config': key },
    })
    if (!overrides.includes(key)) return control
    // The common value travels as JSON to keep its type: `false` comes back as a boolean and not
    // as the text 'false', which would count as true.
    const resetButton = textButton(t('plugins.resetToCommon'), 'plugin-reset', {
      attrs: { 'data-plugin-reset': key, 'data-common': JSON.stringify(commonValues[key]) },
    })
    // The flag starts empty and becomes '1' when the reset button is pressed. Only then does
    // `pluginChanges` treat the store's value as a reset.
    const resetAttrs = attributes({ name: fieldNames.reset(id, store.id, key), value: '' })
    return html`${control}<div class="plugin-override" data-plugin-override="${key}">${statusLine(t('plugins.storeOverride'), 'warn')}${resetButton}<input type="hidden" ${resetAttrs}></div>`
  })
  return html`<div class="field-group-body" data-plugin-scope-panel="${store.id}">${rows}</div>`
}

/** Leaves out unchanged fields: another owner may have changed them since the form was drawn. */
function readChangedFields(form: HTMLFormElement): FormValues {
  // Hidden inputs are read without a mark because a script sets them and no typing ever marks
  // them. A reset flag alone changes nothing: `pluginChanges` skips a store setting whose own
  // field is absent.
  const fields = ([...form.elements] as HTMLInputElement[]).filter(
    ({ type, dataset }) => type === 'hidden' || dataset.changed !== undefined,
  )
  return Object.fromEntries(
    fields.map((control) => [control.name, control.type === 'checkbox' ? control.checked : control.value]),
  )
}

export function createPluginsUI(client: PluginsClient) {
  function navRow(): Content {
    if (client.role() !== 'owner') return ''
    const stores = activeStores(client.state)
    // A plugin counts once if it is on in at least one active store.
    const enabled = loadedPlugins().filter(({ id }) => stores.some((store) => pluginActive(client.state, id, store.id)))
    return listRow({
      leading: uiIcon('plugins'),
      title: t('plugins.title'),
      subtitle: t('plugins.sub', { count: formatNumber(enabled.length) }),
      action: 'plugins-open',
      attrs: { 'data-plugins-row': true },
    })
  }

  function settingsContent(plugin: LoadedPlugin, stores: readonly Store[]): Content {
    const { id, manifest } = plugin
    const values = pluginConfig(client.state, manifest)
    const fields = settingEntries(plugin).map(([key, spec]) =>
      settingField(id, key, spec, fieldNames.common(id, key), values[key], { attrs: { 'data-plugin-config': key } }),
    )
    // With one store and no overrides, the common settings say it all. A single store that has a
    // value of its own still gets the chips, as otherwise that value could be neither seen nor
    // reset.
    const isPerStore =
      stores.length > 1 || stores.some((store) => pluginStoreOverrides(client.state, id, store.id).length > 0)
    if (!fields.length || !isPerStore) return fields
    const option = (storeId: string, label: string) => ({
      id: storeId,
      label,
      attrs: { 'data-plugin-scope-pick': storeId },
    })
    // The empty id stands for all stores. It equals the `data-plugin-scope-panel` of the common
    // panel below, so `chooseScope` treats that panel like the one of a store.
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
    // The store's name is in the label only if there are several switches to tell apart.
    const switches = stores.map((store) =>
      switchRow({
        name: fieldNames.active(id, store.id),
        label: stores.length > 1 ? t('plugins.activeIn', { store: store.name || store.id }) : t('plugins.active'),
        checked: pluginActive(client.state, id, store.id),
        attrs: { 'data-plugin-switch': id, 'data-store': store.id },
      }),
    )
    const about = [t(`plugin.${id}.description` as TextKey), t('plugins.version', { version: manifest.version })]
    return fieldGroup(
      t(`plugin.${id}.name` as TextKey),
      [switches, html`<div class="field-group-body plugin-settings">${settingsContent(plugin, stores)}</div>`],
      {
        help: about.join('\u00a0· '),
        attrs: { 'data-plugin': id },
      },
    )
  }

  /** After a refusal, saving again sends only the remaining changes. */
  async function save(form: HTMLFormElement): Promise<void> {
    // The list is worked out once, before the first command. A command that fails ends the loop,
    // so the sheet isn't finished. The next save compares with `client.state` again, and changes
    // that have arrived there drop out.
    for (const [type, data] of pluginChanges(client.state, readChangedFields(form))) {
      await client.command(type, data)
      // Has to be read after the command, as only then is the new switch in the state. With `main`
      // and `beach` on and both turned off, the first command still finds `beach` on; after the
      // second no store is left, and a command for the whole shop follows.
      const isOn = activeStores(client.state).some((store) => pluginActive(client.state, data.id, store.id))
      // While the shop's own switch is on, the plugin is on in each new store.
      if (type === 'plugins.disable' && !isOn) await client.command(type, { id: data.id })
    }
    finishSheet(client, t('plugins.saved'))
  }

  /** `focusKey` is the id of a plugin, or `plugin:setting` for one of its settings. */
  function open(focusKey = ''): void {
    // Checked here as well as in `navRow`, since `open` can also be called without that row.
    if (client.role() !== 'owner') throw new Error(t('auth.ownerOnly'))
    const body = [notice(t('plugins.notice')), loadedPlugins().map(pluginGroup)]
    // An empty string is enough, because `readChangedFields` only asks whether the mark is
    // defined. A field that was changed and then put back stays marked, but yields no command if
    // its value equals the state.
    const markChanged = (field: HTMLInputElement) => {
      field.dataset.changed = ''
    }
    // The two selectors cover both forms of `focusKey`: `restaurant:claimMinutes` matches the name
    // of a common field, and `restaurant` alone matches the plugin's switches. Without a key the
    // focus goes to a switch.
    client.showModal(t('plugins.title'), body, save, {
      name: SHEET,
      autofocus: focusKey
        ? `[name="plugin-config:${focusKey}"], [data-plugin-switch="${focusKey}"]`
        : '[role="switch"]',
      input: [{ on: '[name^="plugin"]', run: markChanged }],
    })
  }

  /** Builds the panel of a store once, and then only hides it, so that it keeps what was typed. */
  function chooseScope(chip: HTMLElement): void {
    const group = chip.closest<HTMLElement>('[data-plugin]')
    const plugin = findLoadedPlugin(group?.dataset.plugin ?? '')
    const { pluginScopePick: storeId = '' } = chip.dataset
    if (!group || !plugin) return
    // A function and not a list, because a panel may be inserted below. A list taken before that
    // would miss the new panel when the others are hidden.
    const panels = () => [...group.querySelectorAll<HTMLElement>('[data-plugin-scope-panel]')]
    const isChosen = ({ dataset }: HTMLElement) => dataset.pluginScopePanel === storeId
    if (!panels().some(isChosen)) {
      const store = findById(activeStores(client.state), storeId)
      // The store may have been closed since the chips were drawn. Then the current panel stays as
      // it is.
      if (!store) return
      // The markup is built inside a template so that its nodes can be moved in behind the last
      // panel without a wrapper element.
      const template = group.ownerDocument.createElement('template')
      fill(template, storePanel(client.state, plugin, store))
      panels().at(-1)?.after(template.content)
    }
    // Hidden panels remain part of the form, so changes made for several stores are saved
    // together.
    for (const panel of panels()) panel.hidden = !isChosen(panel)
    for (const otherChip of group.querySelectorAll<HTMLElement>('[data-plugin-scope-pick]')) {
      otherChip.setAttribute('aria-pressed', String(otherChip === chip))
      otherChip.classList.toggle('active', otherChip === chip)
    }
  }

  /** Fills in the common value. The form still has to be saved. */
  function resetToCommon(button: HTMLElement): void {
    const box = button.closest<HTMLElement>('[data-plugin-override]')
    const panel = button.closest('[data-plugin-scope-panel]')
    // The search stays within the panel, since the same setting key can occur in the panels of
    // other stores.
    const control = panel?.querySelector<HTMLInputElement>(`[data-plugin-store-config="${button.dataset.pluginReset}"]`)
    const flag = box?.querySelector('input')
    if (!box || !control || !flag) return
    const common: unknown = JSON.parse(button.dataset.common ?? 'null')
    if (control.type === 'checkbox') control.checked = Boolean(common)
    else control.value = String(common ?? '')
    // Setting a value by script fires no event. Without this one the control would lack its mark,
    // `readChangedFields` would drop its value, and the reset would be lost on saving.
    control.dispatchEvent(new Event('input', { bubbles: true }))
    flag.value = '1'
    // Hiding the box keeps the flag in the form; removing the box would remove the flag with it.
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
