import { groupBy } from '../core/groups.ts'
import { sum, sumsBy } from '../core/money.ts'
import { receiptQuery } from '../core/search-text.ts'
import { DEFAULT_TIME_ZONE, zonedDay } from '../core/time.ts'
import { saleCustomerOf } from '../customers/sale-customer.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { type Settlement, settlementPieces, settlementRefunds } from '../value/ledger.ts'
import { correctedPayments, type EffectiveProof, paymentProofsOf, provenPayments } from './proof-history.ts'

/** Lists all payments with their proofs, the newest first. */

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
  /** The paid amount without change. If the payment was taken back in part, the remaining amount. */
  amount: number
  photos: number
  status: ReviewStatus
  /** The debtor's name on a settlement, which has no receipt number. */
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

/** Later changes of receipts, as rows of their own. */
type Changes = Pick<State, 'paymentProofs' | 'saleCustomers' | 'paymentCorrections'>
type ReviewState = Changes & Pick<State, 'sales' | 'accountPayments' | 'valueReceipts' | 'thirdParty'>
type Receipt = SaleRow | Settlement

const rowTime = ({ createdAt, at, date }: { createdAt?: string; at?: string; date?: string }) =>
  createdAt ?? at ?? date ?? ''

const debtorName = (row: Settlement): string => ('accountName' in row && row.accountName) || row.customerName

function createReviewRows(state: Changes, receipt: Receipt, status: ReviewStatus, takenBackAmount = 0): ReviewRow[] {
  const payments = correctedPayments(state, receipt)
  const proofs = paymentProofsOf(state, { id: receipt.id, payments })
  const { customerId } = saleCustomerOf(state, receipt)
  const { id, storeId } = receipt
  const at = rowTime(receipt)
  const number = ('number' in receipt && receipt.number) || id.slice(-8)
  const payer = receipt.type === 'SETTLEMENT' ? debtorName(receipt) : ''
  // Money that was taken back is deducted from the last payments first.
  let remaining = takenBackAmount ? sum(payments, (row) => row.amount) - takenBackAmount : Number.POSITIVE_INFINITY
  return payments.map(({ methodId, name, type, amount }, index): ReviewRow => {
    const { photos, label, tags, required, missing } = proofs[index] as EffectiveProof
    const paid = Number(amount) || 0
    const keptAmount = Math.min(paid, remaining)
    remaining -= keptAmount
    const isTakenBack = paid > 0 && keptAmount === 0
    // No object spreads here: they would take longer than everything else.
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
      amount: isTakenBack ? paid : keptAmount,
      photos: photos.length,
      label,
      tags,
      required,
      missing,
      status: isTakenBack ? 'voided' : status,
    }
    if (payer) row.payer = payer
    return row
  })
}

/** Rows of receipts without later changes. */
const unchangedRowsCache = new WeakMap<Receipt, ReviewRow[]>()
const UNCHANGED: Changes = { paymentProofs: [], saleCustomers: [] }

/** Nearly all receipts are never changed afterwards, so their rows are created once. */
function unchangedReceiptRows(receipt: Receipt): ReviewRow[] {
  const cached = unchangedRowsCache.get(receipt)
  if (cached) return cached
  const rows = createReviewRows(UNCHANGED, receipt, 'ok')
  unchangedRowsCache.set(receipt, rows)
  return rows
}

const compareNewestFirst = (a: ReviewRow, b: ReviewRow): number => {
  if (a.at !== b.at) return a.at < b.at ? 1 : -1
  return a.key < b.key ? 1 : -1
}

