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
import { staffButton, staffDoes } from './markup.ts'
import { lineLabel, type NamedLine, qtyLabel, type SheetKind } from './words.ts'

/** The lines of a sheet in the store room: the thumb adds, the scanner finds, and an empty line is no zero. */

export interface SheetLine extends NamedLine {
  /** As it was typed; empty where nobody counted. */
  actual?: string
  countedAt?: string
  approved?: number | undefined
  requested?: number | undefined
}

interface LineList {
  kind: SheetKind | 'expect'
  lines: readonly SheetLine[]
  /** What is counted is given: nothing is added to it, and nothing taken away. */
  fixed?: boolean
}

const LINES = '.count-lines[data-kind]'
const LINE = '.count-line'
const QUANTITY = '[name="staffQuantity"]'
const FILTER = '#staff-lines-search'
const FRESH_MS = 1500

export const keyOf = ({ itemId, variantId }: NamedLine): string => `${itemId}|${variantId ?? ''}`

export function parseKey(key: string): { itemId: string; variantId?: string } {
  const [itemId = '', variantId] = key.split('|')
  return { itemId, ...(variantId && { variantId }) }
}

const quantityOf = (line: Element) => line.querySelector<HTMLInputElement>(QUANTITY)
const keyIn = (line: Element) => line.querySelector<HTMLInputElement>('[name="staffItem"]')?.value ?? ''
const rowsIn = (list: ParentNode | null) => [...(list?.querySelectorAll<HTMLElement>(LINE) ?? [])]
const isCounted = (line: Element) => quantityOf(line)?.value.trim() !== ''
const typed = (field: Element) => field.dispatchEvent(new Event('input', { bubbles: true }))

export interface LinesDeps {
  document: Document
  cameraScan(): boolean
  /** A line came or went. */
  changed(): void
}

