import { sum } from '../../shared/core/money.ts'
import { ticketParts } from '../../shared/receipts/held-parts.ts'
import { setSaleId } from '../client/basket.ts'
import type { ActionTable, Client, LeaveQuestion } from '../client/client.ts'
import { lacksShift } from '../client/money-shift.ts'
import { t } from '../i18n.ts'
import { afterPaint, PAINT_DELAY_MS } from '../ui/after-paint.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { type CompletionClient, type CompletionDeps, createCompletion } from './complete-sale.ts'
import { isPriceCurrent, keptPriceTime, openSession, repriceSession } from './open-session.ts'
import { excessShares, payDue } from './pay-amounts.ts'
import { createPayInput, type PayInputDeps } from './pay-input.ts'
import { createPayRows } from './pay-rows.ts'
import {
  activeRow,
  isPaidElsewhere,
  isReceived,
  isSameOrder,
  type OpenSheet,
  type PayExtra,
  type PaySession,
  type SavedSheet,
} from './pay-session.ts'
import { createQris } from './qris-screen.ts'
import { reopenSession } from './reopen-session.ts'
import { checkoutBody, headlines } from './sheet-body.ts'
import { paintedParts } from './sheet-markup.ts'

type CheckoutClient = CompletionClient & Pick<Client, 'showModal' | 'role' | 'mediaSrc' | 'uid'>

export interface CheckoutDeps extends CompletionDeps, PayInputDeps {
  /** Payment methods that plugins add. */
  pluginMethods(): Content
  /** Asks for a missing price and then calls `then`. Returns true if it asked. */
  needPrice(then: () => unknown): boolean
  /** Asks why dishes were removed that the kitchen already has, and then calls `then`. Returns true if it asked. */
  needVoidReason(then: () => unknown): boolean
  /**
   * If another till closed the ticket, or handed over the order, keeps only the lines that were added here since it was
   * opened. If there are none, the basket stays until the cashier has been told.
   */
  dropPaidLines(options?: { isTold: boolean }): void
  /** Stops the payment if the shop requires a printed bill first. Returns true if it stopped it. */
  requireBill(ticketId: string): boolean
  /** Additions of other subjects to the payment sheet. */
  extras(): readonly PayExtra[]
  /** Asks for a reason, and then refunds a share of an open ticket. */
  refundPart(partId: string): void
  /** Asks whether to cancel a share that a cashier confirmed by mistake, and calls `then` after that. */
  askCancelShare(partId: string, then: () => void): void
}

