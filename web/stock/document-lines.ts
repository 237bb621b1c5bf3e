import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { countedBy } from '../../shared/stock/last-count.ts'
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
import { lineName } from './stock-words.ts'

/** The lines of a stock document: found or scanned, each once, and edited in place. */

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
  /** When somebody typed its quantity, in a count. */
  countedAt?: string
}

interface LineListOptions {
  /** Whether lines ask for costs: goods that move between shops have none. */
  costs: boolean
  /** Costs wait out of sight, since another type of the same paper has them. */
  unpriced?: boolean
  /** Goods may go out as well as in. */
  signed?: boolean
  /** The paper changes the stock as soon as it is saved, so only quantities that were typed or scanned count. */
  atOnce?: boolean
}

const LINE = '.document-line'
/** Only in a document: other sheets look for goods in the same way, and take them themselves. */
const IN_DOCUMENT = 'form:has(.document-lines)'
const FLASH_MS = 900

type Part = 'variant' | 'quantity' | 'cost'
const partOf = (line: Element, part: Part) => line.querySelector<HTMLInputElement>(`[data-line-${part}]`)

export function createDocumentLines(
  client: Pick<Client, 'state' | 'now' | 'toast'>,
  { document }: { document: Document },
) {
  let drawn = 0

  /** @public */
  function documentLine(line: LineDraft, { costs, signed }: LineListOptions): Markup {
    const item = findById(client.state.items, line.itemId)
    const name = item?.name ?? line.name ?? t('staff.itemUnavailable')
    // All lines have the same fields: the number leads a label to its own.
    const at = ++drawn
    const variants = item?.variants ?? []
    const options = [{ id: '', name: t('common.noVariant') }, ...variants]
    const variant = field(`variant-${at}`, t('common.variant'), line.variantId, 'select', {
      options,
      attrs: { 'data-line-variant': true },
    })
    const cost = field(`cost-${at}`, t('doc.unitCost'), line.cost ?? line.unitCost ?? 0, 'number', {
      min: 0,
      step: 1,
      money: true,
      attrs: { 'data-line-cost': true },
    })
    return html`<div class="document-line" data-item="${line.itemId}">
      ${iconButton('close', `${t('doc.removeLine')}: ${name}`, 'remove-document-line')}
      <b class="document-line-name">${name}</b>
      ${variants.length > 0 && variant}
      ${field(`quantity-${at}`, t('common.quantity'), line.quantity, 'number', {
        min: signed ? undefined : 0,
        step: 0.001,
        required: true,
        attrs: { 'data-line-quantity': true, 'data-goods': !item?.soldByWeight },
      })}
      ${costs && cost}
    </div>`
  }

  /** The search, the lines under it, and a word on how they come to be. */
  function lineList(lines: readonly LineDraft[], options: LineListOptions): Markup {
    return html`${lineSearch('document-search')}
      <div class="document-lines" data-scan-capture ${attributes({ 'data-costs': options.costs, 'data-signed': options.signed, 'data-unpriced': options.unpriced, 'data-at-once': options.atOnce })}>${lines.map((line) => documentLine(line, options))}</div>
      <p class="muted document-hint">${t('staff.linesHint')}</p>`
  }

  // ---------- finding one ----------

  const openList = () => document.querySelector<HTMLElement>('#modal-root .document-lines')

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

  const linesIn = (list: Element) => [...list.querySelectorAll<HTMLElement>(LINE)]

  const listOptions = ({ dataset }: HTMLElement): LineListOptions => ({
    costs: dataset.costs !== undefined,
    signed: dataset.signed !== undefined,
  })

  /** The line of that item and variant, added when there is none. */
  function lineFor(
    list: HTMLElement,
    itemId: string,
    variantId: string | undefined,
    isScanned = false,
  ): { line: HTMLElement; added: boolean } {
    const known = linesIn(list).find(
      (line) => line.dataset.item === itemId && (partOf(line, 'variant')?.value ?? '') === (variantId ?? ''),
    )
    if (known) return { line: known, added: false }
    const item = findById(client.state.items, itemId)
    const cost = findById(item?.variants, variantId)?.cost ?? item?.cost ?? 0
    const quantity = isScanned || list.dataset.atOnce === undefined ? 1 : undefined
    list.insertAdjacentHTML('beforeend', documentLine({ itemId, variantId, quantity, cost }, listOptions(list)).text)
    const line = list.lastElementChild as HTMLElement
    line.dataset.typedAt = client.now()
    dispatchChange(list)
    return { line, added: true }
  }

  function show(line: HTMLElement, part: Part = 'quantity'): void {
    line.classList.add('is-found')
    setTimeout(() => line.classList.remove('is-found'), FLASH_MS)
    line.scrollIntoView({ block: 'nearest' })
    const input = partOf(line, part)
    input?.focus()
    if (part === 'quantity') input?.select()
  }

  /** @public */
  function pickDocumentLine(itemId: string, variantId?: string): void {
    const list = openList()
    if (list) show(lineFor(list, itemId, variantId).line)
  }

  /** One more of what was scanned; an unknown code is told, and leaves no digits in the field that it came into. */
  function scanDocument(code: string, { lenient = false } = {}): boolean {
    const list = openList()
    if (!list) return false
    const match = codeEntry(client.state, code)
    if (!match) {
      if (!lenient) client.toast(t('scan.noCode', { code }), { error: true })
      return !lenient
    }
    const { item, itemId, variantId, ambiguous } = match
    const { line, added } = lineFor(list, itemId, ambiguous ? undefined : variantId, true)
    if (ambiguous) {
      show(line, 'variant')
      client.toast(t('scan.pickVariant', { name: item.name }))
      return true
    }
    const quantity = partOf(line, 'quantity')
    if (quantity && !added) {
      quantity.value = String(roundQuantity(Number(quantity.value) + 1))
      quantity.dispatchEvent(new Event('input', { bubbles: true }))
    }
    show(line)
    client.toast(`${lineName(client.state, match)} · ${formatNumber(Number(quantity?.value))}`)
    return true
  }

  function searchEnter(input: HTMLInputElement): boolean {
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

  // ---------- what was written ----------

  /** The shop goes on selling while somebody counts: each line has its time. */
  function noteTime(input: HTMLElement): void {
    const line = input.closest<HTMLElement>(LINE)
    if (line) line.dataset.typedAt = client.now()
  }

  function readLines(form: HTMLFormElement, { isCount = false, costs = true } = {}): WrittenLine[] {
    const lines = linesIn(form).map((line) => {
      const variantId = partOf(line, 'variant')?.value
      const cost = partOf(line, 'cost')
      const { typedAt } = line.dataset
      return {
        itemId: line.dataset.item ?? '',
        ...(variantId && { variantId }),
        quantity: Number(partOf(line, 'quantity')?.value),
        ...(costs && cost && { cost: Number(cost.value) }),
        ...(isCount && typedAt && { countedAt: countedBy(typedAt, client.now()) }),
      }
    })
    if (!lines.length) throw new Error(t('doc.lineRequired'))
    return lines
  }

  return {
    documentLine,
    lineList,
    readLines,
    pickDocumentLine,
    scanDocument,
    actions: {
      'add-document-line': () => document.querySelector<HTMLElement>(`#modal-root ${LINE_SEARCH_FIELD}`)?.focus(),
      'remove-document-line': (button) => {
        const line = button.closest(LINE)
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
      { in: 'anywhere', on: `${LINE} [data-line-quantity]`, run: noteTime },
    ],
    enter: [
      { in: 'anywhere', on: `${IN_DOCUMENT} ${LINE_SEARCH_FIELD}`, run: searchEnter },
      { in: 'anywhere', on: `${IN_DOCUMENT} input:not(${LINE_SEARCH_FIELD})`, run: focusNextField },
    ],
  } satisfies Screen & Record<string, unknown>
}

export type DocumentLines = ReturnType<typeof createDocumentLines>
