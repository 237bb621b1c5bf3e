import { remainingLines } from '../../shared/checkout/refund-preview.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { chargeLine, chargeNotes } from '../../shared/documents/charge-notes.ts'
import { ORIGINAL_CSS, PAPER_CSS } from '../../shared/documents/paper.ts'
import { withShopDetails } from '../../shared/documents/presentation.ts'
import { nextCopyIndex } from '../../shared/documents/receipt-documents.ts'
import { receiptRecord } from '../../shared/documents/record.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import { type ReceiptRecord, receiptNumber } from '../../shared/documents/source.ts'
import { heldPart } from '../../shared/receipts/held-parts.ts'
import { effectiveSale, isCredit } from '../../shared/receipts/records.ts'
import { refundedSoFar } from '../../shared/receipts/refund-status.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { doerOf } from '../../shared/reports/people.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { reducedDebts } from '../../shared/value/moved-debts.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { otherShopName } from '../client/other-shop.ts'
import { formatDate } from '../i18n.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { payIcon, uiIcon } from '../ui/icons.ts'
import { ghost, primary, textButton, tile } from '../ui/kit.ts'
import { amountsByMethodText, loweredBills, moneyBackRows } from '../ui/money-back.ts'
import { staffName } from '../ui/staff-name.ts'
import { withPresentation } from './paper.ts'
import { guestChanges } from './payment-rows.ts'
import type { PrintJob } from './printing.ts'
import { copiesSection, copyBanner, copyText } from './receipt-copies.ts'
import { createReceiptEmail, type EmailClient } from './receipt-email.ts'
import { receiptMarkup } from './receipt-markup.ts'
import type { ReceiptOriginals } from './receipt-originals.ts'
import { receiptText, shortReceiptText, templateReceiptText } from './receipt-text.ts'
import { receiptWords } from './receipt-words.ts'
import type { ShareText } from './share-text.ts'
import { receiptShareStatus } from './whatsapp.ts'

export type ReceiptsClient = EmailClient & Pick<Client, 'page' | 'money' | 'can' | 'canView' | 'uid' | 'now'>

export interface ReceiptsDeps {
  dispatch(job: PrintJob): Promise<unknown>
  canVoid(sale: ReceiptRow): boolean
  canRepay(sale: ReceiptRow): boolean
  shareText: ShareText
  originals: ReceiptOriginals
  /** Content and buttons that other subjects add to an open receipt. */
  extraContent(sale: ReceiptRecord): Content
  extraActions(sale: ReceiptRecord): Content
  /** The page, to update an open receipt after a print. */
  document: Document
}

/** The result of a sale that was just completed. */
interface CompletedSale {
  change: number
}

/** Two tills may print copies with the same number: the end of the command's id makes their request ids differ. */
const REQUEST_SUFFIX_LENGTH = 6

