import { roundQuantity } from '../../shared/core/validate.ts'

interface StepperOptions {
  /** The highest quantity that may be reached. */
  limit?: () => number
  /** Says why a step was refused. */
  onLimit?: () => unknown
}

/** Wires the "−" and "+" buttons beside the quantity of a sheet: their `data-step` is −1 or 1. */
export function mountStepper(form: HTMLFormElement, { limit, onLimit }: StepperOptions = {}): void {
  for (const button of form.querySelectorAll<HTMLElement>('[data-step]')) {
    button.addEventListener('click', () => {
      const field = form.elements.namedItem('quantity') as HTMLInputElement | null
      if (!field) return
      const step = Number(button.dataset.step)
      const next = roundQuantity((Number(field.value) || 0) + step)
      if (step > 0 && limit && next > limit()) {
        onLimit?.()
        return
      }
      const least = field.min === '' ? Number.NEGATIVE_INFINITY : Number(field.min)
      field.value = String(Math.max(least, next))
      field.dispatchEvent(new Event('input', { bubbles: true }))
    })
  }
}
