import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { KnownAttempt } from '../../shared/payments/rows.ts'
import { isPspMethod, QRIS_MAX } from '../../shared/plugins/psp/engine.ts'
import { surchargeFor } from '../../shared/sale/payment-rules.ts'
import { paymentProvider, pluginActive } from '../../shared/schemas/hooks.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import { givenBack, onTopOf, rowDue, sharesTooMuch } from '../checkout/pay-amounts.ts'
import {
  isPaidElsewhere,
  isThere,
  type OpenSheet,
  type PayExtra,
  type PayMethod,
  type PayRow,
  type PaySession,
  rowAttempt,
  savedSheet,
} from '../checkout/pay-session.ts'
import { payFigures } from '../checkout/rehearsal.ts'
import { orderAtHand } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { givesBack } from '../client/gives-back.ts'
import { type HearingClient, hearOthers } from '../client/hear-others.ts'
import type { PayingOut } from '../client/paying-out.ts'
import type { Screen } from '../client/screen.ts'
import { bookedText } from '../device/refused/like-slip-words.ts'
import { t } from '../i18n.ts'
import type { PspTold } from '../plugins/psp/qris.ts'
import type { AskedPayment, Followed, PaymentNews, PaySheet } from '../shell/pay-sheet.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice, tag } from '../ui/states.ts'
import type { PaymentStatus } from './attempt-service.ts'
import type { MoneyInHand } from './money-in-hand.ts'
import { hasCome, type InHand, isSeenAttempt } from './money-place.ts'

/** Payments whose money a provider takes: the sale is made once it says that the money came, and on nobody else's word. */

export interface ProviderDeps {
  sheet: OpenSheet
  status: PaymentStatus
  inHand: MoneyInHand
  terminal: Pick<PaySheet, 'pay'>
  /** A live QRIS code. */
  psp: {
    /** Loads the page of the code before the network may drop. */
    warm(): void
    pay(body: AskedPayment, told: PspTold, saved: unknown): Promise<void>
  }
  /** Payments for the same table at other tills, which the cashier has read about and goes on beside. */
  knows(): readonly string[]
  /** Hands money out of the drawer. */
  payOut(given: PayingOut): void
  /** Nobody works here now, or something is open over the till. */
  isBusy(): boolean
}

type ProviderClient = HearingClient &
  Pick<Client, 'money' | 'state' | 'toast' | 'showError' | 'currentShift' | 'can' | 'role' | 'actor'>

