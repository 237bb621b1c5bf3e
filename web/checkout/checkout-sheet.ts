import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { completesOnTap, type PayTrigger } from '../../shared/sale/payment-rules.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import type { ActionTable, Client, LeaveQuestion } from '../app/client.ts'
import type { Envelope } from '../device/envelope.ts'
import { nextReceiptNumber } from '../device/sync/numbering.ts'
import { ON_GLASS, onceSeen } from '../ui/after-drawing.ts'
import { attributes, type Content, html } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { type CompletionClient, type CompletionDeps, createCompletion } from './complete-sale.ts'
import { createDrawer, type DrawerDeps, moneyShift } from './drawer.ts'
import { isPricedNow, keptClock, openAgain, openSession, priceAnew } from './open-session.ts'
import { changeMethod, payDue, proposedFor, rowDue, sayAmount, sharesTooMuch } from './pay-amounts.ts'
import { payFields } from './pay-fields.ts'
import { createPayRows } from './pay-rows.ts'
import {
  activeRow,
  firstGap,
  isManualQris,
  isPaidElsewhere,
  isSameOrder,
  isSeen,
  isSettled,
  type OpenSheet,
  type PayExtra,
  type PayMethod,
  type PayRow,
  type PaySession,
  rowMethod,
  type SavedSheet,
} from './pay-session.ts'
import { createQris } from './qris-screen.ts'
import { checkoutBody, paintedParts } from './sheet-markup.ts'
import { sheetParts } from './sheet-parts.ts'

export type CheckoutClient = CompletionClient & Pick<Client, 'showModal' | 'can' | 'role' | 'mediaSrc' | 'uid'>

export interface CheckoutDeps extends DrawerDeps, CompletionDeps {
  preferences: { fastCheckout(): boolean; saveFastCheckout(on: boolean): unknown }
  /** What plugins add to the ways to pay. */
  more(): Content
  /** Asked on the way to a payment; it comes back to `checkout` once the shift is open. */
  openShift(toCheckout: boolean): unknown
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
}