export function paymentReviewRows(state: ReviewState, { storeId }: { storeId?: string | null } = {}): ReviewRow[] {
  const refundStatuses = new Map<string, ReviewStatus>()
  for (const row of state.sales) {
    if (row.type !== 'REFUND' || !row.originalSaleId) continue
    if (row.void || !refundStatuses.has(row.originalSaleId)) {
      refundStatuses.set(row.originalSaleId, row.void ? 'voided' : 'refunded')
    }
  }
  const takenBackAmounts = sumsBy(settlementRefunds(state), ({ settlementId, amount }) => [settlementId, amount])
  const { paymentProofs = [], saleCustomers = [], paymentCorrections = [] } = state
  const changedIds = new Set([...paymentProofs, ...saleCustomers, ...paymentCorrections].map(({ saleId }) => saleId))
  const receiptRows = (row: Receipt) => {
    const status = refundStatuses.get(row.id) ?? 'ok'
    const takenBackAmount = takenBackAmounts.get(row.id)
    return status === 'ok' && !takenBackAmount && !changedIds.has(row.id)
      ? unchangedReceiptRows(row)
      : createReviewRows(state, row, status, takenBackAmount)
  }
  const isListed = (row: ReceiptRow | Settlement): row is Receipt =>
    row.type !== 'REFUND' &&
    !('archived' in row && row.archived) &&
    (!storeId || !row.storeId || row.storeId === storeId)
  const listRows = (receipts: ReadonlyArray<ReceiptRow | Settlement>) => receipts.filter(isListed).flatMap(receiptRows)
  const accountRows = listRows(settlementPieces(state))
  return (
    listRows([...state.sales, ...(state.accountPayments ?? [])])
      // Third-party servers take no photos of what companies and guests paid.
      .concat(state.thirdParty ? accountRows.map((row) => ({ ...row, missing: false })) : accountRows)
      // The rows are nearly sorted, the oldest first: reversed, they sort faster.
      .reverse()
      .sort(compareNewestFirst)
  )
}

/** The day in Bali's time zone, whatever the shop's own. */
export const proofBusinessDay = (instant: string): string => (instant ? zonedDay(instant, DEFAULT_TIME_ZONE) : '')

/** A transfer that the customer claims to have made, without a photo as proof. Voided ones don't count. */
export const isUnprovenTransfer = ({ type, missing, status }: ReviewRow): boolean =>
  type === 'transfer' && missing && status !== 'voided'

function matchesText({ label, number, payer = '', name, tags }: ReviewRow, searchText: string): boolean {
  return [label ?? '', number, payer, name, ...tags].some((text) => text.toLowerCase().includes(searchText))
}

export function filterPaymentRows(rows: readonly ReviewRow[], filter: ReviewFilter): ReviewRow[] {
  const { missing, missingTransfers, methodId, from, to, tag, query = '' } = filter
  const searchText = receiptQuery(query).toLowerCase()
  return rows.filter((row) => {
    const day = from || to ? proofBusinessDay(row.at) : ''
    return (
      (!missing || row.missing) &&
      (!missingTransfers || isUnprovenTransfer(row)) &&
      (!methodId || row.methodId === methodId) &&
      (!tag || row.tags.includes(tag)) &&
      (!from || day >= from) &&
      (!to || day <= to) &&
      (!searchText || matchesText(row, searchText))
    )
  })
}

/** Leaves out voided sales and payments that were taken back. */
export function paymentTotalsByMethod(rows: readonly ReviewRow[]) {
  const countedRows = rows.filter(({ status }) => status !== 'voided')
  const totals = [...groupBy(countedRows, ({ methodId }) => methodId)].map(([methodId, methodRows]) => {
    return {
      methodId,
      name: methodRows[0].name,
      count: methodRows.length,
      total: sum(methodRows, ({ amount }) => amount),
    }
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

const saleProofs = (state: ReviewState, sale: ReceiptRow): EffectiveProof[] =>
  sale.type === 'SALE' ? paymentProofsOf(state, { id: sale.id, payments: provenPayments(state, sale) }) : []

/** True if a payment has a photo, a label or a tag, or should have a photo. */
export const saleHasProof = (state: ReviewState, sale: ReceiptRow): boolean =>
  saleProofs(state, sale).some(({ photos, label, tags, required }) => photos.length || label || tags.length || required)

/** The cells for `PROOF_EXPORT_COLUMNS`. Each value follows the name of its payment. */
export function proofCells(state: ReviewState, sale: ReceiptRow): string[] {
  const proofs = saleProofs(state, sale)
  const payments = provenPayments(state, sale)
  const cell = (describe: (proof: EffectiveProof) => string | number | null) =>
    proofs
      .flatMap((proof, index) => {
        const { name, methodId } = payments[index] ?? {}
        const text = describe(proof)
        return text === null || text === '' ? [] : `${name || methodId || ''} ${text}`
      })
      .join(' + ')
  return [cell(({ photos }) => photos.length), cell(({ label }) => label), cell(({ tags }) => tags.join('|'))]
}
