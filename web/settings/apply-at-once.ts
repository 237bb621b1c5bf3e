import type { Client } from '../client/client.ts'
import { createTurns } from '../device/turns.ts'
import { t } from '../i18n.ts'
import { validationText } from '../shell/form-check.ts'
import { isNumberField, numberFault } from '../ui/number-field.ts'

/** Settings without a Save button: each change is sent at once, and undone if it is refused. */

/** Restores the value that the page was drawn with. */
export function resetField(field: HTMLInputElement): void {
  const { options } = field as unknown as Partial<HTMLSelectElement>
  if (options) for (const option of options) option.selected = option.defaultSelected
  else if (field.type === 'checkbox') field.checked = field.defaultChecked
  else field.value = field.defaultValue
}

/** The error names the field and its limit. */
function assertValid(field: HTMLInputElement): void {
  const isWrong = isNumberField(field) && numberFault(field) !== null
  if (isWrong || field.validity.valueMissing) throw new Error(validationText(field))
}

/** Sends changes one after the other, since each builds on what the last one has stored. */
export const { inTurn } = createTurns()

/** The state of a control when it was changed: the page may be redrawn before the change is sent. */
export type ControlValue = Readonly<Pick<HTMLInputElement, 'type' | 'checked' | 'value'>>

export type AtOnceClient = Pick<Client, 'render' | 'toast'>

/**
 * Sends the change of a field, and redraws the page. If it's invalid or refused, the field gets its old value back, and
 * the error is thrown.
 */
export async function applyAtOnce(
  client: AtOnceClient,
  field: HTMLInputElement,
  send: (snapshot: ControlValue) => Promise<unknown>,
): Promise<void> {
  const snapshot = { type: field.type, checked: field.checked, value: field.value }
  try {
    assertValid(field)
    await inTurn(() => send(snapshot))
  } finally {
    // Undoes a refused change. An accepted one is redrawn below, perhaps written differently than it was typed.
    resetField(field)
  }
  client.render()
  client.toast(t('settings.applied'))
}
