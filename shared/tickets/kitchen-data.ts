import { type Allergy, ticketAllergy } from '../catalogue/allergens.ts'
import { isPlainObject, type PlainObject, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import { ALLERGENS, MAX_ALLERGY_NOTE } from '../schemas/allergens.ts'
import type { Ext } from '../schemas/ext.ts'
import type { Ticket } from './rows.ts'
import { ticketLineKey } from './ticket-record.ts'

/** What the kitchen keeps on a ticket and on its lines: the guests' allergies, and what each line already sent. */

export function productionData(row: { ext?: unknown } | undefined): PlainObject {
  const production = isPlainObject(row?.ext) ? row.ext.production : undefined
  return isPlainObject(production) ? production : {}
}

/** Members without a value are left out, and so is `ext` itself once it is empty. */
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
 * A ticket that a till is about to save, with what the kitchen was told since the till loaded it. Sending changes no revision,
 * so the till's older copy would otherwise forget an allergy, or which courses wait.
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

/** The notes of several tables in one: each once, and cut where there is no more room. */
export function joinNotes(notes: ReadonlyArray<string | undefined>, max = Number.POSITIVE_INFINITY): string {
  const note = [...new Set(notes.map((text) => text?.trim()).filter(Boolean))].join(' · ')
  return note.length <= max ? note : `${note.slice(0, max - 1)}…`
}

/** All that any of these guests can't eat, where they share a table or a slip. */
export function together(allergies: ReadonlyArray<Allergy | null>): Allergy | null {
  const told = allergies.filter((allergy) => allergy !== null)
  if (told.length < 2) return told[0] ?? null
  const allergens = ALLERGENS.filter((tag) => told.some((allergy) => allergy.allergens.includes(tag)))
  return { allergens, note: joinNotes(told.map(({ note }) => note)) }
}

/** Guests who join a table bring their allergies along. */
export function joinAllergies(target: Ticket, tickets: readonly Ticket[]): void {
  const all = together(tickets.map(ticketAllergy))
  if (all) setTicketAllergy(target, { ...all, note: joinNotes([all.note], MAX_ALLERGY_NOTE) })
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

/** One line became two. Of 3 coffees 2 were sent: if 1 stays, it counts as sent, and so does 1 of the 2 that moved. */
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
