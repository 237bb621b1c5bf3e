import { unavailable } from '../core/errors.ts'
import type { RefundValueLine, SaleRow } from '../sale/receipt-rows.ts'
import type { BasketLine, PaymentRow, PricedBasket, RedeemedUnits, ValueLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'

/** Balances, punch cards and gift cards sold or used in a basket. They are refused until they can be kept. */

export interface ValueLineOptions {
  at: string
  path: string
  customerId: string | null
  /** Bearer codes already drawn in this basket. */
  codes: Set<string>
}

export function valueLine(_state: State, _item: Item, _line: BasketLine, _options: ValueLineOptions): ValueLine {
  return unavailable('Selling prepaid value')
}

export function valueSalePiece(_sale: SaleRow, _line: ValueLine, _customerId: string | null): never {
  return unavailable('Selling prepaid value')
}

export function valueRefundLines(
  _state: State,
  _sale: SaleRow,
  entries: readonly unknown[],
  _at: string,
): RefundValueLine[] {
  return entries.length ? unavailable('Refunding prepaid value') : []
}

export interface RedeemOptions {
  at: string
  path: string
  customerId: string | null
  /** Punch-card units already taken by earlier lines of this basket. */
  used: Map<string, number>
}

export function redeemUnits(_state: State, _item: Item, _line: BasketLine, _options: RedeemOptions): RedeemedUnits {
  return unavailable('Using a punch card')
}

/** The automatic payment rows of the lines that redeem a punch card. */
export function redeemRows(basket: PricedBasket): PaymentRow[] {
  return basket.lines.some((line) => line.redeem) ? unavailable('Using a punch card') : []
}
