import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { KnownAttempt } from '../../shared/payments/rows.ts'
import { isPspMethod, QRIS_MAX } from '../../shared/plugins/psp/engine.ts'
import { surchargeFor } from '../../shared/sale/payment-rules.ts'
import { paymentProvider, pluginActive } from '../../shared/state/hooks.ts'
import { isTrainingState } from '../../shared/training/sandbox.ts'
import type { Client } from '../app/client.ts'
import { givesBack } from '../app/gives-back.ts'
import { type HearingClient, hearOthers } from '../app/hear-others.ts'
import { orderAtHand } from '../app/page-memory.ts'
import type { Screen } from '../app/screen.ts'
import type { PayingOut } from '../cash/cash-moves.ts'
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
import { t } from '../i18n.ts'
import type { PspTold } from '../plugins/psp/qris.ts'
import type { Asked, Followed, PaySheet, Told } from '../shell/pay-sheet.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice, tag } from '../ui/states.ts'
import type { PaymentStatus } from './attempt-service.ts'
import { hasCome, type InHand, isSeen, type MoneyInHand } from './money-in-hand.ts'
import { bookedText } from './slip-words.ts'

/** Payments whose money a provider takes: the sale is made once it says that the money came, and on nobody else's word. */

export interface ProviderDeps {
  sheet: OpenSheet
  status: PaymentStatus
  inHand: MoneyInHand
  terminal: Pick<PaySheet, 'pay'>
  /** A live QRIS code. */
  psp: {
    /** Has it ready before the network may drop. */
    warm(): void
    pay(body: Asked, told: PspTold, saved: unknown): Promise<void>
  }
  /** Payments of other tills for the table at hand, beside which this one is taken all the same. */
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

  /** The money of a payment is there. */
  function take(row: PayRow, { id, amount }: Pick<KnownAttempt, 'id' | 'amount'>, reference = ''): void {
    Object.assign(row, { amount, came: { id, amount }, reference: reference || row.reference })
  }

