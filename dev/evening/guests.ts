import { sum } from '../../shared/core/money.ts'

/** What guests handed over and got back, as they remember it: the books know nothing of this. */

interface Flow {
  table: string
  way: string
  /** Less than nothing where it went back. */
  amount: number
  /** The shift whose drawer or terminal took it. */
  shiftId: string | undefined
}

export function createGuests(note: (text: string) => void, met: Set<string>) {
  const flows: Flow[] = []
  /** By the table that others joined. */
  const joined = new Map<string, string>()
  /** What regulars have with the shop beside money; less than nothing is owed. */
  const kept = new Map<string, number>()
  const partyOf = (table: string): string => {
    const other = joined.get(table)
    return other ? partyOf(other) : table
  }
  return {
    pay(table: string, way: string, amount: number, shiftId?: string): void {
      if (!amount) return
      flows.push({ table, way, amount, shiftId })
      met.add(amount < 0 ? `${way} back` : way)
      note(`  ${table} ${amount > 0 ? 'hands over' : 'gets back'} ${Math.abs(amount)} by ${way}`)
    },
    kept,
    keeps(whose: string, amount: number): void {
      if (!amount) return
      kept.set(whose, (kept.get(whose) ?? 0) + amount)
      note(`  ${whose} has ${amount} ${amount > 0 ? 'more' : 'less'}: ${kept.get(whose)}`)
    },
    join(table: string, other: string): void {
      if (partyOf(table) !== partyOf(other)) joined.set(partyOf(table), partyOf(other))
    },
    partyOf,
    /** Where a list names no table, its guests show a slip of that amount. */
    whoHad: (amount: number) => flows.findLast((row) => Math.abs(row.amount) === amount)?.table ?? '?',
    parties: () => [...new Set(flows.flatMap(({ table }) => (table ? partyOf(table) : [])))],
    spent: (party: string) => sum(flows, ({ table, amount }) => (partyOf(table) === party ? amount : 0)),
    /** In one shift, or in all. */
    cameBy: (way: string, shiftId?: string) =>
      sum(flows, (flow) => (flow.way === way && (!shiftId || flow.shiftId === shiftId) ? flow.amount : 0)),
  }
}
export type Guests = ReturnType<typeof createGuests>
