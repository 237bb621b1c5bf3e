import type { Client, SheetOptions } from '../client/client.ts'
import { type Content, classes, html, type Markup } from './html.ts'

/** The large amount at the top of a sheet, readable from across the desk. */
interface HeadlineAmount {
  label: Content
  amount: Content
  /** The overdue part of it. */
  late?: Content
  notes?: readonly Content[]
  look?: 'is-ok' | undefined
}

export const headlineAmount = ({ label, amount, late, notes = [], look }: HeadlineAmount): Markup =>
  html`<div class="${classes('owed', look)}"><small>${label}</small><b class="amount">${amount}</b>${late && html`<span class="is-late">${late}</span>`}${notes.filter(Boolean).map((note) => html`<span>${note}</span>`)}</div>`

interface MoneySheet extends SheetOptions {
  /** Customer, amount and further actions: on the right, or at the top on a phone. */
  side: Content
  /** The main button, always at the bottom. */
  next?: Content
  /** Lines, a document or a history. */
  main: Content
  className?: string
}

/** Opens a sheet with details on the left, and the amount and its actions on the right. */
export function showMoneySheet(client: Pick<Client, 'showModal'>, title: string, sheet: MoneySheet): void {
  const { side, next, main, className, ...options } = sheet
  const body = html`<div class="${classes('deal', className)}"><div class="deal-side">${side}${next && html`<div class="deal-next">${next}</div>`}</div><div class="deal-main">${main}</div></div>`
  client.showModal(title, body, null, { wide: true, footer: false, ...options })
}
