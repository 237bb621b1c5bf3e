/*
 * Records which documents exist for a receipt and finds them again. Issuing checks the command,
 * stores the presentation under its hash and adds an original that refers to it; a reprint adds a
 * copy with the hash of that original. Printing an old receipt goes the other way, from the sale
 * to its original and from the hash to the presentation. The lists in the state may be absent
 * until the first write creates them.
 */
import { fail } from '../core/errors.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertId, assertInteger, assertString, hasOwn, type PlainObject } from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { receiptShop } from '../state/shops.ts'
import { PRESENTATION_KEYS, presentationHash, RENDER_VERSION } from './presentation.ts'
import type { Presentation, ReceiptDocument } from './rows.ts'

/** A receipt has one original, whose presentation is kept forever, and the copies printed later. */

type DocumentsState = Pick<State, 'receiptDocuments'>

export const MAX_COPY = 999

export const receiptDocuments = (state: DocumentsState, saleId: string): ReceiptDocument[] =>
  rowsWith(state.receiptDocuments, 'saleId', saleId)

export const receiptOriginal = (state: DocumentsState, saleId: string): ReceiptDocument | null =>
  receiptDocuments(state, saleId).find((row) => row.kind === 'original') ?? null

export const receiptCopies = (state: DocumentsState, saleId: string): ReceiptDocument[] =>
  receiptDocuments(state, saleId).filter((row) => row.kind === 'copy')

/**
 * The presentation of the original; null if the receipt is older than presentations, or its till hasn't reported it
 * yet.
 */
export function frozenPresentation(
  state: Pick<State, 'receiptDocuments' | 'receiptPresentations'>,
  saleId: string,
): Presentation | null {
  // Null comes back at each missing link: no original, no hash, no presentations, or none under
  // this hash. `hasOwn` keeps inherited properties, such as `constructor`, from passing as a
  // presentation.
  const hash = receiptOriginal(state, saleId)?.presentationHash
  const presentations = state.receiptPresentations
  return hash && presentations && hasOwn(presentations, hash) ? (presentations[hash] ?? null) : null
}

/** A number is never printed twice on one device. */
export const nextCopyIndex = (state: DocumentsState, saleId: string): number =>
  Math.max(0, ...receiptCopies(state, saleId).map(({ copyIndex }) => copyIndex ?? 0)) + 1

/**
 * One limit for all texts, as high as the longest one in presentation.ts, that of the template.
 */
const MAX_TEXT_LENGTH = 20_000

/**
 * Builds a complete presentation in the order of PRESENTATION_KEYS, with an empty text for each
 * missing or null one.
 */
function parsePresentation(value: unknown): Presentation {
  const values = allowKeys(value, PRESENTATION_KEYS, 'data.presentation')
  const entries = PRESENTATION_KEYS.map((key) => {
    // The width is a number, so it skips the text check. Anything but the number 58 becomes 80,
    // even the text '58'.
    if (key === 'paperWidth') return [key, values.paperWidth === 58 ? 58 : 80]
    return [key, assertString(values[key] ?? '', `data.presentation.${key}`, { max: MAX_TEXT_LENGTH })]
  })
  return Object.fromEntries(entries) as Presentation
}

interface IssueData {
  saleId: string
  presentation: Presentation | PlainObject
}

/** `receipt.issue`: stores the presentation of an original. Only the first one counts. */
export function issueReceipt(state: State, command: Command<IssueData>): void {
  const data = allowKeys(command.data, ['saleId', 'presentation'], 'data')
  const saleId = assertId(data.saleId, 'data.saleId')
  if (!rowById(state.sales, saleId)) fail('UNKNOWN_SALE', 'Receipt not found')
  const presentation = parsePresentation(data.presentation)
  // Returns before anything is written, so a repeated command adds neither a second original nor
  // an unused presentation. The data has been checked by then, so a malformed repeat can still
  // fail.
  if (receiptOriginal(state, saleId)) return

  const hash = presentationHash(presentation)
  state.receiptPresentations ??= {}
  // Receipts with equal presentations share one entry: two sales under the same settings add two
  // originals but one presentation.
  state.receiptPresentations[hash] ??= presentation
  const rendering = { presentationHash: hash, renderVersion: RENDER_VERSION }
  state.receiptDocuments ??= []
  state.receiptDocuments.push({ id: command.id, saleId, kind: 'original', ...rendering, ...traceOf(command) })
}

interface ReprintData {
  saleId: string
  copyIndex: number
}

/** `print.reprint`: records a copy under its printed number. Two offline tills may print the same number. */
export function recordReprint(state: State, command: Command<ReprintData>): void {
  const data = allowKeys(command.data, ['saleId', 'copyIndex'], 'data')
  const saleId = assertId(data.saleId, 'data.saleId')
  if (!receiptShop(state, saleId)) fail('UNKNOWN_SALE', 'Receipt not found')
  // The number comes from the command and isn't compared with earlier copies, so a second copy
  // with the same number gets its own row.
  const copyIndex = assertInteger(data.copyIndex, 'data.copyIndex', { min: 1, max: MAX_COPY })

  // A copy refers to the presentation of the original, not to today's settings. Without an
  // original the hash is null, and the copy is still recorded.
  const hash = receiptOriginal(state, saleId)?.presentationHash ?? null
  const rendering = { presentationHash: hash, renderVersion: RENDER_VERSION }
  state.receiptDocuments ??= []
  state.receiptDocuments.push({ id: command.id, saleId, kind: 'copy', copyIndex, ...rendering, ...traceOf(command) })
}
