import { findById } from '../../shared/core/validate.ts'
import type { LikeSlip } from '../../shared/payments/rows.ts'
import { billOf } from '../../shared/receipts/held-parts.ts'
import { withoutSurcharge } from '../../shared/sale/payment-rules.ts'
import { surplusShare, ticketDue } from '../../shared/tickets/payments.ts'
import { isPaidAtOtherTill, similarSlip } from '../../shared/tickets/same-slip.ts'
import { isSameOrder, type PayRow } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import type { Windows } from '../device/windows.ts'
import { t } from '../i18n.ts'
import { joined } from '../ui/html.ts'
import { hasCome, type InHand, isSeenAttempt, type MoneyPlaces, type Share, withFee } from './money-place.ts'

/**
 * What came for an order becomes a share of its table once this till has left that order: every till then knows what is still to
 * pay.
 */

type LeavingClient = Pick<Client, 'state' | 'page' | 'command' | 'now' | 'money' | 'toast'>

export interface LeavingDeps {
  windows: Windows
  /** Somebody is typing the number of a slip. */
  isTyping(): boolean
}

export function createLeaving(client: LeavingClient, places: MoneyPlaces, { windows, isTyping }: LeavingDeps) {
  const { store, open, shareOf, paying } = places

  // ---------- whose it is ----------

  /** Ids of money that a cashier saw in a window which was closed since. */
  const takenOver = new Set<string>()

  /** It came before this page was loaded: its guest may have paid elsewhere since. */
  const wasOff = ({ attempt, window }: InHand) => window !== windows.own && takenOver.has(attempt.id)

  /** Only the window in which a cashier saw money makes it a share of its table, or the one that took it over. */
  const isOurs = (entry: InHand) =>
    !isSeenAttempt(entry) || entry.window === windows.own || takenOver.has(entry.attempt.id)

  /** Takes over money from windows that were closed. Each open window keeps its own. */
  async function start(): Promise<void> {
    const others = await windows.others()
    const isClosed = ({ window = '' }: InHand) => ![windows.own, ...others].includes(window)
    for (const entry of open()) if (isSeenAttempt(entry) && isClosed(entry)) takenOver.add(entry.attempt.id)
    await leave()
  }

  /** A similar slip that another till booked for this table while this one was off: the guest may have shown it there too. */
  function bookedSince(entry: InHand, share: Share): LikeSlip | null {
    const like = wasOff(entry) ? similarSlip(client.state, paying(share)) : null
    return like && like.at > entry.sheet.pricedAt ? like : null
  }

  /** The similar slip at another till, for a payment of the table at hand. */
  function likeOf({ came }: PayRow): LikeSlip | null {
    const entry = came && takenOver.has(came.id) && open().find(({ attempt }) => attempt.id === came.id)
    const share = entry && shareOf(entry, entry.body.ticketId)
    return share ? bookedSince(entry, share) : null
  }

  // ---------- which table it pays, and how much ----------

  const tableNow = (ticketId: string) => findById(client.state.tickets, ticketId)

  /** It sold new cards, whose codes went with the page: no basket brings that order back, and its guest gets the money back. */
  const isGone = (entry: InHand) =>
    wasOff(entry) &&
    entry.sheet.basket.some(({ code }) => code != null) &&
    !isSameOrder(entry.sheet.basket, client.page.basket)

  /** The table that money came for. Nothing where its order was never saved, or was taken for another day. */
  function tableOf(entry: InHand): string | undefined {
    const { attempt, body, sheet } = entry
    const { state } = client
    // An order that was saved since is found by its dishes. Those of a known table may stand on its guests' next order by now.
    const table = body.ticketId
      ? billOf(state, body.ticketId)
      : state.tickets.find(({ lines }) => isSameOrder(sheet.basket, lines))
    const ticketId = table?.id ?? body.ticketId ?? (isGone(entry) ? sheet.saleId : undefined)
    if (!ticketId || findById(state.engagements, ticketId)) return undefined
    // The table is remembered: once others have closed it, its dishes no longer lead to it.
    if (ticketId !== body.ticketId) store().put(attempt.id, { body: { ...body, ticketId } })
    return ticketId
  }

  /** How much of it the table takes. What a provider took pays whole, and is sent back whole. */
  function takenBy(entry: InHand, { ticketId, amount }: Share): number {
    if (!isSeenAttempt(entry)) return amount
    return Math.min(amount, ticketDue(client.state, ticketId, client.now())?.due ?? 0)
  }

  /** The list of refusals names what a table doesn't take, until somebody has given it back to the guest. */
  async function listToGoBack({ sheet }: InHand, share: Share): Promise<void> {
    const open = tableNow(share.ticketId)
    const table = open?.name || sheet.table || t('common.openTicket')
    const hadTable = share.ticketId !== sheet.saleId
    const closed = hadTable ? { code: 'TICKET_CLOSED', table } : { code: 'UNKNOWN_TICKET' }
    const refused = open ? { code: 'TICKET_OVERPAID', table } : closed
    await client.command('ticket.pay', share, { background: true, refused })
  }

  /** Pays a table what it owes. */
  async function pay(entry: InHand, share: Share): Promise<void> {
    const amount = takenBy(entry, share)
    if (amount <= 0) return listToGoBack(entry, share)
    const method = findById(client.state.paymentMethods, share.methodId)
    const over = withoutSurcharge(method, withFee(method, share.amount) - withFee(method, amount))
    const part = { ...share, amount }
    if (over > 0) {
      // Nothing goes back while the rest can't be taken yet, such as without a shift: the table may owe more by then.
      await client.command('ticket.pay', part, { background: true, rehearse: true })
      await listToGoBack(entry, surplusShare(share, over))
    }
    const table = tableNow(share.ticketId)?.name || entry.sheet.table || t('common.openTicket')
    await client.command('ticket.pay', part, { background: true })
    const payment = joined([client.money(amount), method?.name])
    client.toast(t('payStatus.paysTable', { payment, table }))
  }

  // ---------- leaving ----------

  /** While its table is open, money stays on the payment page of an order at hand, and where somebody has to compare slips. */
  async function moveOn(entry: InHand, isAtHand: boolean): Promise<void> {
    const share = shareOf(entry, tableOf(entry))
    if (!share) return
    if (isSeenAttempt(entry) && isPaidAtOtherTill(client.state, paying(share))) return store().forget(share.id)
    if (tableNow(share.ticketId) && (isAtHand || bookedSince(entry, share))) return
    // What the table can't take yet is tried again after the next sync.
    await pay(entry, share).catch(() => undefined)
  }

  let isBooking = false
  /** `atOnce` leaves the order at hand too. */
  async function leave(atOnce = false): Promise<void> {
    // A slip's number that is half typed says nothing yet.
    if (isBooking || (isTyping() && !atOnce)) return
    isBooking = true
    const isAtHand = ({ sheet }: InHand) => !atOnce && isSameOrder(sheet.basket, client.page.basket)
    try {
      for (const entry of open().filter((each) => hasCome(each) && isOurs(each))) await moveOn(entry, isAtHand(entry))
    } finally {
      isBooking = false
    }
  }

  return { start, leave, likeOf }
}
