import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isAllocated, isTerminal } from '../../shared/payments/attempts.ts'
import { bookedIn } from '../../shared/payments/came.ts'
import type { LikeSlip } from '../../shared/payments/rows.ts'
import { billOf } from '../../shared/receipts/held-parts.ts'
import { surchargeFor, withoutSurcharge } from '../../shared/sale/payment-rules.ts'
import type { BasketLine, PaymentInput } from '../../shared/sale/rows.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { aboveBill, aboveBillId, ticketDue } from '../../shared/tickets/payments.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { isBookedElsewhere, isShareElsewhere, slipLike } from '../../shared/tickets/same-slip.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { listedElsewhere } from '../../shared/wire/money-facts.ts'
import { paidOutFor } from '../../shared/wire/own-words.ts'
import { tipWith } from '../checkout/pay-amounts.ts'
import {
  isSameOrder,
  type PayRow,
  type PaySession,
  proofOf,
  readSheet,
  type SavedSheet,
  savedSheet,
} from '../checkout/pay-session.ts'
import { orderAtHand } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { isDecided, isOwnServer, type RejectedRow } from '../device/envelope.ts'
import { moneyTaken, resolveMoney } from '../device/refused/refused-money.ts'
import { type AttemptStore, createAttemptStore, type StoredAttempt } from '../device/store/attempt-store.ts'
import type { Windows } from '../device/windows.ts'
import { t } from '../i18n.ts'

/**
 * Money that came at this till, or is being asked for, and that no receipt counts yet. What a cashier saw is known here alone until
 * it is a share of a table or on a receipt; of what a provider was asked for, the server knows too.
 */

/** One payment, with the payment page that it belongs to. It may still be on its way. */
export interface InHand extends StoredAttempt {
  sheet: SavedSheet
}

/** The money has come: a provider says so, or a cashier saw it. */
export const hasCome = ({ attempt }: StoredAttempt): boolean => attempt.state === 'succeeded'

/** The attempt ended without money: the provider took, or returned, nothing. */
const isOver = (entry: StoredAttempt): boolean => isTerminal(entry.attempt.state) && !hasCome(entry)

/** What comes of a payment: its method may add a fee. */
const withFee = (method: PaymentMethod | undefined, amount: number) => amount + surchargeFor(method, amount)

/** The money came on a cashier's word. */
export const isSeenAttempt = ({ attempt }: StoredAttempt): boolean => 'seen' in attempt

type MoneyClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'uid' | 'command' | 'currentShift' | 'persist' | 'actor' | 'now' | 'money' | 'toast'
>

interface MoneyDeps {
  windows: Windows
  /** Somebody is typing the number of a slip. */
  isTyping(): boolean
}

