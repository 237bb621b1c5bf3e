import { html, type Markup } from './html.ts'

/** All of a sum in one tap, where a part of it is as likely: nothing stands in the field before somebody says how much. */

export const wholeAmount = (action: string, label: string, amount: number, money: (amount: number) => string): Markup =>
  html`<div class="quick-amounts wrap"><button type="button" data-action="${action}" data-id="${amount}"><small>${label}</small> <span class="amount">${money(amount)}</span></button></div>`

/** Puts it into the amount of the same sheet. */
export function typeWhole(button: HTMLElement): void {
  const field = button.closest('form')?.querySelector<HTMLInputElement>('[name="amount"]')
  if (!field) return
  field.value = button.dataset.id ?? ''
  field.dispatchEvent(new Event('input', { bubbles: true }))
}
