import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { completesOnTap, type PayTrigger } from '../../shared/sale/payment-rules.ts'
import type { ReasonSpec } from '../../shared/sale/rows.ts'
import type { ActionTable, Client, LeaveQuestion } from '../app/client.ts'
import { lacksShift, moneyShift } from '../app/money-shift.ts'
import { t } from '../i18n.ts'
import { ON_GLASS, onceSeen } from '../ui/after-drawing.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { type CompletionClient, type CompletionDeps, createCompletion } from './complete-sale.ts'
import { isPricedNow, keptClock, openAgain, openSession, priceAnew } from './open-session.ts'
import { changeMethod, payDue, proposedFor, sayAmount, sharesTooMuch } from './pay-amounts.ts'
import { createPayRows } from './pay-rows.ts'
import {
  activeRow,
  firstGap,
  isManualQris,
  isPaidElsewhere,
  isSameOrder,
  isSeen,
  isThere,
  type OpenSheet,
  type PayExtra,
  type PayMethod,
  type PayRow,
  type PaySession,
  rowMethod,
  type SavedSheet,
} from './pay-session.ts'
import { createQris } from './qris-screen.ts'
import { checkoutBody, headlines } from './sheet-body.ts'
import { paintedParts } from './sheet-markup.ts'

export type CheckoutClient = CompletionClient & Pick<Client, 'showModal' | 'role' | 'mediaSrc' | 'uid'>

export interface CheckoutDeps extends CompletionDeps {
  preferences: { fastCheckout(): boolean; saveFastCheckout(on: boolean): unknown }
  /** What plugins add to the ways to pay. */
  more(): Content
  /** Asks why lines the kitchen already has are gone, then runs `then`; true when it asked. */
  needVoidReason(then: () => unknown): boolean
  /** Stops the payment of a ticket whose bill is not given yet, or whose dishes wait for a word; true when it did. */
  requireBill(ticketId: string): boolean
  /** What payments may ask beside their amounts. */
  extras(): readonly PayExtra[]
  /** Divides the bill into payments; `changed` draws them. */
  openSplit(session: PaySession, changed: () => void): void
  /** Gives a share of an open ticket back. */
  refundPart(partId: string): void
  /** A share that a cashier had ticked by mistake. */
  unseePart(partId: string, then: () => void): void
  /** Asks why guests get back what they had paid of it. */
  askWhyBack(amount: number, then: (reason: ReasonSpec) => unknown): void
}

