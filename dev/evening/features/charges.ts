import { sum } from '../../../shared/core/money.ts'
import { findById } from '../../../shared/core/validate.ts'
import { isKeptDeposit } from '../../../shared/orders/kept-deposit.ts'
import type { Fault } from '../books.ts'
import type { Feature } from '../feature.ts'

/** Service, taxes and small coins: the receipt asks for them once, and for no more. */

const SERVICE = 5
const PB1 = 10
const PPN = 11
const CARD = 2

export const charges: Feature = {
  odds: 50,
  opens({ state, isCalm }, draw) {
    const [main] = state.stores
    Object.assign(main!, {
      serviceChargeRate: draw.pick([0, SERVICE, SERVICE]),
      pricesInclude: draw.pick(['none', 'none', 'all']),
      cashRounding: draw.pick([0, 100, 500]),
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
    // Whoever pays by card pays the bank's fee.
    const card = state.paymentMethods.find(({ id }) => id === 'card')
    if (isCalm) Object.assign(card!, { surchargePercent: draw.pick([0, CARD]) })
  },
  /** What the menu says, less what the guests were let off, and what comes on top. */
  *reads({ state, shop, met }): Generator<Fault> {
    if (!state().sales.length && !met.has('table deleted'))
      yield { kind: 'nothing was sold', detail: 'The shop is set up so that nobody can' }
    const [main] = state().stores
    const [tax] = state().taxes
    const isInside = main?.pricesInclude === 'all'
    const rate = (tax?.rate ?? 0) / 100
    const isTaxInside = tax?.included === true || (isInside && tax?.kind !== undefined)
    for (const sale of state().sales) {
      // No tax is on a deposit that the shop keeps.
      if (sale.type !== 'SALE' || !sale.lines.length || sale.lines.some(isKeptDeposit)) continue
      const { serviceCharge = true, fee } = findById(shop.state.orderTypes, sale.orderTypeId) ?? {}
      const service = isInside || !serviceCharge ? 0 : (main?.serviceChargeRate ?? 0) / 100
      // Service is asked of the price without its tax, and a restaurant's tax of the service too.
      const onTop = isTaxInside
        ? service / (isInside ? 1 : 1 + rate)
        : service + rate + (tax?.kind ? service * rate : 0)
      const told = sum(
        sale.lines,
        (line) => shop.menu.find(({ id }) => id === line.itemId)?.costs(line) ?? line.subtotal,
      )
      const goods = told - sale.discount
      const total = goods * (1 + onTop) + (sale.orderFee ?? 0) * (fee?.pb1 && tax?.kind ? 1 + rate : 1)
      // Each line may be rounded by itself, once for each charge.
      if (Math.abs(total - sale.total) > 2 * sale.lines.length)
        yield { kind: 'a wrong total', detail: `${sale.number}: ${sale.total}, and not ${Math.round(total)}` }
    }
  },
}
