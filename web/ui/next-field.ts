const TEXT_FIELDS = 'input:not([type="hidden"], [type="checkbox"], [type="radio"], [type="search"]), select, textarea'
const CONTROLS = 'input:not([type="hidden"], [type="search"]), select, textarea'

type Control = HTMLInputElement

const isVisible = ({ disabled, offsetParent }: Control): boolean => !disabled && offsetParent !== null
const controlsInForm = ({ form }: Control, selector: string): Control[] => [
  ...(form?.querySelectorAll<Control>(selector) ?? []),
]

const nextField = (field: Control): Control | undefined => {
  const fields = controlsInForm(field, TEXT_FIELDS)
  return fields.slice(fields.indexOf(field) + 1).find(isVisible)
}

/**
 * Scanners and phones end an entry with Enter: it moves to the next field and never submits. Always returns true, since
 * the key is handled.
 */
export function focusNextField(field: HTMLInputElement): boolean {
  if (['checkbox', 'radio'].includes(field.type)) return true
  const next = nextField(field)
  if (next) next.focus()
  else field.blur()
  return true
}

/**
 * Handles Enter in a sheet. Returns false if the browser may submit: for a single field, or a password at the end.
 * Otherwise it moves on, and from the last field to the submit button, so that nothing is sent unseen.
 */
export function handleEnter(field: HTMLInputElement, takesScans: boolean): boolean {
  const isLast = !nextField(field)
  const isOnlyControl = controlsInForm(field, CONTROLS).filter(isVisible).length === 1
  if (isOnlyControl || (isLast && field.type === 'password')) return false
  const submit = field.form?.querySelector<HTMLElement>('[type="submit"]')
  // The Enter after the next scanned code would press it.
  if (isLast && submit && !takesScans && field.type !== 'checkbox' && field.type !== 'radio') submit.focus()
  else focusNextField(field)
  return true
}
