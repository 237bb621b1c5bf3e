import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { listedTotal } from '../../shared/receipts/receipt-lists.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import { saleTipTotal } from '../../shared/sale/tips.ts'
import { paidSoFar } from '../../shared/tickets/ticket-shares.ts'
import { orderAtHand } from '../client/basket.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import { hearOthers } from '../client/hear-others.ts'
import { lacksShift } from '../client/money-shift.ts'
import { chooseCategory, keepingSheet, searchFor } from '../client/on-screen.ts'
import { t } from '../i18n.ts'
import type { MoneyInHand } from '../payments/money-in-hand.ts'
import type { Basket } from '../till/basket.ts'
import { onceSeen } from '../ui/after-drawing.ts'
import { goneText } from '../ui/order-state.ts'
import { createDrawer, type DrawerDeps } from './drawer.ts'
import { givenBack, onTopOf, ownChange, payDue, setHeld } from './pay-amounts.ts'
import type { PayRows } from './pay-rows.ts'
import {
  firstGap,
  isManualQris,
  isPaidElsewhere,
  isSeen,
  isThere,
  type PayRow,
  type PaySession,
  paidAheadFor,
  providerOf,
  rowMethod,
  type ShownSheet,
  sharesAtHand,
} from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { payFigures } from './rehearsal.ts'
import { paymentInput } from './sale-data.ts'
import { savedTicket } from './ticket-shares.ts'
import { createTriedSale, type TryingClient } from './tried-sale.ts'

/** Makes the sale of an open payment sheet, or takes its payments as shares of a table. */

export type CompletionClient = TryingClient &
  Pick<Client, 'can' | 'render' | 'closeModal' | 'toast' | 'showError' | 'sync'>

export interface PaidSale {
  paid: number
  change: number
  sale: SaleRow
  /** The order that the sale closed. */
  table: { id: string | null; name: string }
}

/** Learns what the customer is asked for, and how the sale ended. */
export interface PaymentWatcher {
  /** A payment was opened, changed or closed. */
  update(): void
  paid(sale: PaidSale): void
}

export interface CompletionDeps extends DrawerDeps {
  /** Money that came and is on no receipt yet. */
  inHand: Pick<MoneyInHand, 'recordSeen' | 'clearPayment' | 'currentRows' | 'bookPayments'>
  basket: Pick<Basket, 'salePayload' | 'pricedAt' | 'catalogState' | 'sellTo'>
  resetBasket(): void
  /** Opens a shift, and goes on after it. */
  openShift(then: () => unknown): unknown
  /** Where another till changed the ticket meanwhile, shows how to go on; false for any other refusal. */
  settleConflict(error: unknown): boolean
  showReceipt(id: string, done: { change: number }): unknown
  printSale(id: string): unknown
  /** Whoever shows the customer what they pay. */
  watchers(): readonly PaymentWatcher[]
  /** Takes these payments as shares of an open ticket, one after the other. */
  takeShares(session: PaySession, rows: readonly PayRow[]): Promise<number>
  view: PayView
}

/** What completing a sale asks of the open sheet. */
interface CompletedSheet extends ShownSheet, PayRows {
  /** Opens the payment again, with the money that came. */
  checkout(): void
  /** Forgets the session: the next customer comes. */
  end(): void
  /** False where guests have to hear another sum, since the prices are no longer those of the sheet. */
  isCurrent(): boolean
  /** Shows the code of a payment, and goes on once its money was seen. */
  showQris(open: PaySession, row: PayRow, then: () => unknown): void
}

