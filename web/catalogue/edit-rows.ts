/*
 * Renders the cells, rows and lists of a table that is edited inside a form, reads them back from
 * the page, marks the faulty ones and carries out the row buttons. These steps are tied together
 * by attributes alone: data-rows names a list, data-row a row and data-col a cell, and an element
 * rendered without its attribute can't be found again. No copy of the rows is kept here, so their
 * order and content are whatever the document holds. After adding, moving or removing a row, the
 * code calls dispatchChange on the list, so that listeners can catch up.
 */
import type { ActionTable } from '../client/client.ts'
import { t } from '../i18n.ts'
import { dispatchChange } from '../ui/dispatch-change.ts'
import { type Choice, numberInput, selectOptions } from '../ui/fields.ts'
import { type Attributes, attributes, type Content, html, type Markup } from '../ui/html.ts'
import { iconButton, textButton } from '../ui/kit.ts'

/** Rows that are edited inside a form: they are added, moved and removed without a sheet of their own. */

// ---------- cells ----------

interface Cell {
  /** Identifies the cell when the row is read, and in its CSS class. */
  col: string
  label: string
  value?: string | number | undefined
  attrs?: Attributes
}

const labelCell = ({ col, label }: Cell, control: Content): Markup =>
  html`<label class="cell cell-${col}"><span class="cell-label">${label}</span>${control}</label>`

export function textCell(cell: Cell): Markup {
  // Only null and undefined become an empty text, so a stored 0 is passed on as 0. If cell.attrs
  // repeats one of these attributes, the browser keeps the first, which is the one set here.
  const ownAttrs = { value: cell.value ?? '', 'aria-label': cell.label, autocomplete: 'off', 'data-col': cell.col }
  return labelCell(cell, html`<input type="text" ${attributes(ownAttrs)} ${attributes(cell.attrs)}>`)
}

interface NumberCell extends Cell {
  money?: boolean
  step?: number
  min?: number
  max?: number
}

export function numberCell({ money = false, step, min, max, ...cell }: NumberCell): Markup {
  // A step asks for a keyboard with a decimal sign, except for money: step 0.001 gives decimal,
  // but the same step with money, or no step at all, gives numeric.
  const inputmode = money || !step ? 'numeric' : 'decimal'
  const ownAttrs = { 'aria-label': cell.label, 'data-col': cell.col, inputmode, step, min, max }
  return labelCell(
    cell,
    html`<span class="tf-live">${numberInput({ value: cell.value, money, ownAttrs, attrs: cell.attrs })}</span>`,
  )
}

/**
 * The value is split off because a select has no value attribute: it has to mark one of the
 * options instead.
 */
export function selectCell({ value, ...cell }: Cell & { value?: string }, options: readonly Choice[]): Markup {
  const ownAttrs = { 'aria-label': cell.label, 'data-col': cell.col }
  const rows = selectOptions(options, value)
  return labelCell(cell, html`<select ${attributes(ownAttrs)} ${attributes(cell.attrs)}>${rows}</select>`)
}

type Control = HTMLInputElement | HTMLSelectElement

/** Finds the first match: a card's own cells come before those of its rows. */
const findControl = (row: Element, col: string) => row.querySelector<Control>(`[data-col="${col}"]`)
/**
 * A missing control reads as an empty text, so callers can't tell it from a blank cell.
 */
export const cellText = (row: Element, col: string): string => findControl(row, col)?.value ?? ''
export const isCellChecked = (row: Element, col: string): boolean =>
  (findControl(row, col) as HTMLInputElement)?.checked ?? false

// ---------- rows ----------

interface RowOptions {
  id: string
  /** Such as `group-card`, for a card that contains rows of its own. */
  className?: string
  attrs?: Attributes
}

/**
 * The error paragraph has to stay a direct child of the row, since clearRow and markRowInvalid
 * look for it only there. It starts hidden and gets its text with the first fault.
 */
export const fieldRow = ({ id, className = 'edit-row', attrs }: RowOptions, cells: Content): Markup =>
  html`<div class="${className}" data-row="${id}" ${attributes(attrs)}>${cells}<p class="row-error" role="alert" hidden></p></div>`

interface RowTools {
  removeLabel?: string
  canMove?: boolean
  /** Shown before the buttons. */
  leading?: Content
}

export const rowTools = ({ removeLabel = t('item.row.remove'), canMove = true, leading }: RowTools = {}): Markup =>
  html`<span class="row-tools">${leading}${
    canMove && [
      iconButton('expand', t('item.row.up'), 'row-up', { className: 'up' }),
      iconButton('expand', t('item.row.down'), 'row-down'),
    ]
  }${iconButton('close', removeLabel, 'row-remove')}</span>`

/** A checkbox for `rowTools`, with its label above. */
export function toolCheckbox({ col, label, attrs }: Cell, checked: boolean): Markup {
  const ownAttrs = attributes({ 'aria-label': label, 'data-col': col, checked })
  return html`<label class="row-active"><span class="cell-label">${label}</span><input type="checkbox" ${ownAttrs} ${attributes(attrs)}></label>`
}

export const rowList = (kind: string, rows: Content, hasCards = false): Markup =>
  html`<div class="stack${!hasCards && ' tight'}" data-rows="${kind}">${rows}</div>`