export function createReceiptsUI(client: ReceiptsClient, deps: ReceiptsDeps) {
  const { t, money } = client
  const { receiptEmailStatus, emailReceipt } = createReceiptEmail(client, reopenReceipt)

  function requireReceipt(id: string) {
    const sale = receiptRecord(client.state, id, receiptWords(client.state.settings))
    if (!sale) throw new Error(t('receipt.notFound'))
    return sale
  }

  /** The receipt as markup, with the presentation that it was issued with; `null` uses the current one. */
  function receiptHTML(
    sale: ReceiptRecord,
    {
      banner = '',
      presentation = deps.originals.presentationFor(sale),
    }: { banner?: Markup | ''; presentation?: Presentation | null } = {},
  ): Markup {
    return withPresentation(withShopDetails(client.state, sale.storeId), presentation, (paper) =>
      receiptMarkup(paper, sale, banner),
    )
  }

  // ---------- the sheet ----------

  function completionBlock(sale: ReceiptRecord, { change }: CompletedSale): Markup {
    const { payments = [], valueTotal = 0, surcharge = 0, rounding = 0 } = sale
    const collectedAmount = (row: PaymentRow) => row.amount + (row.surcharge ?? 0) + (row.rounding ?? 0)
    const paidEarlier = sum(payments.filter(heldPart), collectedAmount)
    const tip = sum(payments, (row) => (heldPart(row) ? 0 : row.tip))
    const total = (sale.total ?? 0) + valueTotal + surcharge + rounding - paidEarlier
    // Charges to an account and prepaid value bring in no money now.
    const creditPayments = payments.filter((row) => !heldPart(row) && isCredit(row))
    const paid = money(total + tip + change - sum(creditPayments, collectedAmount))
    const title = t(change > 0 ? 'checkout.change' : 'checkout.doneTitle')
    const guests = guestChanges(payments).map(
      ({ name, note: cash, change: guestChange }) =>
        html`<li><b class="amount">${money(guestChange)}</b> ${t('checkout.changeOf', { note: money(cash) })}${name && ` · ${name}`}</li>`,
    )
    return html`<div class="receipt-done" role="status"><div class="done">${uiIcon('check')}<div>${title}<small>${t(
      paidEarlier > 0 ? 'checkout.doneRest' : 'checkout.doneMeta',
      { total: money(total), paid },
    )}${creditPayments.length > 0 && ` · ${amountsByMethodText(client, creditPayments)}`}${tip > 0 && ` · ${t('tip.label')} ${money(tip)}`}</small></div></div>${change > 0 && html`<div class="change-due amount">${money(change)}</div>`}${guests.length > 0 && html`<ul class="change-guests">${guests}</ul>`}</div>`
  }

  const printLabel = (sale: ReceiptRecord): Markup =>
    html`${payIcon('print')}<span>${t(deps.originals.isCopy(sale) ? 'documents.reprintShort' : 'common.print')}</span>`

  const canPrint = (sale: ReceiptRecord): boolean => !deps.originals.isCopy(sale) || client.can('print.reprint')

  function printTitle(sale: ReceiptRecord): string {
    if (!deps.originals.isCopy(sale)) return t('common.print')
    return t('documents.reprint', { n: nextCopyIndex(client.state, sale.id) })
  }

  /** Buttons to print or send the receipt. Printing is the primary one, unless a sale was just completed. */
  function shareTiles(sale: ReceiptRecord, isNewSale: boolean): Markup {
    const { id } = sale
    const label = printLabel(sale)
    const attrs = { title: printTitle(sale), hidden: !canPrint(sale) }
    const printButton = isNewSale
      ? ghost(label, 'print-sale', { id, attrs })
      : primary(label, 'print-sale', id, { attrs })
    // A till sends only receipts of its own shop.
    const isFromOtherShop = client.envelope?.principal?.kind === 'device' && otherShopName(client, sale)
    const canSend = client.can('receipt.send') && !isFromOtherShop
    const chat = canSend && tile('whatsapp', t('whatsapp.button'), 'whatsapp-receipt', id)
    // The shop server mails sales and refunds only.
    const mail = canSend && sale.type !== 'SETTLEMENT' && tile('mail', t('receipt.emailShort'), 'email-receipt', id)
    return html`<div class="action-tiles">${printButton}${chat}${tile('share', t('receipt.share'), 'share-sale', id)}${mail}</div>`
  }

  /**
   * Buttons that move money. In another shop, a hint replaces them: the money has to leave a drawer of the shop that
   * took it.
   */
  function actionRow(sale: ReceiptRecord, buttons: Markup): Markup | false {
    if (!buttons.text) return false
    const shop = otherShopName(client, sale)
    if (shop) return html`<p class="muted">${t('receipt.otherShop', { shop })}</p>`
    return html`<div class="money-actions wrap">${buttons}</div>`
  }

  /** Buttons that refund, void or correct the sale. They aren't shown right after a sale. */
  function correctionButtons(record: ReceiptRecord): Markup | false {
    const row = findById(client.state.sales, record.id)
    if (!row) return actionRow(record, html`${deps.extraActions(record)}`)
    const sale = effectiveSale(client.state, row)
    const canRefund = client.can('sale.refund') && sale.type === 'SALE'
    const isRefundable = canRefund && remainingLines(client.state, sale, client.now()).length > 0
    const { id } = sale
    const repay = deps.canRepay(sale) && textButton(t('repay.action'), 'repay-sale', { id })
    const cancel = deps.canVoid(sale) && textButton(t('voids.saleButton'), 'void-sale', { id, danger: true })
    const refund = isRefundable && textButton(t('receipt.refund'), 'refund-sale', { id, danger: true })
    return actionRow(record, html`${deps.extraActions(record)}${repay}${cancel}${refund}`)
  }

  /** Balances of the accounts that this receipt was charged to. */
  const accountNotes = (sale: ReceiptRecord) =>
    chargeNotes(client.state, sale).map(
      (note) => html`<p class="muted" data-account-note="${note.accountId}">${chargeLine(note, { t, money })}</p>`,
    )

  /** Refunds of this sale: who made and approved them, by which method, and from whose drawer. */
  function refundSections({ id, type }: ReceiptRecord) {
    const { state } = client
    const refunds = type === 'SALE' ? refundedSoFar(state, id) : []
    return refunds.map((refund) => {
      const { id: refundId, void: isVoid, at, approval, payments, shiftId } = refund
      const actorId = doerOf(refund)
      const titleParts = [t(isVoid ? 'voids.saleDone' : 'receipt.refunded'), formatDate(at), staffName(state, actorId)]
      const approver = approval && approval.staffId !== actorId && staffName(state, approval.staffId)
      return html`<section class="given-back" role="status"><h3>${titleParts.join(' · ')}</h3>${
        approver && html`<p>${t('receipt.approvedBy', { name: approver })}</p>`
      }${moneyBackRows(client, payments, findById(state.shifts, shiftId))}${loweredBills(client, reducedDebts(state, refundId))}</section>`
    })
  }

  function sheetTitle(sale: ReceiptRecord): string {
    if (sale.type === 'SETTLEMENT') return t('account.settlementReceipt')
    if (sale.type !== 'REFUND') return t('receipt.saleReceipt')
    return t(sale.void ? 'receipt.voidReceipt' : 'receipt.refundReceipt')
  }

  /** The receipt that was opened last. `completed` is set if its sale had just been made. */
  let lastShown: { id: string; completed: CompletedSale | undefined } | undefined

  /** Shows the receipt again after it was sent, with the change if the customer still waits for it. */
  function reopenReceipt(id: string): void {
    showReceipt(id, lastShown?.id === id ? lastShown.completed : undefined)
  }

  /** Opens a receipt. Right after a sale (`completed`), it begins with the change and offers the next sale. */
  function showReceipt(id: string, completed?: CompletedSale): void {
    const sale = requireReceipt(id)
    lastShown = { id, completed }
    const body = html`<div class="receipt-sheet" data-receipt="${id}">
      <div class="receipt-paper">${receiptHTML(sale)}</div>
      <div class="receipt-side">${completed && completionBlock(sale, completed)}${refundSections(sale)}<div data-receipt-news></div>
        <div class="receipt-actions">${shareTiles(sale, Boolean(completed))}${!completed && correctionButtons(sale)}${
          completed && primary(t('receipt.newSale'), 'new-sale')
        }</div>${deps.extraContent(sale)}${accountNotes(sale)}${receiptEmailStatus(sale)}${receiptShareStatus(client.state, id)}<div data-receipt-papers>${copiesSection(client.state, id)}</div></div></div>`
    client.showModal(sheetTitle(sale), body, null, {
      footer: false,
      wide: true,
      name: 'receipt',
      // Enter starts the next sale, and so does tapping its first item.
      ...(completed && { autofocus: '[data-action="new-sale"]', nonModal: client.page.view === 'pos' }),
    })
    deps.originals.scheduleIssue()
  }

  /** After a print, shows in the open receipt that the next one is a copy. */
  function refreshReceipt(sale: ReceiptRecord): void {
    const sheet = deps.document.querySelector(`[data-receipt="${sale.id}"]`)
    const button = sheet?.querySelector<HTMLElement>('[data-action="print-sale"]')
    const papers = sheet?.querySelector('[data-receipt-papers]')
    if (!button || !papers) return
    button.title = printTitle(sale)
    button.hidden = !canPrint(sale)
    fill(button, printLabel(sale))
    fill(papers, copiesSection(client.state, sale.id))
  }

  // ---------- on paper ----------

  /** Prints the original of a receipt, or a test page. */
  async function printSale(sale: ReceiptRecord, { test = false } = {}): Promise<void> {
    if (!test) deps.originals.markPrinted(sale.id)
    const { state } = client
    const { receiptTemplate, reviewUrl } = state.settings
    const text = withPresentation(withShopDetails(state, sale.storeId), null, (paper) =>
      receiptTemplate ? templateReceiptText(paper, sale) : receiptText(paper, sale),
    )
    await deps.dispatch({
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
    const presentation = deps.originals.presentationFor(sale)
    const { reviewUrl } = presentation ?? state.settings
    const banner = copyBanner(state, presentation, copy)
    deps.originals.markPrinted(sale.id)
    await deps.dispatch({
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
      requestId: `receipt.${sale.id}.copy${index}.${id.slice(-REQUEST_SUFFIX_LENGTH)}`,
    })
  }

  /** Prints the original, or a copy if it isn't the first print, or is printed too late or elsewhere. */
  async function printReceipt(id: string): Promise<void> {
    const sale = requireReceipt(id)
    try {
      await (deps.originals.isCopy(sale) ? printCopy(sale) : printSale(sale))
    } finally {
      refreshReceipt(sale)
    }
  }

  /** Prints a test page, which is no sale and isn't stored. */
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
    const sale: ReceiptRecord = requireReceipt(id)
    const text = withPresentation(withShopDetails(client.state, sale.storeId), null, (paper) =>
      shortReceiptText(paper, sale),
    )
    const title = t('receipt.shareTitle')
    await deps.shareText({ title, text, copied: t('receipt.copied'), heading: title })
  }

  const dataId = (element: HTMLElement) => element.dataset.id ?? ''
  const actions: ActionTable = {
    'print-sale': (element) => printReceipt(dataId(element)),
    'share-sale': (element) => shareSale(dataId(element)),
    'email-receipt': (element) => emailReceipt(dataId(element)),
  }

  return {
    showReceipt,
    reopenReceipt,
    receiptHTML,
    printSale,
    printReceipt,
    testPrint,
    emailReceipt,
    receiptEmailStatus,
    actions,
  }
}
