import type { ActionTable } from '../client/client.ts'
import { t } from '../i18n.ts'
import { dispatchChange } from '../ui/dispatch-change.ts'
import { type Choice, numberInput, selectOptions } from '../ui/fields.ts'
import { type Attributes, attributes, type Content, html, type Markup } from '../ui/html.ts'
import { iconButton, textButton } from '../ui/kit.ts'

/** Rows of a form that are edited in place: added, moved and taken away without a sheet of their own. */

// ---------- cells ----------

interface Cell {
  /** By which it is read, and named in its class. */
  col: string
  label: string
  value?: string | number | undefined
  attrs?: Attributes
}

const labelled = ({ col, label }: Cell, control: Content): Markup =>
  html`<label class="cell cell-${col}"><span class="cell-label">${label}</span>${control}</label>`

export function textCell(cell: Cell): Markup {
  const own = { value: cell.value ?? '', 'aria-label': cell.label, autocomplete: 'off', 'data-col': cell.col }
  return labelled(cell, html`<input type="text" ${attributes(own)} ${attributes(cell.attrs)}>`)
}

interface NumberCell extends Cell {
  money?: boolean
  step?: number
  min?: number
  max?: number
}

export function numberCell({ money = false, step, min, max, ...cell }: NumberCell): Markup {
  const inputmode = money || !step ? 'numeric' : 'decimal'
  const ownAttrs = { 'aria-label': cell.label, 'data-col': cell.col, inputmode, step, min, max }
  return labelled(
    cell,
    html`<span class="tf-live">${numberInput({ value: cell.value, money, ownAttrs, attrs: cell.attrs })}</span>`,
  )
}

export function selectCell({ value, ...cell }: Cell & { value?: string }, options: readonly Choice[]): Markup {
  const own = { 'aria-label': cell.label, 'data-col': cell.col }
  const rows = selectOptions(options, value)
  return labelled(cell, html`<select ${attributes(own)} ${attributes(cell.attrs)}>${rows}</select>`)
}

type Control = HTMLInputElement | HTMLSelectElement

/** The first of that name: a card holds its own cells before those of its rows. */
const controlOf = (row: Element, col: string) => row.querySelector<Control>(`[data-col="${col}"]`)
export const cellText = (row: Element, col: string): string => controlOf(row, col)?.value ?? ''
export const cellOn = (row: Element, col: string): boolean =>
  (controlOf(row, col) as HTMLInputElement)?.checked ?? false

// ---------- rows ----------

interface RowOptions {
  id: string
  /** A card has rows of its own. */
  className?: string
  attrs?: Attributes
}

export const rowOfFields = ({ id, className = 'edit-row', attrs }: RowOptions, cells: Content): Markup =>
  html`<div class="${className}" data-row="${id}" ${attributes(attrs)}>${cells}<p class="row-error" role="alert" hidden></p></div>`

interface RowTools {
  remove?: string
  moves?: boolean
  /** Stands before the buttons. */
  more?: Content
}

export const rowTools = ({ remove = t('item.row.remove'), moves = true, more }: RowTools = {}): Markup =>
  html`<span class="row-tools">${more}${
    moves && [
      iconButton('expand', t('item.row.up'), 'row-up', { className: 'up' }),
      iconButton('expand', t('item.row.down'), 'row-down'),
    ]
  }${iconButton('close', remove, 'row-remove')}</span>`

/** A box in the tools of a row, with its word above it. */
export function toolBox({ col, label, attrs }: Cell, checked: boolean): Markup {
  const own = attributes({ 'aria-label': label, 'data-col': col, checked })
  return html`<label class="row-active"><span class="cell-label">${label}</span><input type="checkbox" ${own} ${attributes(attrs)}></label>`
}

export const rowList = (kind: string, rows: Content, cards = false): Markup =>
  html`<div class="stack${!cards && ' tight'}" data-rows="${kind}">${rows}</div>`

