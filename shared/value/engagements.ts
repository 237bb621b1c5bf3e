import { unavailable } from '../core/errors.ts'
import type { Command } from '../engine/command.ts'
import type { State } from '../engine/model.ts'
import type { BasketLine, SaleRow } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'

/** One line of an order, layaway or special order, priced as it was ordered. */
export interface EngagementLine {
  id: string
  itemId: string
  quantity: number
}

/** Goods received for waiting special orders are set aside; there are no special orders yet. */
export function engagementReception(_state: State, _command: Command): void {}

export function pickupLines(
  _state: State,
  _payload: { engagementId?: string },
  _path: string,
): { engagement: { id: string }; lines: Array<EngagementLine | null> } {
  return unavailable('Picking up an order')
}

export function frozenDraft(
  _state: State,
  _item: Item,
  _line: BasketLine,
  _frozen: EngagementLine,
  _path: string,
): never {
  return unavailable('Picking up an order')
}

export function pickupComplete(_state: State, sale: SaleRow, _command: Command): void {
  if (sale.engagementId) unavailable('Picking up an order')
}
