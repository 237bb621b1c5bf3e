import { groupBy } from '../core/groups.ts'
import { sum, sumsBy } from '../core/money.ts'
import { DEFAULT_TIME_ZONE, zonedDay } from '../core/time.ts'
import { saleCustomerOf } from '../customers/sale-customer.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { type Settlement, settlementPieces, settlementRefunds } from '../value/ledger.ts'
import { type EffectiveProof, paymentProofsOf } from './proof-history.ts'

/** Every payment with its proof, as its receipt froze it: a row each, the newest first. */

type ReviewStatus = 'ok' | 'refunded' | 'voided'

export interface ReviewRow extends Pick<EffectiveProof, 'label' | 'tags' | 'required' | 'missing'> {
  key: string
  saleId: string
  number: string
  at: string
  storeId: string | null
  customerId: string | null
  index: number
  methodId: string
  name: string
  type: string | null
  /** Its share of the receipt, without what was handed over beyond it. Of a payment that was taken back in part, the rest. */
  amount: number
  photos: number
  status: ReviewStatus
  /** Who paid off what they owed: that has no number of its own. */
  payer?: string
}

export interface ReviewFilter {
  missing?: boolean
  missingTransfers?: boolean
  methodId?: string
  from?: string
  to?: string
  tag?: string
  query?: string
}

type ReviewState = Pick<State, 'sales' | 'accountPayments' | 'valueReceipts' | 'paymentProofs' | 'saleCustomers'>
type Receipt = SaleRow | Settlement

const timeOf = ({ createdAt, at, date }: { createdAt?: string; at?: string; date?: string }) =>
  createdAt ?? at ?? date ?? ''

const whoSettled = (row: Settlement): string => ('accountName' in row && row.accountName) || row.customerName

function rowsOfReceipt(
  state: Pick<ReviewState, 'paymentProofs' | 'saleCustomers'>,
  receipt: Receipt,
  status: ReviewStatus,
  takenBack = 0,
): ReviewRow[] {
  const proofs = paymentProofsOf(state, receipt)
  const { customerId } = saleCustomerOf(state, receipt)
  const { id, storeId } = receipt
  const at = timeOf(receipt)
  const number = ('number' in receipt && receipt.number) || id.slice(-8)
  const payer = receipt.type === 'SETTLEMENT' ? whoSettled(receipt) : ''
  // The last of its payments go back first.
  let kept = takenBack ? sum(receipt.payments, (row) => row.amount) - takenBack : Number.POSITIVE_INFINITY
  return (receipt.payments ?? []).map(({ methodId, name, type, amount }, index): ReviewRow => {
    const { photos, label, tags, required, missing } = proofs[index] as EffectiveProof
    const paid = Number(amount) || 0
    const left = Math.min(paid, kept)
    kept -= left
    const gone = paid > 0 && left === 0
    // Written out: copying parts together takes longer than all the rest.
    const row: ReviewRow = {
      key: `${id}:${index}`,
      saleId: id,
      number,
      at,
      storeId: storeId ?? null,
      customerId,
      index,
      methodId,
      name: name || methodId,
      type: type ?? null,
      amount: gone ? paid : left,
      photos: photos.length,
      label,
      tags,
      required,
      missing,
      status: gone ? 'voided' : status,
    }
    if (payer) row.payer = payer
    return row
  })
}

/** Those of receipts as they were written. */
const asWritten = new WeakMap<Receipt, ReviewRow[]>()
const UNCHANGED = { paymentProofs: [], saleCustomers: [] }

/** Nearly no receipt was touched afterwards: its rows are made once, however many were sold since. */
function writtenRows(receipt: Receipt): ReviewRow[] {
  const known = asWritten.get(receipt)
  if (known) return known
  const rows = rowsOfReceipt(UNCHANGED, receipt, 'ok')
  asWritten.set(receipt, rows)
  return rows
}

const newestFirst = (a: ReviewRow, b: ReviewRow): number => {
  if (a.at !== b.at) return a.at < b.at ? 1 : -1
  return a.key < b.key ? 1 : -1
}

