import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/sale/held-parts.ts'
import { completesOnTap, type PayTrigger, surchargeFor } from '../../shared/sale/payment-rules.ts'
import { listedTotal } from '../../shared/sale/receipt-lists.ts'
import type { SaleRow } from '../../shared/sale/receipt-rows.ts'
import { saleTipTotal } from '../../shared/sale/tips.ts'
import type { Approval } from '../../shared/state/command.ts'
import type { ActionTable, Client, CommandOptions, SheetListener } from '../app/client.ts'
import type { Envelope } from '../device/envelope.ts'
import { nextReceiptNumber, receiptPrefix } from '../device/numbering.ts'
import type { BasketController } from '../till/basket-contract.ts'
import { attributes, type Content, html } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { PAGE_SIZE } from '../ui/states.ts'
import { createDrawer, type DrawerDeps, moneyShift } from './drawer.ts'
import { followCustomer, openSession } from './open-session.ts'
import { changeMethod, keepingExact, onTopOf, payDue, payFigures, rowDue, setHeld } from './pay-amounts.ts'
import {
  activeRow,
  addRow,
  firstGap,
  isManualQris,
  isVerified,
  type OpenSheet,
  type PayExtra,
  type PayMethod,
  type PayRow,
  type PaySession,
  providerOf,
  rowAttempt,
  rowMethod,
  type SavedSheet,
} from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { qrisScreen } from './qris-screen.ts'
import { saleData } from './sale-data.ts'
import { checkoutBody, paintedParts, paymentRow } from './sheet-markup.ts'
import { sheetParts } from './sheet-parts.ts'

export type CheckoutClient = Pick<
  Client,
  | 'state'
  | 'envelope'
  | 'page'
  | 't'
  | 'money'
  | 'command'
  | 'errorText'
  | 'render'
  | 'showModal'
  | 'closeModal'
  | 'toast'
  | 'showError'
  | 'networkDown'
  | 'sync'
  | 'can'
  | 'role'
  | 'currentShift'
  | 'mediaSrc'
  | 'uid'
  | 'now'
>

export interface PaidSale {
  paid: number
  change: number
  sale: SaleRow
  /** The order that it closed. */
  table: { id: string | null; name: string }
}

/** Learns what the customer is asked for, and how the sale ended. */
export interface PaymentWatcher {
  update(): void
  paid(sale: PaidSale): void
}

export interface CheckoutDeps extends DrawerDeps {
  basket: Pick<BasketController, 'salePayload' | 'catalogState'>
  preferences: { fastCheckout(): boolean; saveFastCheckout(on: boolean): unknown }
  resetBasket(): void
  /** What plugins add to the ways to pay. */
  more(): Content
  /** Asked on the way to a payment; it comes back to `checkout` once the shift is open. */
  openShift(toCheckout: boolean): unknown
  /** Asks why lines the kitchen already has are gone, then runs `then`; true when it asked. */
  needVoidReason(then: () => unknown): boolean
  /** Where another till changed the ticket meanwhile, shows how to go on; false for any other refusal. */
  settleConflict(error: unknown): boolean
  /** Stops the payment of a ticket whose bill is not given yet, or whose dishes wait for a word; true when it did. */
  requireBill(ticketId: string): boolean
  showReceipt(id: string, done: { change: number }): unknown
  printSale(id: string): unknown
  /** Whoever shows the customer what they pay. */
  watchers(): readonly PaymentWatcher[]
  /** What payments may ask beside their amounts. */
  extras(): readonly PayExtra[]
  /** Divides the bill into payments; `changed` draws them. */
  openSplit(session: PaySession, changed: () => void): void
  /** Shares of an open ticket: taken one payment after the other, and given back. */
  takeShares(session: PaySession): Promise<number>
  refundPart(partId: string): void
  view: PayView
}

