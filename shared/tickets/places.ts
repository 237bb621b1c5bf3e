import { groupBy } from '../core/groups.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { tableOf } from './seats.ts'

/** Tables, rooms and seats are names. A ticket occupies the place that it is named after. */

export const placeNames = (state: State, storeId: string): readonly string[] =>
  findById(state.stores, storeId)?.ticketNames ?? []

export const ticketKey = (name: string | null | undefined): string => (name ?? '').trim().toLowerCase()

/** The ticket's table and name, as its slips show them: an order may be named after its guest and still be seated. */
export function slipTicketName({ restaurantTables }: State, ticket: Pick<Ticket, 'name' | 'ext'>): string {
  const { name = '' } = ticket
  const table = findById(restaurantTables, tableOf(ticket))?.name
  if (!table || `${ticketKey(name)} `.startsWith(`${ticketKey(table)} `)) return name
  return name ? `${table} · ${name}` : table
}

/** Slips of third-party servers have the ticket's name alone. With its table, the guests would seem to have moved. */
export const isNameWithoutTable = (state: State, ticket: Pick<Ticket, 'name'> | null | undefined, slipName: string) =>
  state.thirdParty === true && slipName === ticket?.name

/** Groups tickets by place. Those without a name are left out, or are one group if `includesUnnamed`. */
export const ticketsByKey = (tickets: readonly Ticket[], includesUnnamed = false): Map<string, Ticket[]> =>
  groupBy(tickets, ({ name }) => ticketKey(name) || (includesUnnamed ? '' : null))

const { compare } = new Intl.Collator('en', { numeric: true })

/** Sorts "Table 2" before "Table 10". */
export const byName = (a: string, b: string): number => compare(a, b)

/** Sorts by the shop's list of places, then by name. */
export function sortTicketsByPlace(tickets: readonly Ticket[], names: readonly string[]): Ticket[] {
  const ranks = new Map(names.map((name, at) => [ticketKey(name), at]))
  const rank = (key: string) => ranks.get(key) ?? names.length
  return tickets.toSorted((a, b) => {
    const [first, second] = [ticketKey(a.name), ticketKey(b.name)]
    return rank(first) - rank(second) || byName(first, second)
  })
}
