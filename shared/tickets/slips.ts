import { isAsOrdered } from '../catalogue/as-ordered.ts'
import { expandMenuLines, menuOfNote } from '../catalogue/menus.ts'
import { assertModifierRules, resolveModifiers } from '../catalogue/modifiers.ts'
import { fail, unlessRefused } from '../core/errors.ts'
import { byText } from '../core/groups.ts'
import { clone } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import {
  assertArray,
  assertId,
  assertQuantity,
  assertString,
  findById,
  optionalText,
  roundQuantity,
} from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, SlipLine, Ticket } from './rows.ts'
import { slipsOf } from './ticket-slips.ts'

const MAX_LINE_NOTE = 300

type Content = 'ticketId' | 'ticketName' | 'stationId' | 'storeId' | 'lines' | 'snapshot' | 'note' | 'diningOption'
export type SlipContent = Pick<KitchenOrder, Content> & { previous: KitchenOrder | null }

/** Tills of any language must sort alike. */
const collation = new Intl.Collator('en')

type Sold = Pick<BasketLine, 'itemId' | 'unitId'>

/** Two ticket lines with the same key are one line for the cook. */
function lineKey(
  { itemId, unitId }: Sold,
  variantId: string | null,
  modifierIds: readonly string[],
  note: string,
): string {
  return JSON.stringify([itemId, variantId, modifierIds, note, ...(unitId ? [unitId] : [])])
}

/** "Large", or "Bucket" where five go as one. */
export const soldAs = (...parts: ReadonlyArray<{ name: string } | undefined | null>): string | null =>
  parts.flatMap((part) => part?.name ?? []).join(' · ') || null

function variantOf(item: Item, line: BasketLine) {
  if (!item.variants?.length || line.variantId == null) return null
  const variant = findById(item.variants, assertId(line.variantId, 'ticket.variantId'))
  return variant ?? fail('KITCHEN_VARIANT_UNAVAILABLE', 'a variant on the ticket is unavailable')
}

function assertOnSale(state: State, { itemId, variantId, modifierIds, note }: SlipLine): void {
  const item = rowById(state.items, itemId)
  if (item?.active === false) fail('KITCHEN_ITEM_UNAVAILABLE', 'an item on the ticket is unavailable')
  const variants = item?.variants ?? []
  const variant = findById(variants, variantId)
  // A set menu names no size where its dish got sizes later.
  if (variant ? variant.active === false : variants.length && !menuOfNote(state, note)) {
    fail('KITCHEN_VARIANT_UNAVAILABLE', 'a variant on the ticket is unavailable')
  }
  const unknown = 'KITCHEN_MODIFIER_UNAVAILABLE'
  if (item) resolveModifiers(state, item, modifierIds, 'ticket.modifierIds', { unknown })
}

/** Dishes that these changes ask a station to make. A coffee that only gets another note is no new one. */
function newDishes(changes: readonly SlipLine[]): SlipLine[] {
  const isSame = (one: SlipLine, other: SlipLine) =>
    dishKey(one) === dishKey(other) && String(one.modifierIds) === String(other.modifierIds)
  const more = (line: SlipLine) => sum(changes, (other) => (isSame(line, other) ? other.quantity : 0))
  return changes.filter((line) => line.quantity > 0 && roundQuantity(more(line)) > 0)
}

/**
 * New dishes must be on sale. An order that comes late goes to the kitchen all the same: the cook says what has run out, and makes
 * the rest.
 */
export function assertPrepared(state: State, changes: readonly SlipLine[]): void {
  if (isAsOrdered(state)) return
  for (const line of newDishes(changes)) assertOnSale(state, line)
}

/** The new dishes that nobody can order any more. */
export const soldOut = (state: State, changes: readonly SlipLine[]): SlipLine[] =>
  newDishes(changes).filter((line) => unlessRefused(() => assertPrepared(state, [line])) === null)

/** Each new dish needs its choices, such as how well done. Dishes that were sent before followed an earlier menu. */
export function assertChosen(state: State, lines: readonly BasketLine[], changes: readonly SlipLine[]): void {
  const due = new Set(newDishes(changes).map(({ key }) => dishOfKey(key)))
  const isDue = (line: BasketLine) => slipDishes(state, [line]).some(({ key }) => due.has(key))
  assertModifierRules(state, lines, 'ticket.lines', isDue)
}

function freezeLine(state: State, line: BasketLine): SlipLine {
  const itemId = assertId(line.itemId, 'ticket.itemId')
  const item = rowById(state.items, itemId)
  if (!item) return fail('KITCHEN_ITEM_UNAVAILABLE', 'an item on the ticket is unavailable')
  const quantity = assertQuantity(line.quantity, 'ticket.quantity', { integer: !item.soldByWeight })
  const variant = variantOf(item, line)
  const unit = findById(item.units, line.unitId)
  const modifierIds = [...(line.modifierIds ?? [])].sort(byText)
  for (const id of modifierIds) assertId(id, 'ticket.modifierId')
  const modifiers = resolveModifiers(state, item, modifierIds, 'ticket.modifierIds', { ordered: true })
  const note = optionalText(line.note, 'ticket.line.note', { max: MAX_LINE_NOTE })
  return {
    key: lineKey(line, variant?.id ?? null, modifierIds, note),
    itemId,
    name: item.name,
    variantId: variant?.id ?? null,
    variantName: soldAs(variant, unit),
    ...(unit && { unitId: unit.id }),
    modifierIds,
    modifiers: modifiers.map(({ id, name, groupName }) => ({ id, name, ...(groupName && { groupName }) })),
    quantity,
    note,
  }
}

