import { findById } from '../core/validate.ts'
import { isOrderTax } from '../receipts/charges.ts'
import { calculateSale } from '../sale/basket.ts'
import type { Tax } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import { PRICES_INCLUDE } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'

interface FiscalPreview {
  amount: number
  /** With charges added to the price. */
  none: FiscalSplit | null
  /** With charges included in the price. */
  all: FiscalSplit | null
}

const SAMPLE_PRICE = 135_000
const SAMPLE_ID = 'fiscal-preview'

function priceSample(state: State, storeId: string, mode: 'none' | 'all', amount: number, tax: Tax) {
  const item: Item = {
    id: SAMPLE_ID,
    name: 'preview',
    price: amount,
    cost: 0,
    categoryId: null,
    active: true,
    trackStock: false,
    ...(tax.taxClass ? { taxClass: tax.taxClass } : { taxIds: [tax.id] }),
  }
  const stores = state.stores.map((store) => (store.id === storeId ? { ...store, pricesInclude: mode } : store))
  try {
    const sample = { storeId, lines: [{ itemId: SAMPLE_ID, quantity: 1 }] }
    const sale = calculateSale({ ...state, stores, items: [...state.items, item] }, sample)
    const service = sale.serviceCharge
    return { total: sale.total, net: sale.total - sale.tax - service, service, tax: sale.tax }
  } catch {
    return null
  }
}

/** A customer's payment, split into net price, service and tax. */
type FiscalSplit = NonNullable<ReturnType<typeof priceSample>>

/**
 * Prices a sample item in both ways, by the rules that price real sales, to show owners the difference. Null if the
 * shop has no order tax.
 */
export function fiscalPreview(state: State, storeId: string, amount: number = SAMPLE_PRICE): FiscalPreview | null {
  const tax = state.taxes.find(
    (row) => isOrderTax(row) && row.active !== false && (!row.storeIds?.length || row.storeIds.includes(storeId)),
  )
  if (!tax || !findById(state.stores, storeId)) return null
  const [none, all] = PRICES_INCLUDE.map((mode) => priceSample(state, storeId, mode, amount, tax))
  return { amount, none: none ?? null, all: all ?? null }
}
