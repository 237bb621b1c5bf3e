import { type Content, html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'

export type Fold = (name: string, title: string, summary: string, content: Content) => Markup

/**
 * Creates collapsible panels for things that rarely change. A panel that is open stays open when the page is drawn
 * again.
 */
export function createFolds(document: Document): Fold {
  const isOpen = (name: string) => document.querySelector<HTMLDetailsElement>(`details.tax-${name}`)?.open === true

  return (name, title, summary, content) =>
    html`<details class="panel tax-fold tax-${name}" ${isOpen(name) && html`open`}><summary><b>${title}</b><span>${summary}</span>${uiIcon('expand')}</summary>${content}</details>`
}