export function createMoneyInHand(client: MoneyClient, real: AttemptStore, { windows, isTyping }: MoneyDeps) {
  /** Practice has money of its own, which goes with the page. */
  const practice = createAttemptStore(undefined)
  const store = () => (client.envelope && isTrainingState(client.state) ? practice : real)

  /** Also refunds that a provider was asked for, which have no `sheet`. */
  const all = () => store().all() as InHand[]
  const refused = () => client.envelope?.rejected ?? []

  /** What the provider was asked to return of a payment. Its answer may never have come. */
  const backOf = (id: string) => all().find((entry) => entry.body.refundOf === id && !isOver(entry))?.attempt

  /** What is left of a payment without what went back to its guest, and what the list of refusals names as above the bill. */
  function leftOf(entry: InHand): number {
    const { id, amount } = entry.attempt
    if (isOver(entry) || backOf(id)?.state === 'succeeded') return 0
    const listed = refused().filter(({ command }) => String(command.data.id).startsWith(aboveBillId(id)))
    const back = sum(paidOutFor(client.state, id), (row) => row.amount)
    // A cashier sees money come with its fee, and gives some of that back too. What a provider took is told as it came.
    const method = isSeenAttempt(entry) ? findById(client.state.paymentMethods, entry.attempt.methodId) : undefined
    const left = back ? withoutSurcharge(method, withFee(method, amount) - back) : amount
    return left - sum(listed, ({ command }) => Number(command.data.amount))
  }

  const takesTip = () => isOwnServer(client.envelope)

  /** What a share has of a payment. Where it can't hold a tip, the tip pays for the table too, and for its fee. */
  function shareOfAmount(method: PaymentMethod, amount: number, onTop = 0): number {
    return takesTip() ? amount : withoutSurcharge(method, withFee(method, amount) + onTop)
  }

  /** Its guest showed the slip at another till too, which has taken it as a share of this table. */
  function isCountedThere({ attempt: { id, methodId, amount }, body: { ticketId }, sheet }: InHand): boolean {
    const row = sheet.rows.find((each) => each.id === sheet.rowId && each.methodId === methodId)
    const method = findById(client.state.paymentMethods, methodId)
    if (!row || !method || !ticketId) return false
    const data = { id, ticketId, methodId, amount: shareOfAmount(method, amount, sheet.onTop), ...proofOf(method, row) }
    return isShareElsewhere(client.state, paying(data))
  }

  /**
   * Where the money of a payment is, as in the first table of `shared/payments/money-that-came.md`: a row of its payment `page`,
   * `counted` by a share or a receipt, or `refused`. Once nothing is left of it, it is `back` with its guest.
   */
  function placeOf(entry: InHand): 'page' | 'counted' | 'refused' | 'back' {
    if (leftOf(entry) <= 0) return 'back'
    const { state, envelope } = client
    const [{ id }, { saleId }] = [entry.attempt, entry.sheet]
    const isNamed = ({ data }: ClientCommand) => [id, saleId].includes(String(data.id))
    const isRefused = refused().some(({ command }) => isNamed(command))
    if (isSeenAttempt(entry)) {
      if (rowById(state.ticketPayments, id) ?? rowById(state.sales, saleId)) return 'counted'
      if (isCountedThere(entry)) return 'counted'
      // Money that is sent again counts as refused until the shop has answered.
      return isRefused || envelope?.outbox.some(isNamed) ? 'refused' : 'page'
    }
    // Where the shop refused what this till had made of it, a provider's money is on its page again.
    const by = bookedIn(state, id)
    const isOpen = !by || (isRefused && by.deviceId === envelope?.deviceId)
    return isOpen && !isAllocated(entry.attempt) ? 'page' : 'counted'
  }

  /** All that is on a payment page, the latest last. */
  function open(): InHand[] {
    if (!client.envelope) return []
    return all().flatMap((entry) => {
      if (!entry.sheet || placeOf(entry) !== 'page') return []
      return { ...entry, attempt: { ...entry.attempt, amount: leftOf(entry) }, sheet: readSheet(entry.sheet) }
    })
  }

  /** The sale of a payment was made, with its money or other money. */
  const isSold = ({ body }: StoredAttempt): boolean => rowById(client.state.sales, body.saleId) !== undefined

  /** What came for the order at hand, whatever its guests ordered or sent back since. */
  const ofOrder = (basket: readonly BasketLine[]) =>
    open().filter(({ sheet }) => sheet.saleId === client.page.saleId || isSameOrder(sheet.basket, basket))

  /** Ids of money that came in this window, or in one that was closed: only this window makes it a share of its table. */
  const ours = new Set<string>()
  /** Those of `ours` that came before this page was loaded: their guests may have paid elsewhere since. */
  const wasOff = new Set<string>()

  /** A cashier saw money come, or typed its slip. Called again, it stores what is known of the same money now. */
  function seen(row: PayRow, session: PaySession): void {
    row.came ??= { id: client.uid(), amount: row.amount, seen: true }
    const { methodId, came } = row
    const { id, amount } = came
    ours.add(id)
    wasOff.delete(id)
    const { activeStore: storeId, pendingTicketName: table } = client.page
    const ticketId = orderAtHand(client.page)
    const shift = client.currentShift()
    const subject = { ...(ticketId && { ticketId }), ...(shift && { shiftId: shift.id }) }
    store().put(id, {
      body: { id, methodId, amount, storeId, saleId: session.saleId, ...subject },
      attempt: { id, methodId, amount, state: 'succeeded', local: true, seen: true },
      window: windows.own,
      sheet: { ...savedSheet(session, row), table, ...tipWith(session, row) },
    })
  }

  /** The money of a payment went back to its guest, or had never come. */
  function wentBack(row: PayRow): void {
    const known = row.came && store().get(row.came.id)
    if (known && isSeenAttempt(known)) store().forget(known.attempt.id)
    else if (known) store().put(known.attempt.id, { attempt: { ...known.attempt, state: 'cancelled' } })
    row.came = null
  }

  /** The payments of a page, brought up to date: without money that is elsewhere by now, and with all that came since. */
  function rowsOf({ saleId, rows }: Pick<SavedSheet, 'saleId' | 'rows'>): PayRow[] {
    const here = open().filter((entry) => entry.sheet.saleId === saleId)
    const entryOf = ({ id, methodId }: PayRow) =>
      here.find(({ sheet, attempt }) => sheet.rowId === id && attempt.methodId === methodId)
    const known = rows.filter((row) => !row.came || entryOf(row))
    const missing = here.flatMap((entry) => {
      const isThere = known.some((row) => entryOf(row) === entry)
      return isThere ? [] : entry.sheet.rows.filter((row) => entryOf(row) === entry)
    })
    // Another way may have been chosen in the same row while a provider's answer was missing: that payment comes first.
    const stays = (row: PayRow) => row.came !== null || !missing.some(({ id }) => id === row.id)
    return [...known.filter(stays), ...missing].map((row) => {
      const entry = entryOf(row)
      if (!entry || !hasCome(entry)) return row
      const { id, amount } = entry.attempt
      const reference = row.reference || ('providerRef' in entry.attempt && entry.attempt.providerRef) || ''
      return { ...row, amount, reference, came: { id, amount, ...(isSeenAttempt(entry) && { seen: true }) } }
    })
  }

  // ---------- a share of its table ----------

  /** What `ticket.pay` is told of a payment. */
  function shareOf({ attempt: { id, methodId }, body, sheet }: InHand, ticketId: string) {
    const row = rowsOf(sheet).find(({ came }) => came?.id === id)
    const method = findById(client.state.paymentMethods, methodId)
    if (!row || !method) return null
    const { onTop: heldTip = 0, tipStaff } = sheet
    return {
      id,
      ticketId,
      storeId: body.storeId ?? client.page.activeStore,
      shiftId: client.currentShift()?.id ?? null,
      methodId,
      amount: shareOfAmount(method, row.amount, heldTip),
      ...proofOf(method, row),
      ...(row.part?.label && { payer: row.part.label }),
      ...(takesTip() && heldTip && { heldTip, ...(tipStaff && { tipStaff }) }),
    }
  }

  type Share = NonNullable<ReturnType<typeof shareOf>>
  const paying = (share: Pick<Share, 'id' | 'ticketId' | 'methodId' | 'amount'>) => {
    const { deviceId = '' } = client.envelope ?? {}
    return { id: share.id, type: 'ticket.pay', data: share, at: client.now(), deviceId }
  }

  /** A similar slip that another till booked for this table while this one was off: the guest may have shown it there too. */
  function bookedSince({ sheet }: InHand, share: Share): LikeSlip | null {
    const like = wasOff.has(share.id) ? slipLike(client.state, paying(share)) : null
    return like && like.at > sheet.pricedAt ? like : null
  }

  /** The similar slip at another till, for a payment of the table at hand. */
  function likeOf({ came }: PayRow): LikeSlip | null {
    const entry = came && wasOff.has(came.id) ? open().find(({ attempt }) => attempt.id === came.id) : undefined
    const share = entry?.body.ticketId && shareOf(entry, entry.body.ticketId)
    return entry && share ? bookedSince(entry, share) : null
  }

  /** Pays a table what it owes. The list of refusals names the rest until somebody has given it back to the guest. */
  async function pay(entry: InHand, share: Share, open: Ticket | undefined): Promise<void> {
    const [at, table] = [client.now(), open?.name || entry.sheet.table || t('common.openTicket')]
    const { due = 0 } = ticketDue(client.state, share.ticketId, at) ?? {}
    const owed = isSeenAttempt(entry) ? Math.min(share.amount, due) : share.amount
    const method = findById(client.state.paymentMethods, share.methodId)
    const over = withoutSurcharge(method, withFee(method, share.amount) - withFee(method, owed))
    const part = { ...share, amount: owed }
    if (over > 0) {
      // Nothing goes back while the rest can't be taken yet, such as without a shift: the table may owe more by then.
      if (owed > 0) await client.command('ticket.pay', part, { background: true, rehearse: true })
      const left = owed > 0 ? aboveBill(share, over) : share
      const hadTable = share.ticketId !== entry.sheet.saleId
      const closed = hadTable ? { code: 'TICKET_CLOSED', table } : { code: 'UNKNOWN_TICKET' }
      const refused = open ? { code: 'TICKET_OVERPAID', table } : closed
      await client.command('ticket.pay', left, { background: true, refused })
    }
    if (owed <= 0) return
    await client.command('ticket.pay', part, { background: true })
    const payment = [client.money(owed), method?.name].filter(Boolean).join(' · ')
    client.toast(t('payStatus.paysTable', { payment, table }))
  }

  /** It sold new cards, whose codes went with the page: no basket brings that order back, and its guest gets the money back. */
  const isGone = ({ attempt, sheet }: InHand) =>
    wasOff.has(attempt.id) &&
    sheet.basket.some(({ code }) => code != null) &&
    !isSameOrder(sheet.basket, client.page.basket)

  let isBooking = false
  /**
   * Makes what came for an order a share of its table, once this till has left that order: every till then knows what is still to
   * pay. What the table can't take yet stays on its payment page. `atOnce` leaves the order at hand too.
   */
  async function leave(atOnce = false): Promise<void> {
    // A slip's number that is half typed says nothing yet.
    if (isBooking || (isTyping() && !atOnce)) return
    isBooking = true
    try {
      for (const entry of open().filter((one) => hasCome(one) && (!isSeenAttempt(one) || ours.has(one.attempt.id)))) {
        const { body, sheet } = entry
        const { tickets, engagements } = client.state
        const isAtHand = !atOnce && isSameOrder(sheet.basket, client.page.basket)
        // An order that was saved since is found by its dishes. Those of a known table may stand on its guests' next order by
        // now.
        const table = body.ticketId
          ? billOf(client.state, body.ticketId)
          : tickets.find(({ lines }) => isSameOrder(sheet.basket, lines))
        const ticketId = table?.id ?? body.ticketId ?? (isGone(entry) && sheet.saleId)
        if (!ticketId || findById(engagements, ticketId)) continue
        // The table is remembered: once others have closed it, its dishes no longer lead to it.
        if (ticketId !== body.ticketId) store().put(entry.attempt.id, { body: { ...body, ticketId } })
        const share = shareOf(entry, ticketId)
        if (!share || (table && isAtHand && !wasOff.has(share.id))) continue
        if (isSeenAttempt(entry) && isBookedElsewhere(client.state, paying(share))) store().forget(share.id)
        else if (!table || !(isAtHand || bookedSince(entry, share))) {
          // Tried again after the next sync.
          await pay(entry, share, table).catch(() => undefined)
        }
      }
    } finally {
      isBooking = false
    }
  }

  /** Takes over money from windows that were closed. Each open window keeps its own. */
  async function start(): Promise<void> {
    const others = await windows.others()
    for (const { attempt, window } of open().filter(isSeenAttempt)) {
      if (ours.has(attempt.id) || (window && others.includes(window))) continue
      ours.add(attempt.id)
      wasOff.add(attempt.id)
    }
    await leave()
  }

  /** Settles refusals whose money went back, or whose payments by a provider pay for something else by now. */
  function settleRefusals(): void {
    const entries = all()
    const isBack = ({ id, command: { data } }: RejectedRow) => {
      // What a cashier saw may have gone back from its payment page, and not from the list of refusals.
      const back = entries.filter(
        (each) => isSeenAttempt(each) && each.body.saleId === data.id && placeOf(each) === 'back',
      )
      const isAll = back.length > 0 && back.length === (data.payments as unknown[] | undefined)?.length
      return isAll || paidOutFor(client.state, id).length > 0
    }
    const isListed = ({ attemptId }: PaymentInput) =>
      entries.some(({ attempt }) => attempt.id === attemptId && attempt.state !== 'cancelled')
    const isUsed = (row: RejectedRow) => {
      const named = listedElsewhere(row.command)
      return !moneyTaken(row) && named.length > 0 && !named.some(isListed)
    }
    const over = refused().filter((row) => !isDecided(row) && (isBack(row) || isUsed(row)))
    if (!over.length) return
    const [actor, at] = [client.actor(), client.now()]
    const settle = (rows: readonly RejectedRow[], row: RejectedRow) =>
      resolveMoney(rows, row.id, isBack(row) ? 'returned' : 'repaid', actor, at)
    void client.persist((latest) => ({ ...latest, rejected: over.reduce(settle, latest.rejected ?? []) }))
  }

  /** Forgets money that a cashier saw once it has left its payment page. */
  function afterSync(): void {
    settleRefusals()
    for (const entry of all()) {
      if (isSeenAttempt(entry) && placeOf(entry) !== 'page') store().forget(entry.attempt.id)
    }
    // Others may have closed a table whose money is still here.
    void leave()
  }

  return { open, ofOrder, isSold, backOf, likeOf, seen, wentBack, rowsOf, start, leave, afterSync }
}

export type MoneyInHand = ReturnType<typeof createMoneyInHand>
