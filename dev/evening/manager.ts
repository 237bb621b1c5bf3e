import { sum } from '../../shared/core/money.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import type { ReceiptRow, SaleRow } from '../../shared/receipts/rows.ts'
import type { PaymentRow, SalePayload } from '../../shared/sale/rows.ts'
import type { Command } from '../../shared/state/command.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import { command as newCommand } from '../../shared/testing/shop.ts'
import { isDecided } from '../../web/device/envelope.ts'
import type { Cashier } from './cashier.ts'
import type { Deed } from './feature.ts'
import type { Slip } from './guests.ts'
import { amountIn, words } from './hand.ts'
import type { House } from './house.ts'
import type { Paying } from './paying.ts'

/** When the guests have gone, people do what their tills and lists tell them about money. */

/** A till has heard of its shop by then. */
export const SYNC_MS = 35_000

/** One of several things goes back, for what the receipt says that it cost. */
async function sendsOneBack({ fault }: House, { page, type, read, amount }: Cashier, draw: Dice): Promise<void> {
  const lines = [...page().document.querySelectorAll('#modal-form .refund-line')]
  const open = lines.flatMap((line, at) => (line.querySelector('input:disabled') ? [] : { at, text: words(line) }))
  const { at, text } = draw.pick(open) ?? {}
  const [, count = '', cost = ''] = /× ([\d.,]+) · Rp ([\d.]+)/.exec(text ?? '') ?? []
  // What was weighed goes back whole.
  const quantity = count.includes(',') || count.includes('.') ? count.replace(',', '.') : '1'
  await type(`#modal-form [name="refund-${at}"]`, quantity)
  const [due, told] = [
    (amountIn(cost) * Number(quantity)) / Number(count.replace(',', '.')),
    amount('[data-refund-total]'),
  ]
  // Service and taxes are rounded each.
  if (read('[data-refund-back]') && Math.abs(due - told) > 2)
    fault('the wrong money back', `${quantity} of ${text}: ${told}, and not ${due}`)
}

/** Guests come back with a receipt, which may be any or one that `isTheirs`, and what they had goes back, or some of it. */
export async function refund(house: House, cashier: Cashier, draw: Dice, isTheirs = (_: SaleRow) => true) {
  const { page, goTo, clear, leave, see, tap, read, confirm, says, getsBack, beginsShift } = cashier
  // On calm evenings its guests stand at one till alone.
  const isElsewhere = ({ id }: SaleRow) => house.shop.isCalm && house.atCounter.has(id)
  const sale = draw.pick(house.state().sales.filter((row) => row.type === 'SALE' && isTheirs(row) && !isElsewhere(row)))
  if (sale) house.atCounter.add(sale.id)
  await clear()
  await goTo('sales')
  if (!sale || !(await tap(`[data-action="receipt"][data-id="${sale.id}"]`))) return
  // Some of them were rung up wrongly, and undone as if nobody had sold anything.
  const isUndone = draw.chance(0.3) && (await tap('[data-action="void-sale"]'))
  if (isUndone || (await tap('[data-action="refund-sale"]'))) {
    // Nobody had opened a drawer yet.
    if (see('#modal-form [name="startingCash"]')) await beginsShift()
    if (!isUndone && draw.chance(0.5)) await tap('[data-action="refund-all"]')
    else if (!isUndone) await sendsOneBack(house, cashier, draw)
    // A colleague's may come meanwhile, for the same receipt.
    const { envelope } = page().client
    const isOwn = (row: ReceiptRow) => row.type === 'REFUND' && row.deviceId === envelope?.deviceId
    const refunds = () => page().client.state.sales.filter(isOwn).length
    const before = refunds()
    const ways = read('[data-refund-back]')
    says(`refunds ${sale.id}: ${ways}`)
    await confirm()
    house.guests.mayGetBack(house.partyOf(sale.id))
    if (refunds() > before) {
      // Another till may just have left it to others: the receipt knows whose bill it came off.
      const [bills = ''] =
        /It comes off .*/.exec(words([...page().document.querySelectorAll('.given-back')].at(-1) ?? null)) ?? []
      const told = ways.replace(/It comes off .*/, '') + bills
      getsBack(house.partyOf(sale.id), told, sale.customerId, isUndone ? sale.shiftId : null)
      house.met.add(isUndone ? 'undone' : 'refunded')
    }
  }
  await leave()
  house.atCounter.delete(sale.id)
}

