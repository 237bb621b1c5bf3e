import { groupBy } from '../core/groups.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { tableOf } from './seats.ts'

/** A shop's tables, rooms and seats are names; a ticket takes the place whose name it bears. */

export const placeNames = (state: State, storeId: string): readonly string[] =>
  findById(state.stores, storeId)?.ticketNames ?? []

export const ticketKey = (name: string | null | undefined): string => (name ?? '').trim().toLowerCase()

/** Where a dish is served: an order may bear the name of its guest, who sits at a table all the same. */
export function servedAt({ restaurantTables }: State, ticket: Pick<Ticket, 'name' | 'ext'>): string {
  const { name = '' } = ticket
  const table = findById(restaurantTables, tableOf(ticket))?.name
  if (!table || `${ticketKey(name)} `.startsWith(`${ticketKey(table)} `)) return name
  return name ? `${table} · ${name}` : table
}

/** The tickets by the place they take; those without a name only where they are asked for. */
export const ticketsByKey = (tickets: readonly Ticket[], unnamed = false): Map<string, Ticket[]> =>
  groupBy(tickets, ({ name }) => ticketKey(name) || (unnamed ? '' : null))

const { compare } = new Intl.Collator('en', { numeric: true })

/** Table 2 stands before table 10. */
export const byName = (one: string, other: string): number => compare(one, other)

/** The shop's own places first and in its order, then the other names; tickets of one name stay together. */
export function inPlaceOrder(tickets: readonly Ticket[], names: readonly string[]): Ticket[] {
  const ranks = new Map(names.map((name, at) => [ticketKey(name), at]))
  const rank = (key: string) => ranks.get(key) ?? names.length
  return tickets.toSorted((one, other) => {
    const [first, second] = [ticketKey(one.name), ticketKey(other.name)]
    return rank(first) - rank(second) || byName(first, second)
  })
}
