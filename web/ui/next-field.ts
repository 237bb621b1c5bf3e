const TEXT_FIELDS = 'input:not([type="hidden"], [type="checkbox"], [type="radio"], [type="search"]), select, textarea'
const CONTROLS = 'input:not([type="hidden"], [type="search"]), select, textarea'

type Control = HTMLInputElement

const inSight = ({ disabled, offsetParent }: Control): boolean => !disabled && offsetParent !== null
const controlsOf = ({ form }: Control, kind: string): Control[] => [...(form?.querySelectorAll<Control>(kind) ?? [])]

const nextOf = (field: Control): Control | undefined => {
  const fields = controlsOf(field, TEXT_FIELDS)
  return fields.slice(fields.indexOf(field) + 1).find(inSight)
}

/** A scanner, a keyboard or a phone's OK key ends with Enter: it goes on to the next field and never submits. */
export function focusNextField(field: HTMLInputElement): boolean {
  if (['checkbox', 'radio'].includes(field.type)) return true
  const next = nextOf(field)
  if (next) next.focus()
  else field.blur()
  return true
}

/**
 * Enter in a sheet: it sends one that asks a single thing, or a password at its end. In any other it goes on, at the end
 * to the button that sends, so that nobody sends what they haven't seen. False where the browser may send it.
 */
export function enterGoesOn(field: HTMLInputElement, scans: boolean): boolean {
  const isLast = !nextOf(field)
  const asksOne = controlsOf(field, CONTROLS).filter(inSight).length === 1
  if (asksOne || (isLast && field.type === 'password')) return false
  const submit = field.form?.querySelector<HTMLElement>('[type="submit"]')
  // A scanner would press it with its next code.
  if (isLast && submit && !scans && field.type !== 'checkbox' && field.type !== 'radio') submit.focus()
  else focusNextField(field)
  return true
}
