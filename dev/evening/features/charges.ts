import { sum } from '../../../shared/core/money.ts'
import type { Feature } from '../feature.ts'

/** Service, taxes and small coins: the receipt asks for them once, and for no more. */

const SERVICE = 5
const PB1 = 10
const PPN = 11

export const charges: Feature = {
  odds: 50,
  opens({ state, isPlain }, draw) {
    const [main] = state.stores
    Object.assign(main!, {
      serviceChargeRate: draw.pick([0, SERVICE, SERVICE]),
      pricesInclude: draw.pick(['none', 'none', 'all']),
      // A server that somebody else wrote can't be told of coins that no guest of several could give.
      cashRounding: isPlain ? 0 : draw.pick([0, 100, 500]),
      cashRoundingMode: draw.pick(['nearest', 'up', 'down']),
    })
    const restaurants = { id: 'pb1', name: 'PB1', rate: PB1, kind: 'pb1' as const }
    // Prices that hold the service have no other tax.
    const tax =
      main?.pricesInclude === 'all' && main.serviceChargeRate
        ? restaurants
        : draw.pick([
            restaurants,
            { id: 'ppn', name: 'PPN', rate: PPN, included: true },
            { id: 'ppn', name: 'PPN', rate: PPN, included: false },
          ])
    state.taxes.push(tax)
    state.items = state.items.map((item) => ({ ...item, taxIds: [tax.id] }))
  },
  /** What the menu says, less what the guests were let off, and what comes on top. */
  *reads({ state, shop }) {
    const { stores, taxes, sales } = state()
    const [[main], [tax]] = [stores, taxes]
    const isInside = main?.pricesInclude === 'all'
    const [rate, service] = [(tax?.rate ?? 0) / 100, isInside ? 0 : (main?.serviceChargeRate ?? 0) / 100]
    const isTaxInside = tax?.included === true || (isInside && tax?.kind !== undefined)
    // Service is asked of the price without its tax, and a restaurant's tax of the service too.
    const onTop = isTaxInside ? service / (isInside ? 1 : 1 + rate) : service + rate + (tax?.kind ? service * rate : 0)
    for (const sale of sales) {
      if (sale.type !== 'SALE') continue
      const told = sum(sale.lines, (line) => shop.menu.find(({ id }) => id === line.itemId)?.costs(line) ?? 0)
      const total = (told - sale.discount) * (1 + onTop)
      // Each line may be rounded by itself, once for each charge.
      if (Math.abs(total - sale.total) > 2 * sale.lines.length)
        yield { kind: 'a wrong total', detail: `${sale.number}: ${sale.total}, and not ${Math.round(total)}` }
    }
  },
}
