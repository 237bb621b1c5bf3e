import type { Client, SheetEnterListener, SheetListener, SheetListeners, SubmitHandler } from '../client/client.ts'
import { openOperatorMenu } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import type { EnterListener, FieldListener, FieldPlace } from '../client/screen.ts'
import { enterGoesOn } from '../ui/next-field.ts'
import { isCovered } from './covered.ts'
import { clearRefusal, invalidField, showRefusal } from './form-check.ts'
import { reportMistake } from './mistake.ts'
import type { Sheets } from './sheets.ts'

/** Screens are redrawn whole and carry no listeners: these few on the document turn what the user does into work. */

const CONTROLS = 'a, button, input, select, textarea, label, summary, [data-action], [role="button"]'
/** A tap on a row opens it; it never destroys anything. */
const NEVER_BY_ROW = /delete|remove|void|refund|cancel|archive|revoke|close|writeoff/

export interface EventDeps {
  page: Document
  memory: PageMemory
  sheets: Sheets
  /** What the screens answer to. It grows when a page of the office is first opened. */
  screens: {
    act(action: string, element: HTMLElement): Promise<void>
    form(id: string): SubmitHandler | undefined
    fields(type: 'input' | 'change' | 'focus'): readonly FieldListener[]
    enter(): readonly EnterListener[]
  }
  /** Training keeps some actions back, and others wait until a shift is open. */
  blocks(action: string, element: HTMLElement): boolean
  toast(text: string): void
  errorText: Client['errorText']
  showError(error: unknown): void
  /** Something may have changed the basket. */
  changed(): void
}

function soleRowAction(row: Element): HTMLElement | null {
  const inCell = row.querySelectorAll<HTMLElement>('[data-cell="action"] button[data-action]')
  const buttons = inCell.length === 1 ? inCell : row.querySelectorAll<HTMLElement>('button[data-action]')
  const [button] = buttons
  return buttons.length === 1 && button && !NEVER_BY_ROW.test(button.dataset.action ?? '') ? button : null
}

