import { sum } from '../../shared/core/money.ts'
import { firstNaming, rowById, rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isAllocated, isTerminal } from '../../shared/payments/attempts.ts'
import { hasSlip, moneyIn } from '../../shared/payments/came.ts'
import type { BasketLine, SalePayload } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { paidElsewhere } from '../../shared/tickets/paid-anyway.ts'
import { ticketDue } from '../../shared/tickets/payments.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { listedElsewhere } from '../../shared/wire/money-facts.ts'
import type { Client } from '../app/client.ts'
import { onTopOf } from '../checkout/pay-amounts.ts'
import {
  isSameOrder,
  type PayRow,
  type PaySession,
  proofOf,
  readSheet,
  type SavedSheet,
  savedSheet,
} from '../checkout/pay-session.ts'
import { isDecided, type RejectedRow } from '../device/envelope.ts'
import { moneyTaken, resolveMoney } from '../device/refused/refused-money.ts'
import { type AttemptStore, createAttemptStore, type StoredAttempt } from '../device/store/attempt-store.ts'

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
  'state' | 'envelope' | 'page' | 'uid' | 'command' | 'currentShift' | 'persist' | 'actor' | 'now'
>

/** Practice has money of its own, which goes with the page. */
function practiceStore(): AttemptStore {
  const rows = new Map<string, string>()
  return createAttemptStore({ getItem: (key) => rows.get(key) ?? null, setItem: (key, text) => rows.set(key, text) })
}

