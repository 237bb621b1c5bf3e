import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isAllocated, isTerminal } from '../../shared/payments/attempts.ts'
import { bookedIn } from '../../shared/payments/came.ts'
import type { LikeSlip } from '../../shared/payments/rows.ts'
import { billOf } from '../../shared/sale/held-parts.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { aboveBill, aboveBillId, ticketDue } from '../../shared/tickets/payments.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { isBookedElsewhere, slipLike } from '../../shared/tickets/same-slip.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { listedElsewhere } from '../../shared/wire/money-facts.ts'
import { paidOutFor } from '../../shared/wire/own-words.ts'
import type { Client } from '../app/client.ts'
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
import { isDecided, isOwnServer, type RejectedRow } from '../device/envelope.ts'
import { moneyTaken, resolveMoney } from '../device/refused/refused-money.ts'
import { type AttemptStore, createAttemptStore, type StoredAttempt } from '../device/store/attempt-store.ts'
import type { Windows } from '../device/windows.ts'
import { t } from '../i18n.ts'

/**
 * Payments of this till whose sale isn't made yet. What a cashier saw come stands in its payment page, which a reload brings back,
 * until it is a share of a table or on a receipt. What a provider was asked for, the server knows too.
 */

/** One payment of an order, with the sheet that asked for it. Its end may not be known yet. */
export interface InHand extends StoredAttempt {
  sheet: SavedSheet
}

/** Somebody's word for it: the provider's, or a cashier's. */
export const hasCome = ({ attempt }: StoredAttempt): boolean => attempt.state === 'succeeded'

/** The provider took, or returned, nothing. */
const isOver = (entry: StoredAttempt): boolean => isTerminal(entry.attempt.state) && !hasCome(entry)

/** A cashier's word, which only this till knows. */
export const isSeen = ({ attempt }: StoredAttempt): boolean => 'seen' in attempt

type MoneyClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'uid' | 'command' | 'currentShift' | 'persist' | 'actor' | 'now' | 'money' | 'toast'
>

/** Practice has money of its own, which goes with the page. */
function practiceStore(): AttemptStore {
  const rows = new Map<string, string>()
  return createAttemptStore({ getItem: (key) => rows.get(key) ?? null, setItem: (key, text) => rows.set(key, text) })
}

export interface MoneyDeps {
  windows: Windows
  /** Somebody is typing the number of a slip. */
  isTyping(): boolean
}

