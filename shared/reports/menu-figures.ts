/*
 * Collects three views of set menus while receipts are added: a row per menu, a row per dish
 * chosen in a step, and a plain list of each choice on each receipt. `addMenuLine` feeds all three
 * from the shares of one line, and `result` sorts the first two. The maps and the list belong to
 * one `createMenuFigures` call and keep growing until the caller stops adding.
 */
import type { MenuPartShare } from '../catalogue/menu-parts.ts'
import { getOrCreate } from '../core/groups.ts'
import { addQuantity, type Sums, safeAdd, zeroSums } from '../receipts/amounts.ts'
import { currentDishNames, currentName } from '../receipts/names.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { compareLabels } from './order-types.ts'
import { addTurnover, TURNOVER } from './turnover.ts'

/** Set menus sold, and what was chosen in them. */

const MENU_SUMS = ['quantity', ...TURNOVER, 'cost'] as const

export interface MenuRow extends Sums<typeof MENU_SUMS> {
  itemId: string
  name: string
}

export type MenuPartRow = Omit<MenuPartShare, 'supplement' | 'modifiers' | 'total' | 'tax' | 'serviceCharge' | 'cost'>

type PartNames = ReturnType<typeof currentDishNames> & { menuName: string }

/** A dish that was chosen in a set menu. Refunds are negative. */
function menuLineRow(sale: ReceiptRow, at: string, part: MenuPartShare, { menuName, name, variantName }: PartNames) {
  const sign = sale.type === 'REFUND' ? -1 : 1
  // Receipts without a number, such as refunds, show their id instead. `|| 0` turns the -0 that a
  // refund of a zero amount gives into a plain 0.
  return {
    at,
    saleId: sale.id,
    number: (sale.type === 'SALE' && sale.number) || sale.id,
    type: sale.type,
    storeId: sale.storeId,
    menuItemId: part.menuItemId,
    menuName,
    stepName: part.stepName,
    itemId: part.itemId,
    name,
    variantName,
    categoryId: part.categoryId,
    quantity: sign * part.quantity,
    net: sign * part.total || 0,
    tax: sign * part.tax || 0,
  }
}

export type MenuLineRow = ReturnType<typeof menuLineRow>

export function createMenuFigures(state: Pick<State, 'items'>) {
  const menus = new Map<string, MenuRow>()
  const parts = new Map<string, MenuPartRow>()
  const lines: MenuLineRow[] = []

  function addPart(part: MenuPartShare, { menuName, name, variantName }: PartNames, sign: number): void {
    const { menuItemId, stepId, stepName, itemId, variantId, categoryId } = part
    // The step is part of the key, so a dish offered in two steps of one menu has two rows.
    const row = getOrCreate(parts, `${menuItemId}|${stepId}|${itemId}|${variantId}`, () => ({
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
    // Names are set on each call and not only when the row is created, so that the row shows those
    // of the latest line.
    row.menuName = menuName
    row.name = name
    row.variantName = variantName
    addQuantity(row, sign * part.quantity)
    row.net = safeAdd(row.net, sign * part.total)
  }

  /** Adds a line that sold or refunded a set menu. `shares` has the dishes chosen in it. */
  function addMenuLine(sale: ReceiptRow, at: string, quantity: number, shares: readonly MenuPartShare[]): void {
    // `shares` must not be empty: the cast hides that from the type checker, and reading the first
    // share would throw. That first share names the menu for the whole line.
    const [{ menuItemId, menuName: menuNameAtSale }] = shares as [MenuPartShare]
    const menuName = currentName(state.items, menuItemId, menuNameAtSale)
    const sign = sale.type === 'REFUND' ? -1 : 1
    const menu = getOrCreate(menus, menuItemId, () => ({ itemId: menuItemId, name: '', ...zeroSums(MENU_SUMS) }))
    menu.name = menuName
    // Uses the quantity of the line, not of its dishes: 2 menus with 3 dishes each count as 2.
    // Turnover and cost, however, are summed from the dishes.
    addQuantity(menu, sign * quantity)
    for (const part of shares) {
      addTurnover(menu, part.total, sign)
      menu.cost = safeAdd(menu.cost, sign * part.cost)
      const names = { menuName, ...currentDishNames(state, part) }
      addPart(part, names, sign)
      lines.push(menuLineRow(sale, at, part, names))
    }
  }

  // Null when no menu was added. The parts are sorted by menu name alone, and the stable sort
  // keeps the dishes of a menu in the order in which they first came up.
  const result = () =>
    menus.size
      ? {
          rows: [...menus.values()].sort((a, b) => b.net - a.net || compareLabels(a.name, b.name)),
          parts: [...parts.values()].sort((a, b) => compareLabels(a.menuName, b.menuName)),
          lines,
        }
      : null

  return { addMenuLine, result }
}
