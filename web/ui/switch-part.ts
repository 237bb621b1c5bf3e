/*
 * Draws a switch followed by a fieldset that starts out matching it, and `syncPart` brings the two
 * back in step after the switch changes.
 */
import { TELLS } from './facet.ts'
import { switchRow } from './fields.ts'
import { attributes, type Content, html, type Markup } from './html.ts'

/** A switch with what it opens: while it is off, that is neither seen nor checked. */
interface SwitchPart {
  name: string
  label: string
  help?: string
  checked: boolean
}

export function switchPart({ name, label, help, checked }: SwitchPart, inside: Content): Markup {
  const row = switchRow({ name, label, help, checked, attrs: { 'data-opens': true, ...TELLS } })
  // Hiding alone would leave a required field to block the form; a disabled fieldset exempts its
  // fields from validation and submission.
  const part = attributes({ hidden: !checked, disabled: !checked })
  return html`<div class="switches">${row}</div><fieldset class="switched-part stack" ${part}>${inside}</fieldset>`
}

export function syncPart(control: HTMLInputElement): void {
  // Relies on the fieldset coming directly after `.switches` in the markup.
  const part = control.closest('.switches')?.nextElementSibling as HTMLFieldSetElement | null
  if (part) Object.assign(part, { hidden: !control.checked, disabled: !control.checked })
}
