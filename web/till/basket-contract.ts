import type { OfferedGroup } from '../../shared/catalogue/modifiers.ts'
import type { ChargeKind } from '../../shared/documents/tax-rows.ts'
import type { SellingLimit, SellingLimits } from '../../shared/sale/limits.ts'
import type { BasketLine, SalePayload, SalePreview } from '../../shared/sale/rows.ts'
import type { Item, Variant } from '../../shared/schemas/items.ts'
import type { State } from '../../shared/state/model.ts'
import type { Markup } from '../ui/html.ts'
import type { TillPriceContext } from './tiles.ts'

/** What the basket offers to the till's sheets and to the checkout. */

/** A charge or tax of the whole order, as the till, the checkout and the receipt list it. */
export interface ChargeRow {
  kind: ChargeKind
  label: string
  amount: number
  included?: true
}

/** A failed pricing shows as zeros, with its error, so that the till still draws. */
export type TillSale = SalePreview & { error?: unknown }

export interface StockSlot {
  stock: number
  taken: number
}

export interface VariantRow {
  v: Variant
  stock: number
  out: boolean
}

export interface BasketController {
  safeSale(lines?: readonly BasketLine[], extra?: object): TillSale
  chargeList(sale: SalePreview, receipt?: boolean): ChargeRow[]
  lineListPrice(item: Item, variantId?: string | null): number
  salePayload(lines?: readonly BasketLine[]): SalePayload
  /** Says whom the basket is for; throws where they can't have it as it stands. */
  sellTo(customerId: string): void
  tillPriceContext(): TillPriceContext

  freezeCatalog(): void
  basketItem(id: string): Item | undefined
  optionGroups(item: Item): OfferedGroup[]
  optionName(item: Item | undefined, optionId: string): string
  /** The live state with the catalogue that the basket is priced on. */
  catalogState(): State

  putLine(line: BasketLine, index: number | null): void
  addItem(itemId: string, options?: { variantId?: string; passed?: boolean }): unknown
  removeLine(index: number): void
  undoToast(message: string, undo: () => unknown): void
  pickVariant(item: Item): void
  variantRows(item: Item, current?: string | null): VariantRow[]
  variantFace(item: Item, row: VariantRow): Markup

  negativeStock(): boolean
  stockSlot(itemId: string, variantId?: string | null, except?: number | null): StockSlot | null
  stockLeft(itemId: string, variantId?: string | null, except?: number | null): number
  stockRoom(itemId: string, variantId?: string | null, except?: number | null): number
  stockMinus(line: BasketLine): boolean
  soldOut(item: Item): boolean
  refuseStock(item: Item, variantId?: string | null): void
  limitsBeside(except?: number | null): SellingLimits
  limitOn(line: BasketLine, place?: number | null): SellingLimit | undefined
  limitText(item: Item, limit: SellingLimit): string
  waitsForManager(item: Item, go: () => unknown): boolean
  soldOutText(item: Item, stock: number): string

  canPrice(): boolean
  currencySymbol(): string
}
