import { randomUUID } from 'node:crypto'
import { omitEmpty } from '../../shared/core/json.ts'
import { rowById, rowsWhere, rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PaymentException, SimilarSlip } from '../../shared/payments/rows.ts'
import { isUnsettled, type StoredException } from '../long-lists.ts'
import type { Shop } from '../shop.ts'

/** Money that no receipt counts. All tills and the office share this list, so an entry is settled once. */

/** Details of a payment, for people to recognise it. */
interface PaymentSummary {
  id: string
  methodId: string
  amount: number
  saleId?: string | undefined
  storeId?: string | undefined
  shiftId?: string | null | undefined
  /** Name of the table. */
  table?: string
  like?: SimilarSlip | undefined
}

/** These concern other money than the payment's own, so its receipt doesn't settle them. */
const OTHER_MONEY_CODES: readonly string[] = [
  'ORPHAN_EVENT',
  'CONFLICTING_EVIDENCE',
  'PROOF_MISMATCH',
  'DUPLICATE_ALLOCATION',
]
export const isAboutPayment = (code: string): boolean => !OTHER_MONEY_CODES.includes(code)

/** The cashier whose shift took the money. */
export const cashierName = ({ state }: Pick<Shop, 'state'>, { shiftId }: Pick<PaymentSummary, 'shiftId'>) =>
  findById(state.staff, findById(state.shifts, shiftId)?.staffId)?.name

export function createPaymentExceptions(shop: Shop) {
  const put = (row: StoredException) => shop.record({ kind: 'row', list: 'payment-exceptions', id: row.id, row })
  const now = () => new Date(shop.now()).toISOString()

  const findByPayment = (id: string) => rowsWith(shop.longLists.paymentExceptions, 'attemptId', id)

  /**
   * Adds one entry per sum of money, however often it is reported. If its table is paid another way later, the entry's
   * reason changes to that.
   */
  function add(code: string, payment: PaymentSummary, detail?: PaymentException['detail']): void {
    const { id: attemptId, methodId, amount, saleId, storeId, shiftId, table, like } = payment
    const isSameEntry = (row: StoredException) =>
      isAboutPayment(code) ? isAboutPayment(row.code) : row.code === code && row.detail?.reference === detail?.reference
    const existing = findByPayment(attemptId).find(isSameEntry)
    if (existing && code === 'SETTLED_OTHERWISE' && !existing.resolved) put({ ...existing, code })
    if (existing) return
    const by = cashierName(shop, payment)
    put({
      id: randomUUID(),
      code,
      attemptId,
      attempt: { methodId, amount },
      ...omitEmpty({ storeId, shiftId, table, like, by }),
      ...((saleId || detail) && { detail: { ...(saleId && { saleId }), ...detail } }),
      at: now(),
    })
  }

  function settle(id: string, resolution: string, by = 'server', note = ''): void {
    const row = rowById(shop.longLists.paymentExceptions, id)
    if (row) put({ ...row, resolved: { resolution, note, by, at: now() } })
  }

  const openEntries = () => rowsWhere(shop.longLists.paymentExceptions, isUnsettled, Boolean)
  return { findByPayment, add, settle, openEntries }
}
