import { sum } from '../../../shared/core/money.ts'
import type { Feature } from '../feature.ts'

/** Service, taxes and rounding, which each receipt must add exactly once. */

const SERVICE = 5
const PB1 = 10
const PPN = 11

export const charges: Feature = {
  odds: 50,
  setUp({ state, isPlain }, draw) {
    const [main] = state.stores
    Object.assign(main!, {
      serviceChargeRate: draw.pick([0, SERVICE, SERVICE]),
      pricesInclude: draw.pick(['none', 'none', 'all']),
      // Third-party servers can't be told of rounding that concerns one of several guests.
      cashRounding: isPlain ? 0 : draw.pick([0, 100, 500]),
      cashRoundingMode: draw.pick(['nearest', 'up', 'down']),
    })
    const restaurants = { id: 'pb1', name: 'PB1', rate: PB1, kind: 'pb1' as const }
    // Only this tax is possible if prices include the service.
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
  /** Expects the prices of the menu, less discounts, plus service and tax. */
  *findFaults({ state, shop }) {
    const { stores, taxes, sales } = state()
    const [[main], [tax]] = [stores, taxes]
    const areChargesIncluded = main?.pricesInclude === 'all'
    const [rate, service] = [(tax?.rate ?? 0) / 100, areChargesIncluded ? 0 : (main?.serviceChargeRate ?? 0) / 100]
    const isTaxIncluded = tax?.included === true || (areChargesIncluded && tax?.kind !== undefined)
    // Service is a share of the price without tax. A restaurant's tax also applies to the service.
    const addedRate = isTaxIncluded
      ? service / (areChargesIncluded ? 1 : 1 + rate)
      : service + rate + (tax?.kind ? service * rate : 0)
    for (const sale of sales) {
      if (sale.type !== 'SALE') continue
      const menuTotal = sum(sale.lines, (line) => shop.menu.find(({ id }) => id === line.itemId)?.linePrice(line) ?? 0)
      const total = (menuTotal - sale.discount) * (1 + addedRate)
      // Charges may be rounded on each line.
      if (Math.abs(total - sale.total) > 2 * sale.lines.length)
        yield { kind: 'a wrong total', detail: `${sale.number}: ${sale.total}, and not ${Math.round(total)}` }
    }
  },
}
