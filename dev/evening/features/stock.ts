import { sum, sumsBy } from '../../../shared/core/money.ts'
import { findById, roundQuantity } from '../../../shared/core/validate.ts'
import type { RefundRow } from '../../../shared/receipts/rows.ts'
import type { SaleLine } from '../../../shared/sale/rows.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import type { State } from '../../../shared/state/model.ts'
import { takenOffBefore } from '../../../shared/tickets/paid-anyway.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature } from '../feature.ts'
import { words } from '../hand.ts'
import type { House } from '../house.ts'
import type { Had } from '../shop.ts'

/** What lies on the shelves is what was there, less what guests had. */

const ENOUGH = 400

/** What was there, by the name of an item or of its size. */
function* shelves(items: readonly Item[]): Generator<[what: string, quantity: number]> {
  for (const { name, trackStock, stockByStore } of items) {
    const main = stockByStore?.main
    if (!trackStock || main === undefined) continue
    if (typeof main === 'number') yield [name, main]
    else for (const [size, quantity] of Object.entries(main)) yield [`${name} ${size}`, quantity]
  }
}

/** A dish that went back on the shelf, as it was sold; what was thrown away is still gone. */
function back({ sales }: State, { originalSaleId, lines }: RefundRow): Had[] {
  const sale = findById(sales, originalSaleId)
  return lines.flatMap(({ lineId, quantity, restocked }) => {
    const sold = sale?.lines.find(({ id }) => id === lineId)
    return sold && restocked !== false ? { ...(sold as SaleLine), quantity: -quantity } : []
  })
}

/** What guests had of it, as they say where all went well; else as their receipts do. Some of it came back. */
function eaten({ shop, state, guests, brought }: House): Map<string, number> {
  const now = state()
  const had = now.sales.flatMap((row): Had[] => {
    if (row.type === 'REFUND') return back(now, row)
    return shop.isCalm ? [] : row.lines
  })
  const taken = [...had, ...(shop.isCalm ? guests.ordered : [])].flatMap((line) => {
    const dish = shop.menu.find(({ id }) => id === line.itemId)
    return dish?.takes?.(line) ?? [[line.itemId, line.quantity] as const]
  })
  return sumsBy([...taken, ...brought.map(({ itemId, quantity }) => [itemId, -quantity] as const)], (row) => row)
}

/** What the page of the stock says, line by line. */
function* onPage({ page }: Cashier): Generator<[what: string, quantity: number]> {
  const numberOf = (text = '') => Number(text.replace(',', '.'))
  for (const row of page().document.querySelectorAll('.levels tbody tr')) {
    const [name = '', under = ''] = [...(row.querySelector('[data-cell="title"]')?.children ?? [])].map(words)
    const sizes = [...under.matchAll(/(\w+) ([\d.,]+)/g)]
    for (const [, size, quantity] of sizes) yield [`${name} ${size}`, numberOf(quantity)]
    const all = row.querySelector('[data-cell="amount"]')?.firstElementChild ?? null
    if (!sizes.length) yield [name, numberOf(words(all))]
  }
}

export const stock: Omit<Feature, 'odds'> = {
  opens({ state, menu }, draw) {
    Object.assign(state.stores[0]!, { refundRestockDefault: draw.chance(0.6) })
    const isCounted = ({ id, components, menu: steps, stockByStore }: Item) =>
      menu.some((dish) => dish.id === id) && !components?.length && !steps && !stockByStore
    state.items = state.items.map((item) => {
      if (!isCounted(item)) return item
      const main = item.variants ? Object.fromEntries(item.variants.map(({ id }) => [id, ENOUGH])) : ENOUGH
      return { ...item, trackStock: true, stockByStore: { main } }
    })
  },
  async *reads(house: House, manager: Cashier): AsyncGenerator<Fault> {
    // What a colleague took off a moment before its guests paid, they may have had.
    if (house.state().sales.some(({ id }) => takenOffBefore(house.state(), id))) return
    await manager.goTo('inventory')
    const [had, told] = [eaten(house), new Map(onPage(manager))]
    for (const [what, before] of shelves(house.shop.state.items)) {
      const [was, is] = [roundQuantity(before - (had.get(what) ?? 0)), told.get(what)]
      if (is !== was) yield { kind: 'stock is off', detail: `${what}: ${is}, and not ${was}` }
    }
    for (const { Article = '', Stock } of await manager.saves('[data-action="export-stock"]')) {
      const sizes = [...told].filter(([what]) => what.split(' ')[0] === Article)
      const is = roundQuantity(sum(sizes, ([, quantity]) => quantity))
      if (is !== Number(Stock)) yield { kind: 'the stock file is off', detail: `${Article}: ${Stock}, and not ${is}` }
    }
  },
}
