import { rowById } from '../core/row-index.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { BasketLine } from './rows.ts'

type Priced = Pick<BasketLine, 'price' | 'engagementLineId'>

/** What was ordered for another day has the price of that day. */
export const lacksPrice = (item: Pick<Item, 'variablePrice' | 'price'> | null | undefined, line: Priced): boolean =>
  line.price == null && !line.engagementLineId && item?.variablePrice === true && !item.price

/** A dish with an open price that nobody has named: waiters order it without one, and it must not be paid as if it cost nothing. */
export const unnamedPrice = <Line extends BasketLine>(
  { items }: Pick<State, 'items'>,
  lines: readonly Line[],
): Line | undefined => lines.find((line) => lacksPrice(rowById(items, line.itemId), line))
