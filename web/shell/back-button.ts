import type { PageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { fill, html } from '../ui/html.ts'
import { isPageBlocked } from './page-block.ts'
import type { Sheets } from './sheets.ts'

export interface BackDeps {
  document: Document
  page: PageMemory
  sheets: Sheets
  /** True while nobody is signed in, or a PIN is needed. */
  isLocked(): boolean
  fallbackView(): string
  /** Returns from a core page to what replaces it in this shop. False if nothing does. */
  showReplacement(): boolean
  act(action: string, id?: string): void
}

/** Handles the Android back button: closes the top layer, or returns false if the app may exit. */
export function createBackButton({ document, page, sheets, isLocked, fallbackView, showReplacement, act }: BackDeps) {
  /**
   * Leaving a payment takes a second press, since the guest may already have paid. Returns true if this was the first.
   */
  function warnBeforeLeavingPayment(): boolean {
    const body = document.querySelector('#modal-root .modal-body')
    if (!body?.querySelector('#payment-rows') || body.querySelector('.back-confirm')) return false
    const notice = document.createElement('div')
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

  function closeTopLayer(): void {
    // A question hides the sheet below it.
    const layer = [...document.querySelectorAll<HTMLElement>('#modal-root > :not([aria-hidden]) [data-back]')].at(-1)
    if (layer) layer.click()
    else if (document.querySelector('#modal-form [data-close-step="review"], #modal-form[data-close-step="review"]')) {
      act('close-shift-edit')
    } else if (sheets.asksToLeave() || !warnBeforeLeavingPayment()) act('close-modal')
  }

  /** On a phone, settings and reports have a list, and an arrow that returns to it. */
  function returnToList(): boolean {
    const arrow = document.querySelector<HTMLElement>('main .app-bar-leading')
    if (!arrow?.offsetParent) return false
    arrow.click()
    return true
  }

  return function handleBack(): boolean {
    if (page.busy || isPageBlocked(document)) return true
    if (sheets.modalOpen()) closeTopLayer()
    else if (isLocked()) return false
    else if (page.basketExpanded) act('collapse-basket')
    else if (page.navOpen) act('toggle-nav')
    else if (showReplacement() || returnToList()) return true
    else if (page.view !== fallbackView()) act('navigate', fallbackView())
    else return false
    return true
  }
}

/**
 * Makes the browser's Back act like the app's. It leaves the page only from the till, and warns first about unsaved
 * input.
 */
export function followBrowserBack(view: Window, handleBack: () => boolean, hasUnsaved: () => boolean): void {
  const { history } = view
  /** A history entry for Back to remove instead of the page. */
  const pushGuardEntry = () => {
    if (history.state?.inShop !== true) history.pushState({ inShop: true }, '')
  }
  view.addEventListener('popstate', () => {
    if (handleBack()) pushGuardEntry()
  })
  // Browsers skip history entries that were added without user interaction.
  for (const type of ['click', 'keydown']) view.addEventListener(type, pushGuardEntry, true)
  let isRestored = false
  view.addEventListener('beforeunload', (event) => {
    if (hasUnsaved() && !isRestored) event.preventDefault()
  })
  // Safari brings a page back as it was left: signed in, though the till was locked since, and with a basket that may be
  // sold.
  view.addEventListener('pageshow', ({ persisted }) => {
    if (!persisted) return
    isRestored = true
    view.document.body.hidden = true
    view.location.reload()
  })
}
