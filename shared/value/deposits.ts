import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import type { Deposit, DepositRefund } from './rows.ts'

export type HeldDeposit = Deposit & { remaining: number }

/** Money taken before a sale, with what is left of each part. */
export function deposits(state: State, { customerId }: { customerId?: string } = {}): HeldDeposit[] {
  const refunds = rowsWith(state.valueReceipts, 'type', 'DEPOSIT_REFUND') as DepositRefund[]
  const used = state.sales.flatMap((sale) =>
    sale.type === 'SALE' ? sale.payments.filter((row) => row.type === 'deposit') : [],
  )
  const back = ({ deposits: parts, depositId, amount }: DepositRefund) => parts ?? [{ depositId, amount }]
  return (rowsWith(state.valueReceipts, 'type', 'DEPOSIT') as Deposit[])
    .filter((row) => customerId === undefined || row.customerId === customerId)
    .map((row) => {
      const of = ({ depositId, amount }: { depositId?: string; amount: number }) => (depositId === row.id ? amount : 0)
      return { ...row, remaining: row.amount - sum(used, of) - sum(refunds.flatMap(back), of) }
    })
}
