/*
 * Draws the lines of a sheet and handles typing, stepping, scanning, searching and filtering in
 * them. After drawing, the page itself holds the data: readLines takes keys, quantities and times
 * back from the rows. Buttons and scans set a field and then send an input event, so
 * handleQuantityInput does the follow-up work for them as for typing. Adding or removing a line is
 * reported through onChange instead. The returned tables link selectors and action names to these
 * handlers.
 */
import { goodsText } from '../../shared/core/search-text.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { codeEntry, type StockEntry, stockEntries } from '../../shared/stock/stock-entries.ts'
import type { Client, SheetEnterListener, SheetListener } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { numberInput } from '../ui/fields.ts'
import { attributes, classes, fill, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { entryCode, LINE_SEARCH_FIELD, lineSearch, showLineResults } from '../ui/line-search.ts'
import { focusNextField } from '../ui/next-field.ts'
import { setText } from '../ui/set-text.ts'
import { searchBox } from '../ui/states.ts'
import { staffAction, staffButton } from './markup.ts'
import { lineLabel, type NamedLine, qtyLabel, type SheetKind } from './words.ts'

/** The lines of a sheet, filled in by thumb or scanner. An empty line isn't a zero. */

export interface SheetLine extends NamedLine {
  /** The quantity as typed. Empty if not counted. */
  actual?: string
  /**
   * Time of the last change to the quantity. It is kept on the row as `data-counted-at`, so it
   * survives drawing and reading back.
   */
  countedAt?: string
  /**
   * Shown as a reference under the name. If `requested` is set too, this one is shown.
   */
  approved?: number | undefined
  /**
   * Also the maximum of the quantity field.
   */
  requested?: number | undefined
}

interface LineList {
  /**
   * `expect` isn't a sheet kind. In such a list, Enter in the search doesn't treat the text as a
   * scan.
   */
  kind: SheetKind | 'expect'
  lines: readonly SheetLine[]
  /** Lines can't be added or removed. */
  fixed?: boolean
}

const LIST_SELECTOR = '.count-lines[data-kind]'
const LINE_SELECTOR = '.count-line'
const QUANTITY_SELECTOR = '[name="staffQuantity"]'
const FILTER_SELECTOR = '#staff-lines-search'
const HIGHLIGHT_MS = 1500

/**
 * Identifies a line by item and variant: "cola|red", or "cola|" without a variant. The separator
 * is always there, which the prefix search in `scan` relies on.
 */
export const keyOf = ({ itemId, variantId }: NamedLine): string => `${itemId}|${variantId ?? ''}`

/**
 * The reverse of keyOf. "cola|" gives only an itemId, without an empty variantId. An id must not
 * contain "|", since it would be cut there.
 */
export function parseKey(key: string): { itemId: string; variantId?: string } {
  const [itemId = '', variantId] = key.split('|')
  return { itemId, ...(variantId && { variantId }) }
}

const quantityField = (line: Element) => line.querySelector<HTMLInputElement>(QUANTITY_SELECTOR)
/**
 * The field is a hidden input or the variant select, so picking another variant changes the key of
 * the line at once.
 */
const lineKeyOf = (line: Element) => line.querySelector<HTMLInputElement>('[name="staffItem"]')?.value ?? ''
const findRows = (list: ParentNode | null) => [...(list?.querySelectorAll<HTMLElement>(LINE_SELECTOR) ?? [])]
/**
 * Works on the text, so a typed 0 is counted and only an empty or blank field isn't.
 */
const isCounted = (line: Element) => quantityField(line)?.value.trim() !== ''
/**
 * Setting a value from code sends no input event, so it is sent by hand. It bubbles, so that
 * listeners on an ancestor get it too.
 */
const dispatchInput = (field: Element) => field.dispatchEvent(new Event('input', { bubbles: true }))

export interface LinesDeps {
  document: Document
  cameraScan(): boolean
  /** Called after a line was added or removed. */
  onChange(): void
}

export function createSheetLines(client: Pick<Client, 'state' | 'toast' | 'now'>, deps: LinesDeps) {
  const { document, onChange } = deps
  // Looked up anew for each use, since no reference to the list is kept. It is null when the modal
  // shows no sheet with lines.
  const findList = () => document.querySelector<HTMLElement>(`#modal-root ${LIST_SELECTOR}`)

  // ---------- drawing ----------

  function variantSelect(line: SheetLine, entries: readonly StockEntry[], label: string): Markup | false {
    const variants = entries.filter(({ itemId, variantId }) => itemId === line.itemId && variantId)
    // No choice is needed if the item has one variant and the line already has it. If the line has
    // none yet, the select is drawn even for a single variant.
    const isOnly = variants.length === 1 && variants[0]?.variantId === line.variantId
    if (!variants.length || isOnly) return false
    const option = (entry: StockEntry) =>
      html`<option ${attributes({ value: keyOf(entry), selected: entry.variantId === line.variantId })}>${entry.variantName}</option>`
    // Keeps a line without a variant on its bare key until someone picks one. Without this option
    // the browser would preselect the first variant.
    const emptyOption = !line.variantId && html`<option value="${keyOf(line)}">${t('common.variant')}</option>`
    const attrs = attributes({ 'aria-label': `${t('common.variant')} · ${label}` })
    return html`<span class="line-variant"><select name="staffItem" ${attrs}>${emptyOption}${variants.map(option)}</select>${uiIcon('expand')}</span>`
  }

  // Compares with undefined, so that an approved or requested 0 is shown as well.
  function referenceText({ approved, requested }: SheetLine): string | undefined {
    if (approved !== undefined) return t('staff.approvedQty', { n: formatNumber(approved) })
    return requested === undefined ? undefined : t('staff.requestedQty', { n: formatNumber(requested) })
  }

  function lineRow(line: SheetLine, { kind, fixed }: LineList, entries: readonly StockEntry[]): Markup {
    const { state } = client
    const item = findById(state.items, line.itemId)
    const name = fixed ? lineLabel(state, line) : (item?.name ?? line.name ?? lineLabel(state, line))
    const choice = !fixed && variantSelect(line, entries, name)
    // With a select the variant is visible there, so the title is the plain item name. Otherwise
    // the full label has to tell the variants apart.
    const title = fixed || choice ? name : lineLabel(state, line)
    // Left out of the tab order, so that the Tab key doesn't stop at both buttons of each line.
    const stepButton = (step: -1 | 1, label: string, icon: IconName) =>
      html`<button type="button" tabindex="-1" aria-label="${label} · ${title}" ${staffAction('qty-step')} data-step="${step}">${uiIcon(icon)}</button>`
    // `max` is undefined if no requested quantity is known, and stepQuantity then has no upper
    // limit.
    const ownAttrs = {
      name: 'staffQuantity',
      inputmode: 'decimal',
      min: 0,
      max: line.requested,
      step: 0.001,
      'data-goods': !item?.soldByWeight,
      placeholder: '–',
      'aria-label': `${qtyLabel(kind)} · ${title}`,
    }
    const actual = line.actual ?? ''
    const subtitle =
      referenceText(line) ??
      (!choice && entryCode(state, { itemId: line.itemId, ...(line.variantId && { variantId: line.variantId }) }))
    // `actual` is text, so "0" is truthy and marks the row as counted, in line with isCounted. The
    // saved time goes back onto the row.
    const row = html`<div class="${classes('count-line', actual && 'is-counted')}" ${attributes({ 'data-counted-at': line.countedAt })}>
      <span class="list-text"><span class="list-title">${title}</span>${choice || html`<input type="hidden" name="staffItem" value="${keyOf(line)}">`}${subtitle && html`<span class="list-subtitle">${subtitle}</span>`}</span>
      <span class="stepper line-quantity-field">${stepButton(-1, t('staff.qty.less'), 'minus')}<span class="quantity-number">${numberInput({ value: actual, ownAttrs })}</span>${stepButton(1, t('staff.qty.more'), 'plus')}</span></div>`
    if (fixed) return row
    const removeAttrs = attributes({ 'aria-label': `${t('staff.removeLine')} · ${title}` })
    // The wrapper holds the remove button and the row. removeLine deletes it as a whole, and
    // addLine expects it around a new row.
    return html`<div class="added-line">${staffButton('icon-button remove-line', uiIcon('close'), 'remove-line', { attrs: removeAttrs })}${row}</div>`
  }

  const cameraButton = () =>
    deps.cameraScan() &&
    html`<button type="button" class="ghost count-camera" data-action="scan" aria-label="${t('scan.camera')}">${uiIcon('scan')}</button>`

  // Both chips start unpressed, which means that counted and uncounted lines are shown.
  function countBar(): Markup {
    const filterChip = (id: 'todo' | 'done') =>
      staffButton('chip', t(`staff.countFilter.${id}`), 'count-filter', { id, attrs: { 'aria-pressed': 'false' } })
    return html`<div class="count-bar">
      <div class="toolbar">${searchBox('', `${t('staff.scanOrSearch')}…`, 'staff-lines-search')}${cameraButton()}</div>
      <div class="count-tools"><div class="chips" role="group" aria-label="${t('staff.countFilter.label')}">${filterChip('todo')}${filterChip('done')}</div><b class="count-progress amount" role="status"></b></div>
    </div>`
  }

  function lineList(list: LineList): Markup {
    const { kind, lines, fixed = false } = list
    // Computed once and shared by all rows, which each look for their variants in it.
    const entries = stockEntries(client.state)
    // A count is fixed but still gets its bar, which filters the lines. Other lists get a search
    // that adds lines, unless they are fixed.
    const search =
      kind === 'count'
        ? countBar()
        : !fixed && html`<div class="count-bar">${lineSearch('staff-scan', cameraButton())}</div>`
    const headings = html`<p class="muted line-heads"><span>${t('common.item')}</span><span>${qtyLabel(kind)}</span></p>`
    // `scan` and askVariant test whether `data-fixed` is present, not what it says, so a list that
    // isn't fixed must not carry the attribute.
    return html`<section class="count-lines" data-scan-capture ${attributes({ 'data-kind': kind, 'data-fixed': fixed })}>${search}${!fixed && headings}
      <div class="list-group">${lines.map((line) => lineRow(line, { ...list, fixed }, entries))}</div>
      ${!fixed && html`<p class="muted document-hint">${t('staff.linesHint')}</p>`}</section>`
  }

  // ---------- reading ----------

  /** Reads all lines in the order of the screen, also those that the filter hides. */
  function readLines(form: ParentNode): Array<Required<Pick<SheetLine, 'itemId' | 'actual'>> & SheetLine> {
    // Returns only what the row holds: key, trimmed quantity and time. Names and the approved or
    // requested quantities have to come from elsewhere. An uncounted line is included with an
    // empty `actual`.
    return findRows(form).map((row) => {
      const { countedAt } = row.dataset
      return {
        ...parseKey(lineKeyOf(row)),
        actual: quantityField(row)?.value.trim() ?? '',
        ...(countedAt && { countedAt }),
      }
    })
  }

  /** @public */
  function updateTotals(form: ParentNode): void {
    const totals = form.querySelector<HTMLElement>('.sheet-totals')
    if (!totals) return
    // Only counted rows, because an empty field would turn into 0 and be included in the number of
    // lines.
    const filled = [...form.querySelectorAll<HTMLInputElement>(`.is-counted ${QUANTITY_SELECTOR}`)]
    const quantities = filled.map(({ value }) => Number(value)).filter(Number.isFinite)
    // Rounded after adding, as sums of decimals leave remainders: 0.1 + 0.2 gives
    // 0.30000000000000004.
    const sum = roundQuantity(quantities.reduce((a, b) => a + b, 0))
    const units = t('staff.totals.units', { count: sum, n: formatNumber(sum) })
    // Relies on order: the first child of the totals shows the lines, the second the units.
    const [lineTotal, unitTotal] = totals.children
    setText(lineTotal, t('staff.totals.lines', { count: quantities.length }))
    setText(unitTotal, units)
  }

  function updateProgress(list: HTMLElement): void {
    const bar = list.querySelector<HTMLElement>('.count-bar')
    const status = bar?.querySelector('.count-progress')
    if (!bar || !status) return
    // Hidden rows are included, so the progress doesn't depend on the filter.
    const total = list.getElementsByClassName('count-line').length
    const countedTotal = list.getElementsByClassName('is-counted').length
    setText(status, t('staff.countProgress', { done: countedTotal, total }))
    // With 3 of 12 lines counted, the share is 0.25. An empty list gives 0, where the division
    // would give NaN.
    bar.style.setProperty('--share', String(total ? countedTotal / total : 0))
  }

  /** Shows only the lines that match the search text and the pressed chip, and always `foundRow`. */
  function filterCount(list: HTMLElement, foundRow?: Element): void {
    // The search text and the text of the row go through the same conversion, so they can be
    // compared. An empty query matches each row.
    const query = goodsText(list.querySelector<HTMLInputElement>(FILTER_SELECTOR)?.value ?? '')
    const chip = list.querySelector<HTMLElement>('.chip[aria-pressed="true"]')?.dataset.id
    for (const row of findRows(list)) {
      // For "done" the row must be counted, and for the other chip it must not be. Without a
      // pressed chip both pass.
      const matchesChip = !chip || isCounted(row) === (chip === 'done')
      // Covers the title and the subtitle, so an item code that is shown there can be searched
      // too.
      const matchesText = goodsText(row.querySelector('.list-text')?.textContent ?? '').includes(query)
      row.hidden = row !== foundRow && !(matchesChip && matchesText)
    }
    updateProgress(list)
  }

  // ---------- changing ----------

  function handleQuantityInput(field: HTMLInputElement): void {
    const row = field.closest<HTMLElement>(LINE_SELECTOR)
    const list = field.closest<HTMLElement>(LIST_SELECTOR)
    if (!row || !list) return
    row.dataset.countedAt = client.now()
    row.classList.toggle('is-counted', isCounted(row))
    if (list.dataset.kind === 'count') updateProgress(list)
    if (field.form) updateTotals(field.form)
  }

  /** Minus leaves an empty field empty: it must not become a zero. */
  function stepQuantity(button: HTMLElement): void {
    const field = quantityField(button.closest(LINE_SELECTOR) as HTMLElement)
    const step = Number(button.dataset.step)
    if (!field || (step < 0 && field.value.trim() === '')) return
    // An absent maximum reads as an empty string, which Number would turn into 0, and each step
    // would then end at 0.
    const max = field.max === '' ? Number.POSITIVE_INFINITY : Number(field.max)
    // Plus on an empty field gives 1, minus on 0.5 gives 0, and plus on 12 with a maximum of 12
    // stays 12.
    field.value = String(Math.min(max, Math.max(0, roundQuantity(Number(field.value) + step))))
    dispatchInput(field)
  }

  function removeLine(button: HTMLElement): void {
    // Read before the removal: once the button is out of the page, it no longer belongs to a form
    // and the totals couldn't be updated.
    const { form } = button as HTMLButtonElement
    button.closest('.added-line')?.remove()
    if (form) updateTotals(form)
    onChange()
  }

  function addLine(list: HTMLElement, line: SheetLine): HTMLElement {
    const container = document.createElement('div')
    const kind = list.dataset.kind as LineList['kind']
    // Drawn without `fixed`, so the new line gets its remove button and, if needed, a variant
    // select.
    fill(container, lineRow(line, { kind, lines: [] }, stockEntries(client.state)))
    const added = container.firstElementChild as HTMLElement
    list.querySelector('.list-group')?.append(added)
    onChange()
    // `added` is the wrapper, while callers need the row inside it. The totals need no update yet
    // when the line is still empty.
    return added.querySelector<HTMLElement>(LINE_SELECTOR) as HTMLElement
  }

  /** Highlights the line that was just found, and no other. */
  function highlightRow(row: HTMLElement): void {
    for (const highlighted of document.querySelectorAll('#modal-root .is-fresh'))
      highlighted.classList.remove('is-fresh')
    row.classList.add('is-fresh')
    setTimeout(() => row.classList.remove('is-fresh'), HIGHLIGHT_MS)
    row.scrollIntoView({ block: 'center' })
  }

  function focusQuantity(row: Element | undefined): void {
    const field = row && quantityField(row)
    field?.focus()
    // Selects the old number, so that typing replaces it instead of adding digits to it.
    field?.select()
  }

  const findRow = (list: HTMLElement, key: string) => findRows(list).find((row) => lineKeyOf(row) === key)

  function pickLine(button: HTMLElement): void {
    const list = findList()
    const key = button.dataset.id ?? ''
    if (!list) return
    clearSearch()
    // An item that is already listed is shown again, not added twice. Unlike a scan, picking
    // leaves the quantity as it is.
    const row = findRow(list, key) ?? addLine(list, parseKey(key))
    highlightRow(row)
    focusQuantity(row)
  }

  function clearSearch(): void {
    const input = findList()?.querySelector<HTMLInputElement>(LINE_SEARCH_FIELD)
    if (!input) return
    input.value = ''
    // Clearing the value from code sends no input event, so the results are refreshed directly.
    showResults(input)
  }

  const showResults = (input: HTMLInputElement) =>
    showLineResults(input, client.state, (entry) => staffAction('pick-line', keyOf(entry)))

  // ---------- scanning ----------

  function rejectScan(text: string): true {
    client.toast(text, { error: true })
    // True means that the scan was dealt with, though it failed, so a caller doesn't go on to use
    // the code as a search text.
    return true
  }

  function incrementRow(row: HTMLElement): true {
    const field = quantityField(row)
    if (field) {
      // An empty field counts as 0, so the first scan gives 1 and a field with 0.5 goes to 1.5.
      field.value = String(roundQuantity(Number(field.value) + 1))
      dispatchInput(field)
    }
    highlightRow(row)
    const label = lineLabel(client.state, parseKey(lineKeyOf(row)))
    client.toast(`${label} · ${formatNumber(Number(field?.value))}`)
    return true
  }

  function askVariant(list: HTMLElement, name: string, row: HTMLElement): true {
    highlightRow(row)
    // A line that was added has a select to choose from. In a count, each variant is a row of its
    // own, so the focus goes to the quantity. Nothing is added to the quantity until the variant
    // is known.
    if (list.dataset.fixed === undefined) row.querySelector('select')?.focus()
    else focusQuantity(row)
    client.toast(t('scan.pickVariant', { name }))
    return true
  }

  /**
   * Adds one to the quantity of the scanned item, and a line if there is none. A count never gets new lines. Returns
   * false only if it is `lenient` and finds no item: the code may be a search text.
   */
  function scan(code: string, { lenient = false } = {}): boolean {
    const list = findList()
    // Fixed lists refuse scans, except for a count, where a scan raises the quantity of a line
    // that is already there.
    if (!list || (list.dataset.fixed !== undefined && list.dataset.kind !== 'count')) {
      return rejectScan(t('staff.scanNotHere'))
    }
    const match = codeEntry(client.state, code)
    if (!match) return !lenient && rejectScan(t('scan.noCode', { code }))
    const { item, ambiguous } = match
    const key = keyOf(match)
    if (list.dataset.kind !== 'count') {
      // Adds a new line even if the item is listed, because the code doesn't tell which variant it
      // is.
      if (ambiguous) return askVariant(list, item.name, addLine(list, parseKey(key)))
      return incrementRow(findRow(list, key) ?? addLine(list, parseKey(key)))
    }
    // With an unclear variant, the first row of the item will do. The "|" in the prefix keeps
    // "cola" from matching "cola2|".
    const row = ambiguous
      ? findRows(list).find((candidate) => lineKeyOf(candidate).startsWith(`${item.id}|`))
      : findRow(list, key)
    if (!row) return rejectScan(t('staff.scanNotInCount', { name: item.name }))
    const filter = list.querySelector<HTMLInputElement>(FILTER_SELECTOR)
    if (ambiguous) {
      // Filtering by the item name brings its variants together on the screen, so that the right
      // one can be found.
      if (filter) filter.value = item.name
      filterCount(list, row)
      return askVariant(list, item.name, row)
    }
    // The filter would keep the found row out of sight. The text is cleared, and passing the row
    // shows it even if the pressed chip excludes it.
    if (row.hidden) {
      if (filter) filter.value = ''
      filterCount(list, row)
    }
    return incrementRow(row)
  }

  // ---------- fields ----------

  /** Adds the goods of a typed or scanned code, or else the only result of the search. */
  function handleSearchEnter(input: HTMLInputElement): true {
    const code = input.value.trim()
    if (!code) return true
    const takesScans = input.closest<HTMLElement>(LIST_SELECTOR)?.dataset.kind !== 'expect'
    // Searches again with the current text, so the result doesn't depend on an earlier input
    // event.
    const [only, second] = showResults(input)
    // codeEntry is asked first, so that an ordinary search text doesn't cause an error message for
    // an unknown code.
    if (takesScans && codeEntry(client.state, code) && scan(code)) clearSearch()
    else if (only && !second) input.closest('.line-search')?.querySelector<HTMLElement>('.line-result')?.click()
    return true
  }

  /** Counts the goods of a typed or scanned code, or else goes to the first line that is shown. */
  function handleFilterEnter(input: HTMLInputElement): true {
    const list = input.closest<HTMLElement>(LIST_SELECTOR)
    if (!list) return true
    // With `lenient`, a text that is no known code gives false without a message. It then stays as
    // the filter, and the first visible line gets the focus.
    if (input.value.trim() && scan(input.value, { lenient: true })) {
      input.value = ''
      filterCount(list)
    } else focusQuantity(findRows(list).find((row) => !row.hidden))
    return true
  }

  /** Returns to the search if it has text, since people then look up one item after the other. */
  function handleQuantityEnter(field: HTMLInputElement): true {
    const list = field.closest<HTMLElement>(LIST_SELECTOR)
    const filter = list?.querySelector<HTMLInputElement>(FILTER_SELECTOR)
    if (filter?.value.trim()) {
      filter.focus()
      filter.select()
    } else focusNextField(field)
    if (list && filter) filterCount(list)
    return true
  }

  function toggleChip(button: HTMLElement): void {
    // Read before all chips are reset, so that a second press switches the filter off. At most one
    // chip is pressed.
    const pressed = button.getAttribute('aria-pressed') === 'true'
    for (const chip of button.parentElement?.children ?? []) chip.setAttribute('aria-pressed', 'false')
    button.setAttribute('aria-pressed', String(!pressed))
    const list = button.closest<HTMLElement>(LIST_SELECTOR)
    if (list) filterCount(list)
  }

  /** Scrolls to the first result, above the keyboard. The search itself sticks to the top, so it is in view already. */
  function handleFilterInput(field: HTMLInputElement): void {
    const list = field.closest<HTMLElement>(LIST_SELECTOR)
    if (!list) return
    filterCount(list)
    list.scrollIntoView({ block: 'start' })
  }

  return {
    lineList,
    readLines,
    updateTotals,
    scan,
    /** Shows the totals of a new sheet, and the progress of a count. */
    initialize: (form: ParentNode) => {
      const list = form.querySelector<HTMLElement>(LIST_SELECTOR)
      // Filtering also writes the progress, which is still blank in a newly drawn count.
      if (list?.dataset.kind === 'count') filterCount(list)
      updateTotals(form)
    },
    actions: {
      'qty-step': stepQuantity,
      'remove-line': removeLine,
      'pick-line': pickLine,
      'count-filter': toggleChip,
      'add-line': () => findList()?.querySelector<HTMLElement>(LINE_SEARCH_FIELD)?.focus(),
    },
    input: [
      { on: QUANTITY_SELECTOR, run: handleQuantityInput },
      { on: FILTER_SELECTOR, run: handleFilterInput },
      { on: LINE_SEARCH_FIELD, run: showResults },
    ] satisfies SheetListener[],
    enter: [
      { on: LINE_SEARCH_FIELD, run: handleSearchEnter },
      { on: FILTER_SELECTOR, run: handleFilterEnter },
      { on: QUANTITY_SELECTOR, run: handleQuantityEnter },
      { on: 'input:not([type="checkbox"], [type="radio"])', run: focusNextField },
    ] satisfies SheetEnterListener[],
  }
}
