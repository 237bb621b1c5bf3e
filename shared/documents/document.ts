import { isPlainObject } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Settings } from '../schemas/settings.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder } from '../tickets/rows.ts'
import { type ChargeNote, chargeNotes } from './charge-notes.ts'
import { approverShown, type OrderTypeBlock, orderTypeBlock, type Reversal, reversalOf } from './marks.ts'
import { type OrderBlock, orderBlock } from './order-block.ts'
import { kitchenBody, labelBody, type ShiftFigures, zreportBody } from './plain-bodies.ts'
import {
  type DocumentHeader,
  type DocumentParams,
  headerBlock,
  paramsBlock,
  presentationHash,
  presentationSettings,
  RENDER_VERSION,
  shopPlace,
  storeRegistration,
} from './presentation.ts'
import type { Presentation } from './rows.ts'
import { type SaleBody, saleBody } from './sale-body.ts'
import { DOCUMENT_TYPES, documentSections, openedByOf, type PrintedType, type Section } from './sections.ts'
import type { ReceiptSource } from './source.ts'
import { type ValueBlock, valueBlock } from './value-block.ts'

/** Marks a reprint: which one, by whom and when. */
export interface CopyMark {
  index: number
  actor: string | null
  at: string | null
}

interface BillMark {
  ticketId: string
  revision: number
  version: number
  copyIndex: number
  stale: boolean
}

/** What guests of the ticket have paid already. */
interface BillHeld {
  amount: number
  /** How much of each line, by its place in the sale. */
  dishes?: ReadonlyMap<number, number>
}

interface DocumentOptions {
  /** The live state, whose plugins add their sections. */
  state?: State | null
  settings?: Partial<Settings>
  presentation?: Presentation | null
  language?: string
  storeId?: string | null
  copy?: Partial<CopyMark> | null
  bill?: Partial<BillMark> & { ticketId: string; held?: BillHeld }
  /** Read for tax labels, tax numbers and the order type only; a reprint passes this one and no live state. */
  taxState?: State | null
}

interface BillShare {
  n: number
  amount: number
}

interface DocumentFrame {
  renderVersion: number
  /** Empty: the language of the device. */
  language: string
  params: DocumentParams
  copy?: CopyMark
  presentation?: { hash: string; frozen: true }
  sections: Section[]
}

/** A receipt or a bill as data, before any renderer: screen, paper and messages all say the same. */
export interface SaleDocument extends DocumentFrame, Omit<SaleBody, 'refs' | 'lines'> {
  type: 'receipt' | 'bill'
  /** Of a bill, with what is already paid of each. */
  lines: Array<SaleBody['lines'][number] & { paid?: number }>
  refs: SaleBody['refs'] & { openedBy?: string; ticketName?: string }
  header: DocumentHeader
  reversal?: Reversal
  bill?: BillMark
  split?: BillShare[]
  charges?: ChargeNote[]
  order?: OrderBlock
  value?: ValueBlock
  orderType?: OrderTypeBlock
}

type PlainBody = ReturnType<typeof kitchenBody> | ReturnType<typeof zreportBody> | ReturnType<typeof labelBody>

type PlainDocument = DocumentFrame &
  PlainBody & { type: 'kitchen' | 'zreport' | 'label'; header: DocumentHeader | null }

export const BILL_SPLITS = [2, 3] as const

/** What each guest pays when the bill is shared evenly, rounded up so that it always covers the total. */
export function billSplits(total: unknown): BillShare[] {
  if (typeof total !== 'number' || !Number.isFinite(total) || total <= 0) return []
  return BILL_SPLITS.map((n) => ({ n, amount: Math.ceil(total / n) }))
}

const numberOr = (value: unknown, fallback: number) => (Number.isFinite(value) ? (value as number) : fallback)

function copyMark({ index, actor, at }: Partial<CopyMark>): CopyMark {
  return { index: Math.max(1, numberOr(index, 1)), actor: actor ?? null, at: at ?? null }
}

function billMark(given: Partial<BillMark> & { ticketId: string }): BillMark {
  return {
    ticketId: given.ticketId,
    revision: numberOr(given.revision, 0),
    version: numberOr(given.version, 1),
    copyIndex: numberOr(given.copyIndex, 0),
    stale: Boolean(given.stale),
  }
}

/** A bill asks for what is left, and tells which dishes are paid. */
function lessHeld({ lines, totals }: SaleBody, total: number, { amount, dishes }: BillHeld) {
  const left = Math.max(0, total - amount)
  const rows = [
    { key: 'held', amount },
    { key: 'due', amount: left },
  ]
  return {
    lines: lines.map((line) => {
      const paid = dishes?.get(Number(line.lineId))
      return paid ? { ...line, paid } : line
    }),
    totals: [...totals, ...rows],
    split: billSplits(left),
  }
}

