import { formatNumber, t } from '../i18n.ts'
import type { Content, Markup } from './html.ts'
import { listRow, stepper } from './kit.ts'

interface StepRow {
  id: string
  title: Content
  subtitle: Content
  action: string
  value: number
  max: number
  min?: number
}

/** A row with a stepper for how many of it are chosen. Its layout stays the same while stepping. */
export function stepRow({ id, title, subtitle, action, value, max, min = 0 }: StepRow): Markup {
  const button = (label: string, step: 1 | -1, disabled: boolean) => {
    return { action, label, attrs: { 'data-step': step, disabled } }
  }
  const steps = stepper({
    value: formatNumber(value),
    id,
    less: button(t('pos.decrease'), -1, value <= min),
    more: button(t('pos.increase'), 1, value >= max),
  })
  return listRow({ title, subtitle, trailing: steps, className: value > 0 ? 'step-row chosen' : 'step-row' })
}
