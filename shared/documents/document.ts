import { isPlainObject } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Settings } from '../schemas/settings.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder } from '../tickets/rows.ts'
import { type ChargeNote, chargeNotes } from './charge-notes.ts'
import { approverShown, findReversal, type OrderTypeBlock, orderTypeBlock, type Reversal } from './marks.ts'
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
  shopAddress,
  storeRegistration,
} from './presentation.ts'
import type { Presentation } from './rows.ts'
import { type SaleBody, saleBody } from './sale-body.ts'
import { DOCUMENT_TYPES, documentSections, openedByOf, type PrintedType, type Section } from './sections.ts'
import type { ReceiptSource } from './source.ts'
import { type ValueBlock, valueBlock } from './value-block.ts'

/** Printed on a copy: its number, who printed it and when. */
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

/** Payments that the ticket has received so far. */
interface HeldPayments {
  amount: number
  /** Paid quantities by the index of their line. */
  dishes?: ReadonlyMap<number, number>
}

interface DocumentOptions {
  /**
   * The current state. Without it, a receipt doesn't list the balances of the accounts that it was charged to, and
   * always names its approver.
   */
  state?: State | null
  settings?: Partial<Settings>
  presentation?: Presentation | null
  language?: string
  storeId?: string | null
  copy?: Partial<CopyMark> | null
  bill?: Partial<BillMark> & { ticketId: string; held?: HeldPayments }
  /**
   * Read instead of `state` for everything else, such as taxes, deposits and the sections of plugins. Bills and copies
   * pass only this one.
   */
  taxState?: State | null
}

interface BillShare {
  n: number
  amount: number
}

interface DocumentFrame {
  renderVersion: number
  /** Empty for the language of the device. */
  language: string
  params: DocumentParams
  copy?: CopyMark
  presentation?: { hash: string; frozen: true }
  sections: Section[]
}

/** A receipt or a bill as data, so that screen, paper and messages all show the same. */
export interface SaleDocument extends DocumentFrame, Omit<SaleBody, 'refs' | 'lines'> {
  type: 'receipt' | 'bill'
  /** `paid` is the quantity that is paid already, on bills only. */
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

/** The amount per guest if 2 or 3 share the bill evenly, rounded up so that it always covers the total. */
export function billSplits(total: unknown): BillShare[] {
  if (typeof total !== 'number' || !Number.isFinite(total) || total <= 0) return []
  return BILL_SPLITS.map((n) => ({ n, amount: Math.ceil(total / n) }))
}

const numberOr = (value: unknown, fallback: number) => (Number.isFinite(value) ? (value as number) : fallback)

function copyMark({ index, actor, at }: Partial<CopyMark>): CopyMark {
  return { index: Math.max(1, numberOr(index, 1)), actor: actor ?? null, at: at ?? null }
}

function billMark(values: Partial<BillMark> & { ticketId: string }): BillMark {
  return {
    ticketId: values.ticketId,
    revision: numberOr(values.revision, 0),
    version: numberOr(values.version, 1),
    copyIndex: numberOr(values.copyIndex, 0),
    stale: Boolean(values.stale),
  }
}

/** The lines, totals and split of a bill that is partly paid: it shows the remaining amount and the paid dishes. */
function partlyPaidFields({ lines, totals }: SaleBody, total: number, { amount, dishes }: HeldPayments) {
  const remaining = Math.max(0, total - amount)
  const heldRows = [
    { key: 'held', amount },
    { key: 'due', amount: remaining },
  ]
  return {
    lines: lines.map((line) => {
      const paid = dishes?.get(Number(line.lineId))
      return paid ? { ...line, paid } : line
    }),
    totals: [...totals, ...heldRows],
    split: billSplits(remaining),
  }
}

/** Fields that only receipts and bills have. */
function saleExtras(type: 'receipt' | 'bill', source: ReceiptSource, body: SaleBody, options: DocumentOptions) {
  const taxState = options.taxState ?? options.state
  const bill = type === 'bill' && options.bill ? billMark(options.bill) : null
  const total = body.totals.find((row) => row.key === 'total')?.amount
  const orderType = taxState && orderTypeBlock(taxState, source)
  const charges = type === 'receipt' && options.state ? chargeNotes(options.state, source) : []
  const order = type === 'receipt' && taxState ? orderBlock(taxState, source) : null
  const value = type === 'receipt' && taxState ? valueBlock(taxState, source) : null
  const reversal = type === 'receipt' && findReversal(taxState ?? null, source)
  return {
    ...(reversal && { reversal }),
    ...(bill && { bill, split: billSplits(total) }),
    ...(bill && options.bill?.held?.amount && partlyPaidFields(body, total ?? 0, options.bill.held)),
    ...(charges.length && { charges }),
    ...(order && { order }),
    ...(value && { value }),
    ...(orderType && { orderType }),
  }
}

/** Removes the approver if the shop doesn't print them. */
export function withoutHiddenApprover<Body extends Pick<SaleBody, 'status'>>(
  body: Body,
  source: ReceiptSource,
  state: State | null,
): Body {
  if (!state || approverShown(state, source)) return body
  const { approved: _approved, ...status } = body.status
  return { ...body, status }
}

/** The header for a shop, with its tax numbers if there is a state to read them from. */
function saleHeader(settings: Partial<Settings>, sale: ReceiptSource, taxState: State | null): DocumentHeader {
  const header = headerBlock(settings)
  return {
    ...header,
    address: shopAddress(header, sale.storeName),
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
  const isSaleDocument = type === 'receipt' || type === 'bill'
  const sale = source as unknown as ReceiptSource
  const body = isSaleDocument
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
    header: isSaleDocument ? saleHeader(settings, sale, taxState) : type === 'zreport' ? headerBlock(settings) : null,
    ...rest,
    ...(copy && { copy: copyMark(copy) }),
    ...(isSaleDocument && saleExtras(type, sale, body as SaleBody, options)),
    ...(presentation && { presentation: { hash: presentationHash(presentation), frozen: true } }),
  }
  const storeId = options.storeId ?? (refs as { storeId?: string | null }).storeId ?? null
  const { language } = document
  const sections = documentSections(state ?? taxState, type, sale, { storeId, language, document })
  return { ...document, sections } as SaleDocument | PlainDocument
}
