import { html, type Markup } from './html.ts'

/** Offers the full amount as one tap. The field starts empty, since a part of it is as likely. */

export const fullAmountButton = (
  action: string,
  label: string,
  amount: number,
  money: (amount: number) => string,
): Markup =>
  html`<div class="quick-amounts wrap"><button type="button" data-action="${action}" data-id="${amount}"><small>${label}</small> <span class="amount">${money(amount)}</span></button></div>`

export function enterFullAmount(button: HTMLElement): void {
  const field = button.closest('form')?.querySelector<HTMLInputElement>('[name="amount"]')
  if (!field) return
  field.value = button.dataset.id ?? ''
  field.dispatchEvent(new Event('input', { bubbles: true }))
}
