import type { Staff } from '../../shared/schemas/people.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { hideFormError, showErrorInForm } from '../shell/form-check.ts'
import { blockAllBut } from '../shell/page-block.ts'
import { roleName } from '../shell/role-name.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { pinPadHtml, resetPinEntry } from './pin-pad.ts'

/** A sheet that asks for a PIN above the operator's work, which then continues. */

interface PinRequest<T> {
  title: string
  /** Shown above the pad. */
  reason: Content
  staff: readonly Staff[]
  submitLabel: string
  /** Throws an error to show in the sheet. The function that it returns runs only if the sheet is still open. */
  verify(staffId: string, pin: string): Promise<() => T>
  cancelError(): Error
}

const LAYER_ID = 'approval-root'

/** Hides events from the page below, except clicks on the PIN pad, which the page handles. */
function addLayerListeners(layer: HTMLElement, submit: () => void, cancel: () => void): void {
  layer.addEventListener('submit', (event) => {
    event.preventDefault()
    event.stopPropagation()
    submit()
  })
  layer.addEventListener('keydown', (event) => {
    event.stopPropagation()
    if (event.key === 'Escape') cancel()
  })
  layer.addEventListener('click', (event) => {
    const target = event.target as Element
    if (!target.matches('.modal-backdrop') && !target.closest('[data-approval-close]')) return
    event.stopPropagation()
    cancel()
  })
}

export function createPinLayer(client: Pick<Client, 'state' | 'errorText'>, page: Document) {
  function pinSheet({ title, reason, staff, submitLabel }: PinRequest<unknown>): Markup {
    const pad = pinPadHtml({
      staff,
      selected: staff.length === 1 ? staff[0]?.id : undefined,
      submitLabel,
      roleName: (role) => roleName(client.state, role),
      between: html`<p class="modal-error" role="alert" hidden></p>`,
    })
    return html`<div class="modal-backdrop is-sheet">
      <section class="modal is-sheet" role="dialog" aria-modal="true" aria-label="${title}">
        <span class="sheet-handle" aria-hidden="true"></span>
        <div class="modal-head"><button type="button" class="icon-button" data-approval-close aria-label="${t('common.cancel')}">${uiIcon('close')}</button><h2>${title}</h2></div>
        <form novalidate><div class="modal-body">${reason}${pad}</div></form>
      </section>
    </div>`
  }

  let cancelOpen: (() => void) | null = null

  /** Rejects the request of the open sheet, whose command would otherwise wait forever. */
  const close = (): void => cancelOpen?.()

  function askPin<T>(request: PinRequest<T>): Promise<T> {
    close()
    const previousFocus = page.activeElement as HTMLElement | null
    const layer = page.createElement('div')
    layer.id = LAYER_ID
    fill(layer, pinSheet(request))
    page.body.append(layer)
    const unblock = blockAllBut(layer)
    const form = layer.querySelector('form') as HTMLFormElement
    const confirm = layer.querySelector('[data-pin-confirm]') as HTMLButtonElement
    form.querySelector<HTMLElement>('[data-pin-input]')?.focus({ preventScroll: true })

    return new Promise((resolve, reject) => {
      const closeLayer = () => {
        cancelOpen = null
        layer.remove()
        unblock()
        previousFocus?.focus?.({ preventScroll: true })
      }
      const cancel = () => {
        closeLayer()
        reject(request.cancelError())
      }

      async function submit(): Promise<void> {
        if (confirm.disabled) return
        const { staffId, pin } = formValues(form)
        hideFormError(form)
        confirm.disabled = true
        try {
          const finish = await request.verify(String(staffId ?? ''), String(pin ?? ''))
          // Closed while the PIN was checked: the request has already been rejected.
          if (!layer.isConnected) return
          closeLayer()
          resolve(finish())
        } catch (error) {
          confirm.disabled = false
          resetPinEntry(form, error)
          showErrorInForm(form, client.errorText(error))
        }
      }

      cancelOpen = cancel
      addLayerListeners(layer, submit, cancel)
    })
  }

  return { askPin, close }
}

export type PinLayer = ReturnType<typeof createPinLayer>