export const addButton = (kind: string, label: string): Markup =>
  textButton(label, 'row-add', { id: kind, icon: 'plus', className: 'add-row' })

/** The rows of a list, in the order of the screen. */
export function rowsIn(root: Element, kind: string): HTMLElement[] {
  const list = root.querySelector(`[data-rows="${kind}"]`)
  return [...(list?.children ?? [])] as HTMLElement[]
}

// ---------- what was wrong ----------

interface RowFaults {
  id: string
  /** Cells that are wrong. */
  columns?: readonly string[]
  text: string
}

export function clearRow(row: Element): void {
  row.classList.remove('is-invalid')
  for (const cell of row.querySelectorAll(':scope > .cell [aria-invalid], :scope > .group-rule [aria-invalid]')) {
    cell.removeAttribute('aria-invalid')
  }
  const place = row.querySelector<HTMLElement>(':scope > .row-error')
  if (place) place.hidden = true
}

function refuseRow(row: HTMLElement, { text, columns = [] }: RowFaults): void {
  row.classList.add('is-invalid')
  for (const col of columns) {
    for (const cell of row.querySelectorAll(`:scope > .cell [data-col="${col}"]`)) {
      cell.setAttribute('aria-invalid', 'true')
    }
  }
  const place = row.querySelector<HTMLElement>(':scope > .row-error')
  if (place) Object.assign(place, { hidden: false, textContent: text })
}

/** Marks each on its own row, and leads to the first. */
export function showRowFaults(form: HTMLElement, faults: readonly RowFaults[]): void {
  for (const row of form.querySelectorAll('.is-invalid')) clearRow(row)
  for (const fault of faults) {
    const row = form.querySelector<HTMLElement>(`[data-row="${CSS.escape(fault.id)}"]`)
    if (row) refuseRow(row, fault)
  }
  const first = form.querySelector('.is-invalid')
  first?.closest('details')?.setAttribute('open', '')
  first?.scrollIntoView({ block: 'nearest' })
}

// ---------- what can be done ----------

export const append = (list: Element, row: Markup): HTMLElement => {
  list.insertAdjacentHTML('beforeend', row.text)
  const added = list.lastElementChild as HTMLElement
  added.querySelector<HTMLElement>('input, select')?.focus()
  dispatchChange(list)
  return added
}

/** `blank` makes a new row of each kind. A row with a reason in `data-stays` stays, and says it. */
export function rowActions(blank: Readonly<Record<string, () => Markup>>): ActionTable {
  const rowOf = (button: HTMLElement) => button.closest<HTMLElement>('[data-row]')

  function remove(button: HTMLElement): void {
    const row = rowOf(button)
    const list = row?.parentElement
    if (!row || !list) return
    if (row.dataset.stays) {
      refuseRow(row, { id: '', text: row.dataset.stays })
      return
    }
    const next = (row.nextElementSibling ?? row.previousElementSibling)?.querySelector('[data-action="row-remove"]')
    const focus = (next ?? list.parentElement?.querySelector('[data-action="row-add"]')) as HTMLElement | null
    row.remove()
    focus?.focus()
    dispatchChange(list)
  }

  return {
    'row-add': (button) => {
      const kind = button.dataset.id ?? ''
      const list = button.closest('.group-card, .facet')?.querySelector(`[data-rows="${kind}"]`)
      const row = blank[kind]?.()
      if (list && row) append(list, row)
    },
    // The other row moves, so that this one keeps the focus.
    'row-up': (button) => {
      const row = rowOf(button)
      if (row?.previousElementSibling) row.after(row.previousElementSibling)
      if (row?.parentElement) dispatchChange(row.parentElement)
    },
    'row-down': (button) => {
      const row = rowOf(button)
      if (row?.nextElementSibling) row.before(row.nextElementSibling)
      if (row?.parentElement) dispatchChange(row.parentElement)
    },
    'row-remove': remove,
  }
}
