import { rowById } from '../../shared/core/row-index.ts'
import type { BasketLine, PaymentInput } from '../../shared/sale/rows.ts'
import { listedElsewhere } from '../../shared/wire/money-facts.ts'
import { paidOutFor } from '../../shared/wire/own-words.ts'
import { tipWith } from '../checkout/pay-amounts.ts'
import { isSameOrder, type PayRow, type PaySession, type SavedSheet, savedSheet } from '../checkout/pay-session.ts'
import { orderAtHand } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { isDecided, type RejectedRow } from '../device/envelope.ts'
import { moneyTaken, resolveMoney } from '../device/refused/refused-money.ts'
import type { AttemptStore, StoredAttempt } from '../device/store/attempt-store.ts'
import { createLeaving, type LeavingDeps } from './leave-order.ts'
import { createMoneyPlaces, hasCome, isRowOf, isSeenAttempt, withMoney } from './money-place.ts'

/**
 * Money that came at this till, or is being asked for, and that no receipt counts yet. What a cashier saw is known here alone until
 * it is a share of a table or on a receipt; of what a provider was asked for, the server knows too.
 */

type MoneyClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'uid' | 'command' | 'currentShift' | 'persist' | 'actor' | 'now' | 'money' | 'toast'
>

export function createMoneyInHand(client: MoneyClient, real: AttemptStore, deps: LeavingDeps) {
  const places = createMoneyPlaces(client, real)
  const { store, all, refused, backOf, placeOf, open } = places
  const { start, leave, likeOf } = createLeaving(client, places, deps)

  /** The sale of a payment was made, with its money or other money. */
  const isSold = ({ body }: StoredAttempt): boolean => rowById(client.state.sales, body.saleId) !== undefined

  /** What came for the order at hand, whatever its guests ordered or sent back since. */
  const ofOrder = (basket: readonly BasketLine[]) =>
    open().filter(({ sheet }) => sheet.saleId === client.page.saleId || isSameOrder(sheet.basket, basket))

  /** A cashier saw money come, or typed its slip. Called again, it stores what is known of the same money now. */
  function seen(row: PayRow, session: PaySession): void {
    row.came ??= { id: client.uid(), amount: row.amount, seen: true }
    const { methodId, came } = row
    const { id, amount } = came
    const { activeStore: storeId, pendingTicketName: table } = client.page
    const ticketId = orderAtHand(client.page)
    const shift = client.currentShift()
    const subject = { ...(ticketId && { ticketId }), ...(shift && { shiftId: shift.id }) }
    store().put(id, {
      body: { id, methodId, amount, storeId, saleId: session.saleId, ...subject },
      attempt: { id, methodId, amount, state: 'succeeded', local: true, seen: true },
      window: deps.windows.own,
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
    const entryOf = (row: PayRow) => here.find((entry) => isRowOf(entry, row))
    const known = rows.filter((row) => !row.came || entryOf(row))
    const missing = here.flatMap((entry) => {
      const isThere = known.some((row) => entryOf(row) === entry)
      return isThere ? [] : entry.sheet.rows.filter((row) => entryOf(row) === entry)
    })
    // Another way may have been chosen in the same row while a provider's answer was missing: that payment comes first.
    const stays = (row: PayRow) => row.came !== null || !missing.some(({ id }) => id === row.id)
    return [...known.filter(stays), ...missing].map((row) => {
      const entry = entryOf(row)
      return entry && hasCome(entry) ? withMoney(row, entry) : row
    })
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
