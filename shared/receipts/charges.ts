import { sum } from '../core/money.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertEnum, findById, finiteOr0 } from '../core/validate.ts'
import type { OrderCharges, SaleLine, TaxDetail } from '../sale/rows.ts'
import type { Tax } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { Store } from '../schemas/stores.ts'
import { assertPercent, type TaxClass } from '../schemas/validators.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'

/** Percent. The usual rate of the regional restaurant tax. */
export const PB1_DEFAULT_RATE = 10
const DEFAULT_SERVICE_RATE = 5

export function isOrderTax(tax: { kind?: string }): boolean {
  return tax.kind === 'order' || tax.kind === 'pb1'
}

/** The class that an order tax is declared in. Without one it counts as the restaurant tax. */
export const orderTaxClass = (tax: Pick<Tax, 'taxClass'> | undefined): TaxClass => tax?.taxClass || 'food_beverage'

export const isFoodTax = (tax: Tax): boolean => isOrderTax(tax) && orderTaxClass(tax) === 'food_beverage'

/** Older name of `isOrderTax`. @public */
export const isPb1 = isOrderTax

type Classified = Pick<Item, 'taxClass' | 'categoryId'>

/** Returns the class of the item, else that of its category, else an empty string. */
export function itemTaxClass(state: State, item: Classified): string {
  return item.taxClass || findById(state.categories, item.categoryId)?.taxClass || ''
}

/** True if the prices on display include the service charge and the order's taxes. */
export function pricesIncluded(store: Pick<Store, 'pricesInclude'> | undefined): boolean {
  return store?.pricesInclude === 'all'
}

export function storeServiceRate(store: Pick<Store, 'serviceChargeRate'>): number {
  return finiteOr0(store.serviceChargeRate)
}

/** True if the item's category has no service charge. */
export function serviceExempt(state: State, row: Pick<Item, 'categoryId'>): boolean {
  return findById(state.categories, row.categoryId)?.serviceChargeExempt === true
}

/** True if the displayed price of a line already includes the service charge or an order tax. */
export function includedChargeLine(
  state: State,
  store: Store,
  line: Pick<Item, 'categoryId'>,
  orderTaxes: readonly unknown[],
): boolean {
  if (!pricesIncluded(store)) return false
  return orderTaxes.length > 0 || (storeServiceRate(store) > 0 && !serviceExempt(state, line))
}

export interface ChargedReceipt
  extends Partial<Pick<OrderCharges, 'serviceCharge' | 'serviceChargeRate' | 'serviceChargeName'>> {
  lines?: ReadonlyArray<{ taxDetails?: readonly TaxDetail[] }>
  tax?: number
}

/** The charges of a stored receipt, as documents and reports break them down. */
export function saleCharges(sale: ChargedReceipt) {
  const rows = new Map<string, Pick<TaxDetail, 'taxId' | 'name' | 'rate' | 'amount'>>()
  for (const line of sale.lines ?? []) {
    for (const { taxId, name, rate, amount } of (line.taxDetails ?? []).filter(isOrderTax)) {
      const row = rows.get(taxId)
      if (row) row.amount += amount
      else rows.set(taxId, { taxId, name, rate, amount })
    }
  }
  const pb1 = [...rows.values()]
  const pb1Total = sum(pb1, (row) => row.amount)
  const { tax = 0, serviceCharge = 0, serviceChargeRate = 0, serviceChargeName = '' } = sale
  return {
    serviceCharge,
    serviceChargeRate,
    serviceChargeName,
    pb1,
    pb1Total,
    otherTax: tax - pb1Total,
    restaurant: serviceCharge > 0 || pb1.length > 0,
  }
}

type ShownLine = Pick<SaleLine, 'total'> &
  Partial<Pick<SaleLine, 'serviceCharge' | 'orderFee' | 'taxDetails' | 'pricesInclude'>>

/** The amount that papers and the basket show on a line, before discounts. These add up to the subtotal. */
export const lineSubtotal = (line: ShownLine & Partial<Pick<SaleLine, 'subtotal'>>): number =>
  line.subtotal ?? lineAmount(line)

/** The price of a line after discounts and line taxes, without its share of the order's charges. */
export function lineAmount(line: ShownLine): number {
  if (line.pricesInclude === 'all') return line.total
  const orderTaxes = sum(line.taxDetails ?? [], (tax) => (isOrderTax(tax) ? tax.amount : 0))
  return line.total - (line.serviceCharge ?? 0) - (line.orderFee ?? 0) - orderTaxes
}

function freeTaxId(state: State): string {
  const isTaken = (id: string) => findById(state.taxes, id) !== undefined
  if (!isTaken('pb1')) return 'pb1'
  let id = 'pb1-restaurant'
  for (let count = 2; isTaken(id); count++) id = `pb1-restaurant-${count}`
  return id
}

function saveRestaurantTax(state: State, rate: number, at: string): Tax {
  const existing = state.taxes.find((tax) => isFoodTax(tax) && tax.active !== false) ?? state.taxes.find(isFoodTax)
  const tax: Tax = existing
    ? editRow(state.taxes, existing)
    : { id: freeTaxId(state), name: 'PB1', rate, createdAt: at }
  if (!existing) state.taxes.push(tax)
  Object.assign(tax, { rate, included: false, kind: 'pb1', active: true, updatedAt: at })
  tax.taxClass ||= 'food_beverage'
  return tax
}

export interface ChargesPreset {
  storeId?: string | null
  mode: 'cafe' | 'retail'
  serviceChargeRate?: number | null
  pb1Rate?: number | null
}

/** `settings.chargesPreset`: sets the usual charges. A café takes service and the restaurant tax, a shop no service. */
export function chargesPreset(state: State, command: Command<ChargesPreset>): void {
  const { at } = command
  const data = allowKeys(command.data, ['storeId', 'mode', 'serviceChargeRate', 'pb1Rate'], 'data')
  const store = requireRow('store', state.stores, data.storeId ?? MAIN_STORE, 'data.storeId')
  const mode = assertEnum(data.mode, ['cafe', 'retail'], 'data.mode')
  const rate = (key: keyof typeof data, fallback: number) =>
    data[key] == null ? fallback : assertPercent(data[key], `data.${key}`)
  const serviceRate = mode === 'cafe' ? rate('serviceChargeRate', DEFAULT_SERVICE_RATE) : 0
  const taxRate = mode === 'cafe' ? rate('pb1Rate', PB1_DEFAULT_RATE) : 0

  Object.assign(editRow(state.stores, store), { serviceChargeRate: serviceRate, updatedAt: at })
  if (mode === 'retail') return

  const tax = saveRestaurantTax(state, taxRate, at)
  for (const item of state.items) {
    // Prepaid value is taxed when it is spent.
    if (item.kind === 'value' || serviceExempt(state, item) || item.taxIds?.includes(tax.id)) continue
    Object.assign(editRow(state.items, item), { taxIds: [...(item.taxIds ?? []), tax.id], updatedAt: at })
  }
  for (const category of state.categories) {
    if (category.taxClass) continue
    const taxClass = category.serviceChargeExempt ? 'exempt' : 'food_beverage'
    Object.assign(editRow(state.categories, category), { taxClass, updatedAt: at })
  }
}
