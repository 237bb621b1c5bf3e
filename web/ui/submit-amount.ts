import { type Content, fill, html, type Markup } from './html.ts'

/** What a button does, and the money that it moves. */
export const withAmount = (label: Content, amount: string): Markup =>
  html`<span>${label}</span><span class="submit-amount amount">${amount}</span>`

/** The button that moves money names it, beside what it does; nothing while there is none yet. */
export function nameAmount(form: ParentNode | null, amount: string): void {
  const button = form?.querySelector('button[type="submit"]')
  if (!button) return
  if (!button.querySelector('.submit-amount')) fill(button, withAmount(button.textContent, ''))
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
