import { expandMenuLines, isMenu, menuMark } from '../catalogue/menus.ts'
import { mulMoney, roundMoney, sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById, linesWithout, objectsIn, roundQuantity } from '../core/validate.ts'
import type { BasketLine, SalePayload } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { unitPrice } from './line-worth.ts'
import type { SlipLine, Ticket, VoidDish, VoidLine } from './rows.ts'
import { dishKey, dishQuantities, soldAs } from './slips.ts'
import { countSent, type SentDish, sentDishes } from './station-picture.ts'
import { firstId } from './ticket-record.ts'
import { sentLines } from './unsent-lines.ts'

/** What a table loses when its lines change: dishes that a station had received, and their worth. */

type Quantities = Map<string, number>

/**
 * So many of a dish, taken from the first lines that have it. Of 2 coffees at 20.000 and 1 at 25.000, the first 3 are both
 * lines: each keeps its own price.
 */
function firstOf(source: readonly BasketLine[], key: string, quantity: number): BasketLine[] {
  let left = quantity
  return source.flatMap((line) => {
    const taken = dishKey(line) === key ? Math.min(left, line.quantity) : 0
    left = roundQuantity(left - taken)
    return taken > 0 ? { ...line, quantity: taken } : []
  })
}

/** The single dishes of these set menus: stations know no others. */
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
    variantName: soldAs(findById(item?.variants, line.variantId), unit),
    quantity,
    amount,
  }
}

/** A void line for each dish of `counts`, with the prices of the first lines that have it. */
export function voidLines(
  state: State,
  source: readonly BasketLine[],
  counts: ReadonlyMap<string, number>,
): VoidLine[] {
  return [...counts].flatMap(([key, quantity]) => {
    const going = firstOf(source, key, quantity)
    const [line] = going
    if (!line) return []
    const amount = sum(going, (row) => mulMoney(unitPrice(state, row), row.quantity))
    const isSet = isMenu(rowById(state.items, line.itemId))
    return { ...voidLine(state, line, quantity, amount), ...(isSet && { components: menuDishes(state, going) }) }
  })
}

/** All that a ticket holds, a row for each dish. */
export const dishLines = (state: State, { lines }: Ticket): VoidLine[] => voidLines(state, lines, dishQuantities(lines))

/** The set menus on these lines, after a `null` that stands for all dishes without a menu. */
function menusOf(state: State, lines: readonly BasketLine[]): Array<Item | null> {
  const menus = lines.flatMap((line) => {
    const item = rowById(state.items, line.itemId)
    return isMenu(item) ? item : []
  })
  return [null, ...new Set(menus)]
}

/** The lines that go, or get fewer: of 3 coffees that become 1, that is a line of 2. A merge may give a cake the id of a coffee. */
export const goingLines = (lines: readonly BasketLine[], next: readonly BasketLine[]): BasketLine[] =>
  linesWithout(
    lines,
    (line) => next.find((row) => row.id && row.id === line.id && dishKey(row) === dishKey(line))?.quantity ?? 0,
  )

/** How many of each dish the stations have made and the next lines lack. What the lines of before lacked is no loss of now. */
function lostDishes(got: readonly SentDish[], stored: readonly BasketLine[], next: readonly BasketLine[]): Quantities {
  const [before, after] = [dishQuantities(stored), dishQuantities(next)]
  const lost: Quantities = new Map()
  for (const [key, quantity] of countSent(got, dishKey)) {
    const gone = roundQuantity(Math.min(quantity, before.get(key) ?? 0) - (after.get(key) ?? 0))
    if (gone > 0) lost.set(key, gone)
  }
  return lost
}

/**
 * How many of each dish are lost, and what they are worth, also where one dish stands there at two prices. Say a steak at 100.000
 * and one with lobster at 150.000 were sent, and only the plain one is left. One steak of at least 100.000 is gone: that is
 * 100.000. One of at least 150.000 is gone: that is 50.000 more. Where the lobster alone goes, those 50.000 are lost and no steak.
 */
