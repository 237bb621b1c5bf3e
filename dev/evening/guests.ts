import { sum } from '../../shared/core/money.ts'

/** Payments and refunds as the guests remember them, independent of the books. */

interface GuestPayment {
  table: string
  method: string
  /** Negative for a refund. */
  amount: number
  /** The shift whose drawer or terminal took it. */
  shiftId: string | undefined
}

export function createGuests(note: (text: string) => void, coverage: Set<string>) {
  const payments: GuestPayment[] = []
  /** Maps a joined table to the one that its guests joined. */
  const joinedTables = new Map<string, string>()
  /** Customers' prepaid balances, and their debts as negative amounts. */
  const balances = new Map<string, number>()
  const findParty = (table: string): string => {
    const joinedTable = joinedTables.get(table)
    return joinedTable ? findParty(joinedTable) : table
  }
  return {
    recordPayment(table: string, method: string, amount: number, shiftId?: string): void {
      if (!amount) return
      payments.push({ table, method, amount, shiftId })
      coverage.add(amount < 0 ? `${method} back` : method)
      note(`  ${table} ${amount > 0 ? 'hands over' : 'gets back'} ${Math.abs(amount)} by ${method}`)
    },
    balances,
    changeBalance(key: string, amount: number): void {
      if (!amount) return
      balances.set(key, (balances.get(key) ?? 0) + amount)
      note(`  ${key} has ${amount} ${amount > 0 ? 'more' : 'less'}: ${balances.get(key)}`)
    },
    joinTables(table: string, targetTable: string): void {
      if (findParty(table) !== findParty(targetTable)) joinedTables.set(findParty(table), findParty(targetTable))
    },
    findParty,
    /** For lists that name no table: the one that last paid or got this amount. */
    findTableByAmount: (amount: number) => payments.findLast((row) => Math.abs(row.amount) === amount)?.table ?? '?',
    /** The method other than cash by which somebody last paid or got this amount. */
    findCashlessMethod: (amount: number) =>
      payments.findLast((row) => row.method !== 'cash' && Math.abs(row.amount) === Math.abs(amount))?.method ?? 'card',
    parties: () => [...new Set(payments.flatMap(({ table }) => (table ? findParty(table) : [])))],
    netPaid: (party: string) => sum(payments, ({ table, amount }) => (findParty(table) === party ? amount : 0)),
    /** Covers all shifts if none is given. */
    received: (method: string, shiftId?: string) =>
      sum(payments, (payment) =>
        payment.method === method && (!shiftId || payment.shiftId === shiftId) ? payment.amount : 0,
      ),
  }
}
export type Guests = ReturnType<typeof createGuests>
