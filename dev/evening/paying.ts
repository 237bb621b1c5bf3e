import { sum } from '../../shared/core/money.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { type AtTill, SUBMIT } from './at-till.ts'
import { amountIn, words } from './hand.ts'
import type { House } from './house.ts'
import { MONEY, WAYS } from './shop.ts'
import type { Tables } from './tables.ts'

/** Guests pay the bill at hand, each in their own way. */

const SECOND = 1_000
const TURNS = 6
const ACTIVE = '.payment-row.active'
const PART = '[data-action="pay-part"]'
const WAITING = '.pay-screen, #qris-screen'

export function createPaying(house: House, cashier: AtTill & Tables) {
  const { clock, guests, ask } = house
  const { page, see, tap, type, read, amount, says } = cashier
  const isOpen = () => see(`#payment-rows, ${WAITING}`) !== undefined

  // ---------- what the sheet shows ----------

  const rowsOf = () =>
    [...page().document.querySelectorAll<HTMLElement>('#payment-rows .payment-row')].map((row) => {
      const field = row.querySelector<HTMLInputElement>('[name="amount"]')
      return {
        id: row.dataset.row ?? '',
        way: row.querySelector<HTMLInputElement>('[name="methodId"]')?.value ?? '',
        amount: Number(field?.value),
        /** What a guest of several gets back of their note is told beside it. */
        change: amountIn(words(row.querySelector('.payment-note .is-ok'))),
        /** Its money has come. */
        isThere: field?.readOnly === true,
        isActive: row.matches('.active'),
      }
    })
  type Row = ReturnType<typeof rowsOf>[number]
  const isDue = ({ way, isThere }: Row) => !isThere && MONEY.includes(way)
  const tipAtHand = () => Number(see('[data-action="pay-tip"][aria-pressed="true"]')?.dataset.id ?? 0)

  /** The notes that guests hold ready, less their change. */
  function cashOf(rows: readonly Row[]): number {
    const notes = sum(rows, (row) => (row.way === 'cash' ? row.amount : 0))
    return (
      notes &&
      notes -
        Math.max(
          amount('.pay-change'),
          sum(rows, (row) => row.change),
        )
    )
  }

  // ---------- one guest ----------

  /** The guest at hand says how they pay, and perhaps how much. The number on the slip of their card is typed. */
  async function paysWith(way: string, table: string, part = 1): Promise<void> {
    const { row } = see(ACTIVE)?.dataset ?? {}
    const [field, slip] = [`[data-row="${row}"] [name="amount"]`, `[data-row="${row}"] [data-edc]`]
    await tap(`.method[data-id="${way}"]`)
    const amountOf = () => Number(see(field)?.value)
    if (part < 1) await type(field, Math.round((amountOf() * part) / SECOND) * SECOND)
    // Where others have paid the bill already, this guest has nothing to pay.
    if (way !== 'card' || !see(slip) || !amountOf()) return
    guests.pay(table, way, amountOf() + tipAtHand())
    await type(slip, house.nextSlip())
  }

  /** The shop's own code lies over the sheet: a guest scans it, and the cashier ticks that the money came. Gives how much. */
  async function scans(table: string, draw: Dice): Promise<number> {
    await clock.pause(draw.below(20) * SECOND)
    const asked = amount('#qris-screen .qris-amount')
    guests.pay(table, 'qris', asked)
    await type('#qris-screen [name="qrisReference"]', house.nextSlip())
    if (see('#qris-screen [name="qrisVerified"]')?.checked === false) await tap('#qris-screen [name="qrisVerified"]')
    await cashier.confirm('#qris-screen [data-action="qris-confirm"]')
    return asked
  }

  /** The guest holds a card to the terminal after a while, and everybody waits until the till has heard of it. Gives how much came. */
  async function holdsCard(table: string, draw: Dice): Promise<number> {
    await clock.pause(draw.below(draw.chance(0.3) ? 90 : 8) * SECOND)
    const { transactions } = await ask('GET /api/provider/transactions')
    const facts = read('.pay-facts')
    const asked = (transactions as Array<{ id: string; amount: number; state: string }>).find(
      ({ id, state }) => state === 'awaiting_customer' && facts.includes(id),
    )
    if (asked) {
      await ask(`POST /api/provider/transactions/${asked.id}`, { deed: 'pay' })
      house.tables.set(asked.id, table)
      guests.pay(table, 'terminal', asked.amount)
    }
    for (let turn = 0; turn < 600 && see('.pay-screen') && !see('[data-pay-attempt="retry"]'); turn++)
      await clock.pause(SECOND)
    await tap('[data-pay-attempt="retry"]')
    return asked?.amount ?? 0
  }

  // ---------- a whole bill ----------

  /** Friends pay the same each, or one of them what they had. */
  async function divides(by: string): Promise<void> {
    if (!(await tap('[data-action="split-open"]'))) return
    await tap(`#split-sheet [data-action="split-mode"][data-id="${by}"]`)
    await tap(`#split-sheet [data-action="${by === 'items' ? 'split-step' : 'split-count'}"][data-step="1"]`)
    await tap('[data-action="split-apply"]')
    await tap('[data-action="split-back"]')
    house.met.add(`divided by ${by}`)
  }

  /** The shop may refuse it at once: the money is there all the same. */
  function isSold(saleId: string): boolean {
    const { state, envelope } = page().client
    const refused = envelope?.rejected?.map(({ command }) => command.data) ?? []
    return [...state.sales, ...refused].some(({ id }) => id === saleId)
  }

  /** The guests at hand pay the bill, or one of them a share of it. */
  async function handsOver(table: string, draw: Dice, isShare = false): Promise<void> {
    const rows = rowsOf()
    // "Pay a share" names all that guests have said so far. What came by card or code is no cash.
    let cash = isShare ? amount('#pay-share') - sum(rows, (row) => (row.isThere ? row.amount : 0)) : cashOf(rows)
    const { customerId, saleId } = page().client.page
    says(`${isShare ? `takes a share of ${read('#pay-share')}` : `confirms ${read(SUBMIT)}`}: ${JSON.stringify(rows)}`)
    const isBooked = await cashier.books(async () => {
      if (!see('#qris-screen')) await cashier.confirm(isShare ? PART : SUBMIT)
      for (let turn = 0; turn < 3 && see(WAITING); turn++) {
        const came = await (see('#qris-screen') ? scans(table, draw) : holdsCard(table, draw))
        if (isShare) cash = Math.max(0, cash - came)
      }
    })
    says(`reads: ${read('#toasts')} ${read('#modal-root .modal').slice(0, 200)}`)
    // The sheet stays where the share was refused, whatever else was booked meanwhile.
    if (!isBooked || (isShare ? isOpen() : !isSold(saleId))) return
    cashier.takesCash(table, cash)
    for (const { way, amount } of rows) if (!MONEY.includes(way)) guests.keeps(`${way} ${customerId}`, -amount)
  }

  /** Somebody pays their share of a table, or all of them pay; `said` is how. */
  async function pays(table: string, draw: Dice, said?: string): Promise<void> {
    if (see('#qris-screen') || !rowsOf().some(isDue)) return handsOver(table, draw)
    const way = said ?? draw.pick(MONEY)
    const by = said ? '' : draw.pick(['', '', 'part', 'equal', 'items'])
    says(`takes ${way} of ${table} ${by}: ${read('.pay-headline')}`)
    if (by === 'equal' || by === 'items') await divides(by)
    if (!by && way !== 'terminal' && draw.chance(0.3) && (await tap('[data-action="pay-tip"]:not([data-id="0"])')))
      house.met.add('tip')
    await paysWith(way, table, by === 'part' ? 0.5 : 1)
    const isShare = by !== '' && see(PART) !== undefined && draw.chance(0.6)
    if (!isShare) await othersSay(table, draw)
    await handsOver(table, draw, isShare)
  }
  /** Whoever is left says how they pay their own share, or the rest. */
  async function othersSay(table: string, draw: Dice): Promise<void> {
    if (amount('.pay-left')) await tap('[data-action="add-payment"]')
    for (const { id, isActive } of rowsOf().filter(isDue)) {
      if (isActive) continue
      await tap(`[data-action="pay-row"][data-id="${id}"]`)
      await paysWith(draw.pick(['cash', 'card']), table)
    }
  }

  /** What the sheet says goes back, goes back as its buttons offer. */
  async function paysOut(table: string, button: string): Promise<void> {
    if (!(await tap(button))) return
    const back = Number(see('#modal-form [name="amount"]')?.value ?? 0)
    // Where no shift is open, no drawer is told of it.
    if ((await cashier.books()) || read('#toasts').includes('Cash movement recorded')) cashier.takesCash(table, -back)
    else says(`could not pay out: ${read('#modal-root .modal')} ${read('#toasts')}`)
  }

  /** As a sheet says that it goes back, way by way: to a card, a balance or an account too. */
  function getsBack(table: string, ways: string, customerId?: string | null): void {
    const { values } = house.shop
    const names = [...Object.keys(WAYS), ...values.keys()].join('|')
    for (const [, name = '', text = ''] of ways.matchAll(new RegExp(`(${names}) ?(?:\\(.*?\\))? ?(Rp [\\d.]+)`, 'g'))) {
      const [way, back] = [WAYS[name], amountIn(text)]
      if (way === 'cash') cashier.takesCash(table, -back, ways)
      else if (way) guests.pay(table, way, -back)
      else guests.keeps(`${values.get(name)} ${customerId}`, back)
    }
  }
  /** The bill has become less than what was paid of it: the sheet wants a share back first. */
  async function returnsShare(table: string): Promise<void> {
    if (!read(SUBMIT).includes('back first') || !(await tap('[data-action="ticket-part-refund"]'))) return
    const ways = read('#modal-root .refund-back')
    says(`gives a share back: ${ways}`)
    if (await cashier.books()) getsBack(table, ways)
  }

  async function checksOut(): Promise<void> {
    await cashier.confirm('[data-action="checkout"]')
    for (const answer of house.shop.answers) await answer(cashier)
  }
  /** Stays with the bill at hand until it is paid, or nobody knows how to go on. */
  async function settles(table: string, draw: Dice, said?: string): Promise<void> {
    await checksOut()
    for (let turn = 0; turn < TURNS && isOpen(); turn++) {
      house.tables.set(page().client.page.saleId, table)
      await paysOut(table, '[data-action="pay-back-cash"]')
      // Most of it goes back as the bill is paid.
      if (turn > 1) await returnsShare(table)
      if (isOpen()) await pays(table, draw, said)
    }
    await cashier.leave()
  }
  async function charge({ id, name = id }: Ticket, draw: Dice): Promise<void> {
    if (await cashier.take(id)) await settles(name, draw)
  }
  /** One of the guests pays most of the bill, and goes. */
  async function paysMost({ id, name = id }: Ticket, draw: Dice): Promise<void> {
    if (!(await cashier.take(id))) return
    await checksOut()
    await paysWith('cash', name, 0.8)
    await handsOver(name, draw, true)
    await cashier.leave()
  }
  /** Whoever takes it along pays at once, and has no table. */
  async function sell(draw: Dice, customerId = '', way?: string): Promise<void> {
    if (!(await cashier.clear())) return
    const party = house.nextTable()
    await cashier.fill(party, draw)
    if (customerId) await cashier.serves(customerId)
    await settles(party, draw, way)
  }
  /** Whoever has this till comes back to it. What holds money of its guests can't be put aside: they pay it. */
  async function finish(draw: Dice): Promise<void> {
    await cashier.comesBack()
    if (await cashier.clear()) return
    await settles(cashier.atHand(), draw)
  }
  /** Confirms a sheet about money beside a sale: a deposit, a balance, what somebody owed. It is handed over, or comes back. */
  async function paysBeside(party: string, way: string, sign: 1 | -1 = 1): Promise<boolean> {
    const asked = amount('#modal-form .submit-amount')
    says(`confirms ${read(SUBMIT)} of ${party}, by ${way}`)
    const isBooked = await cashier.books()
    if (isBooked) guests.pay(party, way, sign * asked, page().client.currentShift()?.id)
    await cashier.leave()
    return isBooked
  }
  return { checksOut, settles, charge, paysMost, sell, finish, paysWith, divides, paysOut, getsBack, paysBeside }
}
export type Paying = ReturnType<typeof createPaying>
