import { fill, html } from './html.ts'

/** The button that moves money names it, beside what it does; nothing while there is none yet. */
export function nameAmount(form: ParentNode | null, amount: string): void {
  const button = form?.querySelector('button[type="submit"]')
  if (!button) return
  if (!button.querySelector('.submit-amount')) {
    fill(button, html`<span>${button.textContent}</span><span class="submit-amount amount"></span>`)
  }
  const place = button.querySelector('.submit-amount')
  if (place && place.textContent !== amount) place.textContent = amount
}

/** The same for an amount that is typed. */
export const namesTyped = (name: string, money: (amount: number) => string) => ({
  on: `[name="${name}"]`,
  run({ form, value }: HTMLInputElement) {
    nameAmount(form, Number(value) > 0 ? money(Number(value)) : '')
  },
})