export function createCheckoutUI(client: CheckoutClient, deps: CheckoutDeps) {
  const { page } = client
  const { basket, preferences, view, inHand } = deps
  let session: PaySession | null = null

  // ---------- opening ----------

  function payNow(): boolean {
    view.submit()
    return true
  }

  function showSheet(opened: PaySession): void {
    const { input, change, focus } = rows.fields
    const body = checkoutBody(client, opened, { fastPay: preferences.fastCheckout(), more: deps.more() })
    /** What goes back first is asked for by the button that says so. */
    const submit = () => {
      if (opened.isOver) return completion.complete()
      if (sharesTooMuch(opened) > 0) return active(payExact)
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
      input: [
        ...input,
        { on: '[name="externalRef"]', run: ({ value }) => Object.assign(opened, { externalRef: value }) },
      ],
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
    /** @public */
    updatePaymentTotals()
    // What was paid ahead stands there already: the rest is typed.
    if (opened.rows.length > 1) view.beginAt(opened.activeId)
  }

  const priced = () => ({
    payload: basket.salePayload(),
    catalog: basket.catalogState(),
    extras: deps.extras(),
  })

  function open(opened: PaySession): void {
    session = opened
    page.saleId = opened.saleId
    refused = ''
    showSheet(opened)
  }

  /** Money came for this basket, and its sale was never made. */
  function resume(saved: SavedSheet): PaySession | null {
    const isItsMoney = saved.saleId === page.saleId && saved.rows.some(isThere)
    if (!page.basket.length || !(isItsMoney || isSameOrder(saved.basket, page.basket))) return null
    const opened = openAgain(client, priced(), saved)
    open(opened)
    return opened
  }

  const leaving = (paid: number): LeaveQuestion => ({
    title: t(paid ? 'checkout.leavePaid' : 'back.paymentLeave'),
    text: paid ? t('checkout.leavePaidBody', { amount: client.money(paid) }) : t('back.paymentConfirm'),
    leave: t('back.paymentLeave'),
    stay: t('back.paymentStay'),
  })

  /** Money that came is not forgotten with the page. */
  function asksToLeave(): LeaveQuestion | null {
    const paid = sum(session?.rows.filter(isThere) ?? [], (row) => row.amount)
    return paid ? leaving(paid) : null
  }

  /** Shares that guests have paid are safe too. */
  const typedToLeave = () => leaving(session?.held ?? 0)

  /** Opens the payment of the basket, or first what has to be settled before it. */
  function checkout(): void {
    if (!page.basket.length || !client.can('sale.complete')) return
    if (page.currentTicket && deps.requireBill(page.currentTicket)) return
    if (deps.needVoidReason(checkout)) return
    if (lacksShift(client)) {
      deps.openShift(true)
      return
    }
    if (deps.extras().some((extra) => extra.goesOn?.())) return
    open(openSession(client, priced()))
    // While the guests look for their money, the till hears whether a colleague divided their order, or closed the shift.
    onceSeen(() => client.sync(false), ON_GLASS)
  }

  /** Prices hold for half an hour. Where the same is to pay after that, nobody has to hear of it. */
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

  // ---------- the rows ----------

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
   * What will be refused is said before anybody hands over money. The whole sale is tried for it once the amounts are on the
   * glass: whoever opens the payment or types waits for none of it.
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

  function updatePaymentTotals(more?: Record<string, Markup>): void {
    if (!session) return
    rows.askRest(session)
    paint(session, more)
    tryOnceSeen()
    tellWatchers()
  }

  const rows = createPayRows(view, { session: () => session, paint: updatePaymentTotals, inHand })

  /** Takes the money at once where the device is set to and nothing is left to choose. */
  function completeOnTap(open: PaySession, row: PayRow, trigger: PayTrigger): void {
    if (firstGap(open)) return
    const type = rowMethod(open, row)?.type
    const enabled = preferences.fastCheckout()
    const hasCustomer = Boolean(page.customerId)
    if (completesOnTap({ enabled, rows: open.rows.length, trigger, type, hasCustomer })) view.submit()
  }

  /** What a tap on an amount, or on a way to pay, is about. */
  const active = (run: (open: PaySession, row: PayRow) => unknown): unknown => {
    const row = session && activeRow(session)
    return session && row && run(session, row)
  }

  /** A cashier's own word is taken back where it was given, and nowhere else by the way. */
  function sayNoted(open: PaySession, row: PayRow): void {
    const name = rowMethod(open, row)?.name ?? row.methodId
    const text = row.edcReference ? 'checkout.slipNoted' : 'checkout.tickNoted'
    if (isSeen(row)) client.toast(t(text, { amount: client.money(row.amount), method: name }))
  }

  function setPayAmount(open: PaySession, row: PayRow, amount: number, trigger: PayTrigger): void {
    if (isThere(row)) {
      sayNoted(open, row)
      return
    }
    rows.writingAmounts(open, () => sayAmount(open, row, amount, trigger === 'amount'))
    rows.readSlip(row, open)
    updatePaymentTotals()
    completeOnTap(open, row, trigger)
  }

  function payExact(open: PaySession, row: PayRow): void {
    if (sharesTooMuch(open) > 0) {
      deps.askWhyBack(sharesTooMuch(open), (reason) => {
        open.givesBack = reason
        showSheet(open)
      })
    } else setPayAmount(open, row, proposedFor(open, row), 'exact')
  }

  /** @public */
  function setPayMethod(open: PaySession, row: PayRow, method: PayMethod): unknown {
    rows.writingAmounts(open, () => changeMethod(open, row, method))
    // Whoever says how a guest pays their share speaks of that share.
    row.picked ||= row.share !== null
    updatePaymentTotals()
    // Beside a payment that covers the bill, how much comes this way is the next thing to say.
    if (!row.amount && payDue(open)) view.beginAt(row.id)
    if (isManualQris(method)) return row.amount ? showQris(open, row) : undefined
    if (!open.extras.some((extra) => extra.chosen?.(row, open))) completeOnTap(open, row, 'method')
    return undefined
  }

  /** A code asks for money: the shop takes the sale, and a manager what is theirs to agree to, before anybody sees it. */
  async function showQris(open: PaySession, row: PayRow): Promise<void> {
    // Closed elsewhere by now, a shift would have the sale refused after the customer paid.
    moneyShift(client)
    // Nobody scans a code for nothing: how much is paid this way is said first.
    if (!row.amount) return view.focusAmount(row.id)
    if (!(await completion.isUpToDate(open)) || completion.refusal(open)) return
    await completion.rehearse(open)
    // While others were heard, the guest may have taken to another way.
    if (open.rows.includes(row) && isManualQris(rowMethod(open, row))) qris.show(open, row)
  }

  const qris: ReturnType<typeof createQris> = createQris(client, view, {
    session: () => session,
    keepToDue: rows.keepToDue,
    paint: updatePaymentTotals,
    inHand,
    othersPay: (row) => completion.keepShare(row),
  })

  const completion = createCompletion(client, deps, {
    ...rows,
    session: () => session,
    show: showSheet,
    paint: updatePaymentTotals,
    end() {
      session = null
    },
    isCurrent,
    showQris: qris.show,
  })

  const sheet: OpenSheet = {
    session: () => session,
    row: rows.rowNamed,
    takeLess: rows.takeLess,
    useMethod(row, methodId) {
      const method = findById(session?.methods ?? [], methodId)
      if (!session || !method) return
      rows.setPayRow(row.id)
      Promise.resolve(setPayMethod(session, row, method)).catch(client.showError)
    },
    confirm: completion.confirm,
    keepShare: completion.keepShare,
    resume,
    adjust: rows.adjust,
    paint: updatePaymentTotals,
    // A code that a guest is scanning stays over it, and a page that its cashier has left stays closed.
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
    'pay-method': ({ dataset }) =>
      active((open, row) => {
        const method = findById(open.methods, dataset.id)
        if (isThere(row)) return sayNoted(open, row)
        return method && setPayMethod(open, row, method)
      }),
    'pay-row': ({ dataset }) => rows.setPayRow(Number(dataset.id)),
    'pay-exact': () => active(payExact),
    'pay-amount': ({ dataset }) => active((open, row) => setPayAmount(open, row, Number(dataset.amount), 'amount')),
    'pay-other': () => active((_, row) => view.focusAmount(row.id)),
    'add-payment': rows.addPayment,
    'split-open': () => active((open) => deps.openSplit(open, rows.drawRows)),
    'remove-payment': ({ dataset }) => rows.removePayment(dataset.id),
    'qris-show': ({ dataset }) => {
      const row = rows.rowNamed(dataset.id)
      if (!session || !row) return undefined
      if (isSeen(row)) return qris.show(session, row)
      rows.setPayRow(row.id)
      return showQris(session, row)
    },
    'qris-back': view.closeQris,
    'qris-confirm': qris.confirm,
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
    setPayMethod,
    /** The instant that the sheet, its parts and the customer display price the basket at. @public */
    getPaymentClock: () => session?.pricedAt ?? null,
    sheet,
    actions,
  }
}
