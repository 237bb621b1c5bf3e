import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { clampCountTime } from '../../shared/stock/last-count.ts'
import { codeEntry } from '../../shared/stock/stock-entries.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { formatNumber, t } from '../i18n.ts'
import { dispatchChange } from '../ui/dispatch-change.ts'
import { field } from '../ui/fields.ts'
import { attributes, html, type Markup } from '../ui/html.ts'
import { iconButton } from '../ui/kit.ts'
import { LINE_SEARCH_FIELD, lineSearch, showLineResults } from '../ui/line-search.ts'
import { focusNextField } from '../ui/next-field.ts'
import { SIGNED_OPTIONS } from '../ui/number-field.ts'
import { lineName } from './stock-words.ts'

/** Lines of a stock document: added by search or by scan, and edited in place. */

export interface LineDraft {
  itemId: string
  variantId?: string | null | undefined
  quantity?: number | undefined
  cost?: number | undefined
  unitCost?: number | undefined
  name?: string | undefined
}

export interface WrittenLine {
  itemId: string
  variantId?: string
  quantity: number
  cost?: number
  /** When its quantity was typed, in a count. */
  countedAt?: string
}

export interface LineListOptions {
  /** Lines have a field for costs. Transfers between shops have none. */
  costs: boolean
  /** The fields for costs are there but hidden, since the document may get another type that shows them. */
  hidesCosts?: boolean
  /** Quantities may be negative. */
  signed?: boolean
  /** Saving changes the stock at once, so new lines have no quantity until one is typed or scanned. */
  atOnce?: boolean
}

const LINE_SELECTOR = '.document-line'
/** Limits the listeners to documents: other sheets have the same search, with listeners of their own. */
const IN_DOCUMENT = 'form:has(.document-lines)'
const FLASH_MS = 900

type LineField = 'variant' | 'quantity' | 'cost'
const lineInput = (line: Element, field: LineField) => line.querySelector<HTMLInputElement>(`[data-line-${field}]`)

