import type { Client, SheetEnterListener, SheetListener, SheetListeners, SubmitHandler } from '../client/client.ts'
import { setOperatorMenuOpen } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import type { EnterListener, FieldListener, FieldPlace } from '../client/screen.ts'
import { handleEnter } from '../ui/next-field.ts'
import { hideFormError, invalidField, showFormError } from './form-check.ts'
import { reportMistake } from './mistake.ts'
import { isPageBlocked } from './page-block.ts'
import type { Sheets } from './sheets.ts'

/** Screens are redrawn and have no listeners of their own: a few on the document handle all events. */

const CONTROLS = 'a, button, input, select, textarea, label, summary, [data-action], [role="button"]'
/** Never triggered by a tap on a row. */
const DESTRUCTIVE_ACTIONS = /delete|remove|void|refund|cancel|archive|revoke|close|writeoff/

/** On a slow network, a sheet waits longer for the server, and its button shows that. */
const WAIT_SIGN_MS = 400

export interface EventDeps {
  document: Document
  page: PageMemory
  sheets: Sheets
  /** More are added when an office page is first opened. */
  screens: {
    act(action: string, element: HTMLElement): Promise<void>
    form(id: string): SubmitHandler | undefined
    fields(type: 'input' | 'change' | 'focus'): readonly FieldListener[]
    enter(): readonly EnterListener[]
  }
  /** Returns true if the action can't run now: training blocks it, or it needs a shift, which is opened first. */
  interceptAction(action: string, element: HTMLElement): boolean
  toast(text: string): void
  errorText: Client['errorText']
  showError(error: unknown): void
  /** Called after each action, which may have changed the basket. */
  afterAction(): void
}

/** The button that a tap on the row presses. Null if the row has several, or if it deletes something. */
function soleRowAction(row: Element): HTMLElement | null {
  const inCell = row.querySelectorAll<HTMLElement>('[data-cell="action"] button[data-action]')
  const buttons = inCell.length === 1 ? inCell : row.querySelectorAll<HTMLElement>('button[data-action]')
  const [button] = buttons
  return buttons.length === 1 && button && !DESTRUCTIVE_ACTIONS.test(button.dataset.action ?? '') ? button : null
}

