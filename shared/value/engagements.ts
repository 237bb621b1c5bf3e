import { fail, unavailable } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { findById } from '../core/validate.ts'
import type { EngagementLine } from '../orders/rows.ts'
import type { SaleRow } from '../sale/receipt-rows.ts'
import type { BasketLine, SaleLine } from '../sale/rows.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

type FrozenPrice = Pick<SaleLine, 'basePrice' | 'unitPrice' | 'promotion' | 'promotions' | 'priceList'>

/** What a picked-up line keeps of its order. */
export interface FrozenDraft extends FrozenPrice, Pick<SaleLine, 'modifierIds' | 'modifiers' | 'discountDetail'> {
  variant: Variant | null
  note: string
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

/** The price data of a line that is picked up, which must be the line as it was ordered. */
export function frozenDraft(
  _state: State,
  item: Item,
  line: BasketLine,
  frozen: EngagementLine,
  path: string,
): FrozenDraft {
  const { modifierIds = [], modifiers = [], discountDetail = null, promotion, promotions, priceList } = frozen
  const asOrdered =
    line.itemId === frozen.itemId &&
    (line.variantId ?? null) === (frozen.variantId ?? null) &&
    line.quantity === frozen.quantity &&
    (line.modifierIds == null || JSON.stringify(line.modifierIds) === JSON.stringify(modifierIds)) &&
    [line.choices, line.price, line.negotiatedPrice, line.discount].every((value) => value == null)
  if (!asOrdered) {
    fail('ENGAGEMENT_LINES_LOCKED', `${path}: the line of the engagement is picked up as it was ordered`)
  }
  return {
    basePrice: frozen.basePrice,
    unitPrice: frozen.unitPrice,
    modifierIds: [...modifierIds],
    modifiers: clone(modifiers),
    discountDetail: clone(discountDetail),
    ...(promotion && { promotion, promotions: clone(promotions ?? []) }),
    ...(priceList && { priceList: clone(priceList) }),
    variant: findById(item.variants, frozen.variantId) ?? null,
    note: line.note == null ? (frozen.note ?? '') : '',
  }
}

export function pickupComplete(_state: State, sale: SaleRow, _command: Command): void {
  if (sale.engagementId) unavailable('Picking up an order')
}
