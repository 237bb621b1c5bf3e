import { remainingLines } from '../../shared/checkout/refund-preview.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { chargeLine, chargeNotes } from '../../shared/documents/charge-notes.ts'
import { nextCopyIndex } from '../../shared/documents/issues.ts'
import { ORIGINAL_CSS, PAPER_CSS } from '../../shared/documents/paper.ts'
import { ofShop } from '../../shared/documents/presentation.ts'
import { receiptRecord } from '../../shared/documents/record.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import { type ReceiptRecord, receiptNumber } from '../../shared/documents/source.ts'
import { heldPart } from '../../shared/receipts/held-parts.ts'
import { effectiveSale, isCredit } from '../../shared/receipts/records.ts'
import { refundedSoFar } from '../../shared/receipts/refund-status.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { doerOf } from '../../shared/reports/who.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { reducedDebts } from '../../shared/value/moved-debts.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { otherShop } from '../client/other-shop.ts'
import { formatDate } from '../i18n.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { payIcon, uiIcon } from '../ui/icons.ts'
import { ghost, primary, textButton, tile } from '../ui/kit.ts'
import { amountsByMethodText, loweredBills, moneyBackRows } from '../ui/money-back.ts'
import { staffName } from '../ui/staff-name.ts'
import { createDispatch, type DispatchDeps } from './dispatch.ts'
import type { Issued } from './issued.ts'
import { withPresentation } from './paper.ts'
import { guestChanges } from './payment-rows.ts'
import { copiesSection, copyBanner, copyText } from './receipt-copies.ts'
import { createReceiptEmail, type EmailClient } from './receipt-email.ts'
import { createReceiptMarkup, type MarkupDeps } from './receipt-markup.ts'
import { ownReceiptText, receiptText, shortReceiptText } from './receipt-text.ts'
import { receiptWords } from './receipt-words.ts'
import type { ShareText } from './share-text.ts'
import { receiptShareStatus } from './whatsapp.ts'

export type ReceiptsClient = EmailClient & Pick<Client, 'page' | 'money' | 'can' | 'canView' | 'uid' | 'now'>

export interface ReceiptsDeps extends MarkupDeps, DispatchDeps {
  canVoid(sale: ReceiptRow): boolean
  canRepay(sale: ReceiptRow): boolean
  shareText: ShareText
  issued: Issued
  /** What other subjects add below an open receipt, and to what can be done with it. */
  more(sale: ReceiptRecord): Content
  moreActions(sale: ReceiptRecord): Content
  /** Where a receipt that is open shows that it was printed. */
  document: Document
}

/** How a sale ended, for the sheet that closes it. */
interface DoneSale {
  change: number
}

/** The end of a command's id tells two copies with the same number apart, which two tills may print. */
const REQUEST_TAIL = 6

