const TEXT_FIELDS = 'input:not([type="hidden"], [type="checkbox"], [type="radio"], [type="search"]), select, textarea'

/** A scanner, a keyboard or a phone's OK key ends with Enter: it goes on to the next field and never submits. */
export function focusNextField(field: HTMLInputElement): boolean {
  if (['checkbox', 'radio'].includes(field.type)) return true
  const fields = [...(field.form?.querySelectorAll<HTMLInputElement>(TEXT_FIELDS) ?? [])]
  const next = fields.slice(fields.indexOf(field) + 1).find((other) => !other.disabled && other.offsetParent !== null)
  if (next) next.focus()
  else field.blur()
  return true
}
