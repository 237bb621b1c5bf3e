/*
 * Plays guests who check in to a room, charge meals to it, settle, get money back, pass their debt
 * to another room and check out. Deeds that need a room go through atRoom, which finds an open
 * folio, opens it and leaves it again around the actual work. Beside what the till does,
 * house.guests keeps its own account of each room, with debts as negative numbers. In the end
 * reads compares that account with the folio and its statement, so a deed that moves money must
 * book it there too.
 */
import { isOpenFolio } from '../../../shared/accounts/folios.ts'
import type { OpenedAccount } from '../../../shared/accounts/rows.ts'
import { sum } from '../../../shared/core/money.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import { receivableBalance } from '../../../shared/value/ledger.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Deed, Feature, Person } from '../feature.ts'
import { type Hand, signedIn } from '../hand.ts'
import type { House } from '../house.ts'
import { bringsBack } from '../manager.ts'
import { moves } from '../money-sheet.ts'
import { ROOMS, roomIn } from '../shop.ts'
import { statement } from './statements.ts'
import { paysDebt } from './tabs.ts'

/** Guests sleep here, have their meals written on their room, and pay for it some time, or when they leave. */

const stays = ({ page }: Cashier): OpenedAccount[] => (page().client.state.accounts ?? []).filter(isOpenFolio)

/** Some give their name, some the day on which they leave. */
async function arrives({ house, cashier }: Person, draw: Dice): Promise<void> {
  const { clear, basket, goTo, tap, type, confirm, leave, says } = cashier
  const room = draw.pick(ROOMS)
  await clear()
  // A room that this till knows as occupied isn't opened twice. The basket is looked at again,
  // since clearing it may not have worked.
  if (basket().length || stays(cashier).some(({ label }) => label === room)) return
  await goTo('folios')
  if (!(await tap('[data-action="tf-create"]'))) return
  await type('#modal-form [name="label"]', room)
  const { id, name } = draw.pick(house.shop.state.customers)
  if (draw.chance(0.5)) {
    await type('#holder-search', name)
    await tap(`#modal-form [name="customerId"][value="${id}"]`)
  }
  if (draw.chance(0.5)) await tap('#modal-form [name="toDay"]')
  if (room === 'Agency') await tap('#modal-form [name="kind"][value="agent"]')
  await confirm()
  says(`checks ${name} in to ${room}`)
  house.met.add('checked in')
  await leave()
}

/** Whoever says that they stay here, and isn't found, has a room from then on. */
async function writesOnRoom({ see, tap, type }: Hand, draw: Dice): Promise<void> {
  if (!see('#account-search')) await tap('[data-action="pay-account"]')
  // Draws from all rooms, occupied or not. Where no folio turns up, the branch below creates one,
  // and both ways end in the same confirmation.
  await type('#account-search', draw.pick(ROOMS))
  // The prefix picks folios only, and passes over other kinds of accounts that match the search.
  if (!(await tap('[data-action="pick-account"][data-id^="fol-"]'))) {
    await tap('[data-action="pick-new"]')
    await tap('[data-action="pick-create"]')
  }
  await tap('[data-action="pick-confirm"]')
}

/** Does something with the account of one of the rooms. */
const atRoom =
  (work: (person: Person, room: OpenedAccount, draw: Dice) => Promise<void>): Deed['run'] =>
  async (person, draw) => {
    const { house, cashier } = person
    const rooms = stays(cashier)
    // Rooms with a balance other than zero come first, since most of the work here is about money.
    // If none has one, the first open room serves, and if no room is open, somebody arrives
    // instead.
    const room = draw.pick(rooms.filter(({ id }) => receivableBalance(cashier.page().client.state, id))) ?? rooms[0]
    if (!room) return arrives(person, draw)
    await cashier.clear()
    if (cashier.basket().length) return undefined
    house.tables.set(room.id, room.label)
    return house.alone(`the door of ${room.label}`, async () => {
      await cashier.goTo('folios')
      await cashier.tap(`[data-action="tf-open"][data-id="${room.id}"]`)
      // The work starts from the opened folio, and can use its buttons at once. Leaving is done
      // here, so the work needn't do it.
      await work(person, room, draw)
      await cashier.leave()
    })
  }

/** Friends in another room pay for it, or an agency. */
async function leavesItToOthers({ house, cashier }: Person, { label }: OpenedAccount, draw: Dice): Promise<void> {
  const { tap, type, see, confirm, says } = cashier
  if (!(await tap('[data-action="tf-carry"]'))) return
  const others = [...(see<HTMLSelectElement>('#modal-form [name="toAccountId"]')?.options ?? [])]
  // Keeps only options that name a room. With none left, value stays empty and nothing is sent.
  const { value = '', text = '' } = draw.pick(others.filter((one) => roomIn(one.text))) ?? {}
  if (!value) return
  await type('#modal-form [name="toAccountId"]', value)
  await type('#modal-form [name="reason"]', 'Invited')
  await confirm()
  // Others may have checked them out meanwhile: the sheet stays, and says so.
  if (see('#modal-form [name="toAccountId"]')) return
  // Debts are kept as negative numbers: a room at -50,000 has 50,000 due. It gets +50,000 and the
  // other room -50,000, so that the debt moves and the sum over both stays the same.
  const due = -(house.guests.kept.get(label) ?? 0)
  says(`leaves ${due} of ${label} to ${text}`)
  house.guests.keeps(label, due)
  house.guests.keeps(roomIn(text) ?? '', -due)
  house.met.add('left to others')
}

