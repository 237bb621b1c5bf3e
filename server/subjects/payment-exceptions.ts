import { randomUUID } from 'node:crypto'
import { omitEmpty } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PaymentException, SimilarSlip } from '../../shared/payments/rows.ts'
import { defineList } from '../lists.ts'
import type { Shop } from '../shop.ts'

/** Money that no receipt counts. All tills and the office share this list, so an entry is settled once. */

interface Resolution {
  resolution: string
  note: string
  by: string
  at: string
}

type StoredException = PaymentException & { at: string; resolved?: Resolution }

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

const storedExceptions = defineList<StoredException>('payment-exceptions')

export function createPaymentExceptions(shop: Shop) {
  const list = storedExceptions(shop)
  const now = () => new Date(shop.now()).toISOString()

  const findByPayment = (id: string) => list.all().filter(({ attemptId }) => attemptId === id)

  /**
   * Adds one entry per sum of money, however often it is reported. If its table is paid another way later, the entry's
   * reason changes to that.
   */
  function add(code: string, payment: PaymentSummary, detail?: PaymentException['detail']): void {
    const { id: attemptId, methodId, amount, saleId, storeId, shiftId, table, like } = payment
    const isSameEntry = (row: StoredException) =>
      isAboutPayment(code) ? isAboutPayment(row.code) : row.code === code && row.detail?.reference === detail?.reference
    const existing = findByPayment(attemptId).find(isSameEntry)
    if (existing && code === 'SETTLED_OTHERWISE' && !existing.resolved) list.put(existing.id, { ...existing, code })
    if (existing) return
    const by = cashierName(shop, payment)
    const id = randomUUID()
    list.put(id, {
      id,
      code,
      attemptId,
      attempt: { methodId, amount },
      ...omitEmpty({ storeId, shiftId, table, like, by }),
      ...((saleId || detail) && { detail: { ...(saleId && { saleId }), ...detail } }),
      at: now(),
    })
  }

  function settle(id: string, resolution: string, by = 'server', note = ''): void {
    const row = list.get(id)
    if (row) list.put(id, { ...row, resolved: { resolution, note, by, at: now() } })
  }

  return { findByPayment, add, settle, openEntries: () => list.all().filter(({ resolved }) => !resolved) }
}
