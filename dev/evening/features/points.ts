/*
 * Lets regulars pay part of a bill with loyalty points, then checks the till's count against one
 * worked out from the sales. `opens` gives every customer the same starting points, `redeems`
 * spends some of them at the checkout, and `reads` replays each customer's sales and refunds from
 * that start. RATE, WORTH and BEFORE feed both the settings and the expected count, so a change to
 * one reaches both sides.
 */
import { sum } from '../../../shared/core/money.ts'
import { isKeptDeposit } from '../../../shared/orders/kept-deposit.ts'
import type { ReceiptRow } from '../../../shared/receipts/rows.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Fault } from '../books.ts'
import type { Feature, Person } from '../feature.ts'
import { amountIn } from '../hand.ts'

/** Regulars earn points with all that they buy, and pay with them. */

const RATE = 2
const WORTH = 10
const BEFORE = 1_000

/** They bring a few from before, and use them for some of what they order. */
async function redeems({ house, cashier, paying }: Person, draw: Dice): Promise<void> {
  const { clear, basket, fill, serves, tap, type, says, read, page } = cashier
  const { id } = draw.pick(house.shop.state.customers)
  await clear()
  if (basket().length) return
  const party = house.nextTable()
  await fill(party, draw)
  if (!(await serves(id))) return
  await tap('[data-action="checkout"]')
  if (await tap('[data-action="redeem-points"]')) {
    // Asks for at most 500 points, and for no more than this till has on record: a customer with
    // 120 types 120.
    await type(
      '#modal-form [name="points"]',
      Math.min(500, page().client.state.customers.find((row) => row.id === id)?.points ?? 0),
    )
    await tap('#modal-form button[type=submit]')
    says(`uses points of ${id}: ${read('.pay-loyalty')}`)
    house.met.add('points used')
  }
  await paying.settles(party, draw, false)
}

export const points: Feature = {
  odds: 40,
  opens({ state }) {
    Object.assign(state.settings, { loyaltyRate: RATE, pointsValue: WORTH })
    state.customers = state.customers.map((row) => ({ ...row, points: BEFORE }))
  },
  deeds: [{ weight: 12, run: redeems }],
  /** What each has left: less what came off their bills, more for what they paid. */
  async *reads({ shop, state }, { leave, goTo, tap, read }): AsyncGenerator<Fault> {
    const { sales, saleCustomers = [] } = state()
    for (const { id, name } of shop.isCalm && !saleCustomers.length ? shop.state.customers : []) {
      const own = sales.filter(({ customerId }) => customerId === id)
      if (!own.length) continue
      // Works back from the discount that was given, so 5,000 off counts as 500 points. A missing
      // sale counts as 0.
      const usedFor = (row?: ReceiptRow) =>
        row?.type === 'SALE' && row.redeemedPoints ? row.ticketDiscount / WORTH : 0
      const moved = sum(own, (row) => {
        // A deposit that the shop keeps earns none.
        if (row.lines.some(isKeptDeposit)) return 0
        if (row.type === 'SALE') return Math.floor((row.total * RATE) / 100) - usedFor(row)
        const sale = own.find(({ id }) => id === row.originalSaleId)
        // A refund returns used points by the share of the subtotal, and takes back what was
        // earned. Half of a sale with subtotal 50,000, 500 points used and 22,500 refunded gives
        // 250 - 450 = -200. The `|| 1` avoids a division by zero.
        return (row.subtotal / (sale?.subtotal || 1)) * usedFor(sale) - (row.total * RATE) / 100
      })
      // Of what goes back, each part may be rounded.
      const parts = own.filter(({ type }) => type === 'REFUND').length
      await leave()
      await goTo('customers')
      await tap(`[data-action="customer-detail"][data-id="${id}"]`)
      const said = amountIn(/Loyalty points ?([\d.,]+)/.exec(read('#modal-root .modal'))?.[1] ?? '')
      // With no refunds the two must match exactly; each refund allows 2 points more.
      if (Math.abs(said - BEFORE - moved) > 2 * parts)
        yield { kind: 'points are off', detail: `${name}: ${said}, and not ${BEFORE + moved}` }
      const spent = sum(own, (row) => (row.type === 'SALE' ? row.total : -row.total))
      const told = amountIn(/Total spent ?(Rp [\d.]+)/.exec(read('#modal-root .modal'))?.[1] ?? '')
      if (told !== spent) yield { kind: 'total spent is off', detail: `${name}: ${told}, and not ${spent}` }
    }
  },
}
