import type { Client, SheetOptions } from '../client/client.ts'
import { type Content, classes, html, type Markup } from './html.ts'

/** The amount that a sheet is about, read from across the desk. */
interface Owed {
  label: Content
  amount: Content
  /** What is late of it, in amber. */
  late?: Content
  notes?: readonly Content[]
  look?: 'is-ok' | undefined
}

export const owed = ({ label, amount, late, notes = [], look }: Owed): Markup =>
  html`<div class="${classes('owed', look)}"><small>${label}</small><b class="amount">${amount}</b>${late && html`<span class="is-late">${late}</span>`}${notes.filter(Boolean).map((note) => html`<span>${note}</span>`)}</div>`

interface Deal extends SheetOptions {
  /** Who or what it is about, the amount, and what else can be done: on the right, and first on a phone. */
  side: Content
  /** The one next step, always at the foot. */
  next?: Content
  /** What it is made of: lines, a paper, a history. */
  main: Content
  className?: string
}

/** A sheet about money: what it is made of on the left, what to do about it on the right. */
export function showDeal(client: Pick<Client, 'showModal'>, title: string, deal: Deal): void {
  const { side, next, main, className, ...options } = deal
  const body = html`<div class="${classes('deal', className)}"><div class="deal-side">${side}${next && html`<div class="deal-next">${next}</div>`}</div><div class="deal-main">${main}</div></div>`
  client.showModal(title, body, null, { wide: true, footer: false, ...options })
}
