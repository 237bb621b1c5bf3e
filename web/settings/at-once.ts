import type { Client } from '../client/client.ts'
import { createTurns } from '../device/turns.ts'
import { t } from '../i18n.ts'
import { validationText } from '../shell/form-check.ts'
import { isNumberField, numberFault } from '../ui/number-field.ts'

/** Controls that hold a rule of the shop: each change is sent by itself, and a refused one is taken back. */

/** What the page was drawn with. */
export function putBack(field: HTMLInputElement): void {
  const { options } = field as unknown as Partial<HTMLSelectElement>
  if (options) for (const option of options) option.selected = option.defaultSelected
  else if (field.type === 'checkbox') field.checked = field.defaultChecked
  else field.value = field.defaultValue
}

/** A limit that the field itself states is told by the name of the field. */
function assertWithin(field: HTMLInputElement): void {
  const isWrong = isNumberField(field) && numberFault(field) !== null
  if (isWrong || field.validity.valueMissing) throw new Error(validationText(field))
}

/** One change after the other: the next one builds on what the last has stored. */
export const { inTurn } = createTurns()

/** What a control said when it was changed; the page may be drawn anew before its turn comes. */
export type Said = Readonly<Pick<HTMLInputElement, 'type' | 'checked' | 'value'>>

export type AtOnceClient = Pick<Client, 'render' | 'toast'>

export async function applyAtOnce(
  client: AtOnceClient,
  field: HTMLInputElement,
  send: (said: Said) => Promise<unknown>,
): Promise<void> {
  const said = { type: field.type, checked: field.checked, value: field.value }
  try {
    assertWithin(field)
    await inTurn(() => send(said))
  } finally {
    // What was accepted is drawn anew, and may read otherwise than it was typed.
    putBack(field)
  }
  client.render()
  client.toast(t('settings.applied'))
}
