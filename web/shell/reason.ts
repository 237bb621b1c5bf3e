import { type TextKey, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import type { Markup } from '../ui/html.ts'
import { FieldRefused } from './form-check.ts'

/** Why somebody does what others will ask about later: such a sheet does nothing without it. */

const LONGEST = 300

export const reasonField = (label: string, { value = '', longest = LONGEST } = {}): Markup =>
  field('reason', label, value, 'text', {
    required: true,
    full: true,
    autocomplete: 'off',
    attrs: { maxlength: longest },
  })

export function reasonIn(form: HTMLFormElement, missing: TextKey): string {
  const reason = formText(form, 'reason')
  if (!reason) throw new FieldRefused('reason', t(missing))
  return reason
}