export function installEvents(deps: EventDeps): void {
  const { document, page, sheets, screens, showError } = deps

  const inSheet = (field: Element): boolean => Boolean(field.closest?.('#modal-root'))
  /** Listeners of the open sheet. */
  const sheetListeners = (field: Element): SheetListeners => (inSheet(field) ? sheets.listeners() : {})
  /** Listeners apply only to their own page, even if another has a field of the same name. */
  const isInPlace = (field: Element, place: FieldPlace): boolean =>
    place === 'anywhere' || (place === `page:${page.view}` && !inSheet(field))

  const running = new Set<HTMLElement>()
  const errorNotices = () => [...document.querySelectorAll<HTMLElement>('#toasts .error-toast:not(.has-action)')]
  /**
   * Errors stay in front, and would hide that something worked since. Those of the same button, form or field are
   * removed, and others let new notices in front of them.
   */
  async function replaceErrors(source: string, run: () => Promise<void>): Promise<void> {
    const earlierErrors = errorNotices()
    for (const notice of earlierErrors) {
      if (notice.dataset.source === source) notice.remove()
      else notice.dataset.old = ''
    }
    await run()
    // Meanwhile, something else may have failed, too.
    for (const notice of errorNotices()) if (!earlierErrors.includes(notice)) notice.dataset.source ??= source
  }

  async function dispatch(name: string, element: HTMLElement): Promise<void> {
    // Ignore a second tap while the first one's change is being written.
    if (page.busy && running.has(element)) return
    running.add(element)
    await replaceErrors(`${name} ${element.dataset.id ?? ''}`, async () => {
      try {
        if (deps.interceptAction(name, element)) return
        await screens.act(name, element)
        deps.afterAction()
      } catch (error) {
        showError(error)
      } finally {
        running.delete(element)
      }
    })
  }

  function closeOperatorMenu(): void {
    if (!page.operatorMenu) return
    setOperatorMenuOpen(page, false)
    const menu = document.querySelector<HTMLElement>('.operator-menu')
    if (menu) menu.hidden = true
    document.querySelector('[data-action="operator-menu"]')?.setAttribute('aria-expanded', 'false')
  }

  document.addEventListener('click', (event) => {
    const target = event.target as Element
    if (!target.closest) return
    if (!target.closest('[data-action="operator-menu"]')) closeOperatorMenu()
    // Tapping a control beside a finished receipt closes the receipt; tapping empty space doesn't.
    if (sheets.isAside() && target.closest(CONTROLS)?.closest('#app')) sheets.closeModal()
    const actor = target.closest<HTMLElement>('[data-action]')
    if (actor) {
      event.preventDefault()
      void dispatch(actor.dataset.action ?? '', actor)
      return
    }
    if (target.matches('.modal-backdrop.is-sheet, .modal-backdrop.is-dialog')) {
      if (!page.busy) void dispatch('close-modal', target as HTMLElement)
      return
    }
    if (event.defaultPrevented || target.closest(CONTROLS)) return
    const selects = target.closest('[data-cell="select"]')
    const row = target.closest('tbody tr')
    if (selects) selects.querySelector<HTMLInputElement>('input[type="checkbox"]')?.click()
    else if (row) soleRowAction(row)?.click()
  })

  async function submit(form: HTMLFormElement, submitter: Element | null): Promise<void> {
    const isSheet = form.id === 'modal-form'
    const handler = isSheet ? sheets.submitHandler() : screens.form(form.id)
    if (!handler && !isSheet && form.id) reportMistake(`No screen answers the form "${form.id}"`)
    // Includes other buttons, such as "Save" beside "Save & send".
    const submitButtons = form.querySelectorAll<HTMLButtonElement>('button[type="submit"], button.primary')
    const buttons = [...submitButtons].filter((button) => !button.disabled)
    for (const button of buttons) button.disabled = true
    const waitTimer = setTimeout(() => submitter?.setAttribute('aria-busy', 'true'), WAIT_SIGN_MS)
    try {
      await handler?.(form)
      if (isSheet) sheets.markSaved()
    } catch (error) {
      showFormError(form, error, deps)
    } finally {
      for (const button of buttons) button.disabled = false
      clearTimeout(waitTimer)
      submitter?.removeAttribute('aria-busy')
      deps.afterAction()
    }
  }

  document.addEventListener('submit', (event) => {
    event.preventDefault()
    const form = event.target as HTMLFormElement
    hideFormError(form)
    // All sheets have the same form.
    const title = form.closest('.modal')?.getAttribute('aria-label')
    void replaceErrors(`form ${title ?? form.id}`, async () => {
      if (!invalidField(form, deps.toast)) await submit(form, event.submitter)
    })
  })

  function listen(type: 'input' | 'change' | 'focus', event: string = type): void {
    document.addEventListener(event, async (event) => {
      const field = event.target as HTMLInputElement
      // Taps focus buttons, too.
      if (type === 'focus' && field.matches?.('button')) return
      if (type !== 'focus' && inSheet(field)) sheets.noteChange(event)
      const matchesField = ({ on }: SheetListener) => field.closest?.(on)
      const candidates = screens.fields(type).filter(matchesField)
      const pageListeners = candidates.filter(({ in: place }) => isInPlace(field, place))
      const unreachable = candidates.find(({ on }) => on.startsWith('#'))
      if (unreachable && !pageListeners.length)
        reportMistake(`The listener of ${unreachable.on} waits for it in ${unreachable.in}`)
      const listeners = [...pageListeners, ...(sheetListeners(field)[type] ?? []).filter(matchesField)]
      if (!listeners.length) return
      await replaceErrors(`${type} ${field.name}`, async () => {
        for (const { run } of listeners) {
          try {
            await run(field, event)
          } catch (error) {
            showError(error)
          }
        }
      })
    })
  }
  listen('input')
  listen('change')
  listen('focus', 'focusin')

  // A missing photo reveals the placeholder behind it. Error events don't bubble, so listen in the capture phase.
  const removeBrokenImage = ({ target }: Event) =>
    (target as Element).matches?.('img[alt=""]') && (target as Element).remove()
  document.addEventListener('error', removeBrokenImage, true)

  document.addEventListener('keydown', (event) => {
    if (event.isComposing) return
    if (event.key === 'Escape') {
      // Press the sheet's own button, which may only go back one step.
      const leave = document.querySelector<HTMLElement>('#modal-root .modal-head [data-action]') ?? document.body
      if (sheets.modalOpen() && !page.busy && !isPageBlocked(document))
        void dispatch(leave.dataset.action ?? 'close-modal', leave)
      closeOperatorMenu()
    }
    // Nested buttons are other elements with a role, which keys don't press by themselves.
    const pressed = event.target as HTMLElement
    if ((event.key === 'Enter' || event.key === ' ') && pressed.matches?.('[role="button"][data-action]')) {
      event.preventDefault()
      pressed.click()
      return
    }
    if (event.key !== 'Enter') return
    const field = event.target as HTMLInputElement
    const pageListeners = screens.enter().filter(({ in: place }) => isInPlace(field, place))
    const handles = ({ on, run }: SheetEnterListener) => field.matches?.(on) && run(field)
    const isHandled = [...pageListeners, ...(sheetListeners(field).enter ?? [])].some(handles)
    const isSheetInput = field.form?.id === 'modal-form' && field.matches('input')
    if (isHandled || (isSheetInput && handleEnter(field, sheets.scanHandler() !== undefined))) event.preventDefault()
  })
}
