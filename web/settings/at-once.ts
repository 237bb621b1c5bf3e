import type { Client } from '../app/client.ts'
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

export type AtOnceClient = Pick<Client, 'render' | 'toast'>

export async function applyAtOnce(
  client: AtOnceClient,
  field: HTMLInputElement,
  send: () => Promise<unknown>,
): Promise<void> {
  try {
    assertWithin(field)
    await send()
  } finally {
    // What was accepted is drawn anew, and may read otherwise than it was typed.
    putBack(field)
  }
  client.render()
  client.toast(t('settings.applied'))
}

/** Whole amounts as a person lists them; what is no amount is left out. */
export const readAmounts = (text: string): number[] =>
  text
    .replace(/[.\u00a0\u202f]/g, '')
    .split(/[\s,;]+/)
    .map(Number)
    .filter((amount) => Number.isInteger(amount) && amount > 0)
