import { fail } from '../../core/errors.ts'
import { allowKeys, assertEach, assertId, idText, isPlainObject, roundQuantity } from '../../core/validate.ts'
import { validateAllergens, validateAllergyNote } from '../../schemas/allergens.ts'
import { lineSent, type SentPart, setProduction, setTicketAllergy } from '../../tickets/kitchen-data.ts'
import type { Ticket } from '../../tickets/rows.ts'
import { lineHeld, lineIdOf } from './line-data.ts'
import type { SendMode } from './plan.ts'
import { MAX_ROUTE_STATIONS } from './routes.ts'
import type { RoutedPart } from './routing.ts'

/** What a send changes on its ticket: which lines wait, what the guests can't eat, and what each line already sent. */

function mark(ticket: Ticket, wanted: (line: Ticket['lines'][number], index: number) => boolean, waits: boolean): void {
  ticket.lines = ticket.lines.map((line, index) => {
    if (!wanted(line, index)) return line
    const next = { ...line }
    setProduction(next, { held: waits || undefined })
    return next
  })
}

function lineIds(ticket: Ticket, value: unknown, path: string, refused: string, waitingOnly: boolean): string[] {
  const known = ticket.lines.flatMap((line, index) => (waitingOnly && !lineHeld(line) ? [] : lineIdOf(line, index)))
  return assertEach(value, path, { min: 1 }, (entry, at) => {
    const id = idText(entry)
    // A line that was split before has a longer id than a command may invent.
    if (known.includes(id)) return id
    assertId(id, at)
    return fail('KITCHEN_RELEASE_INVALID', `${path}: line ${id} ${refused}`)
  })
}

export function releaseLines(ticket: Ticket, release: unknown): void {
  if (release === undefined || release === null) return
  if (release === 'held') {
    mark(ticket, lineHeld, false)
    return
  }
  const ids = lineIds(ticket, release, 'data.release', 'is not held on this ticket', true)
  mark(ticket, (line, index) => ids.includes(lineIdOf(line, index)), false)
}

export function holdLines(ticket: Ticket, hold: unknown): void {
  if (hold === undefined || hold === null) return
  const ids = lineIds(ticket, hold, 'data.hold', 'is not on this ticket', false)
  mark(ticket, (line, index) => ids.includes(lineIdOf(line, index)), true)
}

export function setAllergy(ticket: Ticket, allergy: unknown): void {
  if (allergy === undefined) return
  if (allergy !== null && !isPlainObject(allergy)) fail('INVALID_FIELD', 'data.allergy must be an object or null')
  const { allergens, note } = allergy ? allowKeys(allergy, ['allergens', 'note'], 'data.allergy') : {}
  setTicketAllergy(ticket, {
    allergens: validateAllergens(allergens ?? [], 'data.allergy.allergens'),
    note: validateAllergyNote(note ?? '', 'data.allergy.note'),
  })
}

type Line = Ticket['lines'][number]

/** Each dish of a line once, with all that prepare it: a station that had begun some of it keeps that. */
function sentParts(rows: readonly RoutedPart[]): SentPart[] {
  const byKey = new Map<string, SentPart>()
  for (const { part, stations, also } of rows) {
    const { quantity = 0, stationIds = [] } = byKey.get(part.key) ?? {}
    byKey.set(part.key, {
      key: part.key,
      quantity: roundQuantity(quantity + (also ? 0 : part.quantity)),
      stationIds: [...new Set([...stationIds, ...stations])].slice(0, MAX_ROUTE_STATIONS),
    })
  }
  return [...byKey.values()].filter(({ quantity }) => quantity > 0)
}

/** What was cancelled meanwhile is no longer sent. */
function trimmed(ticket: Ticket, line: Line, own: readonly RoutedPart[]): Line {
  const sent = lineSent(line)
  if (!sent) return line
  const parts = sent.parts.flatMap((one) => {
    const now = sentParts(own).find(({ key }) => key === one.key)?.quantity ?? 0
    return now > 0 ? { ...one, quantity: Math.min(one.quantity, now) } : []
  })
  const next = { ...line }
  const quantity = Math.min(sent.quantity, line.quantity)
  setProduction(next, { sent: { quantity, ticketId: ticket.id, parts } })
  return next
}

function counted(ticket: Ticket, line: Line, own: readonly RoutedPart[]): Line {
  const sent = own.filter((row) => row.stations.length > 0)
  if (!sent.length && !lineSent(line)) return line
  const next = { ...line }
  const parts = sentParts(sent)
  const quantity = Number.isFinite(line.quantity) ? line.quantity : 0
  setProduction(next, { sent: sent.length ? { quantity, ticketId: ticket.id, parts } : undefined })
  return next
}

/**
 * Remembers on each line what its stations have now, so that a split or a merge neither cancels nor repeats a dish. A
 * line that waits, or a slip that only cancels, sends nothing more.
 */
export function writeCounters(ticket: Ticket, parts: readonly RoutedPart[], mode: SendMode): void {
  ticket.lines = ticket.lines.map((line, index) => {
    const own = parts.filter((row) => row.lineIndex === index)
    return mode === 'changes' || lineHeld(line) ? trimmed(ticket, line, own) : counted(ticket, line, own)
  })
}
