/*
 * Asks for an address, sends a receipt to it with the `receipt.email` command, and shows how the
 * e-mails of a receipt stand. The status list joins two sources: the requests stored in the state
 * and the commands still in the outbox. Both functions read `client` when they are called, so they
 * work on its current state. After a successful request the receipt is shown again, which brings
 * the new row into view.
 */
import { findById } from '../../shared/core/validate.ts'
import { saleCustomerOf } from '../../shared/customers/sale-customer.ts'
import { isEmailAddress } from '../../shared/documents/emails.ts'
import type { EmailRequest } from '../../shared/documents/rows.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import type { Client } from '../client/client.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import { receiptStatusNames } from './receipt-words.ts'

/** Receipts by e-mail. This device only sends the request; the shop server sends the e-mail and reports its status. */

/** Requests in this device's queue have no status yet. */
type EmailStatusRow = Pick<EmailRequest, 'id' | 'to'> & Partial<Pick<EmailRequest, 'status' | 'error'>>

export type EmailClient = Pick<Client, 'state' | 'envelope' | 't' | 'command' | 'showModal' | 'toast' | 'networkDown'>

export function createReceiptEmail(client: EmailClient, showReceipt: (id: string) => void) {
  const { t } = client

  function statusTag({ id, status = 'queued', error }: EmailStatusRow, queuedIds: ReadonlySet<string>): Markup {
    // The outbox goes before the stored status. A stored row with the status `queued` shows
    // "pending sync" while its command is in the outbox, and the text for `queued` once it has
    // left.
    if (queuedIds.has(id)) return tag(t('receipt.pendingSync'), 'orange')
    const key = receiptStatusNames[status]
    // An error makes the tag red whatever the status is. Without an error, `queued` is orange, and
    // a status such as `sent` has no colour. A status that has no text of its own is shown as it
    // is written.
    const colour = status === 'failed' || error ? 'red' : status === 'queued' ? 'orange' : undefined
    return tag(key ? t(key) : status, colour)
  }

  /** Lists the e-mails of a receipt with their status. */
  function receiptEmailStatus(sale: Pick<ReceiptRecord, 'id'>): Markup | '' {
    const queued = (client.envelope?.outbox ?? []).filter(
      ({ type, data }) => type === 'receipt.email' && (data as { saleId?: unknown }).saleId === sale.id,
    )
    const stored = client.state.receiptRequests.filter((row) => row.saleId === sale.id)
    // A command and the row stored from it share one id, so an e-mail found in both places is
    // listed once. With `a` stored and `a` and `b` in the outbox, only `b` is added.
    const storedIds = new Set(stored.map((row) => row.id))
    const unsent = queued
      .filter(({ id }) => !storedIds.has(id))
      .map(({ id, data }) => ({ id, to: String((data as { to?: unknown }).to) }))
    const rows: EmailStatusRow[] = [...stored, ...unsent]
    if (!rows.length) return ''
    const queuedIds = new Set(queued.map(({ id }) => id))
    return html`<section class="stack tight"><h3>${t('receipt.emails')}</h3>${listGroup(
      rows.map((row) => listRow({ title: row.to, trailing: statusTag(row, queuedIds) })),
    )}<p class="muted">${t('receipt.emailDisclaimer')}</p></section>`
  }

  function confirmationText(): string {
    // Demo mode is checked first, so its text appears whether or not the network is down.
    if (client.envelope?.demo) return t('receipt.emailDemo')
    return t(client.networkDown() ? 'receipt.emailOffline' : 'receipt.emailQueued')
  }

  /** Opens a sheet that asks for the address, and then sends the receipt. */
  function emailReceipt(saleId: string): void {
    const { state } = client
    const sale = findById(state.sales, saleId)
    if (!sale) throw new Error(t('receipt.notFound'))
    // The field starts with the e-mail address of the sale's customer, or empty if there is no
    // customer or no address.
    const address = findById(state.customers, saleCustomerOf(state, sale).customerId)?.email ?? ''
    const body = html`${notice(t('receipt.emailNotice'))}${field('to', t('receipt.emailTo'), address, 'email', {
      required: true,
      full: true,
      placeholder: t('receipt.emailPlaceholder'),
      autocomplete: 'off',
    })}`
    const title = t(sale.type === 'REFUND' ? 'receipt.emailRefundTitle' : 'receipt.emailTitle')
    async function submit(form: HTMLFormElement): Promise<void> {
      const to = formText(form, 'to')
      // Thrown before the command, so a wrong address puts nothing in the queue. The error names
      // the field `to`, the same name as in the form.
      if (!isEmailAddress(to)) throw new FieldError('to', t('receipt.emailInvalid'))
      await client.command('receipt.email', { saleId, to })
      // Reached only when the command has succeeded. If it rejects, the receipt isn't shown again
      // and no toast confirms the request.
      showReceipt(saleId)
      client.toast(confirmationText())
    }
    client.showModal(title, body, submit, { kind: 'sheet', submit: t('receipt.emailSubmit'), name: 'receipt-email' })
  }

  return { receiptEmailStatus, emailReceipt }
}
