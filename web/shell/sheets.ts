import type { SheetOptions, SubmitHandler } from '../client/client.ts'
import { t } from '../i18n.ts'
import { afterPaint } from '../ui/after-paint.ts'
import { isDateField } from '../ui/date-field.ts'
import { type Content, classes, factLine, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { primary } from '../ui/kit.ts'
import { hasTouchInput } from '../ui/page-focus.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { FIELD_SELECTOR, type FieldElement, isEdited } from '../ui/typed-fields.ts'
import type { Motion } from './motion.ts'

/** Opens all sheets and dialogs, from a picker to the payment screen. */

/** Lets the sheet's animation start first. */
const FOCUS_DELAY_MS = 80
const FIRST_FIELD = 'input:not([type=checkbox]):not([type=hidden]), select, textarea'

/** Fields that need no warning before their text is lost. */
const DISPOSABLE_FIELDS = '[type="search"], [type="password"], [type="file"], [data-pin-input], [data-line-search]'

interface OpenSheet {
  title: string
  handler: SubmitHandler | null
  options: SheetOptions
  backdrop: Element | null
  /** Fields that the user changed, and lists that got other rows. */
  touched: Set<Element>
  /** Redrawn after the user had typed something. */
  redrawn: boolean
  /** The element to focus again when the sheet above closes. */
  focused: HTMLElement | null
}

export function createSheets(page: Document, motion: Pick<Motion, 'dropLeaving' | 'modalIn' | 'modalOut'>) {
  /** The topmost sheet is last. */
  const sheetStack: OpenSheet[] = []
  /** The page element to focus again after the last sheet closes. */
  let opener: HTMLElement | null = null
  let isPageCovered = false
  const layer = () => page.getElementById('modal-root') as HTMLElement
  const topSheet = () => sheetStack.at(-1)

  const focusedElement = (selector: string): HTMLElement | null =>
    page.activeElement?.matches(selector) ? (page.activeElement as HTMLElement) : null

  function setPageCovered(isCovered: boolean): void {
    isPageCovered = isCovered
    if (isCovered) {
      opener = focusedElement(':focus-visible')
      focusedElement('#app *')?.blur()
      // Undo would change the basket during its payment, or move the line being edited.
      for (const offer of page.querySelectorAll('#toasts .has-action')) offer.remove()
      return
    }
    if (opener || !hasTouchInput(page)) updateInert()
    else uncoverAfterPaint()
    opener?.focus({ preventScroll: true })
    opener = null
  }

  /**
   * Makes the page inert or active. Called after the sheet's animation has started, because the browser recomputes all
   * styles.
   */
  const updateInert = () => page.getElementById('app')?.toggleAttribute('inert', isPageCovered)

  function uncoverAfterPaint(): void {
    afterPaint(updateInert)
    // Don't lose a tap or key press that comes earlier.
    for (const type of ['pointerdown', 'keydown'])
      page.addEventListener(type, updateInert, { capture: true, once: true })
  }

  function focusSheet(autofocus: SheetOptions['autofocus']): void {
    const modal = layer().querySelector<HTMLElement>('.modal')
    const typing = modal?.contains(page.activeElement)
    const keyboardWouldCover = hasTouchInput(page) && !autofocus
    if (!modal || typing || keyboardWouldCover) return
    const first = typeof autofocus === 'string' ? autofocus : '[data-line-search]'
    const fields = [...modal.querySelectorAll<HTMLElement>(FIRST_FIELD)]
    // Styles hide the fields that a shop doesn't need.
    const field = modal.querySelector<HTMLElement>(first) ?? fields.find(({ offsetParent }) => offsetParent !== null)
    if (!field)
      modal.tabIndex = -1
      // Without a field, focus the sheet itself: it is read aloud, and its buttons come next. Scroll only to fields,
      // since the text above a button should be read first.
    ;(field ?? modal).focus({ preventScroll: !field?.matches(FIELD_SELECTOR) })
  }

  // ---------- what is typed ----------

  function noteChange(event: Event): void {
    const element = event.target as HTMLElement
    const isField = element.matches(FIELD_SELECTOR)
    // Code also changes fields, which doesn't count. For lists and date fields, events from code stand for the user's
    // changes.
    if ((isField && !event.isTrusted && !isDateField(element)) || element.matches(DISPOSABLE_FIELDS)) return
    sheetStack.find(({ backdrop }) => backdrop?.contains(element))?.touched.add(element)
  }

  const isUnsaved = (element: Element): boolean =>
    !element.isConnected || !element.matches(FIELD_SELECTOR) || isEdited(element as FieldElement)

  const isChoice = (element: Element): boolean => element.matches('[type="checkbox"], [type="radio"]')

  /** Sheets without a submit handler save changes at once. */
  const hasUnsavedChanges = ({ handler, touched, redrawn, options }: OpenSheet): boolean =>
    handler !== null &&
    options.safeToLeave !== true &&
    (redrawn ||
      [...touched].some((element) => isUnsaved(element) && !(options.safeToLeave === 'choices' && isChoice(element))))

  const hasUnsaved = () => sheetStack.some(hasUnsavedChanges)

  function markSaved(): void {
    const sheet = topSheet()
    if (!sheet || sheet.options.hasSteps) return
    sheet.redrawn = false
    for (const element of sheet.touched) if (!element.isConnected) sheet.touched.delete(element)
  }

  // ---------- coming and going ----------

  function sheetMarkup(title: string, body: Content, options: SheetOptions, isOnTop: boolean): Markup {
    const { kind = 'page', cta, danger, wide, footer } = options
    const classNames = [wide && 'wide', cta && 'cta']
    const submit = options.submit ?? t('common.save')
    const buttons =
      footer === false
        ? // Dialogs have no close icon, so a message needs a button.
          kind === 'dialog' && primary(options.submit ?? t('common.close'), 'close-modal')
        : html`<button type="button" class="text-button" data-action="close-modal">${options.cancel ?? t('common.cancel')}</button>${options.footerContent}
        <button type="submit" class="primary${danger && ' danger'}" ${options.disabled && html`disabled`}>${options.amount === undefined ? submit : labelWithAmount(submit, options.amount)}</button>`
    const foot = buttons && html`<div class="modal-footer">${buttons}</div>`
    return html`<div class="${classes('modal-backdrop', `is-${kind}`, isOnTop && 'is-over', options.nonModal && 'is-aside')}">
        <section class="${classes('modal', `is-${kind}`, ...classNames)}" role="dialog" aria-modal="${String(!options.nonModal)}" aria-label="${title}">
          <span class="sheet-handle" aria-hidden="true"></span>
          <div class="modal-head">
            <button type="button" class="icon-button" data-action="close-modal" aria-label="${t('common.close')}">${uiIcon('back', 'back-icon')}${uiIcon('close', 'close-icon')}</button>
            <h2>${factLine(title)}</h2>
          </div>
          <form id="modal-form" novalidate>
            <div class="modal-body"><p id="modal-error" class="modal-error" role="alert" hidden></p>${body}</div>
            ${foot}
          </form>
        </section>
      </div>`
  }

  /** A sheet below a question stays visible, but inactive. */
  function setInactive({ backdrop }: OpenSheet, isInactive: boolean): void {
    backdrop?.toggleAttribute('inert', isInactive)
    if (isInactive) backdrop?.setAttribute('aria-hidden', 'true')
    else backdrop?.removeAttribute('aria-hidden')
  }

  function notifyClosed(closed: readonly OpenSheet[]): void {
    for (const { options } of closed) options.onClose?.()
  }

  function openSheet(
    title: string,
    body: Content,
    handler: SubmitHandler | null,
    options: SheetOptions,
    isOnTop: boolean,
  ): void {
    const previous = topSheet()
    const coversPage = !options.nonModal
    if (coversPage !== (previous !== undefined && !previous.options.nonModal)) setPageCovered(coversPage)
    motion.dropLeaving()
    // A redrawn sheet keeps its scroll position and focus.
    const isRedraw = previous?.title === title && !isOnTop
    const redrawn = isRedraw && hasUnsavedChanges(previous)
    const focused = page.activeElement as HTMLElement | null
    const focusedId = isRedraw && previous.backdrop?.contains(focused) ? focused?.id : ''
    const scrolled = isRedraw ? previous.backdrop?.querySelector('.modal-body')?.scrollTop : 0
    const container = page.createElement('div')
    fill(container, sheetMarkup(title, body, options, isOnTop || (options.kind === 'dialog' && sheetStack.length > 1)))
    const backdrop = container.firstElementChild as HTMLElement
    let closed: OpenSheet[] = []
    if (isOnTop && previous) {
      setInactive(previous, true)
      previous.focused = previous.backdrop?.contains(focused) ? focused : null
    } else if (options.kind === 'dialog' && sheetStack.length > 1) {
      closed = sheetStack.splice(-1)
      previous?.backdrop?.remove()
    } else {
      closed = sheetStack.splice(0)
      layer().replaceChildren()
    }
    // The topmost sheet comes first, so that selectors find it.
    layer().prepend(backdrop)
    sheetStack.push({ title, handler, options, backdrop, touched: new Set(), redrawn, focused: null })
    if (focusedId) page.getElementById(focusedId)?.focus({ preventScroll: true })
    if (scrolled) backdrop.querySelector('.modal-body')?.scrollTo(0, scrolled)
    if (!isRedraw) {
      motion.modalIn(backdrop, { replacing: previous !== undefined && !isOnTop })
      notifyClosed(closed)
    }
    setTimeout(() => {
      updateInert()
      focusSheet(options.autofocus)
    }, FOCUS_DELAY_MS)
  }

  function showModal(title: string, body: Content, submit: SubmitHandler | null, options: SheetOptions = {}): void {
    const previous = topSheet()
    const isOnTop = options.kind === 'dialog' && previous !== undefined && previous.options.kind !== 'dialog'
    openSheet(title, body, submit, options, isOnTop)
  }

  function closeModal(): void {
    const closed = sheetStack.splice(0)
    const backdrop = closed.at(-1)?.backdrop
    if (backdrop) motion.modalOut(backdrop)
    layer().replaceChildren()
    setPageCovered(false)
    notifyClosed(closed)
  }

  function backToSheet(): void {
    const closed = sheetStack.splice(-1)
    const backdrop = closed[0]?.backdrop
    if (backdrop) motion.modalOut(backdrop)
    backdrop?.remove()
    const sheet = topSheet()
    if (!sheet) return
    setInactive(sheet, false)
    sheet.focused?.focus({ preventScroll: true })
    notifyClosed(closed)
  }

  function leaveModal(): void {
    const sheet = topSheet()
    // The back button has already asked for confirmation in the sheet.
    const hasAsked = sheet?.backdrop?.querySelector('.back-confirm')
    const ownQuestion = sheet?.options.leaveQuestion?.()
    if (sheet && (ownQuestion || (!hasAsked && hasUnsavedChanges(sheet)))) {
      const discard = () => {
        sheetStack.pop()?.backdrop?.remove()
        if (sheetStack.length > 1) backToSheet()
        else closeModal()
      }
      const { title, text, leave, stay } = ownQuestion ??
        sheet.options.typedLeaveQuestion?.() ?? {
          title: t('settings.discardTitle'),
          text: t('settings.discardBody'),
          leave: t('settings.discard'),
          stay: t('settings.keepEditing'),
        }
      openSheet(
        title,
        html`<p>${text}</p>`,
        discard,
        { kind: 'dialog', danger: true, submit: leave, cancel: stay },
        true,
      )
    } else if (sheetStack.length > 1) backToSheet()
    else closeModal()
  }

  return {
    /** A dialog opens above the current sheet and returns to it. */
    showModal,
    /** Also closes the sheets below. */
    closeModal,
    /** Asks before unsaved input is lost. */
    leaveModal,
    /** Called for change events in a sheet. */
    noteChange,
    asksToLeave: () => Boolean(topSheet()?.options.leaveQuestion?.()),
    hasUnsaved,
    /** Call after the sheet's input was saved. */
    markSaved,
    submitHandler: () => topSheet()?.handler ?? null,
    listeners: () => topSheet()?.options ?? {},
    /** Lets the sheet update after new data arrived. */
    updateAfterSync: () => topSheet()?.options.onSync?.(),
    modalName: () => topSheet()?.options.name ?? '',
    scanHandler: () => topSheet()?.options.scan,
    modalOpen: () => layer().childElementCount > 0,
    /** True if the page beside the sheet stays usable. */
    isAside: () => topSheet()?.options.nonModal === true,
  }
}

export type Sheets = ReturnType<typeof createSheets>
