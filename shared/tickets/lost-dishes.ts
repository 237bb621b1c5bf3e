import { expandMenuLines, isMenu, menuMark } from '../catalogue/menus.ts'
import { mulMoney, roundMoney, sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById, linesWithout, MAX_MONEY, objectsIn, roundQuantity } from '../core/validate.ts'
import type { BasketLine, SalePayload } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { unitPrice } from './line-worth.ts'
import type { SlipLine, Ticket, VoidDish, VoidLine } from './rows.ts'
import { dishKey, dishQuantities, variantAndUnitLabel } from './slips.ts'
import { countSent, type SentDish, sentDishes } from './station-picture.ts'
import { firstId } from './ticket-record.ts'
import { sentLines } from './unsent-lines.ts'

/** The dishes and the money that a ticket loses when its lines change after they were sent. */

type Quantities = Map<string, number>

/**
 * Takes `quantity` of a dish from the first lines that have it. Each keeps its own price: of 2 coffees at 20.000 and 1
 * at 25.000, the first 3 are both lines.
 */
function takeFirst(source: readonly BasketLine[], key: string, quantity: number): BasketLine[] {
  let remaining = quantity
  return source.flatMap((line) => {
    const taken = dishKey(line) === key ? Math.min(remaining, line.quantity) : 0
    remaining = roundQuantity(remaining - taken)
    return taken > 0 ? { ...line, quantity: taken } : []
  })
}

/** The dishes of set menus, as slips list them. */
const menuDishes = (state: State, menus: readonly BasketLine[]): VoidDish[] =>
  expandMenuLines(state, menus).map(({ itemId, variantId = null, quantity }) => ({ itemId, variantId, quantity }))

function voidLine(state: State, line: BasketLine, quantity: number, amount: number): VoidLine {
  const item = rowById(state.items, line.itemId)
  const unit = findById(item?.units, line.unitId)
  return {
    itemId: line.itemId,
    variantId: line.variantId ?? null,
    ...(unit && { unitId: unit.id }),
    name: item?.name ?? line.itemId,
    variantName: variantAndUnitLabel(findById(item?.variants, line.variantId), unit),
    quantity,
    // The price may have been raised since the dish was ordered. Reports can't read larger amounts.
    amount: Math.min(amount, MAX_MONEY),
  }
}

/** One void line per dish, priced from the first lines that have it. */
export function voidLines(
  state: State,
  source: readonly BasketLine[],
  counts: ReadonlyMap<string, number>,
): VoidLine[] {
  return [...counts].flatMap(([key, quantity]) => {
    const lost = takeFirst(source, key, quantity)
    const [line] = lost
    if (!line) return []
    const amount = sum(lost, (row) => mulMoney(unitPrice(state, row), row.quantity))
    const isSet = isMenu(rowById(state.items, line.itemId))
    return { ...voidLine(state, line, quantity, amount), ...(isSet && { components: menuDishes(state, lost) }) }
  })
}

/** All dishes of a ticket as void lines, with what they are worth. */
export const dishLines = (state: State, { lines }: Ticket): VoidLine[] => voidLines(state, lines, dishQuantities(lines))

/** The set menus on these lines, after a `null` for dishes ordered alone. */
function menusOf(state: State, lines: readonly BasketLine[]): Array<Item | null> {
  const menus = lines.flatMap((line) => {
    const item = rowById(state.items, line.itemId)
    return isMenu(item) ? item : []
  })
  return [null, ...new Set(menus)]
}

/**
 * Removed quantities: 3 coffees that become 1 give a line of 2. Compares the dish too, since a merge may reuse a line
 * id.
 */
export const removedLines = (lines: readonly BasketLine[], next: readonly BasketLine[]): BasketLine[] =>
  linesWithout(
    lines,
    (line) => next.find((row) => row.id && row.id === line.id && dishKey(row) === dishKey(line))?.quantity ?? 0,
  )

/** Dishes that were sent and are missing in `next`. What `stored` lacked was recorded before. */
function lostDishes(
  received: readonly SentDish[],
  stored: readonly BasketLine[],
  next: readonly BasketLine[],
): Quantities {
  const [before, after] = [dishQuantities(stored), dishQuantities(next)]
  const lost: Quantities = new Map()
  for (const [key, quantity] of countSent(received, dishKey)) {
    const lostQuantity = roundQuantity(Math.min(quantity, before.get(key) ?? 0) - (after.get(key) ?? 0))
    if (lostQuantity > 0) lost.set(key, lostQuantity)
  }
  return lost
}

/**
 * Counts lost dishes and their worth if one dish was sold at several prices. Example: a steak at 100.000 and one with
 * lobster at 150.000 were sent, and the plain one is left. One steak of at least 100.000 is missing (100.000), and one
 * of at least 150.000 (50.000 more). If only the lobster is removed, 50.000 are lost and no steak.
 */
