import { sumsBy } from '../../../shared/core/money.ts'
import { DEFAULT_ORDER_TYPES, type OrderType } from '../../../shared/schemas/order-types.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Fault } from '../books.ts'
import type { Feature, Person } from '../feature.ts'
import { amountIn, type Hand } from '../hand.ts'
import type { House } from '../house.ts'

/** Not everybody eats here. Of the others the shop asks a name, a phone or a number, and takes something for a box or a ride. */

const DAY = '2026-03-02'
const SUBMIT = '#modal-form button[type=submit]'
const BOX = { name: 'Box', amount: 2_000, pb1: false }
const RIDE = { name: 'Ride', amount: 12_000, pb1: true }
/** Sells the dishes to its own guests, and owes them to the shop. */
const COURIER = { id: 'courier', name: 'Courier' }

/** As the daily summary names them. */
const NAMES: Readonly<Record<string, string>> = {
  dine_in: 'Dine in',
  takeaway: 'Takeaway',
  delivery: 'Delivery',
  [COURIER.id]: COURIER.name,
  '': 'No type',
}

/** Says how what is at hand leaves the shop, and what that makes of its price. */
async function servesAs({ house, cashier }: Person, table: string, id: string): Promise<string> {
  const { tap, see, read, says } = cashier
  const button = '[data-action="order-type-set"]'
  await tap(`${button}[data-id="${id}"]`)
  const totals = read('#modal-root .order-type-totals')
  if (totals) await tap(SUBMIT)
  // Guests who have paid some of it stay with what they were told.
  const chosen = see(`${button}[aria-pressed="true"]`)?.dataset.id ?? ''
  says(`has ${table} as ${chosen}: ${totals}`)
  if (chosen) house.met.add(chosen)
  return chosen
}

/** Somebody rings, or takes it along. */
async function sends(person: Person, draw: Dice): Promise<void> {
  const { house, cashier, paying } = person
  await cashier.clear()
  if (cashier.basket().length) return
  const table = house.nextTable()
  await cashier.fill(table, draw)
  if (!cashier.basket().length) return
  house.served.set(table, await servesAs(person, table, draw.pick(house.state().orderTypes ?? []).id))
  if (draw.chance(0.5)) await cashier.clear()
  else await paying.settles(table, draw, false)
}

/** Guests at a table would rather take it home, or the other way round. */
async function changes(person: Person, ticket: Ticket | undefined, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const { partyOf } = house.guests
  const { tickets, sales, orderTypes = [] } = house.state()
  const party = partyOf(ticket?.name ?? '')
  // What one half of a party wants, the other needn't.
  const others = [...tickets.map(({ name = '' }) => partyOf(name)), ...sales.map(({ id }) => house.partyOf(id))]
  if (!ticket || others.filter((one) => one === party).length > 1 || !(await cashier.take(ticket.id))) return
  house.guests.mayGetBack(party)
  const chosen = await servesAs(person, party, draw.pick(orderTypes).id)
  // A colleague may have changed something else there.
  if (await cashier.clear()) house.served.set(party, chosen)
}

/** What a payment asks of such an order, somebody asks its guests. */
async function answers({ see, tap, type, read }: Hand, table: string, draw: Dice): Promise<void> {
  const number = `0812${draw.below(1e8)}`
  if (await tap('[data-action="pay-customer"]')) {
    await tap('#modal-root [name="customerId"][value="wayan"]')
    await tap(SUBMIT)
  }
  await type('[data-needed-phone]', number)
  // Of a bill that was divided, the other half has that number.
  const isTaken = read('#modal-error').includes('already on a sale')
  if (isTaken || see('[name="externalRef"]')?.value === '') await type('[name="externalRef"]', `${table} ${number}`)
  if (await tap('[data-action="pay-name-order"]')) {
    await type('#modal-root [name="name"]', table)
    await tap(SUBMIT)
  }
}

/** Each order is told by what it was sold as, at what its guests paid for it, and asks its fee once. */
async function* reads({ shop, state, guests, partyOf, served, ask }: House): AsyncGenerator<Fault> {
  if (!shop.isCalm) return
  const { sales } = state()
  const typeOf = (party: string) => [...served].findLast(([table]) => guests.partyOf(table) === party)?.[1] ?? 'dine_in'
  const was = sumsBy(sales, (row) => {
    const sale = row.type === 'SALE' ? row : sales.find(({ id }) => id === row.originalSaleId)
    const type = sale?.type === 'SALE' && !sale.engagementId ? typeOf(partyOf(sale.id)) : ''
    return [NAMES[type] ?? type, row === sale ? row.total : -row.total]
  })
  const { text } = await ask(`GET /api/digest?storeId=main&day=${DAY}`)
  const [, list = ''] = /By order type: (.*)/.exec(String(text)) ?? []
  const is = new Map(
    [...list.matchAll(/([A-Z][\w ]+?) \d+ · (\S?Rp\s[\d.]+)/g)].map(([, name = '', total = '']) => [
      name,
      amountIn(total),
    ]),
  )
  for (const name of new Set([...was.keys(), ...is.keys()]))
    if ((was.get(name) ?? 0) !== (is.get(name) ?? 0))
      yield { kind: 'served otherwise', detail: `${name}: ${is.get(name)}, and not ${was.get(name)}` }

  for (const { id, fee } of shop.state.orderTypes ?? []) {
    if (!fee) continue
    const sold = sales.flatMap((row) => (row.type === 'SALE' && row.orderTypeId === id ? row : []))
    const asked = sumsBy(sold, (row) => [partyOf(row.id), row.orderFee ?? 0])
    for (const [party, amount] of asked) {
      const orders = [...served].filter(([table, type]) => type === id && guests.partyOf(table) === party).length
      if (amount < fee.amount || amount > fee.amount * orders)
        yield { kind: 'a fee is off', detail: `${party}: ${amount} for ${orders} orders` }
    }
  }
}

export const orderTypes: Feature = {
  odds: 50,
  opens({ state, answers: asked }, draw) {
    // Prices that hold everything leave nothing to ask for.
    const isOpen = state.stores[0]?.pricesInclude !== 'all'
    const more: Readonly<Record<string, Partial<OrderType>>> = {
      takeaway: { requires: draw.chance(0.5) ? ['ticketName'] : [], fee: isOpen && draw.chance(0.5) ? BOX : null },
      delivery: { requires: ['phone'], fee: isOpen ? RIDE : null },
    }
    state.orderTypes = DEFAULT_ORDER_TYPES.map((type) => ({ ...type, ...more[type.id] }))
    asked.push(answers)
    if (!state.paymentMethods.some(({ type }) => type === 'account')) return
    state.customers = [...state.customers, { ...state.customers[0]!, ...COURIER }]
    state.orderTypes.push({
      ...DEFAULT_ORDER_TYPES[2]!,
      ...COURIER,
      key: '',
      kind: 'platform',
      settlementCustomerId: COURIER.id,
      commission: { percent: 20, fixed: 1_000 },
    })
  },
  deeds: [
    { weight: 16, run: sends },
    { weight: 6, run: (person, draw) => changes(person, draw.pick([...person.house.state().tickets]), draw) },
  ],
  reads,
}
