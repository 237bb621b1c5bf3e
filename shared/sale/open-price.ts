import { rowById } from '../core/row-index.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { BasketLine } from './rows.ts'

type Priced = Pick<BasketLine, 'price' | 'engagementLineId'>

/** Lines of a customer's order have the price of the day when it was taken. */
export const lacksPrice = (item: Pick<Item, 'variablePrice' | 'price'> | null | undefined, line: Priced): boolean =>
  line.price == null && !line.engagementLineId && item?.variablePrice === true && !item.price

/** Waiters may order a dish with an open price before its price is known. It must not be paid as if it were free. */
export const findUnpricedLine = <Line extends BasketLine>(
  { items }: Pick<State, 'items'>,
  lines: readonly Line[],
): Line | undefined => lines.find((line) => lacksPrice(rowById(items, line.itemId), line))
