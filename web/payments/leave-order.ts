import { findById } from '../../shared/core/validate.ts'
import type { SimilarSlip } from '../../shared/payments/rows.ts'
import { findOpenTicket } from '../../shared/receipts/held-parts.ts'
import { withoutSurcharge } from '../../shared/sale/payment-rules.ts'
import { surplusShare, ticketDue } from '../../shared/tickets/payments.ts'
import { isPaidAtOtherTill, similarSlip } from '../../shared/tickets/same-slip.ts'
import { isSameOrder, type PayRow } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import type { Windows } from '../device/windows.ts'
import { t } from '../i18n.ts'
import { joinFacts } from '../ui/html.ts'
import { amountWithFee, hasCome, type InHand, isSeenAttempt, type MoneyPlaces, type Share } from './money-place.ts'

/**
 * Books payments as shares of their table once this till leaves the order, so that all tills know what is still due.
 */

type LeavingClient = Pick<Client, 'state' | 'page' | 'command' | 'now' | 'money' | 'toast'>

export interface LeavingDeps {
  windows: Windows
  /** A slip number is being typed. */
  isTyping(): boolean
}

export function createTableBooking(client: LeavingClient, places: MoneyPlaces, { windows, isTyping }: LeavingDeps) {
  const { store, openPayments, shareDataOf, payCommandOf } = places

  // ---------- ownership ----------

  /** Ids of payments taken over from closed windows. */
  const takenOver = new Set<string>()

  /** Taken before this page was loaded: the guest may have paid elsewhere since. */
  const isTakenOver = ({ attempt, window }: InHand) => window !== windows.own && takenOver.has(attempt.id)

  /** Payments that a cashier confirmed belong to one window, so that they are booked once. */
  const isOwn = (entry: InHand) =>
    !isSeenAttempt(entry) || entry.window === windows.own || takenOver.has(entry.attempt.id)

  /** Takes over payments from closed windows, and books those of orders that this till has left. */
  async function takeOverPayments(): Promise<void> {
    const others = await windows.others()
    const isClosed = ({ window = '' }: InHand) => ![windows.own, ...others].includes(window)
    for (const entry of openPayments()) if (isSeenAttempt(entry) && isClosed(entry)) takenOver.add(entry.attempt.id)
    await bookPayments()
  }

  /** A similar slip that another till booked for this table while this one was off: it may be the same payment. */
  function similarSlipSince(entry: InHand, share: Share): SimilarSlip | null {
    const similar = isTakenOver(entry) ? similarSlip(client.state, payCommandOf(share)) : null
    return similar && similar.at > entry.sheet.pricedAt ? similar : null
  }

  function similarSlipOf({ came }: PayRow): SimilarSlip | null {
    const entry = came && takenOver.has(came.id) && openPayments().find(({ attempt }) => attempt.id === came.id)
    const share = entry && shareDataOf(entry, entry.body.ticketId)
    return share ? similarSlipSince(entry, share) : null
  }

  // ---------- table and amount ----------

  const findTicket = (ticketId: string) => findById(client.state.tickets, ticketId)

  /** The order sold gift cards whose codes are lost, so it can't be restored: the guest gets the money back. */
  const isOrderLost = (entry: InHand) =>
    isTakenOver(entry) &&
    entry.sheet.basket.some(({ code }) => code != null) &&
    !isSameOrder(entry.sheet.basket, client.page.basket)

  /**
   * Finds the ticket that a payment is for, and stores its id with the payment. Undefined if the order was never saved,
   * or is for another day.
   */
  function ticketIdOf(entry: InHand): string | undefined {
    const { attempt, body, sheet } = entry
    const { state } = client
    // Without a known table, the order is found by its dishes. With one it isn't: the same dishes may be on the next
    // order.
    const table = body.ticketId
      ? findOpenTicket(state, body.ticketId)
      : state.tickets.find(({ lines }) => isSameOrder(sheet.basket, lines))
    const ticketId = table?.id ?? body.ticketId ?? (isOrderLost(entry) ? sheet.saleId : undefined)
    if (!ticketId || findById(state.engagements, ticketId)) return undefined
    // Stored now, since a closed table can't be found by its dishes.
    if (ticketId !== body.ticketId) store().put(attempt.id, { body: { ...body, ticketId } })
    return ticketId
  }

  /** The part of a payment that its table takes. Provider payments are booked or refunded whole. */
  function amountTaken(entry: InHand, { ticketId, amount }: Share): number {
    if (!isSeenAttempt(entry)) return amount
    return Math.min(amount, ticketDue(client.state, ticketId, client.now())?.due ?? 0)
  }

  /** Sends a share that the shop refuses, so that the list of refusals shows it until it is returned to the guest. */
  async function listForRefund({ sheet }: InHand, share: Share): Promise<void> {
    const ticket = findTicket(share.ticketId)
    const table = ticket?.name || sheet.table || t('common.openTicket')
    const hadTable = share.ticketId !== sheet.saleId
    const closed = hadTable ? { code: 'TICKET_CLOSED', table } : { code: 'UNKNOWN_TICKET' }
    const refused = ticket ? { code: 'TICKET_OVERPAID', table } : closed
    await client.command('ticket.pay', share, { background: true, refused })
  }

  /** Books what the table owes, and lists the rest to be returned. */
  async function payTable(entry: InHand, share: Share): Promise<void> {
    const amount = amountTaken(entry, share)
    if (amount <= 0) return listForRefund(entry, share)
    const method = findById(client.state.paymentMethods, share.methodId)
    const surplus = withoutSurcharge(method, amountWithFee(method, share.amount) - amountWithFee(method, amount))
    const booked = { ...share, amount }
    if (surplus > 0) {
      // The surplus is listed only if the rest can be booked now. Without an open shift it can't, and the table may owe
      // more later.
      await client.command('ticket.pay', booked, { background: true, rehearse: true })
      await listForRefund(entry, surplusShare(share, surplus))
    }
    const table = findTicket(share.ticketId)?.name || entry.sheet.table || t('common.openTicket')
    await client.command('ticket.pay', booked, { background: true })
    const payment = joinFacts([client.money(amount), method?.name])
    client.toast(t('payStatus.paysTable', { payment, table }))
  }

  // ---------- booking ----------

  /** While its table is open, a payment stays on the page if the order is at hand or somebody has to compare slips. */
  async function bookPayment(entry: InHand, isAtHand: boolean): Promise<void> {
    const share = shareDataOf(entry, ticketIdOf(entry))
    if (!share) return
    if (isSeenAttempt(entry) && isPaidAtOtherTill(client.state, payCommandOf(share))) return store().forget(share.id)
    if (findTicket(share.ticketId) && (isAtHand || similarSlipSince(entry, share))) return
    // Tried again after the next sync.
    await payTable(entry, share).catch(() => undefined)
  }

  let isBooking = false
  /**
   * Books the payments of all orders that this till has left. `atOnce` includes the order at hand, and slip numbers
   * that are still being typed.
   */
  async function bookPayments(atOnce = false): Promise<void> {
    // An incomplete slip number can't be compared.
    if (isBooking || (isTyping() && !atOnce)) return
    isBooking = true
    const isAtHand = ({ sheet }: InHand) => !atOnce && isSameOrder(sheet.basket, client.page.basket)
    try {
      for (const entry of openPayments().filter((each) => hasCome(each) && isOwn(each)))
        await bookPayment(entry, isAtHand(entry))
    } finally {
      isBooking = false
    }
  }

  return { takeOverPayments, bookPayments, similarSlipOf }
}
