import type { State } from '../state/model.ts'
import { maskCode, resolveCard } from '../value/cards.ts'
import { prepaidLots, sumRemaining } from '../value/lots.ts'

/** What whoever holds a card may know of it; never whose it was. */
export interface CardLookup {
  code: string
  balance: number
  units?: number
  /** The first end among what it still holds. */
  expiresAt: string | null
  status: 'active' | 'empty' | 'expired'
}

export function cardLookup(state: State, code: string, at: string): CardLookup | null {
  const account = resolveCard(state, code)
  if (account === null) return null
  const lots = prepaidLots(state, { account, at })
  // Used up long ago: the shop server still knows how.
  if (!lots.length) return null
  const live = lots.filter((lot) => !lot.expired)
  const { stored: balance, units } = sumRemaining(live)
  const [expiresAt = null] = live.flatMap((lot) => lot.expiresAt ?? []).sort()
  return {
    code: maskCode(code),
    balance,
    ...(lots.some((lot) => lot.units !== undefined) && { units }),
    expiresAt,
    status: live.length ? (balance || units ? 'active' : 'empty') : 'expired',
  }
}
