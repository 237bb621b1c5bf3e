import { t } from '../i18n.ts'
import { type Content, html } from '../ui/html.ts'
import { appBar } from '../ui/kit.ts'
import { BACK_BUTTON, type Layer, openLayer } from './layer.ts'

/** A form above the open sheet, which stays unchanged below. */

interface FormLayer {
  id: string
  title: string
  subtitle?: string
  body: Content
  /** Undefined if there is nothing to send, or a tap inside answers. */
  submit?: string
  danger?: boolean
  /** Closes the layer unless it throws. */
  send?(form: HTMLFormElement): unknown
  errorText(error: unknown): string
}

export function openFormLayer(page: Document, options: FormLayer): Layer {
  const { id, title, subtitle, body, submit, danger, send, errorText } = options
  const button = submit && html`<button type="submit" class="primary${danger && ' danger'}">${submit}</button>`
  const layer = openLayer(
    page,
    html`<section id="${id}" class="qris-screen left-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${title}">
      ${appBar({ title, subtitle, leading: { label: t('common.close'), attrs: { 'data-layer-close': true, ...BACK_BUTTON } } })}
      <form class="left-body resolve-form stack loose" novalidate>${body}<p class="form-problem" role="alert" hidden></p>${button}</form></section>`,
  )
  layer.root.addEventListener('click', ({ target }) => {
    if ((target as Element).closest('[data-layer-close]')) layer.close()
  })

  let isSending = false
  layer.root.addEventListener('submit', async (event) => {
    event.preventDefault()
    // Keeps the event from the page's own submit handler.
    event.stopPropagation()
    const problem = layer.root.querySelector<HTMLElement>('.form-problem')
    if (isSending || !problem) return
    isSending = true
    problem.hidden = true
    try {
      await send?.(event.target as HTMLFormElement)
      layer.close()
    } catch (error) {
      problem.textContent = errorText(error)
      problem.hidden = false
    } finally {
      isSending = false
    }
  })
  return layer
}