/** What was paid in such a way comes back. Where nothing was yet, somebody `buys` it first. */
export const bringsBack =
  (type: string, buys: Deed['run']): Deed['run'] =>
  async (person, draw) => {
    const { house, cashier } = person
    const sales = () => house.state().sales
    const isBack = (id: string) => sales().some((row) => row.type === 'REFUND' && row.originalSaleId === id)
    const isTheirs = ({ id, payments }: SaleRow) => payments.some((row) => row.type === type) && !isBack(id)
    if (!sales().some((row) => row.type === 'SALE' && isTheirs(row))) await buys(person, draw)
    await refund(house, cashier, draw, isTheirs)
  }

/**
 * Whose drawer was counted elsewhere opens the next one: what they took since goes into that. Where nobody needs a shift, only
 * cash that went out of a drawer does, but for a server that somebody else wrote.
 */
export async function opensNextShift(house: House, { page, opensShift }: Cashier): Promise<void> {
  const { envelope, state, currentShift } = page().client
  const isLate = envelope?.rejected?.some(
    (row) => row.code === 'SHIFT_CLOSED' && (house.isPlain || row.command.type === 'cash.move') && !isDecided(row),
  )
  // A server that somebody else wrote takes money in its cashier's own shift alone.
  if (currentShift() || !(isLate || state.settings.requireShift || house.isPlain)) return
  await opensShift()
  await house.clock.pause(SYNC_MS)
}

/** Whoever has left with a meal on its way to their room stands there again, and owes it. */
async function reopensRoom({ ask, note, clock }: House, { data }: Command): Promise<void> {
  const at = new Date(clock.now()).toISOString()
  for (const { accountId: id } of (data.payments ?? []) as readonly PaymentRow[]) {
    if (!id) continue
    note(`The owner opens ${id} again`)
    await ask('POST /api/commands', {
      commands: [newCommand('account.reopen', { id, reason: 'Breakfast' }, { deviceId: 'office', at })],
    })
  }
}

/** What a till offers for a change that the shop refused. */
export async function settleRefusals(house: House, cashier: Cashier, { paysOut }: Paying): Promise<void> {
  const { leave, tap, read, see, says, page, getsBack } = cashier
  const rejected = () => page().client.envelope?.rejected ?? []
  // What waits for the next shift, nobody gives back.
  await opensNextShift(house, cashier)
  for (const { id, code, command, part } of rejected()) {
    await leave()
    await tap('[data-action="sync-status"]')
    if (rejected().some((row) => row.id === id && isDecided(row))) continue
    const isNew = !house.readBefore.has(id)
    if (isNew && read('#modal-root .modal').includes('Reopen the account')) await reopensRoom(house, command)
    house.readBefore.add(id)
    says(`reads of refusals: ${read('#modal-root .modal')}`)
    const [, gone] = /Not enough stock for “(.+?)”/.exec(read('#modal-root .modal')) ?? []
    if (isNew && code === 'INSUFFICIENT_STOCK' && gone) {
      // A colleague had sold the last one: there is more, and the sale goes again.
      await house.brings(gone)
      await tap(`[data-action="sync-retry"][data-id="${id}"]`)
      continue
    }
    // What goes back of a share names no table.
    const table = house.tableOf({ ticketId: part?.ticketId, ...command.data } as unknown as SalePayload)
    const button = (name: string) => `[data-action="${name}"][data-id="${id}"]`
    const money = see(button('sync-money-resolve'))
    const [about, box] = ['.refusal', '.money-box'].map((place) => words(money?.closest(place) ?? null)) as [
      string,
      string,
    ]
    const amountAfter = (text: string) => amountIn(new RegExp(`${text} Rp ([\\d.]+)`).exec(box)?.[1] ?? '')
    const notes = amountAfter('of which')
    // What a colleague who stood in here took lies in their own drawer, and what they gave back is missing there. Without a shift
    // of theirs, no drawer counts it.
    const { shiftId = page().client.currentShift()?.id } = command.data
    const drawer = String(shiftId ?? '')
    const gives = (cash: number) => house.guests.pay(table, 'cash', -cash, drawer)
    // The slip may count elsewhere, or some of it.
    const backs = ['sync-money-cash', 'sync-money-rest'].map(button).filter((way) => see(way))
    const owed = backs.find((way) => !house.isOnReceipt(id, amountIn(read(way)) - notes))
    if (backs.length && !owed && (await tap(`${button('sync-money-resolve')}[data-how="repaid"]`))) {
      // What came beside it in cash lies in this drawer, and no receipt counts it.
      gives(notes)
      continue
    }
    if (owed) await paysOut(table, owed)
    else if (await tap(`${button('sync-money-resolve')}[data-how="returned"]`)) {
      gives(amountAfter('Money taken:'))
      // What went back, and is on a receipt all the same, its guests hand over once more, the way it went.
      const way = box.includes('EDC') ? 'card' : 'cash'
      const inCash = amountIn(/cash [-−](Rp [\d.]+)/.exec(box)?.[1] ?? '')
      gives(-inCash)
      house.guests.pay(table, way, amountAfter('Money given back:') - inCash, drawer)
      // Or nobody hands it over, and it lies in the drawer of a colleague.
      const [lies] = /from \w+’s drawer.*/.exec(about) ?? []
      if (lies) getsBack(table, `Cash ${/Rp [\d.]+/.exec(box)} ${lies}`)
    } else {
      // What is refused again after that is kept.
      const ways = isNew ? ['sync-retry', 'sync-approve', 'sync-resign', 'sync-keep'] : ['sync-keep']
      await tap(button(ways.find((name) => see(button(name))) ?? ''))
      await tap('#modal-form button[type=submit]')
    }
    await leave()
  }
}

