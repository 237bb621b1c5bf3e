import type { Staff } from '../../shared/schemas/people.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { hideFormError, showInForm } from '../shell/form-check.ts'
import { blockAllBut } from '../shell/page-block.ts'
import { roleName } from '../shell/role-name.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { pinPadHtml, retryPin } from './pin-pad.ts'

/** A PIN that is typed over whatever the operator was doing, which then goes on. */

interface PinAsked<T> {
  title: string
  /** What the PIN is asked for. */
  why: Content
  staff: readonly Staff[]
  submitLabel: string
  /** Throws what shows in the sheet; what it gives runs only while somebody still waits for it. */
  prove(staffId: string, pin: string): Promise<() => T>
  cancelled(): Error
}

const LAYER = 'approval-root'

/** The page under the sheet hears nothing of what happens here, but for the pad's own keys. */
function listen(layer: HTMLElement, submit: () => void, cancel: () => void): void {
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
  function sheet({ title, why, staff, submitLabel }: PinAsked<unknown>): Markup {
    const pad = pinPadHtml({
      staff,
      selected: staff.length === 1 ? staff[0]?.id : undefined,
      submitLabel,
      roleName: (role) => roleName(client.state, role),
      between: html`<p class="modal-error" role="alert" hidden></p>`,
    })
    return html`<div class="modal-backdrop is-sheet">
      <section class="modal is-sheet approval-sheet" role="dialog" aria-modal="true" aria-label="${title}">
        <span class="sheet-handle" aria-hidden="true"></span>
        <div class="modal-head"><button type="button" class="icon-button" data-approval-close aria-label="${t('common.cancel')}">${uiIcon('close')}</button><h2>${title}</h2></div>
        <form novalidate><div class="modal-body">${why}${pad}</div></form>
      </section>
    </div>`
  }

  let cancelOpen: (() => void) | null = null

  /** Whoever waits for the open sheet is told, else their command would wait for ever. */
  const close = (): void => cancelOpen?.()

  function askPin<T>(asked: PinAsked<T>): Promise<T> {
    close()
    const before = page.activeElement as HTMLElement | null
    const layer = page.createElement('div')
    layer.id = LAYER
    fill(layer, sheet(asked))
    page.body.append(layer)
    const uncover = blockAllBut(layer)
    const form = layer.querySelector('form') as HTMLFormElement
    const confirm = layer.querySelector('[data-pin-confirm]') as HTMLButtonElement
    form.querySelector<HTMLElement>('[data-pin-input]')?.focus({ preventScroll: true })

    return new Promise((resolve, reject) => {
      const end = () => {
        cancelOpen = null
        layer.remove()
        uncover()
        before?.focus?.({ preventScroll: true })
      }
      const cancel = () => {
        end()
        reject(asked.cancelled())
      }

      async function submit(): Promise<void> {
        if (confirm.disabled) return
        const { staffId, pin } = formValues(form)
        hideFormError(form)
        confirm.disabled = true
        try {
          const proven = await asked.prove(String(staffId ?? ''), String(pin ?? ''))
          // Closed while the PIN was checked: the command was refused already.
          if (!layer.isConnected) return
          end()
          resolve(proven())
        } catch (error) {
          confirm.disabled = false
          retryPin(form, error)
          showInForm(form, client.errorText(error))
        }
      }

      cancelOpen = cancel
      listen(layer, submit, cancel)
    })
  }

  return { askPin, close }
}

export type PinLayer = ReturnType<typeof createPinLayer>