export function createCheckoutUI(client: CheckoutClient, deps: CheckoutDeps) {
  const { t, page } = client
  const { basket, preferences, view } = deps
  const autoDrawer = createDrawer(client, deps)
  let session: PaySession | null = null
  let paymentClock: string | null = null

  function nextNumber(): string {
    const envelope = client.envelope as Envelope
    return nextReceiptNumber(envelope, receiptPrefix(envelope))
  }

  // ---------- opening ----------

  function payNow(): boolean {
    view.submit()
    return true
  }

  function showSheet(opened: PaySession): void {
    const offers = {
      keepsOpen: Boolean(page.currentTicket),
      fastPay: preferences.fastCheckout(),
      more: deps.more(),
    }
    const body = checkoutBody(opened, sheetParts(client, opened, offers), client)
    client.showModal(t('checkout.title'), body, completion.complete, {
      wide: true,
      cta: true,
      submit: t('checkout.submit'),
      amount: '',
      name: 'checkout',
      follow: completion.follow,
      closed: tellWatchers,
      ...fields,
      asksToLeave,
      // The amount is all that a cashier types: what is due and given back stands beside it.
      enter: [{ on: '[id^="pay-amount"]', run: payNow }],
    })
    const label = attributes({ 'aria-label': t('checkout.split') })
    view.frame(
      textButton(t('checkout.splitAction'), 'add-payment', { icon: 'plus', attrs: label }),
      html`<div id="pay-due" role="status"></div>`,
    )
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
    refused = ''
    paymentClock = opened.pricedAt
    showSheet(opened)
  }

  /** Money came for this basket, and its sale was never made. */
  function resume(saved: SavedSheet): PaySession | null {
    if (!page.basket.length || !isSameOrder(saved.basket, page.basket)) return null
    const opened = openAgain(client, priced(), saved)
    open(opened)
    return opened
  }

  /** Money that came is not forgotten with the page. */
  function asksToLeave(): LeaveQuestion | null {
    const paid = session?.rows.filter(isSettled) ?? []
    if (!paid.length) return null
    const amount = client.money(sum(paid, (row) => row.amount))
    return {
      title: t('checkout.leavePaid'),
      text: t('checkout.leavePaidBody', { amount }),
      leave: t('back.paymentLeave'),
      stay: t('back.paymentStay'),
    }
  }

  /** Opens the payment of the basket, or first what has to be settled before it. */
  function checkout(): void {
    if (!page.basket.length || !client.can('sale.complete')) return
    if (page.currentTicket && deps.requireBill(page.currentTicket)) return
    if (deps.needVoidReason(checkout)) return
    if (client.state.settings.requireShift !== false && !client.currentShift()) {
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
    paymentClock = session.pricedAt
    const after = payDue(session)
    if (after === before) return true
    showSheet(session)
    client.toast(t('checkout.repriced', { before: client.money(before), after: client.money(after) }))
    return false
  }

  // ---------- the rows ----------

  /** What will be refused is said before anybody hands over money. */
  function refusalText(open: PaySession): string {
    const over = completion.overText(open)
    if (over) return over
    const refused = completion.refusal(open)
    return (refused as Error | null)?.message ? client.errorText(refused) : ''
  }

  let refused = ''
  let isTrying = false

  function paint(open: PaySession): void {
    const row = activeRow(open)
    open.isOver = isPaidElsewhere(client, open)
    const news = open.extras.map((extra) => extra.news?.(open))
    const parts = {
      ...paintedParts(open, client),
      '#pay-refusal': html`${refused && notice(refused, 'error')}${news}`,
    }
    const taken = open.rows.filter(isSettled).map(({ id }) => id)
    view.paint(parts, { row: row?.id ?? 0, method: row?.methodId ?? '', taken })
  }

  /** The whole sale is tried once the amounts are on the glass: whoever opens the payment or types waits for none of it. */
  function tryOnceSeen(): void {
    if (isTrying) return
    isTrying = true
    onceSeen(() => {
      isTrying = false
      const before = refused
      refused = session ? refusalText(session) : ''
      if (session && refused !== before) paint(session)
    })
  }

  function tellWatchers(): void {
    for (const watcher of deps.watchers()) watcher.update()
  }

  function updatePaymentTotals(): void {
    if (!session) return
    rows.askRest(session)
    paint(session)
    tryOnceSeen()
    tellWatchers()
  }

  const { writingAmounts, setPayRow, keepToDue, ...rows } = createPayRows(client, view, {
    session: () => session,
    paint: updatePaymentTotals,
  })

  /** Takes the money at once where the device is set to and nothing is left to choose. */
  function completeOnTap(trigger: PayTrigger, row: PayRow): void {
    if (!session || firstGap(session)) return
    const type = rowMethod(session, row)?.type
    const enabled = preferences.fastCheckout()
    const hasCustomer = Boolean(page.customerId)
    if (completesOnTap({ enabled, rows: session.rows.length, trigger, type, hasCustomer })) view.submit()
  }

  function setPayAmount(amount: number, trigger: PayTrigger): void {
    const open = session
    const row = open && activeRow(open)
    if (!row) return
    if (trigger === 'exact' && sharesTooMuch(open) > 0) {
      open.givesBack = true
      showSheet(open)
      return
    }
    if (isSeen(row) && trigger === 'exact') {
      // What went back in cash is noted apart: the sale takes what it needs of what came.
      row.amount = Math.min(row.amount, rowDue(open, row))
      deps.money.seen(row, open)
      view.writeAmount(row.id, row.amount)
      updatePaymentTotals()
      return
    }
    if (isSettled(row)) return
    writingAmounts(open, () => sayAmount(open, row, amount, trigger === 'amount'))
    updatePaymentTotals()
    completeOnTap(trigger, row)
  }

  function setPayMethod(row: PayRow, method: PayMethod, trigger: PayTrigger): unknown {
    if (!session) return undefined
    const open = session
    writingAmounts(open, () => changeMethod(open, row, method))
    // Whoever says how a guest pays their share speaks of that share.
    row.picked ||= row.share !== null
    updatePaymentTotals()
    // Beside a payment that covers the bill, how much comes this way is the next thing to say.
    if (!row.amount && payDue(open)) view.beginAt(row.id)
    if (isManualQris(method)) return row.amount ? showQris() : undefined
    if (!session.extras.some((extra) => extra.chosen?.(row, open))) completeOnTap(trigger, row)
    return undefined
  }

  /** A code asks for money: the shop takes the sale, and a manager what is theirs to agree to, before anybody sees it. */
  async function showQris(): Promise<void> {
    const open = session
    // Closed elsewhere by now, a shift would have the sale refused after the customer paid.
    moneyShift(client)
    const row = open && activeRow(open)
    if (!row) return
    // Nobody scans a code for nothing: how much is paid this way is said first.
    if (!row.amount) {
      view.focusAmount(row.id)
      return
    }
    if (!isCurrent() || completion.refusal(open) !== null) return
    await completion.hear(open)
    if (session !== open) return
    await completion.rehearse(open)
    if (session === open) qris.show(open, row)
  }

  const qris: ReturnType<typeof createQris> = createQris(client, view, {
    session: () => session,
    keepToDue,
    paint: updatePaymentTotals,
    money: deps.money,
    othersPay: (row) => completion.keepShare(row),
  })

  const completion = createCompletion(client, deps, {
    session: () => session,
    show: showSheet,
    drawRows: rows.drawRows,
    paint: updatePaymentTotals,
    end() {
      session = null
    },
    isCurrent,
    setPayRow,
    keepToDue,
    nextNumber,
    showQris: qris.show,
    openDrawer: (saleId) => autoDrawer('sale', saleId),
  })

  // ---------- what the page reports ----------

  const rowNamed = (id: string | undefined) => session?.rows.find((row) => String(row.id) === id)

  const fields = payFields({
    session: () => session,
    row: rowNamed,
    type(open, row, amount) {
      if (isSettled(row)) return
      writingAmounts(open, () => sayAmount(open, row, amount), row)
      updatePaymentTotals()
    },
    writeAmount: view.writeAmount,
    chooseRow: setPayRow,
    saveFastCheckout: preferences.saveFastCheckout,
    slip(open, row) {
      if (row.edcReference.trim() && row.amount > 0) deps.money.seen(row, open)
      else deps.money.wentBack(row)
      updatePaymentTotals()
    },
  })

  const sheet: OpenSheet = {
    session: () => session,
    row: rowNamed,
    takeLess: rows.takeLess,
    useMethod(row, methodId) {
      const method = findById(session?.methods ?? [], methodId)
      setPayRow(row.id)
      if (method) Promise.resolve(setPayMethod(row, method, 'method')).catch(client.showError)
    },
    confirm: completion.confirm,
    resume,
    adjust: rows.adjust,
    paint: updatePaymentTotals,
    redraw: () => session && showSheet(session),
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
    'pay-method': ({ dataset }) => {
      const method = findById(session?.methods ?? [], dataset.id)
      const row = session && activeRow(session)
      return method && row && !isSettled(row) && setPayMethod(row, method, 'method')
    },
    'pay-row': ({ dataset }) => setPayRow(Number(dataset.id)),
    'pay-exact': () => {
      const row = session && activeRow(session)
      if (session && row) setPayAmount(proposedFor(session, row), 'exact')
    },
    'pay-amount': ({ dataset }) => setPayAmount(Number(dataset.amount), 'amount'),
    'pay-other': () => view.focusAmount(session?.activeId ?? 0),
    'add-payment': rows.addPayment,
    'split-open': () => session && deps.openSplit(session, rows.drawRows),
    'remove-payment': ({ dataset }) => rows.removePayment(Number(dataset.id)),
    'qris-show': ({ dataset }) => {
      const ticked = rowNamed(dataset.id)
      if (ticked && isSeen(ticked)) return session && qris.show(session, ticked)
      setPayRow(Number(dataset.id))
      return showQris()
    },
    'qris-back': view.closeQris,
    'qris-confirm': qris.confirm,
    'pay-part': completion.payPart,
    'ticket-part-refund': ({ dataset }) => {
      client.closeModal()
      deps.refundPart(dataset.id ?? '')
    },
  }

  return {
    checkout,
    nextReceiptNumber: nextNumber,
    autoDrawer,
    updatePaymentTotals,
    setPayMethod,
    /** The instant that the sheet, its parts and the customer display price the basket at. */
    getPaymentClock: () => paymentClock,
    sheet,
    actions,
  }
}
