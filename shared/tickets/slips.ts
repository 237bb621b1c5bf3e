import { expandMenuLines, findMenuByNote } from '../catalogue/menus.ts'
import { assertModifierRules, resolveModifiers } from '../catalogue/modifiers.ts'
import { isForPastOrder } from '../catalogue/past-orders.ts'
import { fail, nullIfRefused } from '../core/errors.ts'
import { compareStrings } from '../core/groups.ts'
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

/** A fixed locale, so that all tills sort alike. */
const collation = new Intl.Collator('en')

type Sold = Pick<BasketLine, 'itemId' | 'unitId'>

function lineKey(
  { itemId, unitId }: Sold,
  variantId: string | null,
  modifierIds: readonly string[],
  note: string,
): string {
  return JSON.stringify([itemId, variantId, modifierIds, note, ...(unitId ? [unitId] : [])])
}

/** "Large", or "Large · Bucket" if sold by the bucket. */
export const variantAndUnitLabel = (...parts: ReadonlyArray<{ name: string } | undefined | null>): string | null =>
  parts.flatMap((part) => part?.name ?? []).join(' · ') || null

/** Fails if the variant no longer exists. Null if the item has none, or the line names none. */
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
  // Set menus may predate the sizes of their dishes.
  if (variant ? variant.active === false : variants.length && !findMenuByNote(state, note)) {
    fail('KITCHEN_VARIANT_UNAVAILABLE', 'a variant on the ticket is unavailable')
  }
  const errorCode = 'KITCHEN_MODIFIER_UNAVAILABLE'
  if (item) resolveModifiers(state, item, modifierIds, 'ticket.modifierIds', { errorCode })
}

/** Dishes to make. A changed note on a coffee doesn't ask for another one. */
function newDishes(changes: readonly SlipLine[]): SlipLine[] {
  const isSameDish = (a: SlipLine, b: SlipLine) =>
    dishKey(a) === dishKey(b) && String(a.modifierIds) === String(b.modifierIds)
  const netChange = (line: SlipLine) => sum(changes, (other) => (isSameDish(line, other) ? other.quantity : 0))
  return changes.filter((line) => line.quantity > 0 && roundQuantity(netChange(line)) > 0)
}

/**
 * New dishes must be available, unless the order was made offline: then the cook decides. Third-party servers ask it of
 * all dishes of the ticket.
 */
export function assertNewDishesOnSale(
  state: State,
  changes: readonly SlipLine[],
  ticketDishes: readonly SlipLine[],
): void {
  if (isForPastOrder(state)) return
  for (const line of state.thirdParty ? ticketDishes : newDishes(changes)) assertOnSale(state, line)
}

/** The lines with new dishes that aren't on sale. */
export const findSoldOut = (state: State, changes: readonly SlipLine[]): SlipLine[] =>
  newDishes(changes).filter((line) => nullIfRefused(() => assertNewDishesOnSale(state, [line], [line])) === null)

/**
 * New dishes must have their required options, such as how well done. Earlier ones followed the menu of their time, but
 * third-party servers ask for the options of both.
 */
export function assertNewDishesComplete(
  state: State,
  lines: readonly BasketLine[],
  changes: readonly SlipLine[],
): void {
  const due = new Set(newDishes(changes).map(({ key }) => dishOfKey(key)))
  const isDue = (line: BasketLine) => state.thirdParty || slipDishes(state, [line]).some(({ key }) => due.has(key))
  assertModifierRules(state, lines, 'ticket.lines', isDue)
}