export function createSheetLines(client: Pick<Client, 'state' | 'toast' | 'now'>, deps: LinesDeps) {
  const { document, changed } = deps
  const openList = () => document.querySelector<HTMLElement>(`#modal-root ${LINES}`)

  // ---------- drawing ----------

  function variantChoice(line: SheetLine, entries: readonly StockEntry[], label: string): Markup | false {
    const own = entries.filter(({ itemId, variantId }) => itemId === line.itemId && variantId)
    const isOnly = own.length === 1 && own[0]?.variantId === line.variantId
    if (!own.length || isOnly) return false
    const option = (entry: StockEntry) =>
      html`<option ${attributes({ value: keyOf(entry), selected: entry.variantId === line.variantId })}>${entry.variantName}</option>`
    const open = !line.variantId && html`<option value="${keyOf(line)}">${t('common.variant')}</option>`
    const named = attributes({ 'aria-label': `${t('common.variant')} · ${label}` })
    return html`<span class="line-variant"><select name="staffItem" ${named}>${open}${own.map(option)}</select>${uiIcon('expand')}</span>`
  }

  function reference({ approved, requested }: SheetLine): string | undefined {
    if (approved !== undefined) return t('staff.approvedQty', { n: formatNumber(approved) })
    return requested === undefined ? undefined : t('staff.requestedQty', { n: formatNumber(requested) })
  }

  function lineRow(line: SheetLine, { kind, fixed }: LineList, entries: readonly StockEntry[]): Markup {
    const { state } = client
    const item = findById(state.items, line.itemId)
    const name = fixed ? lineLabel(state, line) : (item?.name ?? line.name ?? lineLabel(state, line))
    const choice = !fixed && variantChoice(line, entries, name)
    const title = fixed || choice ? name : lineLabel(state, line)
    const step = (by: -1 | 1, label: string, icon: IconName) =>
      html`<button type="button" tabindex="-1" aria-label="${label} · ${title}" ${staffDoes('qty-step')} data-step="${by}">${uiIcon(icon)}</button>`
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
    const about =
      reference(line) ??
      (!choice && entryCode(state, { itemId: line.itemId, ...(line.variantId && { variantId: line.variantId }) }))
    const row = html`<div class="${classes('count-line', actual && 'is-counted')}" ${attributes({ 'data-counted-at': line.countedAt, 'data-approved': line.approved })}>
      <span class="list-text"><span class="list-title">${title}</span>${choice || html`<input type="hidden" name="staffItem" value="${keyOf(line)}">`}${about && html`<span class="list-subtitle">${about}</span>`}</span>
      <span class="stepper line-quantity-field">${step(-1, t('staff.qty.less'), 'minus')}<span class="quantity-number">${numberInput({ value: actual, ownAttrs })}</span>${step(1, t('staff.qty.more'), 'plus')}</span></div>`
    if (fixed) return row
    const remove = attributes({ 'aria-label': `${t('staff.removeLine')} · ${title}` })
    return html`<div class="added-line">${staffButton('icon-button remove-line', uiIcon('close'), 'remove-line', { attrs: remove })}${row}</div>`
  }

  const camera = () =>
    deps.cameraScan() &&
    html`<button type="button" class="ghost count-camera" data-action="scan" aria-label="${t('scan.camera')}">${uiIcon('scan')}</button>`

  function countBar(): Markup {
    const chip = (id: 'todo' | 'done') =>
      staffButton('chip', t(`staff.countFilter.${id}`), 'count-filter', { id, attrs: { 'aria-pressed': 'false' } })
    return html`<div class="count-bar">
      <div class="toolbar">${searchBox('', `${t('staff.scanOrSearch')}…`, 'staff-lines-search')}${camera()}</div>
      <div class="count-tools"><div class="chips" role="group" aria-label="${t('staff.countFilter.label')}">${chip('todo')}${chip('done')}</div><b class="count-progress amount" role="status"></b></div>
    </div>`
  }

  function lineList(list: LineList): Markup {
    const { kind, lines, fixed = false } = list
    const entries = stockEntries(client.state)
    const search =
      kind === 'count' ? countBar() : !fixed && html`<div class="count-bar">${lineSearch('staff-scan', camera())}</div>`
    const heads = html`<p class="muted line-heads"><span>${t('common.item')}</span><span>${qtyLabel(kind)}</span></p>`
    return html`<section class="count-lines" data-scan-capture ${attributes({ 'data-kind': kind, 'data-fixed': fixed })}>${search}${!fixed && heads}
      <div class="list-group">${lines.map((line) => lineRow(line, { ...list, fixed }, entries))}</div>
      ${!fixed && html`<p class="muted document-hint">${t('staff.linesHint')}</p>`}</section>`
  }

  // ---------- reading ----------

  /** Every line, in the order of the screen, also those that the filter hides. */
  function readLines(form: ParentNode): Array<Required<Pick<SheetLine, 'itemId' | 'actual'>> & SheetLine> {
    return rowsIn(form).map((row) => {
      const { countedAt } = row.dataset
      return { ...parseKey(keyIn(row)), actual: quantityOf(row)?.value.trim() ?? '', ...(countedAt && { countedAt }) }
    })
  }

  /** @public */
  function updateTotals(form: ParentNode): void {
    const place = form.querySelector<HTMLElement>('.sheet-totals')
    if (!place) return
    const filled = [...form.querySelectorAll<HTMLInputElement>(`.is-counted ${QUANTITY}`)]
    const quantities = filled.map(({ value }) => Number(value)).filter(Number.isFinite)
    const sum = roundQuantity(quantities.reduce((a, b) => a + b, 0))
    const units = t('staff.totals.units', { count: sum, n: formatNumber(sum) })
    const [goods, pieces] = place.children
    setText(goods, t('staff.totals.lines', { count: quantities.length }))
    setText(pieces, units)
  }

  function progress(list: HTMLElement): void {
    const bar = list.querySelector<HTMLElement>('.count-bar')
    const said = bar?.querySelector('.count-progress')
    if (!bar || !said) return
    const total = list.getElementsByClassName('count-line').length
    const done = list.getElementsByClassName('is-counted').length
    setText(said, t('staff.countProgress', { done, total }))
    bar.style.setProperty('--share', String(total ? done / total : 0))
  }

  /** Shows what matches the text and the pressed chip, and always the line that somebody is at. */
  function filterCount(list: HTMLElement, keep?: Element): void {
    const query = list.querySelector<HTMLInputElement>(FILTER)?.value.trim().toLowerCase() ?? ''
    const chip = list.querySelector<HTMLElement>('.chip[aria-pressed="true"]')?.dataset.id
    for (const row of rowsIn(list)) {
      const isMeant = !chip || isCounted(row) === (chip === 'done')
      const matches = row.querySelector('.list-text')?.textContent?.toLowerCase().includes(query) ?? false
      row.hidden = row !== keep && !(isMeant && matches)
    }
    progress(list)
  }

  // ---------- changing ----------

  function quantityTyped(field: HTMLInputElement): void {
    const row = field.closest<HTMLElement>(LINE)
    const list = field.closest<HTMLElement>(LINES)
    if (!row || !list) return
    row.dataset.countedAt = client.now()
    row.classList.toggle('is-counted', isCounted(row))
    if (list.dataset.kind === 'count') progress(list)
    if (field.form) updateTotals(field.form)
  }

  /** Less of nothing is still nothing: only a number that stands there goes down. */
  function step(button: HTMLElement): void {
    const field = quantityOf(button.closest(LINE) as HTMLElement)
    const by = Number(button.dataset.step)
    if (!field || (by < 0 && field.value.trim() === '')) return
    const most = field.max === '' ? Number.POSITIVE_INFINITY : Number(field.max)
    field.value = String(Math.min(most, Math.max(0, roundQuantity(Number(field.value) + by))))
    typed(field)
  }

  function removeLine(button: HTMLElement): void {
    const { form } = button as HTMLButtonElement
    button.closest('.added-line')?.remove()
    if (form) updateTotals(form)
    changed()
  }

  function addLine(list: HTMLElement, line: SheetLine): HTMLElement {
    const place = document.createElement('div')
    const kind = list.dataset.kind as LineList['kind']
    fill(place, lineRow(line, { kind, lines: [] }, stockEntries(client.state)))
    const added = place.firstElementChild as HTMLElement
    list.querySelector('.list-group')?.append(added)
    changed()
    return added.querySelector<HTMLElement>(LINE) as HTMLElement
  }

  /** One line at a time lights up: the one that was just found. */
  function show(row: HTMLElement): void {
    for (const other of document.querySelectorAll('#modal-root .is-fresh')) other.classList.remove('is-fresh')
    row.classList.add('is-fresh')
    setTimeout(() => row.classList.remove('is-fresh'), FRESH_MS)
    row.scrollIntoView({ block: 'center' })
  }

  function focusQuantity(row: Element | undefined): void {
    const field = row && quantityOf(row)
    field?.focus()
    field?.select()
  }

  const rowOf = (list: HTMLElement, key: string) => rowsIn(list).find((row) => keyIn(row) === key)

  function pickLine(button: HTMLElement): void {
    const list = openList()
    const key = button.dataset.id ?? ''
    if (!list) return
    clearSearch()
    const row = rowOf(list, key) ?? addLine(list, parseKey(key))
    show(row)
    focusQuantity(row)
  }

  function clearSearch(): void {
    const input = openList()?.querySelector<HTMLInputElement>(LINE_SEARCH_FIELD)
    if (!input) return
    input.value = ''
    showResults(input)
  }

  const showResults = (input: HTMLInputElement) =>
    showLineResults(input, client.state, (entry) => staffDoes('pick-line', keyOf(entry)))

  // ---------- scanning ----------

  function refuse(text: string): true {
    client.toast(text, { error: true })
    return true
  }

  function addOne(row: HTMLElement): true {
    const field = quantityOf(row)
    if (field) {
      field.value = String(roundQuantity(Number(field.value) + 1))
      typed(field)
    }
    show(row)
    const label = lineLabel(client.state, parseKey(keyIn(row)))
    client.toast(`${label} · ${formatNumber(Number(field?.value))}`)
    return true
  }

  function askVariant(list: HTMLElement, name: string, row: HTMLElement): true {
    show(row)
    if (list.dataset.fixed === undefined) row.querySelector('select')?.focus()
    else focusQuantity(row)
    client.toast(t('scan.pickVariant', { name }))
    return true
  }

  /** One more of what was scanned. A count never gets a line by it. */
  function scan(code: string, { lenient = false } = {}): boolean {
    const list = openList()
    if (!list || (list.dataset.fixed !== undefined && list.dataset.kind !== 'count')) {
      return refuse(t('staff.scanNotHere'))
    }
    const match = codeEntry(client.state, code)
    if (!match) return !lenient && refuse(t('scan.noCode', { code }))
    const { item, ambiguous } = match
    const key = keyOf(match)
    if (list.dataset.kind !== 'count') {
      if (ambiguous) return askVariant(list, item.name, addLine(list, parseKey(key)))
      return addOne(rowOf(list, key) ?? addLine(list, parseKey(key)))
    }
    const row = ambiguous ? rowsIn(list).find((one) => keyIn(one).startsWith(`${item.id}|`)) : rowOf(list, key)
    if (!row) return refuse(t('staff.scanNotInCount', { name: item.name }))
    const filter = list.querySelector<HTMLInputElement>(FILTER)
    if (ambiguous) {
      if (filter) filter.value = item.name
      filterCount(list, row)
      return askVariant(list, item.name, row)
    }
    if (row.hidden) {
      if (filter) filter.value = ''
      filterCount(list, row)
    }
    return addOne(row)
  }

  // ---------- fields ----------

  function searchEnter(input: HTMLInputElement): true {
    const code = input.value.trim()
    if (!code) return true
    const takesScans = input.closest<HTMLElement>(LINES)?.dataset.kind !== 'expect'
    const [only, second] = showResults(input)
    if (takesScans && codeEntry(client.state, code) && scan(code)) clearSearch()
    else if (only && !second) input.closest('.line-search')?.querySelector<HTMLElement>('.line-result')?.click()
    return true
  }

  function filterEnter(input: HTMLInputElement): true {
    const list = input.closest<HTMLElement>(LINES)
    if (!list) return true
    if (input.value.trim() && scan(input.value, { lenient: true })) {
      input.value = ''
      filterCount(list)
    } else focusQuantity(rowsIn(list).find((row) => !row.hidden))
    return true
  }

  /** Who looks items up one after the other goes back to the search with each number. */
  function quantityEnter(field: HTMLInputElement): true {
    const list = field.closest<HTMLElement>(LINES)
    const filter = list?.querySelector<HTMLInputElement>(FILTER)
    if (filter?.value.trim()) {
      filter.focus()
      filter.select()
    } else focusNextField(field)
    if (list && filter) filterCount(list)
    return true
  }

  function pressChip(button: HTMLElement): void {
    const pressed = button.getAttribute('aria-pressed') === 'true'
    for (const chip of button.parentElement?.children ?? []) chip.setAttribute('aria-pressed', 'false')
    button.setAttribute('aria-pressed', String(!pressed))
    const list = button.closest<HTMLElement>(LINES)
    if (list) filterCount(list)
  }

  /** What was found shows between the search and the keyboard. */
  function filterTyped(field: HTMLInputElement): void {
    const list = field.closest<HTMLElement>(LINES)
    if (!list) return
    filterCount(list)
    list.querySelector('.count-bar')?.scrollIntoView({ block: 'start' })
  }

  return {
    lineList,
    readLines,
    updateTotals,
    scan,
    /** A count shows at once how far it is. */
    ready: (form: ParentNode) => {
      const list = form.querySelector<HTMLElement>(LINES)
      if (list?.dataset.kind === 'count') filterCount(list)
      updateTotals(form)
    },
    actions: {
      'qty-step': step,
      'remove-line': removeLine,
      'pick-line': pickLine,
      'count-filter': pressChip,
      'add-line': () => openList()?.querySelector<HTMLElement>(LINE_SEARCH_FIELD)?.focus(),
    },
    input: [
      { on: QUANTITY, run: quantityTyped },
      { on: FILTER, run: filterTyped },
      { on: LINE_SEARCH_FIELD, run: showResults },
    ] satisfies SheetListener[],
    enter: [
      { on: LINE_SEARCH_FIELD, run: searchEnter },
      { on: FILTER, run: filterEnter },
      { on: QUANTITY, run: quantityEnter },
      { on: 'input:not([type="checkbox"], [type="radio"])', run: focusNextField },
    ] satisfies SheetEnterListener[],
  }
}