/** What only receipts and bills hold, between the texts and the sections. */
function saleExtras(type: 'receipt' | 'bill', source: ReceiptSource, body: SaleBody, options: DocumentOptions) {
  const taxState = options.taxState ?? options.state
  const bill = type === 'bill' && options.bill ? billMark(options.bill) : null
  const total = body.totals.find((row) => row.key === 'total')?.amount
  const orderType = taxState && orderTypeBlock(taxState, source)
  const charges = type === 'receipt' && options.state ? chargeNotes(options.state, source) : []
  const order = type === 'receipt' && taxState ? orderBlock(taxState, source) : null
  const value = type === 'receipt' && taxState ? valueBlock(taxState, source) : null
  const reversal = type === 'receipt' && reversalOf(taxState ?? null, source)
  return {
    ...(reversal && { reversal }),
    ...(bill && { bill, split: billSplits(total) }),
    ...(bill && options.bill?.held?.amount && lessHeld(body, total ?? 0, options.bill.held)),
    ...(charges.length && { charges }),
    ...(order && { order }),
    ...(value && { value }),
    ...(orderType && { orderType }),
  }
}

/** Each shop chooses whether its receipts tell who approved something. */
export function withoutHiddenApprover<Body extends Pick<SaleBody, 'status'>>(
  body: Body,
  source: ReceiptSource,
  state: State | null,
): Body {
  if (!state || approverShown(state, source)) return body
  const { approved: _approved, ...status } = body.status
  return { ...body, status }
}

/** The shop with its place, and with its tax numbers where the state is at hand. */
function saleHeader(settings: Partial<Settings>, sale: ReceiptSource, taxState: State | null): DocumentHeader {
  const header = headerBlock(settings)
  return {
    ...header,
    address: shopPlace(header, sale.storeName),
    ...(taxState && storeRegistration(taxState, sale)),
  }
}

type PlainSource = KitchenOrder | ShiftFigures | { item: Item; variant?: Variant | null }

function plainBody(type: PrintedType, source: unknown): PlainBody {
  if (type === 'kitchen') return kitchenBody(source as KitchenOrder)
  if (type === 'zreport') return zreportBody(source as ShiftFigures)
  return labelBody(source as Parameters<typeof labelBody>[0])
}

/** Turns a stored record into a document. It reads no clock and prices nothing: the same record gives the same paper. */
export function documentModel(type: 'receipt' | 'bill', source: ReceiptSource, options?: DocumentOptions): SaleDocument
export function documentModel(
  type: PlainDocument['type'],
  source: PlainSource,
  options?: DocumentOptions,
): PlainDocument
export function documentModel(
  type: PrintedType,
  source: ReceiptSource | PlainSource,
  options: DocumentOptions = {},
): SaleDocument | PlainDocument {
  if (!DOCUMENT_TYPES.includes(type)) throw new Error(`Unknown document type: ${type}`)
  if (!isPlainObject(source)) throw new Error(`Document ${type} needs its source`)
  const { state = null, presentation, copy } = options
  const taxState = options.taxState ?? state
  const settings = presentationSettings(presentation, options.settings ?? state?.settings ?? {})
  const selling = type === 'receipt' || type === 'bill'
  const sale = source as unknown as ReceiptSource
  const body = selling
    ? withoutHiddenApprover(saleBody(type, sale, settings, taxState), sale, state)
    : plainBody(type, source)
  const openedBy = (state ?? taxState) && openedByOf((state ?? taxState) as State, type, sale)
  const { refs, status, ...rest } = body

  const document = {
    type,
    renderVersion: RENDER_VERSION,
    language: options.language ?? settings.receiptLanguage ?? '',
    params: paramsBlock(settings),
    refs: {
      ...refs,
      ...(type === 'bill' && options.bill && { ticketId: options.bill.ticketId }),
      ...(openedBy && { openedBy }),
    },
    status,
    header: selling ? saleHeader(settings, sale, taxState) : type === 'zreport' ? headerBlock(settings) : null,
    ...rest,
    ...(copy && { copy: copyMark(copy) }),
    ...(selling && saleExtras(type, sale, body as SaleBody, options)),
    ...(presentation && { presentation: { hash: presentationHash(presentation), frozen: true } }),
  }
  const storeId = options.storeId ?? (refs as { storeId?: string | null }).storeId ?? null
  const { language } = document
  const sections = documentSections(state ?? taxState, type, sale, { storeId, language, document })
  return { ...document, sections } as SaleDocument | PlainDocument
}