export function createDocumentLines(
  client: Pick<Client, 'state' | 'now' | 'toast'>,
  { document }: { document: Document },
) {
  let drawnLines = 0

  /** @public */
  function documentLine(line: LineDraft, { costs, signed }: LineListOptions): Markup {
    const item = findById(client.state.items, line.itemId)
    const name = item?.name ?? line.name ?? t('staff.itemUnavailable')
    // Field names have a number, so that each label belongs to its own line.
    const number = ++drawnLines
    const variants = item?.variants ?? []
    const options = [{ id: '', name: t('common.noVariant') }, ...variants]
    const variant = field(`variant-${number}`, t('common.variant'), line.variantId, 'select', {
      options,
      attrs: { 'data-line-variant': true },
    })
    const cost = field(`cost-${number}`, t('doc.unitCost'), line.cost ?? line.unitCost ?? 0, 'number', {
      min: 0,
      step: 1,
      money: true,
      attrs: { 'data-line-cost': true },
    })
    return html`<div class="document-line" data-item="${line.itemId}">
      ${iconButton('close', `${t('doc.removeLine')}: ${name}`, 'remove-document-line')}
      <b class="document-line-name">${name}</b>
      ${variants.length > 0 && variant}
      ${field(`quantity-${number}`, t('common.quantity'), line.quantity, 'number', {
        ...(signed ? SIGNED_OPTIONS : { min: 0 }),
        step: 0.001,
        required: true,
        attrs: { 'data-line-quantity': true, 'data-goods': !item?.soldByWeight },
      })}
      ${costs && cost}
    </div>`
  }

  /** The search field, the lines below it, and a hint on how to add some. */
  function lineList(lines: readonly LineDraft[], options: LineListOptions): Markup {
    return html`${lineSearch('document-search')}
      <div class="document-lines" data-scan-capture ${attributes({ 'data-costs': options.costs, 'data-signed': options.signed, 'data-unpriced': options.hidesCosts, 'data-at-once': options.atOnce })}>${lines.map((line) => documentLine(line, options))}</div>
      <p class="muted document-hint">${t('staff.linesHint')}</p>`
  }

  /** Called when the document gets another type. */
  function setSigned(list: HTMLElement, signed: boolean): void {
    list.toggleAttribute('data-signed', signed)
    const options = signed ? { inputMode: SIGNED_OPTIONS.inputmode, min: '' } : { inputMode: 'decimal', min: '0' }
    for (const line of linesIn(list)) Object.assign(lineInput(line, 'quantity') as HTMLInputElement, options)
  }

  // ---------- finding and adding lines ----------

  const findOpenList = () => document.querySelector<HTMLElement>('#modal-root .document-lines')

  const showResults = (input: HTMLInputElement) =>
    showLineResults(input, client.state, ({ itemId, variantId }) =>
      attributes({ 'data-action': 'pick-document-line', 'data-item': itemId, 'data-variant': variantId }),
    )

  function clearSearch(): void {
    const input = document.querySelector<HTMLInputElement>(`#modal-root ${LINE_SEARCH_FIELD}`)
    if (!input) return
    input.value = ''
    showResults(input)
  }

  const linesIn = (list: Element) => [...list.querySelectorAll<HTMLElement>(LINE_SELECTOR)]

  const listOptions = ({ dataset }: HTMLElement): LineListOptions => ({
    costs: dataset.costs !== undefined,
    signed: dataset.signed !== undefined,
  })

  function usualCost(itemId: string | undefined, variantId: string | null | undefined): number {
    const item = findById(client.state.items, itemId)
    return findById(item?.variants, variantId)?.cost ?? item?.cost ?? 0
  }

  /** Shows the cost of the chosen variant, unless another one was typed. */
  function changeVariant(select: HTMLInputElement): void {
    const line = select.closest<HTMLElement>(LINE_SELECTOR)
    const cost = line && lineInput(line, 'cost')
    const ids = [...(select as unknown as HTMLSelectElement).options].map(({ value }) => value)
    if (!cost || !ids.some((id) => usualCost(line.dataset.item, id) === Number(cost.value))) return
    cost.value = String(usualCost(line.dataset.item, select.value))
    cost.dispatchEvent(new Event('input', { bubbles: true }))
  }

  function findOrAddLine(
    list: HTMLElement,
    itemId: string,
    variantId: string | undefined,
    isScanned = false,
  ): { line: HTMLElement; added: boolean } {
    const existing = linesIn(list).find(
      (line) => line.dataset.item === itemId && (lineInput(line, 'variant')?.value ?? '') === (variantId ?? ''),
    )
    if (existing) return { line: existing, added: false }
    const cost = usualCost(itemId, variantId)
    const quantity = isScanned || list.dataset.atOnce === undefined ? 1 : undefined
    list.insertAdjacentHTML('beforeend', documentLine({ itemId, variantId, quantity, cost }, listOptions(list)).text)
    const line = list.lastElementChild as HTMLElement
    line.dataset.countedAt = client.now()
    dispatchChange(list)
    return { line, added: true }
  }

  function highlightLine(line: HTMLElement, part: LineField = 'quantity'): void {
    line.classList.add('is-found')
    setTimeout(() => line.classList.remove('is-found'), FLASH_MS)
    line.scrollIntoView({ block: 'nearest' })
    const input = lineInput(line, part)
    input?.focus()
    if (part === 'quantity') input?.select()
  }

  /** Focuses the line of these goods. Adds it first if there is none. @public */
  function pickDocumentLine(itemId: string, variantId?: string): void {
    const list = findOpenList()
    if (list) highlightLine(findOrAddLine(list, itemId, variantId).line)
  }

  /**
   * Adds one unit of the item with this code to the open stock document, or reports an unknown code. Returns true if
   * the code was handled, so that its digits don't stay in the focused field. `lenient` leaves unknown codes to the
   * caller.
   */
  function scanDocument(code: string, { lenient = false } = {}): boolean {
    const list = findOpenList()
    if (!list) return false
    const match = codeEntry(client.state, code)
    if (!match) {
      if (!lenient) client.toast(t('scan.noCode', { code }), { error: true })
      return !lenient
    }
    const { item, itemId, variantId, ambiguous } = match
    const { line, added } = findOrAddLine(list, itemId, ambiguous ? undefined : variantId, true)
    if (ambiguous) {
      highlightLine(line, 'variant')
      client.toast(t('scan.pickVariant', { name: item.name }))
      return true
    }
    const quantity = lineInput(line, 'quantity')
    if (quantity && !added) {
      quantity.value = String(roundQuantity(Number(quantity.value) + 1))
      quantity.dispatchEvent(new Event('input', { bubbles: true }))
    }
    highlightLine(line)
    client.toast(`${lineName(client.state, match)} · ${formatNumber(Number(quantity?.value))}`)
    return true
  }

  /** Adds the goods with the typed code, else the only match of the search. Returns true, since the key is handled. */
  function pickOnEnter(input: HTMLInputElement): boolean {
    const code = input.value.trim()
    if (!code) return true
    const [only, second] = showResults(input)
    if (scanDocument(code, { lenient: true })) clearSearch()
    else if (only && !second) {
      clearSearch()
      pickDocumentLine(only.itemId, only.variantId)
    }
    return true
  }

  // ---------- reading the lines ----------

  /** The shop goes on selling during a count, so each line has its own time. */
  function saveTypedTime(input: HTMLElement): void {
    const line = input.closest<HTMLElement>(LINE_SELECTOR)
    if (line) line.dataset.countedAt = client.now()
  }

  /** Throws if there are no lines. */
  function readLines(form: HTMLFormElement, { isCount = false, costs = true } = {}): WrittenLine[] {
    const lines = linesIn(form).map((line) => {
      const variantId = lineInput(line, 'variant')?.value
      const cost = lineInput(line, 'cost')
      const { countedAt } = line.dataset
      return {
        itemId: line.dataset.item ?? '',
        ...(variantId && { variantId }),
        quantity: Number(lineInput(line, 'quantity')?.value),
        ...(costs && cost && { cost: Number(cost.value) }),
        ...(isCount && countedAt && { countedAt: clampCountTime(countedAt, client.now()) }),
      }
    })
    if (!lines.length) throw new Error(t('doc.lineRequired'))
    return lines
  }

  return {
    documentLine,
    lineList,
    setSigned,
    readLines,
    pickDocumentLine,
    scanDocument,
    actions: {
      'add-document-line': () => document.querySelector<HTMLElement>(`#modal-root ${LINE_SEARCH_FIELD}`)?.focus(),
      'remove-document-line': (button) => {
        const line = button.closest(LINE_SELECTOR)
        const list = line?.parentElement
        line?.remove()
        if (list) dispatchChange(list)
      },
      'pick-document-line': ({ dataset }) => {
        clearSearch()
        pickDocumentLine(dataset.item ?? '', dataset.variant || undefined)
      },
    },
    input: [
      { in: 'anywhere', on: `${IN_DOCUMENT} ${LINE_SEARCH_FIELD}`, run: showResults },
      { in: 'anywhere', on: `${LINE_SELECTOR} [data-line-quantity]`, run: saveTypedTime },
    ],
    change: [{ in: 'anywhere', on: `${LINE_SELECTOR} [data-line-variant]`, run: changeVariant }],
    enter: [
      { in: 'anywhere', on: `${IN_DOCUMENT} ${LINE_SEARCH_FIELD}`, run: pickOnEnter },
      { in: 'anywhere', on: `${IN_DOCUMENT} input:not(${LINE_SEARCH_FIELD})`, run: focusNextField },
    ],
  } satisfies Screen & Record<string, unknown>
}

export type DocumentLines = ReturnType<typeof createDocumentLines>
