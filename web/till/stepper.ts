import { roundQuantity } from '../../shared/core/validate.ts'

interface StepperOptions {
  /** Returns the highest allowed quantity. */
  limit?: () => number
  /** Called instead of a step beyond the limit. */
  onLimit?: () => unknown
}

/** Connects the "−" and "+" buttons to the quantity field. Their `data-step` is −1 or 1. */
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
      const smallest = field.min === '' ? Number.NEGATIVE_INFINITY : Number(field.min)
      field.value = String(Math.max(smallest, next))
      field.dispatchEvent(new Event('input', { bubbles: true }))
    })
  }
}