export function createCompletion(client: CompletionClient, deps: CompletionDeps, sheet: CompletedSheet) {
  const { page } = client
  const { view } = deps
  const autoDrawer = createDrawer(client, deps)
  const { nextNumber, overText, dataOf, approvedFor, refusal, rehearse } = createTriedSale(client, deps.basket)
  /** Sheets that are being confirmed: a second tap meanwhile does nothing. */
  const atWork = new WeakSet<PaySession>()

  async function once(work: (open: PaySession) => Promise<void>): Promise<void> {
    const open = sheet.session()
    if (!open || atWork.has(open)) return
    atWork.add(open)
    try {
      await work(open)
    } finally {
      atWork.delete(open)
    }
  }

  /** What asks for the money of a payment: its provider, or the shop's own code. Nothing does for cash, or once it has come. */
  function asking(open: PaySession, row: PayRow): ((then?: () => Promise<unknown>) => unknown) | undefined {
    const method = row.amount > 0 && !isThere(row) && rowMethod(open, row)
    const provider = method && providerOf(open.extras, method)
    if (provider) return (then) => provider.collect(row, open, then)
    if (!method || !isManualQris(method)) return undefined
    return (then) => {
      sheet.setPayRow(row.id)
      sheet.showQris(open, row, then ?? view.submit)
    }
  }

  /** The payment whose money is asked for next. Providers come first: what one refuses can still be paid another way. */
  function nextAsked(open: PaySession, rows: readonly PayRow[]): PayRow | undefined {
    const waiting = rows.filter((row) => asking(open, row))
    const next = waiting.find((row) => !isManualQris(rowMethod(open, row))) ?? waiting[0]
    if (next) sheet.keepToDue(next)
    return next
  }

  /** Follows the shares that a colleague took or gave back. True where the sheet now asks for another sum. */
  function followShares(open: PaySession): boolean {
    const now = paidSoFar(client.state, page.currentTicket, open.basket, open.priced.sale.lines)
    const { held } = now
    // A share that the shop refused is a payment of this sheet again, also where a colleague took as much.
    const rows = deps.inHand.currentRows(open)
    if (held === open.held && rows.length <= open.rows.length) return false
    setHeld(open, { ...now, rows })
    sheet.show(open)
    // The sheet itself says so where money goes back now.
    const due = client.money(payDue(open))
    if (!givenBack(open)) client.toast(t('ticketPay.summary', { paid: client.money(held), due }))
    return true
  }

  /**
   * Whether the ticket is as this till opened it, by its revision. Where it has a version, the engine compares that with the
   * sale.
   */
  function isAsOpened(): boolean {
    const { currentTicket, ticketRevision, ticketVersion } = page
    const ticket = findById(client.state.tickets, currentTicket)
    if (!ticket || ticketRevision === null || (ticket.version && ticketVersion)) return true
    return (ticket.revision ?? 0) === ticketRevision
  }

  /**
   * Hears what others did, and follows it. False where the sheet now says something that has to be read before anybody is asked
   * for money. `atHand` are the payments that are confirmed.
   */
  async function isUpToDate(open: PaySession, atHand = (session: PaySession) => session.rows): Promise<boolean> {
    // While the next guest looks for their money, a colleague may have closed the shift in which the first one paid.
    const isUnderWay = open.rows.some(isThere) && !open.rows.every(isThere)
    await keepingSheet(page, async () => {
      if (isUnderWay && !orderAtHand(page)) await hearOthers(client)
      for (const extra of open.extras) await extra.hears?.(open, atHand(open))
    })
    const elsewhere = paidElsewhereText(open)
    if (elsewhere) throw new Error(elsewhere)
    // The shift was closed before this money came.
    if (open.rows.some(isThere) && lacksShift(client)) {
      deps.openShift(sheet.checkout)
      return false
    }
    if (sheet.session() !== open || !sheet.isCurrent()) return false
    if (!isAsOpened() && deps.settleConflict({ code: 'TICKET_REVISION_CONFLICT' })) return false
    if (!followShares(open)) return true
    const taken = atHand(open)
    return taken.length > 0 && taken.every(isThere) && !givenBack(open)
  }

  /** What a payment still lacks is said where it is added. */
  function leadToGap(open: PaySession, rows: readonly PayRow[]): void {
    const gap = firstGap(open, rows)
    if (!gap) return
    sheet.setPayRow(gap.row.id)
    throw new Error(gap.why)
  }

  async function completeSheet(open: PaySession): Promise<void> {
    if (page.basket !== open.basket) throw new Error(t('sync.basketEnded'))
    if (!(await isUpToDate(open))) return
    if (open.rows.some((row) => !(row.amount >= 0 && row.amount < Number.POSITIVE_INFINITY))) {
      throw new Error(t('checkout.positive'))
    }
    const asked = nextAsked(open, open.rows)
    // Payments whose money is still to come may lack what follows it, such as a photo of the slip.
    const there = open.rows.filter((row) => !asking(open, row))
    leadToGap(open, there)
    if (payFigures(open).remaining > 0) throw new Error(t('checkout.insufficient'))
    const over = overText(open)
    if (over) throw new Error(over)
    const options: CommandOptions = {}
    for (const extra of open.extras) {
      const more = extra.asks ? await extra.asks(open) : {}
      if (!more) return
      Object.assign(options, more)
    }
    if (asked) {
      await rehearse(open, options)
      asking(open, asked)?.()
      return
    }
    await client.command('sale.complete', dataOf(open), approvedFor(open, options))
    await finish(open)
  }

  /** What a colleague did to the order at hand; nothing while its guests still owe here. */
  function paidElsewhereText(open: PaySession): string {
    if (!isPaidElsewhere(client, open)) return ''
    return `${goneText(client.state, page.currentTicket, page.pendingTicketName)} ${t('ticketPay.takeNone')}`
  }

  /** After each sync, says in the sheet what others did to this order: the money may still be in the guest's hand. */
  function follow(): void {
    const open = sheet.session()
    if (!open) return
    const text = paidElsewhereText(open)
    // The sheet no longer asks for what colleagues have taken, unless a guest is scanning a code.
    if (!text && !atWork.has(open) && !view.isAsking()) followShares(open)
    if (!text) return
    view.refuse(text)
    // The code that a guest is about to scan lies over the sheet.
    view.refuseQris(text)
    // Another window of this device may have made this sheet's money a share of the closed table.
    const rows = deps.inHand.currentRows(open)
    const isSame = rows.length === open.rows.length
    open.rows = rows
    if (isSame) sheet.paint()
    else sheet.drawRows()
  }

  /** Puts money for an order that others have paid on the list of refusals, from where somebody gives it back. */
  async function putOnList(open: PaySession): Promise<void> {
    await deps.inHand.bookPayments(true)
    open.rows = deps.inHand.currentRows(open)
    if (open.rows.some(isThere)) return sheet.drawRows()
    leaveSheet()
    client.render()
  }

  const complete = () =>
    once(async (open) => {
      // Others have paid, and no money came here: there is nothing to take or to give back.
      if (open.isOver && !open.rows.some(isThere)) return client.closeModal()
      if (open.isOver && open.rows.some(isSeen)) return putOnList(open)
      try {
        await completeSheet(open)
      } catch (error) {
        if (!deps.settleConflict(error)) throw error
      }
    })

  function tell(error: unknown): void {
    if (!view.refuse(client.errorText(error))) client.showError(error)
  }

  const confirm = () => complete().catch(tell)

  /** The till is ready for the next customer. */
  function leaveSheet(): void {
    sheet.end()
    deps.resetBasket()
    searchFor(page, '')
    chooseCategory(page, 'all')
    client.closeModal()
  }

  /** A share keeps its tip only where a cashier saw its money come, and not at every shop server. */
  const losesTip = (open: PaySession, row: PayRow) => (open.plainShares || !isSeen(row)) && onTopOf(open, row) > 0

  /** Takes what is entered as a share; the ticket waits for the others. */
  const payPart = () =>
    once(async (open) => {
      if (sharesAtHand(open).some((row) => losesTip(open, row))) throw new Error(t('tip.notOnShare'))
      if (sharesAtHand(open).some((row) => paidAheadFor(open, row))) throw new Error(t('ticketPay.paidAhead'))
      const { held } = open
      try {
        if (!(await isUpToDate(open, sharesAtHand))) return
        // Refusals come before the first share: once a guest has paid, nobody can ask for another price.
        await rehearse(open)
        const shares = sharesAtHand(open)
        if (!shares.length) {
          view.focusAmount(open.activeId)
          throw new Error(t('ticketPay.howMuch'))
        }
        savedTicket(client)
        const asked = nextAsked(open, shares)
        if (asked) {
          asking(open, asked)?.(payPart)
          return
        }
        if (!open.plainShares) leadToGap(open, shares)
        // Read first, since the sheet that shows the change closes.
        const change = sum(shares, (row) => ownChange(open, row))
        const amount = client.money(await deps.takeShares(open, shares))
        leaveSheet()
        client.render()
        const goesBack = change > 0 && `${t('checkout.change')} ${client.money(change)}`
        client.toast([goesBack, t('ticketPay.done', { amount })].filter(Boolean).join(' · '))
      } catch (error) {
        if (open.held !== held) sheet.show(open)
        else sheet.drawRows()
        throw error
      }
    })

  /**
   * Makes what one guest paid by a code a share of the table at once, so that the others can pay the rest at any till. It waits
   * for the photo that the shop asks for.
   */
  async function keepShare(row: PayRow): Promise<void> {
    if (!page.currentTicket) return
    await once(async (open) => {
      const losesPhoto = open.plainShares && paymentInput(open, row).proof
      if (losesTip(open, row) || losesPhoto || firstGap(open, [row])) return
      try {
        await deps.takeShares(open, [row])
        sheet.show(open)
      } catch {
        // The order may not be saved yet, or not be divided: the money stays with this sheet.
        sheet.paint()
      }
    })
  }

  /** Ends a sale that is recorded: whatever fails from here on is told, and changes nothing about the sale. */
  async function finish({ saleId, printReceipt }: PaySession): Promise<void> {
    const { state } = client
    const sale = rowById(state.sales, saleId) as SaleRow
    const { change = 0, surcharge = 0, rounding = 0 } = sale
    const paid = listedTotal(sale) + surcharge + rounding + saleTipTotal(state, sale)
    const table = { id: page.currentTicket, name: page.pendingTicketName }
    for (const watcher of deps.watchers()) watcher.paid({ paid, change, sale, table })
    leaveSheet()
    // The cashier reads the change first; the tiles beside it follow at once.
    onceSeen(client.render)
    try {
      await deps.showReceipt(saleId, { change })
      await autoDrawer('sale', saleId)
      if (printReceipt) await deps.printSale(saleId)
    } catch (error) {
      tell(error)
    }
  }

  return { nextNumber, autoDrawer, isUpToDate, complete, confirm, payPart, keepShare, follow, refusal, rehearse }
}

export type Completion = ReturnType<typeof createCompletion>
