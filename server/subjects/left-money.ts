import { randomUUID } from 'node:crypto'
import { omitEmpty } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { LikeSlip, PaymentException } from '../../shared/payments/rows.ts'
import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'

/** The one list of money that no receipt counts: tills and the office settle it, and what one has settled is settled for all. */

interface Resolution {
  resolution: string
  note: string
  by: string
  at: string
}

type LeftMoney = PaymentException & { at: string; resolved?: Resolution }

/** A payment as far as it tells people what it was. */
interface Paid {
  id: string
  methodId: string
  amount: number
  saleId?: string | undefined
  storeId?: string | undefined
  shiftId?: string | null | undefined
  /** What its guests' table was called. */
  table?: string
  like?: LikeSlip | undefined
}

/** About money beside that of the payment, which its receipt doesn't answer. */
const OTHER_MONEY: readonly string[] = [
  'ORPHAN_EVENT',
  'CONFLICTING_EVIDENCE',
  'PROOF_MISMATCH',
  'DUPLICATE_ALLOCATION',
]
export const isOfPayment = (code: string): boolean => !OTHER_MONEY.includes(code)

/** Whose till it was. */
export const takenBy = ({ state }: Pick<Shop, 'state'>, { shiftId }: Pick<Paid, 'shiftId'>) =>
  findById(state.staff, findById(state.shifts, shiftId)?.staffId)?.name

const listOf = keptList<LeftMoney>('payment-exceptions')

export function createLeftMoney(shop: Shop) {
  const list = listOf(shop)
  const now = () => new Date(shop.now()).toISOString()

  const about = (id: string) => list.all().filter(({ attemptId }) => attemptId === id)

  /** One sum is one entry, whatever was said of it. Once its table is paid another way, that is why it waits. */
  function raise(code: string, paid: Paid, more?: PaymentException['detail']): void {
    const { id: attemptId, methodId, amount, saleId, storeId, shiftId, table, like } = paid
    const isIt = (row: LeftMoney) =>
      isOfPayment(code) ? isOfPayment(row.code) : row.code === code && row.detail?.reference === more?.reference
    const known = about(attemptId).find(isIt)
    if (known && code === 'SETTLED_OTHERWISE' && !known.resolved) list.put(known.id, { ...known, code })
    if (known) return
    const by = takenBy(shop, paid)
    const id = randomUUID()
    list.put(id, {
      id,
      code,
      attemptId,
      attempt: { methodId, amount },
      ...omitEmpty({ storeId, shiftId, table, like, by }),
      ...((saleId || more) && { detail: { ...(saleId && { saleId }), ...more } }),
      at: now(),
    })
  }

  function settle(id: string, resolution: string, by = 'server', note = ''): void {
    const row = list.get(id)
    if (row) list.put(id, { ...row, resolved: { resolution, note, by, at: now() } })
  }

  return { about, raise, settle, open: () => list.all().filter(({ resolved }) => !resolved) }
}
