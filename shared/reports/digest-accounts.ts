/*
 * Works out who owes money at a given end time, in generators that the caller drives step by step
 * and whose return value is the result. One path replays customers' ledger moves to find the
 * charges still open and their age. The other reads receivable rows and pockets to find overdue
 * accounts and unsettled departures. Both only read the state, and the lists they return are
 * already sorted.
 */
import { accountPockets, pocketsSettled } from '../accounts/pockets.ts'
import type { ReceivableMove } from '../accounts/rows.ts'
import { overdueAmount, receivablesSteps } from '../accounts/statement.ts'
import { compareStrings, getOrCreate } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { DAY_MS } from '../core/time.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { accountCustomerId, servesStore } from '../value/account.ts'
import { receivableBalances, receivableMoveSteps } from '../value/ledger.ts'

/** Tabs are listed from this age. */
const AGEING_DAYS = 7

/**
 * `amount` is what is still unpaid. It shrinks in place as payments are applied, so it isn't the
 * original charge.
 */
interface Charge {
  storeId: string
  at: string
  dueAt: string
  amount: number
}

/** Charges that are unpaid at `end`, by customer id. Payments settle the oldest charges first. */
function* unpaidCharges(state: State, end: string): Generator<void, Map<string, Charge[]>> {
  const moveCustomerId = ({ accountId }: ReceivableMove) => accountCustomerId(accountId)
  // Time order matters here, because a payment below only settles charges that are already in the
  // queue. `end` is exclusive.
  const moves = (yield* receivableMoveSteps(state))
    .filter((move) => move.kind !== 'carry' && moveCustomerId(move) !== null && move.at < end)
    .sort((a, b) => compareStrings(a.at, b.at))
  const chargesByCustomer = new Map<string, Charge[]>()
  for (const move of moves) {
    yield
    const customerId = moveCustomerId(move) as string
    const charges = getOrCreate(chargesByCustomer, customerId, () => [])
    const { at, storeId, amount } = move
    // A charge without a due date is due at once, and one without a shop counts for the main
    // store.
    if (amount > 0) charges.push({ at, dueAt: move.dueAt || at, storeId: storeId ?? MAIN_STORE, amount })
    // With charges of 100 and 50, a move of -120 removes the first charge and leaves 30 of the
    // second. The loop also ends when no charge is left.
    let paid = Math.max(0, -amount)
    while (paid > 0 && charges[0]) {
      const settledAmount = Math.min(paid, charges[0].amount)
      paid -= settledAmount
      charges[0].amount -= settledAmount
      if (charges[0].amount === 0) charges.shift()
    }
  }
  return chargesByCustomer
}

/**
 * Fields of the digest for all accounts but customers' tabs: overdue balances, and guests who left without settling.
 * Empty fields are left out.
 */
export function* namedAccounts(state: State, storeId: string, end: string) {
  if (!state.accounts) return {}
  const { rows } = yield* receivablesSteps(state, { at: end, storeId })
  const overdue = rows
    .filter((row) => row.kind !== 'customer' && overdueAmount(row, row.balance) > 0)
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
  // Spreading the 0 of an empty list adds no field, so its key is absent.
  return { ...(overdue.length && { overdue }), ...(departures.length && { departures }) }
}

/**
 * Customers who have owed money for a week or more, and some of it to this shop. They are left out while no charge is
 * due. Balances include charges of other shops.
 */
export function* ageingTabs(state: State, storeId: string, end: number) {
  const tabs = [...(yield* unpaidCharges(state, new Date(end).toISOString()))].flatMap(([customerId, charges]) => {
    const [oldest] = charges
    if (!oldest || !charges.some((charge) => charge.storeId === storeId)) return []
    if (!charges.some(({ dueAt }) => Date.parse(dueAt) <= end)) return []
    // Age runs from the oldest unpaid charge, not from its due date, in whole days: 6.9 days count
    // as 6 and stay below the limit.
    const days = Math.floor((end - Date.parse(oldest.at)) / DAY_MS)
    if (days < AGEING_DAYS) return []
    const name = rowById(state.customers, customerId)?.name ?? customerId
    return { customerId, name, balance: sum(charges, (charge) => charge.amount), since: oldest.at, days }
  })
  return tabs.sort((a, b) => b.days - a.days || b.balance - a.balance)
}
