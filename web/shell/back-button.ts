import type { PageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { fill, html } from '../ui/html.ts'
import { isCovered } from './covered.ts'
import type { Sheets } from './sheets.ts'

export interface BackDeps {
  page: Document
  memory: PageMemory
  sheets: Sheets
  /** Nobody is signed in, or the till waits for a PIN. */
  closed(): boolean
  fallbackView(): string
  /** Leads from the page to what stood in its place before, and answers false where nothing did. */
  uncover(): boolean
  /** Runs an action as a tap on its button would. */
  act(action: string, id?: string): void
}

/** The Android back button: it closes what lies on top, and answers false where the app may leave. */
export function createBackButton({ page, memory, sheets, closed, fallbackView, uncover, act }: BackDeps) {
  /** Money may be on the counter already, so a payment is left only with a second press. */
  function confirmLeavingPayment(): boolean {
    const body = page.querySelector('#modal-root .modal-body')
    if (!body?.querySelector('#payment-rows') || body.querySelector('.back-confirm')) return false
    const notice = page.createElement('div')
    notice.className = 'notice back-confirm'
    notice.setAttribute('role', 'alert')
    fill(
      notice,
      html`<p class="notice-text">${t('back.paymentConfirm')}</p><div class="notice-actions wrap"><button type="button" class="ghost" data-action="back-stay">${t('back.paymentStay')}</button><button type="button" class="text-button danger" data-action="close-modal">${t('back.paymentLeave')}</button></div>`,
    )
    body.prepend(notice)
    body.scrollTop = 0
    notice.querySelector('button')?.focus()
    return true
  }

  function closeTop(): void {
    const layer = [...page.querySelectorAll<HTMLElement>('#modal-root [data-back]')].at(-1)
    if (layer) layer.click()
    else if (page.querySelector('#modal-form [data-close-step="review"], #modal-form[data-close-step="review"]')) {
      act('close-shift-edit')
    } else if (sheets.asksToLeave() || !confirmLeavingPayment()) act('close-modal')
  }

  return function handleBack(): boolean {
    if (memory.busy || isCovered(page)) return true
    if (sheets.modalOpen()) closeTop()
    else if (closed()) return false
    else if (memory.basketExpanded) act('collapse-basket')
    else if (memory.navOpen) act('toggle-nav')
    else if (uncover()) return true
    else if (memory.view !== fallbackView()) act('navigate', fallbackView())
    else return false
    return true
  }
}

/**
 * The browser's own Back does what the button of the app does. It leaves the page only from the till itself, and never
 * without a word while something typed would be lost.
 */
export function followBrowserBack(view: Window, handleBack: () => boolean, holdsTyped: () => boolean): void {
  const { history } = view
  /** A place in front of the page, which Back takes away instead of the page. */
  const standBefore = () => {
    if (history.state?.inShop !== true) history.pushState({ inShop: true }, '')
  }
  view.addEventListener('popstate', () => {
    if (handleBack()) standBefore()
  })
  // Browsers pass over a place that was made while nobody touched the page.
  for (const type of ['click', 'keydown']) view.addEventListener(type, standBefore, true)
  view.addEventListener('beforeunload', (event) => {
    if (holdsTyped()) event.preventDefault()
  })
}
