import { sum } from '../../shared/core/money.ts'
import { firstNaming, rowById, rowsWith } from '../../shared/core/row-index.ts'
import { isOnWord, moneyIn, moneyOf } from '../../shared/payments/came.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'
import { createLeftMoney } from './left-money.ts'
import { isClosed } from './table-charges.ts'

/** Entries that no provider can return: shares that guests are owed, and what tills of before had told of their counter. */

interface Told {
  id: string
  ticketId?: string
  saleId: string
  methodId: string
  amount: number
  tip?: number
  hasCome: boolean
  /** When it was told first. */
  at: number
}

/** A till that still works has booked by then what stood on its payment page. */
const BOOKED_MS = 10 * 60_000

const toldBy = keptList<{ money: Told[] }>('counter-money')

export function createCounterMoney(shop: Shop) {
  const left = createLeftMoney(shop)
  const told = toldBy(shop)

  /** What of an entry lies in no receipt and no share, and didn't go back out of a drawer either. */
  function leftOf({ attemptId: id = '', attempt, detail }: PaymentException): number {
    const { sales, ticketPayments, cashMovements } = shop.state
    const share = rowById(ticketPayments, id)
    const sale = firstNaming(sales, moneyIn, id) ?? rowById(sales, detail?.saleId)
    const isIt = (row: NonNullable<typeof sale>['payments'][number]) =>
      moneyOf(row) ? moneyOf(row) === id : row.methodId === attempt?.methodId && isOnWord(row)
    const paid = share ? [share] : (sale?.payments.filter(isIt) ?? [])
    const back = rowsWith(cashMovements, 'moneyId', id)
    return (attempt?.amount ?? 0) - sum(paid, ({ amount, tip = 0 }) => amount + tip) - sum(back, ({ amount }) => amount)
  }

  /** Tills tell no more of it: what they had told, and nobody has booked, is an entry of the list. */
  function takeOver(): void {
    for (const { tip = 0, ...row } of told.all().flatMap(({ money }) => money)) {
      if (!row.hasCome || shop.now() - row.at < BOOKED_MS || left.about(row.id).length) continue
      const paid = { ...row, amount: row.amount + tip }
      const entry = { id: '', code: '', attemptId: row.id, attempt: paid, detail: paid }
      if (leftOf(entry) > 0) left.raise(isClosed(shop.state, row) ? 'SETTLED_OTHERWISE' : 'WITHOUT_SALE', paid)
    }
  }

  return { leftOf, takeOver }
}
