import type { Transaction } from '../../server/provider.ts'
import { sum } from '../../shared/core/money.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Cashier } from './cashier.ts'
import { amountIn } from './hand.ts'
import type { House } from './house.ts'

/** Guests pay the table at hand, each in their own way, while whatever may happen happens. */

const SECOND = 1_000
const ACTIVE = '.payment-row.active'
const CONFIRM = '#modal-form button[type=submit]'
const SHEET = '.methods, #payment-rows, #qris-screen, .pay-screen'

/** The payments that stand in the sheet, and whether their money is there already. */
const rowsOf = ({ page }: Cashier) =>
  [...page().document.querySelectorAll('#payment-rows .payment-row')].map((row) => {
    const amount = row.querySelector<HTMLInputElement>('[name="amount"]')
    const way = row.querySelector<HTMLInputElement>('[name="methodId"]')?.value ?? ''
    return { way, amount: Number(amount?.value), isThere: amount?.readOnly === true, isActive: row.matches('.active') }
  })

type Row = ReturnType<typeof rowsOf>[number]

/** The payments that a share names together: of a divided bill, other guests pay theirs later. */
function madeOf(rows: readonly Row[], total: number): readonly Row[] {
  const open = rows
    .filter(({ isThere }) => !isThere)
    .sort((one, other) => Number(other.isActive) - Number(one.isActive))
  for (let some = 1; some < 2 ** open.length; some++) {
    const set = open.filter((_, at) => Math.floor(some / 2 ** at) % 2)
    if (sum(set, (row) => row.amount) === total) return set
  }
  return []
}

/** Receipts and shares of this till for which cash came into its drawer. */
function cashTaken({ page }: Cashier): number {
  const { state, envelope } = page().client
  const own = <T extends { deviceId?: string | null }>(rows: readonly T[] = []) =>
    rows.filter(({ deviceId }) => deviceId === envelope?.deviceId)
  const shares = own(state.ticketPayments).filter(({ kind, type }) => kind === 'payment' && type === 'cash')
  const sales = own(state.sales).filter(
    (sale) => sale.type === 'SALE' && sale.payments.some((row) => row.type === 'cash' && !row.ticketPaymentId),
  )
  return shares.length + sales.length
}

