import { sum } from '../../shared/core/money.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { elementText, parseAmount } from './hand.ts'
import type { House } from './house.ts'
import { METHODS_BY_NAME, MONEY_METHODS } from './shop.ts'
import type { TableService } from './tables.ts'
import { SUBMIT, type TillUser } from './till-user.ts'

/** Payments at a till, as guests choose them. */

const SECOND = 1_000
const MAX_PAYMENTS = 6
const ACTIVE_ROW = '.payment-row.active'
const SHARE_BUTTON = '[data-action="pay-part"]'
const WAITING_SCREEN = '.pay-screen, #qris-screen'

export function createPayments(house: House, cashier: TillUser & TableService) {
  const { clock, guests, request } = house
  const { page, find, tap, type, readText, readAmount, log } = cashier
  const isPaymentOpen = () => find(`#payment-rows, ${WAITING_SCREEN}`) !== undefined

  // ---------- what the sheet shows ----------

  const readPaymentRows = () =>
    [...page().document.querySelectorAll<HTMLElement>('#payment-rows .payment-row')].map((row) => {
      const field = row.querySelector<HTMLInputElement>('[name="amount"]')
      return {
        id: row.dataset.row ?? '',
        method: row.querySelector<HTMLInputElement>('[name="methodId"]')?.value ?? '',
        amount: Number(field?.value),
        /** Shown beside the row if several guests pay. */
        change: parseAmount(elementText(row.querySelector('.payment-note .is-ok'))),
        isReceived: field?.readOnly === true,
        isActive: row.matches('.active'),
      }
    })
  type Row = ReturnType<typeof readPaymentRows>[number]
  const isUnpaidMoney = ({ method, isReceived }: Row) => !isReceived && MONEY_METHODS.includes(method)
  const readTip = () => Number(find('[data-action="pay-tip"][aria-pressed="true"]')?.dataset.id ?? 0)

  /** Cash that the rows take, less the change. */
  function readCash(rows: readonly Row[]): number {
    const notes = sum(rows, (row) => (row.method === 'cash' ? row.amount : 0))
    return (
      notes &&
      notes -
        Math.max(
          readAmount('.pay-change'),
          sum(rows, (row) => row.change),
        )
    )
  }

  // ---------- one guest ----------

  /**
   * Sets the method of the active row, and a part of its amount if `fraction` is below 1. For a card, types the number
   * of its slip.
   */
  async function choosePayment(method: string, table: string, fraction = 1): Promise<void> {
    const { row } = find(ACTIVE_ROW)?.dataset ?? {}
    const [field, slip] = [`[data-row="${row}"] [name="amount"]`, `[data-row="${row}"] [data-edc]`]
    await tap(`.method[data-id="${method}"]`)
    const readRowAmount = () => Number(find(field)?.value)
    if (fraction < 1) await type(field, Math.round((readRowAmount() * fraction) / SECOND) * SECOND)
    // Nothing is left to pay if others have paid the bill already.
    if (method !== 'card' || !find(slip) || !readRowAmount()) return
    guests.recordPayment(table, method, readRowAmount() + readTip())
    await type(slip, house.nextSlip())
  }

  /** A guest scans the shop's own code, and the cashier confirms that the money came. Returns the amount. */
  async function payByQris(table: string, draw: Dice): Promise<number> {
    await clock.pause(draw.below(20) * SECOND)
    const qrisAmount = readAmount('#qris-screen .qris-amount')
    guests.recordPayment(table, 'qris', qrisAmount)
    await type('#qris-screen [name="qrisReference"]', house.nextSlip())
    if (find('#qris-screen [name="qrisVerified"]')?.checked === false) await tap('#qris-screen [name="qrisVerified"]')
    await cashier.confirm('#qris-screen [data-action="qris-confirm"]')
    return qrisAmount
  }

  /** The guest holds a card to the terminal after a while, and the till learns of it. Returns the amount that came. */
  async function payAtTerminal(table: string, draw: Dice): Promise<number> {
    await clock.pause(draw.below(draw.chance(0.3) ? 90 : 8) * SECOND)
    const { transactions } = await request('GET /api/provider/transactions')
    const facts = readText('.pay-facts')
    const transaction = (transactions as Array<{ id: string; amount: number; state: string }>).find(
      ({ id, state }) => state === 'awaiting_customer' && facts.includes(id),
    )
    if (transaction) {
      await request(`POST /api/provider/transactions/${transaction.id}`, { deed: 'pay' })
      house.tables.set(transaction.id, table)
      guests.recordPayment(table, 'terminal', transaction.amount)
    }
    for (let second = 0; second < 600 && find('.pay-screen') && !find('[data-pay-attempt="retry"]'); second++)
      await clock.pause(SECOND)
    await tap('[data-pay-attempt="retry"]')
    return transaction?.amount ?? 0
  }

  // ---------- a whole bill ----------

  /** Divides the bill into equal parts, or by dishes. */
  async function splitBill(mode: string): Promise<void> {
    if (!(await tap('[data-action="split-open"]'))) return
    await tap(`#split-sheet [data-action="split-mode"][data-id="${mode}"]`)
    await tap(`#split-sheet [data-action="${mode === 'items' ? 'split-step' : 'split-count'}"][data-step="1"]`)
    await tap('[data-action="split-apply"]')
    await tap('[data-action="split-back"]')
    house.coverage.add(`divided by ${mode}`)
  }

  /** True also if the shop refused the sale, since its money has come all the same. */
  function isSold(saleId: string): boolean {
    const { state, envelope } = page().client
    const refused = envelope?.rejected?.map(({ command }) => command.data) ?? []
    return [...state.sales, ...refused].some(({ id }) => id === saleId)
  }

  /** Confirms the payment of the bill, or of one guest's share, and notes the money. */
  async function confirmPayment(table: string, draw: Dice, isShare = false): Promise<void> {
    const rows = readPaymentRows()
    // "Pay a share" adds up all rows so far, also those whose money came by card or code.
    let cash = isShare
      ? readAmount('#pay-share') - sum(rows, (row) => (row.isReceived ? row.amount : 0))
      : readCash(rows)
    const { customerId, saleId } = page().client.page
    log(
      `${isShare ? `takes a share of ${readText('#pay-share')}` : `confirms ${readText(SUBMIT)}`}: ${JSON.stringify(rows)}`,
    )
    const isBooked = await cashier.bookMoney(async () => {
      if (!find('#qris-screen')) await cashier.confirm(isShare ? SHARE_BUTTON : SUBMIT)
      for (let screen = 0; screen < 3 && find(WAITING_SCREEN); screen++) {
        const received = await (find('#qris-screen') ? payByQris(table, draw) : payAtTerminal(table, draw))
        if (isShare) cash = Math.max(0, cash - received)
      }
    })
    log(`reads: ${readText('#toasts')} ${readText('#modal-root .modal').slice(0, 200)}`)
    // An open sheet means that the share was refused, even if something else was booked meanwhile.
    if (!isBooked || (isShare ? isPaymentOpen() : !isSold(saleId))) return
    cashier.recordCash(table, cash)
    for (const { method, amount } of rows)
      if (!MONEY_METHODS.includes(method)) guests.changeBalance(`${method} ${customerId}`, -amount)
  }

  /** Takes one payment of a table: a share or the whole bill, by a random method unless one is required. */
  async function takePayment(table: string, draw: Dice, requiredMethod?: string): Promise<void> {
    if (find('#qris-screen') || !readPaymentRows().some(isUnpaidMoney)) return confirmPayment(table, draw)
    const method = requiredMethod ?? draw.pick(MONEY_METHODS)
    const mode = requiredMethod ? '' : draw.pick(['', '', 'part', 'equal', 'items'])
    log(`takes ${method} of ${table} ${mode}: ${readText('.pay-headline')}`)
    if (mode === 'equal' || mode === 'items') await splitBill(mode)
    if (!mode && method !== 'terminal' && draw.chance(0.3) && (await tap('[data-action="pay-tip"]:not([data-id="0"])')))
      house.coverage.add('tip')
    await choosePayment(method, table, mode === 'part' ? 0.5 : 1)
    const isShare = mode !== '' && find(SHARE_BUTTON) !== undefined && draw.chance(0.6)
    if (!isShare) await chooseOtherPayments(table, draw)
    await confirmPayment(table, draw, isShare)
  }
  /** Chooses how the remaining guests pay their shares. */
  async function chooseOtherPayments(table: string, draw: Dice): Promise<void> {
    if (readAmount('.pay-left')) await tap('[data-action="add-payment"]')
    for (const { id, method, isActive } of readPaymentRows().filter(isUnpaidMoney)) {
      // A card whose slip is missing isn't chosen yet: the split gave it the method of the first guest.
      if (isActive && method !== 'card') continue
      await tap(`[data-action="pay-row"][data-id="${id}"]`)
      await choosePayment(draw.pick(['cash', 'card']), table)
    }
  }

  /** Opens a sheet by the button, and gives its amount back in cash. */
  async function payOut(table: string, button: string): Promise<void> {
    if (!(await tap(button))) return
    const refundAmount = Number(find('#modal-form [name="amount"]')?.value ?? 0)
    const isBooked = await cashier.bookMoney()
    // The till may have sent the refused payment again, which looks as if it had booked money.
    const isDenied = readText('#modal-root').includes('Hand out nothing here')
    // Without an open shift, nothing is booked in a drawer.
    if (!isDenied && (isBooked || readText('#toasts').includes('Cash movement recorded')))
      cashier.recordCash(table, -refundAmount)
    else log(`could not pay out: ${readText('#modal-root .modal')} ${readText('#toasts')}`)
  }

  /** Notes a refund as a sheet lists it, method by method: also to a card, a balance or an account. */
  function recordRefund(table: string, refundText: string, customerId?: string | null): void {
    const { valueMethods } = house.shop
    const names = [...Object.keys(METHODS_BY_NAME), ...valueMethods.keys()].join('|')
    for (const [, name = '', text = ''] of refundText.matchAll(
      new RegExp(`(${names}) ?(?:\\(.*?\\))? ?(Rp [\\d.]+)`, 'g'),
    )) {
      const [method, refundAmount] = [METHODS_BY_NAME[name], parseAmount(text)]
      if (method === 'cash') cashier.recordCash(table, -refundAmount, refundText)
      else if (method) guests.recordPayment(table, method, -refundAmount)
      else guests.changeBalance(`${valueMethods.get(name)} ${customerId}`, refundAmount)
    }
  }
  /** If more was paid than the bill is now, the sheet asks to refund a share first. */
  async function refundShare(table: string): Promise<void> {
    if (!readText(SUBMIT).includes('back first') || !(await tap('[data-action="ticket-part-refund"]'))) return
    const refundText = readText('#modal-root .refund-back')
    log(`gives a share back: ${refundText}`)
    if (await cashier.bookMoney()) recordRefund(table, refundText)
  }

  async function openPayment(): Promise<void> {
    await cashier.confirm('[data-action="checkout"]')
    for (const answer of house.shop.paymentQuestions) await answer(cashier)
  }
  /** Takes payments until the bill is paid, or gives up after some. */
  async function settleBill(table: string, draw: Dice, requiredMethod?: string): Promise<void> {
    await openPayment()
    for (let count = 0; count < MAX_PAYMENTS && isPaymentOpen(); count++) {
      house.tables.set(page().client.page.saleId, table)
      await payOut(table, '[data-action="pay-back-cash"]')
      // Usually the payment of the bill returns the rest by itself.
      if (count > 1) await refundShare(table)
      if (isPaymentOpen()) await takePayment(table, draw, requiredMethod)
    }
    await cashier.closeSheets()
  }
  async function charge({ id, name = id }: Ticket, draw: Dice): Promise<void> {
    if (await cashier.openTicket(id)) await settleBill(name, draw)
  }
  /** Takes most of the bill from a single guest, who leaves. */
  async function payLargeShare({ id, name = id }: Ticket, draw: Dice): Promise<void> {
    if (!(await cashier.openTicket(id))) return
    await openPayment()
    await choosePayment('cash', name, 0.8)
    await confirmPayment(name, draw, true)
    await cashier.closeSheets()
  }
  async function sellTakeaway(draw: Dice, customerId = '', requiredMethod?: string): Promise<void> {
    if (!(await cashier.clearBasket())) return
    const party = house.nextTable()
    await cashier.addDishes(party, draw)
    if (customerId) await cashier.chooseCustomer(customerId)
    await settleBill(party, draw, requiredMethod)
  }
  /**
   * Signs in the till's own person, and saves the open basket. If it can't be saved, because it holds money, its guests
   * pay it.
   */
  async function finishBasket(draw: Dice): Promise<void> {
    await cashier.switchBack()
    if (await cashier.clearBasket()) return
    await settleBill(house.tables.get(page().client.page.saleId) ?? cashier.getCurrentTable(), draw)
  }
  /**
   * Confirms a sheet about money outside a sale, such as a deposit, a balance or a debt. With `sign` -1, the guest gets
   * it back.
   */
  async function confirmMoneySheet(party: string, method: string, sign: 1 | -1 = 1): Promise<boolean> {
    const sheetAmount = readAmount('#modal-form .submit-amount')
    log(`confirms ${readText(SUBMIT)} of ${party}, by ${method}`)
    const isBooked = await cashier.bookMoney()
    if (isBooked) guests.recordPayment(party, method, sign * sheetAmount, page().client.currentShift()?.id)
    await cashier.closeSheets()
    return isBooked
  }
  return {
    openPayment,
    settleBill,
    charge,
    payLargeShare,
    sellTakeaway,
    finishBasket,
    choosePayment,
    splitBill,
    payOut,
    recordRefund,
    confirmMoneySheet,
  }
}
export type Payments = ReturnType<typeof createPayments>