export function paymentReviewRows(state: ReviewState, { storeId }: { storeId?: string | null } = {}): ReviewRow[] {
  const refunded = new Map<string, ReviewStatus>()
  for (const row of state.sales) {
    if (row.type !== 'REFUND' || !row.originalSaleId) continue
    if (row.void || !refunded.has(row.originalSaleId)) {
      refunded.set(row.originalSaleId, row.void ? 'voided' : 'refunded')
    }
  }
  const takenBack = sumsBy(settlementRefunds(state), ({ settlementId, amount }) => [settlementId, amount])
  const touched = new Set([...(state.paymentProofs ?? []), ...(state.saleCustomers ?? [])].map(({ saleId }) => saleId))
  const rowsOf = (row: Receipt) => {
    const status = refunded.get(row.id) ?? 'ok'
    const back = takenBack.get(row.id)
    return status === 'ok' && !back && !touched.has(row.id) ? writtenRows(row) : rowsOfReceipt(state, row, status, back)
  }
  const isListed = (row: ReceiptRow | Settlement): row is Receipt =>
    row.type !== 'REFUND' &&
    !('archived' in row && row.archived) &&
    (!storeId || !row.storeId || row.storeId === storeId)
  return (
    [...state.sales, ...(state.accountPayments ?? []), ...settlementPieces(state)]
      .filter(isListed)
      .flatMap(rowsOf)
      // They come by their time: nearly sorted, the other way round.
      .reverse()
      .sort(newestFirst)
  )
}

/** The day on which it counts, in the time of Bali whatever the shop's own. */
export const proofBusinessDay = (instant: string): string => (instant ? zonedDay(instant, DEFAULT_TIME_ZONE) : '')

/** Money that somebody says they sent, and nobody has seen. */
export const missesTransfer = ({ type, missing, status }: ReviewRow): boolean =>
  type === 'transfer' && missing && status !== 'voided'

function finds({ label, number, payer = '', name, tags }: ReviewRow, wanted: string): boolean {
  return [label ?? '', number, payer, name, ...tags].some((text) => text.toLowerCase().includes(wanted))
}

export function filterPaymentRows(rows: readonly ReviewRow[], filter: ReviewFilter): ReviewRow[] {
  const { missing, missingTransfers, methodId, from, to, tag, query = '' } = filter
  const wanted = query.trim().toLowerCase()
  return rows.filter((row) => {
    const day = from || to ? proofBusinessDay(row.at) : ''
    return (
      (!missing || row.missing) &&
      (!missingTransfers || missesTransfer(row)) &&
      (!methodId || row.methodId === methodId) &&
      (!tag || row.tags.includes(tag)) &&
      (!from || day >= from) &&
      (!to || day <= to) &&
      (!wanted || finds(row, wanted))
    )
  })
}

/** What a voided sale or a payment that was taken back had brought is no money of the shop. */
export function paymentTotalsByMethod(rows: readonly ReviewRow[]) {
  const kept = rows.filter(({ status }) => status !== 'voided')
  const totals = [...groupBy(kept, ({ methodId }) => methodId)].map(([methodId, own]) => {
    return { methodId, name: own[0].name, count: own.length, total: sum(own, ({ amount }) => amount) }
  })
  return totals.sort((a, b) => b.total - a.total || (a.name < b.name ? -1 : 1))
}

export type MethodTotal = ReturnType<typeof paymentTotalsByMethod>[number]

export function customerPaymentReview(state: ReviewState, customerId: string) {
  const rows = paymentReviewRows(state).filter((row) => row.customerId === customerId)
  const totals = paymentTotalsByMethod(rows)
  return { rows, totals, total: sum(totals, (row) => row.total) }
}

// ---------- the proofs in the export of receipts ----------

export const PROOF_EXPORT_COLUMNS = ['proof_photos', 'proof_label', 'proof_tags'] as const

const provenSale = (state: ReviewState, sale: ReceiptRow): EffectiveProof[] =>
  sale.type === 'SALE' ? paymentProofsOf(state, sale) : []

export const saleHasProof = (state: ReviewState, sale: ReceiptRow): boolean =>
  provenSale(state, sale).some(({ photos, label, tags, required }) => photos.length || label || tags.length || required)

/** One cell for each column, naming the payments that it is about. */
export function proofCells(state: ReviewState, sale: ReceiptRow): string[] {
  const proofs = provenSale(state, sale)
  const cell = (about: (proof: EffectiveProof) => string | number | null) =>
    proofs
      .flatMap((proof, index) => {
        const { name, methodId } = sale.payments[index] ?? {}
        const text = about(proof)
        return text === null || text === '' ? [] : `${name || methodId || ''} ${text}`
      })
      .join(' + ')
  return [cell(({ photos }) => photos.length), cell(({ label }) => label), cell(({ tags }) => tags.join('|'))]
}
