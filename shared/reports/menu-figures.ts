import type { MenuPartShare } from '../catalogue/menu-parts.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import type { State } from '../state/model.ts'
import { addQuantity, noSums, plus, rowOf, type Sums } from './amounts.ts'
import { dishToday, nameToday } from './names.ts'
import { addTurnover, TURNOVER } from './turnover.ts'

/** Set menus sold, and what was chosen in them. */

const OF_MENU = ['quantity', ...TURNOVER, 'cost'] as const

export interface MenuRow extends Sums<typeof OF_MENU> {
  itemId: string
  name: string
}

export type MenuPartRow = Omit<MenuPartShare, 'supplement' | 'modifiers' | 'total' | 'tax' | 'serviceCharge' | 'cost'>

export interface MenuLineRow {
  at: string
  saleId: string
  number: string
  type: 'SALE' | 'REFUND'
  storeId: string
  menuItemId: string
  menuName: string
  stepName: string
  itemId: string
  name: string
  variantName: string | null
  categoryId: string | null
  quantity: number
  net: number
  tax: number
}

export interface MenuFigures {
  rows: MenuRow[]
  parts: MenuPartRow[]
  lines: MenuLineRow[]
}

const numberOf = (sale: ReceiptRow) => (sale.type === 'SALE' && sale.number) || sale.id

export function createMenuFigures(state: Pick<State, 'items'>) {
  const menus = new Map<string, MenuRow>()
  const parts = new Map<string, MenuPartRow>()
  const lines: MenuLineRow[] = []

  function addPart(part: MenuPartShare, names: ReturnType<typeof dishToday>, menuName: string, sign: number): void {
    const { menuItemId, stepId, stepName, itemId, variantId, categoryId } = part
    const row = rowOf(parts, `${menuItemId}|${stepId}|${itemId}|${variantId}`, () => ({
      menuItemId,
      menuName,
      stepId,
      stepName,
      itemId,
      name: '',
      variantId,
      variantName: null,
      categoryId,
      quantity: 0,
      net: 0,
    }))
    row.menuName = menuName
    row.name = names.name
    row.variantName = names.variantName
    addQuantity(row, sign * part.quantity)
    row.net = plus(row.net, sign * part.total)
  }

  /** Adds one line of a receipt that sold, or gave back, a set menu. */
  function add(sale: ReceiptRow, at: string, quantity: number, shares: readonly MenuPartShare[]): void {
    const [{ menuItemId, menuName: sold }] = shares as [MenuPartShare]
    const menuName = nameToday(state.items, menuItemId, sold)
    const sign = sale.type === 'REFUND' ? -1 : 1
    const menu = rowOf(menus, menuItemId, () => ({ itemId: menuItemId, name: '', ...noSums(OF_MENU) }))
    menu.name = menuName
    addQuantity(menu, sign * quantity)
    for (const part of shares) {
      addTurnover(menu, part.total, sign)
      menu.cost = plus(menu.cost, sign * part.cost)
      const names = dishToday(state, part)
      addPart(part, names, menuName, sign)
      lines.push({
        at,
        saleId: sale.id,
        number: numberOf(sale),
        type: sale.type,
        storeId: sale.storeId,
        menuItemId,
        menuName,
        stepName: part.stepName,
        itemId: part.itemId,
        name: names.name,
        variantName: names.variantName,
        categoryId: part.categoryId,
        quantity: sign * part.quantity,
        net: sign * part.total || 0,
        tax: sign * part.tax || 0,
      })
    }
  }

  const text = (one: string, other: string) => one.localeCompare(other)
  const result = (): MenuFigures | null =>
    menus.size
      ? {
          rows: [...menus.values()].sort((one, other) => other.net - one.net || text(one.name, other.name)),
          parts: [...parts.values()].sort((one, other) => text(one.menuName, other.menuName)),
          lines,
        }
      : null

  return { add, result }
}
