import { textField } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** A required reason, for actions that may be questioned later. */

const MAX_REASON_LENGTH = 300

export const reasonField = (label: string, { value = '', longest = MAX_REASON_LENGTH } = {}): Markup =>
  textField('reason', label, value, longest, { required: true })
