import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Feature, Person } from '../feature.ts'
import { amountIn, signedIn } from '../hand.ts'

/** Guests whom the shop knows leave money for another day, or have it written down and pay some other time. */

const AMOUNTS = [20_000, 50_000, 150_000]
const [BALANCE, TAB] = ['value:prepaid', 'tab']

/** Opens the page of one of them, and one of its sheets. */
async function opens({ cashier }: Person, id: string, action: string): Promise<boolean> {
  if (!(await cashier.clear())) return false
  await cashier.goTo('customers')
  await cashier.tap(`[data-action="customer-detail"][data-id="${id}"]`)
  return cashier.tap(`[data-action="${action}"]`)
}

async function topsUp(person: Person, id: string, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const [way, amount] = [draw.pick(['cash', 'card']), draw.pick(AMOUNTS)]
  if (!(await opens(person, id, 'prepaid-issue'))) return cashier.leave()
  await cashier.tap(`#modal-form [name="methodId"][value="${way}"]`)
  await cashier.type('#modal-form [name="amount"]', amount)
  if (await cashier.paysBeside(house.tables.get(id)!, way)) house.guests.keeps(`${BALANCE} ${id}`, amount)
}

async function paysTab(person: Person, id: string, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const way = draw.pick(['cash', 'card'])
  if (!(await opens(person, id, 'settle-account'))) return cashier.leave()
  await cashier.tap(`#modal-form [name="methodId"][value="${way}"]`)
  const due = Number(cashier.see('#modal-form [name="settleAmount"]')?.value)
  if (await cashier.paysBeside(house.tables.get(id)!, way)) house.guests.keeps(`${TAB} ${id}`, due)
}

/** Somebody uses what they left here, and their friends divide the rest. */
async function usesFirst({ house, cashier }: Person, id: string, draw: Dice): Promise<void> {
  if (!(await cashier.clear())) return
  const party = house.nextTable()
  await cashier.fill(party, draw)
  await cashier.serves(id)
  await cashier.checksOut()
  await cashier.paysWith(BALANCE, party)
  if (cashier.amount('.pay-left')) await cashier.divides('equal')
  await cashier.settles(party, draw, 'cash')
}

const withSomebody =
  (work: (person: Person, id: string, draw: Dice) => Promise<void>) => (person: Person, draw: Dice) =>
    work(person, draw.pick(person.house.shop.state.customers).id, draw)

export const regulars: Feature = {
  odds: 60,
  opens({ state, values }) {
    values.set('Prepaid balance', BALANCE).set('Tab', TAB)
    state.settings.prepaid = { ...state.settings.prepaid, enabled: true }
    state.paymentMethods.push({ id: TAB, name: 'Tab', type: 'account', active: true })
  },
  deeds: [
    { weight: 15, run: withSomebody(topsUp) },
    { weight: 15, run: withSomebody(usesFirst) },
    { weight: 15, run: withSomebody(({ cashier }, id, draw) => cashier.sell(draw, id, TAB)) },
    { weight: 12, run: withSomebody(paysTab) },
  ],
  /** What the till says that they have, or owe, is what they think. */
  async *reads({ shop, guests }, { leave, goTo, tap, read }) {
    for (const { id } of shop.isCalm ? shop.state.customers : []) {
      await leave()
      await goTo('customers')
      await tap(`[data-action="customer-detail"][data-id="${id}"]`)
      const said = {
        [BALANCE]: amountIn(read('[data-value-section] p').split('balance')[1] ?? ''),
        [TAB]: -signedIn(read('#modal-root .balance .amount')),
      }
      for (const [what, is] of Object.entries(said)) {
        const was = guests.kept.get(`${what} ${id}`) ?? 0
        if (is !== was) yield { kind: `${what} is off`, detail: `${id}: ${is}, and not ${was}` }
      }
    }
    await leave()
  },
}
