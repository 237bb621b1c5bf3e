import type { State } from '../state/model.ts'
import { maskCode, resolveCard } from '../value/cards.ts'
import { prepaidLots, sumRemaining } from '../value/lots.ts'

/** The answer to anybody who has a card's code. It never names the customer. */
export interface CardLookup {
  code: string
  balance: number
  units?: number
  /** The earliest expiry of what it still holds. */
  expiresAt: string | null
  status: 'active' | 'empty' | 'expired'
}

/** Null if the state has no card with this code, or no lots of it. */
export function cardLookup(state: State, code: string, at: string): CardLookup | null {
  const account = resolveCard(state, code)
  if (account === null) return null
  const lots = prepaidLots(state, { account, at })
  // A card that was used up long ago: only the shop server still has its lots.
  if (!lots.length) return null
  const usableLots = lots.filter((lot) => !lot.expired)
  const { stored: balance, units } = sumRemaining(usableLots)
  const [expiresAt = null] = usableLots.flatMap((lot) => lot.expiresAt ?? []).sort()
  return {
    code: maskCode(code),
    balance,
    ...(lots.some((lot) => lot.units !== undefined) && { units }),
    expiresAt,
    status: usableLots.length ? (balance || units ? 'active' : 'empty') : 'expired',
  }
}