export function createProviderRow(client: ProviderClient, deps: ProviderDeps) {
  const { sheet, status, inHand } = deps

  function takes(method: PayMethod): boolean {
    const { state, page } = client
    // Nobody practises with real money.
    if (paymentProvider(method) === 'manual' || isTrainingState(state)) return false
    if (!isPspMethod(method)) return true
    deps.psp.warm()
    return pluginActive(state, 'psp', page.activeStore)
  }

  const isOpen = (row: PayRow, session: PaySession) => sheet.session() === session && session.rows.includes(row)

  /** Notes that the money of a payment has come. */
  function take(row: PayRow, { id, amount }: Pick<KnownAttempt, 'id' | 'amount'>, reference = ''): void {
    Object.assign(row, { amount, came: { id, amount }, reference: reference || row.reference })
  }

  /** Asks for a payment, and follows it until the provider has decided. With an id in `body`, it was asked for before. */
  function ask(row: PayRow, session: PaySession, body: AskedPayment, then: () => unknown = sheet.confirm): void {
    const method = findById(session.methods, row.methodId)
    const saved = savedSheet(session, row)
    const onError: PaymentNews['onError'] = client.showError
    const onSucceeded = async ({ body: { id, amount } }: Followed, reference = '') => {
      if (!isOpen(row, session)) return
      take(row, { id, amount }, reference)
      sheet.paint()
      // Somebody may have paid for the same table meanwhile.
      if (body.ticketId) await hearOthers(client)
      if (isOpen(row, session) && !isPaidElsewhere(client, session)) await then()
      else sheet.paint()
    }
    const onFallback: PspTold['onFallback'] = (other) => {
      if (!isOpen(row, session)) return
      client.toast(t('plugin.psp.staticNotice'))
      sheet.useMethod(row, other.id)
    }
    const asked =
      method && isPspMethod(method)
        ? deps.psp.pay(body, { onSucceeded, onError, onFallback }, saved)
        : deps.terminal.pay(body, { onSucceeded, onError }, saved)
    asked.catch(client.showError)
  }

  /** Asks what became of money that was being sent back: the answer may never have reached this till. */
  async function hearReturns(session: PaySession): Promise<void> {
    for (const row of session.rows) {
      const back = row.came && inHand.backOf(row.came.id)
      const now = back && (await status.consult(back.id).catch(() => null))
      if (now?.attempt.state === 'succeeded') returned(row, session)
    }
  }

  /** Goes on with a payment page that was opened again: makes its sale where all is paid, and else leaves it to the cashier. */
  async function takeStock(session: PaySession): Promise<unknown> {
    // Others may have gone on with this table since.
    if (orderAtHand(client.page)) await hearOthers(client)
    await hearReturns(session)
    if (sheet.session() !== session) return
    if (isPaidElsewhere(client, session)) return sheet.paint()
    const paying = session.rows.filter((row) => row.amount > 0)
    const paid = sum(paying.filter(isThere), (row) => row.amount)
    sheet.paint()
    // The sale is made by itself only where providers confirmed everything: a cashier may still correct what they noted.
    if (paying.every(isThere)) return paying.every(rowAttempt) && sheet.confirm()
    for (const row of paying.filter(rowAttempt)) await sheet.keepShare(row)
    return paid > 0 && client.toast(t('checkout.goesOn', { amount: client.money(paid) }))
  }

  /**
   * Opens a payment again that a till left when it died or lost its network, or whose page was closed: nobody pays it twice. False
   * where its order isn't the one at hand.
   */
  function goOn({ sheet: saved }: InHand): boolean {
    const live = sheet.session()
    // Where this payment is still open, its sheet knows more than what was stored.
    const rows = inHand.rowsOf(live?.saleId === saved.saleId ? live : saved)
    const session = sheet.resume({ ...saved, rows })
    if (!session) return false
    const asked = inHand.open().find((entry) => entry.sheet.saleId === session.saleId && !hasCome(entry))
    const row = asked && session.rows.find(({ id }) => id === asked.sheet.rowId)
    if (row && !isThere(row)) ask(row, session, asked.body, () => takeStock(session))
    else void takeStock(session)
    return true
  }

  /** Opens the latest payment that was left for the order at hand. */
  const goesOn = (): boolean => inHand.open().toReversed().some(goOn)

  function collect(row: PayRow, session: PaySession, share?: () => Promise<unknown>): void {
    const method = findById(session.methods, row.methodId)
    if (method && isPspMethod(method) && row.amount > QRIS_MAX) throw new Error(t('error.PSP_AMOUNT_LIMIT'))
    // A provider is asked for the bill alone: a tip could no longer be taken off once the money has come.
    if (onTopOf(session, row)) throw new Error(t('tip.inMoney'))
    const used = new Set(session.rows.map(({ came }) => came?.id))
    // This payment was asked for before, or has come: its guest pays once.
    const earlier = inHand.ofOrder(session.basket).find(({ attempt }) => !used.has(attempt.id))
    if (earlier) {
      // The sheet takes no other confirmation until this one ends.
      setTimeout(() => isOpen(row, session) && goOn(earlier))
      return
    }
    if (client.networkDown()) {
      // Whoever tries again finds out whether the shop is back.
      void client.sync(false)
      // The page of a live code says itself that the network is down, and leads to the printed code.
      if (!(method && isPspMethod(method))) throw new Error(t('payStatus.offline'))
    }
    const { methodId, amount } = row
    const { activeStore: storeId } = client.page
    const ticketId = orderAtHand(client.page)
    // Guests may pay shares at several tills at once, so a share names its table and no sale.
    const subject = { ...(ticketId && { ticketId }), ...(!share && { saleId: session.saleId }) }
    const knows = deps.knows()
    const about = { ...subject, shiftId: client.currentShift()?.id ?? null, ...(knows.length && { knows }) }
    ask(row, session, { methodId, amount, storeId, ...about }, share)
  }

  // ---------- money that came for a table which others have paid ----------

  const sendButton = ({ id, amount }: PayRow): Markup =>
    ghost(t('payBack.send', { amount: client.money(amount) }), 'pay-send-back', { id })

  /**
   * Others have paid this table. A provider returns its money; other money goes on the list of refusals once somebody confirms.
   */
  function tooMuch(row: PayRow, { methods }: PaySession): Markup {
    const amount = client.money(row.amount)
    const method = findById(methods, row.methodId)?.name ?? row.methodId
    if (!rowAttempt(row)) return notice(t('payBack.inCash', { amount, method }), 'warn')
    const way = givesBack(client) && sendButton(row)
    return html`${notice(t(way ? 'payBack.sendIt' : 'payBack.byManager', { amount, method }), 'warn')}${way}`
  }

  /**
   * More money came than the bill is by now. A provider sends a whole payment back; of other money, the drawer gives what is too
   * much. A cashier may hand that out once a manager agrees.
   */
  function moreThanDue(row: PayRow, session: PaySession): Markup {
    const amount = client.money(rowAttempt(row) ? row.amount : overBack(row, session))
    const way = rowAttempt(row)
      ? givesBack(client) && sendButton(row)
      : client.can('cash.move') && ghost(t('payBack.cash', { amount }), 'pay-back-cash', { id: row.id })
    return way || notice(t('payBack.managerSends', { amount }), 'warn')
  }

  /** Has the provider return a payment. Asking twice makes one refund. */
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
    if (session) returned(row, session)
    client.toast(t('payBack.sent', { amount: client.money(amount) }))
  }

  /** The money went back to its guest, who owes it again unless others have paid. */
  function returned(row: PayRow, session: PaySession): void {
    inHand.wentBack(row)
    row.amount = 0
    if (!isPaidElsewhere(client, session)) row.amount = rowDue(session, row)
    sheet.redraw()
  }

  const isGoingBack = ({ came }: PayRow) => came !== null && inHand.backOf(came.id) !== undefined

  const feeOf = ({ methodId }: PayRow, amount: number) =>
    surchargeFor(findById(client.state.paymentMethods, methodId), amount)

  /** How much of a payment is above the bill. */
  const overOf = (row: PayRow, session: PaySession) => Math.min(row.amount, payFigures(session).over)

  /**
   * What goes back of it, with its fee: it never paid for anything, as a share of a table had, whose fee stays with the bank. Its tip
   * goes too, where nothing of the payment is left.
   */
  function overBack(row: PayRow, session: PaySession): number {
    const left = row.amount - overOf(row, session)
    return row.amount - left + feeOf(row, row.amount) - feeOf(row, left) + (left ? 0 : onTopOf(session, row))
  }

  /** Gives back out of the drawer what came too much by the shop's own code or a bank's terminal. The rest pays the bill. */
  function payBack(row: PayRow, session: PaySession): void {
    const { methodId, came } = row
    const [over, amount] = [overOf(row, session), overBack(row, session)]
    if (!came || !over) return
    const name = findById(client.state.paymentMethods, methodId)?.name
    const what = [name, row.edcReference].filter(Boolean).join(' ')
    const word = t('payBack.word', { name: staffName(client.state, client.actor()), what })
    const reason = [t('payStatus.resolution.refunded'), name, client.page.pendingTicketName].filter(Boolean).join(' · ')
    const money = { moneyId: came.id, came: [{ methodId, amount }], word }
    // Once others have closed the table, this money is given back from the list of refusals.
    const isOwed = () => inHand.open().some(({ attempt }) => attempt.id === came.id)
    function noted(): void {
      const left = row.amount - over
      if (left > 0) inHand.seen(Object.assign(row, { amount: left, came: { ...came, amount: left } }), session)
      else inHand.wentBack(row)
    }
    deps.payOut({ amount, reason, ...money, isOwed, isOursAlone: () => true, noted, after: goesOn })
  }

  const extra: PayExtra & Screen = {
    name: 'provider',
    part(row, session) {
      if (isGoingBack(row)) return html`${notice(t('payBack.unsure'), 'warn')}${sendButton(row)}`
      if (isThere(row) && isPaidElsewhere(client, session)) return tooMuch(row, session)
      const seen = ['✓', t('payStatus.state.succeeded'), row.reference].filter(Boolean).join(' ')
      const isOver = isThere(row) && payFigures(session).over > 0
      const isProven = rowAttempt(row) && tag(seen, 'green')
      const like = inHand.likeOf(row)
      const proof = html`${isProven}${like && notice(bookedText(like), 'warn')}`
      return isOver ? html`<div class="pay-proof wrap">${proof}${moreThanDue(row, session)}</div>` : proof
    },
    missing: (row) => (isGoingBack(row) ? t('payBack.unsure') : null),
    headline(session) {
      const amount = givenBack(session) - sharesTooMuch(session)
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
        return row && session && payBack(row, session)
      },
    },
    provider: { takes, collect },
    goesOn,
    givesBack(session) {
      // Where several payments came, the cashier chooses which one goes back.
      const [row, other] = session.rows.filter(isThere)
      if (!row || other || rowAttempt(row) || !overOf(row, session) || !client.can('cash.move')) return false
      payBack(row, session)
      return true
    },
  }

  async function recover(): Promise<void> {
    const { envelope } = client
    if (!envelope || envelope.demo || isTrainingState(envelope.state)) return
    // A payment that is being followed is asked about already.
    if (deps.isBusy()) return void (await status.refreshExceptions())
    await status.recover(inHand.isSold)
    // What a cashier saw needs no answer: the next charge of its order finds it.
    const asked = inHand.open().filter((entry) => !isSeenAttempt(entry))
    if (!deps.isBusy()) asked.toReversed().some(goOn)
  }

  return { extra, recover }
}
