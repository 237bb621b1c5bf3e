import { rowById } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import type { BasketLine } from './rows.ts'

/**
 * A dish with an open price that nobody has named: waiters order it without one, and it must not be paid as if it cost nothing.
 * What was ordered for another day has the price of that day.
 */
export const unnamedPrice = <Line extends BasketLine>(
  { items }: Pick<State, 'items'>,
  lines: readonly Line[],
): Line | undefined =>
  lines.find(({ itemId, price, engagementLineId }) => {
    const item = price == null && !engagementLineId ? rowById(items, itemId) : null
    return item?.variablePrice === true && !item.price
  })
