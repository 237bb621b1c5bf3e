import { sum } from '../../shared/core/money.ts'

/** What guests handed over and got back, counted apart from the books. */

interface Flow {
  table: string
  way: string
  /** Less than nothing where it went back. */
  amount: number
  /** The shift whose drawer it lies in; only cash has one. */
  shiftId: string
}

/** What a guest can show of their payment: a card's slip, or the phone that paid. */
export interface Proof {
  table: string
  way: 'card' | 'qris'
  amount: number
}

export function createGuests(note: (text: string) => void, met: Set<string>) {
  const flows: Flow[] = []
  /** By the table that others joined. */
  const joined = new Map<string, string>()
  const shown = new Map<string, number>()
  const proofs = new Map<string, Proof>()
  const phones = new Map<string, string>()
  const unsure = new Set<string>()
  const partyOf = (table: string): string => {
    const other = joined.get(table)
    return other ? partyOf(other) : table
  }

  function pay(table: string, way: string, amount: number, shiftId = ''): void {
    if (!amount) return
    flows.push({ table, way, amount, shiftId })
    met.add(`${way.split(' ')[0]}${amount < 0 ? ' back' : ''}`)
    note(`  ${table} ${amount > 0 ? 'hands over' : 'gets back'} ${Math.abs(amount)} by ${way}`)
  }
  function join(table: string, other: string): void {
    if (partyOf(table) !== partyOf(other)) joined.set(partyOf(table), partyOf(other))
    met.add('joined')
  }
  return {
    pay,
    join,
    partyOf,
    cashIn: (drawer: string) => sum(flows, ({ shiftId, amount }) => (shiftId === drawer ? amount : 0)),
    spent: (party: string) => sum(flows, ({ table, amount }) => (partyOf(table) === party ? amount : 0)),
    parties: () => [...new Set(flows.map(({ table }) => partyOf(table)))],
    /** Whose money it may be: a provider's is known by its id, any other by its amount. */
    whoPaid(amount: number, id = '') {
      const own = flows.filter(({ way }) => way === `terminal ${id}`)
      return (own.length ? own : flows.filter((row) => row.amount === amount)).map(({ table }) => partyOf(table))
    },
    proofs,
    /** By table, what the phone says that paid there. */
    phones,
    /** Paid, but nobody has seen it yet: the guests show their phone to whoever asks next. */
    shown,
    /** Nobody can tell what these have paid. */
    unsure,
    isUnsure: (party: string) => [...unsure, ...shown.keys()].some((table) => partyOf(table) === party),
  }
}
export type Guests = ReturnType<typeof createGuests>
