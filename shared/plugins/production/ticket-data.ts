import { fail } from '../../core/errors.ts'
import {
  allowKeys,
  assertEach,
  assertId,
  finiteOr0,
  idText,
  isPlainObject,
  roundQuantity,
} from '../../core/validate.ts'
import { validateAllergens, validateAllergyNote } from '../../schemas/allergens.ts'
import { lineSent, type SentPart, setProduction, setTicketAllergy } from '../../tickets/kitchen-data.ts'
import type { Ticket } from '../../tickets/rows.ts'
import { lineHeld, lineIdOf } from './line-data.ts'
import type { SendMode } from './plan.ts'
import { MAX_ROUTE_STATIONS } from './routes.ts'
import type { RoutedPart } from './routing.ts'

/** Changes that a send makes to its ticket: held lines, the guests' allergies, and how much of each line was sent. */

function setHeld(
  ticket: Ticket,
  matches: (line: Ticket['lines'][number], index: number) => boolean,
  isHeld: boolean,
): void {
  ticket.lines = ticket.lines.map((line, index) => {
    if (!matches(line, index)) return line
    const next = { ...line }
    setProduction(next, { held: isHeld || undefined })
    return next
  })
}

function assertLineIds(ticket: Ticket, value: unknown, path: string, refusal: string, heldOnly: boolean): string[] {
  const allowedIds = ticket.lines.flatMap((line, index) => (heldOnly && !lineHeld(line) ? [] : lineIdOf(line, index)))
  return assertEach(value, path, { min: 1 }, (entry, entryPath) => {
    const id = idText(entry)
    // Ids of split lines may be longer than `assertId` accepts.
    if (allowedIds.includes(id)) return id
    assertId(id, entryPath)
    return fail('KITCHEN_RELEASE_INVALID', `${path}: line ${id} ${refusal}`)
  })
}

/** `release` lists the ids of held lines, or is `held` for all of them. */
export function releaseLines(ticket: Ticket, release: unknown): void {
  if (release === undefined || release === null) return
  if (release === 'held') {
    setHeld(ticket, lineHeld, false)
    return
  }
  const ids = assertLineIds(ticket, release, 'data.release', 'is not held on this ticket', true)
  setHeld(ticket, (line, index) => ids.includes(lineIdOf(line, index)), false)
}

export function holdLines(ticket: Ticket, hold: unknown): void {
  if (hold === undefined || hold === null) return
  const ids = assertLineIds(ticket, hold, 'data.hold', 'is not on this ticket', false)
  setHeld(ticket, (line, index) => ids.includes(lineIdOf(line, index)), true)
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

/** Merges equal parts of a line, with all stations that prepare them. */
function mergeParts(rows: readonly RoutedPart[]): SentPart[] {
  const byKey = new Map<string, SentPart>()
  for (const { part, stations, isCountedElsewhere } of rows) {
    const { quantity = 0, stationIds = [] } = byKey.get(part.key) ?? {}
    byKey.set(part.key, {
      key: part.key,
      quantity: roundQuantity(quantity + (isCountedElsewhere ? 0 : part.quantity)),
      stationIds: [...new Set([...stationIds, ...stations])].slice(0, MAX_ROUTE_STATIONS),
    })
  }
  return [...byKey.values()].filter(({ quantity }) => quantity > 0)
}

/** Lowers the counter of a line to what is still ordered. */
function shrinkCounter(ticket: Ticket, line: Line, lineParts: readonly RoutedPart[]): Line {
  const counter = lineSent(line)
  if (!counter) return line
  const parts = counter.parts.flatMap((part) => {
    const orderedQuantity = mergeParts(lineParts).find(({ key }) => key === part.key)?.quantity ?? 0
    return orderedQuantity > 0 ? { ...part, quantity: Math.min(part.quantity, orderedQuantity) } : []
  })
  const next = { ...line }
  const quantity = Math.min(counter.quantity, line.quantity)
  setProduction(next, { sent: { quantity, ticketId: ticket.id, parts } })
  return next
}

/** Counts the whole line as sent. Removes its counter if no station makes it. */
function updateCounter(ticket: Ticket, line: Line, lineParts: readonly RoutedPart[]): Line {
  const routedParts = lineParts.filter((row) => row.stations.length > 0)
  if (!routedParts.length && !lineSent(line)) return line
  const next = { ...line }
  const parts = mergeParts(routedParts)
  const quantity = finiteOr0(line.quantity)
  setProduction(next, { sent: routedParts.length ? { quantity, ticketId: ticket.id, parts } : undefined })
  return next
}

/**
 * Records on each line what its stations have, so that a split or a merge neither cancels nor repeats a dish. Held
 * lines, and a send of mere `changes`, send nothing new: their counters can only shrink.
 */
export function writeCounters(ticket: Ticket, parts: readonly RoutedPart[], mode: SendMode): void {
  ticket.lines = ticket.lines.map((line, index) => {
    const lineParts = parts.filter((row) => row.lineIndex === index)
    return mode === 'changes' || lineHeld(line)
      ? shrinkCounter(ticket, line, lineParts)
      : updateCounter(ticket, line, lineParts)
  })
}
