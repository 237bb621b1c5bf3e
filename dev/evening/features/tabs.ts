/*
 * Lets customers put a bill on a tab and pay it off later, and checks the till's balances against
 * their memory. `opens` adds the way to pay, the deeds sell on it, bring things back or run
 * `settles`, which finds a debtor and leaves the paying to `paysDebt`. All of them meet in
 * `guests.kept`, where “tab ” and a customer's id lead to a negative amount for a debt.
 */
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Fault } from '../books.ts'
import type { Feature, Person } from '../feature.ts'
import { signedIn } from '../hand.ts'
import { bringsBack } from '../manager.ts'
import { moves } from '../money-sheet.ts'

/** Regulars have it written down, and pay some other time, some of it or all. */

/** In the sheet that asks for it: some of it, or all. */
export async function paysDebt(person: Person, party: string, whose: string, draw: Dice, isAll = false) {
  const { see, tap, type } = person.cashier
  const way = draw.pick(['cash', 'card'])
  await tap(`#modal-form [name="methodId"][value="${way}"]`)
  const amount = () => Number(see('#modal-form [name="settleAmount"]')?.value)
  const due = amount()
  // About half, in whole thousands: of 45.000 they pay 23.000. Above 2.000 this is at least 1.000
  // and less than the whole; smaller debts are paid in full.
  if (!isAll && draw.chance(0.5) && due > 2_000)
    await type('#modal-form [name="settleAmount"]', Math.round(due / 2_000) * 1_000)
  // Read again from the field, so that the guests remember what the sheet holds, typed or not.
  const paid = amount()
  if (!(await moves(person, party, way, 1))) return false
  person.house.guests.keeps(whose, paid)
  return true
}

async function settles(person: Person, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const { clear, basket, goTo, tap } = cashier
  const owing = [...house.guests.kept].flatMap(([whose, amount]) =>
    whose.startsWith('tab') && amount < 0 ? whose : [],
  )
  // Where nobody owes anything the id is empty, no customer has it, and the deed ends after
  // clearing.
  const id = (draw.pick(owing) ?? '').split(' ')[1] ?? ''
  const name = house.shop.state.customers.find((row) => row.id === id)?.name
  await clear()
  if (!name || basket().length) return
  house.tables.set(id, name)
  await house.alone(`tab ${id}`, async () => {
    await goTo('customers')
    await tap(`[data-action="customer-detail"][data-id="${id}"]`)
    if (!(await tap('[data-action="settle-account"]'))) return cashier.leave()
    if (await paysDebt(person, name, `tab ${id}`, draw)) house.met.add('tab paid')
  })
}

export const tabs: Feature = {
  odds: 40,
  opens({ state, ways }) {
    // Its type, “account”, is what `bringsBack` looks for among a sale's payments; its id must
    // match that of the way below.
    state.paymentMethods.push({ id: 'tab', name: 'Tab', type: 'account', active: true })
    ways.push({
      id: 'tab',
      /** Of a guest at a table, the cashier asks who it is. */
      async choose({ tap }, draw) {
        if (await tap(`[data-action="pick-account"][data-id="cust:${draw.pick(state.customers).id}"]`))
          await tap('[data-action="pick-confirm"]')
      },
    })
  },
  deeds: [
    { weight: 12, run: settles },
    { weight: 10, run: ({ house, paying }, draw) => paying.sell(draw, draw.pick(house.shop.state.customers).id) },
    {
      weight: 25,
      run: bringsBack('account', ({ house, paying }, draw) =>
        paying.sell(draw, draw.pick(house.shop.state.customers).id, 'tab'),
      ),
    },
  ],
  /** What the till says that they owe is what they think. */
  async *reads({ shop, guests }, { leave, goTo, tap, read }): AsyncGenerator<Fault> {
    // Only calm evenings are checked, and `kept` may hold other things than tabs, which are passed
    // over.
    for (const [whose, amount] of shop.isCalm ? guests.kept : []) {
      const [way, id] = whose.split(' ')
      if (way !== 'tab') continue
      await leave()
      await goTo('customers')
      await tap(`[data-action="customer-detail"][data-id="${id}"]`)
      // The till shows a debt as positive: Rp 20.000 becomes -20000, as the guests keep it.
      const said = -signedIn(read('#modal-root .balance .amount'))
      if (said !== amount) yield { kind: 'a tab is off', detail: `${id}: ${said}, and not ${amount}` }
    }
  },
}
