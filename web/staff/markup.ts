/*
 * Builds the attributes and buttons by which the staff pages name an action and the record it
 * applies to.
 */
import { type Attributes, attributes, type Content, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { Button } from '../ui/kit.ts'

/** The attributes by which a button runs an action of the staff pages. */
export const staffAction = (action: string, id = ''): Markup =>
  attributes({ 'data-action': 'staff', 'data-staff-action': action, 'data-id': id })

interface StaffButton {
  /**
   * May be undefined, in which case the default of staffAction makes it an empty string.
   */
  id?: string | undefined
  icon?: IconName
  attrs?: Attributes
}

export const staffButton = (
  kind: string,
  label: Content,
  action: string,
  { id, icon, attrs }: StaffButton = {},
): Button =>
  new Button(
    html`<button type="button" class="${kind}" ${staffAction(action, id)} ${attributes(attrs)}>${icon && uiIcon(icon)}${label}</button>`,
    kind,
  )
