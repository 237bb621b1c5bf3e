import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { AnyAttempt } from '../../shared/payments/rows.ts'
import { isPspMethod, QRIS_MAX } from '../../shared/plugins/psp/engine.ts'
import { surchargeFor } from '../../shared/sale/payment-rules.ts'
import { paymentProvider, pluginActive } from '../../shared/schemas/hooks.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { excessShares, rowDue, shareRefund, tipAmount } from '../checkout/pay-amounts.ts'
import {
  isPaidElsewhere,
  isReceived,
  type OpenSheet,
  type PayExtra,
  type PayMethod,
  type PayRow,
  type PaySession,
  rowAttempt,
  savedSheet,
} from '../checkout/pay-session.ts'
import { payFigures } from '../checkout/rehearsal.ts'
import { currentOrderId } from '../client/basket.ts'
import { canRefund } from '../client/can-refund.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { bookedText } from '../device/refused/similar-slip-texts.ts'
import { t } from '../i18n.ts'
import type { PspCallbacks } from '../plugins/psp/qris.ts'
import type { FollowedPayment, PaymentCallbacks, PaySheet, RequestedPayment } from '../shell/pay-sheet.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice, tag } from '../ui/states.ts'
import type { PaymentStatus } from './attempt-service.ts'
import type { MoneyInHand } from './money-in-hand.ts'
import { hasCome, type InHand, isSeenAttempt } from './money-place.ts'

/** Payments through a provider: the sale is made only after the provider has confirmed them. */

export interface ProviderDeps {
  sheet: OpenSheet
  status: PaymentStatus
  inHand: MoneyInHand
  terminal: Pick<PaySheet, 'pay'>
  /** QRIS codes for one payment. */
  psp: {
    /** Preloads the code's screen, in case the network drops. */
    warm(): void
    pay(body: RequestedPayment, callbacks: PspCallbacks, saved: unknown): Promise<void>
  }
  /** Ids of payments for this table at other tills that the cashier was warned of. */
  announcedIds(): readonly string[]
  payOut(given: CashPayout): void
  /** The till is locked, or something is open over it. */
  isBusy(): boolean
}

type ProviderClient = SyncingClient &
  Pick<Client, 'money' | 'state' | 'toast' | 'showError' | 'currentShift' | 'can' | 'role' | 'actor'>

