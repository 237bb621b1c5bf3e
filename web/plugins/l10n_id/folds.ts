import { type Content, html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'

export type Fold = (name: string, title: string, tells: string, content: Content) => Markup

/** What rarely changes: one line that says what it holds. It stays open while what is in it changes. */
export function createFolds(document: Document): Fold {
  const isOpen = (name: string) => document.querySelector<HTMLDetailsElement>(`details.tax-${name}`)?.open === true

  return (name, title, tells, content) =>
    html`<details class="panel tax-fold tax-${name}" ${isOpen(name) && html`open`}><summary><b>${title}</b><span>${tells}</span>${uiIcon('expand')}</summary>${content}</details>`
}