export function createMoneyInHand(client: MoneyClient, real: AttemptStore) {
  const practice = practiceStore()
  const store = () => (client.envelope && isTrainingState(client.state) ? practice : real)

  const refused = () => client.envelope?.rejected ?? []

  /**
   * A receipt or a share counts it. What a cashier saw stands in the list of refusals too, or goes again from there; a provider's
   * money is open again then.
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
    const by = rowById(ticketPayments, id) ?? firstNaming(sales, moneyIn, id)
    return by !== undefined && !(isRefused && by.deviceId === client.envelope?.deviceId)
  }

  /** Of what a cashier saw, a part may have gone back out of the drawer. */
  const leftOf = ({ attempt: { id, amount } }: StoredAttempt): number =>
    amount - sum(rowsWith(client.state.cashMovements, 'moneyId', id), (back) => back.amount)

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

  /** Another window of this till may be in the middle of a slip's number. */
  const ours = new Set<string>()

  /** A cashier saw it arrive, or read it off the slip. Said again, it is the same money with what is known of it now. */
  function seen(row: PayRow, session: PaySession): void {
    row.came ??= { id: client.uid(), amount: row.amount, seen: true }
    const { methodId, came } = row
    const { id, amount } = came
    ours.add(id)
    const { activeStore: storeId, currentTicket, pendingTicketName: table } = client.page
    const shift = client.currentShift()
    const alone = { ...session, rows: [row] }
    const { tipStaff }: Partial<SalePayload> = Object.assign({}, ...session.extras.map((extra) => extra.sale?.(alone)))
    const subject = { ...(currentTicket && { ticketId: currentTicket }), ...(shift && { shiftId: shift.id }) }
    store().put(id, {
      body: { id, methodId, amount, storeId, saleId: session.saleId, ...subject },
      attempt: { id, methodId, amount, state: 'succeeded', local: true, seen: true },
      sheet: { ...savedSheet(session, row), table, onTop: onTopOf(session, row), ...(tipStaff && { tipStaff }) },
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

  /** What the table doesn't owe any more is refused, and stands in the list of refusals until somebody has dealt with it. */
  async function shareOf(entry: InHand, ticketId: string, keepsRefusal: boolean, due = 0): Promise<void> {
    const { attempt, body, sheet } = entry
    const row = rowsOf(sheet).find((each) => each.came?.id === attempt.id)
    const method = findById(client.state.paymentMethods, attempt.methodId)
    if (!row || !method) return
    const payer = row.part?.label
    const { onTop: heldTip, tipStaff } = sheet
    const money = {
      id: attempt.id,
      ticketId,
      storeId: body.storeId ?? client.page.activeStore,
      shiftId: client.currentShift()?.id ?? null,
      methodId: method.id,
      amount: row.amount,
      ...proofOf(method, row),
      ...(payer && { payer }),
    }
    const share = { ...money, ...(heldTip && { heldTip, ...(tipStaff && { tipStaff }) }) }
    const sold = { type: 'sale.complete', data: { ticketId, lines: sheet.basket }, at: client.now() }
    const paid = keepsRefusal && paidElsewhere(client.state, sold)
    if (paid && hasSlip(paid, share)) return store().forget(attempt.id)
    const refused = { background: true, keepsRefusal: { table: sheet.table } }
    const over = due > 0 ? share.amount - due : 0
    const owed = over > 0 ? { ...share, amount: due } : share
    await client.command('ticket.pay', owed, keepsRefusal ? refused : { background: true })
    if (over <= 0) return
    // What the table doesn't owe is its guest's: the list of refusals names it until it went back.
    await client.command('ticket.pay', { ...money, id: `${money.id}:over`, amount: over }, refused)
  }

  let isBooking = false
  /**
   * What came for an order becomes a share of its table once this till has left that order: every till then knows what is left.
   * Until then it stays with its payment page. Once others have closed the table, it is refused.
   */
  async function leave(): Promise<void> {
    if (isBooking) return
    isBooking = true
    try {
      for (const entry of open().filter(hasCome)) {
        const { body, sheet } = entry
        const isAtHand = isSameOrder(sheet.basket, client.page.basket)
        const table = client.state.tickets.find(({ lines }) => isSameOrder(sheet.basket, lines))
        const ticketId = table?.id ?? body.ticketId
        if (!ticketId || findById(client.state.engagements, ticketId) || (isAtHand && table)) continue
        if (isSeen(entry) && !ours.has(entry.attempt.id)) continue
        const due = (!isAtHand && isSeen(entry) && ticketDue(client.state, ticketId, client.now())?.due) || 0
        await shareOf(entry, ticketId, isSeen(entry) && !table, due).catch(() => undefined)
      }
    } finally {
      isBooking = false
    }
  }

  /** Goes on where this till was before: what that left behind is this page's now. */
  function start(): Promise<void> {
    for (const { attempt } of open()) ours.add(attempt.id)
    return leave()
  }

  /** Its table was paid elsewhere meanwhile: people say in the list of refusals what becomes of it. */
  async function refuse(session: PaySession): Promise<void> {
    for (const entry of open().filter((one) => isSeen(one) && one.sheet.saleId === session.saleId)) {
      await shareOf(entry, entry.body.ticketId ?? session.saleId, true)
    }
  }

  /** A refusal is settled once its money went back, or the provider's payments that it names pay for something else. */
  function settleRefusals(): void {
    const held = new Set(
      store()
        .all()
        .flatMap(({ attempt }) => (attempt.state === 'cancelled' ? [] : attempt.id)),
    )
    const over = refused().filter((row) => {
      if (isDecided(row)) return false
      const named = listedElsewhere(row.command)
      const isUsed = !moneyTaken(row) && named.length > 0 && !named.some(({ attemptId = '' }) => held.has(attemptId))
      // The till may have died once the drawer had paid it out.
      return isUsed || rowsWith(client.state.cashMovements, 'moneyId', row.id).length > 0
    })
    if (!over.length) return
    const [actor, at] = [client.actor(), client.now()]
    const settle = (rows: readonly RejectedRow[], { id }: RejectedRow) => resolveMoney(rows, id, 'repaid', actor, at)
    void client.persist((latest) => ({ ...latest, rejected: over.reduce(settle, latest.rejected ?? []) }))
  }

  /** Whatever is booked by now is no longer kept. */
  function afterSync(): void {
    for (const entry of store().all().filter(isSeen) as InHand[]) {
      if (isBooked(entry) || leftOf(entry) <= 0) store().forget(entry.attempt.id)
    }
    settleRefusals()
    // Others may have closed a table since whose money waits here.
    void leave()
  }

  return { open, ofOrder, isSold, backOf, seen, wentBack, rowsOf, start, leave, refuse, afterSync }
}

export type MoneyInHand = ReturnType<typeof createMoneyInHand>
