import type { Transaction } from '../../server/provider.ts'
import { sum, sumsBy } from '../../shared/core/money.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Cashier } from './cashier.ts'
import { createDividing } from './dividing.ts'
import type { Slip } from './guests.ts'
import type { House } from './house.ts'
import {
  changeOfAll,
  feeAt,
  isDue,
  isMoney,
  madeOf,
  type Row,
  rowsOf,
  sharesInCash,
  tippedAt,
  wasPaid,
} from './payment-rows.ts'
import { aheadIn, coinOf, roomIn } from './shop.ts'
import { createSlips } from './slips.ts'
import type { TillPage } from './till.ts'

/** Guests pay the table at hand, each in their own way, while whatever may happen happens. */

const SECOND = 1_000
const ACTIVE = '.payment-row.active'
const CONFIRM = '#modal-form button[type=submit]'
const SHEET = '.methods, #payment-rows, #qris-screen, .pay-screen'

const CARD = /\*{4}\w+/

export function createPaying(house: House, cashier: Cashier) {
  const { clock, guests, ask } = house
  const { see, tap, type, read, amount, says } = cashier
  const [coin, ahead] = [coinOf(house.shop), aheadIn(house.shop)]
  const { paysBy, told, scans, comparesSlips, shows } = createSlips(house, cashier)
  const divides = createDividing(house, cashier, paysWith)
  const isOpen = () => see(SHEET) !== undefined

  interface Ready {
    table: string
    cash: number
    /** Off a card or a balance, or onto what somebody owes. */
    beside: ReadonlyArray<{ whose: string; amount: number }>
  }
  /** What guests hold ready, by the sale that it is for. */
  const ready = new Map<string, Ready>()
  /** The same for a share that is being taken, as whatever payments it may be made of, and the shares in cash before it. */
  let shared: { table: string; sets: Row[][]; before: readonly string[] } | undefined
  /** It goes into the drawer with the payments beside it: a terminal may answer long after its cashier has left the sheet. */
  function takesReady(): void {
    const { client, payments } = cashier.page()
    const { state, envelope } = client
    const refused = envelope?.rejected?.map(({ command }) => command.data) ?? []
    const sold = new Set([...state.sales, ...refused].map(({ id }) => id))
    const { table = '', sets = [], before = [] } = shared ?? {}
    const taken = shared ? sharesInCash(cashier).filter((id) => !before.includes(id)).length : 0
    if (taken) {
      const inCash = sets.map((set) => set.filter(({ way }) => way === 'cash'))
      cashier.takesCash(
        table,
        sum(inCash.find(({ length }) => length === taken) ?? inCash[0] ?? [], (row) => row.amount),
      )
      shared = undefined
    }
    for (const [saleId, { table, cash, beside }] of ready) {
      if (!sold.has(saleId)) continue
      ready.delete(saleId)
      const shares = new Set(state.ticketPayments?.map(({ id }) => id.split(':')[0]))
      const others = [...payments].flatMap(([id, sale]) => (sale === saleId && !shares.has(id) ? id : []))
      // A terminal's payment may have come at another till.
      const sale = state.sales.find(({ id }) => id === saleId)
      const used = sale?.payments.flatMap((row) => (row.ticketPaymentId ? [] : (row.attemptId ?? []))) ?? []
      guests.finishes([...others, ...used], client.currentShift()?.id)
      // Others had paid so much meanwhile that some of it went back: nobody hands over more.
      if (state.ticketPayments?.some(({ id }) => id.startsWith(`${saleId}:back`))) continue
      cashier.takesCash(table, cash)
      for (const { whose, amount } of beside) guests.keeps(whose, -amount)
    }
  }

  cashier.lastLooks.push(takesReady)

  /** A card is known by its end, a room by its door; any other value, and each debt, is the customer's. */
  function besideMoney(rows: readonly Row[]): Ready['beside'] {
    const { customerId } = cashier.page().client.page
    const others = rows.filter((row) => !isMoney(row) && row.way !== ahead && row.amount)
    // One receipt is one line of a statement.
    const sums = sumsBy(others, ({ way, of, amount }) => [
      CARD.exec(of)?.[0] ?? roomIn(of) ?? `${way.replace('room', 'tab')} ${customerId}`,
      amount,
    ])
    return [...sums].map(([whose, amount]) => ({ whose, amount }))
  }

  /** The guest holds a card to the terminal after a while. */
  async function holdsCard(table: string, draw: Dice): Promise<void> {
    await clock.pause(draw.below(draw.chance(0.3) ? 90 : 8) * SECOND)
    const { transactions } = (await ask('GET /api/provider/transactions')) as { transactions: Transaction[] }
    const facts = read('.pay-facts')
    const asked = transactions.find(({ id, state }) => state === 'awaiting_customer' && facts.includes(id))
    if (asked) {
      await ask(`POST /api/provider/transactions/${asked.id}`, { deed: 'pay' })
      guests.pay(table, `terminal ${asked.id}`, asked.amount, cashier.page().client.currentShift()?.id)
    }
    for (let turn = 0; turn < 20 && see('.pay-screen'); turn++) await clock.pause(SECOND / 2)
    // The terminal gave up while its till was off.
    await tap('.pay-screen [data-pay-attempt="retry"]')
  }

  /** What the sheet says goes back, goes back as its buttons offer. */
  async function givesBack(table: string): Promise<void> {
    await tap('[data-action="pay-send-back"]')
    // Whoever has read at another till that their slip paid there wants nothing back here.
    const own = [...cashier.page().payments].flat()
    const hasPaidThere = guests.slipsOf(table).some(({ takenAs }) => takenAs.some((id) => !own.includes(id)))
    if (!hasPaidThere) await paysOut(table, '[data-action="pay-back-cash"]')
  }
  async function paysOut(table: string, button: string): Promise<boolean> {
    // Its guest stands at one till alone. Whoever waited for them looks again.
    const party = guests.partyOf(table)
    const isElsewhere = house.atCounter.has(party)
    while (house.atCounter.has(party)) await clock.pause(SECOND)
    if (isElsewhere) return false
    house.atCounter.add(party)
    const isOut = await handsOut(table, button)
    await clock.pause(SECOND)
    house.atCounter.delete(party)
    return isOut
  }
  async function handsOut(table: string, button: string): Promise<boolean> {
    /** Without a shift no drawer is told of it. A sheet that stays says why nothing is handed out. */
    const isDone = () =>
      read('#toasts').includes('Cash movement recorded') &&
      (see('#payment-rows') !== undefined || !see('#modal-form [name="amount"]'))
    if (!(await tap(button))) return false
    const { kept } = cashier.page()
    const [before, money] = [cashier.movements(), kept()]
    const back = Number(see('#modal-form [name="amount"]')?.value ?? 0)
    const { back: agreed = 0 } = await cashier.confirm(CONFIRM, false)
    const isTold = cashier.movements() > before
    const isOut = isTold || isDone()
    if (isOut && !isTold) {
      house.met.add('back out of no drawer')
      const isGone = (id: string) => money.includes(id) && !kept().includes(id)
      for (const slip of guests.slips) if (slip.known.some(isGone)) slip.isBack = true
    }
    if (agreed && agreed !== back)
      house.fault('agreed to something else', `${table} gets ${back} back, and not ${agreed}`)
    if (isOut) cashier.takesCash(table, -back)
    else says(`could not pay out: ${read('#modal-root .modal')} ${read('#toasts')}`)
    return isOut
  }

  /** The receipt of a terminal's payment was printed there. */
  const hasPaid = ({ client }: TillPage, attemptId: string): boolean =>
    client.envelope?.state.sales.some(
      (sale) =>
        sale.type === 'SALE' && sale.payments.some((row) => row.attemptId === attemptId && !row.ticketPaymentId),
    ) === true

  /** A share that a guest had paid goes back. */
  async function returnsShare(table: string): Promise<void> {
    const button = '[data-action="ticket-part-refund"]'
    const [share = ''] = (see(button)?.dataset.id ?? '').split(':')
    // Whoever has read at another till that the same slip paid there wants nothing back here.
    if (guests.slips.some(({ known, takenAs }) => known.includes(share) && takenAs.some((id) => id !== share))) return
    if (house.tills.some((till) => hasPaid(till(), share))) return
    if (!(await tap(button))) return
    guests.mayGetBack(table)
    const back = read('#modal-root .refund-back')
    const given = () => cashier.page().client.state.ticketPayments?.filter(({ kind }) => kind === 'refund').length ?? 0
    const before = given()
    await cashier.confirm()
    says(`gives a share back: ${back} ${read('#toasts')}`)
    // The shop may refuse it at once: the money is out all the same.
    if (given() <= before && !read('#toasts').includes('Share given back')) return
    cashier.getsBack(table, back)
    for (const slip of guests.slips) if (slip.known.includes(share)) slip.isBack = true
    house.met.add('share back')
  }

  /** The guest at hand says how they pay. The number on the slip of their card is typed. */
  async function paysWith(way: string, table: string, draw: Dice, share = ''): Promise<void> {
    const active = () => rowsOf(cashier).find((row) => row.isActive && !row.isThere)
    await tap(`.method[data-id="${way}"]`)
    const bill = read('.checkout-total')
    await house.shop.ways.find(({ id }) => id === way)?.choose?.(cashier, draw)
    // Whom the shop knows may have a card for one of the dishes.
    if (read('.checkout-total') !== bill) guests.mayGetBack(table)
    // Some have a larger note.
    if (way === 'cash' && !share && rowsOf(cashier).filter(isDue).length === 1 && draw.chance(0.4))
      await tap('.quick-amounts [data-amount]')
    const { amount: due = 0, way: chosen } = active() ?? {}
    // What was left ahead is for all of them, and nobody keeps some of it.
    const part = { amount: 0.5, most: 0.8 }[share]
    if (part && chosen !== ahead && due > 10_000)
      await type(`${ACTIVE} [name="amount"]`, Math.round((due * part) / 1_000) * 1_000)
    if (way !== 'card' || !active()?.amount || !see(`${ACTIVE} [data-edc]`)) return
    const slip = paysBy('card', table, (active()?.amount ?? 0) + feeAt(cashier) + tippedAt(cashier), draw)
    await told(slip, slip.amount, () => type(`${ACTIVE} [data-edc]`, slip.word))
  }

  /** What the button names; less than nothing goes back. */
  const asked = () =>
    amount('#modal-form .submit-amount') * (read('#modal-form .submit-amount').endsWith('back') ? -1 : 1)

  /** How the guest at hand pays, as they have `said`; gives whether it is a share of the table, and the slip that they showed. */
  async function chooses(
    table: string,
    draw: Dice,
    isLast: boolean,
    said = '',
    isMost = false,
  ): Promise<{ isShare: boolean; slip?: Slip }> {
    const active = () => rowsOf(cashier).find(({ isActive, isThere }) => isActive && !isThere)
    if (see('#qris-screen') || !active()) return { isShare: false }
    const slip = await shows(table, active()?.amount ?? 0, draw)
    if (slip) return { isShare: false, slip }
    const way = isLast ? 'cash' : said || draw.pick(house.shop.ways).id
    const one = isLast || said || draw.chance(0.5) ? '' : draw.pick(['amount', 'equal', 'items'])
    const share = isMost ? 'most' : one
    says(`takes ${way} of ${table}${share && `, a share by ${share}`}: ${read('#pay-due')}`)
    if (share === 'equal' || share === 'items') await divides(table, share, draw)
    else if (!share && draw.chance(0.3) && (await tap('[data-action="pay-tip"]:not([data-id="0"])')))
      guests.tip(table, tippedAt(cashier))
    await paysWith(way, table, draw, share)
    return { isShare: share !== '' }
  }

  /** Whoever owed nothing when they got their card out may owe something by now. */
  async function pullsCards(table: string, draw: Dice): Promise<void> {
    const turnsTo = (id = '') => tap(`[data-action="pay-row"][data-id="${id}"]`)
    const rows = rowsOf(cashier)
    const late = rows.filter(
      ({ way, isActive, isThere, amount: due }) => way === 'card' && !isActive && !isThere && due,
    )
    for (const { id } of late) {
      await turnsTo(id)
      await paysWith('card', table, draw)
    }
    if (late.length) await turnsTo(rows.find(({ isActive }) => isActive)?.id)
  }

  /** One guest, or all of them. */
  async function pays(table: string, draw: Dice, isLast: boolean, said?: string, isMost = false): Promise<void> {
    const { isShare, slip } = await chooses(table, draw, isLast, said, isMost)
    // Called away.
    if (!isLast && draw.chance(0.15)) {
      if (slip) slip.isAtHand = false
      return
    }
    const takesShare = isShare && see('[data-action="pay-part"]') !== undefined
    // Whoever is left pays the rest.
    if (!takesShare && amount('.pay-left')) await tap('[data-action="add-payment"]')
    if (!takesShare) await pullsCards(table, draw)
    const rows = rowsOf(cashier)
    const [there, others] = [
      sum(rows, (row) => (row.isThere ? row.amount : 0)),
      sum(rows, (row) =>
        row.isThere || wasPaid(row) || row.way === 'cash'
          ? 0
          : row.amount + row.fee + (row.isActive && row.way !== 'terminal' && isMoney(row) ? tippedAt(cashier) : 0),
      ),
    ]
    const change = changeOfAll(cashier, rows)
    const cashOf = (some: readonly Row[]) => sum(some, (row) => (row.way === 'cash' ? row.amount : 0)) - change
    // A code or a terminal has the button's place already: the cash of the others goes with it.
    const cash =
      see('#qris-screen, .pay-screen') || rows.filter(isDue).length > 1
        ? cashOf(rows.filter(({ isThere }) => !isThere))
        : asked() - others
    says(
      `${takesShare ? `takes a share of ${read('#pay-share')}` : `confirms ${read(CONFIRM)}`}: ${JSON.stringify(rows)}`,
    )
    const { saleId } = cashier.page().client.page
    // Whoever pays a share may close the table with it: what others held ready before is theirs.
    if (takesShare) {
      ready.delete(saleId)
      shared = { table, sets: madeOf(rows, amount('#pay-share') - there, coin), before: sharesInCash(cashier) }
    } else ready.set(saleId, { table, cash: Math.max(0, cash), beside: besideMoney(rows) })
    if (!see('#qris-screen')) await cashier.confirm(takesShare ? '[data-action="pay-part"]' : CONFIRM)
    // Why it goes back was asked first.
    if (read('#pay-headline').includes('once you confirm') && asked() < 0) await cashier.confirm()
    for (let turn = 0; turn < 3 && see('.pay-screen, #qris-screen'); turn++) {
      if (see('#qris-screen')) await scans(table, draw, slip)
      else await holdsCard(table, draw)
    }
    // The drawer opened: also where the till died over it, its guest pays.
    await cashier.awake()
    takesReady()
    const [note, ...more] = rows
    // What goes back of a share is told in words.
    const isDone = see('#modal-root [data-action="new-sale"]') && !more.length && cash >= 0
    if (isDone && note?.way === 'cash' && amount('.change-due') !== note.amount + note.change - cash)
      house.fault('wrong change', `${table}: ${amount('.change-due')} of ${note.amount + note.change} for ${cash}`)
    for (const slip of guests.slipsOf(table)) {
      const taken = house.bookedAs(slip, cashier.page().client.state)
      if (taken) slip.takenAs.push(taken)
    }
    says(`reads: ${read('#toasts')} ${read('#modal-root .modal').slice(0, 200)} ${read('#pay-refusal')}`)
  }

  /** A price that no waiter could type is asked for before anybody pays. */
  async function checksOut(draw: Dice): Promise<void> {
    await cashier.confirm('[data-action="checkout"]')
    for (const { itemId, price } of cashier.basket()) {
      const isOpen = price === undefined && house.state().items.find(({ id }) => id === itemId)?.variablePrice
      if (!isOpen || !see('#modal-form [name="price"]')) continue
      await house.shop.menu.find(({ id }) => id === itemId)?.choose?.(cashier, draw)
      house.met.add('priced at last')
    }
  }

  async function leavesNoTip(row: string): Promise<void> {
    await tap(`[data-action="pay-row"][data-id="${row}"]`)
    await tap('[data-action="pay-tip"][data-id="0"]')
  }
  /** Guests send a dish back after they have paid for it. */
  async function changesOrder(draw: Dice): Promise<void> {
    const { saleId } = cashier.page().client.page
    await cashier.leave()
    // A terminal may have ended it meanwhile, or still end it. Else nobody holds ready any more what the table had cost.
    takesReady()
    if (isOpen()) return
    ready.delete(saleId)
    await cashier.strikeLine(draw)
    if (draw.chance(0.5)) await checksOut(draw)
  }
  /** What can't be made any more, guests go without, or wait for. */
  async function runsOut(draw: Dice, isLast: boolean): Promise<void> {
    const [, gone] = /Not enough stock for “(.+?)”/.exec(read('#pay-refusal')) ?? []
    if (!gone) return
    house.met.add('ran out')
    await cashier.leave()
    if (isLast || draw.chance(0.5)) await house.brings(gone)
    else
      await cashier.strikeLine(draw, (line) => {
        const takes = house.shop.menu.find(({ id }) => id === line.itemId)?.takes?.(line) ?? []
        return takes.some(([what]) => what === gone)
      })
    await checksOut(draw)
  }

  async function settles(table: string, draw: Dice, isLast: boolean, said?: string): Promise<void> {
    await checksOut(draw)
    for (let turn = 0; turn < (isLast ? 6 : 3) && isOpen(); turn++) {
      // Money of an order that went with its till names this sale alone.
      house.tables.set(cashier.page().client.page.saleId, table)
      // What came at a till that has died since pays here.
      if (await tap('[data-action="pay-use-here"]')) house.met.add('used elsewhere')
      await comparesSlips(table)
      await givesBack(table)
      // No provider asks for a tip: it is left out there.
      if (read('#modal-root .modal').includes('takes no tip'))
        for (const { id, way } of rowsOf(cashier)) if (way === 'terminal') await leavesNoTip(id)
      // Others have paid all of it: whoever wanted to leave a tip does so later.
      if (read('#modal-error').includes('add its tip')) await tap('[data-action="pay-tip"][data-id="0"]')
      // A server that somebody else wrote takes no bill below its shares.
      const isBelow = house.isPlain && read(CONFIRM).includes('back first')
      if (isBelow || (!isLast && draw.chance(0.5))) await returnsShare(table)
      for (const answer of house.shop.answers) await answer(cashier, table, draw)
      if (isOpen()) await pays(table, draw, isLast, said)
      await runsOut(draw, isLast)
      if (!isLast && rowsOf(cashier).some(({ isThere }) => isThere) && draw.chance(0.3)) await changesOrder(draw)
      await clock.pause(draw.below(10) * SECOND)
    }
    await cashier.leave()
  }
  async function charge({ id, name = id }: Ticket, draw: Dice, isLast = false): Promise<void> {
    house.tables.set(id, name)
    if (await cashier.take(id)) await settles(name, draw, isLast)
  }
  /** One of the guests pays most of the bill, and goes. */
  async function paysMost({ id, name = id }: Ticket, draw: Dice): Promise<void> {
    house.tables.set(id, name)
    if (!(await cashier.take(id))) return
    await checksOut(draw)
    if (isOpen()) await pays(name, draw, false, '', true)
    await cashier.leave()
  }
  /** What holds money of its guests can't be put aside: they pay it. */
  async function finish(draw: Dice, isLast = false): Promise<void> {
    takesReady()
    await cashier.clear()
    if (cashier.basket().length) await settles(house.tableOf({ lines: cashier.basket() }), draw, isLast)
  }
  /** Whoever takes it along pays at once, and has no table. */
  async function sell(draw: Dice, customerId = '', way?: string): Promise<void> {
    await cashier.clear()
    if (cashier.basket().length) return
    const party = house.nextTable()
    await cashier.fill(party, draw)
    if (customerId) await cashier.serves(customerId)
    await settles(party, draw, false, way)
  }
  return { charge, paysMost, settles, sell, finish, paysOut, paysWith, divides }
}
export type Paying = ReturnType<typeof createPaying>
