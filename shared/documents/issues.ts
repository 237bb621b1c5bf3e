import { fail } from '../core/errors.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertId, assertInteger, assertString, hasOwn, type PlainObject } from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { receiptShop } from '../state/shops.ts'
import { PRESENTATION_KEYS, presentationHash, RENDER_VERSION } from './presentation.ts'
import type { Presentation, ReceiptDocument } from './rows.ts'

/** The papers of a receipt: one original, whose looks are kept for ever, and the copies printed later. */

type Issued = Pick<State, 'receiptDocuments'>

export const MAX_COPY = 999

export const receiptDocuments = (state: Issued, saleId: string): ReceiptDocument[] =>
  rowsWith(state.receiptDocuments, 'saleId', saleId)

export const receiptOriginal = (state: Issued, saleId: string): ReceiptDocument | null =>
  receiptDocuments(state, saleId).find((row) => row.kind === 'original') ?? null

export const receiptCopies = (state: Issued, saleId: string): ReceiptDocument[] =>
  receiptDocuments(state, saleId).filter((row) => row.kind === 'copy')

/** The looks of the original; none for a receipt older than them, or one whose till hasn't told yet. */
export function frozenPresentation(
  state: Pick<State, 'receiptDocuments' | 'receiptPresentations'>,
  saleId: string,
): Presentation | null {
  const hash = receiptOriginal(state, saleId)?.presentationHash
  const kept = state.receiptPresentations
  return hash && kept && hasOwn(kept, hash) ? (kept[hash] ?? null) : null
}

/** A number is never printed twice on one device. */
export const nextCopyIndex = (state: Issued, saleId: string): number =>
  Math.max(0, ...receiptCopies(state, saleId).map(({ copyIndex }) => copyIndex ?? 0)) + 1

const MAX_TEXT = 20_000

function presentationOf(value: unknown): Presentation {
  const given = allowKeys(value, PRESENTATION_KEYS, 'data.presentation')
  const entries = PRESENTATION_KEYS.map((key) => {
    if (key === 'paperWidth') return [key, given.paperWidth === 58 ? 58 : 80]
    return [key, assertString(given[key] ?? '', `data.presentation.${key}`, { max: MAX_TEXT })]
  })
  return Object.fromEntries(entries) as Presentation
}

interface IssueData {
  saleId: string
  presentation: Presentation | PlainObject
}

/** `receipt.issue`: the till that made a sale keeps the looks of its original; whoever comes later changes nothing. */
export function issueReceipt(state: State, command: Command<IssueData>): void {
  const data = allowKeys(command.data, ['saleId', 'presentation'], 'data')
  const saleId = assertId(data.saleId, 'data.saleId')
  if (!rowById(state.sales, saleId)) fail('UNKNOWN_SALE', 'Receipt not found')
  const presentation = presentationOf(data.presentation)
  if (receiptOriginal(state, saleId)) return

  const hash = presentationHash(presentation)
  state.receiptPresentations ??= {}
  state.receiptPresentations[hash] ??= presentation
  const paper = { presentationHash: hash, renderVersion: RENDER_VERSION }
  state.receiptDocuments ??= []
  state.receiptDocuments.push({ id: command.id, saleId, kind: 'original', ...paper, ...traceOf(command) })
}

interface ReprintData {
  saleId: string
  copyIndex: number
}

/** `print.reprint`: one more copy, under the number that its paper bears. Two tills offline may print the same one. */
export function reprintReceipt(state: State, command: Command<ReprintData>): void {
  const data = allowKeys(command.data, ['saleId', 'copyIndex'], 'data')
  const saleId = assertId(data.saleId, 'data.saleId')
  if (!receiptShop(state, saleId)) fail('UNKNOWN_SALE', 'Receipt not found')
  const copyIndex = assertInteger(data.copyIndex, 'data.copyIndex', { min: 1, max: MAX_COPY })

  const hash = receiptOriginal(state, saleId)?.presentationHash ?? null
  const paper = { presentationHash: hash, renderVersion: RENDER_VERSION }
  state.receiptDocuments ??= []
  state.receiptDocuments.push({ id: command.id, saleId, kind: 'copy', copyIndex, ...paper, ...traceOf(command) })
}
