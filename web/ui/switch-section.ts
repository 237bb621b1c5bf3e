/*
 * Draws a switch with a fieldset after it, and `updateSwitchSection` later applies the switch's
 * state to that fieldset.
 */
import { SHOWN_WHEN_FOLDED } from './facet.ts'
import { switchRow } from './fields.ts'
import { attributes, type Content, html, type Markup } from './html.ts'

interface SwitchSection {
  name: string
  label: string
  help?: string
  checked: boolean
}

/** A switch and the fields that it enables. While it is off, they are hidden and not validated. */
export function switchSection({ name, label, help, checked }: SwitchSection, content: Content): Markup {
  const row = switchRow({ name, label, help, checked, attrs: { 'data-opens': true, ...SHOWN_WHEN_FOLDED } })
  // Must set the same two properties as `updateSwitchSection`, or the first drawing would differ
  // from the state after a tap.
  const sectionAttrs = attributes({ hidden: !checked, disabled: !checked })
  return html`<div class="switches">${row}</div><fieldset class="switched-part stack" ${sectionAttrs}>${content}</fieldset>`
}

export function updateSwitchSection(control: HTMLInputElement): void {
  const section = control.closest('.switches')?.nextElementSibling as HTMLFieldSetElement | null
  // Changes the fieldset in place, so what was typed in it is still there when the switch is
  // turned on again.
  if (section) Object.assign(section, { hidden: !control.checked, disabled: !control.checked })
}