  /** Follows the payment until the provider has decided. With an id it was asked for before. */
  function ask(row: PayRow, session: PaySession, body: Asked, then: () => unknown = sheet.confirm): void {
    const method = findById(session.methods, row.methodId)
    const saved = savedSheet(session, row)
    const onError: Told['onError'] = client.showError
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

  /** Money that was sent back counts no longer, also where the till never heard of it. */
  async function hearReturns(session: PaySession): Promise<void> {
    for (const row of session.rows) {
      const back = row.came && inHand.backOf(row.came.id)
      const now = back && (await status.consult(back.id).catch(() => null))
      if (now?.attempt.state === 'succeeded') returned(row, session)
    }
  }

  /** The page that asked is gone: the sale is made once all of it is paid, and nobody is asked for more by itself. */
  async function takeStock(session: PaySession): Promise<unknown> {
    // Others may have gone on with this table since.
    if (orderAtHand(client.page)) await hearOthers(client)
    await hearReturns(session)
    if (sheet.session() !== session) return
    if (isPaidElsewhere(client, session)) return sheet.paint()
    const paying = session.rows.filter((row) => row.amount > 0)
    const paid = sum(paying.filter(isThere), (row) => row.amount)
    sheet.paint()
    // What only a cashier's word stands for may have to be put right first: they confirm it themselves.
    if (paying.every(isThere)) return paying.every(rowAttempt) && sheet.confirm()
    for (const row of paying.filter(rowAttempt)) await sheet.keepShare(row)
    return paid > 0 && client.toast(t('checkout.goesOn', { amount: client.money(paid) }))
  }

  /**
   * Goes on with an order where a till that died or lost its network, or a payment page that was closed, has left it: nobody
   * pays it twice. False where the order isn't the one at hand.
   */
  function goOn({ sheet: saved }: InHand): boolean {
    const live = sheet.session()
    // What was done in the sheet since is known here, unless the till has died.
    const rows = inHand.rowsOf(live?.saleId === saved.saleId ? live : saved)
    const session = sheet.resume({ ...saved, rows })
    if (!session) return false
    const asked = inHand.open().find((entry) => entry.sheet.saleId === session.saleId && !hasCome(entry))
    const row = asked && session.rows.find(({ id }) => id === asked.sheet.rowId)
    if (row && !isThere(row)) ask(row, session, asked.body, () => takeStock(session))
    else void takeStock(session)
    return true
  }

  /** Whichever of them is of the order at hand, the latest first. */
  const goesOn = (): boolean => inHand.open().toReversed().some(goOn)

  function collect(row: PayRow, session: PaySession, share?: () => Promise<unknown>): void {
    const method = findById(session.methods, row.methodId)
    if (method && isPspMethod(method) && row.amount > QRIS_MAX) throw new Error(t('error.PSP_AMOUNT_LIMIT'))
    // It asks for the payment alone: once that has come, nobody can take the tip off any more.
    if (onTopOf(session, row)) throw new Error(t('tip.inMoney'))
    const used = new Set(session.rows.map(({ came }) => came?.id))
    const earlier = inHand.ofOrder(session.basket).find(({ attempt }) => !used.has(attempt.id))
    if (earlier) {
      // The sheet that asked is still about to end.
      setTimeout(() => isOpen(row, session) && goOn(earlier))
      return
    }
    if (client.networkDown()) {
      // Whoever tries again finds out whether the shop is back.
      void client.sync(false)
      // A live code says so on its own page, which leads to the printed one.
      if (!(method && isPspMethod(method))) throw new Error(t('payStatus.offline'))
    }
    const { methodId, amount } = row
    const { activeStore: storeId } = client.page
    const ticketId = orderAtHand(client.page)
    // Guests who pay their shares may do so at several tills at once: no sale binds them.
    const subject = { ...(ticketId && { ticketId }), ...(!share && { saleId: session.saleId }) }
    const knows = deps.knows()
    const about = { ...subject, shiftId: client.currentShift()?.id ?? null, ...(knows.length && { knows }) }
    ask(row, session, { methodId, amount, storeId, ...about }, share)
  }

  // ---------- money that came for a table which others have paid ----------

  const sendButton = ({ id, amount }: PayRow): Markup =>
    ghost(t('payBack.send', { amount: client.money(amount) }), 'pay-send-back', { id })

  /** What only a cashier's word stands for goes on the list of refusals, once they confirm. */
  function tooMuch(row: PayRow, { methods }: PaySession): Markup {
    const amount = client.money(row.amount)
    const method = findById(methods, row.methodId)?.name ?? row.methodId
    if (!rowAttempt(row)) return notice(t('payBack.inCash', { amount, method }), 'warn')
    const way = givesBack(client) && sendButton(row)
    return html`${notice(t(way ? 'payBack.sendIt' : 'payBack.byManager', { amount, method }), 'warn')}${way}`
  }

  /**
   * The bill became smaller than what came for it: a provider takes all of it back. Of any other money the rest leaves the drawer,
   * by a cashier's hand too, once a manager agrees.
   */
  function moreThanDue(row: PayRow, session: PaySession): Markup {
    const amount = client.money(rowAttempt(row) ? row.amount : overOf(row, session))
    const way = rowAttempt(row)
      ? givesBack(client) && sendButton(row)
      : client.can('cash.move') && ghost(t('payBack.cash', { amount }), 'pay-back-cash', { id: row.id })
    return way || notice(t('payBack.managerSends', { amount }), 'warn')
  }

  /** The provider returns it to where it came from. Asked twice, it is the same refund. */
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

  /** Its guest still owes it, unless others have paid. */
  function returned(row: PayRow, session: PaySession): void {
    inHand.wentBack(row)
    row.amount = 0
    if (!isPaidElsewhere(client, session)) row.amount = rowDue(session, row)
    sheet.redraw()
  }

  const isGoingBack = ({ came }: PayRow) => came !== null && inHand.backOf(came.id) !== undefined

  const feeOf = ({ methodId }: PayRow, amount: number) =>
    surchargeFor(findById(client.state.paymentMethods, methodId), amount)

  /** What of a payment is above the bill. Where that is all, its tip and its fee go back with it. */
  function overOf(row: PayRow, session: PaySession): number {
    const over = Math.min(row.amount, payFigures(session).over)
    return over < row.amount ? over : over + onTopOf(session, row) + feeOf(row, over)
  }

  /** Of the shop's own code or a bank's terminal: it leaves the drawer, and its guests pay with what is left. */
  function payBack(row: PayRow, session: PaySession): void {
    const { methodId, came } = row
    const amount = overOf(row, session)
    if (!came || !amount) return
    const name = findById(client.state.paymentMethods, methodId)?.name
    const what = [name, row.edcReference].filter(Boolean).join(' ')
    const word = t('payBack.word', { name: staffName(client.state, client.actor()), what })
    const reason = [t('payStatus.resolution.refunded'), name, client.page.pendingTicketName].filter(Boolean).join(' · ')
    // The slip has the fee of what went back, too.
    const onSlip = amount < row.amount ? amount + feeOf(row, amount) : amount
    const money = { moneyId: came.id, came: [{ methodId, amount: onSlip }], word }
    // Once others close the table, all of it stands in the list of refusals.
    const isOwed = () => inHand.open().some(({ attempt }) => attempt.id === came.id)
    function noted(): void {
      const left = row.amount - amount
      if (left > 0) inHand.seen(Object.assign(row, { amount: left, came: { ...came, amount: left } }), session)
      else inHand.wentBack(row)
    }
    // The payment goes on with what is left of it.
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
      // Of several, the cashier says whose it was.
      const [row, other] = session.rows.filter(isThere)
      if (!row || other || rowAttempt(row) || !overOf(row, session) || !client.can('cash.move')) return false
      payBack(row, session)
      return true
    },
  }

  async function recover(): Promise<void> {
    const { envelope } = client
    if (!envelope || envelope.demo || isTrainingState(envelope.state)) return
    // Whoever follows a payment asks for it themselves.
    if (deps.isBusy()) return void (await status.refreshExceptions())
    await status.recover(inHand.isSold)
    // Nobody waits for an answer about money that a cashier saw: it is there at the next charge.
    const asked = inHand.open().filter((entry) => !isSeen(entry))
    if (!deps.isBusy()) asked.toReversed().some(goOn)
  }

  return { extra, recover }
}
