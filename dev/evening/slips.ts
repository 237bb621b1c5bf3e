import type { Dice } from '../../shared/testing/random-day.ts'
import { isSlipNumber } from '../../shared/tickets/same-slip.ts'
import type { Cashier } from './cashier.ts'
import type { Slip } from './guests.ts'
import { words } from './hand.ts'
import type { House } from './house.ts'
import { feeAt, isDue, rowsOf, tippedAt } from './payment-rows.ts'

/** Cards and phones at one till: their guests show what they have paid to whoever asks them for money once more. */

const SECOND = 1_000
const WALK_MS = 10 * SECOND
const ACTIVE = '.payment-row.active'

export function createSlips(house: House, cashier: Cashier) {
  const { clock, guests } = house
  const { see, tap, type, amount, says } = cashier

  /** Many cashiers type the same word for every payment that no provider tells of. */
  function paysBy(way: Slip['way'], table: string, amount: number, draw: Dice): Slip {
    const word = draw.chance(0.5) ? 'BCA' : `${100_000 + draw.below(1e9)}`
    const lines = cashier.basket().map(({ id }) => id)
    return guests.paysBy(
      { table, way, amount, tip: tippedAt(cashier), fee: feeAt(cashier), word, lines, at: clock.now() },
      cashier.page().client.currentShift()?.id,
    )
  }

  /** The till hears of a slip, and is asked to take so much of it. */
  async function told(slip: Slip, amount: number, work: () => Promise<unknown>): Promise<void> {
    const { payments } = cashier.page()
    const before = payments.size
    await work()
    slip.isAtHand = false
    const known = [...payments].slice(before).flat()
    if (!known.length) return
    slip.known.push(...known)
    slip.told = Math.max(slip.told, Math.min(slip.amount, amount))
  }

  /** What guests have paid of the bill at hand, and this till knows nothing of. */
  const unseen = (table: string): Slip[] => {
    const page = cashier.page()
    const { joined = [] } = page.client.state.tickets.find(({ name }) => name === table) ?? {}
    const tables = [table, ...joined.map((id) => house.tables.get(id))]
    // Whoever had its money back shows it no more.
    const slips = guests.slipsOf(table).filter((slip) => tables.includes(slip.table) && !house.isBack(slip))
    // Whom the shop knows may have two bills.
    const isOther = ({ lines }: Slip) =>
      house.shop.state.customers.some(({ name }) => name === table) &&
      !cashier.basket().some(({ id }) => lines.includes(id))
    // Nobody is at the next till at once.
    const isHere = ({ at }: Slip) => clock.now() > at + WALK_MS
    return slips.filter(
      (slip) => isHere(slip) && !slip.isAtHand && !slip.takenAs.length && !isOther(slip) && !house.knows(page, slip),
    )
  }

  /** The shop's own code lies over the sheet: a guest scans it, and the cashier ticks that the money came. */
  async function scans(table: string, draw: Dice, shown?: Slip): Promise<void> {
    const asked = amount('#qris-screen .qris-amount')
    const lost = unseen(table).find((one) => one.way === 'qris' && one.amount >= asked && !house.isKnown(one))
    if (lost && !shown) lost.times += 1
    const slip = shown ?? lost ?? paysBy('qris', table, asked, draw)
    await clock.pause(draw.below(20) * SECOND)
    await type('#qris-screen [name="qrisReference"]', slip.word)
    if (see('#qris-screen [name="qrisVerified"]')?.checked === false) await tap('#qris-screen [name="qrisVerified"]')
    await told(slip, asked, () => cashier.confirm('#qris-screen [data-action="qris-confirm"]'))
  }

  /** Where the sheet says that another till has booked a slip since, people look at both: one slip counts once. */
  async function comparesSlips(table: string): Promise<void> {
    const { client, document } = cashier.page()
    const booked = guests.slipsOf(table).filter((slip) => slip.times > 1 && house.bookedAs(slip, client.state))
    const alike = [...document.querySelectorAll<HTMLElement>('#payment-rows .payment-row')].find((row) => {
      const word = row.querySelector<HTMLInputElement>('[data-edc]')?.value
      const isIt = (slip: Slip) => (word === undefined ? slip.way === 'qris' : slip.word === word)
      return words(row).includes('Another till has booked a slip') && booked.some(isIt)
    })
    if (!alike) return
    says(`compares slips: ${words(alike)}`)
    house.met.add('compared')
    await type(`[data-row="${alike.dataset.row}"] [data-edc]`, '')
    if (!(await tap(`[data-row="${alike.dataset.row}"] [data-action="qris-show"]`))) return
    await tap('#qris-screen [name="qrisVerified"]')
    await tap('#qris-screen [data-action="qris-confirm"]')
  }

  /** Guests who have paid say so, and what this till knows nothing of is typed once more. */
  async function shows(table: string, due: number, draw: Dice): Promise<Slip | undefined> {
    // Where a word such as "BCA" fits a bill, nobody could tell that two tills have the same slip.
    const bill = Math.max(due, amount('.checkout-total'))
    const isPlainlyIt = ({ word, amount }: Slip) => isSlipNumber(word) || amount > bill
    const slip = unseen(table).find((one) => !house.isKnown(one) || (isPlainlyIt(one) && draw.chance(0.5)))
    if (!slip) return undefined
    says(`${table} shows ${slip.word}, ${slip.amount} by ${slip.way}`)
    house.met.add('shown again')
    slip.times += 1
    slip.isAtHand = true
    // Where a till died over it, its payment still waits, with its tip.
    const own = rowsOf(cashier).find((row) => isDue(row) && !row.isActive && row.way === slip.way)
    if (own) await tap(`[data-action="pay-row"][data-id="${own.id}"]`)
    // What it leaves of the bill may be the next guest's at once.
    const { row } = see(ACTIVE)?.dataset ?? {}
    await type(`${ACTIVE} [name="amount"]`, slip.amount - slip.tip - slip.fee)
    const isOffered = await tap(`[data-action="pay-tip"][data-id="${slip.tip}"]`)
    if (!isOffered && (await tap('[data-action="pay-tip-custom"]'))) await type('[data-tip-input]', slip.tip)
    await tap(`.method[data-id="${slip.way}"]`)
    if (slip.way === 'card')
      await told(slip, Math.min(slip.amount, due), () => type(`[data-row="${row}"] [data-edc]`, slip.word))
    return slip
  }
  return { paysBy, told, scans, comparesSlips, shows }
}
export type Slips = ReturnType<typeof createSlips>
