import { t } from '../i18n.ts'
import { attributes, type Content, classes, html, type Markup } from './html.ts'
import { type IconName, uiIcon } from './icons.ts'
import { type Tone, textButton } from './kit.ts'

/** Rows that a list shows at first and adds with each "Show more". More would slow down every tap. */
export const PAGE_SIZE = 120

/** Says what is missing, and offers the one action that helps. */
export function empty(
  title: Content,
  description: Content = t('list.emptyDefault'),
  { icon = 'inbox', action }: { icon?: IconName; action?: Content } = {},
): Markup {
  return html`<div class="empty">${uiIcon(icon)}<b>${title}</b><p>${description}</p>${action}</div>`
}

const NOTICE_ICONS: Record<Tone | 'info', IconName> = {
  info: 'info',
  ok: 'check',
  warn: 'alert',
  error: 'alert',
  off: 'cloud-off',
}

interface NoticeOptions {
  title?: Content
  /** Buttons under the words. */
  actions?: Content
  icon?: IconName | undefined
  className?: string | undefined
}

/** A line to read before going on, inside a page or a sheet. */
export function notice(content: Content, tone: Tone | 'info' = 'info', options: NoticeOptions = {}): Markup {
  const { title, actions, icon = NOTICE_ICONS[tone], className } = options
  return html`<div class="${classes('notice', `is-${tone}`, className)}" role="${tone === 'error' ? 'alert' : 'note'}">${uiIcon(icon)}<div class="notice-text">${
    title && html`<b>${title}</b>`
  }${content}</div>${actions && html`<div class="notice-actions wrap">${actions}</div>`}</div>`
}

/** Orange means waiting, red failed, green done. */
export const tag = (text: Content, colour?: 'orange' | 'red' | 'green'): Markup =>
  html`<span class="${classes('tag', colour)}">${text}</span>`

/** Has the shape of the content that is loading, so that nothing moves when it arrives. */
export const skeleton = (kind: 'rows' | 'text' = 'rows', count = 4): Markup =>
  html`<div class="skeleton skeleton-${kind} stack" aria-hidden="true">${Array.from({ length: count }, () => html`<i></i>`)}</div>`

/** On a phone, folds the elements that follow it. Hidden on wider screens. */
export const phoneFold = (summary: Content, open = false): Markup =>
  html`<details class="phone-fold" ${open && html`open`}><summary>${summary}${uiIcon('expand')}</summary></details>`

export function searchBox(value: string, placeholder = t('common.search'), id = 'search'): Markup {
  const attrs = attributes({ id, value, placeholder, 'aria-label': placeholder })
  return html`<label class="search">${uiIcon('search')}<input type="search" ${attrs} autocomplete="off" enterkeyhint="search"></label>`
}

/** The text isn't part of the markup, so redrawing leaves the field alone. */
export const pageSearch = (placeholder: string): Markup =>
  html`<div class="toolbar" data-page-search>${searchBox('', placeholder)}</div>`

/** A button for the next rows of a list. Empty if all are drawn. */
export function showMore(total: number, visibleCount: number): Markup | '' {
  if (total <= visibleCount) return ''
  const next = textButton(t('list.showMore', { count: Math.min(PAGE_SIZE, total - visibleCount) }), 'show-more')
  return html`<div class="show-more"><span class="muted">${t('list.ofTotal', { shown: visibleCount, total })}</span>${next}</div>`
}
