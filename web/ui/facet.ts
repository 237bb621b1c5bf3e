import { type Content, classes, html, type Markup } from './html.ts'
import { uiIcon } from './icons.ts'

/** A part of a long form, folded to one line that tells what it holds; empty, it is only a chip that offers it. */

interface Facet {
  title: string
  help?: string | undefined
  /** Stays a line even while it holds nothing. */
  always?: boolean
}

export function facet({ title, help, always }: Facet, inside: Content): Markup {
  const look = classes('facet', !always && 'is-unused')
  return html`<details class="${look}" ${always && html`data-always`}><summary>${uiIcon('plus', 'facet-plus')}<span class="facet-title">${title}</span><span class="facet-note"></span>${uiIcon('expand', 'facet-caret')}</summary><div class="facet-body stack">${
    help && html`<p class="field-group-help">${help}</p>`
  }${inside}</div></details>`
}

/**
 * On a control that speaks for its facet: with its value, or with its label while it is on. `data-on` and `data-off`
 * say something else.
 */
export const TELLS = { 'data-tells': true }

function wordsOf(control: HTMLInputElement | HTMLSelectElement): string {
  if (control.closest('[hidden]')) return ''
  if (control instanceof HTMLSelectElement) return control.value && (control.selectedOptions[0]?.text ?? '')
  if (control.type !== 'checkbox') return control.value.trim()
  const { on, off = '' } = control.dataset
  if (!control.checked) return off
  if (on !== undefined) return on
  return (control.closest('label')?.querySelector('.switch-label') ?? control.closest('label'))?.textContent ?? ''
}

/** Writes into the closed line of each facet what its controls say now. */
export function tellFacets(form: HTMLElement): void {
  for (const one of form.querySelectorAll<HTMLElement>('.facet')) {
    const controls = one.querySelectorAll<HTMLInputElement>('[data-tells]')
    const words = [...new Set([...controls].map(wordsOf))].filter(Boolean).join(', ')
    const note = one.querySelector('.facet-note')
    if (note && note.textContent !== words) note.textContent = words
    if ('always' in one.dataset) continue
    one.classList.toggle('is-unused', !words)
  }
}
