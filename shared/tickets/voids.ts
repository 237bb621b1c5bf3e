import { expandMenuLines, isMenu, menuMark } from '../catalogue/menus.ts'
import { findItemOption } from '../catalogue/modifiers.ts'
import { fail } from '../core/errors.ts'
import { mulMoney, sum } from '../core/money.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { type FrozenReason, parseReason } from './reasons.ts'
import type { SlipLine, Ticket, VoidDish, VoidLine, VoidRow } from './rows.ts'
import { dishKey, dishQuantities } from './slips.ts'
import { stationPictures } from './station-picture.ts'

/** The void trail: what a ticket lost after the stations had received it, and open tickets deleted. */

type DishLine = Pick<BasketLine, 'itemId' | 'quantity' | 'variantId'>
type Quantities = Map<string, number>

const stationSnapshots = (state: State, ticketId: string) => [...stationPictures(state, ticketId).values()]

/** The largest quantity that one station holds of each dish: a dish sent to two stations is one dish. */
function largestQuantities(snapshots: ReadonlyArray<readonly DishLine[]>): Quantities {
  const held: Quantities = new Map()
  for (const snapshot of snapshots) {
    for (const [key, quantity] of dishQuantities(snapshot)) held.set(key, Math.max(held.get(key) ?? 0, quantity))
  }
  return held
}

/** What the stations hold of a ticket, by item and variant. */
export function sentQuantities(state: State, ticketId: string): Quantities {
  return largestQuantities(stationSnapshots(state, ticketId))
}

/**
 * The set menus that the stations have begun. They only know the dishes, which carry the menu's name as their note; one
 * dish is enough, as others may be served without any slip.
 */
function sentMenus(state: State, ticket: Ticket): Quantities {
  const snapshots = stationSnapshots(state, ticket.id)
  const unclaimed = new Map<string, Quantities>()
  const dishesOf = (mark: string) => {
    const marked = snapshots.map((snapshot) => snapshot.filter((line) => line.note?.startsWith(mark)))
    const dishes = unclaimed.get(mark) ?? largestQuantities(marked)
    unclaimed.set(mark, dishes)
    return dishes
  }
  const sent: Quantities = new Map()
  for (const line of ticket.lines) {
    if (!isMenu(findById(state.items, line.itemId)) || !(line.quantity > 0)) continue
    let begun = 0
    const dishes = expandMenuLines(state, [{ ...line, note: '' }])
    for (const dish of dishes) {
      const held = dishesOf(dish.note ?? '').get(dishKey(dish)) ?? 0
      begun = Math.max(begun, Math.min(line.quantity, Math.ceil((held * line.quantity) / dish.quantity)))
    }
    for (const dish of dishes) {
      const left = dishesOf(dish.note ?? '')
      left.set(dishKey(dish), (left.get(dishKey(dish)) ?? 0) - (dish.quantity * begun) / line.quantity)
    }
    sent.set(dishKey(line), (sent.get(dishKey(line)) ?? 0) + begun)
  }
  return sent
}

/** A lost dish is worth what the catalogue or the operator asked for it; discounts and taxes play no part. */
function unitPrice(state: State, item: Item | undefined, line: BasketLine): number {
  if (!item) return 0
  const own = Number.isSafeInteger(line.price)
    ? line.price
    : (findById(item.variants, line.variantId)?.price ?? item.price)
  return (own ?? 0) + sum(line.modifierIds ?? [], (id) => findItemOption(state, item, id)?.option.price)
}

/** So many set menus of a kind as the stations know them: each guest may have chosen other dishes. */
function menuDishes(state: State, going: readonly BasketLine[], key: string, quantity: number): VoidDish[] {
  let left = quantity
  const menus = going.flatMap((line) => {
    const taken = dishKey(line) === key ? Math.min(left, line.quantity) : 0
    left -= taken
    return taken > 0 ? { ...line, quantity: taken } : []
  })
  return expandMenuLines(state, menus).map((dish) => {
    return { itemId: dish.itemId, variantId: dish.variantId ?? null, quantity: dish.quantity }
  })
}

