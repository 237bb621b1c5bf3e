import { sum } from '../../../shared/core/money.ts'
import { findById } from '../../../shared/core/validate.ts'
import { DEFAULT_DENOMINATIONS } from '../../../shared/schemas/settings.ts'
import type { State } from '../../../shared/state/model.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import { isDecided } from '../../../web/device/envelope.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature } from '../feature.ts'
import { amountIn, signedIn } from '../hand.ts'
import type { House } from '../house.ts'
import { atMarket } from '../market.ts'
import { feeCoins } from '../shop.ts'
import { wentBackInCash } from './files.ts'
import { papers } from './mornings.ts'

/** Who answers for a drawer, and counts it. Some shops need nobody for that, and some want it of each person. */

/** Hides under another one now and then. */
const NOTE = 50_000
const CONFIRM = '[data-close="submit"]'
/** Where somebody takes it, for a sale or beside one. */
const MONEY = '.methods, #qris-screen, .pay-screen, #modal-form [name="methodId"]'

/** Note by note, where those that the till lists come to it. */
async function countsCash({ page, see, tap, type }: Cashier, cash: number): Promise<void> {
  const fields = [...page().document.querySelectorAll<HTMLInputElement>('[data-denomination]')]
  let rest = cash
  const counts = fields.map(({ name, dataset: { denomination } }) => {
    const count = Math.floor(rest / Number(denomination))
    rest -= count * Number(denomination)
    return { field: `[name="${name}"]`, plus: `[data-id="${denomination}"][data-step="1"]`, count }
  })
  for (const { field, plus, count } of counts) {
    const before = Number(see(field)?.value)
    if (!rest && count === before + 1) await tap(plus)
    else if (count !== before || rest) await type(field, rest ? '' : count || '')
  }
  if (rest) await type('[name="actualCash"]', cash)
}

/** So many rows tell of money. */
const moneyIn = (state: State) => {
  const { sales, paymentCorrections, cashMovements, ticketPayments, valueReceipts, accountPayments } = state
  const lists = [sales, paymentCorrections, cashMovements, ticketPayments, valueReceipts, accountPayments]
  return lists.map((rows) => rows?.length ?? 0)
}

/** Counts what lies in the drawer at hand, and the slips beside it. */
async function counts(house: House, cashier: Cashier, draw?: Dice): Promise<void> {
  const { guests, float, met, shop, tills, counted, fault, bookedAs } = house
  const { clear, goTo, see, tap, type, confirm, leave, page, read, says, basket, who } = cashier
  await clear()
  // Guests who are paying stay until they have paid.
  if (basket().length) return
  await goTo('shifts')
  const { id = '' } = see('[data-action="close-shift"]')?.dataset ?? {}
  /** A colleague is taking money for the same drawer, or some of it has to go back first. */
  const isInUse = () =>
    (shop.isCalm && page().client.envelope?.rejected?.some((row) => !isDecided(row))) ||
    tills.some((till) => {
      const { isAlive, client, document, payments, kept } = till()
      const isOpen = (known: string) => kept().includes(known) && !bookedAs({ known: [known] }, client.state)
      const isPaying = isAlive && (document.querySelector(MONEY) !== null || [...payments.keys()].some(isOpen))
      return isPaying && client.currentShift()?.id === id
    })
  // On calm evenings nobody counts the drawer of a colleague, who may take money meanwhile.
  const isTheirs = shop.isCalm && draw && findById(house.state().shifts, id)?.staffId !== who()
  if (isTheirs || isInUse()) return
  if (!(await tap('[data-action="close-shift"]'))) return
  if (see('[name="ticketsChecked"]')) await tap('[name="ticketsChecked"]')
  const cash = float + guests.cameBy('cash', id)
  const slips = ['card', 'qris', 'terminal'].map((way) => ({ way, total: guests.cameBy(way, id) }))
  // Nobody counts less than nothing.
  if (cash < 0 || slips.some(({ total }) => total < 0)) return leave()
  const isShown = house.state().settings.showExpectedAtClose === true
  const told = /Expected cash ?([-−]?Rp [\d.]+)/.exec(read('#modal-root .modal'))?.[1]
  // What a colleague did a moment ago may be on its way here.
  const isHeard = JSON.stringify(moneyIn(page().client.state)) === JSON.stringify(moneyIn(house.state()))
  if (
    shop.isCalm &&
    isHeard &&
    (told && amountIn(told) * (told.startsWith('Rp') ? 1 : -1)) !== (isShown ? cash : undefined)
  )
    fault('a drawer should hold', `${told}, and ${isShown ? cash : 'nobody is told'}`)
  let missing = draw?.chance(0.3) && cash > NOTE ? NOTE : 0
  await countsCash(cashier, cash - missing)
  for (const { way, total } of slips) await type(`[name="slip-${way}"]`, total)
  // What was paid on a colleague's word may be missing here.
  if (!shop.isCalm) await type('[name="differenceReason"]', 'Busy')
  await confirm(CONFIRM)
  /** Looks under the other notes. */
  const again = async () => {
    missing = 0
    await countsCash(cashier, cash)
    await confirm(CONFIRM)
  }
  if (missing && isShown && (await tap('[data-action="close-shift-edit"]'))) await again()
  if (isInUse()) return leave()
  await confirm(CONFIRM)
  // Without a reason, so much may not be missing.
  const asksWhy = () => see('[name="differenceReason"]') !== undefined
  const isRefused = asksWhy()
  if (isRefused && missing) {
    await again()
    await confirm(CONFIRM)
    met.add('counted again')
  }
  const paper = read('#modal-root .modal')
  says(`counts the drawer: ${paper.slice(0, 200)} ${read('#toasts')}`)
  const wasRefused = isRefused || counted.get(id)?.isRefused === true
  // Somebody may have counted it at another till meanwhile, or somebody else's money may have to be found first.
  if (paper.startsWith('Shift report')) {
    met.add('counted')
    counted.set(id, { cash: cash - missing, missing, isRefused: wasRefused })
  } else if (asksWhy()) counted.set(id, { cash, missing: 0, isRefused: true })
  await leave()
}

