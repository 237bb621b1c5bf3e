/*
 * Has customers top up a prepaid balance, spend it, buy on a tab and pay that tab off, then
 * compares what the till shows with what `house.guests` remembers. Both accounts live in one map
 * under keys such as `tab <id>`, where a balance is positive and a debt negative. `topUp` and
 * `payTab` change that map only once the money sheet is confirmed, and `findFaults` reads it back
 * for each customer.
 */
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Feature, Person } from '../feature.ts'
import { parseAmount, parseSignedAmount } from '../hand.ts'

/** Customers with a prepaid balance, or with a tab that they pay later. */

const AMOUNTS = [20_000, 50_000, 150_000]
const [BALANCE, TAB] = ['value:prepaid', 'tab']

/** Opens a sheet from the customer's page. */
async function openCustomerSheet({ cashier }: Person, id: string, action: string): Promise<boolean> {
  // False means that the basket couldn't be emptied or the action couldn't be tapped. The
  // customer's page may be open by then, so callers close the sheets before they give up.
  if (!(await cashier.clearBasket())) return false
  await cashier.goTo('customers')
  await cashier.tap(`[data-action="customer-detail"][data-id="${id}"]`)
  return cashier.tap(`[data-action="${action}"]`)
}

async function topUp(person: Person, id: string, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const [method, amount] = [draw.pick(['cash', 'card']), draw.pick(AMOUNTS)]
  if (!(await openCustomerSheet(person, id, 'prepaid-issue'))) return cashier.closeSheets()
  await cashier.tap(`#modal-form [name="methodId"][value="${method}"]`)
  await cashier.type('#modal-form [name="amount"]', amount)
  // The `!` checks nothing at run time: `house.tables` must already have an entry under the
  // customer's id.
  if (await cashier.confirmMoneySheet(house.tables.get(id)!, method))
    house.guests.changeBalance(`${BALANCE} ${id}`, amount)
}

async function payTab(person: Person, id: string, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const method = draw.pick(['cash', 'card'])
  if (!(await openCustomerSheet(person, id, 'settle-account'))) return cashier.closeSheets()
  await cashier.tap(`#modal-form [name="methodId"][value="${method}"]`)
  // Nobody types an amount here, so the one that the form proposes is what gets paid. Added to a
  // debt of -50,000, a payment of 50,000 brings the tab to 0.
  const owedAmount = Number(cashier.find('#modal-form [name="settleAmount"]')?.value)
  if (await cashier.confirmMoneySheet(house.tables.get(id)!, method))
    house.guests.changeBalance(`${TAB} ${id}`, owedAmount)
}

/** A customer spends their balance, and their friends divide the rest. */
async function spendBalance({ house, cashier }: Person, id: string, draw: Dice): Promise<void> {
  if (!(await cashier.clearBasket())) return
  const party = house.nextTable()
  await cashier.addDishes(party, draw)
  await cashier.chooseCustomer(id)
  await cashier.openPayment()
  await cashier.choosePayment(BALANCE, party)
  // A balance that covers the whole bill leaves nothing to split. Nothing here calls
  // `changeBalance`, so what was spent must reach `house.guests` through the cashier's calls, or
  // `findFaults` reports it.
  if (cashier.readAmount('.pay-left')) await cashier.splitBill('equal')
  await cashier.settleBill(party, draw, 'cash')
}

/**
 * Draws the customer anew on each run, not once when the list of actions is built.
 */
const withRandomCustomer =
  (work: (person: Person, id: string, draw: Dice) => Promise<void>) => (person: Person, draw: Dice) =>
    work(person, draw.pick(person.house.shop.state.customers).id, draw)

export const regulars: Feature = {
  odds: 60,
  setUp({ state, valueMethods }) {
    valueMethods.set('Prepaid balance', BALANCE).set('Tab', TAB)
    state.settings.prepaid = { ...state.settings.prepaid, enabled: true }
    state.paymentMethods.push({ id: TAB, name: 'Tab', type: 'account', active: true })
  },
  actions: [
    { weight: 15, run: withRandomCustomer(topUp) },
    { weight: 15, run: withRandomCustomer(spendBalance) },
    { weight: 15, run: withRandomCustomer(({ cashier }, id, draw) => cashier.sellTakeaway(draw, id, TAB)) },
    { weight: 12, run: withRandomCustomer(payTab) },
  ],
  /** The till must show the balances and debts that customers remember. */
  async *findFaults({ shop, guests }, { closeSheets, goTo, tap, readText }) {
    for (const { id } of shop.isCalm ? shop.state.customers : []) {
      await closeSheets()
      await goTo('customers')
      await tap(`[data-action="customer-detail"][data-id="${id}"]`)
      // The till shows a debt as a positive amount, so the sign is turned to match the remembered
      // one. A cleared tab may give -0, which `!==` treats as equal to 0.
      const shownAmounts = {
        [BALANCE]: parseAmount(readText('[data-value-section] p').split('balance')[1] ?? ''),
        [TAB]: -parseSignedAmount(readText('#modal-root .balance .amount')),
      }
      for (const [account, shown] of Object.entries(shownAmounts)) {
        // An account that was never touched has no entry, and is expected to show 0.
        const expected = guests.balances.get(`${account} ${id}`) ?? 0
        if (shown !== expected) yield { kind: `${account} is off`, detail: `${id}: ${shown}, and not ${expected}` }
      }
    }
    await closeSheets()
  },
}
