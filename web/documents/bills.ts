import { findById } from '../../shared/core/validate.ts'
import { documentModel, type SaleDocument } from '../../shared/documents/document.ts'
import { PAPER_CSS } from '../../shared/documents/paper.ts'
import { ofShop } from '../../shared/documents/presentation.ts'
import { documentFormat, documentText } from '../../shared/documents/text.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { findUnpricedLine } from '../../shared/sale/open-price.ts'
import type { PricedBasket } from '../../shared/sale/rows.ts'
import { billHeld, billRequiredInStore, billStatus, type NextBill, nextBill } from '../../shared/tickets/bills.ts'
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
import type { PrintJob } from './dispatch.ts'
import { withPresentation } from './paper.ts'
import type { ChatMessage } from './whatsapp.ts'

/** The bill of a table: printed before the guests pay, and what that binds until they do. */

export type BillsClient = Pick<Client, 'state' | 'page' | 'command' | 'now' | 'actor' | 'role' | OpensSheets>

/** What the customer display shows of a bill that was just printed. */
export interface PrintedBill extends Pick<NextBill, 'ticketId' | 'version' | 'copyIndex'> {
  split: NonNullable<SaleDocument['split']>
}

export interface BillsDeps {
  dispatch(job: PrintJob): Promise<unknown>
  chatSheet(message: ChatMessage): void
  /** What an open ticket costs now, worked out once for all that show it. */
  ticketTotal(ticket: Ticket): number
  onBill(bill: PrintedBill): void
}

interface BillPreview {
  ticket: Ticket
  priced: PricedBasket
  next: NextBill
  model: SaleDocument
}

const ID_TAIL = 6
const MAX_REASON = 200
const nameOf = ({ name, id }: Ticket) => name || id.slice(-ID_TAIL)

