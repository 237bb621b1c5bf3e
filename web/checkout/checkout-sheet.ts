import { sum } from '../../shared/core/money.ts'
import { payAs } from '../client/basket.ts'
import type { ActionTable, Client, LeaveQuestion } from '../client/client.ts'
import { lacksShift } from '../client/money-shift.ts'
import { t } from '../i18n.ts'
import { ON_GLASS, onceSeen } from '../ui/after-drawing.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { type CompletionClient, type CompletionDeps, createCompletion } from './complete-sale.ts'
import { openAgain } from './open-again.ts'
import { isPricedNow, keptClock, openSession, priceAnew } from './open-session.ts'
import { payDue, sharesTooMuch } from './pay-amounts.ts'
import { createPayInput, type InputDeps } from './pay-input.ts'
import { createPayRows } from './pay-rows.ts'
import {
  activeRow,
  isPaidElsewhere,
  isSameOrder,
  isThere,
  type OpenSheet,
  type PayExtra,
  type PaySession,
  type SavedSheet,
} from './pay-session.ts'
import { createQris } from './qris-screen.ts'
import { checkoutBody, headlines } from './sheet-body.ts'
import { paintedParts } from './sheet-markup.ts'

type CheckoutClient = CompletionClient & Pick<Client, 'showModal' | 'role' | 'mediaSrc' | 'uid'>

export interface CheckoutDeps extends CompletionDeps, InputDeps {
  /** What plugins add to the ways to pay. */
  more(): Content
  /** Asks for a price that nobody has named, then runs `then`; true when it asked. */
  needPrice(then: () => unknown): boolean
  /** Asks why lines the kitchen already has are gone, then runs `then`; true when it asked. */
  needVoidReason(then: () => unknown): boolean
  /** Stops the payment where the shop wants the guests to have their bill first; true when it did. */
  requireBill(ticketId: string): boolean
  /** Leaves in the basket what others haven't charged yet, where they closed its table. */
  leavePaid(): void
  /** What payments may ask beside their amounts. */
  extras(): readonly PayExtra[]
  /** Gives a share of an open ticket back. */
  refundPart(partId: string): void
  /** Takes back a share that a cashier ticked by mistake, then runs `then`. */
  unseePart(partId: string, then: () => void): void
}

