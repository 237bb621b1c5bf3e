import { isEqualJson } from '../../shared/core/json.ts'
import { hasOwn, type PlainObject } from '../../shared/core/validate.ts'
import { defaultSettings, SETTINGS_FIELDS, type Settings } from '../../shared/schemas/settings.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { type SwitchRow, switchRow } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'
import { amountsIn, isAmount } from './amount-list.ts'
import { inTurn, putBack } from './at-once.ts'

/** How what a page of the settings says becomes the shop's. */

/** What a key that was never set stands for, where it has no default. */
const UNSET: PlainObject = { ...defaultSettings(), costing: 'standard' }

type SwitchKey = {
  [Key in keyof Settings]-?: Settings[Key] extends boolean ? Key : never
}[keyof Settings]

/** A switch that applies at once. */
export const settingSwitch = (settings: Settings, name: SwitchKey, row: Omit<SwitchRow, 'name' | 'checked'>): Markup =>
  switchRow({ ...row, name, checked: settings[name], attrs: { 'data-settings-apply': true } })

export function readDenominations(text: string): number[] {
  const amounts = amountsIn(text)
  if (!amounts.length || !amounts.every(isAmount))
    throw new FieldError('cashDenominations', t('settings.denominationsInvalid'))
  return amounts
}

function read({ name, type, value, checked }: HTMLInputElement): unknown {
  if (type === 'checkbox') return checked
  if (name === 'cashDenominations') return readDenominations(value)
  if (typeof UNSET[name] === 'number') return Number(value)
  return type === 'textarea' ? value : value.trim()
}

/** Its switches have applied already. */
const fieldsOf = (form: HTMLFormElement): HTMLInputElement[] =>
  ([...form.elements] as HTMLInputElement[]).filter(
    ({ name, dataset }) => hasOwn(SETTINGS_FIELDS, name) && dataset.settingsApply === undefined,
  )

/** What a form changes of the settings. */
export function changedSettings(form: HTMLFormElement, settings: PlainObject): PlainObject {
  const said = fieldsOf(form).map((field) => [field.name, read(field)] as const)
  return Object.fromEntries(said.filter(([name, value]) => !isEqualJson(value, settings[name] ?? UNSET[name])))
}

export function createSettingsForm(client: Pick<Client, 'state' | 'command' | 'render' | 'toast'>) {
  async function save(form: HTMLFormElement): Promise<void> {
    const said = new Map(fieldsOf(form).map(({ name, value }) => [name, value]))
    const changes = changedSettings(form, { ...client.state.settings })
    if (Object.keys(changes).length) await inTurn(() => client.command('settings.update', changes))
    // What is stored may read otherwise than it was typed; what was typed since is still to be saved.
    for (const field of fieldsOf(form)) if (said.get(field.name) === field.value) putBack(field)
    client.render()
    client.toast(t('action.settingsSaved'))
  }

  async function applySetting(field: HTMLInputElement): Promise<void> {
    const { name, checked } = field
    const send = (on: boolean) => inTurn(() => client.command('settings.update', { [name]: on }))
    try {
      await send(checked)
    } catch (error) {
      field.checked = !checked
      throw error
    }
    const undo = async () => {
      await send(!checked)
      client.render()
      client.toast(t('settings.undone'))
    }
    client.render()
    client.toast(t('settings.applied'), { action: { label: t('settings.undo'), run: undo } })
  }

  return { save, applySetting }
}

export type SettingsForm = ReturnType<typeof createSettingsForm>