/** One void line for each dish that is counted, made from the first line that has it; `going` are those that leave. */
export function voidLines(
  state: State,
  source: readonly BasketLine[],
  counts: ReadonlyMap<string, number>,
  going = source,
): VoidLine[] {
  return [...counts].flatMap(([key, quantity]) => {
    const line = quantity > 0 && source.find((row) => dishKey(row) === key)
    if (!line) return []
    const item = findById(state.items, line.itemId)
    return {
      itemId: line.itemId,
      variantId: line.variantId ?? null,
      name: item?.name ?? line.itemId,
      variantName: findById(item?.variants, line.variantId)?.name ?? null,
      quantity,
      amount: mulMoney(unitPrice(state, item, line), quantity),
      ...(isMenu(item) && { components: menuDishes(state, going, key, quantity) }),
    }
  })
}

/**
 * What the stations hold of a ticket and its next lines no longer do. What the ticket itself no longer held was recorded
 * when it left, or went to another ticket.
 */
export function kitchenVoids(state: State, ticket: Ticket, next: readonly BasketLine[]): VoidLine[] {
  const menus = ticket.lines.flatMap((line) => {
    const item = findById(state.items, line.itemId)
    return isMenu(item) ? menuMark(item) : []
  })
  const ofMenu = ({ note }: SlipLine) => menus.some((mark) => note?.startsWith(mark))
  const snapshots = stationSnapshots(state, ticket.id)
  if (!snapshots.some((snapshot) => snapshot.length)) return []
  // The same dish may have been sent as part of a set menu, and added since for itself.
  const sent = largestQuantities(snapshots.map((snapshot) => snapshot.filter((line) => !ofMenu(line))))
  const stored = dishQuantities(ticket.lines)
  const kept = dishQuantities(next)
  const lost: Quantities = new Map()
  for (const [key, held] of [...sent, ...sentMenus(state, ticket)]) {
    const quantity = roundQuantity(Math.min(held, stored.get(key) ?? 0) - (kept.get(key) ?? 0))
    if (quantity > 0) lost.set(key, quantity)
  }
  const going = ticket.lines.flatMap((line) => {
    const quantity = roundQuantity(line.quantity - (next.find(({ id }) => id && id === line.id)?.quantity ?? 0))
    return quantity > 0 ? { ...line, quantity } : []
  })
  return voidLines(state, ticket.lines, lost, going)
}

/** The drawer period a void belongs to; a void is never refused for want of one. */
function voidShift(state: State, storeId: string, command: Command): string | null {
  const open = state.shifts.filter((shift) => shift.status === 'open' && shift.storeId === storeId)
  if (open.length === 1) return open[0]?.id ?? null
  const here = open.filter((shift) => shift.deviceId === command.deviceId)
  return (here.find((shift) => shift.actor === command.actor) ?? here[0])?.id ?? null
}

export function recordVoid(
  state: State,
  command: Command,
  kind: VoidRow['kind'],
  ticket: Ticket,
  lines: VoidLine[],
  reason: FrozenReason,
): VoidRow | null {
  if (!lines.length) return null
  const storeId = ticket.storeId ?? 'main'
  const row: VoidRow = {
    id: `${command.id}:void`,
    kind,
    ticketId: ticket.id,
    ticketName: ticket.name ?? '',
    storeId,
    shiftId: voidShift(state, storeId, command),
    lines,
    amount: sum(lines, (line) => line.amount),
    sent: kind === 'line' || sentQuantities(state, ticket.id).size > 0,
    ...reason,
    actor: command.actor,
    deviceId: command.deviceId,
    at: command.at,
  }
  state.voids = [...(state.voids ?? []), row]
  return row
}

function voidReason(state: State, spec: unknown): FrozenReason {
  const path = 'data.voidReason'
  return parseReason(state, spec, 'void', path) ?? fail('REASON_REQUIRED', `${path}: a void reason is required`)
}

/** Records the lines lost after the stations had received them; nothing when there are none. */
export function ticketLineVoid(
  state: State,
  command: Command,
  ticket: Ticket,
  next: readonly BasketLine[],
  spec: unknown,
): VoidRow | null {
  const lines = kitchenVoids(state, ticket, next)
  return lines.length ? recordVoid(state, command, 'line', ticket, lines, voidReason(state, spec)) : null
}

/** All that a ticket holds, a row for each dish. */
export const dishLines = (state: State, { lines }: Ticket): VoidLine[] => voidLines(state, lines, dishQuantities(lines))

/** Records all that a deleted ticket held, whether or not a station had received it. */
export function ticketDeleteVoid(state: State, command: Command, ticket: Ticket, spec: unknown): VoidRow | null {
  const lines = dishLines(state, ticket)
  return lines.length ? recordVoid(state, command, 'ticket', ticket, lines, voidReason(state, spec)) : null
}
