import { findById } from '../../shared/core/validate.ts'
import { documentModel, type SaleDocument } from '../../shared/documents/document.ts'
import { PAPER_CSS } from '../../shared/documents/paper.ts'
import { withShopDetails } from '../../shared/documents/presentation.ts'
import { documentFormat, documentText } from '../../shared/documents/text.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { findUnpricedLine } from '../../shared/sale/open-price.ts'
import type { PricedBasket } from '../../shared/sale/rows.ts'
import {
  billHeld,
  billReprintRole,
  billRequiredInStore,
  billStatus,
  type NextBill,
  nextBill,
} from '../../shared/tickets/bills.ts'
import { priceTicket } from '../../shared/tickets/open-total.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { ticketDiningOption } from '../../shared/tickets/slips.ts'
import { paidSoFar } from '../../shared/tickets/ticket-shares.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { textField } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { billMarkup } from './bill-markup.ts'
import { withPresentation } from './paper.ts'
import type { PrintJob } from './printing.ts'
import type { ChatMessage } from './whatsapp.ts'

/** Bills that guests get before they pay, and what a ticket with such a bill doesn't allow. */

export type BillsClient = Pick<Client, 'state' | 'page' | 'command' | 'now' | OpensSheets>

/** A bill that was just printed, for the customer display. */
export interface PrintedBill extends Pick<NextBill, 'ticketId' | 'version' | 'copyIndex'> {
  split: NonNullable<SaleDocument['split']>
}

export interface BillsDeps {
  dispatch(job: PrintJob): Promise<unknown>
  chatSheet(message: ChatMessage): void
  /** The current price of an open ticket, cached for all screens. */
  ticketTotal(ticket: Ticket): number
  onBill(bill: PrintedBill): void
}

interface BillPreview {
  ticket: Ticket
  priced: PricedBasket
  next: NextBill
  model: SaleDocument
}

const ID_TAIL_LENGTH = 6
const MAX_REASON_LENGTH = 200
const ticketLabel = ({ name, id }: Ticket) => name || id.slice(-ID_TAIL_LENGTH)