/** The lines of a ticket as a station reads them: set menus dish by dish, and equal lines as one. */
export function freezeTicketLines(state: State, lines: unknown, { min = 1 }: { min?: number } = {}): SlipLine[] {
  const ordered = assertArray(lines, 'ticket.lines', { min }) as BasketLine[]
  const frozen = expandMenuLines(state, ordered).map((line) => freezeLine(state, line))
  return eachOnce(frozen).sort((one, other) => collation.compare(one.key, other.key))
}

/** Joins lines with the same key into one. */
export function eachOnce<Line extends Pick<SlipLine, 'key' | 'quantity'>>(lines: readonly Line[]): Line[] {
  const equal = new Map<string, Line>()
  for (const line of lines) {
    const same = equal.get(line.key)
    equal.set(line.key, { ...(same ?? line), quantity: roundQuantity((same?.quantity ?? 0) + line.quantity) })
  }
  return [...equal.values()]
}

/** The key of a line's dish. Options that another station prepares have that key too, with one of their own behind it. */
export const dishOfKey = (key: string): string => key.slice(0, key.lastIndexOf(']') + 1)
/** Which options of its dish a line of a slip is about; empty for the dish itself. */
export const optionsOfKey = (key: string): string => key.slice(dishOfKey(key).length)

type Dish = Pick<BasketLine, 'itemId' | 'variantId' | 'unitId'>

/** The same dish has the same key, whatever its options, price and note. */
export const dishKey = ({ itemId, variantId, unitId }: Dish): string =>
  `${itemId}|${variantId ?? ''}${unitId ? `|${unitId}` : ''}`

export function dishQuantities(lines: ReadonlyArray<Dish & Pick<BasketLine, 'quantity'>>): Map<string, number> {
  const sums = new Map<string, number>()
  for (const line of lines) {
    if (!line.itemId || !Number.isFinite(line.quantity)) continue
    const key = dishKey(line)
    sums.set(key, roundQuantity((sums.get(key) ?? 0) + line.quantity))
  }
  return sums
}

type SlipDish = Pick<SlipLine, 'key' | 'itemId' | 'variantId' | 'unitId' | 'quantity' | 'note'>

/** The dishes of these lines as the slips tell them apart. */
export function slipDishes(state: State, lines: readonly BasketLine[]): SlipDish[] {
  const dishes = expandMenuLines(state, lines).map((line) => {
    const { itemId, variantId = null, unitId, quantity, note = '' } = line
    const key = lineKey(line, variantId, [...(line.modifierIds ?? [])].sort(byText), note)
    return { key, itemId, variantId, ...(unitId && { unitId }), quantity, note }
  })
  return eachOnce(dishes)
}

/** What changed for a station: of 3 coffees that were 2, that is 1, and of a cake that is gone, -1. */
export function slipDelta(before: readonly SlipLine[] | null | undefined, snapshot: readonly SlipLine[]): SlipLine[] {
  const had = new Map(before?.map((line) => [line.key, line]))
  const now = new Map(snapshot.map((line) => [line.key, line]))
  return [...new Set([...had.keys(), ...now.keys()])].flatMap((key) => {
    const line = now.get(key) ?? had.get(key)
    const change = roundQuantity((now.get(key)?.quantity ?? 0) - (had.get(key)?.quantity ?? 0))
    return line && change !== 0 ? [{ ...clone(line), quantity: change }] : []
  })
}

/** A new slip, counted on from the station's last one of the same ticket. */
export function newSlip(
  state: State,
  { at, actor, deviceId, unheard }: Command,
  id: unknown,
  { previous, ...content }: SlipContent,
): KitchenOrder {
  const slipId = assertId(id, 'command.id', { command: true })
  if (rowById(state.kitchenOrders, slipId)) fail('KITCHEN_ORDER_EXISTS', 'this slip already exists')
  return {
    id: slipId,
    status: 'new',
    ...content,
    actor,
    deviceId,
    createdAt: at,
    updatedAt: at,
    revision: (previous?.revision ?? 0) + 1,
    previousOrderId: previous?.id ?? null,
    metadataOnly: !content.lines.length,
    statusHistory: [{ status: 'new', at, actor }],
    ...(unheard === true && { unheard }),
  }
}

/** The last slip of a ticket at a station, also where it was cancelled: its snapshot is all that the station has. */
export function latestSlip(state: State, ticketId: string, stationId: string): KitchenOrder | null {
  return slipsOf(state, ticketId).findLast((slip) => slip.stationId === stationId) ?? null
}

/** How an order is eaten where it doesn't say: with a name it is for a table, and without one to take away. */
export function ticketDiningOption(ticket: Pick<Ticket, 'diningOption' | 'name'>): string {
  const option = ticket.diningOption || (ticket.name?.trim() ? 'dine_in' : 'takeaway')
  return assertString(option, 'ticket.diningOption', { max: 40 })
}