/**
 * The kind travels as the button's id: row-add reads it from there to find both the list and the
 * function for a blank row.
 */
export const newRowButton = (kind: string, label: string): Markup =>
  textButton(label, 'row-add', { id: kind, icon: 'plus', className: 'add-row' })

/**
 * Takes direct children only, so the rows inside a card aren't mixed with the cards themselves. A
 * missing list gives an empty array.
 */
export function findRows(root: Element, kind: string): HTMLElement[] {
  const list = root.querySelector(`[data-rows="${kind}"]`)
  return [...(list?.children ?? [])] as HTMLElement[]
}

// ---------- faults ----------

interface RowFaults {
  id: string
  /** Columns of the invalid cells. */
  columns?: readonly string[]
  text: string
}

/** Removes the error marks of a row. */
export function clearRow(row: Element): void {
  row.classList.remove('is-invalid')
  // The selectors start at the row's own children. Clearing a card therefore leaves the marks on
  // the rows inside it.
  for (const cell of row.querySelectorAll(':scope > .cell [aria-invalid], :scope > .group-rule [aria-invalid]')) {
    cell.removeAttribute('aria-invalid')
  }
  const message = row.querySelector<HTMLElement>(':scope > .row-error')
  if (message) message.hidden = true
}

function markRowInvalid(row: HTMLElement, { text, columns = [] }: RowFaults): void {
  row.classList.add('is-invalid')
  for (const col of columns) {
    for (const cell of row.querySelectorAll(`:scope > .cell [data-col="${col}"]`)) {
      cell.setAttribute('aria-invalid', 'true')
    }
  }
  const message = row.querySelector<HTMLElement>(':scope > .row-error')
  if (message) Object.assign(message, { hidden: false, textContent: text })
}

/** Shows each fault in its row, and scrolls to the first. */
export function showRowFaults(form: HTMLElement, faults: readonly RowFaults[]): void {
  // Old marks go first, or rows that have been corrected since the last attempt would stay marked.
  // A fault whose row isn't in the form is skipped.
  for (const row of form.querySelectorAll('.is-invalid')) clearRow(row)
  for (const fault of faults) {
    const row = form.querySelector<HTMLElement>(`[data-row="${CSS.escape(fault.id)}"]`)
    if (row) markRowInvalid(row, fault)
  }
  // First in the order of the page, not of the faults. Its section is opened before scrolling,
  // since a row in a closed one has no place to scroll to.
  const first = form.querySelector('.is-invalid')
  first?.closest('details')?.setAttribute('open', '')
  first?.scrollIntoView({ block: 'nearest' })
}

// ---------- actions ----------

export const appendRow = (list: Element, row: Markup): HTMLElement => {
  // Inserting at the end leaves the other rows' elements alone, along with what was typed into
  // them. Setting the list's whole HTML again would lose that.
  list.insertAdjacentHTML('beforeend', row.text)
  const element = list.lastElementChild as HTMLElement
  element.querySelector<HTMLElement>('input, select')?.focus()
  dispatchChange(list)
  return element
}

/**
 * Needs a function for each kind of row that renders a blank one. A row with a reason in `data-stays` can't be removed,
 * and shows the reason.
 */
export function rowActions(blankRows: Readonly<Record<string, () => Markup>>): ActionTable {
  // Finds the innermost row, so a button in a row of a card acts on that row and not on the card.
  const findRow = (button: HTMLElement) => button.closest<HTMLElement>('[data-row]')

  function removeRow(button: HTMLElement): void {
    const row = findRow(button)
    const list = row?.parentElement
    if (!row || !list) return
    if (row.dataset.stays) {
      markRowInvalid(row, { id: '', text: row.dataset.stays })
      return
    }
    // Looked up before the row is removed, because afterwards it has no neighbours. With rows A, B
    // and C, removing B focuses the button of C, and removing C that of B. After the last row, the
    // focus goes to the add button.
    const nextButton = (row.nextElementSibling ?? row.previousElementSibling)?.querySelector(
      '[data-action="row-remove"]',
    )
    const focusTarget = (nextButton ??
      list.parentElement?.querySelector('[data-action="row-add"]')) as HTMLElement | null
    row.remove()
    focusTarget?.focus()
    // Sent from the list, since the removed row is no longer part of the form.
    dispatchChange(list)
  }

  return {
    'row-add': (button) => {
      const kind = button.dataset.id ?? ''
      // Searches only the nearest card or facet. Two cards may each have a list of the same kind,
      // and the button must fill its own.
      const list = button.closest('.group-card, .facet')?.querySelector(`[data-rows="${kind}"]`)
      const row = blankRows[kind]?.()
      if (list && row) appendRow(list, row)
    },
    // The other row moves, so that this one keeps the focus.
    'row-up': (button) => {
      const row = findRow(button)
      // With A before B, moving B up puts A behind B. The first row has nothing before it and
      // stays, though a change is still reported.
      if (row?.previousElementSibling) row.after(row.previousElementSibling)
      if (row?.parentElement) dispatchChange(row.parentElement)
    },
    'row-down': (button) => {
      const row = findRow(button)
      if (row?.nextElementSibling) row.before(row.nextElementSibling)
      if (row?.parentElement) dispatchChange(row.parentElement)
    },
    'row-remove': removeRow,
  }
}
