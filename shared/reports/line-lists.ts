/*
 * Adds up receipts line by line into categories, options, set menus and order takers in a single
 * pass. The caller feeds receipts to `addReceipt` with a sign, then reads the lists through the
 * returned functions. The maps live in the closure of `createLineLists`, so each call starts from
 * empty lists. Each line is first matched to the line that was sold, since a refund is booked
 * under the category, options and taker of its sale.
 */
import { menuPartShares } from '../catalogue/menu-parts.ts'
import { getOrCreate } from '../core/groups.ts'
import { mulMoney } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import { addQuantity, assertStoredQuantity, type Sums, safeAdd, storedAmount, zeroSums } from '../receipts/amounts.ts'
import { lineFigures, netAmount } from '../receipts/figures.ts'
import type { EffectiveSale, RefundLine, RefundRow } from '../receipts/rows.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { createMenuFigures } from './menu-figures.ts'
import { compareLabels } from './order-types.ts'
import { staffNameOf } from './people.ts'
import { addTurnover, byNet, TURNOVER } from './turnover.ts'

/** Sales by category, option, set menu and order taker, from the lines of receipts. */

const CATEGORY_SUMS = ['quantity', ...TURNOVER, 'serviceCharge', 'cost', 'margin'] as const
const TAKER_SUMS = ['receipts', 'quantity', ...TURNOVER] as const

export interface CategoryRow extends Sums<typeof CATEGORY_SUMS> {
  categoryId: string | null
  name: string | null
  /** Sales through set menus, which the other figures include. */
  viaMenu?: number
  /**
   * Both stay undefined until a dish of a set menu reaches the category.
   */
  viaMenuQuantity?: number
}

export interface TakerRow extends Sums<typeof TAKER_SUMS> {
  /** Null if it isn't known who took the order. */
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
/** Staff ids of who opened a ticket, and of who added a line; some sales lack them. */
type OrderTakers = { openedBy?: string; addedBy?: string }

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
    // Lines without a category share the row under the key null, whose name is null as well.
    const row = getOrCreate(categories, categoryId, () => ({
      categoryId,
      name: findById(state.categories, categoryId)?.name ?? null,
      ...zeroSums(CATEGORY_SUMS),
    }))
    const { total, serviceCharge, cost } = figures
    addQuantity(row, sign * quantity)
    addTurnover(row, total, sign)
    row.serviceCharge = safeAdd(row.serviceCharge, sign * serviceCharge)
    row.cost = safeAdd(row.cost, sign * cost)
    // With a net amount of 900 and a cost of 400, a sale adds 500 to the margin and its full
    // refund takes 500 off.
    row.margin = safeAdd(row.margin, sign * (netAmount(figures) - cost))
    return row
  }

  /** A set menu counts in the categories of its dishes and not in its own, so that nothing counts twice. */
  function addCategories(sale: Receipt, at: string, line: Line, soldLine: SaleLine | undefined, sign: number): void {
    const shares = soldLine?.menu ? menuPartShares(line, soldLine) : null
    if (!shares) {
      // Only undefined falls back to the present category of the item. A null that was stored with
      // the sale means no category and must stay, even if the item has got one since.
      const categoryId =
        soldLine?.categoryId !== undefined
          ? soldLine.categoryId
          : (rowById(state.items, line.itemId)?.categoryId ?? null)
      addToCategory(categoryId, line.quantity, lineFigures(line), sign)
      return
    }
    // No sign is passed here: `addMenuLine` takes it from the type of the receipt. The quantity is
    // that of the menu, while the loop below counts dishes.
    menus.addMenuLine(sale, at, line.quantity, shares)
    for (const part of shares) {
      const row = addToCategory(part.categoryId, part.quantity, part, sign)
      row.viaMenu = safeAdd(row.viaMenu ?? 0, sign * part.total)
      row.viaMenuQuantity = roundQuantity((row.viaMenuQuantity ?? 0) + sign * part.quantity)
    }
  }

  function addOptions(line: Line, soldLine: SaleLine | undefined, sign: number): void {
    // The options come from the sold line where there is one, so that a refund takes off what the
    // sale added. Without it, the line itself is tried, and a line without modifiers adds nothing.
    for (const option of (soldLine ?? (line as SaleLine)).modifiers ?? []) {
      const { id: optionId, name, groupId = null, groupName = '' } = option
      const createRow = () => ({ optionId, name, groupId, groupName, quantity: 0, amount: 0 })
      // The group is part of the key: one option offered in two groups gets two rows.
      const row = getOrCreate(options, `${groupId ?? ''}|${optionId}`, createRow)
      // The names of the receipt added last win, so the order of `addReceipt` calls decides what a
      // renamed option is called.
      row.name = name
      row.groupName = groupName
      addQuantity(row, sign * line.quantity)
      // The price is per unit of the line: an option at 500 on a line of 2 adds 1000, and a refund
      // of one of them takes 500 off.
      row.amount = safeAdd(row.amount, sign * mulMoney(storedAmount(option.price, 'option.price'), line.quantity))
    }
  }

  /** Adds a line to whoever added it to the ticket or, if that is unknown, opened the ticket. */
  function addTaker(
    sale: Receipt,
    original: OrderTakers | undefined,
    line: Line,
    soldLine: Line | undefined,
    sign: number,
  ): void {
    // `||` and not `??`, so that an empty id counts as unknown too and ends up under null.
    const staffId = (soldLine as OrderTakers | undefined)?.addedBy || original?.openedBy || null
    const row = getOrCreate(takers, staffId, () => ({
      staffId,
      name: staffNameOf(state, staffId),
      ...zeroSums(TAKER_SUMS),
      documents: new Set<string>(),
    }))
    // A set, because one receipt may bring many lines to the same taker. A refund has its own id
    // and therefore counts as a further receipt.
    row.documents.add(sale.id)
    addQuantity(row, sign * line.quantity)
    addTurnover(row, storedAmount(line.total, 'line.total'), sign)
  }

  function addReceipt(sale: Receipt, at: string, sign: number): void {
    const original = sale.type === 'REFUND' ? rowById(state.sales, sale.originalSaleId) : sale
    // Without the original sale no sold line is found, and a refund line is booked by what it says
    // itself.
    const soldLines = original?.type === 'SALE' ? original.lines : []
    for (const line of sale.lines) {
      assertStoredQuantity(line.quantity)
      const lineId = 'lineId' in line ? line.lineId : line.id
      // A sale line finds itself here, a refund line the one it points to. Ids are compared as
      // text, so 7 matches '7'.
      const soldLine = soldLines.find((candidate) => String(candidate.id) === String(lineId))
      addCategories(sale, at, line, soldLine, sign)
      addOptions(line, soldLine, sign)
      addTaker(sale, original as OrderTakers | undefined, line, soldLine, sign)
    }
  }

  /** Null if no receipt says who took its order. */
  function takerRows(): TakerRow[] | null {
    if (![...takers.keys()].some(Boolean)) return null
    // The set of ids becomes its size. Known takers come first by net sales, and the row without a
    // staff id goes last whatever it sold.
    return [...takers.values()]
      .map(({ documents, ...row }) => ({ ...row, receipts: documents.size }))
      .sort((a, b) => Number(!a.staffId) - Number(!b.staffId) || byNet(a, b))
  }

  return {
    addReceipt,
    menus: menus.result,
    takers: takerRows,
    categories: () => [...categories.values()].sort(byNet),
    options: () =>
      [...options.values()].sort(
        (a, b) => b.quantity - a.quantity || compareLabels(a.groupName, b.groupName) || compareLabels(a.name, b.name),
      ),
  }
}