export function createMoneyInHand(client: MoneyClient, real: AttemptStore, { windows, isTyping }: MoneyDeps) {
  const practice = practiceStore()
  const store = () => (client.envelope && isTrainingState(client.state) ? practice : real)

  const refused = () => client.envelope?.rejected ?? []

  /**
   * A receipt or a share counts it. Where the shop refused that, the list of refusals has what a cashier saw, and this till no
   * longer; a provider's money is open here again.
   */
  function isBooked(entry: InHand): boolean {
    const { id } = entry.attempt
    const { saleId } = entry.sheet
    const { ticketPayments, sales } = client.state
    const isNamed = ({ data }: ClientCommand) => [id, saleId].includes(String(data.id))
    const isRefused = refused().some(({ command }) => isNamed(command))
    if (isSeen(entry)) {
      const isSent = isRefused || client.envelope?.outbox.some(isNamed)
      return isSent || Boolean(rowById(ticketPayments, id) ?? rowById(sales, saleId))
    }
    const by = bookedIn(client.state, id)
    return by !== undefined && !(isRefused && by.deviceId === client.envelope?.deviceId)
  }

  /** Of what a cashier saw, a part may have gone back out of the drawer, or stands in the list of refusals. */
  function leftOf({ attempt: { id, amount } }: StoredAttempt): number {
    const back = paidOutFor(client.state, id)
    const listed = refused().filter(({ command }) => command.data.id === aboveBillId(id))
    return amount - sum(back, (row) => row.amount) - sum(listed, ({ command }) => Number(command.data.amount))
  }

  /** Its sale was made, with this money or another. */
  const isSold = ({ body }: StoredAttempt): boolean => rowById(client.state.sales, body.saleId) !== undefined

  /** What the provider was asked to return of a payment. Its answer may never have come. */
  const backOf = (id: string, known = store().all()) =>
    known.find((entry) => entry.body.refundOf === id && !isOver(entry))?.attempt

  /** All that has no sale yet, the latest last. */
  function open(): InHand[] {
    if (!client.envelope) return []
    const known = store().all()
    return known.flatMap((entry) => {
      const amount = leftOf(entry)
      if (!entry.sheet || isOver(entry) || isAllocated(entry.attempt) || amount <= 0) return []
      const read = { ...entry, attempt: { ...entry.attempt, amount }, sheet: readSheet(entry.sheet) }
      return isBooked(read) || backOf(entry.attempt.id, known)?.state === 'succeeded' ? [] : read
    })
  }

  /** Of the order at hand, also where its guests took another dish in the place of the one that they had paid. */
  const ofOrder = (basket: readonly BasketLine[]) =>
    open().filter(({ sheet }) => sheet.saleId === client.page.saleId || isSameOrder(sheet.basket, basket))

  /** Money that this window saw, or took over from a page that is gone: another window moves its own. */
  const ours = new Set<string>()
  /** Of these, what came before this page was opened. */
  const wasOff = new Set<string>()

  /** A cashier saw it arrive, or read it off the slip. Said again, it is the same money with what is known of it now. */
  function seen(row: PayRow, session: PaySession): void {
    row.came ??= { id: client.uid(), amount: row.amount, seen: true }
    const { methodId, came } = row
    const { id, amount } = came
    ours.add(id)
    wasOff.delete(id)
    const { activeStore: storeId, currentTicket, pendingTicketName: table } = client.page
    const shift = client.currentShift()
    const subject = { ...(currentTicket && { ticketId: currentTicket }), ...(shift && { shiftId: shift.id }) }
    store().put(id, {
      body: { id, methodId, amount, storeId, saleId: session.saleId, ...subject },
      attempt: { id, methodId, amount, state: 'succeeded', local: true, seen: true },
      window: windows.own,
      sheet: { ...savedSheet(session, row), table, ...tipWith(session, row) },
    })
  }

  /** It was another guest's, hasn't come, or its provider sent it back. */
  function wentBack(row: PayRow): void {
    const known = row.came && store().get(row.came.id)
    if (known && isSeen(known)) store().forget(known.attempt.id)
    else if (known) store().put(known.attempt.id, { attempt: { ...known.attempt, state: 'cancelled' } })
    row.came = null
  }

  /** The payments of a sheet as its money stands now: none that was booked or went back, and all that came since. */
  function rowsOf({ saleId, rows }: Pick<SavedSheet, 'saleId' | 'rows'>): PayRow[] {
    const held = open().filter((entry) => entry.sheet.saleId === saleId)
    const entryOf = ({ id, methodId }: PayRow) =>
      held.find(({ sheet, attempt }) => sheet.rowId === id && attempt.methodId === methodId)
    const known = rows.filter((row) => !row.came || entryOf(row))
    const missing = held.flatMap((entry) => {
      const isThere = known.some((row) => entryOf(row) === entry)
      return isThere ? [] : entry.sheet.rows.filter((row) => entryOf(row) === entry)
    })
    // A way to pay that was chosen while nobody knew how the one before ended, and that took nothing yet, makes way for it.
    const stays = (row: PayRow) => row.came !== null || !missing.some(({ id }) => id === row.id)
    return [...known.filter(stays), ...missing].map((row) => {
      const entry = entryOf(row)
      if (!entry || !hasCome(entry)) return row
      const { id, amount } = entry.attempt
      const reference = row.reference || ('providerRef' in entry.attempt && entry.attempt.providerRef) || ''
      return { ...row, amount, reference, came: { id, amount, ...(isSeen(entry) && { seen: true }) } }
    })
  }

  // ---------- a share of its table ----------

  /** As its table takes it. */
  function shareOf({ attempt: { id, methodId }, body, sheet }: InHand, ticketId: string) {
    const row = rowsOf(sheet).find(({ came }) => came?.id === id)
    const method = findById(client.state.paymentMethods, methodId)
    if (!row || !method) return null
    const { onTop: heldTip = 0, tipStaff } = sheet
    const takesTip = client.envelope && isOwnServer(client.envelope)
    return {
      id,
      ticketId,
      storeId: body.storeId ?? client.page.activeStore,
      shiftId: client.currentShift()?.id ?? null,
      methodId,
      // Where no share has a tip, all of it pays for the table.
      amount: row.amount + (takesTip ? 0 : heldTip),
      ...proofOf(method, row),
      ...(row.part?.label && { payer: row.part.label }),
      ...(takesTip && heldTip && { heldTip, ...(tipStaff && { tipStaff }) }),
    }
  }

  type Share = NonNullable<ReturnType<typeof shareOf>>
  const paying = (share: Share) => {
    const { deviceId = '' } = client.envelope ?? {}
    return { id: share.id, type: 'ticket.pay', data: share, at: client.now(), deviceId }
  }

  /** What another till booked while this one was off: its guest may have shown the slip there, and no table is paid twice with it. */
  function bookedSince({ sheet }: InHand, share: Share): LikeSlip | null {
    const like = wasOff.has(share.id) ? slipLike(client.state, paying(share)) : null
    return like && like.at > sheet.pricedAt ? like : null
  }

  /** The same for a payment of the table at hand. */
  function likeOf({ came }: PayRow): LikeSlip | null {
    const entry = came && wasOff.has(came.id) ? open().find(({ attempt }) => attempt.id === came.id) : undefined
    const share = entry?.body.ticketId && shareOf(entry, entry.body.ticketId)
    return entry && share ? bookedSince(entry, share) : null
  }

  /** The table gets what it owes. All else is its guest's, and the list of refusals names it until somebody has dealt with it. */
  async function pay(entry: InHand, share: Share, open: Ticket | undefined): Promise<void> {
    const [at, table] = [client.now(), open?.name || entry.sheet.table || t('common.openTicket')]
    const { due = 0 } = ticketDue(client.state, share.ticketId, at) ?? {}
    const owed = isSeen(entry) ? Math.min(share.amount, due) : share.amount
    const over = share.amount - owed
    if (over > 0) {
      const left = owed > 0 ? aboveBill(share, over) : share
      const refused = { code: open ? 'TICKET_OVERPAID' : 'TICKET_CLOSED', table }
      await client.command('ticket.pay', left, { background: true, refused })
    }
    if (owed <= 0) return
    await client.command('ticket.pay', { ...share, amount: owed }, { background: true })
    const method = findById(client.state.paymentMethods, share.methodId)?.name
    const payment = [client.money(owed), method].filter(Boolean).join(' · ')
    client.toast(t('payStatus.paysTable', { payment, table }))
  }

  let isBooking = false
  /**
   * What came for an order becomes a share of its table once this till has left that order: every till then knows what is left.
   * Until then it stays with its payment page, and so does what its table can't take yet. `atOnce` leaves the order at hand too.
   */
  async function leave(atOnce = false): Promise<void> {
    // The first digits of a slip aren't its number.
    if (isBooking || (isTyping() && !atOnce)) return
    isBooking = true
    try {
      for (const entry of open().filter((one) => hasCome(one) && (!isSeen(one) || ours.has(one.attempt.id)))) {
        const { body, sheet } = entry
        const { tickets, engagements } = client.state
        const isAtHand = !atOnce && isSameOrder(sheet.basket, client.page.basket)
        // An order that was put aside since is known by its dishes. Those of a paid table may stand on the next order of its guests.
        const table = body.ticketId
          ? billOf(client.state, body.ticketId)
          : tickets.find(({ lines }) => isSameOrder(sheet.basket, lines))
        const ticketId = table?.id ?? body.ticketId
        if (!ticketId || findById(engagements, ticketId)) continue
        // Once others have closed it, its dishes tell no more whose money this is.
        if (ticketId !== body.ticketId) store().put(entry.attempt.id, { body: { ...body, ticketId } })
        const share = shareOf(entry, ticketId)
        if (!share || (table && isAtHand && !wasOff.has(share.id))) continue
        if (isSeen(entry) && isBookedElsewhere(client.state, paying(share))) store().forget(share.id)
        else if (!table || !(isAtHand || bookedSince(entry, share))) {
          // Looked at again after the next sync.
          await pay(entry, share, table).catch(() => undefined)
        }
      }
    } finally {
      isBooking = false
    }
  }

  /** Goes on where this till was before: what that left behind is this page's now, but for the rows of another window. */
  async function start(): Promise<void> {
    const others = await windows.others()
    for (const { attempt, window } of open().filter(isSeen)) {
      if (ours.has(attempt.id) || (window && others.includes(window))) continue
      ours.add(attempt.id)
      wasOff.add(attempt.id)
    }
    await leave()
  }

  /** A refusal is settled once its money went back, or the provider's payments that it names pay for something else. */
  function settleRefusals(): void {
    const entries = store().all()
    const held = new Set(entries.flatMap(({ attempt }) => (attempt.state === 'cancelled' ? [] : attempt.id)))
    // The till may have died once the drawer had paid it out.
    const isBack = ({ id, command: { data } }: RejectedRow) => {
      // Sales of before don't name what a cashier had seen: its own record does.
      const gone = entries.filter((entry) => isSeen(entry) && entry.body.saleId === data.id && leftOf(entry) <= 0)
      const isAll = gone.length > 0 && gone.length === (data.payments as unknown[] | undefined)?.length
      return isAll || paidOutFor(client.state, id).length > 0
    }
    const isUsed = (row: RejectedRow) => {
      const named = listedElsewhere(row.command)
      return !moneyTaken(row) && named.length > 0 && !named.some(({ attemptId = '' }) => held.has(attemptId))
    }
    const over = refused().filter((row) => !isDecided(row) && (isBack(row) || isUsed(row)))
    if (!over.length) return
    const [actor, at] = [client.actor(), client.now()]
    const settle = (rows: readonly RejectedRow[], row: RejectedRow) =>
      resolveMoney(rows, row.id, isBack(row) ? 'returned' : 'repaid', actor, at)
    void client.persist((latest) => ({ ...latest, rejected: over.reduce(settle, latest.rejected ?? []) }))
  }

  /** Whatever is booked by now is no longer kept. */
  function afterSync(): void {
    settleRefusals()
    for (const entry of store().all().filter(isSeen) as InHand[]) {
      if (isBooked(entry) || leftOf(entry) <= 0) store().forget(entry.attempt.id)
    }
    // Others may have closed a table since whose money waits here.
    void leave()
  }

  return { open, ofOrder, isSold, backOf, likeOf, seen, wentBack, rowsOf, start, leave, afterSync }
}

export type MoneyInHand = ReturnType<typeof createMoneyInHand>