export function createBills(client: BillsClient, deps: BillsDeps) {
  function requireTicket(id: string): Ticket {
    const ticket = findById(client.state.tickets, id)
    if (!ticket) throw new Error(t('error.UNKNOWN_TICKET'))
    return ticket
  }

  /**
   * The bill as it would be printed now. Throws if a line can't be priced: guests never get a bill of 0 for it. @public
   */
  function billPreview(ticketId: string, at = client.now()): BillPreview {
    const { state, page } = client
    const ticket = requireTicket(ticketId)
    const unpricedLine = findUnpricedLine(state, ticket.lines)
    if (unpricedLine)
      throw new Error(t('line.priceUnnamed', { item: findById(state.items, unpricedLine.itemId)?.name ?? '' }))
    const priced = priceTicket(state, ticket, page.activeStore, at)
    const next = nextBill(state, ticketId)
    const { held, paidParts } = paidSoFar(state, ticketId, ticket.lines, priced.lines)
    const paidQuantities = new Map(paidParts.map(({ lineId, quantity }) => [lineId, quantity]))
    const model = withPresentation(state, null, ({ words }) =>
      documentModel(
        'bill',
        { ...priced, ticketId, at },
        {
          settings: withShopDetails(state, ticket.storeId ?? page.activeStore).settings,
          taxState: state,
          language: words.language,
          bill: { ...next, held: { amount: held, dishes: paidQuantities } },
        },
      ),
    )
    return { ticket, priced, next, model: { ...model, refs: { ...model.refs, ticketName: ticket.name ?? '' } } }
  }

  const billText = (model: SaleDocument) =>
    withPresentation(client.state, null, (paper) => documentText(model, documentFormat(paper)))

  const billHTML = (model: SaleDocument): Markup =>
    withPresentation(client.state, null, (paper) => billMarkup(model, paper))

  /** Records the bill, then prints it. */
  async function printBill(ticketId: string): Promise<BillPreview> {
    const preview = billPreview(ticketId)
    const { ticket, priced, next, model } = preview
    const { revision, version, copyIndex } = next
    await client.command('ticket.bill', { ticketId, revision, total: priced.total })
    await deps.dispatch({
      kind: 'bill',
      id: ticketId,
      revision,
      documentKind: 'bill',
      label: t('documents.billLabel', { name: ticketLabel(ticket), version }),
      payload: { text: billText(model), html: billHTML(model).text, css: PAPER_CSS },
      requestId: `bill.${ticketId}.r${revision}.${copyIndex + 1}`,
      quiet: true,
    })
    client.toast(
      copyIndex ? t('documents.billCopyDone', { n: copyIndex, version }) : t('documents.billDone', { version }),
    )
    deps.onBill({ ticketId, version, copyIndex, split: model.split ?? [] })
    return preview
  }

  /** The bill as a message, with the amounts paid and due. */
  function billShareText({ ticket, priced, model }: BillPreview): string {
    const { state } = client
    const paid = ticketPaid(state, ticket.id)
    // These two amounts follow below, since every message has them.
    const totals = model.totals.filter(({ key }) => key !== 'held' && key !== 'due')
    return withPresentation(state, null, ({ words: { t: translate, money } }) => {
      const customer = findById(state.customers, ticket.customerId)
      const rows = [
        translate('documents.billReference', { number: ticket.id }),
        ...(customer ? [`${translate('common.customer')}: ${customer.name}`] : []),
        translate('documents.billPaid', { amount: money(paid) }),
        translate('documents.billDue', { amount: money(Math.max(0, priced.total - paid)) }),
      ]
      return `${billText({ ...model, totals })}${rows.join('\n')}\n`
    })
  }

  /** Opens the sheet to send the bill by WhatsApp, which records it like a printed one. */
  function whatsappBill(ticketId: string): void {
    const at = client.now()
    const { ticket, priced, next, model } = billPreview(ticketId, at)
    const text = billShareText({ ticket, priced, next, model })
    /** Refuses if dishes or payments were added since: guests must get the bill that is recorded. */
    async function record(): Promise<void> {
      const latest = billPreview(ticketId, at)
      const isUnchanged = JSON.stringify(latest.next) === JSON.stringify(next) && billShareText(latest) === text
      if (!isUnchanged) throw new Error(t('documents.billChanged'))
      await client.command('ticket.bill', { ticketId, revision: next.revision, total: priced.total })
    }
    deps.chatSheet({
      title: t('documents.whatsappBill'),
      notice: t('documents.billShareNotice'),
      text,
      mark: 'data-whatsapp-bill-preview',
      customerId: ticket.customerId,
      record,
      onOpened() {
        client.closeModal()
        client.render()
      },
    })
  }

  // ---------- on the ticket ----------

  /** The bill that the guests have, if it wasn't released. A changed price makes it stale, too. */
  function activeBill(ticket: Ticket) {
    const bill = billStatus(client.state, ticket.id)
    if (!bill || bill.released) return null
    return { ...bill, stale: bill.stale || deps.ticketTotal(ticket) !== bill.total }
  }

  function billChip(ticket: Ticket): Markup | '' {
    const bill = activeBill(ticket)
    if (!bill) return ''
    const { version, stale } = bill
    const text = t(stale ? 'documents.billStale' : 'documents.billCurrent', { version })
    const [state, look] = stale ? ['stale', 'orange'] : ['current', 'green bill-given']
    return html`<span class="tag ${look}" data-bill-version="${version}" data-bill-state="${state}">${text}</span>`
  }

  function billButton({ id }: Ticket): Markup {
    const { copyIndex } = nextBill(client.state, id)
    if (!copyIndex) return ghost(t('documents.billButton'), 'print-bill', { id })
    const title = t('documents.billCopy', { n: copyIndex })
    return ghost(t('documents.billReprint'), 'print-bill', { id, attrs: { title } })
  }

  const unbillButton = ({ id }: Ticket): Content =>
    billHeld(client.state, id) && ghost(t('documents.unbill'), 'unbill-ticket', { id })

  const billActions = (ticket: Ticket): Content =>
    html`${billButton(ticket)}${ghost(t('documents.whatsappBill'), 'whatsapp-bill', { id: ticket.id })}`

  // ---------- tickets with a bill ----------

  /** Asks whether to cancel the guests' bill, so that the ticket can be changed. */
  function askUnbill(ticketId: string, onReleased?: () => unknown): void {
    const ticket = requireTicket(ticketId)
    const fieldOptions = { placeholder: t('documents.unbillReasonHint') }
    const reasonField = textField('reason', t('documents.unbillReason'), '', MAX_REASON_LENGTH, fieldOptions)
    const body = html`<p>${t('documents.unbillBody', { name: ticketLabel(ticket) })}</p>${reasonField}`
    async function submit(form: HTMLFormElement): Promise<void> {
      const reason = formText(form, 'reason')
      await client.command('ticket.unbill', { ticketId, ...(reason && { reason }) })
      finishSheet(client, t('documents.unbillDone'))
      await onReleased?.()
    }
    client.showModal(t('documents.unbillTitle'), body, submit, {
      kind: 'sheet',
      submit: t('documents.unbill'),
      name: 'ticket-unbill',
    })
  }

  /** Returns true, and asks the user to release the bill, if a ticket has one: it can't be merged or split before. */
  function billedGuard(tickets: readonly Ticket[], onReleased: () => unknown): boolean {
    const billed = tickets.filter(({ id }) => findById(client.state.tickets, id) && billHeld(client.state, id))
    const [first] = billed
    if (!first) return false
    const names = billed.map(ticketLabel).join(', ')
    const isSingle = billed.length === 1
    const body = html`<p data-bill-refusal>${t('documents.billedRefusal', { names })}</p>`
    const submitLabel = t(isSingle ? 'documents.unbill' : 'common.close')
    const submit = () => (isSingle ? askUnbill(first.id, onReleased) : client.closeModal())
    client.showModal(t('documents.billedTitle'), body, submit, {
      kind: 'dialog',
      submit: submitLabel,
      name: 'ticket-billed',
    })
    return true
  }

  /** True if the ticket needs a bill before it is paid, and has none or an outdated one. */
  function billMissing(ticketId: string): boolean {
    const { state } = client
    const ticket = findById(state.tickets, ticketId)
    if (!ticket || !billRequiredInStore(state, ticket.storeId) || ticketDiningOption(ticket) !== 'dine_in') return false
    const bill = activeBill(ticket)
    if (!bill?.stale) return !bill
    // After a mere change of price, the next bill is a copy: cashiers couldn't charge where only managers print these.
    return !nextBill(state, ticketId).copyIndex || billReprintRole(state, ticket.storeId) !== 'manager'
  }

  /**
   * In some shops, dine-in tickets can be paid only after their bill. Returns true, and offers to print it, if it is
   * missing.
   */
  function requireBill(ticketId: string): boolean {
    if (!billMissing(ticketId)) return false
    async function submit(): Promise<void> {
      client.closeModal()
      await printBill(ticketId).finally(client.render)
    }
    const body = html`<p data-bill-required>${t('documents.billRequired')}</p>`
    client.showModal(t('documents.billRequiredTitle'), body, submit, {
      kind: 'dialog',
      submit: t('documents.billButton'),
      name: 'bill-required',
    })
    return true
  }

  const actions: ActionTable = {
    // The bill counts once it is recorded, even if printing failed.
    'print-bill': ({ dataset }) => printBill(dataset.id ?? '').finally(client.render),
    'whatsapp-bill': ({ dataset }) => whatsappBill(dataset.id ?? ''),
    'unbill-ticket': ({ dataset }) => askUnbill(dataset.id ?? ''),
  }

  return { billPreview, printBill, billChip, billActions, unbillButton, billedGuard, requireBill, actions }
}

export type Bills = ReturnType<typeof createBills>
