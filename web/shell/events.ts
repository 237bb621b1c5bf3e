import type { PageMemory, SubmitHandler } from '../app/client.ts'
import type { ActionRegistry } from './actions.ts'
import { clearRefusal, invalidField, showRefusal } from './form-check.ts'
import type { Sheets } from './sheets.ts'

/** Screens are redrawn whole and carry no listeners: these few on the document turn what the user does into work. */

const CONTROLS = 'a, button, input, select, textarea, label, summary, [data-action], [role="button"]'
/** A tap on a row opens it; it never destroys anything. */
const NEVER_BY_ROW = /delete|remove|void|refund|cancel|archive|revoke|close|writeoff/

export interface FieldListener {
  /** The field, or a selector that it or an element around it matches. */
  on: string
  run(field: HTMLInputElement, event: Event): unknown
}

export interface EventDeps {
  page: Document
  memory: PageMemory
  registry: ActionRegistry
  sheets: Sheets
  /** Forms that are no sheet, by their id. */
  forms: Readonly<Record<string, SubmitHandler>>
  input: readonly FieldListener[]
  change: readonly FieldListener[]
  focus: readonly FieldListener[]
  /** Enter in a field: true when it did its work there. */
  enter: readonly { on: string; run(field: HTMLInputElement): boolean }[]
  /** Training keeps some actions back. */
  blocks?(action: string): boolean
  toast(text: string): void
  errorText(error: unknown): string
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
  const { page, memory, registry, sheets, showError } = deps

  async function dispatch(name: string, element: HTMLElement): Promise<void> {
    try {
      await registry.dispatch(name, element)
      deps.changed()
    } catch (error) {
      showError(error)
    }
  }

  function closeOperatorMenu(): void {
    if (!memory.operatorMenu) return
    memory.operatorMenu = false
    const menu = page.querySelector<HTMLElement>('.operator-menu')
    if (menu) menu.hidden = true
    page.querySelector('[data-action="operator-menu"]')?.setAttribute('aria-expanded', 'false')
  }

  page.addEventListener('click', (event) => {
    const target = event.target as Element
    if (!target.closest) return
    if (!target.closest('[data-action="operator-menu"]')) closeOperatorMenu()
    const actor = target.closest<HTMLElement>('[data-action]')
    if (actor) {
      event.preventDefault()
      const name = actor.dataset.action ?? ''
      if (!deps.blocks?.(name)) void dispatch(name, actor)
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
    const handler = form.id === 'modal-form' ? sheets.submitHandler() : deps.forms[form.id]
    const button = form.querySelector<HTMLButtonElement>('button[type="submit"], button.primary')
    if (button) button.disabled = true
    clearRefusal(form)
    try {
      await handler?.(form)
    } catch (error) {
      showRefusal(form, error, deps)
    } finally {
      if (button) button.disabled = false
      deps.changed()
    }
  }

  page.addEventListener('submit', (event) => {
    event.preventDefault()
    const form = event.target as HTMLFormElement
    if (!invalidField(form, deps.toast)) void submit(form)
  })

  function listen(type: 'input' | 'change' | 'focusin', listeners: readonly FieldListener[]): void {
    page.addEventListener(type, async (event) => {
      const field = event.target as HTMLInputElement
      for (const { on, run } of listeners) {
        if (!field.closest?.(on)) continue
        try {
          await run(field, event)
        } catch (error) {
          showError(error)
        }
      }
    })
  }
  listen('input', deps.input)
  listen('change', deps.change)
  listen('focusin', deps.focus)

  page.addEventListener('keydown', (event) => {
    if (event.isComposing) return
    if (event.key === 'Escape') {
      // As the sheet's own way out does, which may lead one step back only.
      const leave = page.querySelector<HTMLElement>('#modal-root .modal-head [data-action]') ?? page.body
      if (sheets.modalOpen() && !memory.busy) void dispatch(leave.dataset.action ?? 'close-modal', leave)
      closeOperatorMenu()
    }
    if (event.key !== 'Enter') return
    const field = event.target as HTMLInputElement
    if (deps.enter.some(({ on, run }) => field.matches?.(on) && run(field))) event.preventDefault()
  })
}