/** It was typed too high, or somebody else wants to pay: the money goes back. */
async function takesBack(person: Person, { id, label }: OpenedAccount, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const { goTo, tap, type, see, amount } = cashier
  const button = `[data-action="unsettle-account"][data-id="${id}"]`
  // Without a payment there is nothing to take back. So the guests pay first, and the folio is
  // opened again before the button is tried once more.
  if (!see(button)) {
    if (await tap('[data-action="tf-settle"]')) await paysDebt(person, label, label, draw)
    await goTo('folios')
    await tap(`[data-action="tf-open"][data-id="${id}"]`)
  }
  if (!(await tap(button))) return
  await tap('[data-action="unsettle-whole"]')
  // The sheet proposes the whole payment. This figure also decides on the way below, even if only
  // a part is typed afterwards.
  const whole = Number(see('#modal-form [name="amount"]')?.value)
  // Takes about half, in full thousands: 45,000 / 2,000 is 22.5, rounds to 23, and gives 23,000.
  // The lower bound keeps small payments whole, as half of them could round to nothing.
  if (draw.chance(0.5) && whole > 2_000) await type('#modal-form [name="amount"]', Math.round(whole / 2_000) * 1_000)
  // A drawer holds only so much.
  const way = whole > 40_000 ? 'card' : 'cash'
  await type('#modal-form [name="methodId"]', way)
  await type('#modal-form [name="reason"]', 'Typed wrong')
  // Read from the button after the amount and the way are set, and before the money moves, so that
  // the guests' account gets what the sheet really offered.
  const back = amount('#modal-form .submit-amount')
  house.guests.mayGetBack(label)
  // The -1 stands for money that goes out. If it doesn't go through, the guests' account must stay
  // as it is.
  if (!(await moves(person, label, way, -1))) return
  house.guests.keeps(label, -back)
  house.met.add('taken back')
}

async function leaves(person: Person, room: OpenedAccount, draw: Dice): Promise<void> {
  const { id, label } = room
  const { house, cashier } = person
  const { goTo, tap, read, confirm, says } = cashier
  // A payment may leave something open, and a colleague may charge the room meanwhile, so the
  // check-out is tried up to three times. It ends early once no button asks for a settlement.
  for (let turn = 0; turn < 3; turn++) {
    await tap(`[data-action="tf-checkout"][data-id="${id}"]`)
    says(`reads at the check-out of ${label}: ${read('#modal-root .owed')}`)
    if (draw.chance(0.8)) await leavesItToOthers(person, room, draw)
    if (!(await tap('[data-action="tf-settle-out"]'))) break
    await paysDebt(person, label, label, draw, true)
    await goTo('folios')
    await tap(`[data-action="tf-open"][data-id="${id}"]`)
  }
  await confirm('[data-action="tf-close"]')
  // A tap on the button proves nothing. The check-out counts only if the folio is gone from the
  // open ones.
  if (!stays(cashier).some((row) => row.id === id)) house.met.add('checked out')
}

/** Two tills may charge a room at the same moment, in whatever order. */
const bySize = (amounts: readonly number[]): string => String(amounts.toSorted((one, other) => one - other))

export const lodging: Feature = {
  odds: 30,
  opens({ state, ways }) {
    // The deeds below sell by this id. Order types add their courier only if a method of type
    // account is there when they open, so the order in which features open matters.
    state.paymentMethods.push({ id: 'room', name: 'Room', type: 'account', active: true })
    ways.push({ id: 'room', choose: writesOnRoom })
  },
  deeds: [
    { weight: 20, run: arrives },
    { weight: 40, run: ({ paying }, draw) => paying.sell(draw, '', 'room') },
    {
      weight: 20,
      run: atRoom(async (person, { label }, draw) => {
        if (await person.cashier.tap('[data-action="tf-settle"]')) await paysDebt(person, label, label, draw)
      }),
    },
    { weight: 25, run: bringsBack('account', ({ paying }, draw) => paying.sell(draw, '', 'room')) },
    { weight: 20, run: atRoom(takesBack) },
    { weight: 30, run: atRoom(leaves) },
  ],
  /** What each room owes, and its statement, are what its guests think. */
  async *reads({ shop, guests }: House, manager: Cashier): AsyncGenerator<Fault> {
    const { goTo, leave, tap, read } = manager
    for (const room of shop.isCalm ? ROOMS : []) {
      // Turns the sign, as the folio shows debts as positive: -50,000 kept is 50,000 owed.
      const owes = -(guests.kept.get(room) ?? 0)
      const said = []
      // A room may have several open folios, whose amounts are added up, or none, in which case it
      // must owe nothing.
      for (const { id } of stays(manager).filter(({ label }) => label === room)) {
        await leave()
        await goTo('folios')
        await tap(`[data-action="tf-open"][data-id="${id}"]`)
        const due = read('#modal-root .owed .amount')
        said.push({ due: signedIn(due), ...(await statement(manager, id)) })
      }
      const [due, closing] = [sum(said, (one) => one.due), sum(said, (one) => one.closing)]
      // Single lines can be compared only if there is exactly one folio. Otherwise both lists stay
      // empty and count as equal, and just the sums decide.
      const lines = said.length === 1 ? said.flatMap((one) => one.lines) : []
      const own = guests.moves.flatMap(({ whose, amount }) => (whose === room ? -amount : []))
      // Earlier guests of the room may have left moves too, so only the latest count: with five
      // moves and two lines, the last two. Counting from own.length also works for no lines, where
      // slice(-0) would return everything.
      const last = own.slice(own.length - lines.length)
      if (due !== owes || closing !== owes || bySize(lines) !== bySize(last))
        yield { kind: 'a room is off', detail: `${room}: ${JSON.stringify(said)}, and not ${owes} by ${own}` }
    }
  },
}