export function createCheckoutUI(client: CheckoutClient, deps: CheckoutDeps) {
  const { page } = client
  const { basket, preferences, view } = deps
  let session: PaySession | null = null

  // ---------- opening ----------

  function payNow(): boolean {
    view.submit()
    return true
  }

  function showSheet(opened: PaySession): void {
    const { input, change, focus } = typed.fields
    const body = checkoutBody(client, opened, { fastPay: preferences.fastCheckout(), more: deps.more() })
    /** Makes the sale. Where guests have paid more than the bill, the button first gives the difference back. */
    const submit = () => {
      if (opened.isOver) return completion.complete()
      if (sharesTooMuch(opened) > 0) return typed.payExact()
      return opened.extras.some((extra) => extra.givesBack?.(opened)) || completion.complete()
    }
    client.showModal(t('checkout.title'), body, submit, {
      wide: true,
      cta: true,
      submit: t('checkout.submit'),
      amount: '',
      name: 'checkout',
      follow: completion.follow,
      closed: tellWatchers,
      asksToLeave,
      typedToLeave,
      input,
      change: [
        ...change,
        { on: '[name="printReceipt"]', run: ({ checked }) => Object.assign(opened, { printReceipt: checked }) },
        { on: '[data-fast-pay]', run: ({ checked }) => preferences.saveFastCheckout(checked) },
      ],
      focus,
      // The amount is all that a cashier types: what is due and given back stands beside it.
      enter: [{ on: '[id^="pay-amount"]', run: payNow }],
    })
    const label = attributes({ 'aria-label': t('checkout.split') })
    view.frame(
      textButton(t('checkout.splitAction'), 'add-payment', { icon: 'plus', attrs: label }),
      html`<div id="pay-waits" role="status"></div><div id="pay-due" role="status"></div>`,
    )
    updatePaymentTotals()
    // What was paid ahead has a row already: the cashier types the rest.
    if (opened.rows.length > 1) view.beginAt(opened.activeId)
  }

  const priced = () => ({
    payload: basket.salePayload(),
    catalog: basket.catalogState(),
    extras: deps.extras(),
  })

  function open(opened: PaySession): PaySession {
    session = opened
    payAs(page, opened.saleId)
    refused = ''
    showSheet(opened)
    return opened
  }

  /** Opens a payment again whose money came for this basket, and whose sale was never made. */
  function resume(saved: SavedSheet): PaySession | null {
    const isItsMoney = saved.saleId === page.saleId && saved.rows.some(isThere)
    if (!page.basket.length || !(isItsMoney || isSameOrder(saved.basket, page.basket))) return null
    return open(openAgain(client, priced(), saved))
  }

  const leaving = (paid: number): LeaveQuestion => ({
    title: t(paid ? 'checkout.leavePaid' : 'back.paymentLeave'),
    text: paid ? t('checkout.leavePaidBody', { amount: client.money(paid) }) : t('back.paymentConfirm'),
    leave: t('back.paymentLeave'),
    stay: t('back.paymentStay'),
  })

  /** Whoever leaves reads that money which came stays with the order. */
  function asksToLeave(): LeaveQuestion | null {
    const paid = sum(session?.rows.filter(isThere) ?? [], (row) => row.amount)
    return paid ? leaving(paid) : null
  }

  /** Whoever leaves reads that shares of the table stay paid. */
  const typedToLeave = () => leaving(session?.held ?? 0)

  /** Opens the payment of the basket, or first what has to be settled before it. */
  function checkout(): void {
    if (!page.basket.length || !client.can('sale.complete')) return
    if (deps.needPrice(checkout)) return
    if (page.currentTicket && deps.requireBill(page.currentTicket)) return
    if (deps.needVoidReason(checkout)) return
    if (lacksShift(client)) {
      deps.openShift(checkout)
      return
    }
    if (deps.extras().some((extra) => extra.goesOn?.())) return
    deps.leavePaid()
    open(openSession(client, priced(), { saleId: client.uid(), pricedAt: basket.pricedAt() }))
    // While the guests look for their money, the till hears whether a colleague divided their order, or closed the shift.
    onceSeen(() => client.sync(false), ON_GLASS)
  }

  /** Prices hold for half an hour, and are then worked out anew. False where guests have to hear another sum. */
  function isCurrent(): boolean {
    if (!session || isPricedNow(client, session.pricedAt)) return true
    const before = payDue(session)
    priceAnew(client, session, priced(), keptClock(client, session.pricedAt))
    if (payDue(session) !== before) priceAnew(client, session, priced(), client.now())
    const after = payDue(session)
    if (after === before) return true
    showSheet(session)
    client.toast(t('checkout.repriced', { before: client.money(before), after: client.money(after) }))
    return false
  }

  // ---------- what follows from its payments ----------

  let refused = ''
  let isTrying = false

  function paint(open: PaySession, more?: Record<string, Markup>): void {
    const row = activeRow(open)
    open.isOver = isPaidElsewhere(client, open)
    const news = open.extras.map((extra) => extra.news?.(open))
    const parts = {
      ...more,
      ...paintedParts(open, client.money),
      '#pay-refusal': html`${refused && notice(refused, 'error')}${news}`,
    }
    const taken = open.rows.filter(isThere).map(({ id }) => id)
    view.paint(parts, { row: row?.id ?? 0, method: row?.methodId ?? '', taken, isOver: open.isOver })
  }

  /**
   * Tries the whole sale, so that a refusal is read before anybody hands over money. This waits until the amounts are on the
   * glass, so that opening the payment and typing stay fast.
   */
  function tryOnceSeen(): void {
    if (isTrying) return
    isTrying = true
    onceSeen(() => {
      isTrying = false
      const before = refused
      refused = session ? completion.refusal(session) : ''
      if (session && refused !== before) paint(session)
    }, ON_GLASS)
  }

  function tellWatchers(): void {
    for (const watcher of deps.watchers()) watcher.update()
  }

  /** @public */
  function updatePaymentTotals(more?: Record<string, Markup>): void {
    if (!session) return
    rows.askRest(session)
    paint(session, more)
    tryOnceSeen()
    tellWatchers()
  }

  const shown = { session: () => session, paint: updatePaymentTotals, show: showSheet }
  const rows = createPayRows(view, shown, deps.inHand)
  const completion = createCompletion(client, deps, {
    ...rows,
    ...shown,
    checkout,
    end() {
      session = null
    },
    isCurrent,
    showQris: (...code): void => qris.showQris(...code),
  })
  const qris = createQris(client, deps, { ...rows, ...shown, ...completion })
  const typed = createPayInput(client, deps, { ...rows, ...shown, ...qris })

  const sheet: OpenSheet = {
    ...rows,
    ...shown,
    ...completion,
    row: rows.rowNamed,
    useMethod(row, methodId) {
      rows.setPayRow(row.id)
      Promise.resolve(typed.pickMethod(methodId)).catch(client.showError)
    },
    resume,
    // Draws in place: showing the sheet anew would cover a code that a guest is scanning.
    redraw() {
      if (!session) return
      for (const { id, amount } of session.rows) view.writeAmount(id, amount)
      updatePaymentTotals({ '#pay-headline': headlines(session) })
    },
    sellTo(customerId) {
      basket.sellTo(customerId)
      client.render()
      if (!session) return
      priceAnew(client, session, priced())
      showSheet(session)
    },
  }
  const actions: ActionTable = {
    checkout,
    ...rows.actions,
    ...typed.actions,
    ...qris.actions,
    'pay-part': completion.payPart,
    'ticket-part-unseen': ({ dataset }) => deps.unseePart(dataset.id ?? '', completion.follow),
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
    setPayMethod: typed.setPayMethod,
    /** The instant that the sheet, its parts and the customer display price the basket at. @public */
    getPaymentClock: () => session?.pricedAt ?? null,
    sheet,
    actions,
  }
}
