import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isAllocated, isTerminal } from '../../shared/payments/attempts.ts'
import { leftOf, moneyOf, paidWith } from '../../shared/payments/came.ts'
import type { BasketLine, SalePayload } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { listedElsewhere } from '../../shared/wire/money-facts.ts'
import type { TillMoney } from '../../shared/wire/table-money.ts'
import type { Client } from '../app/client.ts'
import { orderAtHand } from '../app/page-memory.ts'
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
 * Money that came before its sale is booked: a cashier saw it arrive, a card's slip names it, or a provider confirmed it. It
 * is written down before anything else happens, and only its own way back changes it.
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

  /** What of it no receipt, share or drawer counts here. What the shop refused stands on this till until its next answer. */
  function left({ attempt: { id, methodId, amount }, sheet: { saleId, onTop = 0 } }: InHand): number {
    const came = { id, methodId, amount: amount + onTop, saleId }
    const paid = paidWith(client.state, came)
    // Two tills may have used money of a third at once: the other one's share counts.
    const isRefused =
      paid &&
      refused().some(({ command: { id, data, deviceId } }) => (data.id ?? id) === paid.id && deviceId === paid.deviceId)
    return leftOf(client.state, came) + (isRefused ? paid.amount : 0)
  }

  /** Its sale was made, with this money or another. */
  const isSold = ({ body }: StoredAttempt): boolean => rowById(client.state.sales, body.saleId) !== undefined

  /** What the provider was asked to return of a payment. Its answer may never have come. */
  const backOf = (id: string, known = store().all()) =>
    known.find((entry) => entry.body.refundOf === id && !isOver(entry))?.attempt

  /** All that has no sale yet, the latest last, with what is `left` of each and of its tip. */
  function open(): Array<InHand & { left: number }> {
    if (!client.envelope) return []
    const known = store().all()
    return known.flatMap((entry) => {
      const { attempt, sheet } = entry
      if (!sheet || isOver(entry) || isAllocated(attempt)) return []
      const read = { ...entry, sheet: readSheet(sheet) }
      const open = { ...read, left: left(read) }
      return open.left > 0 && backOf(attempt.id, known)?.state !== 'succeeded' ? open : []
    })
  }

  /** Of the order at hand, also where its guests took another dish in the place of the one that they had paid. */
  const ofOrder = (basket: readonly BasketLine[]) =>
    open().filter(({ sheet }) => sheet.saleId === client.page.saleId || isSameOrder(sheet.basket, basket))

  /** Written down with the sheet that it pays, before anything else happens. */
  function keep(row: PayRow, session: PaySession): void {
    if (!row.came) return
    const { methodId, came } = row
    const { id, amount, seen } = came
    const { activeStore: storeId } = client.page
    const ticketId = orderAtHand(client.page)
    const shift = client.currentShift()
    const alone = { ...session, rows: [row] }
    const { tipStaff }: Partial<SalePayload> = Object.assign({}, ...session.extras.map((extra) => extra.sale?.(alone)))
    const subject = { saleId: session.saleId, ...(ticketId && { ticketId }), ...(shift && { shiftId: shift.id }) }
    store().put(id, {
      body: { id, methodId, amount, storeId, ...subject },
      attempt: { id, methodId, amount, state: 'succeeded', local: true, ...(seen && { seen }) },
      sheet: {
        ...savedSheet(session, row),
        onTop: row.came.tip ?? onTopOf(session, row),
        ...(tipStaff && { tipStaff }),
      },
    })
  }

  /** A cashier saw it arrive, or read it off the slip. Said again, it is the same money with what is known of it now. */
  function seen(row: PayRow, session: PaySession): void {
    row.came ??= { id: client.uid(), amount: row.amount, seen: true }
    keep(row, session)
  }

  /** It was another guest's, or hasn't come: the shop hears of that with the next that this till tells. */
  function wentBack(row: PayRow): void {
    const known = row.came && store().get(row.came.id)
    // The demo has no shop that could hear of it.
    if (known && client.envelope?.demo) store().forget(known.attempt.id)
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
      const { id } = entry.attempt
      // Some of it may have gone back, since the bill became smaller.
      const amount = entry.left - (entry.sheet.onTop ?? 0)
      if (row.came) return row.amount > amount ? { ...row, amount } : row
      const reference = row.reference || ('providerRef' in entry.attempt && entry.attempt.providerRef) || ''
      return { ...row, amount, reference, came: { id, amount, ...(isSeen(entry) && { seen: true }) } }
    })
  }

  /** An order that was put aside. */
  const tableOf = ({ sheet }: InHand) => client.state.tickets.find(({ lines }) => isSameOrder(sheet.basket, lines))

  /**
   * All that cashiers of this till have seen, until the shop's books name it: others can open its order, or may have to look for
   * its guests. With the ids of all that is open here.
   */
  function atTables(): TillMoney & { ids: readonly string[] } {
    const entries = open()
    const named = store()
      .all()
      .filter((entry): entry is InHand => entry.sheet !== undefined)
    const seenHere = named.filter(isSeen)
    return {
      ids: entries.map(({ attempt }) => attempt.id),
      money: seenHere.filter(hasCome).flatMap((entry) => {
        const { body, sheet } = entry
        const ticketId = body.ticketId ?? tableOf(entry)?.id
        // Of guests at the counter nobody else hears while they are served.
        if (!ticketId && sheet.saleId === client.page.saleId) return []
        const tip = sheet.onTop && { tip: sheet.onTop }
        const row = sheet.rows.find(({ id }) => id === sheet.rowId)
        const reference = row && proofOf(undefined, row).reference
        const more = { ...(ticketId && { ticketId }), ...tip, ...(reference && { reference }) }
        return { ...body, ...more, saleId: sheet.saleId, hasCome: true }
      }),
      gone: seenHere.filter(isOver).map(({ attempt }) => attempt.id),
      aside: entries.flatMap((entry) => {
        const ticketId = !isSeen(entry) && !entry.body.ticketId && tableOf(entry)?.id
        return ticketId ? { id: entry.attempt.id, ticketId } : []
      }),
    }
  }

  async function shareOf({ id, storeId = client.page.activeStore }: Ticket, { attempt, sheet }: InHand): Promise<void> {
    const row = rowsOf(sheet).find((each) => each.came?.id === attempt.id)
    const method = findById(client.state.paymentMethods, attempt.methodId)
    if (!row || !method) return
    const place = { ticketId: id, storeId, shiftId: client.currentShift()?.id ?? null }
    const payer = row.part?.label
    const { onTop: heldTip, tipStaff } = sheet
    const share = {
      ...place,
      methodId: method.id,
      amount: row.amount,
      ...proofOf(method, row),
      ...(payer && { payer }),
      ...(heldTip && { heldTip, ...(tipStaff && { tipStaff }) }),
    }
    await client.command('ticket.pay', { id: attempt.id, ...share }, { background: true })
  }

  const names = ({ attempt }: InHand, command: Pick<ClientCommand, 'data'>) =>
    listedElsewhere(command).some((row) => moneyOf(row) === attempt.id)
  /** People say what becomes of it. */
  const isRefused = (entry: InHand) => refused().some((row) => !isDecided(row) && names(entry, row.command))

  let isBooking = false
  /** An order that is put aside takes its money along, as a share of it: every till then knows what is left. */
  async function toTables(): Promise<void> {
    if (isBooking) return
    isBooking = true
    try {
      for (const entry of open()) {
        const isAtHand = isSameOrder(entry.sheet.basket, client.page.basket)
        const table = hasCome(entry) && !isAtHand && !isRefused(entry) && tableOf(entry)
        // More than the table owes by now stays with its order, and the next payment says what goes back.
        if (table) await shareOf(table, entry).catch(() => undefined)
      }
    } finally {
      isBooking = false
    }
  }

  /** What the shop refused is settled once all of its money is: it pays for something else, or went back. */
  function settleRefusals(): void {
    const held = new Set(
      store()
        .all()
        .flatMap(({ attempt }) => (attempt.state === 'cancelled' ? [] : attempt.id)),
    )
    const over = refused().filter((row) => {
      const named = listedElsewhere(row.command).map((payment) => moneyOf(payment) ?? '')
      const isBack = client.state.cashMovements.some(({ moneyId }) => moneyId === row.id)
      return !isDecided(row) && (isBack || (!moneyTaken(row) && named.length > 0 && !named.some((id) => held.has(id))))
    })
    if (!over.length) return
    const [actor, at] = [client.actor(), client.now()]
    const settle = (rows: readonly RejectedRow[], { id }: RejectedRow) => resolveMoney(rows, id, 'repaid', actor, at)
    void client.persist((latest) => ({ ...latest, rejected: over.reduce(settle, latest.rejected ?? []) }))
  }

  /** Whatever the shop has taken by now is no longer kept. */
  function afterSync(): void {
    const waits = (entry: InHand) => client.envelope?.outbox.some((command) => names(entry, command))
    const seenHere = store().all().filter(isSeen) as InHand[]
    // One from before payments named their money holds it itself.
    const isHeld = ({ attempt: { id }, sheet: { saleId } }: InHand) =>
      refused().some(
        ({ command }) => !listedElsewhere(command).length && [id, saleId].includes(String(command.data.id)),
      )
    for (const entry of seenHere) {
      const isDone = left(entry) <= 0 && !waits(entry)
      if (hasCome(entry) && (isDone || isHeld(entry))) store().forget(entry.attempt.id)
    }
    settleRefusals()
    void toTables()
  }

  /** Somebody at another till, or in the office, has said what became of it. */
  function settled(ids: readonly string[]): void {
    ids.forEach(store().forget)
    settleRefusals()
  }

  return { open, ofOrder, isSold, backOf, atTables, keep, seen, wentBack, rowsOf, toTables, afterSync, settled }
}

export type MoneyInHand = ReturnType<typeof createMoneyInHand>
