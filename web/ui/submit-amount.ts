import { type Content, fill, html, type Markup } from './html.ts'

export const labelWithAmount = (label: Content, amount: string): Markup =>
  html`<span>${label}</span><span class="submit-amount amount">${amount}</span>`

/** Shows the amount on the submit button. An empty text removes it. */
export function setSubmitAmount(form: ParentNode | null, amount: string): void {
  const button = form?.querySelector('button[type="submit"]')
  if (!button) return
  if (!button.querySelector('.submit-amount')) fill(button, labelWithAmount(button.textContent, ''))
  const amountElement = button.querySelector('.submit-amount')
  if (amountElement && amountElement.textContent !== amount) amountElement.textContent = amount
}

/** Keeps the submit button in step with a typed amount. */
export const typedAmountListener = (name: string, money: (amount: number) => string) => ({
  on: `[name="${name}"]`,
  run({ form, value }: HTMLInputElement) {
    setSubmitAmount(form, Number(value) > 0 ? money(Number(value)) : '')
  },
})
