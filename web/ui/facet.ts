import { type Content, classes, html, type Markup } from './html.ts'
import { uiIcon } from './icons.ts'

interface Facet {
  title: string
  help?: string | undefined
  /** Stays a line even without content. */
  always?: boolean
}

/** A part of a long form, folded to one line with a summary. Without content it shrinks to a chip. */
export function facet({ title, help, always }: Facet, content: Content): Markup {
  const className = classes('facet', !always && 'is-unused')
  return html`<details class="${className}" ${always && html`data-always`}><summary>${uiIcon('plus', 'facet-plus')}<span class="facet-title">${title}</span><span class="facet-note"></span>${uiIcon('expand', 'facet-caret')}</summary><div class="facet-body stack">${
    help && html`<p class="field-group-help">${help}</p>`
  }${content}</div></details>`
}

/**
 * Marks a control whose value, or label while it is on, appears in the summary. `data-on` and `data-off` replace that
 * text.
 */
export const SHOWN_WHEN_FOLDED = { 'data-tells': true }

function controlSummary(control: HTMLInputElement | HTMLSelectElement): string {
  if (control.closest('[hidden]')) return ''
  if (control instanceof HTMLSelectElement) return control.value && (control.selectedOptions[0]?.text ?? '')
  if (control.type !== 'checkbox') return control.value.trim()
  const { on, off = '' } = control.dataset
  if (!control.checked) return off
  if (on !== undefined) return on
  return (control.closest('label')?.querySelector('.switch-label') ?? control.closest('label'))?.textContent ?? ''
}

/** Updates the summary in the closed line of each facet. */
export function updateFacetNotes(form: HTMLElement): void {
  for (const section of form.querySelectorAll<HTMLElement>('.facet')) {
    const controls = section.querySelectorAll<HTMLInputElement>('[data-tells]')
    const summary = [...new Set([...controls].map(controlSummary))].filter(Boolean).join(', ')
    const note = section.querySelector('.facet-note')
    if (note && note.textContent !== summary) note.textContent = summary
    if ('always' in section.dataset) continue
    section.classList.toggle('is-unused', !summary)
  }
}