function lostWorth(
  state: State,
  got: readonly SentDish[],
  stored: readonly BasketLine[],
  next: readonly BasketLine[],
): VoidLine[] {
  return [...new Set(got.map(({ line }) => dishKey(line)))].flatMap((dish) => {
    const isIt = (line: BasketLine | SlipLine) => dishKey(line) === dish
    const own = got.filter(({ line }) => isIt(line))
    const [before, after] = [stored.filter(isIt), next.filter(isIt)]
    const [first] = before
    if (!first) return []
    // The slip of a dish whose price was typed doesn't tell that price: it may be any that stands on the ticket.
    const isTyped = before.some(({ price }) => price != null)
    const lostFrom = (least: number) => {
      const isDear = (line: BasketLine | SlipLine) => unitPrice(state, line) >= least
      const sent = own.filter(({ line }) => isTyped || isDear(line))
      return lostDishes(sent, before.filter(isDear), after.filter(isDear)).get(dish) ?? 0
    }
    const prices = [...own.map(({ line }) => line), ...before, ...after].map((line) => unitPrice(state, line))
    const steps = [...new Set(prices)].sort((one, other) => one - other)
    const worth = steps.map((price, at) => (price - (steps[at - 1] ?? 0)) * lostFrom(price))
    const amount = roundMoney(sum(worth))
    const quantity = lostDishes(own, before, after).get(dish) ?? 0
    return quantity > 0 || amount > 0 ? voidLine(state, first, quantity, amount) : []
  })
}

/**
 * A set menu that goes is lost whole once one of its dishes was sent, for others may be served without any slip. Where its guests
 * only choose another dish, the one that was sent is lost.
 */
function lostOfMenu(
  state: State,
  menu: Item,
  got: readonly SentDish[],
  ticket: Ticket,
  next: readonly BasketLine[],
): VoidLine[] {
  const [stored, sent] = [sentLines(state, ticket), sentLines(state, ticket, next)]
  const own = (lines: readonly BasketLine[]) => lines.filter(({ itemId }) => itemId === menu.id)
  const dishes = (lines: readonly BasketLine[]) => expandMenuLines(state, own(lines))
  const lost = lostDishes(got, dishes(stored), dishes(next))
  const count = (lines: readonly BasketLine[]) => sum(own(lines), ({ quantity }) => quantity)
  let leaving = Math.max(0, count(stored) - count(sent))
  // Of the menus that go, those of which a station had got a dish.
  const begun = goingLines(own(stored), own(next)).flatMap((line) => {
    const parts = [...dishQuantities(dishes([line]))]
    // Where each menu has 2 coffees, and 3 coffees are lost, that is 2 menus.
    const made = parts.map(([key, quantity]) =>
      Math.ceil((Math.min(lost.get(key) ?? 0, quantity) * line.quantity) / quantity),
    )
    const quantity = Math.min(leaving, Math.max(0, ...made))
    leaving -= quantity
    for (const [key, all] of parts) lost.set(key, (lost.get(key) ?? 0) - (all * quantity) / line.quantity)
    return quantity > 0 ? { ...line, quantity } : []
  })
  return [
    ...voidLines(state, begun, dishQuantities(begun)),
    // Of the menus that stay, a dish was exchanged for another, or lost its options.
    ...lostWorth(state, got, dishes(stored), dishes([...next, ...begun])),
  ]
}

/** What a ticket loses with these next lines: dishes that a station has got, and the money of those that get cheaper. */
export function kitchenVoids(state: State, ticket: Ticket, next: readonly BasketLine[]): VoidLine[] {
  const got = sentDishes(state, ticket.id)
  if (!got.length) return []
  const sent = sentLines(state, ticket)
  const menus = menusOf(state, ticket.lines)
  // A coffee that was sent with a set menu is none of those that were ordered by themselves.
  const menuOf = ({ note }: SlipLine) => menus.find((menu) => menu && note?.startsWith(menuMark(menu))) ?? null
  return menus.flatMap((menu) => {
    const own = got.filter(({ line }) => menuOf(line) === menu)
    return menu ? lostOfMenu(state, menu, own, ticket, next) : lostWorth(state, own, sent, next)
  })
}

/**
 * A ticket as it goes on after a sale from an older copy: the lines that are paid, and those that the sale lacks, which stay open.
 * A paid dish counts as cheaper only where the till of that sale made it so, and not where others made it dearer since.
 */
export function paidAndOpen(state: State, ticket: Ticket, sale: SalePayload): BasketLine[] {
  const { changedFrom, voidReason } = sale
  const known = objectsIn(changedFrom?.lines)
  const paid = sale.lines.map((line) => {
    const name = firstId(changedFrom ?? {}, line.id ?? '')
    const now = ticket.lines.find(({ id }) => id && firstId(ticket, id) === name)
    if (!now) return line
    const worth = known.find(({ id }) => id === line.id)?.worth
    const isCheaper = typeof worth === 'number' ? unitPrice(state, line) < worth : voidReason !== undefined
    return { ...(isCheaper ? line : now), id: now.id as string, quantity: line.quantity }
  })
  return [...goingLines(ticket.lines, paid), ...paid]
}
