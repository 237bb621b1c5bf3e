/*
 * Draws a list row with minus and plus buttons around a number; it keeps no state, so the handler
 * of `action` has to change the value and draw the row again.
 */
import { formatNumber, t } from '../i18n.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { listRow } from '../ui/kit.ts'

export interface StepRow {
  id: string
  title: Content
  subtitle: Content
  action: string
  value: number
  max: number
  /** The least that stays chosen. */
  min?: number
}

/** A line of which some part is taken: nothing moves under the finger that steps. */
export function stepRow({ id, title, subtitle, action, value, max, min = 0 }: StepRow): Markup {
  // The handler learns the line from `data-id` and the direction from `data-step`.
  const button = (label: string, icon: IconName, step: 1 | -1, disabled: boolean) =>
    html`<button type="button" ${attributes({ 'aria-label': label, 'data-action': action, 'data-id': id, 'data-step': step, disabled })}>${uiIcon(icon)}</button>`
  // At 0 of 3 only plus works, and at 3 of 3 only minus.
  const steps = html`<span class="stepper">${button(t('pos.decrease'), 'minus', -1, value <= min)}<b>${formatNumber(value)}</b>${button(t('pos.increase'), 'plus', 1, value >= max)}</span>`
  return listRow({ title, subtitle, trailing: steps, className: value > 0 ? 'step-row chosen' : 'step-row' })
}