export function createPaying(house: House, cashier: Cashier) {
  const { clock, guests, ask } = house
  const { see, tap, type, read, amount, says } = cashier
  const isOpen = () => see(SHEET) !== undefined

  /** The shop's own code lies over the sheet: a guest scans it, and the cashier ticks that the money came. */
  async function scans(table: string, draw: Dice): Promise<void> {
    const asked = amount('#qris-screen .qris-amount')
    const paid = guests.shown.get(table) ?? 0
    if (asked > paid) guests.pay(table, 'qris', asked - paid)
    if (asked < paid) guests.unsure.add(table)
    // Whose phone is looked at here, nobody looks at elsewhere.
    guests.shown.delete(table)
    await clock.pause(draw.below(20) * SECOND)
    const phone = guests.phones.get(table) ?? `phone ${draw.below(1e9)}`
    guests.phones.delete(table)
    guests.proofs.set(phone, { table, way: 'qris', amount: Math.max(asked, paid) })
    await type('#qris-screen [name="qrisReference"]', phone)
    if (see('#qris-screen [name="qrisVerified"]')?.checked === false) await tap('#qris-screen [name="qrisVerified"]')
    if (await tap('#qris-screen [data-action="qris-confirm"]')) return
    guests.proofs.delete(phone)
    guests.phones.set(table, phone)
    guests.shown.set(table, Math.max(asked, paid))
  }

  /** The guest holds a card to the terminal after a while. */
  async function holdsCard(table: string, draw: Dice): Promise<void> {
    await clock.pause(draw.below(draw.chance(0.3) ? 90 : 8) * SECOND)
    const { transactions } = (await ask('GET /api/provider/transactions')) as { transactions: Transaction[] }
    const facts = read('.pay-facts')
    const asked = transactions.find(({ id, state }) => state === 'awaiting_customer' && facts.includes(id))
    if (asked) {
      await ask(`POST /api/provider/transactions/${asked.id}`, { deed: 'pay' })
      guests.pay(table, `terminal ${asked.id}`, asked.amount)
    }
    for (let turn = 0; turn < 20 && see('.pay-screen'); turn++) await clock.pause(SECOND / 2)
  }

  /** What the sheet says goes back, goes back as its buttons offer. */
  async function givesBack(table: string): Promise<void> {
    const sends = read('[data-action="pay-send-back"]')
    if (await tap('[data-action="pay-send-back"]')) guests.pay(table, 'terminal back', -amountIn(sends))
    await paysOut(table, '[data-action="pay-back-cash"]')
  }
  async function paysOut(table: string, button: string): Promise<void> {
    if (!(await tap(button))) return
    const moved = () => cashier.page().client.state.cashMovements.length
    const before = moved()
    const back = Number(see('#modal-form [name="amount"]')?.value ?? 0)
    await cashier.confirm()
    if (moved() > before) cashier.takesCash(table, -back)
    else
      says(
        `could not pay out: ${read('#modal-root .modal')} | ${read('#modal-root')} | ${read('#toasts')} busy ${cashier.page().client.page.busy} alive ${cashier.page().isAlive}`,
      )
  }

  /** Equal shares, or what one of them had. */
  async function divides(by: 'equal' | 'items'): Promise<void> {
    if (!(await tap('[data-action="split-open"]'))) return
    await tap(`#split-sheet [data-action="split-mode"][data-id="${by}"]`)
    if (by === 'items') await tap('#split-sheet [data-action="split-step"][data-step="1"]')
    // What three can't divide is the last one's.
    else await tap('#split-sheet [data-action="split-count"][data-step="1"]')
    await tap('[data-action="split-apply"]')
    await tap('[data-action="split-back"]')
    house.met.add(`divided by ${by}`)
  }

  /** What the button names; less than nothing goes back. */
  const asked = () =>
    amount('#modal-form .submit-amount') * (read('#modal-form .submit-amount').endsWith('back') ? -1 : 1)

  /** What the payment at hand brings for the staff. */
  const tipped = () => Number(see('[data-action="pay-tip"][aria-pressed="true"]')?.dataset.id ?? 0)

  /** Its till broke before anybody else heard of it: the guest shows what they have paid, and that is typed once more. */
  async function showsProof(table: string, due: number): Promise<boolean> {
    const found = [...guests.proofs].find(
      ([reference, proof]) => guests.partyOf(proof.table) === guests.partyOf(table) && !house.isKnown(reference),
    )
    if (!found) return false
    const [reference, { way, amount }] = found
    guests.proofs.delete(reference)
    says(`${table} shows ${reference}, ${amount} by ${way}`)
    house.met.add('shown again')
    if (amount > due) guests.unsure.add(table)
    await type(`${ACTIVE} [name="amount"]`, Math.min(amount, due))
    if (way === 'qris') {
      guests.shown.set(table, amount)
      guests.phones.set(table, reference)
    }
    await tap(`.method[data-id="${way}"]`)
    if (way === 'qris') return true
    await type(`${ACTIVE} [data-edc]`, reference)
    guests.proofs.set(reference, { table, way, amount })
    return true
  }

  /** How the guest at hand pays; gives whether it is a share of the table. */
  async function chooses(table: string, draw: Dice, isLast: boolean): Promise<boolean> {
    const active = () => rowsOf(cashier).find(({ isActive, isThere }) => isActive && !isThere)
    if (see('#qris-screen') || !active()) return false
    if (await showsProof(table, active()?.amount ?? 0)) return false
    const way = guests.shown.has(table) ? 'qris' : isLast ? 'cash' : draw.pick(['cash', 'qris', 'card', 'terminal'])
    const share = isLast || guests.shown.has(table) || draw.chance(0.5) ? '' : draw.pick(['amount', 'equal', 'items'])
    says(`takes ${way} of ${table}${share && `, a share by ${share}`}: ${read('#pay-due')}`)
    if (share === 'equal' || share === 'items') await divides(share)
    else if (!share && draw.chance(0.3) && (await tap('[data-action="pay-tip"]:not([data-id="0"])')))
      house.met.add('tip')
    await tap(`.method[data-id="${way}"]`)
    const due = active()?.amount ?? 0
    if (share === 'amount' && due > 10_000) await type(`${ACTIVE} [name="amount"]`, Math.round(due / 2_000) * 1_000)
    if (way === 'card' && active()?.amount && see(`${ACTIVE} [data-edc]`)) {
      const [own, before] = [(active()?.amount ?? 0) + tipped(), asked()]
      const slip = `slip ${draw.below(1e9)}`
      await type(`${ACTIVE} [data-edc]`, slip)
      // With its tip, where the till lived to count it.
      const paid = cashier.page().isAlive ? Math.max(own, before - asked()) : own
      guests.pay(table, 'card', paid)
      guests.proofs.set(slip, { table, way: 'card', amount: paid })
    }
    return share !== ''
  }

  /** One guest, or all of them. */
  async function pays(table: string, draw: Dice, isLast: boolean): Promise<void> {
    const isShare = await chooses(table, draw, isLast)
    // Called away.
    if (!isLast && draw.chance(0.15)) return
    const rows = rowsOf(cashier)
    const [there, others] = [
      sum(rows, (row) => (row.isThere ? row.amount : 0)),
      sum(rows, (row) => (row.isThere || row.way === 'cash' ? 0 : row.amount + (row.isActive ? tipped() : 0))),
    ]
    const takesShare = isShare && see('[data-action="pay-part"]') !== undefined
    const cash = takesShare
      ? sum(madeOf(rows, amount('#pay-share') - there), (row) => (row.way === 'cash' ? row.amount : 0))
      : asked() - others
    says(
      `${takesShare ? `takes a share of ${read('#pay-share')}` : `confirms ${read(CONFIRM)}`}: ${JSON.stringify(rows)}`,
    )
    const before = cashTaken(cashier)
    if (!see('#qris-screen')) await cashier.confirm(takesShare ? '[data-action="pay-part"]' : CONFIRM)
    for (let turn = 0; turn < 3 && see('.pay-screen, #qris-screen'); turn++) {
      if (see('#qris-screen')) await scans(table, draw)
      else await holdsCard(table, draw)
    }
    // The drawer opened: also where the till died over it, its guest pays.
    await cashier.awake()
    if (cash > 0 && cashTaken(cashier) > before) cashier.takesCash(table, cash)
    says(`reads: ${read('#toasts')} ${read('#modal-root .modal').slice(0, 200)} ${read('#pay-refusal')}`)
  }

  async function settles(table: string, draw: Dice, isLast: boolean): Promise<void> {
    await tap('[data-action="checkout"]')
    for (let turn = 0; turn < (isLast ? 6 : 3) && isOpen(); turn++) {
      // What came at a till that has died since pays here.
      if (await tap('[data-action="pay-use-here"]')) house.met.add('used elsewhere')
      await givesBack(table)
      if (isOpen()) await pays(table, draw, isLast)
      await clock.pause(draw.below(10) * SECOND)
    }
    await cashier.leave()
  }
  async function charge({ id, name = id }: Ticket, draw: Dice, isLast = false): Promise<void> {
    house.tables.set(id, name)
    if (await cashier.take(id)) await settles(name, draw, isLast)
  }
  /** Whoever takes it along pays at once, and has no table. */
  async function sell(draw: Dice): Promise<void> {
    await cashier.clear()
    if (cashier.basket().length) return
    const party = house.nextTable()
    await cashier.fill(party, draw)
    await settles(party, draw, false)
  }
  return { charge, sell, paysOut }
}
export type Paying = ReturnType<typeof createPaying>
