import { moved } from '../../../shared/sale/records.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Feature, Person } from '../feature.ts'
import { refund } from '../manager.ts'

/** What an owner wants to hear of: tables that go without paying, meals on the house, cash out of a drawer, payments put right. */

const FRIENDS = ['percent', 'comp']

/** Guests leave before they had anything. */
async function deletes({ house, cashier }: Person, ticket: Ticket | undefined): Promise<void> {
  const { clear, goTo, isTaken, confirm, page, says, leave } = cashier
  await clear()
  await goTo('tickets')
  if (!ticket || isTaken(ticket.id) || house.guests.spent(ticket.name ?? '')) return
  says(`deletes ${ticket.name}`)
  await confirm(`[data-action="delete-ticket"][data-id="${ticket.id}"]`)
  if (!page().client.state.tickets.some(({ id }) => id === ticket.id)) house.met.add('table deleted')
  await leave()
}

/** Friends of the house pay less, or nothing. */
async function treats({ house, cashier }: Person, ticket: Ticket | undefined, how: string): Promise<void> {
  const { take, tap, type, says, read } = cashier
  if (!ticket || !(await take(ticket.id))) return
  house.guests.mayGetBack(ticket.name ?? '')
  await tap('[data-action="ticket-discount"]')
  await type('#modal-form [name="type"]', how)
  await type('#modal-form [name="value"]', 50)
  await tap('#modal-form [name="valueReason"]')
  await tap('#modal-form button[type=submit]')
  says(`gives ${ticket.name} ${how}: ${read('#modal-root .modal')}`)
  house.met.add(how === 'comp' ? 'on the house' : 'discount')
}

/** The ice came, and is paid from the drawer. */
async function buys({ house, cashier }: Person, amount: number): Promise<void> {
  const { clear, basket, goTo, tap, type, movements, confirm, page, leave, says } = cashier
  await clear()
  if (basket().length) return
  await goTo('shifts')
  await tap('[data-action="cash-move"]')
  await type('#modal-form [name="amount"]', amount)
  const before = movements()
  await confirm()
  if (movements() > before) {
    house.guests.buys(amount, page().client.currentShift()?.id)
    says(`buys ice for ${amount}`)
    house.met.add('ice')
  }
  await leave()
}

/** Handed over at the till, and on nobody's account. */
const MONEY: readonly string[] = ['cash', 'card', 'qris']

/** They had paid in another way than the receipt says. */
async function putsRight({ house, cashier }: Person, saleId: string | undefined): Promise<void> {
  const { clear, goTo, tap, confirm, page, leave, says, read } = cashier
  await clear()
  await goTo('sales')
  if (!saleId || !(await tap(`[data-action="receipt"][data-id="${saleId}"]`))) return
  const sale = page().client.state.sales.find(({ id }) => id === saleId)
  const party = house.partyOf(saleId)
  const way = MONEY.find((one) =>
    sale?.payments.every(({ type, methodId }) => MONEY.includes(type) && methodId !== one),
  )
  if (sale && way && (await tap('[data-action="repay-sale"]'))) {
    await tap(`[name="repayMethod"][value="${way}"]`)
    await confirm()
    says(`puts ${party} right: ${way} ${read('#toasts')}`)
    // Whoever has just counted that drawer counts no other money in it.
    const isOnItsWay = () => page().client.envelope?.outbox.some(({ type }) => type === 'sale.repay')
    while (isOnItsWay()) await house.clock.pause(1_000)
    const corrected = house.state().paymentCorrections?.find((row) => row.saleId === saleId)
    if (corrected) {
      house.guests.mayGetBack(party)
      for (const row of sale.payments) house.guests.pay(party, row.methodId, -moved(row), sale.shiftId ?? '')
      // Cash came in the coins that there are.
      house.guests.pay(party, way, sale.total + (corrected.rounding ?? 0), sale.shiftId ?? '')
      house.met.add('put right')
    }
  }
  await leave()
}

export const favours: Feature = {
  odds: 70,
  deeds: [
    { weight: 4, run: (person, draw) => deletes(person, draw.pick([...person.house.state().tickets])) },
    {
      weight: 4,
      run: (person, draw) => treats(person, draw.pick([...person.house.state().tickets]), draw.pick(FRIENDS)),
    },
    { weight: 6, run: (person, draw) => buys(person, (1 + draw.below(9)) * 1_000) },
    {
      weight: 5,
      run: (person, draw) =>
        putsRight(person, draw.pick(person.house.state().sales.filter(({ type }) => type === 'SALE'))?.id),
    },
    { weight: 5, run: ({ house, cashier }, draw) => refund(house, cashier, draw) },
  ],
}
