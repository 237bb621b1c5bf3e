import { accountPockets, pocketsSettled } from '../accounts/pockets.ts'
import type { ReceivableMove } from '../accounts/rows.ts'
import { overdueAmount, receivablesReport } from '../accounts/statement.ts'
import { compareStrings } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { DAY_MS } from '../core/time.ts'
import { getOrCreate } from '../receipts/amounts.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { accountCustomerId, servesStore } from '../value/account.ts'
import { receivableBalances, receivableMoves } from '../value/ledger.ts'

/** Tabs are listed from this age. */
const AGEING_DAYS = 7

interface Charge {
  storeId: string
  at: string
  dueAt: string
  amount: number
}

/** Unpaid charges of each customer at an instant. Payments settle the oldest charges first. */
function unpaidCharges(state: State, end: string): Map<string, Charge[]> {
  const moveCustomerId = ({ accountId }: ReceivableMove) => accountCustomerId(accountId)
  const moves = receivableMoves(state)
    .filter((move) => move.kind !== 'carry' && moveCustomerId(move) !== null && move.at < end)
    .sort((a, b) => compareStrings(a.at, b.at))
  const queues = new Map<string, Charge[]>()
  for (const move of moves) {
    const customerId = moveCustomerId(move) as string
    const queue = getOrCreate(queues, customerId, () => [])
    const { at, storeId, amount } = move
    if (amount > 0) queue.push({ at, dueAt: move.dueAt || at, storeId: storeId ?? MAIN_STORE, amount })
    let paid = Math.max(0, -amount)
    while (paid > 0 && queue[0]) {
      const share = Math.min(paid, queue[0].amount)
      paid -= share
      queue[0].amount -= share
      if (queue[0].amount === 0) queue.shift()
    }
  }
  return queues
}

/**
 * Overdue balances of agencies, companies and folios, and guests who left without settling. Customers' tabs aren't
 * included.
 */
export function namedAccounts(state: State, storeId: string, end: string) {
  if (!state.accounts) return {}
  const overdue = receivablesReport(state, { at: end, storeId })
    .rows.filter((row) => row.kind !== 'customer' && overdueAmount(row, row.balance) > 0)
    .map((row) => {
      const { accountId, label, kind, balance, over90 } = row
      return { accountId, label, kind, amount: overdueAmount(row, balance), balance, over90 }
    })
    .sort((a, b) => b.over90 - a.over90 || b.amount - a.amount || a.label.localeCompare(b.label))
  const balances = receivableBalances(state)
  const departures = state.accounts.flatMap((account) => {
    if (account.kind !== 'folio' || account.status === 'closed' || !servesStore(account, storeId)) return []
    const { id: accountId, label, to } = account
    if (!to || Date.parse(to) >= Date.parse(end)) return []
    const pockets = accountPockets(state, accountId, end, balances)
    if (pocketsSettled(pockets)) return []
    const { receivable: balance, deposit, guarantee } = pockets
    return { accountId, label, to, balance, held: deposit + guarantee }
  })
  departures.sort((a, b) => Date.parse(a.to) - Date.parse(b.to))
  return { ...(overdue.length && { overdue }), ...(departures.length && { departures }) }
}

/** Customers of a shop who have owed money for a week or more. They are left out while no charge is due. */
export function ageingTabs(state: State, storeId: string, end: number) {
  const tabs = [...unpaidCharges(state, new Date(end).toISOString())].flatMap(([customerId, queue]) => {
    const [oldest] = queue
    if (!oldest || !queue.some((charge) => charge.storeId === storeId)) return []
    if (!queue.some(({ dueAt }) => Date.parse(dueAt) <= end)) return []
    const days = Math.floor((end - Date.parse(oldest.at)) / DAY_MS)
    if (days < AGEING_DAYS) return []
    const name = rowById(state.customers, customerId)?.name ?? customerId
    return { customerId, name, balance: sum(queue, (charge) => charge.amount), since: oldest.at, days }
  })
  return tabs.sort((a, b) => b.days - a.days || b.balance - a.balance)
}
