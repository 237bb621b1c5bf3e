import { textField } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** Why somebody does what others will ask about later: such a sheet does nothing without it. */

const LONGEST = 300

export const reasonField = (label: string, { value = '', longest = LONGEST } = {}): Markup =>
  textField('reason', label, value, longest, { required: true })
