import { sum } from '../../shared/core/money.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'

/** What guests handed over and got back, counted apart from the books. */

interface Flow {
  table: string
  way: string
  /** Less than nothing where it went back. */
  amount: number
  /** The shift whose drawer or terminal took it. */
  shiftId: string
  slip?: Slip
}

/** A card's slip, or the phone that paid: its guest shows it to whoever asks them for money once more. */
export interface Slip {
  table: string
  way: 'card' | 'qris'
  amount: number
  /** So much of it is for the staff. */
  tip: number
  /** And for the bank. */
  fee: number
  /** What cashiers type of it. */
  word: string
  /** The lines of the bill that it paid. */
  lines: readonly unknown[]
  /** The payments that tills have kept for it, and their sales. */
  known: string[]
  /** When they paid. */
  at: number
  /** So often its guest showed it. */
  times: number
  /** The most that any till was told of it. */
  told: number
  /** A cashier looks at it now: nobody else sees it. */
  isAtHand: boolean
  /** The payments or sales of which its guest has read that it paid. */
  takenAs: string[]
  /** Its guest had its money back, as a share. */
  isBack?: true
}

/** Less than nothing where a party sent it away again. */
type Ordered = BasketLine & { table: string }

export interface Told {
  note(text: string): void
  /** Money went back to guests who had given no cause for it: they had been asked for too much. */
  surprised(party: string, amount: number): void
  met: Set<string>
  /** What they have with the shop when they come. */
  before: ReadonlyMap<string, number>
}

export function createGuests({ note, surprised, met, before }: Told) {
  const flows: Flow[] = []
  const slips: Slip[] = []
  /** By the table that others joined. */
  const joined = new Map<string, string>()
  /** What each party left for the staff. */
  const tips = new Map<string, number>()
  /** Parties that changed their minds about something that they had paid. */
  const changed = new Set<string>()
  /** What guests have with the shop beside money, by the end of a card or their name; less than nothing is owed. */
  const kept = new Map(before)
  /** Each time that it became more or less. */
  const moves: Array<{ whose: string; amount: number }> = []
  const ordered: Ordered[] = []
  const partyOf = (table: string): string => {
    const other = joined.get(table)
    return other ? partyOf(other) : table
  }

  const hasChanged = (table: string) => [...changed].some((one) => partyOf(one) === partyOf(table))

  function pay(table: string, way: string, amount: number, shiftId = '', slip?: Slip): void {
    if (!amount) return
    flows.push({ table, way, amount, shiftId, ...(slip && { slip }) })
    if (amount < 0 && !hasChanged(table)) surprised(table, -amount)
    met.add(`${way.split(' ')[0]}${amount < 0 ? ' back' : ''}`)
    note(`  ${table} ${amount > 0 ? 'hands over' : 'gets back'} ${Math.abs(amount)} by ${way}`)
  }
  function paysBy(
    shown: Pick<Slip, 'table' | 'way' | 'amount' | 'tip' | 'fee' | 'word' | 'lines' | 'at'>,
    shiftId?: string,
  ): Slip {
    const slip: Slip = { ...shown, known: [], takenAs: [], times: 1, told: 0, isAtHand: true }
    pay(shown.table, shown.way, shown.amount, shiftId, slip)
    slips.push(slip)
    return slip
  }
  function join(table: string, other: string): void {
    if (partyOf(table) !== partyOf(other)) joined.set(partyOf(table), partyOf(other))
  }
  /** Whether no shift was open where it was shown. */
  const isOutside = (slip: Slip) => flows.some((flow) => flow.slip === slip && !flow.shiftId)
  const isOf = (party: string) => (row: { table: string }) => partyOf(row.table) === partyOf(party)
  return {
    pay,
    paysBy,
    kept,
    moves,
    ordered,
    /** What they want from now on, or no longer. */
    orders(table: string, lines: readonly BasketLine[], sign: 1 | -1): Ordered[] {
      const rows = lines.map((line) => ({ ...line, table, quantity: sign * line.quantity }))
      ordered.push(...rows)
      return rows
    },
    keeps(whose: string, amount: number) {
      kept.set(whose, (kept.get(whose) ?? 0) + amount)
      if (amount) moves.push({ whose, amount })
      note(`  ${whose} has ${amount} ${amount > 0 ? 'more' : 'less'}: ${kept.get(whose)}`)
    },
    /** Whoever finishes a bill has its slips, also those that a colleague took at the same till. */
    finishes(payments: readonly string[], shiftId = '') {
      for (const flow of flows)
        if (payments.some((id) => flow.way.endsWith(` ${id}`) || flow.slip?.known.includes(id))) flow.shiftId = shiftId
    },
    /** Cash out of a drawer that was no guest's. */
    buys: (amount: number, shiftId = '') => void flows.push({ table: '', way: 'cash', amount: -amount, shiftId }),
    join,
    partyOf,
    /** Something that this party has paid may go back from now on. */
    mayGetBack: (party: string) => void changed.add(party),
    hasChanged,
    tip(table: string, amount: number) {
      tips.set(table, (tips.get(table) ?? 0) + amount)
      met.add('tip')
    },
    /** The most that one of them has left for the staff by card or phone. */
    tipOnSlip: (party: string) => Math.max(0, ...slips.filter(isOf(party)).map(({ tip }) => tip)),
    tipped: (party: string) => sum([...tips], ([table, amount]) => (partyOf(table) === party ? amount : 0)),
    /** In one shift, or in all. */
    cameBy(way: string, shiftId?: string) {
      const own = flows.filter((flow) => flow.way.split(' ')[0] === way && flow.shiftId === (shiftId ?? flow.shiftId))
      return sum(own, ({ amount }) => amount)
    },
    spent: (party: string) => sum(flows.filter(isOf(party)), ({ amount }) => amount),
    parties: () => [...new Set(flows.flatMap(({ table }) => (table ? partyOf(table) : [])))],
    slips,
    slipsOf: (table: string) => slips.filter(isOf(table)),
    /** Another till may have booked it than the one where its guest had paid. */
    isShownTwice: () => slips.some(({ times }) => times > 1),
    isOutside,
    /** What no till was ever told of, since it broke under its cashier's hands. */
    untold: (way: string) => sum(slips, (slip) => (slip.way === way && !isOutside(slip) ? slip.amount - slip.told : 0)),
    /** Whose money it may be: a provider's is known by its id, any other by its amount. */
    whoPaid(amount: number, id = '') {
      const own = flows.filter(({ way }) => way === `terminal ${id}`)
      return (own.length ? own : flows.filter((row) => row.amount === amount)).map(({ table }) => partyOf(table))
    },
  }
}
export type Guests = ReturnType<typeof createGuests>
