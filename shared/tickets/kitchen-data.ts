import { type Allergy, ticketAllergy } from '../catalogue/allergens.ts'
import { sum } from '../core/money.ts'
import { isPlainObject, type PlainObject, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import { ALLERGENS, MAX_ALLERGY_NOTE } from '../schemas/allergens.ts'
import type { Ext } from '../schemas/ext.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, SlipLine, Ticket } from './rows.ts'
import { dishCounts, dishOfKey, latestSlip } from './slips.ts'
import { ticketLineKey } from './ticket-record.ts'

/** What the kitchen keeps on a ticket and on its lines: the guests' allergies, and what each line already sent. */

export function productionData(row: { ext?: unknown } | undefined): PlainObject {
  const production = isPlainObject(row?.ext) ? row.ext.production : undefined
  return isPlainObject(production) ? production : {}
}

/** Nothing empty stays behind. */
function putProduction(row: { ext?: Ext | null }, production: PlainObject): void {
  const { production: _old, ...others } = (row.ext ?? {}) as PlainObject
  const kept = Object.entries(production).filter(([, value]) => value !== undefined)
  const next = kept.length ? { ...others, production: Object.fromEntries(kept) } : others
  if (Object.keys(next).length) row.ext = next as Ext
  else delete row.ext
}

export const setProduction = (row: { ext?: Ext | null }, values: PlainObject): void =>
  putProduction(row, { ...productionData(row), ...values })

/**
 * A ticket as a till is about to save it, with what the kitchen was told since the till loaded it: sending changes no
 * revision, so an older copy would otherwise cook a course that waits, or forget an allergy.
 */
export function withKitchenData<Data extends Pick<Ticket, 'ext' | 'lines'>>(stored: Ticket, data: Data): Data {
  const known = new Map(stored.lines.map((line, index) => [ticketLineKey(line, index), line]))
  const lines = data.lines.map((line, index) => {
    const same = known.get(ticketLineKey(line, index))
    if (!same) return line
    const next = { ...line }
    putProduction(next, productionData(same))
    return next
  })
  const next = { ...data, lines }
  putProduction(next, productionData(stored))
  return next
}

export function setTicketAllergy(ticket: Ticket, allergy: Allergy | null): void {
  const { allergens, note } = allergy ?? { allergens: [], note: '' }
  setProduction(ticket, { allergens: allergens.length ? allergens : undefined, allergyNote: note || undefined })
}

/** Guests who join a table bring their allergies along. */
export function joinAllergies(target: Ticket, tickets: readonly Ticket[]): void {
  const all = tickets.map(ticketAllergy).filter((allergy) => allergy !== null)
  if (all.length === 0) return
  const allergens = ALLERGENS.filter((tag) => all.some((allergy) => allergy.allergens.includes(tag)))
  const note = [...new Set(all.map((allergy) => allergy.note).filter(Boolean))].join(' · ')
  const fits = note.length <= MAX_ALLERGY_NOTE
  setTicketAllergy(target, { allergens, note: fits ? note : `${note.slice(0, MAX_ALLERGY_NOTE - 1)}…` })
}

export interface SentPart {
  key: string
  quantity: number
  stationIds: string[]
}

/** What a line already sent, and under which ticket, so that a split or a merge neither cancels nor repeats a dish. */
export interface SentCounter {
  quantity: number
  ticketId: string
  parts: SentPart[]
}

export function lineSent(line: { ext?: unknown }): SentCounter | null {
  const { sent } = productionData(line)
  return isPlainObject(sent) && Array.isArray(sent.parts) ? (sent as unknown as SentCounter) : null
}

/** One line became two: what was sent of it stays with the first as far as it goes, and the rest with the other. */
export function shareSent(kept: BasketLine, moved: BasketLine): void {
  const sent = lineSent(kept)
  if (!sent?.quantity) return
  const stays = Math.min(sent.quantity, kept.quantity)
  const share = stays / sent.quantity
  const first = sent.parts.map((part) => ({ ...part, quantity: roundQuantity(part.quantity * share) }))
  const rest = sent.parts.map((part, at) => {
    return { ...part, quantity: roundQuantity(part.quantity - (first[at]?.quantity ?? 0)) }
  })
  setProduction(kept, { sent: { ...sent, quantity: stays, parts: first } })
  setProduction(moved, { sent: { ...sent, quantity: roundQuantity(sent.quantity - stays), parts: rest } })
}

// ---------- what each station holds of a ticket ----------

type Handed = NonNullable<KitchenOrder['left']>[number]

/** What a slip still stands for, without what went on to other tickets. */
function slipPicture({ snapshot, left = [] }: KitchenOrder): SlipLine[] {
  return (snapshot ?? []).flatMap((line) => {
    const gone = sum(
      left.filter(({ key }) => key === line.key),
      ({ quantity }) => quantity,
    )
    const quantity = roundQuantity(line.quantity - gone)
    return quantity > 0 ? { ...line, quantity } : []
  })
}

/** Dishes that were made under another ticket. The next slip of their new one tells the station so. */
function arrivals(state: State, ticketId: string, stationId: string): Array<{ from: string | null; line: SlipLine }> {
  return (state.kitchenOrders ?? []).flatMap((slip) => {
    if (slip.stationId !== stationId || !slip.left) return []
    return slip.left.flatMap(({ key, quantity, to }) => {
      const line = to === ticketId && slip.snapshot.find((row) => row.key === key)
      return line ? { from: slip.ticketId, line: { ...line, quantity } } : []
    })
  })
}

export interface StationPicture {
  lines: SlipLine[]
  /** The ticket from which some of them came since the station's last slip. */
  from: string | null
}

/** All that a station has made, or is making, for the guests of a ticket; each dish once. */
export function stationPicture(state: State, ticketId: string, stationId: string): StationPicture {
  const slip = latestSlip(state, ticketId, stationId)
  const arrived = arrivals(state, ticketId, stationId)
  const byKey = new Map<string, SlipLine>()
  for (const line of [...(slip ? slipPicture(slip) : []), ...arrived.map((row) => row.line)]) {
    const same = byKey.get(line.key)
    byKey.set(line.key, same ? { ...same, quantity: roundQuantity(same.quantity + line.quantity) } : line)
  }
  // What was split off and came back never left, for its station.
  return { lines: [...byKey.values()], from: arrived.find(({ from }) => from !== ticketId)?.from ?? null }
}

/** Whether any station has to do with a ticket. */
export const concerns = (slip: KitchenOrder, ticketId: string): boolean =>
  slip.ticketId === ticketId || slip.left?.some(({ to }) => to === ticketId) === true

/**
 * Dishes go from one ticket to another, and with them what the stations made: nothing is cooked twice, and nothing that
 * somebody takes back is forgotten. `take` says how many of a dish go, at most what this slip stands for.
 */
function handOver(
  state: State,
  from: string,
  to: string | null,
  take: (stationId: string, key: string, most: number) => number,
): void {
  if (!state.kitchenOrders?.length) return
  const gone = (key: string, quantity: number): Handed => ({ key, quantity, ...(to !== null && { to }) })
  const latest = new Map(
    state.kitchenOrders.filter((slip) => slip.ticketId === from).map((slip) => [slip.stationId, slip]),
  )
  state.kitchenOrders = state.kitchenOrders.map((slip) => {
    const isLatest = latest.get(slip.stationId) === slip
    if (!isLatest && !slip.left?.some((row) => row.to === from)) return slip
    const onTheirWay = (slip.left ?? []).flatMap((row): Handed[] => {
      const going = row.to === from ? take(slip.stationId, row.key, row.quantity) : 0
      const staying = roundQuantity(row.quantity - going)
      return [...(staying > 0 ? [{ ...row, quantity: staying }] : []), ...(going > 0 ? [gone(row.key, going)] : [])]
    })
    const own = (isLatest ? slipPicture(slip) : []).flatMap(({ key, quantity }): Handed[] => {
      const going = take(slip.stationId, key, quantity)
      return going > 0 ? [gone(key, going)] : []
    })
    const left = [...onTheirWay, ...own]
    return left.length ? { ...slip, left } : slip
  })
}

/** As many of each dish as `asked` says, wherever the station has them from. */
function upTo(asked: (key: string, stationId: string) => number) {
  const taken = new Map<string, number>()
  return (stationId: string, key: string, most: number): number => {
    const row = `${stationId} ${key}`
    const before = taken.get(row) ?? 0
    const now = Math.min(most, roundQuantity(asked(key, stationId) - before))
    taken.set(row, roundQuantity(before + now))
    return now
  }
}

/** All that stations have of these lines, with the options that another one prepares. */
function allOf(state: State, lines: readonly BasketLine[]) {
  const dishes = dishCounts(state, lines)
  return (key: string): number => dishes.get(dishOfKey(key)) ?? 0
}

/**
 * Some guests pay for themselves: what was sent of their lines goes along, and what the others have no use for. Where
 * lines don't remember what they sent, those who leave were served first.
 */
export function takeFromStations(
  state: State,
  source: Ticket,
  newId: string,
  { moved, kept }: Readonly<Record<'moved' | 'kept', readonly BasketLine[]>>,
): void {
  const [going, staying] = [allOf(state, moved), allOf(state, kept)]
  const sent = moved.flatMap((line) => lineSent(line)?.parts ?? [])
  // Asked for each dish: months of other tickets' slips are put aside first.
  const table = { ...state, kitchenOrders: (state.kitchenOrders ?? []).filter((slip) => concerns(slip, source.id)) }
  const remembered = (key: string, stationId: string): number => {
    const own = sum(sent, (part) => (part.key === key && part.stationIds.includes(stationId) ? part.quantity : 0))
    const had = stationPicture(table, source.id, stationId).lines.find((line) => line.key === key)?.quantity ?? 0
    return Math.min(going(key), Math.max(own, had - staying(key)))
  }
  handOver(state, source.id, newId, upTo(source.lines.some(lineSent) ? remembered : going))
}

/** The key of a slip's line without the note and the choice of options that one till may know, and another not yet. */
function plainKey(key: string): string {
  const [dish = key] = key.match(/^\[[^,]*,[^,]*/) ?? []
  return `${dish}]${key.slice(dishOfKey(key).length)}`
}

/**
 * What was paid is eaten: no station has to cancel it. Where a newer note was never sent, the cook still knows the dish as
 * the till does that took the money (`seen`).
 */
export function forgetPaid(
  state: State,
  ticketId: string,
  paid: readonly BasketLine[],
  seen: readonly BasketLine[] = paid,
): void {
  const [eaten, known] = [allOf(state, paid), allOf(state, seen)]
  const totals = new Map<string, number>()
  for (const [key, quantity] of dishCounts(state, paid)) {
    totals.set(plainKey(key), roundQuantity((totals.get(plainKey(key)) ?? 0) + quantity))
  }
  let asked = eaten
  const ofKey = upTo((key) => asked(key))
  const inAll = upTo((key) => totals.get(dishOfKey(key)) ?? 0)
  const take = (stationId: string, key: string, most: number) =>
    inAll(stationId, plainKey(key), ofKey(stationId, key, most))
  handOver(state, ticketId, null, take)
  if (seen === paid) return
  asked = (key) => Math.max(eaten(key), known(key))
  handOver(state, ticketId, null, take)
}

/** Tables become one: the stations made it all for the one that stays. */
export function joinAtStations(state: State, targetId: string, tickets: readonly Ticket[]): void {
  for (const { id } of tickets) if (id !== targetId) handOver(state, id, targetId, (_station, _key, most) => most)
}

/** The slips just written say whose dishes they are now. */
export function settleArrivals(state: State, ticketId: string, stationIds: readonly string[]): void {
  state.kitchenOrders = (state.kitchenOrders ?? []).map((slip) => {
    if (!stationIds.includes(slip.stationId) || !slip.left?.some(({ to }) => to === ticketId)) return slip
    return { ...slip, left: slip.left.map(({ to, ...row }) => (to && to !== ticketId ? { ...row, to } : row)) }
  })
}
