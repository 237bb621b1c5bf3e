import { sum } from '../../../shared/core/money.ts'
import { findById } from '../../../shared/core/validate.ts'
import { moved } from '../../../shared/receipts/records.ts'
import type { ApprovalRow } from '../../../shared/reports/approvals.ts'
import { DEFAULT_ROLES } from '../../../shared/schemas/role-rights.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Fault } from '../books.ts'
import { allDone } from '../doings.ts'
import type { Feature, Person } from '../feature.ts'
import type { House } from '../house.ts'
import { refund } from '../manager.ts'
import { MANAGER, type Shop } from '../shop.ts'

/** What an owner wants to hear of: tables that go without paying, meals on the house, cash out of a drawer, payments put right. */

const FRIENDS = ['percent', 'comp', 'fixed', 'saved']
const PERCENT = [5, 10, 30, 50]
const FIXED = 15_000
/** The owner has set it up. */
const SAVED = { id: 'regulars', name: 'Regulars', type: 'percent' as const, value: 10, active: true }

/** Guests leave before they had anything. */
async function deletes({ house, cashier }: Person, ticket: Ticket | undefined): Promise<void> {
  const { clear, goTo, isTaken, confirm, page, says, leave } = cashier
  await clear()
  await goTo('tickets')
  const hasPaid = () => house.guests.spent(ticket?.name ?? '') !== 0
  if (!ticket || isTaken(ticket.id) || hasPaid()) return
  says(`deletes ${ticket.name}`)
  house.guests.mayGetBack(ticket.name ?? '')
  await house.alone(ticket.id, () => confirm(`[data-action="delete-ticket"][data-id="${ticket.id}"]`))
  // Those who have just paid a colleague stay.
  if (!hasPaid() && !page().client.state.tickets.some(({ id }) => id === ticket.id)) {
    house.guests.orders(ticket.name ?? '', ticket.lines, -1)
    house.met.add('table deleted')
  }
  await leave()
}

/** Friends of the house pay less, or nothing. */
async function treats({ house, cashier }: Person, ticket: Ticket | undefined, draw: Dice): Promise<void> {
  const { take, tap, type, says, read } = cashier
  if (!ticket || !(await take(ticket.id))) return
  house.guests.mayGetBack(ticket.name ?? '')
  const how = draw.pick(FRIENDS)
  await tap('[data-action="ticket-discount"]')
  if (how === 'saved') await tap(`[data-action="preset-discount"][data-id="${SAVED.id}"]`)
  await type('#modal-form [name="type"]', how)
  await type('#modal-form [name="value"]', how === 'fixed' ? FIXED : draw.pick(PERCENT))
  await tap('#modal-form [name="valueReason"]')
  await tap('#modal-form button[type=submit]')
  says(`gives ${ticket.name} ${how}: ${read('#modal-root .modal')}`)
  house.met.add(how === 'comp' ? 'on the house' : 'discount')
  // Each of them pays less then, also on a bill of their own.
  if (draw.chance(0.5)) await cashier.parts(draw, ticket.id)
}

/** The ice came, and is paid from the drawer. */
async function buys({ house, cashier }: Person, amount: number): Promise<void> {
  const { clear, basket, goTo, tap, type, movements, confirm, page, leave, says } = cashier
  await clear()
  // On calm evenings nobody takes cash out of a drawer that a colleague has just counted.
  const drawer = findById(house.state().shifts, page().client.currentShift()?.id)
  if (basket().length || (house.shop.isCalm && drawer?.status === 'closed')) return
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
  const { sales, paymentCorrections = [] } = page().client.state
  const sale = sales.find(({ id }) => id === saleId && !paymentCorrections.some((row) => row.saleId === id))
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
      house.guests.pay(
        party,
        way,
        sale.total + (corrected.rounding ?? 0) + (corrected.surcharge ?? 0),
        sale.shiftId ?? '',
      )
      house.met.add('put right')
    }
  }
  await leave()
}

/** Whoever gives more than they may is let by somebody who does, and nobody else is asked. */
async function* unasked({ shop, state, doings, ask }: House): AsyncGenerator<Fault> {
  const { roles = [], stores, staff } = shop.state
  const report = (await ask('GET /api/reports?kind=breakdown&storeId=main')) as unknown as {
    approvals: { rows: ApprovalRow[] }
  }
  const all = [...allDone(doings, state())]
  for (const sale of state().sales) {
    const { id, at } = sale
    const { by } = all.find((row) => row.what === 'Receipt' && row.at === at) ?? {}
    const given = sale.type === 'SALE' && sale.ticketDiscountDetail
    // Points that are used are no favour.
    if (!given || given.comp || given.redeem || (sale.type === 'SALE' && sale.redeemedPoints)) continue
    const role = findById(staff, by)?.role
    const most = Math.min(stores[0]?.maxDiscountPercent ?? 100, findById(roles, role)?.limits?.discountPercent ?? 100)
    const percent =
      given.type === 'percent'
        ? given.value
        : (100 * given.amount) / (sum(sale.lines, ({ subtotal, promotion = 0 }) => subtotal - promotion) || 1)
    const mayGive = role === 'manager' || role === 'owner' || (percent <= most && !(given.id && isGuarded(shop)))
    const asked = report.approvals.rows.filter((row) => row.at === at).flatMap(({ actions }) => actions)
    if (mayGive === asked.some(({ action }) => action === 'discount' || action === 'restricted'))
      yield {
        kind: 'who may give so much',
        detail: `${id}: ${by} gave ${percent} %, of ${most}: ${JSON.stringify(asked)}`,
      }
  }
}

const isGuarded = ({ state }: Shop) => findById(state.discounts, SAVED.id)?.restricted === true

export const favours: Feature = {
  odds: 70,
  opens({ state }, draw) {
    Object.assign(state.stores[0]!, { maxDiscountPercent: draw.pick([10, 20, 40]) })
    state.discounts = [{ ...SAVED, restricted: draw.chance(0.5) }]
    // Whoever is new gives less.
    if (draw.chance(0.3))
      state.roles = DEFAULT_ROLES.map((role) =>
        role.id === 'cashier' ? { ...role, limits: { discountPercent: 5 } } : role,
      )
  },
  deeds: [
    { weight: 4, run: (person, draw) => deletes(person, draw.pick([...person.house.state().tickets])) },
    {
      weight: 9,
      run: (person, draw) => treats(person, draw.pick([...person.house.state().tickets]), draw),
    },
    { weight: 6, run: (person, draw) => buys(person, (1 + draw.below(9)) * 1_000) },
    {
      weight: 5,
      run: (person, draw) =>
        putsRight(person, draw.pick(person.house.state().sales.filter(({ type }) => type === 'SALE'))?.id),
    },
    { weight: 5, run: ({ house, cashier }, draw) => refund(house, cashier, draw) },
  ],
  /** Somebody rings: their card had paid. */
  ends: (person) =>
    person.cashier.name === MANAGER &&
    putsRight(person, person.house.state().sales.find(({ type }) => type === 'SALE')?.id),
  reads: unasked,
}
