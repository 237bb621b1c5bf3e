import type { ScanTaker, SheetListeners, SheetOptions, SubmitHandler } from '../app/client.ts'
import { t } from '../i18n.ts'
import { type Content, classes, fill, html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import type { Motion } from './motion.ts'

/** The one layer for every dialog, from a picker to the payment screen. */

/** Time for the sheet to come in before it takes the focus. */
const FOCUS_DELAY = 80
const FIRST_FIELD = 'input:not([type=checkbox]):not([type=hidden]), select, textarea'

export interface Sheets {
  showModal(title: string, body: Content, submit: SubmitHandler | null, options?: SheetOptions): void
  closeModal(): void
  /** The handler of the open sheet, for the form that is being submitted. */
  submitHandler(): SubmitHandler | null
  /** What listens to the fields of the open sheet. */
  listeners(): SheetListeners
  modalName(): string
  takesScan(): ScanTaker | undefined
  modalOpen(): boolean
}

export function createSheets(page: Document, motion: Pick<Motion, 'dropLeaving' | 'modalIn' | 'modalOut'>): Sheets {
  let handler: SubmitHandler | null = null
  let current: SheetOptions = {}
  /** Where the keys, or a scanner, were at work before a sheet came over it. */
  let opener: HTMLElement | null = null
  const layer = () => page.getElementById('modal-root') as HTMLElement

  /** The keyboard stays in the sheet, and goes back to its place afterwards. */
  function cover(on: boolean): void {
    page.getElementById('app')?.toggleAttribute('inert', on)
    if (on) {
      opener = page.activeElement?.matches(':focus-visible') ? (page.activeElement as HTMLElement) : null
      // An Undo from before would change the basket under its payment, or move the line that is being edited.
      for (const offer of page.querySelectorAll('#toasts .has-action')) offer.remove()
      return
    }
    opener?.focus({ preventScroll: true })
    opener = null
  }

  function takeFocus(autofocus: SheetOptions['autofocus']): void {
    const modal = layer().querySelector<HTMLElement>('.modal')
    const typing = modal?.contains(page.activeElement)
    const keyboardWouldCover = page.defaultView?.matchMedia('(pointer: coarse)').matches && !autofocus
    if (!modal || typing || keyboardWouldCover) return
    const first = typeof autofocus === 'string' ? autofocus : FIRST_FIELD
    modal.querySelector<HTMLElement>(first)?.focus()
  }

  function showModal(title: string, body: Content, submit: SubmitHandler | null, options: SheetOptions = {}): void {
    const { kind = 'page', cta, danger, wide, footer } = options
    handler = submit
    current = options
    const open = layer().querySelector('.modal')
    // Drawn again, a sheet stands still.
    const again = open?.ariaLabel === title
    if (!open) cover(true)
    const barAction = kind !== 'dialog' && !cta && footer !== false
    const look = [wide && 'wide', cta && 'cta', barAction && 'bar-action']
    const foot =
      footer !== false &&
      html`<div class="modal-footer">
        <button type="button" class="text-button" data-action="close-modal">${options.cancel ?? t('common.cancel')}</button>${options.beside}
        <button type="submit" class="primary${danger && ' danger'}" ${options.disabled && html`disabled`}>${options.submit ?? t('common.save')}</button>
      </div>`
    motion.dropLeaving()
    fill(
      layer(),
      html`<div class="modal-backdrop is-${kind}">
        <section class="${classes('modal', `is-${kind}`, ...look)}" role="dialog" aria-modal="true" aria-label="${title}">
          <span class="sheet-handle" aria-hidden="true"></span>
          <header class="modal-head">
            <button type="button" class="icon-button" data-action="close-modal" aria-label="${t('common.close')}">${uiIcon('back', 'back-icon')}${uiIcon('close', 'close-icon')}</button>
            <h2>${title}</h2>
          </header>
          <form id="modal-form" novalidate>
            <div class="modal-body"><p id="modal-error" class="modal-error" role="alert" hidden></p>${body}</div>
            ${foot}
          </form>
        </section>
      </div>`,
    )
    const backdrop = layer().firstElementChild
    if (backdrop && !again) motion.modalIn(backdrop, { replacing: open !== null })
    setTimeout(() => takeFocus(options.autofocus), FOCUS_DELAY)
  }

  function closeModal(): void {
    handler = null
    current = {}
    const backdrop = layer().firstElementChild
    if (backdrop) motion.modalOut(backdrop)
    layer().replaceChildren()
    cover(false)
  }

  return {
    showModal,
    closeModal,
    submitHandler: () => handler,
    listeners: () => current,
    modalName: () => current.name ?? '',
    takesScan: () => current.scan,
    modalOpen: () => layer().childElementCount > 0,
  }
}