export function createReceiptsUI(client: ReceiptsClient, deps: ReceiptsDeps) {
  const { t, money } = client
  const markup = createReceiptMarkup(deps)
  const dispatch = createDispatch(client, deps)
  const { receiptEmailStatus, emailReceipt } = createReceiptEmail(client, backToReceipt)

  function recordOf(id: string) {
    const sale = receiptRecord(client.state, id, receiptWords(client.state.settings))
    if (!sale) throw new Error(t('receipt.notFound'))
    return sale
  }

  /** The receipt as markup, with the looks it was issued with; `null` draws it with those of today. */
  function receiptHTML(
    sale: ReceiptRecord,
    {
      banner = '',
      presentation = deps.issued.presentationFor(sale),
    }: { banner?: Markup | ''; presentation?: Presentation | null } = {},
  ): Markup {
    return withPresentation(ofShop(client.state, sale.storeId), presentation, (paper) => markup(paper, sale, banner))
  }

  // ---------- the sheet ----------

  function doneBlock(sale: ReceiptRecord, { change }: DoneSale): Markup {
    const { payments = [], valueTotal = 0, surcharge = 0, rounding = 0 } = sale
    const collected = (row: PaymentRow) => row.amount + (row.surcharge ?? 0) + (row.rounding ?? 0)
    const before = sum(payments.filter(heldPart), collected)
    const tip = sum(payments, (row) => (heldPart(row) ? 0 : row.tip))
    const total = (sale.total ?? 0) + valueTotal + surcharge + rounding - before
    // No money came for what goes on an account, or was left with the shop before.
    const aside = payments.filter((row) => !heldPart(row) && isCredit(row))
    const paid = money(total + tip + change - sum(aside, collected))
    const title = t(change > 0 ? 'checkout.change' : 'checkout.doneTitle')
    const guests = guestChanges(payments).map(
      ({ name, note, change: own }) =>
        html`<li><b class="amount">${money(own)}</b> ${t('checkout.changeOf', { note: money(note) })}${name && ` · ${name}`}</li>`,
    )
    return html`<div class="receipt-done" role="status"><div class="done">${uiIcon('check')}<div>${title}<small>${t(
      before > 0 ? 'checkout.doneRest' : 'checkout.doneMeta',
      { total: money(total), paid },
    )}${aside.length > 0 && ` · ${amountsByMethodText(client, aside)}`}${tip > 0 && ` · ${t('tip.label')} ${money(tip)}`}</small></div></div>${change > 0 && html`<div class="change-due amount">${money(change)}</div>`}${guests.length > 0 && html`<ul class="change-guests">${guests}</ul>`}</div>`
  }

  const printLabel = (sale: ReceiptRecord): Markup =>
    html`${payIcon('print')}<span>${t(deps.issued.isCopy(sale) ? 'documents.reprintShort' : 'common.print')}</span>`

  const mayPrint = (sale: ReceiptRecord): boolean => !deps.issued.isCopy(sale) || client.can('print.reprint')

  function printTitle(sale: ReceiptRecord): string {
    if (!deps.issued.isCopy(sale)) return t('common.print')
    return t('documents.reprint', { n: nextCopyIndex(client.state, sale.id) })
  }

  /** The ways to hand the receipt over; printing is the next step unless a new sale is. */
  function tiles(sale: ReceiptRecord, done: boolean): Markup {
    const { id } = sale
    const print = printLabel(sale)
    const attrs = { title: printTitle(sale), hidden: !mayPrint(sale) }
    const next = done ? ghost(print, 'print-sale', { id, attrs }) : primary(print, 'print-sale', id, { attrs })
    const sends = client.can('receipt.send')
    const chat = sends && tile('whatsapp', t('whatsapp.button'), 'whatsapp-receipt', id)
    // The shop server mails sales and refunds only.
    const mail = sends && sale.type !== 'SETTLEMENT' && tile('mail', t('receipt.emailShort'), 'email-receipt', id)
    return html`<div class="action-tiles">${next}${chat}${tile('share', t('receipt.share'), 'share-sale', id)}${mail}</div>`
  }

  /** Buttons that move money. In another shop, its name instead: money leaves the drawer of the shop that took it. */
  function actionRow(sale: ReceiptRecord, buttons: Markup): Markup | false {
    if (!buttons.text) return false
    const shop = otherShop(client, sale)
    if (shop) return html`<p class="muted">${t('receipt.otherShop', { shop })}</p>`
    return html`<div class="money-actions wrap">${buttons}</div>`
  }

  /** What undoes or mends the sale; never offered in the rush after one. */
  function corrections(record: ReceiptRecord): Markup | false {
    const row = findById(client.state.sales, record.id)
    if (!row) return actionRow(record, html`${deps.moreActions(record)}`)
    const sale = effectiveSale(client.state, row)
    const mayRefund = client.can('sale.refund') && sale.type === 'SALE'
    const refundable = mayRefund && remainingLines(client.state, sale, client.now()).length > 0
    const { id } = sale
    const repay = deps.canRepay(sale) && textButton(t('repay.action'), 'repay-sale', { id })
    const cancel = deps.canVoid(sale) && textButton(t('voids.saleButton'), 'void-sale', { id, danger: true })
    const refund = refundable && textButton(t('receipt.refund'), 'refund-sale', { id, danger: true })
    return actionRow(record, html`${deps.moreActions(record)}${repay}${cancel}${refund}`)
  }

  /** What the accounts owe that this receipt was charged to. */
  const accountNotes = (sale: ReceiptRecord) =>
    chargeNotes(client.state, sale).map(
      (note) => html`<p class="muted" data-account-note="${note.accountId}">${chargeLine(note, { t, money })}</p>`,
    )

  /** What was handed back of this sale: by whom, who let them, by which way and out of whose drawer. */
  function givenBack({ id, type }: ReceiptRecord) {
    const { state } = client
    const refunds = type === 'SALE' ? refundedSoFar(state, id) : []
    return refunds.map((refund) => {
      const { id: refundId, void: isVoid, at, approval, payments, shiftId } = refund
      const doer = doerOf(refund)
      const done = [t(isVoid ? 'voids.saleDone' : 'receipt.refunded'), formatDate(at), staffName(state, doer)]
      const allowed = approval && approval.staffId !== doer && staffName(state, approval.staffId)
      return html`<section class="given-back" role="status"><h3>${done.join(' · ')}</h3>${
        allowed && html`<p>${t('receipt.approvedBy', { name: allowed })}</p>`
      }${moneyBackRows(client, payments, findById(state.shifts, shiftId))}${loweredBills(client, reducedDebts(state, refundId))}</section>`
    })
  }

  function titleOf(sale: ReceiptRecord): string {
    if (sale.type === 'SETTLEMENT') return t('account.settlementReceipt')
    if (sale.type !== 'REFUND') return t('receipt.saleReceipt')
    return t(sale.void ? 'receipt.voidReceipt' : 'receipt.refundReceipt')
  }

  /** The receipt that was opened last, and how its sale ended. */
  let last: { id: string; done: DoneSale | undefined } | undefined

  /** Shows a receipt again once it was sent, with the change that the customer still waits for. */
  function backToReceipt(id: string): void {
    showReceipt(id, last?.id === id ? last.done : undefined)
  }

  /** Opens a receipt; `done` at the end of a sale, when the change and the next sale come first. */
  function showReceipt(id: string, done?: DoneSale): void {
    const sale = recordOf(id)
    last = { id, done }
    const body = html`<div class="receipt-sheet" data-receipt="${id}">
      <div class="receipt-paper">${receiptHTML(sale)}</div>
      <div class="receipt-side">${done && doneBlock(sale, done)}${givenBack(sale)}<div data-receipt-news></div>
        <div class="receipt-actions">${tiles(sale, Boolean(done))}${!done && corrections(sale)}${
          done && primary(t('receipt.newSale'), 'new-sale')
        }</div>${deps.more(sale)}${accountNotes(sale)}${receiptEmailStatus(sale)}${receiptShareStatus(client.state, id)}<div data-receipt-papers>${copiesSection(client.state, id)}</div></div></div>`
    client.showModal(titleOf(sale), body, null, {
      footer: false,
      wide: true,
      name: 'receipt',
      // Enter goes on to the next customer, and so does their first item.
      ...(done && { autofocus: '[data-action="new-sale"]', nonModal: client.page.view === 'pos' }),
    })
    deps.issued.issueSoon()
  }

  /** After a print, shows in the open receipt that the next one is a copy. */
  function refreshReceipt(sale: ReceiptRecord): void {
    const sheet = deps.document.querySelector(`[data-receipt="${sale.id}"]`)
    const button = sheet?.querySelector<HTMLElement>('[data-action="print-sale"]')
    const papers = sheet?.querySelector('[data-receipt-papers]')
    if (!button || !papers) return
    button.title = printTitle(sale)
    button.hidden = !mayPrint(sale)
    fill(button, printLabel(sale))
    fill(papers, copiesSection(client.state, sale.id))
  }

  // ---------- on paper ----------

  async function printSale(sale: ReceiptRecord, { test = false } = {}): Promise<void> {
    if (!test) deps.issued.markPrinted(sale.id)
    const { state } = client
    const { receiptTemplate, reviewUrl } = state.settings
    const text = withPresentation(ofShop(state, sale.storeId), null, (paper) =>
      receiptTemplate ? ownReceiptText(paper, sale) : receiptText(paper, sale),
    )
    await dispatch({
      kind: test ? 'test' : 'receipt',
      id: test ? client.uid() : sale.id,
      label: test ? t('hw.kind.test') : t('hw.label.receipt', { number: receiptNumber(sale) }),
      payload: { text, ...(reviewUrl && { qr: reviewUrl }), html: receiptHTML(sale).text, css: ORIGINAL_CSS },
    })
  }

  /** Prints a copy of a receipt. The copy is recorded first: where that is refused, nothing is printed. */
  async function printCopy(sale: ReceiptRecord): Promise<void> {
    const { state } = client
    const index = nextCopyIndex(state, sale.id)
    const { id, actor, at } = await client.command('print.reprint', { saleId: sale.id, copyIndex: index })
    const copy = { index, actor, at }
    const presentation = deps.issued.presentationFor(sale)
    const { reviewUrl } = presentation ?? state.settings
    const banner = copyBanner(state, presentation, copy)
    deps.issued.markPrinted(sale.id)
    await dispatch({
      kind: 'receipt',
      id: sale.id,
      revision: 1,
      documentKind: 'receipt.copy',
      label: t('documents.copyLabel', { n: index, number: receiptNumber(sale) }),
      payload: {
        text: copyText(state, sale, presentation, copy),
        ...(reviewUrl && { qr: reviewUrl }),
        html: receiptHTML(sale, { banner, presentation }).text,
        css: PAPER_CSS,
      },
      requestId: `receipt.${sale.id}.copy${index}.${id.slice(-REQUEST_TAIL)}`,
    })
  }

  async function printReceipt(id: string): Promise<void> {
    const sale = recordOf(id)
    try {
      await (deps.issued.isCopy(sale) ? printCopy(sale) : printSale(sale))
    } finally {
      refreshReceipt(sale)
    }
  }

  /** A page that shows whether the printer works; it is no sale and is stored nowhere. */
  async function testPrint(): Promise<void> {
    const test = withPresentation(
      client.state,
      null,
      ({ words }): ReceiptRecord => ({
        id: 'test',
        createdAt: client.now(),
        storeId: client.page.activeStore,
        lines: [{ quantity: 1, name: words.t('printer.testLine'), total: 0 }],
        subtotal: 0,
        discount: 0,
        tax: 0,
        total: 0,
        payments: [],
        note: words.t('printer.testNote'),
      }),
    )
    await printSale(test, { test: true })
  }

  // ---------- as a message ----------

  async function shareSale(id: string): Promise<void> {
    const sale: ReceiptRecord = recordOf(id)
    const text = withPresentation(ofShop(client.state, sale.storeId), null, (paper) => shortReceiptText(paper, sale))
    const title = t('receipt.shareTitle')
    await deps.shareText({ title, text, copied: t('receipt.copied'), heading: title })
  }

  const idOf = (element: HTMLElement) => element.dataset.id ?? ''
  const actions: ActionTable = {
    'print-sale': (element) => printReceipt(idOf(element)),
    'share-sale': (element) => shareSale(idOf(element)),
    'email-receipt': (element) => emailReceipt(idOf(element)),
  }

  return {
    showReceipt,
    backToReceipt,
    receiptHTML,
    printSale,
    printReceipt,
    testPrint,
    emailReceipt,
    receiptEmailStatus,
    actions,
  }
}