export function createProviderRow(client: ProviderClient, deps: ProviderDeps) {
  const { sheet, status, inHand } = deps

  function takes(method: PayMethod): boolean {
    const { state, page } = client
    // Training takes no real payments.
    if (paymentProvider(method) === 'manual' || isTrainingState(state)) return false
    if (!isPspMethod(method)) return true
    deps.psp.warm()
    return pluginActive(state, 'psp', page.activeStore)
  }

  const isOpen = (row: PayRow, session: PaySession) => sheet.session() === session && session.rows.includes(row)

  function markReceived(row: PayRow, { id, amount }: Pick<AnyAttempt, 'id' | 'amount'>, reference = ''): void {
    Object.assign(row, { amount, came: { id, amount }, reference: reference || row.reference })
  }

  /** Starts a payment and follows it until it is decided. With an id in `body`, it continues an earlier one. */
  function requestPayment(
    row: PayRow,
    session: PaySession,
    body: RequestedPayment,
    onPaid: () => unknown = sheet.confirm,
  ): void {
    const method = findById(session.methods, row.methodId)
    const saved = savedSheet(session, row)
    const onError: PaymentCallbacks['onError'] = client.showError
    const onSucceeded = async ({ body: payment }: FollowedPayment, reference = '') => {
      if (!isOpen(row, session)) return
      markReceived(row, payment, reference)
      sheet.paint()
      // Another till may have closed the table.
      if (body.ticketId) await syncBriefly(client)
      if (isOpen(row, session) && !isPaidElsewhere(client, session)) await onPaid()
      else sheet.paint()
    }
    const onFallback: PspCallbacks['onFallback'] = (other) => {
      if (!isOpen(row, session)) return
      client.toast(t('plugin.psp.staticNotice'))
      sheet.useMethod(row, other.id)
    }
    const request =
      method && isPspMethod(method)
        ? deps.psp.pay(body, { onSucceeded, onError, onFallback }, saved)
        : deps.terminal.pay(body, { onSucceeded, onError }, saved)
    request.catch(client.showError)
  }

  /** Checks pending refunds: their answers may have been lost. */
  async function checkRefunds(session: PaySession): Promise<void> {
    for (const row of session.rows) {
      const refund = row.came && inHand.refundOf(row.came.id)
      const answer = refund && (await status.consult(refund.id).catch(() => null))
      if (answer?.attempt.state === 'succeeded') clearRefunded(row, session)
    }
  }

  /** Continues a payment page: makes the sale if all is paid, else leaves it to the cashier. */
  async function continueSession(session: PaySession): Promise<unknown> {
    // Another till may have changed the table.
    if (currentOrderId(client.page)) await syncBriefly(client)
    await checkRefunds(session)
    if (sheet.session() !== session) return
    if (isPaidElsewhere(client, session)) return sheet.paint()
    const paying = session.rows.filter((row) => row.amount > 0)
    const paid = sum(paying.filter(isReceived), (row) => row.amount)
    sheet.paint()
    // Automatic only if providers confirmed everything: cashiers may still correct their own entries.
    if (paying.every(isReceived)) return paying.every(rowAttempt) && sheet.confirm()
    for (const row of paying.filter(rowAttempt)) await sheet.bookShare(row)
    return paid > 0 && client.toast(t('checkout.goesOn', { amount: client.money(paid) }))
  }

  /**
   * Reopens a payment after a crash, a lost network or a closed page, so that nobody pays twice. Returns false if
   * another order is at hand.
   */
  function reopenPayment({ sheet: saved }: InHand): boolean {
    const openSession = sheet.session()
    // An open payment page is newer than the stored one.
    const rows = inHand.currentRows(openSession?.saleId === saved.saleId ? openSession : saved)
    const session = sheet.resume({ ...saved, rows })
    if (!session) return false
    const pending = inHand.openPayments().find((entry) => entry.sheet.saleId === session.saleId && !hasCome(entry))
    const row = pending && session.rows.find(({ id }) => id === pending.sheet.rowId)
    if (row && !isReceived(row)) requestPayment(row, session, pending.body, () => continueSession(session))
    else void continueSession(session)
    return true
  }

  /** Reopens the latest payment for the order at hand. */
  const reopenLatest = (): boolean => inHand.openPayments().toReversed().some(reopenPayment)

  function collect(row: PayRow, session: PaySession, share?: () => Promise<unknown>): void {
    const method = findById(session.methods, row.methodId)
    if (method && isPspMethod(method) && row.amount > QRIS_MAX) throw new Error(t('error.PSP_AMOUNT_LIMIT'))
    // A tip in a provider's payment couldn't be removed afterwards.
    if (tipAmount(session, row)) throw new Error(t('tip.inMoney'))
    const knownIds = new Set(session.rows.map(({ came }) => came?.id))
    // Continue an earlier payment for this order: the guest must not pay twice.
    const earlier = inHand.paymentsForOrder(session.basket).find(({ attempt }) => !knownIds.has(attempt.id))
    if (earlier) {
      // The sheet must finish this confirmation first.
      setTimeout(() => isOpen(row, session) && reopenPayment(earlier))
      return
    }
    if (client.networkDown()) {
      // Check the connection for the next try.
      void client.sync(false)
      // The QRIS screen handles this itself, and offers the printed code.
      if (!(method && isPspMethod(method))) throw new Error(t('payStatus.offline'))
    }
    const { methodId, amount } = row
    const { activeStore: storeId } = client.page
    const ticketId = currentOrderId(client.page)
    // A share names its table and no sale: several tills may take shares at once.
    const subject = { ...(ticketId && { ticketId }), ...(!share && { saleId: session.saleId }) }
    const acceptedIds = deps.announcedIds()
    const about = {
      ...subject,
      shiftId: client.currentShift()?.id ?? null,
      ...(acceptedIds.length && { knows: acceptedIds }),
    }
    requestPayment(row, session, { methodId, amount, storeId, ...about }, share)
  }

  // ---------- too much money ----------

  const sendButton = ({ id, amount }: PayRow): Markup =>
    ghost(t('payBack.send', { amount: client.money(amount) }), 'pay-send-back', { id })

  /** The table was paid elsewhere. Providers refund their payment; others are listed as refused once confirmed. */
  function paidElsewhereNotice(row: PayRow, { methods }: PaySession): Markup {
    const amount = client.money(row.amount)
    const method = findById(methods, row.methodId)?.name ?? row.methodId
    if (!rowAttempt(row)) return notice(t('payBack.inCash', { amount, method }), 'warn')
    const button = canRefund(client) && sendButton(row)
    return html`${notice(t(button ? 'payBack.sendIt' : 'payBack.byManager', { amount, method }), 'warn')}${button}`
  }

  /**
   * The payments exceed the bill. Providers refund a payment whole; for others, the surplus is paid out of the drawer,
   * with a manager's approval.
   */
  function surplusNotice(row: PayRow, session: PaySession): Markup {
    const amount = client.money(rowAttempt(row) ? row.amount : amountToReturn(row, session))
    const button = rowAttempt(row)
      ? canRefund(client) && sendButton(row)
      : client.can('cash.move') && ghost(t('payBack.cash', { amount }), 'pay-back-cash', { id: row.id })
    return button || notice(t('payBack.managerSends', { amount }), 'warn')
  }

  /** Asks the provider to refund a payment. Repeating it makes no second refund. */
  async function sendBack(row: PayRow): Promise<void> {
    const { came, methodId } = row
    if (!came) return
    const { id, amount } = came
    try {
      await status.sendBack({ id, methodId, amount, storeId: client.page.activeStore })
    } catch (error) {
      sheet.paint()
      throw error
    }
    const session = sheet.session()
    if (session) clearRefunded(row, session)
    client.toast(t('payBack.sent', { amount: client.money(amount) }))
  }

  /** After a refund, the row is due again unless others have paid. */
  function clearRefunded(row: PayRow, session: PaySession): void {
    inHand.clearPayment(row)
    row.amount = 0
    if (!isPaidElsewhere(client, session)) row.amount = rowDue(session, row)
    sheet.redraw()
  }

  const isBeingRefunded = ({ came }: PayRow) => came !== null && inHand.refundOf(came.id) !== undefined

  const feeOf = ({ methodId }: PayRow, amount: number) =>
    surchargeFor(findById(client.state.paymentMethods, methodId), amount)

  const surplusOf = (row: PayRow, session: PaySession) => Math.min(row.amount, payFigures(session).excess)

  /** The surplus with its fee, since it paid for nothing. Includes the tip if nothing of the payment is left. */
  function amountToReturn(row: PayRow, session: PaySession): number {
    const kept = row.amount - surplusOf(row, session)
    return row.amount - kept + feeOf(row, row.amount) - feeOf(row, kept) + (kept ? 0 : tipAmount(session, row))
  }

  /** Pays the surplus out of the drawer. */
  function returnSurplus(row: PayRow, session: PaySession): void {
    const { methodId, came } = row
    const [surplus, amount] = [surplusOf(row, session), amountToReturn(row, session)]
    if (!came || !surplus) return
    const name = findById(client.state.paymentMethods, methodId)?.name
    const what = [name, row.edcReference].filter(Boolean).join(' ')
    const word = t('payBack.word', { name: staffName(client.state, client.actor()), what })
    const reason = [t('payStatus.resolution.refunded'), name, client.page.pendingTicketName].filter(Boolean).join(' · ')
    const money = { moneyId: came.id, came: [{ methodId, amount }], word }
    // After another till has closed the table, the list of refusals handles this payment.
    const isOwed = () => inHand.openPayments().some(({ attempt }) => attempt.id === came.id)
    function recordPayout(): void {
      const left = row.amount - surplus
      if (left > 0) inHand.recordSeen(Object.assign(row, { amount: left, came: { ...came, amount: left } }), session)
      else inHand.clearPayment(row)
    }
    deps.payOut({
      amount,
      reason,
      ...money,
      isOwed,
      isOnlyKnownHere: () => true,
      recordPayout,
      afterPayout: reopenLatest,
    })
  }

  const extra: PayExtra & Screen = {
    name: 'provider',
    rowFields(row, session) {
      if (isBeingRefunded(row)) return html`${notice(t('payBack.unsure'), 'warn')}${sendButton(row)}`
      if (isReceived(row) && isPaidElsewhere(client, session)) return paidElsewhereNotice(row, session)
      const receivedText = ['✓', t('payStatus.state.succeeded'), row.reference].filter(Boolean).join(' ')
      const isOverpaid = isReceived(row) && payFigures(session).excess > 0
      const isProven = rowAttempt(row) && tag(receivedText, 'green')
      const similar = inHand.similarSlipOf(row)
      const proof = html`${isProven}${similar && notice(bookedText(similar), 'warn')}`
      return isOverpaid ? html`<div class="pay-proof wrap">${proof}${surplusNotice(row, session)}</div>` : proof
    },
    missing: (row) => (isBeingRefunded(row) ? t('payBack.unsure') : null),
    headline(session) {
      const amount = shareRefund(session) - excessShares(session)
      return html`${amount > 0 && notice(t('payBack.share', { amount: client.money(amount) }), 'warn')}`
    },
    actions: {
      'pay-send-back': ({ dataset }) => {
        const row = sheet.row(dataset.id)
        return row && sendBack(row)
      },
      'pay-back-cash': ({ dataset }) => {
        const row = sheet.row(dataset.id)
        const session = sheet.session()
        return row && session && returnSurplus(row, session)
      },
    },
    provider: { takes, collect },
    resumePayment: reopenLatest,
    refundExcess(session) {
      // With several payments, the cashier chooses which one to return.
      const [row, other] = session.rows.filter(isReceived)
      if (!row || other || rowAttempt(row) || !surplusOf(row, session) || !client.can('cash.move')) return false
      returnSurplus(row, session)
      return true
    },
  }

  /** Checks earlier provider payments of this till, and reopens the page of one that no sale counts yet. */
  async function recoverPayments(): Promise<void> {
    const { envelope } = client
    if (!envelope || envelope.demo || isTrainingState(envelope.state)) return
    // An open payment is followed already.
    if (deps.isBusy()) return void (await status.refreshExceptions())
    await status.recover(inHand.isSold)
    // Payments that a cashier confirmed need no check.
    const pending = inHand.openPayments().filter((entry) => !isSeenAttempt(entry))
    if (!deps.isBusy()) pending.toReversed().some(reopenPayment)
  }

  return { extra, recoverPayments }
}