function freezeLine(state: State, line: BasketLine): SlipLine {
  const itemId = assertId(line.itemId, 'ticket.itemId')
  const item = rowById(state.items, itemId)
  if (!item) return fail('KITCHEN_ITEM_UNAVAILABLE', 'an item on the ticket is unavailable')
  const quantity = assertQuantity(line.quantity, 'ticket.quantity', { integer: !item.soldByWeight })
  const variant = variantOf(item, line)
  const unit = findById(item.units, line.unitId)
  const modifierIds = [...(line.modifierIds ?? [])].sort(compareStrings)
  for (const id of modifierIds) assertId(id, 'ticket.modifierId')
  const modifiers = resolveModifiers(state, item, modifierIds, 'ticket.modifierIds', { isPastOrder: true })
  const note = optionalText(line.note, 'ticket.line.note', { max: MAX_LINE_NOTE })
  return {
    key: lineKey(line, variant?.id ?? null, modifierIds, note),
    itemId,
    name: item.name,
    variantId: variant?.id ?? null,
    variantName: variantAndUnitLabel(variant, unit),
    ...(unit && { unitId: unit.id }),
    modifierIds,
    modifiers: modifiers.map(({ id, name, groupName }) => ({ id, name, ...(groupName && { groupName }) })),
    quantity,
    note,
  }
}

/** Ticket lines as stations read them: set menus by dish, and equal lines joined. */
export function freezeTicketLines(state: State, lines: unknown, { min = 1 }: { min?: number } = {}): SlipLine[] {
  const ordered = assertArray(lines, 'ticket.lines', { min }) as BasketLine[]
  const frozen = expandMenuLines(state, ordered).map((line) => freezeLine(state, line))
  return joinEqualLines(frozen).sort((a, b) => collation.compare(a.key, b.key))
}

export function joinEqualLines<Line extends Pick<SlipLine, 'key' | 'quantity'>>(lines: readonly Line[]): Line[] {
  const byKey = new Map<string, Line>()
  for (const line of lines) {
    const earlier = byKey.get(line.key)
    byKey.set(line.key, { ...(earlier ?? line), quantity: roundQuantity((earlier?.quantity ?? 0) + line.quantity) })
  }
  return [...byKey.values()]
}

/** The part of a line key that identifies the dish; options for another station follow it. */
export const dishOfKey = (key: string): string => key.slice(0, key.lastIndexOf(']') + 1)
/** The part of a line key that names options for another station. Empty for the dish itself. */
export const optionsOfKey = (key: string): string => key.slice(dishOfKey(key).length)

type Dish = Pick<BasketLine, 'itemId' | 'variantId' | 'unitId'>

/** Identifies item, variant and unit, whatever the options, price and note. */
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

/**
 * Ticket lines by the keys that they have on slips. Unlike `freezeTicketLines`, accepts dishes that no longer exist.
 */
export function slipDishes(state: State, lines: readonly BasketLine[]): SlipDish[] {
  const dishes = expandMenuLines(state, lines).map((line) => {
    const { itemId, variantId = null, unitId, quantity, note = '' } = line
    const key = lineKey(line, variantId, [...(line.modifierIds ?? [])].sort(compareStrings), note)
    return { key, itemId, variantId, ...(unitId && { unitId }), quantity, note }
  })
  return joinEqualLines(dishes)
}

/** Changed quantities: 3 coffees after 2 give 1, a removed cake gives -1. */
export function slipDelta(before: readonly SlipLine[] | null | undefined, snapshot: readonly SlipLine[]): SlipLine[] {
  const previous = new Map(before?.map((line) => [line.key, line]))
  const current = new Map(snapshot.map((line) => [line.key, line]))
  return [...new Set([...previous.keys(), ...current.keys()])].flatMap((key) => {
    const line = current.get(key) ?? previous.get(key)
    const change = roundQuantity((current.get(key)?.quantity ?? 0) - (previous.get(key)?.quantity ?? 0))
    return line && change !== 0 ? [{ ...clone(line), quantity: change }] : []
  })
}

/** `revision` continues from the station's previous slip. */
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

/** Includes cancelled slips: the snapshot of the last one is all that the station has. */
export function latestSlip(state: State, ticketId: string, stationId: string): KitchenOrder | null {
  return slipsOf(state, ticketId).findLast((slip) => slip.stationId === stationId) ?? null
}

/** Defaults to dine-in for tickets with a name, and to takeaway for others. */
export function ticketDiningOption(ticket: Pick<Ticket, 'diningOption' | 'name'>): string {
  const option = ticket.diningOption || (ticket.name?.trim() ? 'dine_in' : 'takeaway')
  return assertString(option, 'ticket.diningOption', { max: 40 })
}
