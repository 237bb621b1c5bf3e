/*
 * Drives a till through three ways of giving money back and notes in the guests' and drawer's
 * records what each one moved. Each way opens a list or sheet, reads amounts and ids from the
 * screen or the client's state, taps a button, and books the result against a table. Tables come
 * from the ids in `house.tables`, or are guessed from an amount where no id or name fits. Sheets
 * are closed first, so that each step begins from the bare till.
 */
import type { Dice } from '../../shared/testing/random-day.ts'
import { isSettled } from '../../web/device/envelope.ts'
import { moneyTaken } from '../../web/device/refused/refused-money.ts'
import { elementText, parseAmount } from './hand.ts'
import type { House } from './house.ts'
import type { Payments } from './payments.ts'
import { METHODS_BY_NAME } from './shop.ts'
import type { TableService } from './tables.ts'
import { SUBMIT, type TillUser } from './till-user.ts'

/**
 * Refunds: of sales, and of money in the tills' lists of refused changes and payment exceptions. People follow what the
 * screen says.
 */

export function createRefunds(house: House, cashier: TillUser & TableService & Payments) {
  const { guests } = house
  const { page, tap, type, readText, find, log, clearBasket, goTo, closeSheets, bookMoney, payOut, recordRefund } =
    cashier

  /** Refunds all or a part of a sale, or voids it. */
  async function refundSale(draw: Dice): Promise<void> {
    if (!(await clearBasket())) return
    await goTo('sales')
    const sale = draw.pick(page().client.state.sales.filter(({ type }) => type === 'SALE'))
    if (!sale || !(await tap(`[data-action="receipt"][data-id="${sale.id}"]`))) return
    // Sales that were entered wrongly are voided.
    const isUndone = draw.chance(0.3) && (await tap('[data-action="void-sale"]'))
    // A voided sale skips the choice of quantities. Otherwise half of the refunds take everything,
    // and the rest one piece of the first line.
    if (isUndone || (await tap('[data-action="refund-sale"]'))) {
      if (!isUndone && draw.chance(0.5)) await tap('[data-action="refund-all"]')
      else if (!isUndone) await type('#modal-form [name="refund-0"]', 1)
      // Read once the quantities are set and while the sheet is still open, since `recordRefund`
      // takes its amounts from this text, method by method.
      const refundText = readText('[data-refund-back]')
      log(`refunds ${sale.id}: ${refundText}`)
      if (await bookMoney()) {
        recordRefund(house.tables.get(sale.id) ?? '?', refundText, sale.customerId)
        house.coverage.add(isUndone ? 'undone' : 'refunded')
      }
    }
    await closeSheets()
  }

  /** Uses the buttons that the till offers for refused changes. With `isAgain`, they are kept as refused. */
  async function settleRefusals(isAgain: boolean): Promise<void> {
    // The loop walks the array of its first call, so a change refused while it runs waits for the
    // next call.
    const openRefusals = () => page().client.envelope?.rejected?.filter((row) => !isSettled(row)) ?? []
    for (const row of openRefusals()) {
      const { id, command, part } = row
      await closeSheets()
      await tap('[data-action="sync-status"]')
      log(`reads of refusals: ${readText('#modal-root .modal')}`)
      const button = (name: string) => `[data-action="sync-${name}"][data-id="${id}"]`
      const box = elementText(find(button('money-resolve'))?.closest('.money-box') ?? null)
      const [amountTaken, amountGiven] = ['taken', 'given back'].map((how) =>
        parseAmount(new RegExp(`Money ${how}: (Rp [\\d.]+)`).exec(box)?.[1] ?? ''),
      ) as [number, number]
      const { ticketId, saleId, customerId, id: rowId } = command.data
      // The first id with a known table wins, so the order matters: the row's own id, then sale,
      // ticket, part and customer.
      const knownId = [rowId, saleId, ticketId, part?.ticketId, customerId].find((candidate) =>
        house.tables.has(String(candidate)),
      )
      const table = house.tables.get(String(knownId)) ?? guests.findTableByAmount(amountTaken || amountGiven)
      if (find(button('money-cash'))) await payOut(table, button('money-cash'))
      else if (await tap(`${button('money-resolve')}[data-how="returned"]`)) {
        // The cash lies in the drawer that the list names. If a refund was refused, the guest pays it again the same way.
        const { cash = 0, shiftId } = moneyTaken(row) ?? {}
        // `cash` is negative where cash was given back: of 50,000 given with `cash` at -20,000,
        // 30,000 went by other means, and 20,000 is noted as cash below. Where nothing was given
        // back, this stays 0 and the whole amount taken leaves as cash.
        const cashlessAmount = amountGiven && amountGiven + cash
        guests.recordPayment(table, guests.findCashlessMethod(cashlessAmount), cashlessAmount)
        guests.recordPayment(table, 'cash', amountGiven - cashlessAmount - amountTaken, shiftId)
      } else {
        const buttonNames = isAgain ? ['keep'] : ['retry', 'approve', 'resign', 'keep']
        // Taps the first of these that the till shows for this row, so "keep" is the last resort.
        await tap(button(buttonNames.find((name) => find(button(name))) ?? ''))
        await tap(SUBMIT)
      }
    }
    await closeSheets()
  }

  /** Returns money without a receipt to its guests. */
  async function settleExceptions(): Promise<void> {
    // Each round handles one entry and opens the list anew. The limit ends the loop even if
    // entries never leave the list.
    for (let attempt = 0; attempt < 12; attempt++) {
      await closeSheets()
      if (!(await tap('[data-action="pay-exceptions"]'))) return
      await house.clock.pause(500)
      log(`reads the list: ${readText('#pay-exceptions-sheet')}`)
      const button = find('[data-pay-list="send-back"], [data-pay-list="pay-out"]')
      const row = elementText(button?.closest('.left-ways')?.previousElementSibling ?? null)
      const refundAmount = parseAmount(elementText(button ?? null))
      // The method's name runs straight into the table's: "EDCB2 · " gives "B2". The guess by
      // amount is made only if the text doesn't match.
      const [, table = guests.findTableByAmount(refundAmount)] =
        new RegExp(`^(?:${Object.keys(METHODS_BY_NAME).join('|')})([A-Z]\\w*) · `).exec(row) ?? []
      const { payList, id } = button?.dataset ?? {}
      const buttonSelector = `[data-pay-list="${payList}"][data-id="${id}"]`
      // `payOut` notes its own cash, so only money sent back to a card is recorded here. With no
      // button left, the selector finds nothing, and the list is consulted or left.
      if (payList === 'pay-out') await payOut(table, buttonSelector)
      else if (await tap(buttonSelector)) guests.recordPayment(table, 'terminal', -refundAmount)
      else if (!(await tap('[data-pay-list="consult"]'))) return
    }
  }
  return { refundSale, settleRefusals, settleExceptions }
}
