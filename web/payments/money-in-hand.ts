import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isAllocated, isTerminal } from '../../shared/payments/attempts.ts'
import type { BasketLine, SalePayload } from '../../shared/sale/rows.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import type { TillMoney } from '../../shared/wire/table-money.ts'
import type { Client } from '../app/client.ts'
import { orderAtHand } from '../app/page-memory.ts'
import { onTopOf } from '../checkout/pay-amounts.ts'
import {
  isSameOrder,
  type PayRow,
  type PaySession,
  proofOf,
  type SavedSheet,
  savedSheet,
} from '../checkout/pay-session.ts'
import { isSettled, type RejectedRow } from '../device/envelope.ts'
import { resolveMoney } from '../device/refused/refused-money.ts'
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

  /** The sale or share that took it stands on this till, though it may wait to be sent. */
  function isBooked({ attempt: { id }, sheet }: InHand): boolean {
    const { sales, ticketPayments } = client.state
    return rowById(sales, sheet.saleId) !== undefined || rowById(ticketPayments, id) !== undefined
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
    return known.filter((entry): entry is InHand => {
      const { attempt, sheet } = entry
      if (!sheet || isOver(entry) || isAllocated(attempt)) return false
      return !isBooked(entry as InHand) && backOf(attempt.id, known)?.state !== 'succeeded'
    })
  }

  /** Of the order at hand, also where its guests took another dish in the place of the one that they had paid. */
  const ofOrder = (basket: readonly BasketLine[]) =>
    open().filter(({ sheet }) => sheet.saleId === client.page.saleId || isSameOrder(sheet.basket, basket))

  /** A cashier saw it arrive, or read it off the slip. Said again, it is the same money with what is known of it now. */
  function seen(row: PayRow, session: PaySession): void {
    row.attempt ??= { id: client.uid(), amount: row.amount, seen: true }
    const { methodId, attempt } = row
    const { id, amount } = attempt
    const { activeStore: storeId } = client.page
    const ticketId = orderAtHand(client.page)
    const shift = client.currentShift()
    const alone = { ...session, rows: [row] }
    const { tipStaff }: Partial<SalePayload> = Object.assign({}, ...session.extras.map((extra) => extra.sale?.(alone)))
    const subject = { saleId: session.saleId, ...(ticketId && { ticketId }), ...(shift && { shiftId: shift.id }) }
    store().put(id, {
      body: { id, methodId, amount, storeId, ...subject },
      attempt: { id, methodId, amount, state: 'succeeded', local: true, seen: true },
      sheet: { ...savedSheet(session, row), onTop: onTopOf(session, row), ...(tipStaff && { tipStaff }) },
    })
  }

  /** It was another guest's, or has gone back. */
  function wentBack(row: PayRow): void {
    if (row.attempt) store().forget(row.attempt.id)
    row.attempt = null
  }

  /** The payments of a sheet as its money stands now: none that was booked or went back, and all that came since. */
  function rowsOf({ saleId, rows }: Pick<SavedSheet, 'saleId' | 'rows'>): PayRow[] {
    const held = open().filter((entry) => entry.sheet.saleId === saleId)
    const entryOf = ({ id, methodId }: PayRow) =>
      held.find(({ sheet, attempt }) => sheet.rowId === id && attempt.methodId === methodId)
    const known = rows.filter((row) => !row.attempt || entryOf(row))
    const missing = held.flatMap((entry) => {
      const isThere = known.some((row) => entryOf(row) === entry)
      return isThere ? [] : entry.sheet.rows.filter((row) => entryOf(row) === entry)
    })
    // A way to pay that was chosen while nobody knew how the one before ended, and that took nothing yet, makes way for it.
    const stays = (row: PayRow) => row.attempt !== null || !missing.some(({ id }) => id === row.id)
    return [...known.filter(stays), ...missing].map((row) => {
      const entry = entryOf(row)
      if (!entry || !hasCome(entry) || row.attempt) return row
      const { id, amount } = entry.attempt
      const reference = row.reference || ('providerRef' in entry.attempt && entry.attempt.providerRef) || ''
      return { ...row, amount, reference, attempt: { id, amount, ...(isSeen(entry) && { seen: true }) } }
    })
  }

  const isAbout = ({ attempt, sheet }: InHand, data: unknown) =>
    [attempt.id, sheet.saleId].includes((data as { id: string }).id)

  /** A refused sale holds its money, until somebody settles it. */
  const refusalOf = (entry: InHand) =>
    client.envelope?.rejected?.find((row) => !isSettled(row) && isAbout(entry, row.command.data))

  /** An order that was put aside. */
  const tableOf = ({ sheet }: InHand) => client.state.tickets.find(({ lines }) => isSameOrder(sheet.basket, lines))

  /** What came, or is on its way, for orders that others can open: they have yet to hear of it. With the ids of all that is open here. */
  function atTables(): TillMoney & { ids: readonly string[] } {
    const entries = open()
    const atTable = entries.flatMap((entry) => {
      const ticketId = entry.body.ticketId ?? tableOf(entry)?.id
      return ticketId && !refusalOf(entry) ? { ...entry, ticketId } : []
    })
    return {
      ids: entries.map(({ attempt }) => attempt.id),
      money: atTable
        .filter(isSeen)
        .map(({ body, sheet, ticketId }) => ({ ...body, ticketId, saleId: sheet.saleId, hasCome: true })),
      aside: atTable
        .filter((entry) => !isSeen(entry) && !entry.body.ticketId)
        .map(({ attempt: { id }, ticketId }) => ({ id, ticketId })),
    }
  }

  async function shareOf({ id, storeId = client.page.activeStore }: Ticket, { attempt, sheet }: InHand): Promise<void> {
    const row = rowsOf(sheet).find((each) => each.attempt?.id === attempt.id)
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

  let isBooking = false
  /** An order that is put aside takes its money along, as a share of it: every till then knows what is left. */
  async function toTables(): Promise<void> {
    if (isBooking || !store().all().length) return
    isBooking = true
    try {
      for (const entry of open()) {
        const { sheet } = entry
        const isAtHand = isSameOrder(sheet.basket, client.page.basket)
        const table = hasCome(entry) && !isAtHand && !refusalOf(entry) && !entry.refused && tableOf(entry)
        if (table) await shareOf(table, entry)
      }
    } catch {
      // More than the table owes by now stays with its order, and the next payment says what goes back.
    } finally {
      isBooking = false
    }
  }

  /** A share that the shop refused was taken with the whole bill: nobody gives it back. */
  const repaid = ({ id }: RejectedRow) =>
    client.persist((latest) => ({
      ...latest,
      rejected: resolveMoney(latest.rejected ?? [], id, 'repaid', client.actor(), client.now()),
    }))

  /** What stands in the shop's books is nobody's question any more, nor is a refusal that somebody settled. */
  function synced(): void {
    for (const entry of store().all()) {
      // What became of a provider's, the shop's server tells.
      if (!isSeen(entry)) continue
      const known = entry as InHand
      const waits = client.envelope?.outbox.some(({ data }) => isAbout(known, data))
      const refusal = refusalOf(known)
      if (!waits && (isBooked(known) || (entry.refused && !refusal))) store().forget(entry.attempt.id)
      else if (refusal) store().put(entry.attempt.id, { refused: true })
      if (refusal && !waits && isBooked(known)) void repaid(refusal)
    }
    void toTables()
  }

  return { open, ofOrder, isSold, backOf, atTables, seen, wentBack, rowsOf, toTables, synced }
}

export type MoneyInHand = ReturnType<typeof createMoneyInHand>
