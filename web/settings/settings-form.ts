/*
 * Reads a settings form, sends only what changed, and applies single switches at once. `save`
 * passes the form through `submittedFields`, `readField` and `changedSettings`, then sends one
 * `settings.update`; `applySetting` sends just its own switch. The mark set by `settingSwitch`
 * keeps the two apart, and both send their commands through `inTurn`.
 */
import { isEqualJson } from '../../shared/core/json.ts'
import { hasOwn, type PlainObject } from '../../shared/core/validate.ts'
import { defaultSettings, SETTINGS_FIELDS, type Settings } from '../../shared/schemas/settings.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { type SwitchRow, switchRow } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'
import { isPositiveAmount, parseAmounts } from './amount-list.ts'
import { inTurn, resetField } from './apply-at-once.ts'

/** Saves the forms and switches of the settings pages. */

/** Values of settings that were never stored. */
const DEFAULT_VALUES: PlainObject = { ...defaultSettings(), costing: 'standard' }

/**
 * Names of the boolean settings. Others map to `never`, which vanishes from the union, and `-?`
 * keeps optional keys from adding `undefined` to it.
 */
type SwitchKey = {
  [Key in keyof Settings]-?: Settings[Key] extends boolean ? Key : never
}[keyof Settings]

/** A switch that applies without the Save button. */
export const settingSwitch = (settings: Settings, name: SwitchKey, row: Omit<SwitchRow, 'name' | 'checked'>): Markup =>
  switchRow({ ...row, name, checked: settings[name], attrs: { 'data-settings-apply': true } })

/**
 * One bad entry refuses the whole text: '0, 500' throws and doesn't give [500]. Empty text throws
 * too.
 */
export function readDenominations(text: string): number[] {
  const amounts = parseAmounts(text)
  if (!amounts.length || !amounts.every(isPositiveAmount))
    throw new FieldError('cashDenominations', t('settings.denominationsInvalid'))
  return amounts
}

/**
 * A number is recognised by the type of its default, not by the input's type. An emptied one gives
 * 0, as `Number('')` is 0.
 */
function readField({ name, type, value, checked }: HTMLInputElement): unknown {
  if (type === 'checkbox') return checked
  if (name === 'cashDenominations') return readDenominations(value)
  if (typeof DEFAULT_VALUES[name] === 'number') return Number(value)
  return type === 'textarea' ? value : value.trim()
}

/** Leaves out switches, which have already applied. */
const submittedFields = (form: HTMLFormElement): HTMLInputElement[] =>
  ([...form.elements] as HTMLInputElement[]).filter(
    ({ name, dataset }) => hasOwn(SETTINGS_FIELDS, name) && dataset.settingsApply === undefined,
  )

/**
 * A setting that was never stored is compared with its default, so an untouched field isn't sent.
 */
export function changedSettings(form: HTMLFormElement, settings: PlainObject): PlainObject {
  const values = submittedFields(form).map((field) => [field.name, readField(field)] as const)
  return Object.fromEntries(
    values.filter(([name, value]) => !isEqualJson(value, settings[name] ?? DEFAULT_VALUES[name])),
  )
}

export function createSettingsForm(client: Pick<Client, 'state' | 'command' | 'render' | 'toast'>) {
  async function save(form: HTMLFormElement): Promise<void> {
    // Keeps the raw text from before the wait, to tell later which fields were edited meanwhile.
    const submitted = new Map(submittedFields(form).map(({ name, value }) => [name, value]))
    const changes = changedSettings(form, { ...client.state.settings })
    // Without changes no command is sent, but the fields are still reset and the toast still
    // appears.
    if (Object.keys(changes).length) await inTurn(() => client.command('settings.update', changes))
    // Shows the stored values, which may be written differently. Fields that were edited since keep their text.
    for (const field of submittedFields(form)) if (submitted.get(field.name) === field.value) resetField(field)
    client.render()
    client.toast(t('action.settingsSaved'))
  }

  /** Saves a switch at once, and offers to undo it. */
  async function applySetting(field: HTMLInputElement): Promise<void> {
    // Read once here, so that undo sends the opposite of this change, whatever the switch shows by
    // then.
    const { name, checked } = field
    const send = (isOn: boolean) => inTurn(() => client.command('settings.update', { [name]: isOn }))
    try {
      await send(checked)
    } catch (error) {
      // The browser has already flipped the switch, so a failed command has to flip it back.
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