function lostWorth(
  state: State,
  received: readonly SentDish[],
  stored: readonly BasketLine[],
  next: readonly BasketLine[],
): VoidLine[] {
  return [...new Set(received.map(({ line }) => dishKey(line)))].flatMap((dish) => {
    const isThisDish = (line: BasketLine | SlipLine) => dishKey(line) === dish
    const receivedHere = received.filter(({ line }) => isThisDish(line))
    const [before, after] = [stored.filter(isThisDish), next.filter(isThisDish)]
    const [first] = before
    if (!first) return []
    // A slip doesn't record a typed price: the dish may have cost any price on the ticket.
    const isTyped = before.some(({ price }) => price != null)
    const lostAtLeast = (price: number) => {
      const costsAtLeast = (line: BasketLine | SlipLine) => unitPrice(state, line) >= price
      const sent = receivedHere.filter(({ line }) => isTyped || costsAtLeast(line))
      return lostDishes(sent, before.filter(costsAtLeast), after.filter(costsAtLeast)).get(dish) ?? 0
    }
    const prices = [...receivedHere.map(({ line }) => line), ...before, ...after].map((line) => unitPrice(state, line))
    const steps = [...new Set(prices)].sort((a, b) => a - b)
    const worth = steps.map((price, index) => (price - (steps[index - 1] ?? 0)) * lostAtLeast(price))
    const amount = roundMoney(sum(worth))
    const quantity = lostDishes(receivedHere, before, after).get(dish) ?? 0
    return quantity > 0 || amount > 0 ? voidLine(state, first, quantity, amount) : []
  })
}

/**
 * A removed set menu is lost whole once one of its dishes was sent, since others may be served without a slip. If only
 * a dish was exchanged, that dish is lost.
 */
function lostMenus(
  state: State,
  menu: Item,
  received: readonly SentDish[],
  ticket: Ticket,
  next: readonly BasketLine[],
): VoidLine[] {
  const [stored, sent] = [sentLines(state, ticket), sentLines(state, ticket, next)]
  const ofMenu = (lines: readonly BasketLine[]) => lines.filter(({ itemId }) => itemId === menu.id)
  const dishes = (lines: readonly BasketLine[]) => expandMenuLines(state, ofMenu(lines))
  const lost = lostDishes(received, dishes(stored), dishes(next))
  const count = (lines: readonly BasketLine[]) => sum(ofMenu(lines), ({ quantity }) => quantity)
  let leaving = Math.max(0, count(stored) - count(sent))
  // Removed menus of which a dish was sent.
  const begun = removedLines(ofMenu(stored), ofMenu(next)).flatMap((line) => {
    const parts = [...dishQuantities(dishes([line]))]
    // If a menu has 2 coffees, 3 lost coffees are 2 menus.
    const madeMenus = parts.map(([key, quantity]) =>
      Math.ceil((Math.min(lost.get(key) ?? 0, quantity) * line.quantity) / quantity),
    )
    const quantity = Math.min(leaving, Math.max(0, ...madeMenus))
    leaving -= quantity
    for (const [key, all] of parts) lost.set(key, (lost.get(key) ?? 0) - (all * quantity) / line.quantity)
    return quantity > 0 ? { ...line, quantity } : []
  })
  return [
    ...voidLines(state, begun, dishQuantities(begun)),
    // In the remaining menus, dishes may have been exchanged or lost options.
    ...lostWorth(state, received, dishes(stored), dishes([...next, ...begun])),
  ]
}

/**
 * The void lines of a change: dishes that were sent and are gone, and money lost by cheaper ones. Third-party servers only
 * compare quantities: if the kitchen got a coffee with a set menu, another one counts as sent, too.
 */
export function kitchenVoids(state: State, ticket: Ticket, next: readonly BasketLine[]): VoidLine[] {
  const received = sentDishes(state, ticket.id)
  if (!received.length) return []
  const sent = state.thirdParty ? ticket.lines : sentLines(state, ticket)
  const menus = menusOf(state, ticket.lines)
  // Slips mark the dishes of a set menu in their note.
  const menuOf = ({ note }: SlipLine) => menus.find((menu) => menu && note?.startsWith(menuMark(menu))) ?? null
  return menus.flatMap((menu) => {
    const ofMenu = received.filter(({ line }) => menuOf(line) === menu || (!menu && state.thirdParty))
    return menu ? lostMenus(state, menu, ofMenu, ticket, next) : lostWorth(state, ofMenu, sent, next)
  })
}

/**
 * The lines of a ticket after a sale from an older copy: those that stay open, and the paid ones. A paid dish counts as
 * cheaper only if the selling till reduced its price, not if others raised it since.
 */
export function linesAfterSale(state: State, ticket: Ticket, sale: SalePayload): BasketLine[] {
  const { changedFrom, voidReason } = sale
  const copy = objectsIn(changedFrom?.lines)
  const paid = sale.lines.map((line) => {
    const name = firstId(changedFrom ?? {}, line.id ?? '')
    const current = ticket.lines.find(({ id }) => id && firstId(ticket, id) === name)
    if (!current) return line
    const worth = copy.find(({ id }) => id === line.id)?.worth
    const isCheaper = typeof worth === 'number' ? unitPrice(state, line) < worth : voidReason !== undefined
    return { ...(isCheaper ? line : current), id: current.id as string, quantity: line.quantity }
  })
  return [...removedLines(ticket.lines, paid), ...paid]
}
