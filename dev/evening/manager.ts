import { sum } from '../../shared/core/money.ts'
import type { PaymentException } from '../../shared/payments/rows.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Cashier } from './cashier.ts'
import { amountIn, words } from './hand.ts'
import type { House } from './house.ts'
import type { Paying } from './paying.ts'

/** When the guests have gone, people do what their tills and lists tell them about money. */

/** Guests come back with a receipt, and what they had goes back. */
export async function refund(
  house: House,
  { page, goTo, clear, leave, tap, read, amount, confirm, says }: Cashier,
  draw: Dice,
) {
  const sale = draw.pick(house.state().sales.filter(({ type }) => type === 'SALE'))
  await clear()
  await goTo('sales')
  if (!sale || !(await tap(`[data-action="receipt"][data-id="${sale.id}"]`))) return
  if (await tap('[data-action="refund-sale"]')) {
    await tap('[data-action="refund-all"]')
    const [all, ways] = [amount('[data-refund-total]'), read('[data-refund-back]')]
    const cash = sum([...ways.matchAll(/Cash ?(Rp [\d.]+)/g)], ([, back = '']) => amountIn(back))
    says(`refunds ${sale.id}: ${ways}`)
    await confirm()
    if (page().client.state.sales.some((row) => row.type === 'REFUND' && row.originalSaleId === sale.id)) {
      const [, of] = /drawer of (\w+)/.exec(ways) ?? []
      const drawer = page().client.state.shifts.find(({ staffId }) => staffId === of) ?? page().client.currentShift()
      house.guests.pay(house.partyOf(sale.id), 'cash', -cash, drawer?.id)
      house.guests.pay(house.partyOf(sale.id), 'refund', cash - all)
    }
  }
  await leave()
}

/** What a till offers for a change that the shop refused. */
export async function settleRefusals(house: House, cashier: Cashier, { paysOut }: Paying): Promise<void> {
  const { leave, tap, read, see, says, page } = cashier
  const rejected = () => page().client.envelope?.rejected ?? []
  for (const { id, command } of rejected()) {
    await leave()
    await tap('[data-action="sync-status"]')
    if (rejected().find((row) => row.id === id)?.resolution) continue
    const sheet = read('#modal-root .modal')
    says(`reads of refusals: ${sheet}`)
    const table = house.tableOf(command.data as unknown as SalePayload)
    const button = (name: string) => `[data-action="${name}"][data-id="${id}"]`
    // The same slip stands on a receipt by now: its guest had shown it elsewhere.
    const { payments = [command.data] } = command.data as { payments?: Array<{ reference?: unknown }> }
    const isShownAgain = payments.every(({ reference }) => reference && house.isBooked(String(reference)))
    if (isShownAgain && (await tap(`${button('sync-money-resolve')}[data-how="repaid"]`))) continue
    const box = words(see(button('sync-money-resolve'))?.closest('.money-box') ?? null)
    const amountAfter = (text: string) => amountIn(new RegExp(`${text} Rp ([\\d.]+)`).exec(box)?.[1] ?? '')
    if (see(button('sync-money-cash'))) {
      // What had come in cash lies in the drawer, uncounted.
      cashier.takesCash(table, -amountAfter('of which'))
      await paysOut(table, button('sync-money-cash'))
    } else if (await tap(`${button('sync-money-resolve')}[data-how="returned"]`)) {
      cashier.takesCash(table, -amountAfter('Money taken:'))
    } else {
      const does = ['sync-repaid', 'sync-retry', 'sync-approve', 'sync-resign'].find((name) => see(button(name)))
      if (does) await tap(button(does))
      await tap('#modal-form button[type=submit]')
    }
    await leave()
  }
}

/** Money without a receipt goes back to whose it is. */
export async function settleList(house: House, cashier: Cashier, { paysOut }: Paying): Promise<void> {
  const { guests, ask, fault } = house
  for (let turn = 0; turn < 12; turn++) {
    await cashier.leave()
    if (!(await cashier.tap('[data-action="pay-exceptions"]'))) return
    await house.clock.pause(500)
    cashier.says(`reads the list: ${cashier.read('#pay-exceptions-sheet')}`)
    const way = ['send-back', 'pay-out', 'consult', 'resolve'].find((name) => cashier.see(`[data-pay-list="${name}"]`))
    if (!way) return
    const { id = '' } = cashier.see(`[data-pay-list="${way}"]`)?.dataset ?? {}
    const { exceptions } = (await ask('GET /api/payments/exceptions')) as unknown as { exceptions: PaymentException[] }
    const row = exceptions.find((one) => one.id === id)
    const amount = row?.attempt?.amount ?? 0
    const table = row?.table ?? house.ownerOf(amount, row?.attemptId)
    const button = `[data-pay-list="${way}"][data-id="${id}"]`
    if (way === 'pay-out') await paysOut(table, button)
    else if (way !== 'send-back') return fault(`left to a person: ${row?.code}`, JSON.stringify(row))
    else if (await cashier.tap(button)) guests.pay(table, 'terminal back', -amount)
  }
}