/** Guests whose slip no till knows of, or not all of it, get back what they haven't eaten. */
export async function settleSlips({ guests, owed, isLeftOut, met }: House, cashier: Cashier): Promise<void> {
  for (const party of guests.parties()) {
    const slips = guests.slipsOf(party)
    const isLost = (slip: Slip) => slip.told < slip.amount || isLeftOut(slip)
    const lost = slips.find(isLost) ?? slips.find(({ times }) => times > 1)
    const back = owed(party)
    if (!lost || back <= 0) continue
    await cashier.pettyCash(party, back)
    // No till counts that much of it.
    if (!owed(party)) lost.told = Math.min(lost.told, Math.max(0, lost.amount - back))
    met.add('petty cash')
  }
}

/** Money without a receipt goes back to whose it is, at any till. */
export async function settleList(house: House, cashier: Cashier, { paysOut }: Paying): Promise<void> {
  const { leave, tap, type, read, see, says, confirm } = cashier
  for (let turn = 0; turn < 12; turn++) {
    await leave()
    if (!(await tap('[data-action="pay-exceptions"]'))) return
    await house.clock.pause(500)
    says(`reads the list: ${read('#pay-exceptions-sheet')}`)
    const way = ['send-back', 'pay-out', 'consult'].find((name) => see(`[data-pay-list="${name}"]`))
    if (!way) return
    const { id = '' } = see(`[data-pay-list="${way}"]`)?.dataset ?? {}
    const { exceptions } = (await house.ask('GET /api/payments/exceptions')) as unknown as {
      exceptions: PaymentException[]
    }
    const row = exceptions.find((one) => one.id === id)
    const amount = row?.attempt?.amount ?? 0
    const table = row?.table ?? house.ownerOf(amount, row?.attemptId)
    const button = (name: string) => `[data-pay-list="${name}"][data-id="${id}"]`
    const notes = sum(row?.came ?? [], (came) => (came.methodId === 'cash' ? came.amount : 0))
    const backs = ['pay-out', 'pay-rest'].map(button).filter((one) => see(one))
    const owed = backs.find((one) => !house.isOnReceipt(row?.attemptId ?? id, amountIn(read(one)) - notes))
    if (way === 'pay-out' && !owed) {
      // A cashier leaves it to the manager, and cash beside a slip to the till whose drawer has it.
      if (notes || !(await tap(button('resolve')))) return
      await tap('[data-pay-resolution="allocated"]')
      await type('#pay-resolve-sheet [name="note"]', 'On its receipt')
      await confirm('#pay-resolve-sheet [type=submit]')
    } else if (owed) await paysOut(table, owed)
    else await tap(button(way))
  }
}
