import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { listedTotal } from '../../shared/receipts/receipt-lists.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import { saleTipTotal } from '../../shared/sale/tips.ts'
import { openTotal } from '../../shared/tickets/open-total.ts'
import { paidSoFar } from '../../shared/tickets/ticket-shares.ts'
import { currentOrderId, isBasketUnchanged } from '../client/basket.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import { lacksShift } from '../client/money-shift.ts'
import { chooseCategory, keepSheetOpen, searchFor } from '../client/on-screen.ts'
import { syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import type { MoneyInHand } from '../payments/money-in-hand.ts'
import type { Basket } from '../till/basket.ts'
import { afterPaint } from '../ui/after-paint.ts'
import { closedTicketText } from '../ui/order-state.ts'
import { createDrawer, type DrawerDeps } from './drawer.ts'
import { payDue, setHeld, shareChange, shareRefund, tipAmount } from './pay-amounts.ts'
import type { PayRows } from './pay-rows.ts'
import {
  type CheckoutSheet,
  findIncompleteRow,
  findProvider,
  isManualQris,
  isPaidElsewhere,
  isReceived,
  isSeen,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
  sharesToTake,
} from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { payFigures } from './rehearsal.ts'
import { paymentInput } from './sale-data.ts'
import { createSaleRehearsal, type RehearsalClient } from './sale-rehearsal.ts'
import { savedTicket } from './ticket-shares.ts'

/** Completes the sale of the payment sheet, or books its payments as shares of a table. */

export type CompletionClient = RehearsalClient &
  Pick<Client, 'can' | 'render' | 'closeModal' | 'toast' | 'showError' | 'sync'>

export interface PaidSale {
  paid: number
  change: number
  sale: SaleRow
  /** The ticket that the sale closed. */
  table: { id: string | null; name: string }
}

/** Follows the payment, as the customer display does. */
export interface PaymentWatcher {
  /** Called when a payment is opened, changed or closed. */
  update(): void
  paid(sale: PaidSale): void
}

export interface CompletionDeps extends DrawerDeps {
  /** Received payments that aren't on a receipt yet. */
  inHand: Pick<MoneyInHand, 'recordSeen' | 'clearPayment' | 'currentRows' | 'bookPayments'>
  basket: Pick<Basket, 'salePayload' | 'basketPriceTime' | 'catalogState' | 'renewCatalog' | 'offerChanges' | 'sellTo'>
  resetBasket(): void
  /** Opens a shift, and then calls `then`. */
  openShift(then: () => unknown): unknown
  /** Shows the choices if another till changed the ticket. Returns false for any other error. */
  settleConflict(error: unknown): boolean
  showReceipt(id: string, result: { change: number }): unknown
  printSale(id: string): unknown
  watchers(): readonly PaymentWatcher[]
  /** Books these payments as shares of an open ticket, and returns their total. */
  takeShares(session: PaySession, rows: readonly PayRow[]): Promise<number>
  view: PayView
}

interface CompletedSheet extends CheckoutSheet, PayRows {
  /** Reopens the payment with the money that was received. */
  checkout(): void
  /** Ends the session. */
  end(): void
  /** Returns false if the prices expired and the total changed. */
  checkPrice(): boolean
  /** Shows the QRIS code of a payment, and calls `then` once the cashier has confirmed the money. */
  showQris(session: PaySession, row: PayRow, then: () => unknown): void
}

type SelectRows = (session: PaySession) => readonly PayRow[]
const allRows: SelectRows = ({ rows }) => rows

export function createCompletion(client: CompletionClient, deps: CompletionDeps, sheet: CompletedSheet) {
  const { page } = client
  const { view } = deps
  const autoDrawer = createDrawer(client, deps)
  const { nextNumber, excessText, buildSaleData, withApproval, refusal, rehearse } = createSaleRehearsal(
    client,
    deps.basket,
  )
  /** Sessions that are being submitted, to ignore a second tap. */
  const submitting = new WeakSet<PaySession>()
  /** Sessions whose cashier was asked about a lower price. Only once, since a card may have paid the earlier one. */
  const askedSessions = new WeakSet<PaySession>()

  async function runOnce(work: (session: PaySession) => Promise<void>): Promise<void> {
    const session = sheet.session()
    if (!session || submitting.has(session)) return
    submitting.add(session)
    try {
      await work(session)
    } finally {
      submitting.delete(session)
    }
  }

  /**
   * Returns the function that collects a payment, by its provider or the shop's own code. Undefined for cash and
   * received money.
   */
  function findCollector(session: PaySession, row: PayRow): ((then?: () => Promise<unknown>) => unknown) | undefined {
    const method = row.amount > 0 && !isReceived(row) && rowMethod(session, row)
    const provider = method && findProvider(session.extras, method)
    if (provider) return (then) => provider.collect(row, session, then)
    if (!method || !isManualQris(method)) return undefined
    return (then) => {
      sheet.setPayRow(row.id)
      sheet.showQris(session, row, then ?? view.submit)
    }
  }

  /**
   * Finds the payment to collect next, and limits it to what is due. Providers come first: if one refuses, the guest
   * can still choose another method.
   */
  function nextToCollect(session: PaySession, rows: readonly PayRow[]): PayRow | undefined {
    const waiting = rows.filter((row) => findCollector(session, row))
    const next = waiting.find((row) => !isManualQris(rowMethod(session, row))) ?? waiting[0]
    if (next) sheet.limitToDue(next)
    return next
  }

  /** Updates the shares that colleagues took or refunded. Returns true if the amount due changed. */
  function updateShares(session: PaySession): boolean {
    const current = paidSoFar(client.state, page.currentTicket, session.basket, session.priced.sale.lines)
    const { held } = current
    // A refused share returns as a row of this sheet, even if a colleague took the same amount.
    const rows = deps.inHand.currentRows(session)
    if (held === session.held && rows.length <= session.rows.length) return false
    setHeld(session, { ...current, rows })
    sheet.show(session)
    // A refund is shown by the sheet itself.
    const due = client.money(payDue(session))
    if (!shareRefund(session)) client.toast(t('ticketPay.summary', { paid: client.money(held), due }))
    return true
  }

  /** Compares revisions. If the ticket has a version, the engine compares that when it books the sale. */
  function isTicketCurrent(): boolean {
    const { currentTicket, ticketRevision, ticketVersion } = page
    const ticket = findById(client.state.tickets, currentTicket)
    if (!ticket || ticketRevision === null || (ticket.version && ticketVersion)) return true
    return (ticket.revision ?? 0) === ticketRevision
  }

  /**
   * True if others made these dishes cheaper since the order was opened here, for example by a discount. The guests
   * would pay too much.
   */
  function hasBecomeCheaper({ basket, rows, priced, pricedAt }: PaySession): boolean {
    const ticket = findById(client.state.tickets, page.currentTicket)
    const isChanged = ticket !== undefined && (ticket.revision ?? 0) !== page.ticketRevision
    if (!isChanged || !isBasketUnchanged(page) || rows.some(isReceived)) return false
    // Dishes that were added since stay open.
    const lines = ticket.lines.filter(({ id }) => basket.some((line) => line.id === id))
    const total = openTotal(deps.basket.catalogState(), { ...ticket, lines }, page.activeStore, pricedAt)
    return total < priced.sale.total
  }

  /** False if others paid a share, which must be read first. Received money is booked all the same. */
  function canCollect(session: PaySession, selectRows: SelectRows = allRows): boolean {
    if (!updateShares(session)) return true
    const rows = selectRows(session)
    return rows.length > 0 && rows.every(isReceived) && !shareRefund(session)
  }

  /**
   * Syncs and updates the sheet. Returns false if it then shows something that must be read before money is collected,
   * and throws if the order was paid elsewhere. `selectRows` names the payments that are being confirmed.
   */
  async function syncSheet(session: PaySession, selectRows: SelectRows = allRows): Promise<boolean> {
    // A colleague may have closed the shift between two guests' payments.
    const isPartlyPaid = session.rows.some(isReceived) && !session.rows.every(isReceived)
    await keepSheetOpen(page, async () => {
      if (isPartlyPaid && !currentOrderId(page)) await syncBriefly(client)
      for (const extra of session.extras) await extra.checkOthers?.(session, selectRows(session))
    })
    assertStillOwed(session)
    // The shift was closed before this money was received.
    if (session.rows.some(isReceived) && lacksShift(client)) {
      deps.openShift(sheet.checkout)
      return false
    }
    if (sheet.session() !== session || !sheet.checkPrice()) return false
    const isCheaper = !askedSessions.has(session) && hasBecomeCheaper(session)
    if (isCheaper) askedSessions.add(session)
    if ((isCheaper || !isTicketCurrent()) && deps.settleConflict({ code: 'TICKET_REVISION_CONFLICT' })) return false
    return canCollect(session, selectRows)
  }

  /** Tries the sale. Returns false or throws like `syncSheet`, since others may pay while a manager approves the sale. */
  async function approveSale(session: PaySession, options?: CommandOptions, selectRows?: SelectRows): Promise<boolean> {
    await rehearse(session, options)
    assertStillOwed(session)
    return canCollect(session, selectRows)
  }

  /** Selects the first row that lacks something, and throws what it lacks. */
  function assertComplete(session: PaySession, rows: readonly PayRow[]): void {
    const gap = findIncompleteRow(session, rows)
    if (!gap) return
    sheet.setPayRow(gap.row.id)
    throw new Error(gap.why)
  }

  /** Collects the next payment or, once all money is received, makes the sale. */
  async function collectNextOrComplete(session: PaySession): Promise<void> {
    if (page.basket !== session.basket) throw new Error(t('sync.basketEnded'))
    if (!(await syncSheet(session))) return
    if (session.rows.some((row) => !(row.amount >= 0 && row.amount < Number.POSITIVE_INFINITY))) {
      throw new Error(t('checkout.positive'))
    }
    const nextRow = nextToCollect(session, session.rows)
    // Payments that aren't collected yet may lack what follows them, such as a photo of the slip.
    const collected = session.rows.filter((row) => !findCollector(session, row))
    assertComplete(session, collected)
    if (payFigures(session).remaining > 0) throw new Error(t('checkout.insufficient'))
    const excess = excessText(session)
    if (excess) throw new Error(excess)
    const options: CommandOptions = {}
    for (const extra of session.extras) {
      const answer = extra.confirmSale ? await extra.confirmSale(session) : {}
      if (!answer) return
      Object.assign(options, answer)
    }
    if (nextRow) {
      if (await approveSale(session, options)) findCollector(session, nextRow)?.()
      return
    }
    await client.command('sale.complete', buildSaleData(session), withApproval(session, options))
    await finish(session)
  }

  /** Tells who paid or closed the order elsewhere. Empty while its guests still owe here. */
  function paidElsewhereText(session: PaySession): string {
    if (!isPaidElsewhere(client, session)) return ''
    return `${closedTicketText(client.state, page.currentTicket, page.pendingTicketName)} ${t('ticketPay.takeNone')}`
  }

  function assertStillOwed(session: PaySession): void {
    const text = paidElsewhereText(session)
    if (text) throw new Error(text)
  }

  /** Shows after each sync what others did to this order, perhaps before the guest pays. */
  function showChanges(): void {
    const session = sheet.session()
    if (!session) return
    const text = paidElsewhereText(session)
    // The amount due stays unchanged while a guest is scanning a code.
    if (!text && !submitting.has(session) && !view.isCollecting()) updateShares(session)
    if (!text) return
    view.showRefusal(text)
    // The code that a guest is about to scan lies over the sheet.
    view.showQrisRefusal(text)
    // Another window of this device may have booked this money as a share of the closed table.
    const rows = deps.inHand.currentRows(session)
    const isSame = rows.length === session.rows.length
    session.rows = rows
    if (isSame) sheet.paint()
    else sheet.drawRows()
  }

  /** If others have paid the order, lists the money received here as a refusal, from where it is refunded. */
  async function moveToRefusals(session: PaySession): Promise<void> {
    await deps.inHand.bookPayments(true)
    session.rows = deps.inHand.currentRows(session)
    if (session.rows.some(isReceived)) return sheet.drawRows()
    client.closeModal()
    // Then tells what to give back. The banner waits if dishes that were ordered since are still in the basket.
    void client.sync(false)
  }

  /** Submits the sheet, and throws what it lacks. */
  const complete = () =>
    runOnce(async (session) => {
      if (session.isOver && !session.rows.some(isReceived)) return client.closeModal()
      if (session.isOver && session.rows.some(isSeen)) return moveToRefusals(session)
      try {
        await collectNextOrComplete(session)
      } catch (error) {
        if (!deps.settleConflict(error)) throw error
      }
    })

  function showFailure(error: unknown): void {
    if (!view.showRefusal(client.errorText(error))) client.showError(error)
  }

  /** Submits the sheet, and shows errors in it. */
  const confirm = () => complete().catch(showFailure)

  /** Prepares the till for the next customer. */
  function endPayment(): void {
    sheet.end()
    deps.resetBasket()
    searchFor(page, '')
    chooseCategory(page, 'all')
    client.closeModal()
  }

  /** Tips of shares are stored only with payments that a cashier confirmed, and only by our own server. */
  const losesTip = (session: PaySession, row: PayRow) =>
    (client.state.thirdParty || !isSeen(row)) && tipAmount(session, row) > 0

  /** Books the entered payments as shares. The ticket stays open for the other guests. */
  const payPart = () =>
    runOnce(async (session) => {
      if (sharesToTake(session).some((row) => losesTip(session, row))) throw new Error(t('tip.notOnShare'))
      if (sharesToTake(session).some((row) => paidAheadFor(session, row))) throw new Error(t('ticketPay.paidAhead'))
      const { held } = session
      try {
        if (!(await syncSheet(session, sharesToTake))) return
        // Before a manager approves a discount that can't be taken along yet.
        if (sharesToTake(session).length) savedTicket(client)
        // Checked before the first share: after it, the price can't change any more.
        if (!(await approveSale(session, {}, sharesToTake))) return
        const shares = sharesToTake(session)
        if (!shares.length) {
          view.focusAmount(session.activeId)
          throw new Error(t('ticketPay.howMuch'))
        }
        savedTicket(client)
        const nextRow = nextToCollect(session, shares)
        if (nextRow) {
          findCollector(session, nextRow)?.(payPart)
          return
        }
        if (!client.state.thirdParty) assertComplete(session, shares)
        // Computed first, since the sheet that shows it closes.
        const change = sum(shares, (row) => shareChange(session, row))
        const amount = client.money(await deps.takeShares(session, shares))
        endPayment()
        client.render()
        const changeText = change > 0 && `${t('checkout.change')} ${client.money(change)}`
        client.toast([changeText, t('ticketPay.done', { amount })].filter(Boolean).join(' · '))
      } catch (error) {
        if (session.held !== held) sheet.show(session)
        else sheet.drawRows()
        throw error
      }
    })

  /**
   * Books a guest's QRIS payment as a share of the table at once, so that the others can pay at any till. If the shop
   * requires a photo, it is booked after that.
   */
  async function bookShare(row: PayRow): Promise<void> {
    if (!page.currentTicket) return
    await runOnce(async (session) => {
      const losesPhoto = client.state.thirdParty && paymentInput(session, row).proof
      if (losesTip(session, row) || losesPhoto || findIncompleteRow(session, [row])) return
      try {
        await deps.takeShares(session, [row])
        sheet.show(session)
      } catch {
        // If the order isn't saved or can't be split, the money stays with this sheet.
        sheet.paint()
      }
    })
  }

  /** Finishes a recorded sale. Errors from here on are shown, but don't change the sale. */
  async function finish({ saleId, printReceipt }: PaySession): Promise<void> {
    const { state } = client
    const sale = rowById(state.sales, saleId) as SaleRow
    const { change = 0, surcharge = 0, rounding = 0 } = sale
    const paid = listedTotal(sale) + surcharge + rounding + saleTipTotal(state, sale)
    const table = { id: page.currentTicket, name: page.pendingTicketName }
    for (const watcher of deps.watchers()) watcher.paid({ paid, change, sale, table })
    endPayment()
    // Draws the change first, and the rest of the page after it.
    afterPaint(client.render)
    try {
      await deps.showReceipt(saleId, { change })
      await autoDrawer('sale', saleId)
      if (printReceipt) await deps.printSale(saleId)
    } catch (error) {
      showFailure(error)
    }
  }

  return { nextNumber, autoDrawer, syncSheet, complete, confirm, payPart, bookShare, showChanges, refusal, approveSale }
}

export type Completion = ReturnType<typeof createCompletion>
