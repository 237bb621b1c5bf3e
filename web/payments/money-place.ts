import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isAllocated, isTerminal } from '../../shared/payments/attempts.ts'
import { storeProofTags } from '../../shared/payments/proofs.ts'
import { findBooking } from '../../shared/payments/received-money.ts'
import { surchargeFor, withoutSurcharge } from '../../shared/sale/payment-rules.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { surplusId } from '../../shared/tickets/payments.ts'
import { isShareAtOtherTill } from '../../shared/tickets/same-slip.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { payoutsFor } from '../../shared/wire/own-words.ts'
import { type PayRow, paymentConfirmation, readSheet, type SavedSheet } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import { type AttemptStore, createAttemptStore, type StoredAttempt } from '../device/store/attempt-store.ts'
import { proofInput } from './row-proof.ts'

/** Tells where each payment of this till is, and how much of it is left. */

/** A payment, received or pending, with its payment page. */
export interface InHand extends StoredAttempt {
  sheet: SavedSheet
}

/** Confirmed by a provider or a cashier. */
export const hasCome = ({ attempt }: StoredAttempt): boolean => attempt.state === 'succeeded'

/** No money was taken or refunded. */
const hasFailed = (entry: StoredAttempt): boolean => isTerminal(entry.attempt.state) && !hasCome(entry)

/** Confirmed by a cashier, not by a provider. */
export const isSeenAttempt = ({ attempt }: StoredAttempt): boolean => 'seen' in attempt

export const amountWithFee = (method: PaymentMethod | undefined, amount: number): number =>
  amount + surchargeFor(method, amount)

export const isPaymentOf = ({ attempt, sheet }: InHand, { id, methodId }: PayRow): boolean =>
  sheet.rowId === id && attempt.methodId === methodId

/** The row of a payment whose money was received. */
export function withPayment(row: PayRow, entry: InHand): PayRow {
  const { id, amount } = entry.attempt
  const reference = row.reference || ('providerRef' in entry.attempt && entry.attempt.providerRef) || ''
  return { ...row, amount, reference, came: { id, amount, ...(isSeenAttempt(entry) && { seen: true }) } }
}

type PlaceClient = Pick<Client, 'state' | 'envelope' | 'page' | 'currentShift' | 'now'>

export function createMoneyPlaces(client: PlaceClient, savedStore: AttemptStore) {
  /** Training has its own payments, which are lost with the page. */
  const practice = createAttemptStore(undefined)
  const store = () => (client.envelope && isTrainingState(client.state) ? practice : savedStore)

  /** Includes refunds, which have no `sheet`. */
  const allPayments = () => store().all() as InHand[]
  const refusedCommands = () => client.envelope?.rejected ?? []

  /** The refund of a payment, pending or done. */
  const refundOf = (id: string) =>
    allPayments().find((entry) => entry.body.refundOf === id && !hasFailed(entry))?.attempt

  /** The amount without what was returned, or is listed as a surplus. */
  function remainingAmount(entry: InHand): number {
    const { id, amount } = entry.attempt
    if (hasFailed(entry) || refundOf(id)?.state === 'succeeded') return 0
    const surplus = refusedCommands().filter(({ command }) => String(command.data.id).startsWith(surplusId(id)))
    const paidOut = sum(payoutsFor(client.state, id), (row) => row.amount)
    // Cashiers confirm, and return, amounts that include the fee.
    const method = isSeenAttempt(entry) ? findById(client.state.paymentMethods, entry.attempt.methodId) : undefined
    const left = paidOut ? withoutSurcharge(method, amountWithFee(method, amount) - paidOut) : amount
    return left - sum(surplus, ({ command }) => Number(command.data.amount))
  }

  /** The data of `ticket.pay`. */
  function shareDataOf(entry: InHand, ticketId: string | undefined) {
    const { attempt, body, sheet } = entry
    const requestedRow = sheet.rows.find((row) => isPaymentOf(entry, row))
    const method = findById(client.state.paymentMethods, attempt.methodId)
    if (!requestedRow || !method || !ticketId) return null
    const row = withPayment(requestedRow, entry)
    const { onTop: heldTip = 0, tipStaff } = sheet
    const takesTip = !client.state.thirdParty
    const storeId = body.storeId ?? client.page.activeStore
    return {
      id: attempt.id,
      ticketId,
      storeId,
      shiftId: client.currentShift()?.id ?? null,
      methodId: attempt.methodId,
      // On servers whose shares have no tip, the tip pays for the table.
      amount: takesTip ? row.amount : withoutSurcharge(method, amountWithFee(method, row.amount) + heldTip),
      ...paymentConfirmation(method, row),
      ...(row.part?.label && { payer: row.part.label }),
      ...(takesTip && isSeenAttempt(entry) && proofInput(row, storeProofTags(client.state, storeId))),
      ...(takesTip && heldTip && { heldTip, ...(tipStaff && { tipStaff }) }),
    }
  }

  function payCommandOf(share: NonNullable<ReturnType<typeof shareDataOf>>) {
    const { deviceId = '' } = client.envelope ?? {}
    return { id: share.id, type: 'ticket.pay', data: share, at: client.now(), deviceId }
  }

  /** Another till has booked the same slip for this table. */
  function isCountedElsewhere(entry: InHand): boolean {
    const share = shareDataOf(entry, entry.body.ticketId)
    return share !== null && isShareAtOtherTill(client.state, payCommandOf(share))
  }

  /**
   * The place of a payment, as in the first table of `shared/payments/money-that-came.md`: on its payment `page`,
   * `counted` by a share or a receipt, `refused`, or `back` with its guest once nothing is left of it.
   */
  function placeOf(entry: InHand): 'page' | 'counted' | 'refused' | 'back' {
    if (remainingAmount(entry) <= 0) return 'back'
    const { state, envelope } = client
    const [{ id }, { saleId }] = [entry.attempt, entry.sheet]
    const isNamed = ({ data }: ClientCommand) => [id, saleId].includes(String(data.id))
    const isRefused = refusedCommands().some(({ command }) => isNamed(command))
    if (isSeenAttempt(entry)) {
      if (rowById(state.ticketPayments, id) ?? rowById(state.sales, saleId)) return 'counted'
      if (isCountedElsewhere(entry)) return 'counted'
      // A payment that is being sent again counts as refused until the shop answers.
      return isRefused || envelope?.outbox.some(isNamed) ? 'refused' : 'page'
    }
    // If the shop refused the sale or share, a provider's payment returns to its page.
    const booking = findBooking(state, id)
    const isOpen = !booking || (isRefused && booking.deviceId === envelope?.deviceId)
    return isOpen && !isAllocated(entry.attempt) ? 'page' : 'counted'
  }

  /** Payments that are on a payment page, latest last. */
  function openPayments(): InHand[] {
    if (!client.envelope) return []
    return allPayments().flatMap((entry) => {
      if (!entry.sheet || placeOf(entry) !== 'page') return []
      return { ...entry, attempt: { ...entry.attempt, amount: remainingAmount(entry) }, sheet: readSheet(entry.sheet) }
    })
  }

  return { store, allPayments, refusedCommands, refundOf, placeOf, openPayments, shareDataOf, payCommandOf }
}

export type MoneyPlaces = ReturnType<typeof createMoneyPlaces>
export type Share = NonNullable<ReturnType<MoneyPlaces['shareDataOf']>>
