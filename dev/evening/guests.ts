import { sum } from '../../shared/core/money.ts'

/** What guests handed over and got back, counted apart from the books. */

interface Flow {
  table: string
  way: string
  /** Less than nothing where it went back. */
  amount: number
}

export function createGuests(note: (text: string) => void, met: Set<string>) {
  const flows: Flow[] = []
  /** By the table that others joined. */
  const joined = new Map<string, string>()
  const partyOf = (table: string): string => {
    const other = joined.get(table)
    return other ? partyOf(other) : table
  }

  function pay(table: string, way: string, amount: number): void {
    if (!amount) return
    flows.push({ table, way, amount })
    met.add(`${way.split(' ')[0]}${amount < 0 ? ' back' : ''}`)
    note(`  ${table} ${amount > 0 ? 'hands over' : 'gets back'} ${Math.abs(amount)} by ${way}`)
  }
  function join(table: string, other: string): void {
    if (partyOf(table) !== partyOf(other)) joined.set(partyOf(table), partyOf(other))
  }
  return {
    pay,
    join,
    partyOf,
    cash: () => sum(flows, ({ way, amount }) => (way === 'cash' ? amount : 0)),
    spent: (party: string) => sum(flows, ({ table, amount }) => (partyOf(table) === party ? amount : 0)),
    parties: () => [...new Set(flows.map(({ table }) => partyOf(table)))],
    /** Whose money it may be, where a list names no table. */
    whoPaid: (amount: number) => flows.filter((row) => row.amount === amount).map(({ table }) => partyOf(table)),
    /** Paid, but nobody has seen it yet: the guests show their phone to whoever asks next. */
    shown: new Map<string, number>(),
    /** Nobody can tell what they paid for. */
    unsure: new Set<string>(),
  }
}
export type Guests = ReturnType<typeof createGuests>
