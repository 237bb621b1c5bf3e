import { menuPartShares } from '../catalogue/menu-parts.ts'
import { mulMoney } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import {
  addQuantity,
  getOrCreate,
  type Sums,
  safeAdd,
  storedAmount,
  storedQuantity,
  zeroSums,
} from '../receipts/amounts.ts'
import { lineFigures, netAmount } from '../receipts/figures.ts'
import type { EffectiveSale, RefundLine, RefundRow } from '../receipts/rows.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { createMenuFigures } from './menu-figures.ts'
import { labelOrder } from './order-types.ts'
import { addTurnover, byNet, TURNOVER } from './turnover.ts'
import { staffNameOf } from './who.ts'

/** What the lines of receipts say: which categories, options and set menus sold, and who took the orders. */

const OF_CATEGORY = ['quantity', ...TURNOVER, 'serviceCharge', 'cost', 'margin'] as const
const OF_TAKER = ['receipts', 'quantity', ...TURNOVER] as const

export interface CategoryRow extends Sums<typeof OF_CATEGORY> {
  categoryId: string | null
  name: string | null
  /** What came in through set menus, already in the other figures. */
  viaMenu?: number
  viaMenuQuantity?: number
}

export interface TakerRow extends Sums<typeof OF_TAKER> {
  /** Null for lines of which nobody knows who took them. */
  staffId: string | null
  name: string | null
}

export interface OptionRow {
  optionId: string
  name: string
  groupId: string | null
  groupName: string
  quantity: number
  amount: number
}

type Receipt = EffectiveSale | RefundRow
type Line = SaleLine | RefundLine
/** Who took an order, where a sale says so. */
type Taken = { openedBy?: string; addedBy?: string }

/** The lists that the lines of a receipt are added to. */
export function createLineLists(state: State) {
  const categories = new Map<string | null, CategoryRow>()
  const options = new Map<string, OptionRow>()
  const takers = new Map<string | null, TakerRow & { documents: Set<string> }>()
  const menus = createMenuFigures(state)

  function addToCategory(
    categoryId: string | null,
    quantity: number,
    figures: ReturnType<typeof lineFigures>,
    sign: number,
  ): CategoryRow {
    const row = getOrCreate(categories, categoryId, () => ({
      categoryId,
      name: findById(state.categories, categoryId)?.name ?? null,
      ...zeroSums(OF_CATEGORY),
    }))
    const { total, serviceCharge, cost } = figures
    addQuantity(row, sign * quantity)
    addTurnover(row, total, sign)
    row.serviceCharge = safeAdd(row.serviceCharge, sign * serviceCharge)
    row.cost = safeAdd(row.cost, sign * cost)
    row.margin = safeAdd(row.margin, sign * (netAmount(figures) - cost))
    return row
  }

  /** A set menu counts where its dishes belong, so that nothing is counted twice. */
  function addCategories(sale: Receipt, at: string, line: Line, sold: SaleLine | undefined, sign: number): void {
    const shares = sold?.menu ? menuPartShares(line, sold) : null
    if (!shares) {
      const categoryId =
        sold?.categoryId !== undefined ? sold.categoryId : (rowById(state.items, line.itemId)?.categoryId ?? null)
      addToCategory(categoryId, line.quantity, lineFigures(line), sign)
      return
    }
    menus.add(sale, at, line.quantity, shares)
    for (const part of shares) {
      const row = addToCategory(part.categoryId, part.quantity, part, sign)
      row.viaMenu = safeAdd(row.viaMenu ?? 0, sign * part.total)
      row.viaMenuQuantity = roundQuantity((row.viaMenuQuantity ?? 0) + sign * part.quantity)
    }
  }

  function addOptions(line: Line, sold: SaleLine | undefined, sign: number): void {
    for (const option of (sold ?? (line as SaleLine)).modifiers ?? []) {
      const { id: optionId, name, groupId = null, groupName = '' } = option
      const make = () => ({ optionId, name, groupId, groupName, quantity: 0, amount: 0 })
      const row = getOrCreate(options, `${groupId ?? ''}|${optionId}`, make)
      row.name = name
      row.groupName = groupName
      addQuantity(row, sign * line.quantity)
      row.amount = safeAdd(row.amount, sign * mulMoney(storedAmount(option.price, 'option.price'), line.quantity))
    }
  }

  function addTaker(
    sale: Receipt,
    original: Taken | undefined,
    line: Line,
    sold: Line | undefined,
    sign: number,
  ): void {
    const staffId = (sold as Taken | undefined)?.addedBy || original?.openedBy || null
    const row = getOrCreate(takers, staffId, () => ({
      staffId,
      name: staffNameOf(state, staffId),
      ...zeroSums(OF_TAKER),
      documents: new Set<string>(),
    }))
    row.documents.add(sale.id)
    addQuantity(row, sign * line.quantity)
    addTurnover(row, storedAmount(line.total, 'line.total'), sign)
  }

  function add(sale: Receipt, at: string, sign: number): void {
    const original = sale.type === 'REFUND' ? rowById(state.sales, sale.originalSaleId) : sale
    const soldLines = original?.type === 'SALE' ? original.lines : []
    for (const line of sale.lines) {
      storedQuantity(line.quantity)
      const lineId = 'lineId' in line ? line.lineId : line.id
      const sold = soldLines.find((other) => String(other.id) === String(lineId))
      addCategories(sale, at, line, sold, sign)
      addOptions(line, sold, sign)
      addTaker(sale, original as Taken | undefined, line, sold, sign)
    }
  }

  function takerRows(): TakerRow[] | null {
    if (![...takers.keys()].some(Boolean)) return null
    return [...takers.values()]
      .map(({ documents, ...row }) => ({ ...row, receipts: documents.size }))
      .sort((a, b) => Number(!a.staffId) - Number(!b.staffId) || byNet(a, b))
  }

  return {
    add,
    menus: menus.result,
    takers: takerRows,
    categories: () => [...categories.values()].sort(byNet),
    options: () =>
      [...options.values()].sort(
        (a, b) => b.quantity - a.quantity || labelOrder(a.groupName, b.groupName) || labelOrder(a.name, b.name),
      ),
  }
}
