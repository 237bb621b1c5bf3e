import type { SheetOptions, SubmitHandler } from '../client/client.ts'
import { t } from '../i18n.ts'
import { onceSeen } from '../ui/after-drawing.ts'
import { isDateField } from '../ui/date-field.ts'
import { type Content, classes, dotted, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { primary } from '../ui/kit.ts'
import { isTouched } from '../ui/page-focus.ts'
import { withAmount } from '../ui/submit-amount.ts'
import { FIELDS, type FieldElement, isTyped } from '../ui/typed-fields.ts'
import type { Motion } from './motion.ts'

/** The one layer for every dialog, from a picker to the payment screen. */

/** Time for the sheet to come in before it takes the focus. */
const FOCUS_DELAY = 80
const FIRST_FIELD = 'input:not([type=checkbox]):not([type=hidden]), select, textarea'

/** Fields whose content may be lost: searches, passwords and PINs. */
const NOT_KEPT = '[type="search"], [type="password"], [type="file"], [data-pin-input], [data-line-search]'

interface Open {
  title: string
  handler: SubmitHandler | null
  options: SheetOptions
  backdrop: Element | null
  /** What somebody changed in the sheet by hand: fields, and lists that got other rows. */
  touched: Set<Element>
  /** The sheet was drawn anew after somebody had typed in it. */
  redrawn: boolean
  /** What had the focus when another sheet came over this one. */
  focused: HTMLElement | null
}

export function createSheets(page: Document, motion: Pick<Motion, 'dropLeaving' | 'modalIn' | 'modalOut'>) {
  /** The last one is on top. */
  const open: Open[] = []
  /** What had the keyboard's focus in the page before a sheet came over it. */
  let opener: HTMLElement | null = null
  let covered = false
  const layer = () => page.getElementById('modal-root') as HTMLElement
  const top = () => open.at(-1)

  const focusedBy = (selector: string): HTMLElement | null =>
    page.activeElement?.matches(selector) ? (page.activeElement as HTMLElement) : null

  /** Keeps the focus in the sheet, and gives it back to the page afterwards. */
  function cover(on: boolean): void {
    covered = on
    if (on) {
      opener = focusedBy(':focus-visible')
      focusedBy('#app *')?.blur()
      // An Undo from before would change the basket under its payment, or move the line that is being edited.
      for (const offer of page.querySelectorAll('#toasts .has-action')) offer.remove()
      return
    }
    if (opener || !isTouched(page)) shutOff()
    else openOnceSeen()
    opener?.focus({ preventScroll: true })
    opener = null
  }

  /** Shuts or opens the page under a sheet. The browser works out all styles anew for it, so the sheet moves first. */
  const shutOff = () => page.getElementById('app')?.toggleAttribute('inert', covered)

  function openOnceSeen(): void {
    onceSeen(shutOff)
    // A finger or a key that is faster finds the page open.
    for (const type of ['pointerdown', 'keydown']) page.addEventListener(type, shutOff, { capture: true, once: true })
  }

  function takeFocus(autofocus: SheetOptions['autofocus']): void {
    const modal = layer().querySelector<HTMLElement>('.modal')
    const typing = modal?.contains(page.activeElement)
    const keyboardWouldCover = isTouched(page) && !autofocus
    if (!modal || typing || keyboardWouldCover) return
    const first = typeof autofocus === 'string' ? autofocus : '[data-line-search]'
    const field = modal.querySelector<HTMLElement>(first) ?? modal.querySelector<HTMLElement>(FIRST_FIELD)
    if (!field)
      modal.tabIndex = -1
      // A sheet without a field takes the focus itself: it is read aloud, and its buttons are next. Only a field is scrolled to,
      // since the text above a button is read first.
    ;(field ?? modal).focus({ preventScroll: !field?.matches(FIELDS) })
  }

  // ---------- what is typed ----------

  function touched(event: Event): void {
    const element = event.target as HTMLElement
    const isField = element.matches(FIELDS)
    // Of fields, only a change by a person counts. Lists and date fields are changed by code, which tells of it.
    if ((isField && !event.isTrusted && !isDateField(element)) || element.matches(NOT_KEPT)) return
    open.find(({ backdrop }) => backdrop?.contains(element))?.touched.add(element)
  }

  const waits = (element: Element): boolean =>
    !element.isConnected || !element.matches(FIELDS) || isTyped(element as FieldElement)

  const isChoice = (element: Element): boolean => element.matches('[type="checkbox"], [type="radio"]')

  /** A sheet without a submit stores what is changed in it at once. */
  const hasTyped = ({ handler, touched, redrawn, options }: Open): boolean =>
    handler !== null &&
    options.safeToLeave !== true &&
    (redrawn ||
      [...touched].some((element) => waits(element) && !(options.safeToLeave === 'choices' && isChoice(element))))

  const holdsTyped = () => open.some(hasTyped)

  function saved(): void {
    const sheet = top()
    if (!sheet) return
    sheet.redrawn = false
    for (const element of sheet.touched) if (!element.isConnected) sheet.touched.delete(element)
  }

  // ---------- coming and going ----------

  function markup(title: string, body: Content, options: SheetOptions, over: boolean): Markup {
    const { kind = 'page', cta, danger, wide, footer } = options
    const look = [wide && 'wide', cta && 'cta']
    const submit = options.submit ?? t('common.save')
    const buttons =
      footer === false
        ? // A box has no cross: what only tells something is closed here.
          kind === 'dialog' && primary(t('common.close'), 'close-modal')
        : html`<button type="button" class="text-button" data-action="close-modal">${options.cancel ?? t('common.cancel')}</button>${options.footerContent}
        <button type="submit" class="primary${danger && ' danger'}" ${options.disabled && html`disabled`}>${options.amount === undefined ? submit : withAmount(submit, options.amount)}</button>`
    const foot = buttons && html`<div class="modal-footer">${buttons}</div>`
    return html`<div class="${classes('modal-backdrop', `is-${kind}`, over && 'is-over', options.nonModal && 'is-aside')}">
        <section class="${classes('modal', `is-${kind}`, ...look)}" role="dialog" aria-modal="${String(!options.nonModal)}" aria-label="${title}">
          <span class="sheet-handle" aria-hidden="true"></span>
          <div class="modal-head">
            <button type="button" class="icon-button" data-action="close-modal" aria-label="${t('common.close')}">${uiIcon('back', 'back-icon')}${uiIcon('close', 'close-icon')}</button>
            <h2>${dotted(title)}</h2>
          </div>
          <form id="modal-form" novalidate>
            <div class="modal-body"><p id="modal-error" class="modal-error" role="alert" hidden></p>${body}</div>
            ${foot}
          </form>
        </section>
      </div>`
  }

  /** A sheet under a question stays in sight, and takes no input. */
  function setUnder({ backdrop }: Open, under: boolean): void {
    backdrop?.toggleAttribute('inert', under)
    if (under) backdrop?.setAttribute('aria-hidden', 'true')
    else backdrop?.removeAttribute('aria-hidden')
  }

  function tellClosed(left: readonly Open[]): void {
    for (const { options } of left) options.onClose?.()
  }

  function put(
    title: string,
    body: Content,
    handler: SubmitHandler | null,
    options: SheetOptions,
    over: boolean,
  ): void {
    const before = top()
    const covers = !options.nonModal
    if (covers !== (before !== undefined && !before.options.nonModal)) cover(covers)
    motion.dropLeaving()
    // A sheet that is drawn again stays where it is.
    const again = before?.title === title && !over
    const redrawn = again && hasTyped(before)
    const focused = page.activeElement as HTMLElement | null
    const stays = again && before.backdrop?.contains(focused) ? focused?.id : ''
    const scrolled = again ? before.backdrop?.querySelector('.modal-body')?.scrollTop : 0
    const place = page.createElement('div')
    fill(place, markup(title, body, options, over || (options.kind === 'dialog' && open.length > 1)))
    const backdrop = place.firstElementChild as HTMLElement
    let left: Open[] = []
    if (over && before) {
      setUnder(before, true)
      before.focused = before.backdrop?.contains(focused) ? focused : null
    } else if (options.kind === 'dialog' && open.length > 1) {
      left = open.splice(-1)
      before?.backdrop?.remove()
    } else {
      left = open.splice(0)
      layer().replaceChildren()
    }
    // Whoever looks for the open sheet finds the one on top first.
    layer().prepend(backdrop)
    open.push({ title, handler, options, backdrop, touched: new Set(), redrawn, focused: null })
    if (stays) page.getElementById(stays)?.focus({ preventScroll: true })
    if (scrolled) backdrop.querySelector('.modal-body')?.scrollTo(0, scrolled)
    if (!again) {
      motion.modalIn(backdrop, { replacing: before !== undefined && !over })
      tellClosed(left)
    }
    setTimeout(() => {
      shutOff()
      takeFocus(options.autofocus)
    }, FOCUS_DELAY)
  }

  function showModal(title: string, body: Content, submit: SubmitHandler | null, options: SheetOptions = {}): void {
    const before = top()
    put(
      title,
      body,
      submit,
      options,
      options.kind === 'dialog' && before !== undefined && before.options.kind !== 'dialog',
    )
  }

  function closeModal(): void {
    const left = open.splice(0)
    const backdrop = left.at(-1)?.backdrop
    if (backdrop) motion.modalOut(backdrop)
    layer().replaceChildren()
    cover(false)
    tellClosed(left)
  }

  function backToSheet(): void {
    const left = open.splice(-1)
    const backdrop = left[0]?.backdrop
    if (backdrop) motion.modalOut(backdrop)
    backdrop?.remove()
    const sheet = top()
    if (!sheet) return
    setUnder(sheet, false)
    sheet.focused?.focus({ preventScroll: true })
    tellClosed(left)
  }

  function leaveModal(): void {
    const sheet = top()
    // The back button has already asked, in the sheet, whether to leave the payment.
    const asked = sheet?.backdrop?.querySelector('.back-confirm')
    const own = sheet?.options.leaveQuestion?.()
    if (sheet && (own || (!asked && hasTyped(sheet)))) {
      const discard = () => {
        open.pop()?.backdrop?.remove()
        if (open.length > 1) backToSheet()
        else closeModal()
      }
      const { title, text, leave, stay } = own ??
        sheet.options.typedLeaveQuestion?.() ?? {
          title: t('settings.discardTitle'),
          text: t('settings.discardBody'),
          leave: t('settings.discard'),
          stay: t('settings.keepEditing'),
        }
      put(title, html`<p>${text}</p>`, discard, { kind: 'dialog', danger: true, submit: leave, cancel: stay }, true)
    } else if (open.length > 1) backToSheet()
    else closeModal()
  }

  return {
    /** Opens a sheet. A question stands over the sheet that it was asked from, and leads back to it. */
    showModal,
    /** Closes the open sheet, whose work is done, with all that is open under it. */
    closeModal,
    /** Leaves the open sheet. What is typed there is given up only once somebody says so. */
    leaveModal,
    /** Notes what somebody, or the code of a list, changed in a sheet. */
    touched,
    /** Whether the open sheet has a question of its own before it closes. */
    asksToLeave: () => Boolean(top()?.options.leaveQuestion?.()),
    /** Whether something in an open sheet waits to be saved. */
    holdsTyped,
    /** The open sheet has stored what was typed so far. */
    saved,
    /** The handler of the open sheet, for the form that is being submitted. */
    submitHandler: () => top()?.handler ?? null,
    /** What listens to the fields of the open sheet. */
    listeners: () => top()?.options ?? {},
    /** The open sheet hears that there may be news. */
    follow: () => top()?.options.onSync?.(),
    modalName: () => top()?.options.name ?? '',
    takesScan: () => top()?.options.scan,
    modalOpen: () => layer().childElementCount > 0,
    /** Whether people work on in the page beside the open sheet. */
    standsAside: () => top()?.options.nonModal === true,
  }
}

export type Sheets = ReturnType<typeof createSheets>