/** Where no network failed, the paper of each shift says what was counted, and what was missing. */
async function* onPaper(house: House, manager: Cashier): AsyncGenerator<Fault> {
  const all: string[] = []
  for await (const [{ id, staffId }, lines] of papers(house, manager)) {
    all.push(...lines)
    const count = house.counted.get(id)
    const said = (what: string) => lines.find((line) => line.startsWith(what))?.slice(what.length)
    if (!count) continue
    const is = [said('Counted cash'), said('Difference'), said('Counted again after a large difference')]
    const [cash, difference, again] = is.map((text = '') => amountIn(text))
    if (cash !== count.cash || difference !== count.missing || (again === 1) !== (count.isRefused && !house.isPlain))
      yield { kind: 'a count is off, on its paper', detail: `${staffId}: ${is}, and not ${JSON.stringify(count)}` }
  }
  // A tip that came with a share stands in the shift of its receipt.
  const hasTip = house.state().ticketPayments?.some((row) => row.kind === 'payment' && row.tip)
  if (hasTip || wentBackInCash(house)) return
  for (const way of ['QRIS', 'EDC']) {
    const total = (what: string) =>
      sum(all, (line) => {
        const [, amount = ''] = new RegExp(`^(?:· )?${way}${what} ([-+−]?Rp [\\d.]+)$`).exec(line) ?? []
        return signedIn(amount)
      })
    const [came, expected] = [total('(?: · payment fee)?'), total(' · expected')]
    if (came !== expected) yield { kind: 'shifts don’t add up', detail: `${way}: ${came}, and not ${expected}` }
  }
}

export const shifts: Feature = {
  odds: 60,
  opens({ state }, draw) {
    state.settings.requireShift = draw.chance(0.4)
    state.settings.personalShifts = draw.chance(0.3)
    state.settings.showExpectedAtClose = draw.chance(0.5)
    state.settings.cashDenominations = draw.pick([[...DEFAULT_DENOMINATIONS], [100_000, 50_000, 10_000, 1_000, 100, 1]])
    Object.assign(state.stores[0]!, { maxCashDifference: draw.pick([0, 20_000]) })
  },
  deeds: [
    {
      weight: 8,
      async run({ house, cashier }, draw) {
        await counts(house, cashier, draw)
        if (house.state().settings.requireShift || draw.chance(0.5)) await cashier.opensShift()
      },
    },
    { weight: 12, run: (person, draw) => atMarket(person, draw, ({ paying }) => paying.sell(draw)) },
  ],
  ends: ({ house, cashier }) => counts(house, cashier),
  /** Where no network failed, each count agrees with what was booked. What was sold after a count may be in no need of a shift. */
  async *reads(house, manager): AsyncGenerator<Fault> {
    const { shop, state, isPlain, tills, counted } = house
    const refused = tills.flatMap((till) => till().client.envelope?.rejected ?? [])
    // Where everyone needs one, what a colleague sold here waits until they have another, or for a manager.
    for (const { code, command } of state().settings.requireShift ? [] : refused) {
      const { closedAt } = findById(state().shifts, command.data.shiftId) ?? {}
      if (command.type === 'sale.complete' && code.startsWith('SHIFT_') && closedAt && closedAt < command.at)
        yield { kind: 'a sale went with its shift', detail: `${code}: ${command.data.id}` }
    }
    for (const { id, staffId, difference = 0, methodCounts = [] } of shop.isCalm ? state().shifts : []) {
      // A server that somebody else wrote isn't told which slip went back in cash.
      const slips = isPlain ? [] : methodCounts.filter((row) => Math.abs(row.difference) > feeCoins(shop))
      if (difference + (counted.get(id)?.missing ?? 0) || slips.length)
        yield { kind: 'a count is off', detail: `${staffId}: ${difference} in cash, ${JSON.stringify(slips)}` }
    }
    if (shop.isCalm) yield* onPaper(house, manager)
  },
}
