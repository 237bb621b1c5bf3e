import { type Allergy, ticketAllergy } from '../catalogue/allergens.ts'
import { isPlainObject, type PlainObject, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import { ALLERGENS, MAX_ALLERGY_NOTE } from '../schemas/allergens.ts'
import type { Ext } from '../schemas/ext.ts'
import type { Ticket } from './rows.ts'
import { ticketLineKey } from './ticket-record.ts'

/** Kitchen data in `ext.production`: allergies of a ticket, and what was sent of each line. */

export function productionData(row: { ext?: unknown } | undefined): PlainObject {
  const production = isPlainObject(row?.ext) ? row.ext.production : undefined
  return isPlainObject(production) ? production : {}
}

/** Drops members without a value, and `ext` itself once it is empty. */
function writeProduction(row: { ext?: Ext | null }, production: PlainObject): void {
  const { production: _old, ...others } = (row.ext ?? {}) as PlainObject
  const kept = Object.entries(production).filter(([, value]) => value !== undefined)
  const next = kept.length ? { ...others, production: Object.fromEntries(kept) } : others
  if (Object.keys(next).length) row.ext = next as Ext
  else delete row.ext
}

/** Changes these members of a row's kitchen data. A member that is undefined is removed; all others stay. */
export const setProduction = (row: { ext?: Ext | null }, values: PlainObject): void =>
  writeProduction(row, { ...productionData(row), ...values })

/**
 * Keeps the stored kitchen data in a save. Sending to the kitchen raises no revision, so an older copy would overwrite
 * allergies and waiting courses.
 */
export function withKitchenData<Data extends Pick<Ticket, 'ext' | 'lines'>>(stored: Ticket, data: Data): Data {
  const storedLines = new Map(stored.lines.map((line, index) => [ticketLineKey(line, index), line]))
  const lines = data.lines.map((line, index) => {
    const storedLine = storedLines.get(ticketLineKey(line, index))
    if (!storedLine) return line
    const next = { ...line }
    writeProduction(next, productionData(storedLine))
    return next
  })
  const next = { ...data, lines }
  writeProduction(next, productionData(stored))
  return next
}

export function setTicketAllergy(ticket: Ticket, allergy: Allergy | null): void {
  const { allergens, note } = allergy ?? { allergens: [], note: '' }
  setProduction(ticket, { allergens: allergens.length ? allergens : undefined, allergyNote: note || undefined })
}

/** Joins distinct notes, cut to `max` characters. */
export function joinNotes(notes: ReadonlyArray<string | undefined>, max = Number.POSITIVE_INFINITY): string {
  const note = [...new Set(notes.map((text) => text?.trim()).filter(Boolean))].join(' · ')
  return note.length <= max ? note : `${note.slice(0, max - 1)}…`
}

/** The allergies of all guests who share a table or a slip. */
export function combineAllergies(allergies: ReadonlyArray<Allergy | null>): Allergy | null {
  const notedAllergies = allergies.filter((allergy) => allergy !== null)
  if (notedAllergies.length < 2) return notedAllergies[0] ?? null
  const allergens = ALLERGENS.filter((tag) => notedAllergies.some((allergy) => allergy.allergens.includes(tag)))
  return { allergens, note: joinNotes(notedAllergies.map(({ note }) => note)) }
}

export function joinAllergies(target: Ticket, tickets: readonly Ticket[]): void {
  const all = combineAllergies(tickets.map(ticketAllergy))
  if (all) setTicketAllergy(target, { ...all, note: joinNotes([all.note], MAX_ALLERGY_NOTE) })
}

export interface SentPart {
  key: string
  quantity: number
  stationIds: string[]
}

/**
 * Counts what was sent of a line, and for which ticket, so that a split or a merge neither cancels nor repeats a dish.
 */
export interface SentCounter {
  quantity: number
  ticketId: string
  parts: SentPart[]
}

/** The counter of what was sent of a line, if it has one. */
export function lineSent(line: { ext?: unknown }): SentCounter | null {
  const { sent } = productionData(line)
  return isPlainObject(sent) && Array.isArray(sent.parts) ? (sent as unknown as SentCounter) : null
}

/** Divides the counter of a line that was split. If 2 of 3 coffees were sent and 1 moves away, both sent ones stay. */
export function splitSentCounter(kept: BasketLine, moved: BasketLine): void {
  const sent = lineSent(kept)
  if (!sent?.quantity) return
  const staying = Math.min(sent.quantity, kept.quantity)
  const share = staying / sent.quantity
  const keptParts = sent.parts.map((part) => ({ ...part, quantity: roundQuantity(part.quantity * share) }))
  const movedParts = sent.parts.map((part, index) => {
    return { ...part, quantity: roundQuantity(part.quantity - (keptParts[index]?.quantity ?? 0)) }
  })
  setProduction(kept, { sent: { ...sent, quantity: staying, parts: keptParts } })
  setProduction(moved, { sent: { ...sent, quantity: roundQuantity(sent.quantity - staying), parts: movedParts } })
}
