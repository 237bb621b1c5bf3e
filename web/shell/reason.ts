import { field } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** Why somebody does what others will ask about later: such a sheet does nothing without it. */

const LONGEST = 300

export const reasonField = (label: string, { value = '', longest = LONGEST } = {}): Markup =>
  field('reason', label, value, 'text', {
    required: true,
    full: true,
    autocomplete: 'off',
    attrs: { maxlength: longest },
  })