export function createCheckoutUI(client: CheckoutClient, deps: CheckoutDeps) {
  const { t, page } = client
  const { basket, preferences, view } = deps
  const autoDrawer = createDrawer(client, deps)
  let session: PaySession | null = null
  let paymentClock: string | null = null
  let completing = false
  /** What a manager approved before a provider was asked. */
  const approvals = new WeakMap<PaySession, Approval>()
  /** The QRIS screen was opened for a share of the ticket, not for the whole sale. */
  let sharing = false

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
    client.showModal(t('checkout.title'), body, complete, {
      wide: true,
      cta: true,
      submit: t('checkout.submit'),
      name: 'checkout',
      input,
      change,
      focus,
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
    paymentClock = opened.pricedAt
    showSheet(opened)
  }

  /** Money came for this basket, and its sale was never made. */
  function resume(saved: SavedSheet): PaySession | null {
    if (!page.basket.length || JSON.stringify(page.basket) !== JSON.stringify(saved.basket)) return null
    const { rows, externalRef, printReceipt } = saved
    const opened = Object.assign(openSession(client, priced(), saved), { rows, externalRef, printReceipt })
    open(opened)
    return opened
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
    open(openSession(client, priced()))
    // While the guests look for their money, the till hears whether a colleague divided their order, or closed the shift.
    void client.sync(false)
  }

  // ---------- the rows ----------

  function updatePaymentTotals(): void {
    if (!session) return
    const row = activeRow(session)
    view.paint(paintedParts(session, client), { row: row?.id ?? 0, method: row?.methodId ?? '' })
    for (const watcher of deps.watchers()) watcher.update()
  }

  /** Takes the money at once where the device is set to and nothing is left to choose. */
  function completeOnTap(trigger: PayTrigger, row: PayRow): void {
    if (!session || firstGap(session)) return
    const type = rowMethod(session, row)?.type
    const enabled = preferences.fastCheckout()
    const hasCustomer = Boolean(page.customerId)
    if (completesOnTap({ enabled, rows: session.rows.length, trigger, type, hasCustomer })) view.submit()
  }

  function setPayRow(id: number): void {
    if (!session || session.activeId === id) return
    session.activeId = id
    updatePaymentTotals()
  }

  function setPayAmount(amount: number, trigger: PayTrigger): void {
    const row = session && activeRow(session)
    if (!row) return
    row.amount = amount
    view.writeAmount(row.id, amount)
    updatePaymentTotals()
    completeOnTap(trigger, row)
  }

  function writingAmounts(open: PaySession, work: () => void): void {
    const before = open.rows.map(({ amount }) => amount)
    work()
    for (const [index, { id, amount }] of open.rows.entries())
      if (amount !== before[index]) view.writeAmount(id, amount)
  }

  function adjust(work: () => void): void {
    const open = session
    if (!open) return
    writingAmounts(open, () => keepingExact(open, work))
    updatePaymentTotals()
  }

  function setPayMethod(row: PayRow, method: PayMethod, trigger: PayTrigger): void {
    if (!session) return
    const open = session
    writingAmounts(open, () => changeMethod(open, row, method))
    updatePaymentTotals()
    if (isManualQris(method)) showQris()
    else if (!session.extras.some((extra) => extra.chosen?.(row, open))) completeOnTap(trigger, row)
  }

  function addPayment(): void {
    const [method] = session?.methods ?? []
    if (!session || !method) return
    const row = addRow(session, method.id)
    row.amount = rowDue(session, row)
    view.addRow(paymentRow(row, session, client))
    updatePaymentTotals()
  }

  function takeLess(row: PayRow, amount: number): void {
    if (!session) return
    const { type } = rowMethod(session, row) ?? {}
    const other = session.methods.find((method) => method.type !== type)
    row.amount = amount
    view.writeAmount(row.id, amount)
    if (other) {
      const rest = addRow(session, other.id)
      rest.amount = rowDue(session, rest)
      view.addRow(paymentRow(rest, session, client))
    }
    updatePaymentTotals()
  }

  function removePayment(id: number): void {
    if (!session || session.rows.length < 2) return
    session.rows = session.rows.filter((row) => row.id !== id)
    session.activeId = activeRow(session)?.id ?? 0
    view.removeRow(id)
    updatePaymentTotals()
  }

  function drawRows(): void {
    if (!session) return
    const open = session
    view.setRows(html`${open.rows.map((row) => paymentRow(row, open, client))}`)
    updatePaymentTotals()
  }

  /** Nobody is asked by a code or a terminal for more than is due: there is no change of it. */
  function keepToDue(row: PayRow): void {
    const due = session ? rowDue(session, row) : row.amount
    if (row.amount <= due) return
    row.amount = due
    view.writeAmount(row.id, due)
    updatePaymentTotals()
  }

  // ---------- the shop's own QRIS code ----------

  function showQris(): void {
    sharing = false
    if (!session) return
    // Closed elsewhere by now, it would have the sale refused after the customer paid.
    moneyShift(client)
    const row = activeRow(session)
    const method = row && rowMethod(session, row)
    if (!method) return
    keepToDue(row)
    const { settings, stores } = client.state
    const screen = qrisScreen(
      {
        methodName: method.name,
        businessName: settings.businessName || (findById(stores, page.activeStore)?.name ?? ''),
        image: client.mediaSrc(method.qrImage),
        amount: row.amount,
        fee: surchargeFor(method, Math.min(row.amount, rowDue(session, row))),
        tip: onTopOf(session, row),
        verified: isVerified(row),
        reference: row.reference,
      },
      client,
    )
    view.openQris(screen)
  }

  function confirmQris(): unknown {
    const row = session && activeRow(session)
    const answer = view.qrisAnswer()
    if (!session || !row || !answer) return undefined
    if (!answer.verified) {
      view.refuseQris(t('qris.tickFirst'))
      return undefined
    }
    row.verifiedAmount = row.amount
    row.reference = answer.reference.trim().slice(0, 120)
    view.closeQris()
    updatePaymentTotals()
    if (sharing) return payPart()
    if (sum(session.rows, (each) => each.amount) >= payDue(session)) view.submit()
    return undefined
  }

  // ---------- completing ----------

  const isUnseen = (open: PaySession, row: PayRow) =>
    row.amount > 0 && !rowAttempt(row) && isManualQris(rowMethod(open, row)) && !isVerified(row)

  /** Shows the code of a payment that nobody saw arrive yet; true when there is one. */
  function awaitsQris(open: PaySession): boolean {
    const unseen = open.rows.find((row) => isUnseen(open, row))
    if (!unseen) return false
    setPayRow(unseen.id)
    showQris()
    return true
  }

  /** The provider that a payment still waits for. */
  function awaited(open: PaySession, row: PayRow) {
    const method = row.amount > 0 && !rowAttempt(row) && rowMethod(open, row)
    return method ? providerOf(open.extras, method) : undefined
  }

  /** The bill once its providers have taken their money. */
  function asIfPaid(open: PaySession): PaySession {
    const paid = (row: PayRow) => ({ ...row, attempt: { id: `${open.saleId}-${row.id}`, amount: row.amount } })
    return { ...open, rows: open.rows.map((row) => (awaited(open, row) ? paid(row) : row)) }
  }

  /** A colleague took a share of the ticket, or gave one back: the sheet goes on with what is left. True when it did. */
  function followShares(open: PaySession): boolean {
    const held = ticketPaid(client.state, page.currentTicket)
    if (held === open.held) return false
    setHeld(open, held)
    showSheet(open)
    client.toast(t('ticketPay.summary', { paid: client.money(held), due: client.money(payDue(open)) }))
    return true
  }

  async function completeSheet(open: PaySession): Promise<void> {
    if (page.basket !== open.basket) throw new Error(t('sync.basketEnded'))
    if (followShares(open)) return
    if (open.rows.some((row) => !(row.amount >= 0 && row.amount < Number.POSITIVE_INFINITY))) {
      throw new Error(t('checkout.positive'))
    }
    const waiting = open.rows.find((row) => awaited(open, row))
    if (waiting) keepToDue(waiting)
    else if (awaitsQris(open)) return
    // What only follows the money, such as a photo of the slip, is asked for once it is there.
    const gap = firstGap(
      open,
      open.rows.filter((row) => !awaited(open, row) && !isUnseen(open, row)),
    )
    if (gap) {
      setPayRow(gap.row.id)
      throw new Error(gap.why)
    }
    const options: CommandOptions = {}
    for (const extra of open.extras) {
      const more = extra.asks ? await extra.asks(open) : {}
      if (!more) return
      Object.assign(options, more)
    }
    const approval = approvals.get(open)
    if (approval) options.approval = approval
    const data = saleData(waiting ? asIfPaid(open) : open, {
      t,
      // Without the network, photos of the money may follow it: before it came, too.
      networkDown: () => waiting !== undefined || client.networkDown(),
      state: basket.catalogState(),
      payload: { ...basket.salePayload(), shiftId: moneyShift(client) },
      number: nextNumber(),
    })
    if (waiting) {
      // A sale that is refused once its money came would leave it without one.
      const tried = await client.command('sale.complete', data, { ...options, rehearse: true })
      if (tried.approval) approvals.set(open, tried.approval)
      if (session === open) awaited(open, waiting)?.collect(waiting, open)
      return
    }
    await client.command('sale.complete', data, options)
    await finish(open)
  }

  /** Two quick taps on an amount confirm once. */
  async function complete(): Promise<void> {
    if (!session || completing) return
    const open = session
    completing = true
    try {
      await completeSheet(open)
    } catch (error) {
      // Money that a provider took belongs to this sheet.
      if (open.rows.some(rowAttempt) || !deps.settleConflict(error)) throw error
    } finally {
      completing = false
    }
  }

  async function confirm(): Promise<void> {
    try {
      await complete()
    } catch (error) {
      if (!view.refuse(client.errorText(error))) client.showError(error)
    }
  }

  /** The next customer. */
  function leaveSheet(): void {
    session = null
    deps.resetBasket()
    Object.assign(page, { search: '', category: 'all', listLimit: PAGE_SIZE })
    client.closeModal()
    client.render()
  }

  /** Takes what is entered as a share; the ticket waits for the others. */
  async function payPart(): Promise<void> {
    if (!session || completing) return
    const open = session
    if (followShares(open)) return
    if (payFigures(open).onTop) throw new Error(t('tip.notOnShare'))
    sharing = awaitsQris(open)
    if (sharing) return
    completing = true
    const { held } = open
    try {
      const amount = client.money(await deps.takeShares(open))
      leaveSheet()
      client.toast(t('ticketPay.done', { amount }))
    } catch (error) {
      if (open.held !== held) showSheet(open)
      else drawRows()
      throw error
    } finally {
      completing = false
    }
  }

  /** The sale stands from here on: what fails now is said, and changes nothing about it. */
  async function finish({ saleId, printReceipt }: PaySession): Promise<void> {
    const { state } = client
    const sale = state.sales.findLast((row): row is SaleRow => row.id === saleId && row.type === 'SALE')
    const change = sale?.change ?? 0
    if (sale) {
      const paid = listedTotal(sale) + (sale.surcharge ?? 0) + (sale.rounding ?? 0) + saleTipTotal(state, sale)
      const table = { id: page.currentTicket, name: page.pendingTicketName }
      for (const watcher of deps.watchers()) watcher.paid({ paid, change, sale, table })
    }
    leaveSheet()
    try {
      await deps.showReceipt(saleId, { change })
      await autoDrawer('sale', saleId)
      if (printReceipt) await deps.printSale(saleId)
    } catch (error) {
      if (!view.refuse(client.errorText(error))) client.showError(error)
    }
  }

  // ---------- what the page reports ----------

  const rowNamed = (id: string | undefined) => session?.rows.find((row) => String(row.id) === id)
  const rowOf = (element: HTMLElement) => rowNamed(element.closest<HTMLElement>('[data-row]')?.dataset.row)

  const sheet: OpenSheet = {
    session: () => session,
    row: rowNamed,
    takeLess,
    useMethod(row, methodId) {
      const method = findById(session?.methods ?? [], methodId)
      setPayRow(row.id)
      if (method) setPayMethod(row, method, 'method')
    },
    confirm,
    resume,
    adjust,
    paint: updatePaymentTotals,
    redraw() {
      if (!session) return
      followCustomer(client, session, priced())
      showSheet(session)
    },
  }
  const actions: ActionTable = {
    checkout,
    'pay-method': ({ dataset }) => {
      const method = findById(session?.methods ?? [], dataset.id)
      const row = session && activeRow(session)
      if (method && row) setPayMethod(row, method, 'method')
    },
    'pay-row': ({ dataset }) => setPayRow(Number(dataset.id)),
    'pay-exact': () => {
      const row = session && activeRow(session)
      if (session && row) setPayAmount(rowDue(session, row), 'exact')
    },
    'pay-amount': ({ dataset }) => setPayAmount(Number(dataset.amount), 'amount'),
    'pay-other': () => view.focusAmount(session?.activeId ?? 0),
    'add-payment': addPayment,
    'split-open': () => session && deps.openSplit(session, drawRows),
    'remove-payment': ({ dataset }) => removePayment(Number(dataset.id)),
    'qris-show': ({ dataset }) => {
      setPayRow(Number(dataset.id))
      showQris()
    },
    'qris-back': () => view.closeQris(),
    'pay-part': payPart,
    'ticket-part-refund': ({ dataset }) => {
      client.closeModal()
      deps.refundPart(dataset.id ?? '')
    },
    'qris-confirm': confirmQris,
  }

  const input: readonly SheetListener[] = [
    {
      on: '#payment-rows [name="amount"]',
      run(field) {
        const row = rowOf(field)
        if (!row) return
        row.amount = Number(field.value)
        updatePaymentTotals()
      },
    },
    {
      on: '#payment-rows [data-edc]',
      run(field) {
        const row = rowOf(field)
        if (row) row.edcReference = field.value
      },
    },
    {
      on: '[name="externalRef"]',
      run(field) {
        if (session) session.externalRef = field.value
      },
    },
  ]

  const change: readonly SheetListener[] = [
    { on: '[data-fast-pay]', run: (field) => preferences.saveFastCheckout(field.checked) },
    {
      on: '[name="printReceipt"]',
      run(field) {
        if (session) session.printReceipt = field.checked
      },
    },
  ]

  const focus: readonly SheetListener[] = [
    {
      on: '#payment-rows [name="amount"]',
      run(field) {
        const row = rowOf(field)
        if (row) setPayRow(row.id)
      },
    },
  ]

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