export function createBills(client: BillsClient, deps: BillsDeps) {
  function ticketOf(id: string): Ticket {
    const ticket = findById(client.state.tickets, id)
    if (!ticket) throw new Error(t('error.UNKNOWN_TICKET'))
    return ticket
  }

  /** The bill as it would be printed now. A ticket that can't be priced has none: guests never get a bill of 0 for it. @public */
  function billPreview(ticketId: string, at = client.now()): BillPreview {
    const { state, page } = client
    const ticket = ticketOf(ticketId)
    const unnamed = findUnpricedLine(state, ticket.lines)
    if (unnamed) throw new Error(t('line.priceUnnamed', { item: findById(state.items, unnamed.itemId)?.name ?? '' }))
    const priced = priceTicket(state, ticket, page.activeStore, at)
    const next = nextBill(state, ticketId)
    const { held, paidShares } = paidSoFar(state, ticketId, ticket.lines, priced.lines)
    const dishes = new Map(paidShares.map(({ lineId, quantity }) => [lineId, quantity]))
    const model = withPresentation(state, null, ({ words }) =>
      documentModel(
        'bill',
        { ...priced, ticketId, at },
        {
          settings: ofShop(state, ticket.storeId ?? page.activeStore).settings,
          taxState: state,
          language: words.language,
          bill: { ...next, held: { amount: held, dishes } },
        },
      ),
    )
    return { ticket, priced, next, model: { ...model, refs: { ...model.refs, ticketName: ticket.name ?? '' } } }
  }

  const billText = (model: SaleDocument) =>
    withPresentation(client.state, null, (paper) => documentText(model, documentFormat(paper)))

  const billHTML = (model: SaleDocument): Markup =>
    withPresentation(client.state, null, (paper) => billMarkup(model, paper))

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
      label: t('documents.billLabel', { name: nameOf(ticket), version }),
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

  /** What the guests read before they pay, with what they paid already. */
  function billShareText({ ticket, priced, model }: BillPreview): string {
    const { state } = client
    const paid = ticketPaid(state, ticket.id)
    // What is paid and what is left stand below, as on every bill that is sent.
    const totals = model.totals.filter(({ key }) => key !== 'held' && key !== 'due')
    return withPresentation(state, null, ({ words: { t: word, money } }) => {
      const customer = findById(state.customers, ticket.customerId)
      const rows = [
        word('documents.billReference', { number: ticket.id }),
        ...(customer ? [`${word('common.customer')}: ${customer.name}`] : []),
        word('documents.billPaid', { amount: money(paid) }),
        word('documents.billDue', { amount: money(Math.max(0, priced.total - paid)) }),
      ]
      return `${billText({ ...model, totals })}${rows.join('\n')}\n`
    })
  }

  function whatsappBill(ticketId: string): void {
    const at = client.now()
    const { ticket, priced, next, model } = billPreview(ticketId, at)
    const text = billShareText({ ticket, priced, next, model })
    /** Guests never get another bill than the one on record: dishes or a payment may have come since. */
    async function record(): Promise<void> {
      const latest = billPreview(ticketId, at)
      const isSame = JSON.stringify(latest.next) === JSON.stringify(next) && billShareText(latest) === text
      if (!isSame) throw new Error(t('documents.billChanged'))
      await client.command('ticket.bill', { ticketId, revision: next.revision, total: priced.total })
    }
    deps.chatSheet({
      title: t('documents.whatsappBill'),
      notice: t('documents.billShareNotice'),
      text,
      mark: 'data-whatsapp-bill-preview',
      customerId: ticket.customerId,
      record,
      opened() {
        client.closeModal()
        client.render()
      },
    })
  }

  // ---------- on the ticket ----------

  /** The bill that guests hold. A price that changed since makes their paper untrue, too. */
  function billInHand(ticket: Ticket) {
    const bill = billStatus(client.state, ticket.id)
    if (!bill || bill.released) return null
    return { ...bill, stale: bill.stale || deps.ticketTotal(ticket) !== bill.total }
  }

  function billChip(ticket: Ticket): Markup | '' {
    const bill = billInHand(ticket)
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

  // ---------- what a bill binds ----------

  function askUnbill(ticketId: string, then?: () => unknown): void {
    const ticket = ticketOf(ticketId)
    const optional = { placeholder: t('documents.unbillReasonHint') }
    const why = textField('reason', t('documents.unbillReason'), '', MAX_REASON, optional)
    const body = html`<p>${t('documents.unbillBody', { name: nameOf(ticket) })}</p>${why}`
    async function submit(form: HTMLFormElement): Promise<void> {
      const reason = formText(form, 'reason')
      await client.command('ticket.unbill', { ticketId, ...(reason && { reason }) })
      finishSheet(client, t('documents.unbillDone'))
      await then?.()
    }
    client.showModal(t('documents.unbillTitle'), body, submit, {
      kind: 'sheet',
      submit: t('documents.unbill'),
      name: 'ticket-unbill',
    })
  }

  /** The guests' paper must stay true: their tables are neither merged nor split until it is released. */
  function billedGuard(tickets: readonly Ticket[], then: () => unknown): boolean {
    const billed = tickets.filter(({ id }) => findById(client.state.tickets, id) && billHeld(client.state, id))
    const [first] = billed
    if (!first) return false
    const names = billed.map(nameOf).join(', ')
    const one = billed.length === 1
    const body = html`<p data-bill-refusal>${t('documents.billedRefusal', { names })}</p>`
    const submit = t(one ? 'documents.unbill' : 'common.close')
    const next = () => (one ? askUnbill(first.id, then) : client.closeModal())
    client.showModal(t('documents.billedTitle'), body, next, { kind: 'dialog', submit, name: 'ticket-billed' })
    return true
  }

  function billMissing(ticketId: string): boolean {
    const { state } = client
    const ticket = findById(state.tickets, ticketId)
    if (!ticket || !billRequiredInStore(state, ticket.storeId) || ticketDiningOption(ticket) !== 'dine_in') return false
    return billInHand(ticket)?.stale ?? true
  }

  /** Some shops let nobody pay at the table before the bill is on it. True when it stopped the payment. */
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
    // The guests' bill binds from when it is noted, also if its paper never came out.
    'print-bill': ({ dataset }) => printBill(dataset.id ?? '').finally(client.render),
    'whatsapp-bill': ({ dataset }) => whatsappBill(dataset.id ?? ''),
    'unbill-ticket': ({ dataset }) => askUnbill(dataset.id ?? ''),
  }

  return { billPreview, printBill, billChip, billActions, unbillButton, billedGuard, requireBill, actions }
}

export type Bills = ReturnType<typeof createBills>
