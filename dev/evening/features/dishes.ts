import { sumsBy } from '../../../shared/core/money.ts'
import { roundQuantity } from '../../../shared/core/validate.ts'
import { takenOffBefore } from '../../../shared/tickets/paid-anyway.ts'
import type { Fault } from '../books.ts'
import type { Feature } from '../feature.ts'

/** Guests have on their receipts what they ordered, and nothing else. */
export const dishes: Feature = {
  odds: 100,
  *reads({ shop, guests, state, partyOf }): Generator<Fault> {
    if (!shop.isCalm) return
    const isOnMenu = ({ itemId }: { itemId: string }) => shop.menu.some(({ id }) => id === itemId)
    const name = (party: string, { itemId }: { itemId: string }) => `${itemId} for ${party}`
    const had = guests.ordered.map((line) => [name(guests.partyOf(line.table), line), line.quantity] as const)
    const sold = state().sales.flatMap((sale) =>
      sale.type === 'SALE'
        ? sale.lines.filter(isOnMenu).map((line) => [name(partyOf(sale.id), line), line.quantity] as const)
        : [],
    )
    const [were, are] = [had, sold].map((rows) => sumsBy(rows, (row) => row))
    // Of a dish that a colleague took off a moment before they paid, the till tells them: they may have that money back.
    const told = state().sales.flatMap(({ id }) => (takenOffBefore(state(), id) ? ` for ${partyOf(id)}` : []))
    for (const what of new Set([...(were?.keys() ?? []), ...(are?.keys() ?? [])])) {
      const [was, is] = [were, are].map((sums) => roundQuantity(sums?.get(what) ?? 0))
      if (was !== is && !told.some((party) => what.endsWith(party)))
        yield { kind: 'not what they ordered', detail: `${what}: ${is}, and not ${was}` }
    }
  },
}