export function createCheckoutUI(client: CheckoutClient, deps: CheckoutDeps) {
  const { page } = client
  const { basket, preferences, view } = deps
  let session: PaySession | null = null

  // ---------- opening ----------

  /** Returns true, since the key is handled. */
  function submitOnEnter(): boolean {
    view.submit()
    return true
  }

  function showSheet(shownSession: PaySession): void {
    const { input, change, focus } = payInput.fields
    const body = checkoutBody(client, shownSession, {
      fastPay: preferences.fastCheckout(),
      pluginMethods: deps.pluginMethods(),
    })
    /** Makes the sale. If guests have paid too much, the button first refunds the difference. */
    const submit = () => {
      if (shownSession.isOver) return completion.complete()
      if (excessShares(shownSession) > 0) return payInput.payExact()
      return shownSession.extras.some((extra) => extra.refundExcess?.(shownSession)) || completion.complete()
    }
    client.showModal(t('checkout.title'), body, submit, {
      wide: true,
      cta: true,
      submit: t('checkout.submit'),
      amount: '',
      name: 'checkout',
      onSync: completion.showChanges,
      onClose() {
        // Paid elsewhere, and nothing to refund here. What was ordered since is still to be paid, and stays in the basket.
        if (shownSession.isOver && !shownSession.rows.some(isReceived)) deps.dropPaidLines({ isTold: true })
        notifyWatchers()
      },
      leaveQuestion,
      typedLeaveQuestion,
      input,
      change: [
        ...change,
        { on: '[name="printReceipt"]', run: ({ checked }) => Object.assign(shownSession, { printReceipt: checked }) },
        { on: '[data-fast-pay]', run: ({ checked }) => preferences.saveFastCheckout(checked) },
      ],
      focus,
      // Enter submits, since the amount is all that a cashier types.
      enter: [{ on: '[id^="pay-amount"]', run: submitOnEnter }],
    })
    const label = attributes({ 'aria-label': t('checkout.split') })
    view.addFrameParts(
      textButton(t('checkout.splitAction'), 'add-payment', { icon: 'plus', attrs: label }),
      html`<div id="pay-waits" role="status"></div><div id="pay-due" role="status"></div>`,
    )
    updatePaymentTotals()
    // Prepaid money already has a row, so the cashier types the rest.
    if (shownSession.rows.length > 1) view.focusWithoutTouch(shownSession.activeId)
  }

  const sessionInput = () => ({
    payload: basket.salePayload(),
    catalog: basket.catalogState(),
    extras: deps.extras(),
  })

  function openSheet(newSession: PaySession): PaySession {
    session = newSession
    setSaleId(page, newSession.saleId)
    refusalText = ''
    showSheet(newSession)
    return newSession
  }

  /** Reopens a payment whose money was received for this basket, but whose sale was never made. */
  function resume(saved: SavedSheet): PaySession | null {
    const hasMoneyForBasket = saved.saleId === page.saleId && saved.rows.some(isReceived)
    if (!page.basket.length || !(hasMoneyForBasket || isSameOrder(saved.basket, page.basket))) return null
    return openSheet(reopenSession(client, sessionInput(), saved))
  }

  const leaveQuestionFor = (paid: number): LeaveQuestion => ({
    title: t(paid ? 'checkout.leavePaid' : 'back.paymentLeave'),
    text: paid ? t('checkout.leavePaidBody', { amount: client.money(paid) }) : t('back.paymentConfirm'),
    leave: t('back.paymentLeave'),
    stay: t('back.paymentStay'),
  })

  /** Asked before the sheet closes: tells that received money stays with the order. Null if there is none. */
  function leaveQuestion(): LeaveQuestion | null {
    const paid = sum(session?.rows.filter(isReceived) ?? [], (row) => row.amount)
    return paid ? leaveQuestionFor(paid) : null
  }

  /** Asked if something was typed and no money was received: tells that shares of the table stay paid. */
  const typedLeaveQuestion = () => leaveQuestionFor(session?.held ?? 0)

  /** Opens the payment sheet, after anything that has to be settled before it. */
  function checkout(): void {
    if (!page.basket.length || !client.can('sale.complete')) return
    if (deps.needPrice(checkout)) return
    if (page.currentTicket && deps.requireBill(page.currentTicket)) return
    if (deps.needVoidReason(checkout)) return
    if (lacksShift(client)) {
      deps.openShift(checkout)
      return
    }
    if (deps.extras().some((extra) => extra.resumePayment?.())) return
    deps.dropPaidLines()
    if (client.state.thirdParty) basket.renewCatalog()
    basket.offerChanges()
    openSheet(openSession(client, sessionInput(), { saleId: client.uid(), pricedAt: basket.basketPriceTime() }))
    // Syncs while the guests get their money out: a colleague may have split the order or closed the shift.
    afterPaint(() => client.sync(false), PAINT_DELAY_MS)
  }

  /**
   * The time at which the guests pay. If shares have paid for everything, that of the last share: the price no longer
   * changes then. Other servers refuse earlier prices even from guests who have paid.
   */
  function paymentTime(session: PaySession): string {
    const isPaid = !client.state.thirdParty && !payDue(session)
    return (isPaid && ticketParts(client.state, page.currentTicket).at(-1)?.at) || client.now()
  }

  /** Reprices the sheet after half an hour. Returns false if the total changed, so that the guests have to be told. */
  function checkPrice(): boolean {
    if (!session) return true
    const paidAt = paymentTime(session)
    if (isPriceCurrent(paidAt, session.pricedAt)) return true
    const previousDue = payDue(session)
    repriceSession(client, session, sessionInput(), keptPriceTime(paidAt, session.pricedAt))
    if (payDue(session) !== previousDue) repriceSession(client, session, sessionInput(), client.now())
    const newDue = payDue(session)
    if (newDue === previousDue) return true
    showSheet(session)
    client.toast(t('checkout.repriced', { before: client.money(previousDue), after: client.money(newDue) }))
    return false
  }

  // ---------- totals and checks ----------

  let refusalText = ''
  let isTrialPending = false

  function paint(shownSession: PaySession, extraParts?: Record<string, Markup>): void {
    const row = activeRow(shownSession)
    shownSession.isOver = isPaidElsewhere(client, shownSession)
    const news = shownSession.extras.map((extra) => extra.news?.(shownSession))
    const parts = {
      ...extraParts,
      ...paintedParts(shownSession, client.money),
      '#pay-refusal': html`${refusalText && notice(refusalText, 'error')}${news}`,
    }
    const receivedIds = shownSession.rows.filter(isReceived).map(({ id }) => id)
    view.paint(parts, { row: row?.id ?? 0, method: row?.methodId ?? '', receivedIds, isOver: shownSession.isOver })
  }

  /**
   * Tries the whole sale, to show a refusal before anybody pays. Waits until the amounts are drawn, so that opening the
   * sheet and typing stay fast.
   */
  function scheduleTrial(): void {
    if (isTrialPending) return
    isTrialPending = true
    afterPaint(() => {
      isTrialPending = false
      const previousText = refusalText
      refusalText = session ? completion.refusal(session) : ''
      if (session && refusalText !== previousText) paint(session)
    }, PAINT_DELAY_MS)
  }

  function notifyWatchers(): void {
    for (const watcher of deps.watchers()) watcher.update()
  }

  /** Redraws what depends on the payments. Adds one for the rest if all others are received. @public */
  function updatePaymentTotals(extraParts?: Record<string, Markup>): void {
    if (!session) return
    rows.addRestIfDue(session)
    paint(session, extraParts)
    scheduleTrial()
    notifyWatchers()
  }

  const sheetView = { session: () => session, paint: updatePaymentTotals, show: showSheet }
  const rows = createPayRows(view, sheetView, deps.inHand)
  const completion = createCompletion(client, deps, {
    ...rows,
    ...sheetView,
    checkout,
    end() {
      session = null
    },
    checkPrice,
    showQris: (...code): void => qris.showQris(...code),
  })
  const qris = createQris(client, deps, { ...rows, ...sheetView, ...completion })
  const payInput = createPayInput(client, deps, { ...rows, ...sheetView, ...qris })

  const sheet: OpenSheet = {
    ...rows,
    ...sheetView,
    ...completion,
    row: rows.findRow,
    useMethod(row, methodId) {
      rows.setPayRow(row.id)
      Promise.resolve(payInput.pickMethod(methodId)).catch(client.showError)
    },
    resume,
    // Updates in place, since a new sheet would cover a code that a guest is scanning.
    redraw() {
      if (!session) return
      for (const { id, amount } of session.rows) view.writeAmount(id, amount)
      updatePaymentTotals({ '#pay-headline': headlines(session) })
    },
    sellTo(customerId) {
      basket.sellTo(customerId)
      client.render()
      if (!session) return
      repriceSession(client, session, sessionInput())
      showSheet(session)
    },
  }
  const actions: ActionTable = {
    checkout,
    ...rows.actions,
    ...payInput.actions,
    ...qris.actions,
    'pay-part': completion.payPart,
    'ticket-part-unseen': ({ dataset }) => deps.askCancelShare(dataset.id ?? '', completion.showChanges),
    'ticket-part-refund': ({ dataset }) => {
      client.closeModal()
      deps.refundPart(dataset.id ?? '')
    },
  }

  return {
    checkout,
    nextReceiptNumber: completion.nextNumber,
    autoDrawer: completion.autoDrawer,
    updatePaymentTotals,
    setPayMethod: payInput.setPayMethod,
    /** The time whose prices the sheet and the customer display use. @public */
    getPaymentClock: () => session?.pricedAt ?? null,
    sheet,
    actions,
  }
}
