import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isAllocated, isTerminal } from '../../shared/payments/attempts.ts'
import { bookedIn } from '../../shared/payments/came.ts'
import { surchargeFor, withoutSurcharge } from '../../shared/sale/payment-rules.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { surplusId } from '../../shared/tickets/payments.ts'
import { isShareAtOtherTill } from '../../shared/tickets/same-slip.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { paidOutFor } from '../../shared/wire/own-words.ts'
import { type PayRow, proofOf, readSheet, type SavedSheet } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import { isOwnServer } from '../device/envelope.ts'
import { type AttemptStore, createAttemptStore, type StoredAttempt } from '../device/store/attempt-store.ts'

/** Where money is that came at this till, or is being asked for, and how much of it is left. */

/** One payment, with the payment page that it belongs to. It may still be on its way. */
export interface InHand extends StoredAttempt {
  sheet: SavedSheet
}

/** The money has come: a provider says so, or a cashier saw it. */
export const hasCome = ({ attempt }: StoredAttempt): boolean => attempt.state === 'succeeded'

/** The attempt ended without money: the provider took, or returned, nothing. */
const isOver = (entry: StoredAttempt): boolean => isTerminal(entry.attempt.state) && !hasCome(entry)

/** The money came on a cashier's word. */
export const isSeenAttempt = ({ attempt }: StoredAttempt): boolean => 'seen' in attempt

/** What comes of a payment: its method may add a fee. */
export const withFee = (method: PaymentMethod | undefined, amount: number): number =>
  amount + surchargeFor(method, amount)

/** The row of a payment page that asked for this money. */
export const isRowOf = ({ attempt, sheet }: InHand, { id, methodId }: PayRow): boolean =>
  sheet.rowId === id && attempt.methodId === methodId

/** A row of the payment page with the money that came for it. */
export function withMoney(row: PayRow, entry: InHand): PayRow {
  const { id, amount } = entry.attempt
  const reference = row.reference || ('providerRef' in entry.attempt && entry.attempt.providerRef) || ''
  return { ...row, amount, reference, came: { id, amount, ...(isSeenAttempt(entry) && { seen: true }) } }
}

type PlaceClient = Pick<Client, 'state' | 'envelope' | 'page' | 'currentShift' | 'now'>

export function createMoneyPlaces(client: PlaceClient, real: AttemptStore) {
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
    const listed = refused().filter(({ command }) => String(command.data.id).startsWith(surplusId(id)))
    const back = sum(paidOutFor(client.state, id), (row) => row.amount)
    // A cashier sees money come with its fee, and gives some of that back too. What a provider took is told as it came.
    const method = isSeenAttempt(entry) ? findById(client.state.paymentMethods, entry.attempt.methodId) : undefined
    const left = back ? withoutSurcharge(method, withFee(method, amount) - back) : amount
    return left - sum(listed, ({ command }) => Number(command.data.amount))
  }

  /** What `ticket.pay` is told of a payment. */
  function shareOf(entry: InHand, ticketId: string | undefined) {
    const { attempt, body, sheet } = entry
    const asked = sheet.rows.find((row) => isRowOf(entry, row))
    const method = findById(client.state.paymentMethods, attempt.methodId)
    if (!asked || !method || !ticketId) return null
    const row = withMoney(asked, entry)
    const { onTop: heldTip = 0, tipStaff } = sheet
    const takesTip = isOwnServer(client.envelope)
    return {
      id: attempt.id,
      ticketId,
      storeId: body.storeId ?? client.page.activeStore,
      shiftId: client.currentShift()?.id ?? null,
      methodId: attempt.methodId,
      // Where a share can't hold a tip, that pays for the table too, and for its fee.
      amount: takesTip ? row.amount : withoutSurcharge(method, withFee(method, row.amount) + heldTip),
      ...proofOf(method, row),
      ...(row.part?.label && { payer: row.part.label }),
      ...(takesTip && heldTip && { heldTip, ...(tipStaff && { tipStaff }) }),
    }
  }

  /** A share as the shop would hear of it from this till. */
  function paying(share: NonNullable<ReturnType<typeof shareOf>>) {
    const { deviceId = '' } = client.envelope ?? {}
    return { id: share.id, type: 'ticket.pay', data: share, at: client.now(), deviceId }
  }

  /** Its guest showed the slip at another till too, which has taken it as a share of this table. */
  function isCountedThere(entry: InHand): boolean {
    const share = shareOf(entry, entry.body.ticketId)
    return share !== null && isShareAtOtherTill(client.state, paying(share))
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

  return { store, all, refused, backOf, placeOf, open, shareOf, paying }
}

export type MoneyPlaces = ReturnType<typeof createMoneyPlaces>
export type Share = NonNullable<ReturnType<MoneyPlaces['shareOf']>>