export function installEvents(deps: EventDeps): void {
  const { page, memory, sheets, screens, showError } = deps

  const inSheet = (field: Element): boolean => Boolean(field.closest?.('#modal-root'))
  /** A sheet hears its own fields. */
  const sheetListeners = (field: Element): SheetListeners => (inSheet(field) ? sheets.listeners() : {})
  /** A field of another page never wakes a listener, whatever its name. */
  const stands = (field: Element, place: FieldPlace): boolean =>
    place === 'anywhere' || (place === `page:${memory.view}` && !inSheet(field))

  const atWork = new Set<HTMLElement>()

  async function dispatch(name: string, element: HTMLElement): Promise<void> {
    // A nervous second tap, while what the first one changed is being written, is no other operation.
    if (memory.busy && atWork.has(element)) return
    atWork.add(element)
    try {
      if (deps.blocks(name, element)) return
      await screens.act(name, element)
      deps.changed()
    } catch (error) {
      showError(error)
    } finally {
      atWork.delete(element)
    }
  }

  function closeOperatorMenu(): void {
    if (!memory.operatorMenu) return
    openOperatorMenu(memory, false)
    const menu = page.querySelector<HTMLElement>('.operator-menu')
    if (menu) menu.hidden = true
    page.querySelector('[data-action="operator-menu"]')?.setAttribute('aria-expanded', 'false')
  }

  page.addEventListener('click', (event) => {
    const target = event.target as Element
    if (!target.closest) return
    if (!target.closest('[data-action="operator-menu"]')) closeOperatorMenu()
    // A tap on a control beside a finished receipt closes that receipt; a tap on an empty place doesn't.
    if (sheets.standsAside() && target.closest(CONTROLS)?.closest('#app')) sheets.closeModal()
    const actor = target.closest<HTMLElement>('[data-action]')
    if (actor) {
      event.preventDefault()
      void dispatch(actor.dataset.action ?? '', actor)
      return
    }
    if (target.matches('.modal-backdrop.is-sheet, .modal-backdrop.is-dialog')) {
      if (!memory.busy) void dispatch('close-modal', target as HTMLElement)
      return
    }
    if (event.defaultPrevented || target.closest(CONTROLS)) return
    const selects = target.closest('[data-cell="select"]')
    const row = target.closest('tbody tr')
    if (selects) selects.querySelector<HTMLInputElement>('input[type="checkbox"]')?.click()
    else if (row) soleRowAction(row)?.click()
  })

  async function submit(form: HTMLFormElement): Promise<void> {
    const ofSheet = form.id === 'modal-form'
    const handler = ofSheet ? sheets.submitHandler() : screens.form(form.id)
    if (!handler && !ofSheet && form.id) reportMistake(`No screen answers the form "${form.id}"`)
    // "Save" is shut too while "Save & send" is at work.
    const sending = form.querySelectorAll<HTMLButtonElement>('button[type="submit"], button.primary')
    const buttons = [...sending].filter((button) => !button.disabled)
    for (const button of buttons) button.disabled = true
    clearRefusal(form)
    try {
      await handler?.(form)
      if (ofSheet) sheets.saved()
    } catch (error) {
      showRefusal(form, error, deps)
    } finally {
      for (const button of buttons) button.disabled = false
      deps.changed()
    }
  }

  page.addEventListener('submit', (event) => {
    event.preventDefault()
    const form = event.target as HTMLFormElement
    if (!invalidField(form, deps.toast)) void submit(form)
  })

  function listen(type: 'input' | 'change' | 'focus', event: string = type): void {
    page.addEventListener(event, async (event) => {
      const field = event.target as HTMLInputElement
      // Every tap gives a button the focus.
      if (type === 'focus' && field.matches?.('button')) return
      if (type !== 'focus' && inSheet(field)) sheets.touched(event)
      const hears = ({ on }: SheetListener) => field.closest?.(on)
      const meant = screens.fields(type).filter(hears)
      const woken = meant.filter(({ in: place }) => stands(field, place))
      const lost = meant.find(({ on }) => on.startsWith('#'))
      if (lost && !woken.length) reportMistake(`The listener of ${lost.on} waits for it in ${lost.in}`)
      for (const { run } of [...woken, ...(sheetListeners(field)[type] ?? []).filter(hears)]) {
        try {
          await run(field, event)
        } catch (error) {
          showError(error)
        }
      }
    })
  }
  listen('input')
  listen('change')
  listen('focus', 'focusin')

  // A photo that can't be loaded leaves its place to what stands behind it. Such an error is only heard on the way down.
  const missing = ({ target }: Event) => (target as Element).matches?.('img[alt=""]') && (target as Element).remove()
  page.addEventListener('error', missing, true)

  page.addEventListener('keydown', (event) => {
    if (event.isComposing) return
    if (event.key === 'Escape') {
      // As the sheet's own way out does, which may lead one step back only.
      const leave = page.querySelector<HTMLElement>('#modal-root .modal-head [data-action]') ?? page.body
      if (sheets.modalOpen() && !memory.busy && !isCovered(page))
        void dispatch(leave.dataset.action ?? 'close-modal', leave)
      closeOperatorMenu()
    }
    // A button inside a button can't be one itself: the keys press it all the same.
    const pressed = event.target as HTMLElement
    if ((event.key === 'Enter' || event.key === ' ') && pressed.matches?.('[role="button"][data-action]')) {
      event.preventDefault()
      pressed.click()
      return
    }
    if (event.key !== 'Enter') return
    const field = event.target as HTMLInputElement
    const ofPage = screens.enter().filter(({ in: place }) => stands(field, place))
    const does = ({ on, run }: SheetEnterListener) => field.matches?.(on) && run(field)
    const done = [...ofPage, ...(sheetListeners(field).enter ?? [])].some(does)
    const sends = field.form?.id === 'modal-form' && field.matches('input')
    if (done || (sends && enterGoesOn(field, sheets.takesScan() !== undefined))) event.preventDefault()
  })
}
